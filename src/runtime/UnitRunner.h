#pragma once

#include <cstddef>
#include <span>
#include <string_view>

namespace meshlo {

/// One row of the table of unit starts and ends. Either function may be missing.
struct Unit {
  std::string_view Name;
  /// False stops the start: the library stays loaded but inert.
  bool (*Start)() = nullptr;
  void (*End)() = nullptr;
};

/// Starts units in order and ends, in reverse, exactly those that were started. An exception counts as a failed start;
/// one of an end is reported, and the other units end all the same.
class UnitRunner {
 public:
  constexpr explicit UnitRunner(std::span<const Unit> units) : units_(units) {}

  bool StartAll();
  void EndAll();
  bool Running() const { return started_ == units_.size(); }

 private:
  std::span<const Unit> units_;
  std::size_t started_ = 0;
};

}  // namespace meshlo
