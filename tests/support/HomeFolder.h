#pragma once

#include <cstdlib>
#include <string>

#include "support/TemporaryFolder.h"

/// Sets HOME to a new, empty folder, so that tests start without settings and leave the user's files alone.
class HomeFolder : public TemporaryFolder {
 public:
  HomeFolder() { ::setenv("HOME", Path().c_str(), 1); }
  ~HomeFolder() { ::setenv("HOME", old_.c_str(), 1); }

 private:
  const std::string old_ = std::getenv("HOME") ? std::getenv("HOME") : "";
};
