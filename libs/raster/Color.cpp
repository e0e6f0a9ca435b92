/*
 * Computes shades, blends, hues and contrasts of packed 32-bit colors. The integer shades go
 * through MapBytes, which works byte by byte and saturates, and the amount to add often comes from
 * the luma of the color itself. The hue-based functions unpack a color to floats with ColorToHSL
 * and pack the result with HSLToColor, which leaves the top byte 0. ReadableOn steps the
 * brightness and measures the outcome with ContrastRatio. No state is kept between calls.
 */
#include "raster/Color.h"

#include <algorithm>
#include <cmath>

#include "platform/Numbers.h"
#include "raster/Pixels.h"

namespace meshlo {

namespace {

constexpr std::uint32_t TopByte = 0xFF000000;

// The index must be 0 to 3, because a shift by 32 bits is undefined.
constexpr int Byte(TColor32 color, int index) { return static_cast<int>(color >> 8 * index & 0xFF); }

/// Replaces each of the lowest `count` bytes by the result of `work`, saturated. Other bytes stay.
template <class Work>
TColor32 MapBytes(TColor32 color, int count, Work work) {
  for (int i = 0; i < count; ++i) {
    // Byte i still has its original value here, since earlier rounds replaced only lower bytes.
    // The 64-bit clamp keeps large amounts and factors from overflowing.
    const auto value = static_cast<TColor32>(std::clamp<std::int64_t>(work(Byte(color, i), i), 0, 255));
    color = (color & ~(0xFFu << 8 * i)) | value << 8 * i;
  }
  return color;
}

/// The luma times 65536.
int Luma16(TColor32 color) { return Byte(color, 0) * 19595 + Byte(color, 1) * 38470 + Byte(color, 2) * 7471; }

// Rounding down also wraps negative hues: -0.25 becomes 0.75.
float Fraction(float hue) { return hue - std::floor(hue); }

}  // namespace

TColor32 ColorAddBrightness(TColor32 color, int amount) {
  return MapBytes(color, 3, [amount](int c, int) { return std::int64_t{c} + amount; });
}

TColor32 ColorScaleRGB(TColor32 color, int factor) {
  return MapBytes(color, 3, [factor](int c, int) { return std::int64_t{c} * factor >> 8; });
}

TColor32 ColorScaleARGB(TColor32 color, int factor) {
  return MapBytes(color, 4, [factor](int c, int) { return std::int64_t{c} * factor >> 8; });
}

TColor32 BlendColors(TColor32 a, TColor32 b, int t) {
  // Starts from the byte of b and adds t / 256 of the difference. From 100 toward 50 with t = 128,
  // -6400 >> 8 is -25, which gives 75.
  return MapBytes(b, 3, [a, t](int c, int i) { return c + (std::int64_t{Byte(a, i) - c} * t >> 8); });
}

// The weights in Luma16 add up to 65536, so white gives exactly 255.
int ColorLuma(TColor32 color) { return Luma16(color) >> 16; }

TColor32 ColorAddLuma(TColor32 color, int amount) { return ColorAddBrightness(color, ColorLuma(color) * amount / 256); }

TColor32 SwapRedBlueOpaque(TColor32 color) { return ExchangeRedBlue(color) | TopByte; }

float MakeBevelColorsEven(TColor32 color, TColor32& dark, TColor32& light, float amount) {
  // The divisor removes both the 65536 of Luma16 and the 256 of the amount. Gray 128 with amount
  // 64 gives a distance of 32, so the shades are 96 and 160.
  const float distance = static_cast<float>(Luma16(color) * double(amount) / (1 << 24));
  const int n = RoundToInt(distance);
  dark = ColorAddBrightness(color, -n);
  light = ColorAddBrightness(color, n);
  return distance;
}

void MakeBevelColors(TColor32 color, TColor32& dark, TColor32& light, float darkAmount, float lightAmount) {
  const double luma = Luma16(color) / double(1 << 24);
  dark = ColorAddBrightness(color, -RoundToInt(darkAmount * luma));
  light = ColorAddBrightness(color, RoundToInt(lightAmount * luma));
}

void ShadeBaseInit(ShadeBase& shade, TColor32 color, float amount) {
  shade.Color = color;
  // Factor keeps the unrounded distance, so that ShadeBaseApply rounds once, after scaling by t: 0
  // gives Color and 1 gives Light.
  shade.Factor = MakeBevelColorsEven(color, shade.Dark, shade.Light, amount);
}

TColor32 ShadeBaseApply(const ShadeBase& shade, float t) {
  return ColorAddBrightness(shade.Color, RoundToInt(shade.Factor * t));
}

namespace {

/// The luma with 14 fractional bits, so that 256 times the highest value fits into 32 bits.
std::uint32_t Luma14(TColor32 c) {
  return static_cast<std::uint32_t>(Byte(c, 0) * 4899 + Byte(c, 1) * 9617 + Byte(c, 2) * 1868);
}

/// Returns 256 times the luma that the color has to lose, in the units of Luma14.
std::uint32_t LumaReduction(TColor32 color, TColor32 reference, int w1, int w2) {
  const std::uint32_t own = Luma14(color);
  // With w1 and w2 from 0 to 256, the minimum is at most own * 256, so the unsigned difference
  // cannot wrap below zero.
  return own * 256 - std::min((256 - w1) * own, (256 - w2) * Luma14(reference));
}

}  // namespace

TColor32 ColorMatchLuminance(TColor32 color, TColor32 reference, int w1, int w2) {
  // The shift removes the 14 fractional bits and the factor 256. Gray 200 against gray 100, with
  // both weights 0, loses 100.
  return ColorAddBrightness(color, -static_cast<int>(LumaReduction(color, reference, w1, w2) >> 22)) | TopByte;
}

int ShadowMatchingLuminance(TColor32 color, TColor32 reference, int w1, int w2) {
  // Dividing by the own luma leaves the lost share in 256ths: gray 200 against gray 100 gives 128.
  // For black the reduction is 0, and the divisor 1 avoids a division by zero.
  const std::uint32_t alpha = LumaReduction(color, reference, w1, w2) / std::max(Luma14(color), 1u);
  return static_cast<int>(std::min(alpha, 255u));
}

float RelativeLuminance(float r, float g, float b, float gamma) {
  const double sum = std::pow(r, gamma) * 0.212655 + std::pow(g, gamma) * 0.715158 + std::pow(b, gamma) * 0.072187;
  return static_cast<float>(std::pow(sum, 1 / gamma));
}

void RGBToHSLFloat(float& h, float& l, float& s, float r, float g, float b) {
  const float high = std::max({r, g, b}), low = std::min({r, g, b}), delta = high - low;
  l = (high + low) * 0.5f;
  h = s = 0;
  // Grays have no hue. Leaving here also avoids dividing by zero below, for instance for black and
  // white.
  if (delta == 0) return;
  s = l < 0.5f ? delta / (high + low) : delta / (2 - high - low);
  // Runs from 1/2 for the highest channel to 2/3 for the lowest, so a difference of two distances
  // is at most a sixth of the circle.
  const auto distance = [&](float c) { return ((high - c) / 6 + delta / 2) / delta; };
  if (r == high) {
    h = distance(b) - distance(g);
  } else if (g == high) {
    h = 1 / 3.f + distance(r) - distance(b);
  } else {
    h = 2 / 3.f + distance(g) - distance(r);
  }
  // Reds that lean to blue come out negative: (1, 0, 0.5) gives -1/12, which wraps to 11/12.
  if (h < 0) h += 1;
  if (h > 1) h -= 1;
}

void HSLToRGBFloat(float& r, float& g, float& b, float h, float l, float s) {
  // Written as a negation so that a NaN saturation also ends up as gray.
  if (!(s > 0)) {
    r = g = b = l;
    return;
  }
  // m2 is the highest channel and m1 the lowest, with l as their average. The three channels read
  // the same curve, a third of the circle apart.
  const float m2 = l <= 0.5f ? l * (1 + s) : l + s - l * s;
  const float m1 = 2 * l - m2;
  const auto channel = [&](float hue) {
    hue = Fraction(hue);
    if (hue < 1 / 6.f) return m1 + (m2 - m1) * 6 * hue;
    if (hue < 0.5f) return m2;
    if (hue < 2 / 3.f) return m1 + (m2 - m1) * (2 / 3.f - hue) * 6;
    return m1;
  };
  r = channel(h + 1 / 3.f);
  g = channel(h);
  b = channel(h - 1 / 3.f);
}

void ColorToHSL(TColor32 color, float& h, float& l, float& s) {
  constexpr float scale = 0.003921568859368563f;
  RGBToHSLFloat(h, l, s, Byte(color, 0) * scale, Byte(color, 1) * scale, Byte(color, 2) * scale);
}

TColor32 HSLToColor(float h, float l, float s) {
  float r, g, b;
  HSLToRGBFloat(r, g, b, h, l, s);
  // The mask cuts off high bits instead of saturating, so the channels must stay within 0 to 1.
  const auto byte = [](float value) { return static_cast<TColor32>(RoundToInt(value * 255.0)) & 0xFF; };
  return byte(r) | byte(g) << 8 | byte(b) << 16;
}

void HSVToRGBFloat(float& r, float& g, float& b, float h, float s, float v) {
  const float sector = Fraction(h / 360) * 6;
  // For a tiny negative hue Fraction can round up to 1, which would give sector 6, past the end of
  // the table.
  const int i = std::min(static_cast<int>(sector), 5);
  const float f = sector - i;
  const float p = (1 - s) * v, q = (1 - s * f) * v, t = (1 - (1 - f) * s) * v;
  const float table[6][3] = {{v, t, p}, {q, v, p}, {p, v, t}, {p, q, v}, {t, p, v}, {v, p, q}};
  r = table[i][0];
  g = table[i][1];
  b = table[i][2];
}

TColor32 ColorTintHSL(TColor32 base, TColor32 tint, float amount) {
  float baseHue, lightness, baseSaturation, hue, tintLightness, saturation;
  ColorToHSL(base, baseHue, lightness, baseSaturation);
  ColorToHSL(tint, hue, tintLightness, saturation);
  return HSLToColor(hue, lightness, std::min(saturation, amount));
}

TColor32 ContrastColor(TColor32 color, bool strong) {
  float h, l, s;
  ColorToHSL(color, h, l, s);
  const float luminance = RelativeLuminance(Byte(color, 0) / 255.f, Byte(color, 1) / 255.f, Byte(color, 2) / 255.f, 1);
  const float distance = strong ? 0.7f : 0.5f;
  // Light colors get darker and others lighter. White, not strong, goes from lightness 1 to 0.5.
  l = luminance > (strong ? 0.5f : 0.7f) ? std::max(l - distance, 0.f) : std::min(l + distance, 1.f);
  return HSLToColor(h, l, s);
}

double ContrastRatio(TColor32 a, TColor32 b) {
  const auto light = [](TColor32 color) {
    const auto part = [color](int index) {
      const double value = Byte(color, index) / 255.0;
      return value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
    };
    constexpr double reflection = 0.05;  // ambient light that the screen reflects
    return 0.2126 * part(0) + 0.7152 * part(1) + 0.0722 * part(2) + reflection;
  };
  // The braces matter: this overload returns values, while the one with two arguments would return
  // references to temporaries that are already gone.
  const auto [dark, bright] = std::minmax({light(a), light(b)});
  return bright / dark;
}

TColor32 ReadableOn(TColor32 background, TColor32 color, double minContrast) {
  const bool lighter = ColorLuma(color) > ColorLuma(background);
  for (const int step : {lighter ? 4 : -4, lighter ? -4 : 4}) {  // if there is no room, try the other direction
    // Amount 0 comes first, so a color with enough contrast stays unchanged. At 256 or -256 the
    // shade has reached white or black.
    for (int amount = 0; std::abs(amount) <= 256; amount += step) {
      const TColor32 shade = ColorAddBrightness(color, amount);
      if (ContrastRatio(shade, background) >= minContrast) return shade;
    }
  }
  return color;
}

TColor32 ColorShiftDamped(TColor32 color, bool strong, float divisor) {
  const TColor32 contrast = ContrastColor(color, strong);
  if (strong) return contrast | TopByte;
  if (divisor == 0) return contrast;
  // A weighted average: with divisor 4, contrast 200 and color 100 give (200 + 300) / 4 = 125.
  return MapBytes(contrast, 3,
                  [&](int c, int i) { return RoundToInt((c + (divisor - 1) * Byte(color, i)) / divisor); });
}

}  // namespace meshlo
