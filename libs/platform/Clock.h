#pragma once

#include <cstdint>

namespace meshlo {

/// Returns the time of a monotonic clock in seconds.
double GetPerformanceSeconds();

/// Returns the milliseconds since StartClock. The 32-bit value wraps around, so subtract two values to compare them.
std::uint32_t GetTickCount();
inline std::uint32_t timeGetTime() { return GetTickCount(); }

void Sleep(std::uint32_t milliseconds);

bool StartClock();

}  // namespace meshlo
