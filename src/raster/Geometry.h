#pragma once

#include <array>
#include <cstdint>

#include "window/Types.h"

namespace meshlo {

/// The smallest rectangle around both.
constexpr TRect Union(const TRect& a, const TRect& b) {
  return {std::min(a.Left, b.Left), std::min(a.Top, b.Top), std::max(a.Right, b.Right), std::max(a.Bottom, b.Bottom)};
}

/// Each side goes outwards by so much, or inwards below 0.
constexpr TRect Grown(const TRect& r, std::int32_t by) {
  return {r.Left - by, r.Top - by, r.Right + by, r.Bottom + by};
}

/// Edges in fractions of a pixel.
struct TRectF {
  float Left = 0;
  float Top = 0;
  float Right = 0;
  float Bottom = 0;
};

struct TRectD {
  double Left = 0;
  double Top = 0;
  double Right = 0;
  double Bottom = 0;
};

struct TPointD {
  double X = 0;
  double Y = 0;
};

/// Corners in the order top left, top right, bottom right, bottom left.
using TQuad = std::array<TPointD, 4>;

/// The outline of a rectangle with shaped corners, in the order of TQuad.
struct TCornerGeometry {
  TRectF Rect;
  std::array<float, 4> RadiusX{};
  std::array<float, 4> RadiusY{};
  std::array<float, 4> Curve{};
  std::array<std::uint8_t, 4> Mode{};  // 0 bevel, 1 quarter ellipse, 2 to 13 the curves of the corner table
};

}  // namespace meshlo
