#include "platform/Clock.h"

#include <time.h>

#include <chrono>
#include <cmath>
#include <thread>

namespace meshlo {
namespace {

double startSeconds = 0;

}  // namespace

double GetPerformanceSeconds() {
  timespec now{};
  ::clock_gettime(CLOCK_MONOTONIC, &now);
  return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9;
}

std::uint32_t GetTickCount() {
  const double milliseconds = std::nearbyint((GetPerformanceSeconds() - startSeconds) * 1000.0);
  return static_cast<std::uint32_t>(static_cast<std::int64_t>(milliseconds));
}

void Sleep(std::uint32_t milliseconds) { std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds)); }

bool StartClock() {
  startSeconds = GetPerformanceSeconds();
  return true;
}

}  // namespace meshlo
