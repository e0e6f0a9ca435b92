#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

namespace meshlo {

constexpr std::int32_t MaxInt = std::numeric_limits<std::int32_t>::max();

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

/// May come out inverted, which Empty() tells.
constexpr TRect Intersection(const TRect& a, const TRect& b) {
  return {std::max(a.Left, b.Left), std::max(a.Top, b.Top), std::min(a.Right, b.Right), std::min(a.Bottom, b.Bottom)};
}

/// From zero up an RGB colour, red in the low byte (0x00BBGGRR); negative a system colour, which ColorToRGB resolves.
using TColor = std::int32_t;
constexpr TColor clNone = 0x1FFFFFFF;
constexpr TColor clDefault = 0x20000000;

constexpr TColor RGB(int red, int green, int blue) { return (red & 0xFF) | (green & 0xFF) << 8 | (blue & 0xFF) << 16; }
constexpr std::uint8_t GetRValue(TColor color) { return static_cast<std::uint8_t>(color); }
constexpr std::uint8_t GetGValue(TColor color) { return static_cast<std::uint8_t>(color >> 8); }
constexpr std::uint8_t GetBValue(TColor color) { return static_cast<std::uint8_t>(color >> 16); }

/// a * b / c in 64 bits, cut toward zero; 0 when c is 0.
constexpr std::int32_t MulDiv(std::int32_t a, std::int32_t b, std::int32_t c) {
  return c == 0 ? 0 : static_cast<std::int32_t>(std::int64_t{a} * b / c);
}

}  // namespace meshlo
