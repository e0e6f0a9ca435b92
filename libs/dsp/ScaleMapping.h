#pragma once

namespace meshlo {

/// How a display maps values, such as frequencies, to positions along one of its sides.
struct TScaleMapping {
  bool Linear = false;
  bool FromKnee = false;  // the side begins at the knee, not at 0
  double Knee = 0;        // up to here the logarithmic scale is linear
  double KneePlace = 0;   // position of the knee, as a fraction of the side
  double Slope = 1;       // steepness of the logarithmic scale at the knee
  double LogFactor = 1;   // scales the largest logarithm to 1
  double LinearFactor = 1;
};

/// Multiplies the values by `scale` and replaces them by their positions on a side of length `size`. On a logarithmic
/// scale that begins at the knee, values that are too low for it become minus infinity.
void MapToScale(const TScaleMapping& mapping, float* values, int count, float scale, float size);

}  // namespace meshlo
