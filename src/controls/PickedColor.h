#pragma once

#include <array>
#include <optional>

#include "raster/Types.h"
#include "runtime/Text.h"

namespace meshlo {

/// How far colours may go. All values are parts of 1.
struct TColorBand {
  float LeastSat, MostSat, LeastLum, MostLum;
};
/// Colours on which texts and icons stay readable.
constexpr TColorBand SafeColors{0.075f, 0.499f, 0.25f, 0.77f};
constexpr TColorBand PresetColors{0.075f, 0.4f, 0.25f, 0.45f};

/// A colour while the user changes it. Hue (red 0, green 1 / 3), saturation and lightness are kept beside the colour,
/// which does not tell all of them: grey has no hue.
struct TPickedColor {
  TColor Color = 0;
  float Hue = 0, Sat = 0, Lum = 0;

  static TPickedColor Of(TColor color);
  static TPickedColor OfShade(float hue, float sat, float lum);

  void KeepInside(const TColorBand& band);
  /// To the nearest of 16 hues and 6 saturations. On a circle the hues lie elsewhere than in a box. The colour stays.
  void Snap(bool onCircle);
  /// After the shade was changed.
  void UpdateColor();
};

/// One of the 525 shades of a band: 21 hues, 5 lightnesses and 5 saturations.
constexpr int GridColorCount = 525;
TPickedColor GridColor(int index, const TColorBand& band);

/// The nearest one that has a name, as the eye sees it.
StringView NearestColorName(TColor color);

/// The colours that were chosen, the last one first. Kept while the program runs.
extern std::array<std::optional<TColor>, 10> ColorHistory;
void AddToColorHistory(TColor color);

}  // namespace meshlo
