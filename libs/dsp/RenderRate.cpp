/*
 * Turns one sample rate into the factors that depend on it, so that rendering code need not divide
 * by the rate.
 */
#include "dsp/RenderRate.h"

#include <numbers>

#include "dsp/Smoothing.h"

namespace meshlo {

void TRenderRate::SetSampleRate(int rate) {
  if (rate <= 0) return;
  SampleRate = rate;
  InvSampleRate = 1.0 / rate;
  RateRatio = 44100.0 / rate;
  RadPerHz = 2 * std::numbers::pi * InvSampleRate;
  MaxFrequency = static_cast<float>(rate * 0.4999);
  MsScale = static_cast<float>(0.001 * RateRatio);
  MsScale10 = MsScale * 10;
  MsScale32768 = MsScale * 32768;
  // SamplesForMs reads SampleRate, which must therefore be set first. At 48000 Hz this is the
  // coefficient for 720 steps.
  Decay15ms = static_cast<float>(SmoothingCoef(SamplesForMs(15)));
}

}  // namespace meshlo
