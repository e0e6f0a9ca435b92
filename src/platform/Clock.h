#pragma once

#include <cstdint>

namespace meshlo {

/// Seconds of a clock that never goes back.
double GetPerformanceSeconds();

/// Milliseconds since StartClock, in 32 bits that wrap: compare by subtraction.
std::uint32_t GetTickCount();
inline std::uint32_t timeGetTime() { return GetTickCount(); }

void Sleep(std::uint32_t milliseconds);

bool StartClock();

}  // namespace meshlo
