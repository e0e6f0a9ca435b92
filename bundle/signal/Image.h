#pragma once

#include <cstddef>

#include "bundle/signal/Entries.h"

// Images are rows of bytes, one for each channel of a pixel. A step is the distance of two rows in bytes and may be
// negative.

namespace meshlo {

template <class Byte>
MESHLO_INLINE Byte* Row(Byte* pixels, int step, int y) {
  return pixels + static_cast<std::ptrdiff_t>(step) * y;
}

/// Calls op(y) for each row.
template <class Op>
MESHLO_INLINE IppStatus EachRow(IppiSize size, Op op) {
  if (size.width < 0 || size.height < 0) return ippStsSizeErr;
  for (int y = 0; y < size.height; ++y) op(y);
  return ippStsNoErr;
}

/// value / 255 to the nearest whole number, for products of two bytes.
MESHLO_INLINE std::uint32_t Div255(std::uint32_t value) { return (value + 128 + ((value + 128) >> 8)) >> 8; }

}  // namespace meshlo
