#pragma once

#include <cstdint>

#include "bundle/signal/VectorPath.h"

namespace meshlo {

/// 0xAARRGGBB with premultiplied alpha.
using Pixel = std::uint32_t;

/// What fills an area: nothing, one colour or a gradient. Colours come in with red in the lowest byte and straight
/// alpha.
class Paint {
 public:
  void SetNone() { kind_ = Kind::None; }
  void SetColor(std::uint32_t color);
  /// 256 entries of red, green, blue and alpha, each 0 to 32640.
  void SetTable(const std::uint16_t* entries);
  /// The map takes the gradient's unit square or circle to the pixels.
  void SetLinear(const Transform& map);
  void SetRadial(const Transform& map);

  bool None() const { return kind_ == Kind::None; }
  /// Whether a row of pixels has one colour, which ColorOfRow answers.
  bool SameAlongRow() const { return kind_ == Kind::Solid || (kind_ == Kind::Linear && toIndex_.A == 0); }
  Pixel ColorOfRow(int y) const;
  void ColorsOfRow(int x, int y, int length, Pixel* colors) const;

 private:
  enum class Kind { None, Solid, Linear, Radial };

  void EntriesOfRow(int x, int y, int length, Pixel* colors) const;

  Kind kind_ = Kind::None;
  Pixel color_ = 0;
  Pixel table_[256] = {};
  Transform toIndex_;  // from the middle of a pixel to table entries
};

/// Blends one colour over pixels.
void BlendColor(Pixel* dest, int length, Pixel color, int coverage);
/// Blends colours over pixels as the blend mode says; coverage 0 to 255.
void BlendColors(Pixel* dest, const Pixel* colors, int length, int coverage, int mode);

}  // namespace meshlo
