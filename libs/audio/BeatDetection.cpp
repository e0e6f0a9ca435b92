#include "audio/BeatDetection.h"

#include <array>
#include <cmath>

#include "audio/WAVSample.h"
#include "dsp/FFT.h"
#include "dsp/Filters.h"
#include "dsp/Kernels.h"
#include "platform/Progress.h"

namespace meshlo {
namespace {

// The analysis uses a mono copy of the sample, at this rate and at full level, in short windows that overlap a lot.
constexpr double AnalysisRate = 44100;
constexpr int WindowOrder = 7, WindowSize = 1 << WindowOrder, Hop = 16;
constexpr double WindowsPerMs = AnalysisRate / Hop / 1000;

struct TBand {
  int FirstBin, LastBin;
  double Floor;  // lower energies count as silence
  double HoldMs, ReleaseMs;
  float Gain;
};
constexpr TBand Bands[] = {{1, 5, 1e-10 / 1.8, 20, 15, 4.5f}, {6, 63, 1e-10 / 20.344828, 15, 10, 5}};
using TEnergies = std::array<std::vector<float>, std::size(Bands)>;

/// Returns the copy for the analysis, without frequencies that are too low to be heard as a beat.
TWAVSample PrepareCopy(const TWAVSample& sample) {
  constexpr int level = 2, passes = 4;
  TWAVSample copy = sample;
  copy.ChangeFormat(1, sfFloat);
  copy.Normalize(0, copy.Length() - 1);
  copy.SetSampleRate(AnalysisRate, level);
  const std::span<float> values = copy.EditFloats();
  constexpr std::size_t block = 1 << 20;
  for (int pass = 0; pass < passes; ++pass) {
    TTwoPoleFilter filter{9.134e-5f, 0.96f, 0, 0, 0, 0};
    for (std::size_t at = 0; at < values.size(); at += block) {
      float* const part = values.data() + at;
      TwoPoleHighpassMono(filter, part, part, static_cast<int>(std::min(block, values.size() - at)));
    }
  }
  return copy;
}

TEnergies MeasureBands(const TWAVSample& sample) {
  constexpr int reportWindows = 8192;
  const TWAVSample copy = PrepareCopy(sample);
  TFFT fft;
  if (!fft.Init(WindowOrder, ippAlgHintNone, IPP_FFT_NODIV_BY_ANY)) return {};
  float shape[WindowSize];
  const auto scale = static_cast<float>(1 / MakeWindow(shape, WindowSize, wkHamming));
  for (float& value : shape) value *= scale;

  const std::int64_t count = (copy.Length() + WindowSize + Hop - 1) / Hop;
  TEnergies energies;
  for (auto& energy : energies) energy.resize(static_cast<std::size_t>(count));
  for (std::int64_t i = 0; i < count; ++i) {
    float window[WindowSize];
    copy.ReadFloats(i * Hop, WindowSize, 1, window);
    for (int k = 0; k < WindowSize; ++k) window[k] *= shape[k];
    fft.Forward(window, window);
    for (std::size_t band = 0; band < energies.size(); ++band) {
      float& energy = energies[band][static_cast<std::size_t>(i)];
      // Each bin has a real and an imaginary part.
      for (int k = 2 * Bands[band].FirstBin - 1; k <= 2 * Bands[band].LastBin; ++k) energy += window[k] * window[k];
    }
    if (i % reportWindows == 0 || i == count - 1) {
      ReportProgressValue(&sample, static_cast<std::int32_t>(i), static_cast<std::int32_t>(count - 1));
    }
  }
  return energies;
}

/// Replaces each value by the largest of itself and the `reach` values before it.
void Hold(std::vector<float>& values, std::size_t reach) {
  const std::vector<float> source = values;
  std::size_t largest = 0;
  for (std::size_t i = 0; i < source.size(); ++i) {
    if (largest + reach < i) {
      largest = static_cast<std::size_t>(std::max_element(&source[i - reach], &source[i]) - source.data());
    }
    if (source[i] >= source[largest]) largest = i;
    values[i] = source[largest];
  }
}

/// Replaces the energy of a band by its relative rise from window to window. The energy is given a slow decay, so that
/// a fading sound does not seem to rise again and again.
void MeasureRise(std::vector<float>& energy, const TBand& band) {
  Hold(energy, static_cast<std::size_t>(std::lrint(WindowsPerMs * band.HoldMs)));
  const auto kept = static_cast<float>(std::exp(-1 / (WindowsPerMs * band.ReleaseMs)));
  const auto floor = static_cast<float>(band.Floor);
  float envelope = 0, before = floor;
  for (float& value : energy) {
    envelope = std::max(value, value + (envelope - value) * kept);
    value = envelope > before ? (envelope / before - 1) * band.Gain : 0;
    before = std::max(envelope, floor);
  }
}

/// Returns the first frame from `frame` on that is louder than `level`, or the last one.
std::int64_t FindLoudFrame(const TWAVSample& sample, std::int64_t frame, float level) {
  constexpr std::int64_t blockFrames = 1024;
  const int channels = sample.Channels();
  const float power = level * level * static_cast<float>(channels);
  float block[2 * blockFrames];
  for (; frame < sample.Length(); frame += blockFrames) {
    const std::int64_t count = std::min(blockFrames, sample.Length() - frame);
    sample.ReadFloats(frame, count, channels, block);
    for (std::int64_t i = 0; i < count; ++i) {
      const float* const values = block + i * channels;
      if (values[0] * values[0] + (channels == 2 ? values[1] * values[1] : 0) > power) return frame + i;
    }
  }
  return sample.Length() - 1;
}

}  // namespace

std::vector<TBeat> DetectBeats(const TWAVSample& sample) {
  if (sample.IsEmpty()) return {};
  TEnergies rises = MeasureBands(sample);
  for (std::size_t band = 0; band < rises.size(); ++band) MeasureRise(rises[band], Bands[band]);
  const auto rise = [&](std::int64_t window) {
    return MaxValue(rises[0][static_cast<std::size_t>(window)], rises[1][static_cast<std::size_t>(window)]);
  };

  constexpr float strong = 1, weak = 0.75f, loud = 0.05f;
  constexpr std::int64_t maxWeakWindows = 28;
  constexpr int halfWindow = WindowSize / 2 / Hop;  // in steps from window to window
  const double framesPerWindow = Hop * sample.SampleRate() / AnalysisRate;
  const std::int64_t gap = std::llrint(sample.MsToFrames(60)), reach = std::llrint(sample.MsToFrames(20));
  const float loudLevel = loud * sample.GetPeakLevel(0, sample.Length() - 1);
  const auto count = static_cast<std::int64_t>(rises[0].size());
  std::vector<TBeat> beats;
  for (std::int64_t window = 0; window < count;) {
    const float strength = rise(window);
    if (!(strength >= strong)) {
      ++window;
      continue;
    }
    // The beat begins before its rise is strong.
    std::int64_t begin = std::max<std::int64_t>(window - maxWeakWindows, 0);
    while (begin < window && !(rise(begin) > weak)) ++begin;
    std::int64_t position = std::llrint(static_cast<double>(begin) * framesPerWindow);
    if (position > 0) {
      position = FindLoudFrame(sample, std::min(position, sample.Length() - 1), loudLevel);
      position = sample.FindZeroCrossing(position, std::max<std::int64_t>(position - reach, 0), position);
    }
    if (position <= sample.Length() - gap) beats.push_back({position, strength});
    const std::int64_t next = std::llrint(static_cast<double>(position + gap) / framesPerWindow) + halfWindow;
    window = std::max(window + 1, next);
  }
  return beats;
}

void MarkBeats(TWAVSample& sample) {
  const std::vector<TBeat> beats = DetectBeats(sample);
  sample.DeleteRegions(1u << rkBeat);
  for (const TBeat& beat : beats) sample.AddRegion(u"", beat.Position, TWAVRegion::Marker);
}

}  // namespace meshlo
