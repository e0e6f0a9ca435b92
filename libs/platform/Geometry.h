#pragma once

#include <algorithm>
#include <cstdint>

namespace meshlo {

struct TPoint {
  std::int32_t X = 0;
  std::int32_t Y = 0;
  bool operator==(const TPoint&) const = default;
};

/// Right and bottom are exclusive.
struct TRect {
  std::int32_t Left = 0;
  std::int32_t Top = 0;
  std::int32_t Right = 0;
  std::int32_t Bottom = 0;

  constexpr std::int32_t Width() const { return Right - Left; }
  constexpr std::int32_t Height() const { return Bottom - Top; }
  constexpr bool Empty() const { return Left >= Right || Top >= Bottom; }
  constexpr bool Contains(TPoint p) const { return p.X >= Left && p.X < Right && p.Y >= Top && p.Y < Bottom; }
  constexpr TRect Moved(std::int32_t dx, std::int32_t dy) const {
    return {Left + dx, Top + dy, Right + dx, Bottom + dy};
  }
  bool operator==(const TRect&) const = default;
};

/// Returns an empty rectangle if the two do not overlap. Its sides can then be in reverse order.
constexpr TRect Intersection(const TRect& a, const TRect& b) {
  return {std::max(a.Left, b.Left), std::max(a.Top, b.Top), std::min(a.Right, b.Right), std::min(a.Bottom, b.Bottom)};
}

/// Returns the smallest rectangle that contains both.
constexpr TRect Union(const TRect& a, const TRect& b) {
  return {std::min(a.Left, b.Left), std::min(a.Top, b.Top), std::max(a.Right, b.Right), std::max(a.Bottom, b.Bottom)};
}

/// Moves each side outwards by this distance, or inwards if it is negative.
constexpr TRect Grown(const TRect& r, std::int32_t by) {
  return {r.Left - by, r.Top - by, r.Right + by, r.Bottom + by};
}

}  // namespace meshlo
