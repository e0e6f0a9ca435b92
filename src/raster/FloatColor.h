#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "raster/Pixels.h"

namespace meshlo {

/// The bytes of a colour, lowest first, as numbers that can be mixed.
using FloatColor = std::array<double, 4>;

inline FloatColor UnpackFloatColor(TPixel color) {
  return {double(color & 0xFF), double(color >> 8 & 0xFF), double(color >> 16 & 0xFF), double(color >> 24)};
}

inline FloatColor MixColors(const FloatColor& a, const FloatColor& b, double t) {
  FloatColor mixed;
  for (int i = 0; i < 4; ++i) mixed[i] = a[i] + (b[i] - a[i]) * t;
  return mixed;
}

inline TPixel PackFloatColor(const FloatColor& color) {
  TPixel pixel = 0;
  for (int i = 0; i < 4; ++i) {
    pixel |= static_cast<TPixel>(std::clamp(std::nearbyint(color[i]), 0.0, 255.0)) << 8 * i;
  }
  return pixel;
}

}  // namespace meshlo
