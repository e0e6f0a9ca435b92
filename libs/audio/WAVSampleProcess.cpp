/*
 * Measures the level of a range, looks for good places to cut, and edits frames in place.
 * Measuring does not load a mapped sample: its frames are read under a guarded call or through
 * ReadFloats. Edits of gain, offset and clicks work on the floats from EditFloats, while
 * reversing, inverting and swapping channels go through EditAs and keep the format. Both return
 * interleaved values, so loops step by channel or by frame. Reverse also has to mirror the loop
 * and regions.
 */
#include <bit>
#include <cmath>
#include <numbers>

#include "audio/WAVSample.h"
#include "bindings/SignalLibrary.h"
#include "dsp/Kernels.h"
#include "dsp/SampleEdit.h"
#include "dsp/Smoothing.h"

namespace meshlo {
namespace {

// Both overloads use the same scale, so that one generic visitor can sum either format: 16384
// becomes 0.5.
double ToDouble(float value) { return value; }
double ToDouble(std::int16_t value) { return value / 32768.0; }

// -32768 has no positive counterpart in 16 bits and becomes 32767, so inverting it twice yields
// -32767.
std::int16_t Negated(std::int16_t value) { return static_cast<std::int16_t>(value == -32768 ? 32767 : -value); }

/// Returns 0 to 1 for t from 0 to 1.
double ExponentialShape(double t, double shape) {
  const double steepness = shape == 0 ? 10 : std::abs(shape);
  // Both curves run from 0 to 1. With a steepness of 10 and t = 0.5, the power gives about 0.23
  // and the logarithm about 0.75.
  return shape < 0 ? std::log1p(steepness * t) / std::log1p(steepness) : (std::pow(1 + steepness, t) - 1) / steepness;
}

}  // namespace

float TWAVSample::GetPeakLevel(std::int64_t first, std::int64_t last) const {
  float level = 0;
  Visit(first, last, [&level](const auto* values, int count) {
    if constexpr (std::is_same_v<decltype(values), const float*>) {
      float peak;
      PeakMono(values, count, peak);
      level = std::max(level, peak);
    } else {
      const auto [min, max] = std::minmax_element(values, values + count);
      // The divisors differ in sign, so that -32768 counts as a level of 1 and 32767 as slightly
      // less.
      level = std::max({level, static_cast<float>(*max) / 32768, static_cast<float>(*min) / -32768});
    }
  });
  return level;
}

float TWAVSample::GetRMSLevel(std::int64_t first, std::int64_t last) const {
  // Visit limits only its own copies of the range, but the divisor below needs the limited one
  // too.
  if (!ClampRange(first, last)) return 0;
  double sum = 0;
  Visit(first, last, [&sum](const auto* values, int count) {
    for (int i = 0; i < count; ++i) sum += ToDouble(values[i]) * ToDouble(values[i]);
  });
  return static_cast<float>(std::sqrt(sum / static_cast<double>((last - first + 1) * Channels())));
}

std::int64_t TWAVSample::TrimmedLength() const {
  constexpr std::int64_t blockFrames = 1024;
  const std::int64_t shortest = std::min(Length(), HasLoop() ? std::max<std::int64_t>(Loop.End, 1) : 1);
  float block[2 * blockFrames];
  std::int64_t length = Length();
  for (std::int64_t values = 0; values == 0 && length > shortest;) {
    const std::int64_t first = std::max(length - blockFrames, shortest);
    ReadFloats(first, length - first, Channels(), block);
    values = (length - first) * Channels();
    while (values > 0 && block[values - 1] == 0) --values;
    // Rounds up to whole frames: if 5 values of a stereo block remain, 3 frames stay. After a
    // block of zeros, `values` is 0 and the search goes on with the block before it.
    length = first + (values + Channels() - 1) / Channels();
  }
  return length;
}

std::int64_t TWAVSample::FindZeroCrossing(std::int64_t position, std::int64_t from, std::int64_t to) const {
  if (IsEmpty()) return position;
  position = std::clamp<std::int64_t>(position, 0, Length() - 1);
  if (from < 0) {
    const std::int64_t reach = std::llrint(MsToFrames(50));
    from = position - reach;
    to = position + reach;
  }
  constexpr std::int64_t furthest = 1 << 30;
  // Both distances are limited to the sample, and to 2^30 so that they fit an int. At position 100
  // of a long sample at 44100 Hz, the default reach of 2205 frames gives -100 and 2205.
  const auto back = static_cast<int>(std::clamp(from - position, -std::min(position, furthest), std::int64_t{0}));
  const auto forward =
      static_cast<int>(std::clamp(to - position, std::int64_t{0}, std::min(Length() - 1 - position, furthest)));
  // Stays 0 if a mapped file cannot be read, so that the limited position is returned.
  int offset = 0;
  const auto search = [&] {
    const auto find = Channels() == 1 ? FindZeroCrossingMono : FindZeroCrossingStereo;
    offset = find(FrameAddress(position), back, forward, Format() == sfFloat);
  };
  if (IsResident()) {
    search();
  } else {
    TryGuardedCall(search);
  }
  return position + offset;
}

float TWAVSample::Normalize(std::int64_t first, std::int64_t last, float target, bool useRMS, bool onlyIfLouder) {
  const float level = useRMS ? GetRMSLevel(first, last) : GetPeakLevel(first, last);
  // A silent range is left alone, since its level of 0 cannot be a divisor. A peak of 0.5 with a
  // target of 1 gives a gain of 2.
  if (level > 0 && !(onlyIfLouder && level <= target)) Amplify(first, last, target / level);
  return level;
}

void TWAVSample::Amplify(std::int64_t first, std::int64_t last, float gain) {
  const std::span<float> values = EditFloats(first, last);
  IppsScaleFloats(values.data(), static_cast<std::int64_t>(values.size()), gain);
}

void TWAVSample::RemoveDC(std::int64_t first, std::int64_t last) {
  const std::span<float> values = EditFloats(first, last);
  const auto channels = static_cast<std::size_t>(Channels());
  for (std::size_t channel = 0; channel < channels; ++channel) {
    double sum = 0;
    for (std::size_t i = channel; i < values.size(); i += channels) sum += values[i];
    // Each channel has its own mean, taken over the number of frames. For an empty range this is 0
    // / 0, but the next loop then has no values to change.
    const auto mean = static_cast<float>(sum / static_cast<double>(values.size() / channels));
    for (std::size_t i = channel; i < values.size(); i += channels) values[i] -= mean;
  }
}

void TWAVSample::Fade(std::int64_t first, std::int64_t last, TFadeCurve curve, double gainStart, double gainEnd,
                      double shape, bool cosineIfShort) {
  // The curve spans the whole range, even if only a part of it is inside the sample.
  const auto frames = static_cast<double>(last - first + 1);
  if (cosineIfShort && FramesToMs(frames) <= 50) curve = fcCosine;
  TSmoothingCoefs coefs;
  TSmoothingState state;
  if (curve == fcSmooth && !(shape > 0 && shape < 1)) shape = 0.95;
  if (curve == fcOnePole || curve == fcSmooth) SmoothingInit(coefs, curve, frames - 1, shape);
  SmoothingReset(state, 0);

  const bool falls = gainEnd < gainStart;
  const auto shaped = [&](double t) {
    switch (curve) {
      case fcOnePole:
      case fcSmooth:
        // The growing weight t draws the smoothed value towards 1 by the end of the range. Each
        // call passes `state` on, so call this once per frame and in order.
        return std::lerp(SmoothingTick(coefs, state, 1), 1.0, t);
      case fcExponential:
        // A falling fade mirrors the rising one in time. From 1 to 0 with the default shape, t =
        // 0.5 gives 1 - 0.23 = 0.77 and thus a gain of 0.23, the same as halfway through a fade
        // from 0 to 1.
        return falls ? 1 - ExponentialShape(1 - t, shape) : ExponentialShape(t, shape);
      case fcCosine:
        return (std::cos((1 - t) * std::numbers::pi) + 1) / 2;
      default:
        return t;
    }
  };
  const std::span<float> values = EditFloats(first, last);
  // Skips the frames before the sample: for a range from -10 to 89, frame 0 gets t = 11 / 101.
  double position = static_cast<double>(std::max<std::int64_t>(-first, 0));
  for (std::size_t i = 0; i < values.size();) {
    const double t = ++position / (frames + 1);  // neither 0 nor 1 is ever reached
    const auto gain = static_cast<float>(gainStart + shaped(t) * (gainEnd - gainStart));
    for (int channel = 0; channel < Channels(); ++channel) values[i++] *= gain;
  }
}

void TWAVSample::Declick(std::int64_t first, std::int64_t last, bool fromEnd, float amount) {
  if (!ClampRange(first, last) || first == last) return;
  const std::span<float> values = EditFloats(first, last);
  const auto frames = static_cast<int>(std::min<std::int64_t>(last - first + 1, 1 << 30));
  // Points to the first channel of the frame at the edge: of 200 stereo values, the last frame
  // begins at 198.
  float* const edge = fromEnd ? values.data() + values.size() - Channels() : values.data();
  DeclickEdge(edge, frames, Channels(), fromEnd, SampleRate(), amount);
}

void TWAVSample::Reverse(std::int64_t first, std::int64_t last) {
  if (!ClampRange(first, last)) return;
  // Reverse whole frames, so that their channels stay in order.
  if (FrameSize() == 2) std::ranges::reverse(EditAs<std::uint16_t>(first, last));
  // Four bytes are either one float or two 16-bit channels; both move as a unit.
  if (FrameSize() == 4) std::ranges::reverse(EditAs<std::uint32_t>(first, last));
  if (FrameSize() == 8) std::ranges::reverse(EditAs<std::uint64_t>(first, last));
  const auto mirror = [=](TWAVRegion& region) {
    const auto mirrored = [=](std::int64_t frame) {
      return frame >= first && frame <= last ? first + last - frame : frame;
    };
    if (region.Start < 0) return;
    region.Start = mirrored(region.Start);
    if (region.IsMarker()) return;
    region.End = mirrored(region.End);
    // Mirroring puts the end before the start. When 100 to 199 is reversed, a region from 110 to
    // 120 becomes 189 to 179 and is stored as 179 to 189.
    if (region.End < region.Start) std::swap(region.Start, region.End);
  };
  if (!RegionsLocked) {
    mirror(Loop);
    for (TWAVRegion& region : Regions) mirror(region);
  }
  // Mirrored regions are in the opposite order, but searches need them sorted by Start.
  Validate();
}

void TWAVSample::Invert(std::int64_t first, std::int64_t last) {
  if (Format() == sfFloat) {
    for (float& value : EditAs<float>(first, last)) value = -value;
  } else {
    for (std::int16_t& value : EditAs<std::int16_t>(first, last)) value = Negated(value);
  }
}

void TWAVSample::SwapChannels(std::int64_t first, std::int64_t last) {
  if (Channels() != 2) return;
  if (Format() == sfFloat) {
    // Rotating by half a frame exchanges its two channels, whatever the byte order.
    for (std::uint64_t& frame : EditAs<std::uint64_t>(first, last)) frame = std::rotl(frame, 32);
  } else {
    for (std::uint32_t& frame : EditAs<std::uint32_t>(first, last)) frame = std::rotl(frame, 16);
  }
}

}  // namespace meshlo
