/*
 * Converts between a color and its shade, restricts shades, and keeps the history. Hue, Sat and
 * Lum can change without Color, so UpdateColor has to follow when Color should match.
 */
#include "controls/PickedColor.h"

#include <algorithm>
#include <cmath>

#include "raster/Color.h"

namespace meshlo {

std::array<std::optional<TColor>, 10> ColorHistory;

void AddToColorHistory(TColor color) {
  const auto old = std::ranges::find(ColorHistory, color);
  // A known color moves to the front: A B C becomes C A B for C. Otherwise the last slot moves
  // there and is overwritten.
  std::rotate(ColorHistory.begin(), old == ColorHistory.end() ? old - 1 : old,
              old == ColorHistory.end() ? old : old + 1);
  ColorHistory.front() = color;
}

TPickedColor TPickedColor::Of(TColor color) {
  TPickedColor picked;
  picked.Color = color & 0xFFFFFF;
  ColorToHSL(static_cast<TColor32>(picked.Color), picked.Hue, picked.Lum, picked.Sat);
  return picked;
}

TPickedColor TPickedColor::OfShade(float hue, float sat, float lum) {
  TPickedColor picked{0, hue - std::floor(hue), std::clamp(sat, 0.f, 1.f), std::clamp(lum, 0.f, 1.f)};
  picked.UpdateColor();
  return picked;
}

void TPickedColor::KeepInside(const TColorBand& band) {
  Sat = std::clamp(Sat, band.MinSat, band.MaxSat);
  Lum = std::clamp(Lum, band.MinLum, band.MaxLum);
}

void TPickedColor::Snap(bool onCircle) {
  constexpr float step = 22.5f, edge = 15, tolerance = 1e-3f;  // degrees
  // 20 degrees gives sector 1: 24 degrees on the circle, 37.5 in the box. The tolerance keeps a
  // snapped hue in its sector despite rounding errors.
  const float sector = std::ceil((Hue * 360 - edge) / step - tolerance);
  Hue = (sector * step + (onCircle ? 1.5f : edge)) / 360;
  Hue -= std::floor(Hue);
  Sat = std::max(std::nearbyint(Sat * 6) / 6, 1 / 6.f);
}

void TPickedColor::UpdateColor() { Color = static_cast<TColor>(HSLToColor(Hue, Lum, Sat)); }

TPickedColor GridColor(int index, const TColorBand& band) {
  const auto part = [](int step) { return static_cast<float>(step) / 4; };
  // Index 32 means column 1, lightness step 1 and saturation step 2.
  const int column = index / 25;
  const float sat = band.MaxSat - (band.MaxSat - band.MinSat) * part(index % 5);
  // From light to dark, in steps that look equal.
  const float dark = 1 - (std::pow(3.5f, 1 - part(index / 5 % 5)) - 1) / 2.5f;
  return TPickedColor::OfShade(static_cast<float>(column) / 21 + 1.24285714f, sat,
                               band.MaxLum - (band.MaxLum - band.MinLum) * dark);
}

}  // namespace meshlo
