#pragma once

#include <cstdint>

// Shades and contrasts of colours. A colour here is four bytes with red lowest (as TColor), unless a function says that
// it treats all bytes alike, which serves pixels too. Factors and amounts of 256 mean all of it.

namespace meshlo {

using TColor32 = std::uint32_t;

/// Adds to red, green and blue, saturating.
TColor32 ColorAddBrightness(TColor32 color, int amount);
/// Scales red, green and blue.
TColor32 ColorScaleRGB(TColor32 color, int factor);
/// Scales all four bytes.
TColor32 ColorScaleARGB(TColor32 color, int factor);
/// `t` of 256 gives a; the top byte is b's.
TColor32 BlendColors(TColor32 a, TColor32 b, int t);
/// 0 to 255.
int ColorLuma(TColor32 color);
/// Brighter by a part (of 256) of its own luma; darker below 0.
TColor32 ColorAddLuma(TColor32 color, int amount);
/// Exchanges red and blue and sets the top byte: between a colour and an opaque pixel.
TColor32 SwapRedBlueOpaque(TColor32 color);

/// A darker and a lighter shade, further away the brighter the colour is. Returns the distance.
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

/// Darkens by w1 / 256 at least, and on until the luma is at most (256 - w2) / 256 of the reference's.
TColor32 ColorMatchLuminance(TColor32 color, TColor32 reference, int w1, int w2);
/// The alpha that black needs to darken the colour as much.
int ShadowMatchingLuminance(TColor32 color, TColor32 reference, int w1, int w2);

/// Of 0 to 1 each.
float RelativeLuminance(float r, float g, float b, float gamma);
/// Hue, lightness and saturation are 0 to 1.
void RGBToHSLFloat(float& h, float& l, float& s, float r, float g, float b);
void HSLToRGBFloat(float& r, float& g, float& b, float h, float l, float s);
void ColorToHSL(TColor32 color, float& h, float& l, float& s);
TColor32 HSLToColor(float h, float l, float s);
/// The hue in degrees.
void HSVToRGBFloat(float& r, float& g, float& b, float h, float s, float v);
/// The tint's hue on the base's lightness.
TColor32 ColorTintHSL(TColor32 base, TColor32 tint, float amount);
/// Stands out from the colour.
TColor32 ContrastColor(TColor32 color, bool strong);
/// From 1 for equal colours to 21 for black and white, as the eye sees them.
double ContrastRatio(TColor32 a, TColor32 b);
/// The colour for a small text on this ground: as it is, or as much lighter or darker as it takes for that contrast.
TColor32 ReadableOn(TColor32 ground, TColor32 color, double least = 4.5);
/// Part of the way to the contrast colour: the whole way when strong, else 1 / divisor of it.
TColor32 ColorShiftDamped(TColor32 color, bool strong, float divisor);

}  // namespace meshlo
