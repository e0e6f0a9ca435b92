#pragma once

#include <array>
#include <cstdint>

#include "raster/Pixels.h"

// Row loops for the drawing operations of TDIB. Counts are in pixels, and alphas are 0 to 256. Results are exact: a
// division by 256 rounds down. In the formulas, p is a byte of the row and s the same byte of the source.

namespace meshlo {

void FillRow(TPixel* row, int count, TPixel color);
/// Sets each byte to (p * (256 - alpha) + color * alpha) / 256.
void BlendRow(TPixel* row, int count, TPixel color, int alpha);
/// Returns p + (color - p) * share / 4096 for each byte. Faint waveforms need finer steps than 256.
TPixel BlendFinely(TPixel pixel, TPixel color, int share);
/// Like BlendRow, with a separate alpha for each pixel.
void BlendRowAlphas(TPixel* row, int count, TPixel color, const std::uint16_t* alphas);
/// Sets each byte to p + color * alpha / 256, saturating.
void AddRowAlphas(TPixel* row, int count, TPixel color, const std::uint16_t* alphas);
/// Draws the premultiplied source over the row: s + (p + 1) * (255 - alpha of the source) / 256, saturating.
void OverRow(TPixel* row, const TPixel* source, int count);
/// Like OverRow, but multiplies the source by alpha / 256 first.
void OverRowAlpha(TPixel* row, const TPixel* source, int count, int alpha);
/// Sets each byte to (p * (256 - alpha) + s * alpha) / 256.
void MixRow(TPixel* row, const TPixel* source, int count, int alpha);
/// Sets each byte to min(255, p * factor / 256). The factor can be up to 65535.
void ScaleRow(TPixel* row, int count, int factor);

/// A pattern consists of four pixels, which repeat from the start of the row.
void FillPattern(TPixel* row, int count, const TPixel pattern[4]);
void AddPattern(TPixel* row, int count, const TPixel pattern[4]);
void SubtractPattern(TPixel* row, int count, const TPixel pattern[4]);

/// Add a color to the pixels of a 24-bit image, or subtract it, saturating.
void AddBytes(std::uint8_t* bytes, int pixels, TPixel color);
void SubtractBytes(std::uint8_t* bytes, int pixels, TPixel color);

/// Returns the table that maps the coverage of edge pixels, 0 to 256. Gamma 0 changes nothing; 1 to 3 make edges
/// stronger.
const std::array<int, 257>& GammaTable(int gamma);

/// Rises from 0 to 1 in an S curve that is level at both ends.
template <class Real>
constexpr Real BumpCurve(Real x) {
  return (x - 2) * (x - 2) * x * x;
}

/// Flags for BuildGradientRamp. RampEased flattens both ends, and RampExponential makes the curve exponential.
constexpr int RampEased = 1, RampExponential = 2;
/// Fills up to 256 entries of a color table with a ramp from `start` to `start + difference`. An entry has four
/// channels, which are bytes times 128 and are clamped to that range. A curve of 0 makes a straight ramp.
void BuildGradientRamp(std::uint16_t (*table)[4], int count, const float start[4], const float difference[4],
                       float curve, int flags);

}  // namespace meshlo
