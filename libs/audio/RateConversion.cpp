#include "audio/RateConversion.h"

#include <cmath>
#include <functional>

#include "audio/FFTFilter.h"
#include "audio/Resampler.h"
#include "bindings/SignalLibrary.h"
#include "dsp/FFT.h"
#include "dsp/RateConverter.h"
#include "platform/Progress.h"

namespace meshlo {
namespace {

/// Returns the source without the frequencies above half of the new rate.
TWAVSample LowPassed(const TWAVSample& source, double ratio) {
  const int order = std::clamp(FFTOrder(std::llrint(source.SampleRate() * 2)), 4, 20);
  TWAVSample curve(1, sfFloat, (1 << order) + 1);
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

struct TRatio {
  std::int64_t From, To;
};

/// Returns the simplest ratio that is off by less than a millionth of a frame at the end of the sample. Rates are whole
/// numbers, so `speed` is such a ratio except for rounding.
TRatio RatioOf(double speed, std::int64_t length) {
  constexpr double largest = 1 << 20;
  double rest = speed, from = std::floor(rest), to = 1, lastFrom = 1, lastTo = 0;
  while (std::abs(speed - from / to) * static_cast<double>(length) > 1e-6 && from < largest && to < largest) {
    rest = 1 / (rest - std::floor(rest));
    lastFrom = std::exchange(from, std::floor(rest) * from + lastFrom);
    lastTo = std::exchange(to, std::floor(rest) * to + lastTo);
  }
  return {static_cast<std::int64_t>(std::min(from, largest)), static_cast<std::int64_t>(std::min(to, largest))};
}

/// Converts by way of the spectrum. Returns false, and does nothing, if that is impossible for this ratio.
bool ConvertSpectrum(const TWAVSample& source, std::int64_t start, const TResampler& reader, TWAVSample& dest,
                     double speed, int level) {
  const TRatio ratio = RatioOf(speed, dest.Length());
  TRateConverter converter;
  if (ratio.From < 1 || !converter.Init(ratio.From, ratio.To, 4 * ResampleQuality(level))) return false;
  // For mono, the real and the imaginary parts of the complex values hold two successive blocks.
  const bool mono = dest.Channels() == 1;
  const int results = converter.Results(), step = converter.Step(), frames = converter.SourceFrames();
  std::vector<float> values(mono ? static_cast<std::size_t>(frames + step) : 0);
  const std::span<float> output = dest.EditFloats();
  const auto put = [&](std::int64_t frame, auto copy) {
    const std::int64_t count = std::min<std::int64_t>(results, dest.Length() - frame);
    if (count > 0) copy(output.data() + frame * dest.Channels(), count);
  };
  std::int64_t first = start - converter.Margin();
  for (std::int64_t frame = 0; frame < dest.Length(); frame += mono ? 2 * results : results) {
    Ipp32fc* const block = converter.Source();
    if (mono) {
      reader.ReadFrames(first, frames + step, values.data());
      for (int i = 0; i < frames; ++i) block[i] = {values[i], values[i + step]};
    } else {
      reader.ReadFrames(first, frames, &block->re);
    }
    const Ipp32fc* const result = converter.Convert();
    if (mono) {
      put(frame, [=](float* to, std::int64_t count) {
        std::transform(result, result + count, to, std::mem_fn(&Ipp32fc::re));
      });
      put(frame + results, [=](float* to, std::int64_t count) {
        std::transform(result, result + count, to, std::mem_fn(&Ipp32fc::im));
      });
    } else {
      put(frame, [=](float* to, std::int64_t count) { IppsMoveFloats(&result->re, to, 2 * count); });
    }
    first += mono ? 2 * step : step;
    ReportProgressValue(&source, static_cast<std::int32_t>(frame / results + 1),
                        static_cast<std::int32_t>((dest.Length() - 1) / results + 1));
  }
  return true;
}

}  // namespace

void ConvertRate(const TWAVSample& source, TWAVSample& dest, double speed, bool loop, int level, TRateCutoff cutoff) {
  constexpr int best = 10, blockFrames = 1024, firstSinc = 3;
  TResampler resampler;
  resampler.SetSource(source, loop);
  // If the loop is the whole sample, begin with a later repetition, because the end of the loop must precede the first
  // frame.
  const auto startFor = [&](std::int64_t reach) {
    const std::int64_t length = source.Length();
    return loop && source.Loop.Start == 0 ? ((reach - 1) / length + 1) * length : 0;
  };
  if (cutoff == rcBelow && level >= firstSinc &&
      ConvertSpectrum(source, startFor(1 << 20), resampler, dest, speed, level))
    return;

  const bool filters = level >= best && speed > 1 && !loop;  // the filter does not continue at the start of a loop
  const TWAVSample filtered = filters ? LowPassed(source, 1 / speed) : TWAVSample();
  if (filters) resampler.SetSource(filtered, loop);
  resampler.SetQuality(ResampleQuality(level));
  resampler.Advance(static_cast<double>(startFor(TSincKernel::MaxTaps)));
  resampler.SetSpeed(speed, !filters);
  const std::span<float> values = dest.EditFloats();
  for (std::int64_t frame = 0; frame < dest.Length(); frame += blockFrames) {
    const int frames = static_cast<int>(std::min<std::int64_t>(blockFrames, dest.Length() - frame));
    resampler.Process(values.data() + frame * dest.Channels(), frames);
    ReportProgressValue(&source, static_cast<std::int32_t>(frame / blockFrames + 1),
                        static_cast<std::int32_t>((dest.Length() - 1) / blockFrames + 1));
  }
}

}  // namespace meshlo
