/*
 * Each update ends in a carriage return, so the next one overwrites it until the destructor blanks
 * the line.
 */
#include "host/Progress.h"

#include <unistd.h>

#include <iostream>

namespace meshlo::host {
namespace {

constexpr std::chrono::seconds Pause(1);

}  // namespace

Progress::Progress(const std::string& done)
    : done_(done), isTerminal_(::isatty(STDERR_FILENO) == 1), next_(Clock::now() + Pause) {}

Progress::~Progress() {
  if (isShown_) std::cerr << std::string(done_.size() + std::size(" 100%"), ' ') + "\r" << std::flush;
}

void Progress::Show(std::int64_t part, std::int64_t whole) {
  const auto now = Clock::now();
  // Work that ends within the first second shows nothing.
  if (!isTerminal_ || now < next_) return;
  next_ = now + Pause;
  isShown_ = true;
  // `whole` must not be 0; 2 of 3 gives 66, rounded down.
  std::cerr << done_ + " " + std::to_string(100 * part / whole) + "%\r" << std::flush;
}

}  // namespace meshlo::host
