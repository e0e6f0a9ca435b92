#pragma once

#include "runtime/Relaxed.h"

namespace meshlo {

/// The rate at which the plug-in renders, and values derived from it. Read without a lock.
class TRenderRate {
 public:
  explicit TRenderRate(int sampleRate = 44100) { SetSampleRate(sampleRate); }

  /// A rate of 0 or less is ignored.
  void SetSampleRate(int rate);
  double SamplesForMs(double milliseconds) const { return SampleRate * milliseconds * 0.001; }

  Relaxed<int> SampleRate = 44100;
  double InvSampleRate = 0;  // seconds per frame
  double RateRatio = 0;      // 44100 / rate
  double RadPerHz = 0;       // phase step of an oscillator at 1 Hz
  float MaxFrequency = 0;    // just below half the rate
  float MsScale = 0, MsScale10 = 0, MsScale32768 = 0;
  float Decay15ms = 0;  // coefficient of a one-pole smoother that falls to 1 % in 15 ms
};

}  // namespace meshlo
