/*
 * Converts between points of the color field and colors, and paints the field. PlaceAt turns a
 * point into fractions of hue and saturation for both shapes, and Contains and ColorAt build on
 * it. PlaceOf goes the other way, to find where a color lies. Draw asks Contains and ColorAt about
 * each pixel and then adds the guide lines. The snapping in ColorAt, the cell centers in PlaceOf
 * and the grid lines have to agree, so change them together.
 */
#include "controls/HueField.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/Numbers.h"
#include "raster/Color.h"

namespace meshlo {
namespace {

constexpr double Turn = 2 * std::numbers::pi;
constexpr int Hues = 16, Saturations = 6;

TPixel GrayOf(TPixel pixel) {
  const auto luma = static_cast<TPixel>(ColorLuma(ExchangeRedBlue(pixel)));
  return 0xFF000000 | luma << 16 | luma << 8 | luma;
}

// Wraps negative values too: -0.25 becomes 0.75.
double Fraction(double value) { return value - std::floor(value); }

}  // namespace

THueField::TPlace THueField::PlaceAt(double x, double y) const {
  if (Mode == HueBox) return {(x - Margin) / (Width - 2 * Margin), 1 - (y - Margin) / (Height - 2 * Margin)};
  x -= Width / 2;
  y -= Height / 2;
  // With x and -y exchanged in the arctangent, hue 0 is at the top and grows clockwise: the right
  // side is 0.25 and the left side, at -0.25, wraps to 0.75. Sat is not limited here, so points
  // outside the circle give more than 1.
  return {Fraction(ArcTan2Double(x, -y) / Turn), std::hypot(x, y) / Radius()};
}

bool THueField::Contains(int x, int y) const {
  const TPlace place = PlaceAt(x, y);
  // Hue 1 is excluded because it is the same color as hue 0. In the circle only Sat can fail.
  return place.Sat >= 0 && place.Sat <= 1 && place.Hue >= 0 && place.Hue < 1;
}

TPickedColor THueField::ColorAt(int x, int y, float lum) const {
  auto [hue, sat] = PlaceAt(x, y);
  sat = std::clamp(sat, 0.0, 1.0);
  // Hue stays below 1 so that the right edge still falls into the last cell, 15, and not into a
  // cell 16.
  if (Mode == HueBox) hue = std::clamp(hue, 0.0, 1 - 1e-6);
  if (Snap && Mode == HueBox) {
    // Each column has the hue of its index less a third of a step, so column 0 gets -1/48. PlaceOf
    // adds the third again.
    hue = (std::floor(hue * Hues) - 1 / 3.0) / Hues;
    // A row takes the saturation of its upper edge: 0.5 gives 4/6. The lowest row is therefore 1/6
    // and not gray, and the minimum keeps the top edge at 6/6.
    sat = std::min(std::floor(sat * Saturations) + 1, double(Saturations)) / Saturations;
  } else if (Snap) {
    // Sectors are centered on their hues, hence the rounding. Saturation is rounded down, so the
    // innermost disc is pure gray.
    hue = std::nearbyint(hue * Hues) / Hues;
    sat = std::floor(sat * Saturations) / Saturations;
  }
  return TPickedColor::OfShade(static_cast<float>(hue), static_cast<float>(sat), lum);
}

TPointD THueField::PlaceOf(const TPickedColor& color) const {
  double hue = color.Hue, sat = color.Sat;
  if (Mode == HueBox) {
    if (Snap) {  // the middle of the cell
      // Fraction brings a hue stored as 47/48 back to column 0: 15.667 + 0.333 is 16, which wraps
      // to 0, and the marker goes to the middle of that column.
      hue = (Fraction(std::nearbyint(hue * Hues + 1 / 3.0) / Hues) * Hues + 0.5) / Hues;
      sat = (std::nearbyint(sat * Saturations) - 0.5) / Saturations;
    }
    return {Margin + hue * (Width - 2 * Margin), Margin + (1 - sat) * (Height - 2 * Margin)};
  }
  if (Snap) {
    hue = std::nearbyint(hue * Hues) / Hues;
    // Half a step leads to the middle of the ring: 3/6 becomes 0.583. Full saturation stays on the
    // rim.
    sat = std::min(sat + 0.5 / Saturations, 1.0);
  }
  return {Width / 2 + std::sin(hue * Turn) * sat * Radius(), Height / 2 - std::cos(hue * Turn) * sat * Radius()};
}

void THueField::Draw(TDIB& image, TPixel background, TPixel line) const {
  image.SetSize(Width, Height, 32);
  image.FillRectAlpha(image.BoundsRect(), background);
  for (int y = 0; y < Height; ++y) {
    for (int x = 0; x < Width; ++x) {
      if (!Contains(x, y)) continue;
      TPickedColor color = ColorAt(x, y, 0.5f);
      // The test uses the saturation of the color at lightness 0.5. Only then is the color
      // replaced by a darker one.
      const bool gray = OnlySafe && (color.Sat < SafeColors.MinSat || color.Sat > 0.5f);
      if (gray) color = ColorAt(x, y, 0.35f);
      auto pixel = SwapRedBlueOpaque(static_cast<TColor32>(color.Color));
      if (Mode == HueCircle) {  // the circle shows hues at full brightness, and gray as white
        float r, g, b;
        HSVToRGBFloat(r, g, b, color.Hue * 360, color.Sat, gray ? 0.7f : 1);
        const auto byte = [](float part) { return static_cast<TPixel>(part * 255); };
        pixel = 0xFF000000 | byte(r) << 16 | byte(g) << 8 | byte(b);
      }
      image.SetPixel(x, y, gray ? GrayOf(pixel) : pixel);
    }
  }
  Mode == HueBox ? DrawBoxGuides(image, line) : DrawCircleGuides(image, background);
}

void THueField::DrawCircleGuides(TDIB& image, TPixel line) const {
  const auto cx = static_cast<float>(Width / 2), cy = static_cast<float>(Height / 2);
  const auto radius = static_cast<float>(Radius());
  image.FillCircleAA(0xFF000000, cx, cy, radius - 0.5f, radius + 1.375f * Scale, 2 / 3.f);
  if (!Snap) return;
  for (int ring = 1; ring < Saturations; ++ring) {
    const float r = radius * static_cast<float>(ring) / Saturations;
    image.FillCircleAA(line, cx, cy, r - 0.7f * Scale, r + 0.7f * Scale, 1);
  }
  for (int i = 0; i < Hues; ++i) {
    float sine, cosine;
    // The half step puts the spokes between the hues, where the rounding in ColorAt changes over.
    // The angles are symmetrical about the horizontal axis, so adding the cosine to y gives the
    // same spokes as subtracting it.
    SinCosSingle(static_cast<float>((i + 0.5) * Turn / Hues), sine, cosine);
    const auto at = [&](double r, double center, double part) { return static_cast<float>(center + part * r); };
    // Spokes begin at the first ring, because the gray disc has no hues to separate.
    const double inner = radius / Saturations, outer = radius - Scale;
    image.DrawLineAA(line, 0, at(inner, cx, sine), at(inner, cy, cosine), at(outer, cx, sine), at(outer, cy, cosine),
                     Scale / 2, 1);
  }
}

void THueField::DrawBoxGuides(TDIB& image, TPixel line) const {
  const int width = Width - 2 * Margin, height = Height - 2 * Margin;
  const int thin = std::max(1, static_cast<int>(Scale));
  const TRect frame{Margin, Margin, Margin + width, Margin + height};
  for (int i = 1; Snap && i < Hues; ++i) {
    const int x = Margin + RoundToInt(double(i) * width / Hues);
    image.FillRectAlpha({x, frame.Top, x + thin, frame.Bottom}, line);
  }
  for (int i = 1; Snap && i < Saturations; ++i) {
    const int y = Margin + RoundToInt(double(i) * height / Saturations);
    image.FillRectAlpha({frame.Left, y, frame.Right, y + thin}, line);
  }
  image.FrameRectAlpha(frame, line, 256, thin);
}

}  // namespace meshlo
