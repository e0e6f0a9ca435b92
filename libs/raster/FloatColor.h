#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

#include "raster/Pixels.h"

namespace meshlo {

/// The bytes of a color as floating-point numbers, lowest byte first.
using FloatColor = std::array<double, 4>;

inline FloatColor UnpackFloatColor(TPixel color) {
  return {double(color & 0xFF), double(color >> 8 & 0xFF), double(color >> 16 & 0xFF), double(color >> 24)};
}

inline FloatColor MixColors(const FloatColor& a, const FloatColor& b, double t) {
  FloatColor mixed;
  for (int i = 0; i < 4; ++i) mixed[i] = a[i] + (b[i] - a[i]) * t;
  return mixed;
}

/// Rounds each channel to the nearest byte, ties to even.
inline TPixel PackFloatColor(const FloatColor& color) {
  constexpr double roundingOffset = 0x1.8p52;  // adding it moves the rounded number into the lowest bits
  TPixel pixel = 0;
  for (int i = 0; i < 4; ++i) {
    const double rounded = std::clamp(color[i], 0.0, 255.0) + roundingOffset;
    pixel |= static_cast<TPixel>(std::bit_cast<std::uint64_t>(rounded) & 0xFF) << 8 * i;
  }
  return pixel;
}

}  // namespace meshlo
