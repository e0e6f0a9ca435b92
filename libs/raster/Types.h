#pragma once

#include <cstdint>
#include <limits>

#include "platform/Geometry.h"

namespace meshlo {

constexpr std::int32_t MaxInt = std::numeric_limits<std::int32_t>::max();

/// An RGB color with red in the low byte (0x00BBGGRR) or, if negative, a system color, which ColorToRGB resolves.
using TColor = std::int32_t;
constexpr TColor clNone = 0x1FFFFFFF;
constexpr TColor clDefault = 0x20000000;

constexpr TColor RGB(int red, int green, int blue) { return (red & 0xFF) | (green & 0xFF) << 8 | (blue & 0xFF) << 16; }
constexpr std::uint8_t GetRValue(TColor color) { return static_cast<std::uint8_t>(color); }
constexpr std::uint8_t GetGValue(TColor color) { return static_cast<std::uint8_t>(color >> 8); }
constexpr std::uint8_t GetBValue(TColor color) { return static_cast<std::uint8_t>(color >> 16); }

/// Returns a * b / c, calculated in 64 bits and truncated toward zero, or 0 if c is 0.
constexpr std::int32_t MulDiv(std::int32_t a, std::int32_t b, std::int32_t c) {
  return c == 0 ? 0 : static_cast<std::int32_t>(std::int64_t{a} * b / c);
}

}  // namespace meshlo
