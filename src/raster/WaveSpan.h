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

constexpr int WaveSpanFirst = 1;  // nothing to the left
constexpr int WaveSpanApart = 2;  // does not reach for the column before

/// Moves on to the column that holds the values v1 to v2. A thickness of 1 draws the exact extent, each step an eighth
/// of a pixel more or less on both sides.
void UpdateWaveSpan(TWaveSpan& span, int thickness, int flags, float v1, float v2);

}  // namespace meshlo
