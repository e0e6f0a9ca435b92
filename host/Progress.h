#pragma once

#include <chrono>
#include <cstdint>
#include <string>

namespace meshlo::host {

/// Tells on a terminal how far long work is, once a second, in a line that the next one is written over.
class Progress {
 public:
  /// done: what comes before the number, as "Rendered".
  explicit Progress(const std::string& done);
  ~Progress();
  Progress(const Progress&) = delete;
  Progress& operator=(const Progress&) = delete;

  void Show(std::int64_t part, std::int64_t whole);

 private:
  using Clock = std::chrono::steady_clock;

  const std::string done_;
  const bool isTerminal_;
  bool isShown_ = false;
  Clock::time_point next_;
};

}  // namespace meshlo::host
