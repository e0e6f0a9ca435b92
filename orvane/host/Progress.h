#pragma once

#include <chrono>
#include <cstdint>
#include <string>

namespace meshlo::host {

/// Shows the progress of long work on a terminal. The line is updated once a second.
class Progress {
 public:
  /// `done`: the text before the percentage, for example "Rendered".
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
