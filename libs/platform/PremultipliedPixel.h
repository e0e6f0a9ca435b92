#pragma once

#include <cstdint>

#include "platform/Vectorized.h"

namespace meshlo {

/// Multiplies all four bytes of a pixel by factor / 255.
MESHLO_INLINE std::uint32_t ScaledPixel(std::uint32_t pixel, std::uint32_t factor) {
  std::uint32_t even = (pixel & 0x00FF00FF) * factor, odd = (pixel >> 8 & 0x00FF00FF) * factor;
  even = (even + (even >> 8 & 0x00FF00FF) + 0x00800080) >> 8 & 0x00FF00FF;
  odd = (odd + (odd >> 8 & 0x00FF00FF) + 0x00800080) & 0xFF00FF00;
  return even | odd;
}

/// Returns `source`, which has premultiplied alpha, drawn over `dest`.
MESHLO_INLINE std::uint32_t PixelOver(std::uint32_t dest, std::uint32_t source) {
  return source + ScaledPixel(dest, 255 - (source >> 24));
}

}  // namespace meshlo
