/*
 * Turns a curve of gains and phases into a filter kernel and applies it to part of a sample by
 * fast convolution. SetEQ must come first, because Filter does nothing while kernel_ is empty.
 * Filter raises a sample rate below the kernel's, or has KernelFor stretch the kernel for a higher
 * one, and then multiplies the spectra of overlapping blocks by the kernel's.
 */
#include "audio/FFTFilter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "audio/Resampler.h"
#include "bindings/SignalLibrary.h"
#include "dsp/FFT.h"
#include "platform/Numbers.h"
#include "platform/Progress.h"
#include "settings/Translation.h"

namespace meshlo {
namespace {

constexpr int BestLevel = 9;

/// Replaces each value by a Gaussian average of those around it. Beyond the ends, the first and the last value are
/// repeated.
void Smooth(std::vector<float>& values) {
  // About 163, so reach is 814. Five deviations out, the bell has fallen to about 4e-6 and can be
  // cut off.
  constexpr double deviation = 512 / std::numbers::pi;  // values
  constexpr int reach = static_cast<int>(5 * deviation);
  std::vector<double> bell(reach + 1);
  double sum = 0;
  for (int i = 0; i <= reach; ++i) {
    bell[i] = std::exp(-0.5 * i * i / (deviation * deviation));
    // Values beside the middle count twice, once for each side.
    sum += i == 0 ? bell[i] : 2 * bell[i];
  }
  const std::vector<float> source = values;
  const int last = static_cast<int>(values.size()) - 1;
  for (int k = 0; k <= last; ++k) {
    double value = bell[0] * source[k];
    for (int i = 1; i <= reach; ++i) {
      value += bell[i] * (double{source[std::max(k - i, 0)]} + source[std::min(k + i, last)]);
    }
    values[k] = static_cast<float>(value / sum);
  }
}

void InitFFT(TFFT& fft, int order) {
  if (!fft.Init(order, ippAlgHintAccurate, IPP_FFT_DIV_INV_BY_N)) throw EOutOfResources("The filter is too long.");
}

}  // namespace

void TFFTFilter::SetEQ(const TWAVSample& curve, double sampleRate, bool smooth) {
  // For 5 frames, last is 4 and size is 8. Other lengths throw before kernel_ changes, so a former
  // kernel stays.
  const int order = FFTOrder(curve.Length() - 1), last = 1 << order, size = 2 * last;
  if (curve.Length() != last + 1) throw Exception("Wrong EQ length.");
  std::vector<float> gains(last + 1), phases(last + 1);
  curve.ReadChannel(0, 0, last + 1, gains.data());
  if (curve.Channels() == 2) curve.ReadChannel(1, 0, last + 1, phases.data());
  if (smooth) {
    Smooth(gains);
    Smooth(phases);
  }

  // Packed spectrum: the real value at 0, pairs of real and imaginary parts, then the real value
  // at half the rate.
  std::vector<float> response(size), window(size + 2);
  response.front() = gains[0];
  response.back() = gains[last];
  for (int k = 1; k < last; ++k) {
    float sine, cosine;
    SinCosSingle(phases[k], sine, cosine);
    response[2 * k - 1] = gains[k] * cosine;
    response[2 * k] = gains[k] * sine;
  }
  TFFT fft;
  InitFFT(fft, order + 1);
  fft.Inverse(response.data(), response.data());
  // Moves time 0 from the first frame to the middle, where Filter expects it. A flat curve of gain
  // 1 without phases gives a single peak there.
  std::rotate(response.begin(), response.begin() + last, response.end());
  MakeWindow(window.data(), size + 2, wkHann);

  kernel_ = TWAVSample(1, sfFloat, size);
  kernel_.SetSampleRate(sampleRate);
  // Skips the first window value, as a Hann window starts at zero and would waste a frame of the
  // kernel.
  ippsMul_32f(response.data(), window.data() + 1, kernel_.EditFloats().data(), size);
}

/// Returns the kernel for this sample rate, or for its own rate if that is higher.
TWAVSample TFFTFilter::KernelFor(double sampleRate) const {
  if (!(sampleRate > kernel_.SampleRate())) return kernel_;
  const double ratio = sampleRate / kernel_.SampleRate();
  const auto half = static_cast<double>(kernel_.Length() / 2);
  // Rounding half the length keeps the whole even. From 44100 to 48000, a half of 4 becomes 4.35,
  // so the length stays 8 and Advance makes up for the 0.35.
  TWAVSample kernel(1, sfFloat, 2 * std::llrint(half * ratio));
  const std::span<float> values = kernel.EditFloats();
  TResampler resampler;
  resampler.SetQuality(ResampleQuality(BestLevel));
  resampler.SetSource(kernel_);
  resampler.SetSpeed(1 / ratio);
  resampler.Advance(half * ratio - static_cast<double>(values.size() / 2));  // aligns the middles of both kernels
  resampler.Process(values.data(), static_cast<int>(values.size()));
  // More values add up in the stretched kernel, so each must shrink to keep the gain.
  kernel.Amplify(0, kernel.Length() - 1, static_cast<float>(1 / ratio));
  return kernel;
}

void TFFTFilter::Filter(TWAVSample& sample, std::int64_t first, std::int64_t last) const {
  if (kernel_.IsEmpty()) return;
  if (const double rate = kernel_.SampleRate(), before = sample.SampleRate(); before < rate) {
    const String text = FormatText(TranslateText(u"Resampling to %dHz"), {IntToText(std::llrint(rate))});
    ReportProgressText(&sample, ProgressPrefix + text, 0, 1);
    if (sample.SetSampleRate(rate, BestLevel)) {
      first = std::llrint(static_cast<double>(first) * rate / before);
      last = std::llrint(static_cast<double>(last) * rate / before);
    }
  }
  first = std::max<std::int64_t>(first, 0);
  last = std::min(last, sample.Length() - 1);
  if (first > last) return;
  sample.ChangeFormat(sample.Channels(), sfFloat);

  constexpr int newFrames = 32768;  // at least this many in each block
  const TWAVSample kernel = KernelFor(sample.SampleRate());
  const int length = static_cast<int>(kernel.Length());
  // With 8 kernel frames, ahead is 3: output[7] belongs to input[3].
  const int ahead = length - 1 - length / 2;  // input frames before the first result
  TFFT fft;
  InitFFT(fft, FFTOrder(length + newFrames));
  // The transform wraps around, which spoils the first length - 1 results of a block. For 1024
  // kernel frames and a size of 65536, 64513 are left.
  const int size = fft.Size(), step = size - length + 1;
  std::vector<float> response(size), input(size), spectrum(size), output(size);
  kernel.ReadFloats(0, size, 1, response.data());
  fft.Forward(response.data(), response.data());

  const std::int64_t count = last - first + 1, blocks = (count - 1) / step + 1;
  // Holds a whole channel, because blocks overlap: writing each at once would feed filtered frames
  // into the next.
  std::vector<float> result(static_cast<std::size_t>(count));
  const String text = ProgressPrefix + TranslateText(u"Filtering...");
  for (int channel = 0; channel < sample.Channels(); ++channel) {
    for (std::int64_t block = 0; block < blocks; ++block) {
      ReportProgressText(&sample, text, static_cast<std::int32_t>(channel * blocks + block),
                         static_cast<std::int32_t>(sample.Channels() * blocks));
      sample.ReadChannel(channel, first + block * step - ahead, size, input.data());
      fft.Forward(input.data(), spectrum.data());
      ippsMulPack_32f(response.data(), spectrum.data(), output.data(), size);
      fft.Inverse(output.data(), output.data());
      float* const dest = result.data() + block * step;
      const int frames = static_cast<int>(std::min<std::int64_t>(step, count - block * step));
      for (int i = 0; i < frames; ++i) dest[i] = WetGain * output[length - 1 + i] + DryGain * input[ahead + i];
    }
    sample.WriteChannel(channel, first, count, result.data());
  }
}

}  // namespace meshlo
