/*
 * Reads a source at another speed through TResampler, in blocks written straight into the
 * destination's floats. At the best level, a faster reading without a loop first low-passes a copy
 * with the FFT filter. In the other cases the resampler is left to keep aliasing out by itself.
 */
#include "audio/RateConversion.h"

#include <cmath>

#include "audio/FFTFilter.h"
#include "audio/Resampler.h"
#include "dsp/FFT.h"
#include "platform/Progress.h"

namespace meshlo {
namespace {

/// Without what lies above half of the new rate.
TWAVSample LowPassed(const TWAVSample& source, double ratio) {
  const int order = std::clamp(FFTOrder(std::llrint(source.SampleRate() * 2)), 4, 20);
  TWAVSample curve(1, sfFloat, (1 << order) + 1);
  // The curve starts as zeros, so points beyond these stay blocked. With 4097 points and a ratio
  // of 0.5, 2048 pass, the last 64 of them fading out.
  const std::int64_t passed = std::llrint(static_cast<double>(curve.Length()) * ratio);
  std::ranges::fill(curve.EditFloats(0, passed - 1), 1.0f);
  curve.Fade(passed - passed / 32, passed - 1, fcCosine, 1, 0);

  const String text = ProgressText();
  TWAVSample filtered(source);
  TFFTFilter filter;
  filter.SetEQ(curve, source.SampleRate());
  filter.Filter(filtered, 0, filtered.Length() - 1);
  ReportProgressText(&source, text, 0, 1);
  return filtered;
}

}  // namespace

void ConvertRate(const TWAVSample& source, TWAVSample& dest, double speed, bool loop, int level) {
  constexpr int best = 10, blockFrames = 1024;
  const bool filters = level >= best && speed > 1 && !loop;  // the filter does not see round a loop
  const TWAVSample filtered = filters ? LowPassed(source, 1 / speed) : TWAVSample();
  TResampler resampler;
  resampler.SetQuality(ResampleQuality(level));
  resampler.SetSource(filters ? filtered : source, loop);
  if (loop && source.Loop.Start == 0) {
    // All of it is the loop: its first frame follows its last one from the start.
    const std::int64_t length = source.Length(), rounds = (TSincKernel::MaxTaps - 1) / length + 1;
    // This must come before SetSpeed: Advance multiplies by the speed, which is still 1 here.
    // Whole rounds keep the phase and put at least MaxTaps frames behind the position.
    resampler.Advance(static_cast<double>(rounds * length));
  }
  resampler.SetSpeed(speed, !filters);
  const std::span<float> values = dest.EditFloats();
  for (std::int64_t frame = 0; frame < dest.Length(); frame += blockFrames) {
    const int frames = static_cast<int>(std::min<std::int64_t>(blockFrames, dest.Length() - frame));
    resampler.Process(values.data() + frame * dest.Channels(), frames);
    // For 2500 frames the steps are 1, 2 and 3 of 3.
    ReportProgressValue(&source, static_cast<std::int32_t>(frame / blockFrames + 1),
                        static_cast<std::int32_t>((dest.Length() - 1) / blockFrames + 1));
  }
}

}  // namespace meshlo
