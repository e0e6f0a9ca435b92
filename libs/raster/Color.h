#pragma once

#include <cstdint>

// Shades and contrasts of colors. Colors have red in the lowest byte, like TColor. Functions that treat all channels
// alike also work on pixels. Integer factors are in 256ths.

namespace meshlo {

using TColor32 = std::uint32_t;

/// Adds the amount to red, green and blue, saturating.
TColor32 ColorAddBrightness(TColor32 color, int amount);
/// Scales red, green and blue.
TColor32 ColorScaleRGB(TColor32 color, int factor);
/// Scales all four bytes.
TColor32 ColorScaleARGB(TColor32 color, int factor);
/// Mixes the colors: the weight of a is t / 256, and the top byte is that of b.
TColor32 BlendColors(TColor32 a, TColor32 b, int t);
/// Returns the luma, 0 to 255.
int ColorLuma(TColor32 color);
/// Adds amount / 256 of the color's luma to red, green and blue. A negative amount darkens.
TColor32 ColorAddLuma(TColor32 color, int amount);
/// Converts between a color and an opaque pixel: swaps red and blue and sets the top byte to 255.
TColor32 SwapRedBlueOpaque(TColor32 color);

/// Makes a darker and a lighter shade, each amount / 256 of the color's luma away. Returns this distance.
float MakeBevelColorsEven(TColor32 color, TColor32& dark, TColor32& light, float amount);
void MakeBevelColors(TColor32 color, TColor32& dark, TColor32& light, float darkAmount, float lightAmount);

struct ShadeBase {
  TColor32 Color = 0;
  TColor32 Dark = 0;
  TColor32 Light = 0;
  float Factor = 0;
};
void ShadeBaseInit(ShadeBase& shade, TColor32 color, float amount);
TColor32 ShadeBaseApply(const ShadeBase& shade, float t);

/// Darkens the color by at least w1 / 256 of its luma, and until its luma is at most (256 - w2) / 256 of the
/// reference's.
TColor32 ColorMatchLuminance(TColor32 color, TColor32 reference, int w1, int w2);
/// Returns the alpha, 0 to 255, with which black darkens the color as much as ColorMatchLuminance does.
int ShadowMatchingLuminance(TColor32 color, TColor32 reference, int w1, int w2);

/// Red, green, blue and the result are 0 to 1.
float RelativeLuminance(float r, float g, float b, float gamma);
/// Hue, lightness and saturation are 0 to 1.
void RGBToHSLFloat(float& h, float& l, float& s, float r, float g, float b);
void HSLToRGBFloat(float& r, float& g, float& b, float h, float l, float s);
void ColorToHSL(TColor32 color, float& h, float& l, float& s);
TColor32 HSLToColor(float h, float l, float s);
/// The hue is in degrees.
void HSVToRGBFloat(float& r, float& g, float& b, float h, float s, float v);
/// Combines the lightness of the base with the hue and saturation of the tint. The saturation is at most `amount`.
TColor32 ColorTintHSL(TColor32 base, TColor32 tint, float amount);
/// Returns a much lighter or darker shade of the color, which contrasts with it.
TColor32 ContrastColor(TColor32 color, bool strong);
/// Returns the contrast ratio as defined by WCAG, from 1 for equal colors to 21 for black and white.
double ContrastRatio(TColor32 a, TColor32 b);
/// Returns the color, made lighter or darker if its contrast ratio to the background is below `minContrast`. The
/// default suits small text.
TColor32 ReadableOn(TColor32 background, TColor32 color, double minContrast = 4.5);
/// Moves the color toward its ContrastColor: all the way if strong, otherwise by 1 / divisor of the distance.
TColor32 ColorShiftDamped(TColor32 color, bool strong, float divisor);

}  // namespace meshlo
