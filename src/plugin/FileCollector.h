#pragma once

#include <cstddef>
#include <string>

namespace meshlo {

class TMeshloPlug;

/// Lists the files that the hosted modules use, for a host that packs a project.
class TFileCollector {
 public:
  explicit TFileCollector(TMeshloPlug& owner) : owner_(owner) {}

  /// Returns the next file in UTF-8, or nullptr after the last one. The text is valid until the next call. Without
  /// `continued`, the list starts again.
  const char* NextFile(bool continued);

 private:
  TMeshloPlug& owner_;
  std::string current_;
  std::size_t module_ = 0;
  int file_ = 0;
};

}  // namespace meshlo
