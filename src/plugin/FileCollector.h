#pragma once

#include <cstddef>
#include <string>

namespace meshlo {

class TMeshloPlug;

/// Lists the files that the hosted modules use, one after another, for a host that packs a project.
class TFileCollector {
 public:
  explicit TFileCollector(TMeshloPlug& owner) : owner_(owner) {}

  /// UTF-8, valid until the next call; nullptr after the last one. Without `continued` it begins anew.
  const char* NextFile(bool continued);

 private:
  TMeshloPlug& owner_;
  std::string current_;
  std::size_t module_ = 0;
  int file_ = 0;
};

}  // namespace meshlo
