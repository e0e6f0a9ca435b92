#pragma once

#include <array>
#include <cstdint>

#include "platform/Geometry.h"
#include "platform/Numbers.h"

namespace meshlo {

/// How far neighboring shapes must overlap, in pixels, so that no seam shows between their soft edges.
constexpr double SeamOverlap = 0.70710678118;

/// A rectangle with fractional pixel coordinates.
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

constexpr TRectF ToRectF(const TRect& r) { return {float(r.Left), float(r.Top), float(r.Right), float(r.Bottom)}; }
constexpr TRectD ToRectD(const TRect& r) { return {double(r.Left), double(r.Top), double(r.Right), double(r.Bottom)}; }
inline TRect Rounded(const TRectD& r) {
  return {RoundToInt(r.Left), RoundToInt(r.Top), RoundToInt(r.Right), RoundToInt(r.Bottom)};
}

struct TPointD {
  double X = 0;
  double Y = 0;
};

/// Corners in the order top left, top right, bottom right, bottom left.
using TQuad = std::array<TPointD, 4>;

/// A rectangle with shaped corners. The arrays have the order of TQuad.
struct TCornerGeometry {
  TRectF Rect;
  std::array<float, 4> RadiusX{};
  std::array<float, 4> RadiusY{};
  std::array<float, 4> Curve{};
  std::array<std::uint8_t, 4> Mode{};  // 0 bevel, 1 quarter ellipse, 2 to 13 the curves in CornerCurves
};

}  // namespace meshlo
