#pragma once

#include <array>
#include <cstdint>

#include "raster/Pixels.h"

// Row loops behind the image's drawing operations. Counts are pixels, alphas 0 to 256, and every result is exact as
// stated: x / 256 is cut down, never rounded.

namespace meshlo {

void FillRow(TPixel* row, int count, TPixel color);
/// p * (256 - alpha) + color * alpha, / 256, for each byte.
void BlendRow(TPixel* row, int count, TPixel color, int alpha);
/// p + (color - p) * share / 4096 for each byte: faint waveforms need finer steps than 256.
TPixel BlendFinely(TPixel pixel, TPixel color, int share);
/// As BlendRow with an alpha of its own for each pixel.
void BlendRowAlphas(TPixel* row, int count, TPixel color, const std::uint16_t* alphas);
/// p + color * alpha / 256 for each byte, saturating.
void AddRowAlphas(TPixel* row, int count, TPixel color, const std::uint16_t* alphas);
/// Premultiplied source over the row: s + (p + 1) * (255 - s.alpha) / 256.
void OverRow(TPixel* row, const TPixel* source, int count);
/// As OverRow, with the source scaled by alpha first.
void OverRowAlpha(TPixel* row, const TPixel* source, int count, int alpha);
/// p * (256 - alpha) + s * alpha, / 256, for each byte.
void MixRow(TPixel* row, const TPixel* source, int count, int alpha);
/// min(255, p * factor / 256) for each byte; factor up to 65535.
void ScaleRow(TPixel* row, int count, int factor);

/// Patterns are four pixels that repeat from the row's start.
void FillPattern(TPixel* row, int count, const TPixel pattern[4]);
void AddPattern(TPixel* row, int count, const TPixel pattern[4]);
void SubtractPattern(TPixel* row, int count, const TPixel pattern[4]);

/// Plain loops over bytes, for images of 24 bits.
void AddBytes(std::uint8_t* bytes, int pixels, TPixel color);
void SubtractBytes(std::uint8_t* bytes, int pixels, TPixel color);

/// Coverages of 0 to 256 for edges: gamma 0 leaves them as they are, 1 to 3 make them stronger.
const std::array<int, 257>& GammaTable(int gamma);

/// Rises from 0 to 1 and flattens there.
template <class Real>
constexpr Real BumpCurve(Real x) {
  return (x - 2) * (x - 2) * x * x;
}

/// A ramp from `start` to `start + difference`, four channels per entry, kept in the range of colour tables: bytes
/// times 128. Up to 256 entries. Flag 1 eases both ends, flag 2 bends the ramp exponentially; a curve of 0 is straight.
constexpr int RampEased = 1, RampExponential = 2;
void BuildGradientRamp(std::uint16_t (*table)[4], int count, const float start[4], const float difference[4],
                       float curve, int flags);

}  // namespace meshlo
