/*
 * Turns paints into premultiplied pixels and blends them into rows of the bitmap. A solid paint
 * holds one finished pixel; a gradient maps pixel centers through an inverted transform to
 * positions in a color table, which is set separately from the geometry and survives changes of
 * either. Rows of a single color go from ColorOfRow to BlendColor, others from ColorsOfRow to
 * BlendColors. Coverage scales the source before it is blended, so an edge pixel acts like a more
 * transparent one.
 */
#include "bundle/signal/VectorPaint.h"

#include <algorithm>
#include <cmath>

#include "bindings/abi/VectorRenderer.h"
#include "platform/PremultipliedPixel.h"

namespace meshlo {

namespace {

constexpr int LastEntry = 255;

/// Returns the nearest entry, which is the first one for NaN.
MESHLO_INLINE int Entry(float position) {
  // The order of arguments matters: std::max returns its first one when the comparison fails, as
  // it does for NaN. Clamping before the cast keeps huge values within int, and 254.6 rounds to
  // 255.
  return static_cast<int>(std::min(std::max(0.0f, position), float{LastEntry}) + 0.5f);
}

}  // namespace

void Paint::SetColor(std::uint32_t color) {
  kind_ = Kind::Solid;
  const std::uint32_t alpha = color >> 24, swapped = (color & 0xFF) << 16 | (color & 0xFF00) | (color >> 16 & 0xFF);
  // Making the color opaque and then scaling all four channels by alpha premultiplies it in one
  // step. Half-transparent red comes in as 0x800000FF, is swapped to 0xFFFF0000 and ends as
  // 0x80800000.
  color_ = ScaledPixel(swapped | 0xFF000000, alpha);
}

MESHLO_VECTORIZED void Paint::SetTable(const std::uint16_t* entries) {
  constexpr float perByte = 128, full = 255 * perByte;
  Pixel* table = table_;
#pragma GCC ivdep
  for (int i = 0; i <= LastEntry; ++i) {
    const std::uint16_t* entry = entries + 4 * i;
    // One step of a color byte is 128 in the table's units. An entry with red 32640 and alpha 8192
    // gets alpha 64 and, premultiplied, red 64. The loop is declared free of dependencies, so
    // `entries` must not overlap table_.
    const float alpha = static_cast<float>(entry[3]) * (1 / perByte), share = alpha * (1 / full);
    const auto red = static_cast<Pixel>(static_cast<int>(static_cast<float>(entry[0]) * share + 0.5f));
    const auto green = static_cast<Pixel>(static_cast<int>(static_cast<float>(entry[1]) * share + 0.5f));
    const auto blue = static_cast<Pixel>(static_cast<int>(static_cast<float>(entry[2]) * share + 0.5f));
    table[i] = static_cast<Pixel>(static_cast<int>(alpha + 0.5f)) << 24 | red << 16 | green << 8 | blue;
  }
}

void Paint::SetLinear(const Transform& map) {
  kind_ = Kind::Linear;
  // The inverse takes pixels back to the unit shape, and the scaling turns 0 to 1 into 0 to 255. A
  // map without an inverse becomes all zeros, which paints the whole area with the first entry.
  toIndex_ = map.Inverse().Then({LastEntry, 0, 0, LastEntry, 0, 0});
}

void Paint::SetRadial(const Transform& map) {
  SetLinear(map);
  // This has to follow SetLinear, which sets the kind to Linear.
  kind_ = Kind::Radial;
}

Pixel Paint::ColorOfRow(int y) const {
  // Valid only while SameAlongRow holds. Then x has no influence on the index, and the first pixel
  // center stands for the row.
  return kind_ == Kind::Solid ? color_ : table_[Entry(static_cast<float>(toIndex_({0.5, y + 0.5}).X))];
}

/// Writes the indices of table entries, not colors, into `colors`. Only without the table lookup can the loop be
/// vectorized.
MESHLO_VECTORIZED void Paint::EntriesOfRow(int x, int y, int length, Pixel* colors) const {
  const Point start = toIndex_({x + 0.5, y + 0.5});
  const auto u = static_cast<float>(start.X), v = static_cast<float>(start.Y);
  const auto du = static_cast<float>(toIndex_.A), dv = static_cast<float>(toIndex_.B);
  if (kind_ == Kind::Radial) {
    for (int i = 0; i < length; ++i) {
      // Positions are computed from `i` rather than summed up, so rounding errors don't build up
      // along the row and the steps don't depend on each other. In a radial gradient the distance
      // from the center is the index: (150, 200) gives entry 250.
      const float a = u + du * static_cast<float>(i), b = v + dv * static_cast<float>(i);
      colors[i] = static_cast<Pixel>(Entry(std::sqrt(a * a + b * b)));
    }
  } else {
    for (int i = 0; i < length; ++i) colors[i] = static_cast<Pixel>(Entry(u + du * static_cast<float>(i)));
  }
}

void Paint::ColorsOfRow(int x, int y, int length, Pixel* colors) const {
  if (kind_ == Kind::Solid) {
    std::fill_n(colors, length, color_);
    return;
  }
  EntriesOfRow(x, y, length, colors);
  for (int i = 0; i < length; ++i) colors[i] = table_[colors[i]];
}

/// Scales pixels by rest / 255 and adds `source`.
MESHLO_VECTORIZED static void BlendRow(Pixel* dest, int length, Pixel source, std::uint32_t rest) {
  for (int i = 0; i < length; ++i) dest[i] = source + ScaledPixel(dest[i], rest);
}

void BlendColor(Pixel* dest, int length, Pixel color, int coverage) {
  const Pixel source = ScaledPixel(color, static_cast<std::uint32_t>(coverage));
  // The rest comes from the scaled source and so includes both alpha and coverage: an opaque color
  // at coverage 128 leaves 127 for the old pixel. As no premultiplied channel exceeds its alpha,
  // the sums stay within 255 and don't carry into the next channel.
  const std::uint32_t rest = 255 - (source >> 24);
  if (rest == 0) {
    std::fill_n(dest, length, source);
  } else if (length == 1) {  // the usual length at edges
    *dest = source + ScaledPixel(*dest, rest);
  } else {
    BlendRow(dest, length, source, rest);
  }
}

namespace {

/// Blends two premultiplied pixels. Where they overlap, `mix` computes the result from their channels and alphas, which
/// are 0 to 1.
template <class Mix>
MESHLO_INLINE Pixel BlendChannels(Pixel dest, Pixel source, Mix mix) {
  constexpr float toShare = 1 / 255.0f;
  const float sourceAlpha = static_cast<float>(source >> 24) * toShare,
              destAlpha = static_cast<float>(dest >> 24) * toShare;
  Pixel result = 0;
  for (int shift = 0; shift < 32; shift += 8) {
    const float s = static_cast<float>(source >> shift & 0xFF) * toShare;
    const float d = static_cast<float>(dest >> shift & 0xFF) * toShare;
    // Each pixel keeps its own color where the other is transparent. For alpha, the two parts add
    // up to s + d - s * d, so two halves give 0.75.
    const float alone = s * (1 - destAlpha) + d * (1 - sourceAlpha);
    const float both = shift == 24 ? s * d : mix(s, sourceAlpha, d, destAlpha);
    const auto value = static_cast<int>((alone + both) * 255 + 0.5f);
    result |= static_cast<Pixel>(std::clamp(value, 0, 255)) << shift;
  }
  return result;
}

float Screen(float s, float sourceAlpha, float d, float destAlpha) { return s * destAlpha + d * sourceAlpha - s * d; }

float HardLight(float s, float sourceAlpha, float d, float destAlpha) {
  // Comparing with half the alpha avoids dividing by it, so transparent pixels need no special
  // case. Both branches give sourceAlpha * d at the boundary, so there is no jump.
  return 2 * s <= sourceAlpha ? 2 * s * d : sourceAlpha * destAlpha - 2 * (destAlpha - d) * (sourceAlpha - s);
}

// The same formula with the roles exchanged: here the old pixel decides between darkening and
// lightening.
float Overlay(float s, float sourceAlpha, float d, float destAlpha) { return HardLight(d, destAlpha, s, sourceAlpha); }

}  // namespace

MESHLO_VECTORIZED void BlendColors(Pixel* dest, const Pixel* colors, int length, int coverage, int mode) {
  const auto share = static_cast<std::uint32_t>(coverage);
  auto mixAll = [=](auto mix) {
    for (int i = 0; i < length; ++i) dest[i] = BlendChannels(dest[i], ScaledPixel(colors[i], share), mix);
  };
  switch (mode) {
    case VectorBlendScreen:
      return mixAll(Screen);
    case VectorBlendOverlay:
      return mixAll(Overlay);
    case VectorBlendHardLight:
      return mixAll(HardLight);
    case VectorBlendReplace:
      // This interpolates instead of laying one pixel over the other. At full coverage even a
      // transparent color replaces the old pixel, including its alpha.
      for (int i = 0; i < length; ++i) dest[i] = ScaledPixel(colors[i], share) + ScaledPixel(dest[i], 255 - share);
      return;
    default:
      if (share == 255) {
#pragma GCC ivdep
        for (int i = 0; i < length; ++i) dest[i] = PixelOver(dest[i], colors[i]);
      } else {
#pragma GCC ivdep
        for (int i = 0; i < length; ++i) dest[i] = PixelOver(dest[i], ScaledPixel(colors[i], share));
      }
  }
}

}  // namespace meshlo
