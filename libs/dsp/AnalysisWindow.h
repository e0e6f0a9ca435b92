#pragma once

#include <cstdint>

namespace meshlo {

enum TWindowKind : std::int32_t {
  wkBlackmanHarris,
  wkBlackmanNuttall,
  wkHann,
  wkHamming,
  wkTriangle,
  wkGaussian,  // parameter: the standard deviation, as a fraction of half the length
  wkKaiser,    // parameter: alpha times half the length
  wkTukey,     // parameter: the flat part, 0 to 1
  wkFlatTop,
  wkBlackman,  // parameter: alpha
};

/// Fills the buffer with a window and returns the sum of its values.
double MakeWindow(float* buffer, int length, TWindowKind kind, double parameter = 0);

}  // namespace meshlo
