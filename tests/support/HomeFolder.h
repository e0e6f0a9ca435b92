#pragma once

#include <cstdlib>
#include <string>

#include "support/TemporaryFolder.h"

/// A home folder of its own, so that nothing is read from or written to the user's, and the settings store is empty.
class HomeFolder : public TemporaryFolder {
 public:
  HomeFolder() { ::setenv("HOME", Path().c_str(), 1); }
  ~HomeFolder() { ::setenv("HOME", old_.c_str(), 1); }

 private:
  const std::string old_ = std::getenv("HOME") ? std::getenv("HOME") : "";
};
