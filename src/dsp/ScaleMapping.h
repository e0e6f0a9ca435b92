#pragma once

namespace meshlo {

/// How a display places values, such as frequencies, along its side.
struct TScaleMapping {
  bool Linear = false;
  bool FromKnee = false;  // the side begins at the knee, not at 0
  double Knee = 0;        // up to here the logarithmic scale is linear
  double KneePlace = 0;   // where that is, as a part of the side
  double Slope = 1;       // how fast the scale begins behind the knee
  double LogFactor = 1;   // makes the end of the logarithm 1
  double LinearFactor = 1;
};

/// Replaces values, after `scale` has been applied to them, by their places on a side that is `size` long. On a
/// logarithmic scale from its knee, what has no place is at minus infinity.
void MapToScale(const TScaleMapping& mapping, float* values, int count, float scale, float size);

}  // namespace meshlo
