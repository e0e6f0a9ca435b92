#pragma once

#include <cstdint>

#include "audio/WAVSample.h"

namespace meshlo {

/// Gives a part of a sample another frequency response, offline and without delay.
class TFFTFilter {
 public:
  float DryGain = 0, WetGain = 1;
  String ProgressPrefix;  // of the texts that tell how far the work is

  /// Each frame of `curve` is a frequency, from 0 to half of `sampleRate`, with its gain and, in a second channel, its
  /// phase in radians. Raises Exception unless they are 2^n + 1. `smooth` rounds steps off.
  void SetEQ(const TWAVSample& curve, double sampleRate, bool smooth = false);
  /// Turns the sample into floats. One of a lower rate than the curve gets that rate, and the range moves with it.
  void Filter(TWAVSample& sample, std::int64_t first, std::int64_t last) const;

 private:
  TWAVSample KernelFor(double sampleRate) const;

  TWAVSample kernel_{1, sfFloat};  // its middle is frame Length() / 2
};

}  // namespace meshlo
