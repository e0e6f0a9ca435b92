#pragma once

#include <cstddef>
#include <span>
#include <string_view>

namespace meshlo {

/// A part of the program that needs to be started and ended with the library. Either function can be nullptr.
struct Unit {
  std::string_view Name;
  /// Returns false to cancel the start. The library then stays loaded but does nothing.
  bool (*Start)() = nullptr;
  void (*End)() = nullptr;
};

/// StartAll starts the units in order, until one fails. EndAll ends the units that were started, the last one first. An
/// exception during a start counts as a failure. An exception during an end is printed, and the remaining units are
/// still ended.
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
