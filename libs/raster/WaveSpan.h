#pragma once

namespace meshlo {

/// The vertical extent of a waveform in one column of pixels and in the column before.
struct TWaveSpan {
  float PrevLow = 0;
  float Low = 0;
  float PrevHigh = 0;
  float High = 0;
  float LastMin = 0;
  float LastMax = 0;
};

constexpr int WaveSpanFirst = 1;  // there is no previous column
constexpr int WaveSpanApart = 2;  // does not extend to meet the previous column

/// Advances to the next column, whose values range from v1 to v2. A thickness of 1 draws the exact extent. Each step
/// above that adds an eighth of a pixel on both sides, and each step below removes as much.
void UpdateWaveSpan(TWaveSpan& span, int thickness, int flags, float v1, float v2);

}  // namespace meshlo
