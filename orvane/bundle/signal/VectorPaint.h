#pragma once

#include <cstdint>

#include "bundle/signal/VectorPath.h"

namespace meshlo {

/// 0xAARRGGBB with premultiplied alpha.
using Pixel = std::uint32_t;

/// The paint that fills an area: one color, a gradient or nothing. Colors are passed in with straight alpha, and to
/// SetColor with red in the lowest byte.
class Paint {
 public:
  void SetNone() { kind_ = Kind::None; }
  void SetColor(std::uint32_t color);
  /// Sets the colors of gradients: 256 entries of red, green, blue and alpha, each 0 to 32640.
  void SetTable(const std::uint16_t* entries);
  /// `map` transforms the unit square of a linear gradient, or the unit circle of a radial one, to pixels.
  void SetLinear(const Transform& map);
  void SetRadial(const Transform& map);

  bool None() const { return kind_ == Kind::None; }
  /// Returns whether each row of pixels has a single color, which ColorOfRow returns.
  bool SameAlongRow() const { return kind_ == Kind::Solid || (kind_ == Kind::Linear && toIndex_.A == 0); }
  Pixel ColorOfRow(int y) const;
  void ColorsOfRow(int x, int y, int length, Pixel* colors) const;

 private:
  enum class Kind { None, Solid, Linear, Radial };

  void EntriesOfRow(int x, int y, int length, Pixel* colors) const;

  Kind kind_ = Kind::None;
  Pixel color_ = 0;
  Pixel table_[256] = {};
  Transform toIndex_;  // maps pixel centers to table entries
};

/// Blends one color over pixels.
void BlendColor(Pixel* dest, int length, Pixel color, int coverage);
/// Blends colors with pixels. `mode` is a VectorBlendMode, `coverage` 0 to 255.
void BlendColors(Pixel* dest, const Pixel* colors, int length, int coverage, int mode);

}  // namespace meshlo
