/*
 * Fills rectangles with plain colors, gradients and hatches according to pixelMode_. Frames,
 * bevels and rectangles with fractional edges are split into strips for FillRectAlpha, which clips
 * each one. Gradients and hatches need 32 bits; they clip once, then build four pixels per row,
 * aligned to the pattern origin, and pass them to WritePatternRow.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "raster/Color.h"
#include "raster/DIB.h"
#include "raster/FloatColor.h"
#include "raster/Kernels.h"

namespace meshlo {

namespace {

/// Added before rounding down, because rounding errors may have made a whole number slightly too small.
constexpr double Slack = 6.4e-7;

}  // namespace

// Alpha runs from 1 to 256, where 256 replaces the old color completely; larger values are capped
// and smaller ones draw nothing. Adding and subtracting use the color already scaled by alpha.
void TDIB::FillRectAlpha(const TRect& area, TPixel color, int alpha) {
  TRect rect = area;
  if (bytesPerPixel_ < 3 || alpha < 1 || !ClipToRect(rect)) return;
  alpha = std::min(alpha, 256);
  const int width = rect.Width();
  const TPixel scaled = ColorScaleARGB(color, alpha);
  const TPixel pattern[4] = {scaled, scaled, scaled, scaled};
  // Negative when rows are stored from the bottom up. The lowest address then belongs to the last
  // row, so a single long fill has to begin there.
  const std::int64_t step = PixelAddress(rect.Left, rect.Top + 1) - PixelAddress(rect.Left, rect.Top);
  if (pixelMode_ == TDIBPixelMode::pmNormal && bytesPerPixel_ == 4 && alpha == 256 && std::abs(step) == 4 * width) {
    // Fill rows without gaps between them as one long row.
    return FillRow(PixelsAt(PixelAddress(rect.Left, step > 0 ? rect.Top : rect.Bottom - 1)), width * rect.Height(),
                   color);
  }
  for (std::int32_t y = rect.Top; y < rect.Bottom; ++y) {
    std::uint8_t* row = PixelAddress(rect.Left, y);
    if (pixelMode_ == TDIBPixelMode::pmNormal && bytesPerPixel_ == 4) {
      if (alpha == 256) {
        FillRow(PixelsAt(row), width, color);
      } else {
        BlendRow(PixelsAt(row), width, color, alpha);
      }
    } else if (pixelMode_ == TDIBPixelMode::pmAdd) {
      bytesPerPixel_ == 4 ? AddPattern(PixelsAt(row), width, pattern) : AddBytes(row, width, scaled);
    } else if (pixelMode_ == TDIBPixelMode::pmSubtract) {
      bytesPerPixel_ == 4 ? SubtractPattern(PixelsAt(row), width, pattern) : SubtractBytes(row, width, scaled);
    } else {
      // With 24 bits both products are rounded down separately, with 32 bits only their sum.
      const bool channel = pixelMode_ == TDIBPixelMode::pmChannel;
      // Either one selected channel changes, or the three color bytes, which leaves alpha alone.
      const int first = channel ? PixelChannel : 0, last = channel ? PixelChannel : 2;
      for (int x = 0; x < width; ++x, row += bytesPerPixel_) {
        for (int c = first; c <= last; ++c) {
          // With alpha 128, old 101 and new 51, the products are 12928 and 6528. Rounded
          // separately they give 50 + 25 = 75; their sum gives 76.
          const int old = row[c] * (256 - alpha), added = int(color >> 8 * c & 0xFF) * alpha;
          row[c] = static_cast<std::uint8_t>(bytesPerPixel_ == 3 ? (old >> 8) + (added >> 8) : (old + added) >> 8);
        }
      }
    }
  }
}

// Top and bottom strips own the corners and the sides run between them, so a translucent frame is
// not blended twice there, provided r is at least twice width in height and breadth. For rows 0 to
// 9 and width 2, the sides cover rows 2 to 7.
void TDIB::FrameRectAlpha(const TRect& r, TPixel color, int alpha, int width) {
  FillRectAlpha({r.Left, r.Top, r.Right, std::min(r.Bottom, r.Top + width)}, color, alpha);
  FillRectAlpha({r.Left, std::max(r.Bottom - width, r.Top), r.Right, r.Bottom}, color, alpha);
  FillRectAlpha({r.Left, r.Top + width, std::min(r.Right, r.Left + width), r.Bottom - width}, color, alpha);
  FillRectAlpha({std::max(r.Right - width, r.Left), r.Top + width, r.Right, r.Bottom - width}, color, alpha);
}

void TDIB::FramedFillRect(const TRect& r, TPixel frameColor, TPixel fillColor, int alpha, int width) {
  FrameRectAlpha(r, frameColor, alpha, width);
  FillRectAlpha(Grown(r, -width), fillColor, alpha);
}

// The top right and bottom left corners take the bottomRight color. Strips are not limited to r as
// in FrameRectAlpha, so r must measure at least twice width both ways.
void TDIB::BevelRect(const TRect& r, TPixel topLeft, TPixel bottomRight, int alpha, int width) {
  FillRectAlpha({r.Left, r.Top, r.Right - width, r.Top + width}, topLeft, alpha);
  FillRectAlpha({r.Left, r.Bottom - width, r.Right, r.Bottom}, bottomRight, alpha);
  FillRectAlpha({r.Left, r.Top + width, r.Left + width, r.Bottom - width}, topLeft, alpha);
  FillRectAlpha({r.Right - width, r.Top, r.Right, r.Bottom - width}, bottomRight, alpha);
}

// The bands above and below span the whole clip width, and the side bands cover just the rows of
// r, so no area is blended twice.
void TDIB::FillOutsideRect(const TRect& r, TPixel color, int alpha) {
  const TRect clip = clip_;
  FillRectAlpha({clip.Left, clip.Top, clip.Right, r.Top}, color, alpha);
  FillRectAlpha({clip.Left, r.Bottom, clip.Right, clip.Bottom}, color, alpha);
  FillRectAlpha({clip.Left, r.Top, r.Left, r.Bottom}, color, alpha);
  FillRectAlpha({r.Right, r.Top, clip.Right, r.Bottom}, color, alpha);
}

// Draws fractional edges by coverage: the inner rectangle gets full alpha, edge strips get a share
// of it, and corners get the product of two shares.
void TDIB::FillRectF(const TRectF& rect, TPixel color, int alpha, int gamma) {
  if (bytesPerPixel_ < 3 || alpha < 1) return;
  /// The position of an edge, in 256ths of a pixel.
  struct Edge {
    // Rounds down to 256ths, with a tiny allowance for rounding errors. 2.75 becomes 704, which is
    // pixel 2 and fraction 192; -0.25 becomes -64, which is pixel -1 and fraction 192. The clamp
    // keeps the pixel number within 32 bits.
    explicit Edge(double value)
        : Fixed(std::llrint(std::clamp(value, -1e6, 1e6) * 256 - 0.49999997)),
          Pixel(static_cast<std::int32_t>(Fixed >> 8)),
          Fraction(static_cast<int>(Fixed & 255)) {}
    std::int64_t Fixed;
    std::int32_t Pixel;
    int Fraction;
  };
  const Edge left(rect.Left), top(rect.Top), right(rect.Right), bottom(rect.Bottom);
  if (left.Fixed >= right.Fixed || top.Fixed >= bottom.Fixed) return;
  int leftCover = 255 - left.Fraction, rightCover = right.Fraction;
  int topCover = 255 - top.Fraction, bottomCover = bottom.Fraction;
  if (right.Pixel <= left.Pixel) {
    // Both edges lie in one pixel, so their distance is the coverage: from 2.25 to 2.75 this is
    // (192 + 191) & 255 = 127. The other cover is cleared, and the second column is skipped below.
    leftCover = (right.Fraction + leftCover) & 255;
    rightCover = 0;
  }
  if (bottom.Pixel <= top.Pixel) {
    topCover = (bottom.Fraction + topCover) & 255;
    bottomCover = 0;
  }
  const auto& table = GammaTable(gamma);
  // Coverage is corrected by the gamma table first and then scaled by alpha.
  const auto edgeAlpha = [&](int coverage) { return table[coverage] * alpha >> 8; };
  const TRect inner = {left.Pixel + 1, top.Pixel + 1, right.Pixel, bottom.Pixel};
  FillRectAlpha(inner, color, alpha);

  const auto column = [&](std::int32_t x, int cover) {
    if (x < clip_.Left || x >= clip_.Right) return;
    FillRectAlpha({x, inner.Top, x + 1, inner.Bottom}, color, edgeAlpha(cover));
    const auto corner = [&](std::int32_t y, int other) {
      // Half coverage in both directions, 128 * 128 >> 8, leaves 64. Corners bypass FillRectAlpha,
      // so the clip is tested here.
      if (y >= clip_.Top && y < clip_.Bottom) BlendPixel(x, y, color, edgeAlpha(cover * other >> 8));
    };
    corner(top.Pixel, topCover);
    if (bottom.Pixel != top.Pixel) corner(bottom.Pixel, bottomCover);
  };
  column(left.Pixel, leftCover);
  if (right.Pixel != left.Pixel) column(right.Pixel, rightCover);
  FillRectAlpha({inner.Left, top.Pixel, inner.Right, top.Pixel + 1}, color, edgeAlpha(topCover));
  if (bottom.Pixel != top.Pixel) {
    FillRectAlpha({inner.Left, bottom.Pixel, inner.Right, bottom.Pixel + 1}, color, edgeAlpha(bottomCover));
  }
}

/// Draws a row with a pattern of four pixels, beginning with the first.
void TDIB::WritePatternRow(const TRect& row, const TPixel pattern[4], int alpha) {
  TPixel* pixels = PixelsAt(PixelAddress(row.Left, row.Top));
  const int width = row.Width();
  switch (pixelMode_) {
    case TDIBPixelMode::pmAdd:
      return AddPattern(pixels, width, pattern);
    case TDIBPixelMode::pmSubtract:
      return SubtractPattern(pixels, width, pattern);
    case TDIBPixelMode::pmChannel:
      return;
    default:
      if (alpha >= 256) return FillPattern(pixels, width, pattern);
      // Old pixels keep the remaining weight, 192 of 256 for alpha 64, and the scaled pattern
      // supplies the rest.
      ScaleRow(pixels, width, 256 - alpha);
      AddPattern(pixels, width, pattern);
  }
}

// Blends from color1 at the top to color2 at the bottom, with dithering to hide the steps between
// levels.
void TDIB::FillRectGradient(const TRect& area, TPixel color1, TPixel color2, int alpha, int flags) {
  TRect rect = area;
  if (bitDepth_ != 32 || alpha < 1 || !ClipToRect(rect)) return;
  // Ties the dithering to the corner of area. The casts do no harm, as positions are used modulo
  // 4.
  if (!(flags & GradientKeepsPattern))
    SetPatternOrigin(static_cast<std::uint8_t>(area.Left), static_cast<std::uint8_t>(area.Top));

  const int ends = flags & GradientWithoutEnds ? 1 : 0;
  const double top = area.Top;
  // Five rows give a span of 4 and run from 0 to 1; without ends the span is 6 and they run from
  // 1/6 to 5/6. Using area instead of rect keeps colors in place under clipping, and the minimum
  // avoids dividing by zero for a single row.
  const double span = std::max(area.Bottom - top - 1 + 2 * ends, 1.0);
  const double strength = std::min(alpha, 256) / 16.0;  // gives sixteenths of a level
  const FloatColor from = UnpackFloatColor(color1), to = UnpackFloatColor(color2);
  int dither[4][4][4];  // in sixteenths, by row and column of the pattern and by channel
  for (int row = 0; row < 4; ++row) {
    for (int i = 0; i < 4; ++i) {
      for (int k = 0; k < 4; ++k) {
        constexpr int steps[] = {4, 0, 12, 8};
        const int j = (row + k) & 3;
        // For each channel, the 16 cells hold 0 to 15 once each. The row shift by k makes the
        // channels step up at different pixels.
        dither[row][i][k] = j + steps[(rect.Left - patternX_ + 2 * j + i) & 3];
      }
    }
  }
  for (std::int32_t y = rect.Top; y < rect.Bottom; ++y) {
    double t = (y - top + ends) / span;
    if (flags & GradientSquared) t *= t;
    const FloatColor color = MixColors(from, to, t);
    int levels[4];
    for (int k = 0; k < 4; ++k) levels[k] = static_cast<int>(color[k] * strength + Slack);
    TPixel pattern[4] = {};
    for (int i = 0; i < 4; ++i) {
      for (int k = 0; k < 4; ++k) {
        // A level of 10.5 is 168 sixteenths, so the eight cells holding 8 or more give 11 and the
        // others 10. The maximum, 4080 + 15, still yields 255 and cannot spill into the next
        // channel.
        pattern[i] |= static_cast<TPixel>((levels[k] + dither[(y - patternY_) & 3][i][k]) >> 4) << 8 * k;
      }
    }
    WritePatternRow({rect.Left, y, rect.Right, y + 1}, pattern, alpha);
  }
  if (!(flags & GradientKeepsPattern)) ClearPatternOrigin();
}

// Uses the current pattern origin, so adjoining areas share one continuous hatch. Unknown styles
// fall back to the first pattern.
void TDIB::FillHatchRect(const TRect& area, TPixel color1, TPixel color2, TPixel color3, int style) {
  TRect rect = area;
  if (bitDepth_ != 32 || !ClipToRect(rect)) return;
  // The digits are color numbers. Styles 2 and 3 count the pattern's rows upwards, the others downwards.
  static constexpr const char* styles[] = {"1212212112122121", "1323313223133231", "2313323213233232",
                                           "1311323113111111", "1111123113311111"};
  const bool known = style >= 1 && style <= 4;
  const char* cells = styles[known ? style : 0];
  const TPixel colors[] = {color1, color2, color3};
  for (std::int32_t y = rect.Top; y < rect.Bottom; ++y) {
    // One row below the origin, down is 1 and up is 3. The mask also gives 0 to 3 for negative
    // differences.
    const int down = (y - patternY_) & 3, up = (patternY_ - y) & 3;
    const char* line = cells + 4 * (style == 2 || style == 3 ? up : down);
    TPixel pattern[4];
    for (int i = 0; i < 4; ++i) pattern[i] = colors[line[(rect.Left - patternX_ + i) & 3] - '1'];
    WritePatternRow({rect.Left, y, rect.Right, y + 1}, pattern, 256);
  }
}

}  // namespace meshlo
