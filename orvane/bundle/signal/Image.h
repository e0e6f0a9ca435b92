#pragma once

#include <cstddef>

#include "bundle/signal/Entries.h"

// An image consists of rows of pixels with one byte per channel. A step is the distance from one row to the next in
// bytes. It may be negative.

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

/// Returns value / 255, rounded to the nearest integer. `value` must be a product of two bytes.
MESHLO_INLINE std::uint32_t Div255(std::uint32_t value) { return (value + 128 + ((value + 128) >> 8)) >> 8; }

}  // namespace meshlo
