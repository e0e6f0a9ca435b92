#pragma once

#include <array>
#include <optional>

#include "raster/Types.h"
#include "runtime/Text.h"

namespace meshlo {

/// Limits for saturation and lightness, from 0 to 1.
struct TColorBand {
  float MinSat, MaxSat, MinLum, MaxLum;
};
/// Colors on which text and icons are readable.
constexpr TColorBand SafeColors{0.075f, 0.499f, 0.25f, 0.77f};
constexpr TColorBand PresetColors{0.075f, 0.4f, 0.25f, 0.45f};

/// A color that the user is changing. Hue (red 0, green 1 / 3), saturation and lightness are stored as well, because
/// they do not always follow from the color: gray has no hue.
struct TPickedColor {
  TColor Color = 0;
  float Hue = 0, Sat = 0, Lum = 0;

  static TPickedColor Of(TColor color);
  static TPickedColor OfShade(float hue, float sat, float lum);

  void KeepInside(const TColorBand& band);
  /// Rounds to the nearest of 16 hues and 6 saturations. The circle has other hues than the box. Color does not change.
  void Snap(bool onCircle);
  /// Updates Color after a change of hue, saturation or lightness.
  void UpdateColor();
};

/// GridColor returns one of the 525 shades of a band: 21 hues, 5 lightnesses and 5 saturations.
constexpr int GridColorCount = 525;
TPickedColor GridColor(int index, const TColorBand& band);

/// Returns the name of the named color that looks most similar.
StringView NearestColorName(TColor color);

/// The colors selected since the program was started, the latest first.
extern std::array<std::optional<TColor>, 10> ColorHistory;
void AddToColorHistory(TColor color);

}  // namespace meshlo
