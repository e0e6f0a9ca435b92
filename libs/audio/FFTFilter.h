#pragma once

#include <cstdint>

#include "audio/WAVSample.h"

namespace meshlo {

/// Filters a part of a sample with any frequency response, offline and without delay.
class TFFTFilter {
 public:
  float DryGain = 0, WetGain = 1;
  String ProgressPrefix;  // precedes all progress messages

  /// Each frame of `curve` stands for a frequency, from 0 to half of `sampleRate`. It holds the gain and, in an
  /// optional second channel, the phase in radians. Throws Exception unless the curve has 2^n + 1 frames. `smooth`
  /// rounds steps off.
  void SetEQ(const TWAVSample& curve, double sampleRate, bool smooth = false);
  /// Converts the sample to floats. A sample with a lower rate than the curve is converted to that rate, and the range
  /// is scaled with it.
  void Filter(TWAVSample& sample, std::int64_t first, std::int64_t last) const;

 private:
  TWAVSample KernelFor(double sampleRate) const;

  TWAVSample kernel_{1, sfFloat};  // its middle is frame Length() / 2
};

}  // namespace meshlo
