/*
 * Changes the sound of a float sample in place, one optional effect after the other.
 * ApplySampleEffects skips settings at their neutral value, turns the others into factors and
 * passes them to helpers that go through one channel at a time and keep the number of frames. The
 * order counts: gain comes before clipping, and normalizing comes last, when the final peak is
 * known. CrossfadeLoop stands apart, since it needs a loop and may delete frames.
 */
#include <cmath>
#include <numbers>

#include "audio/WAVSample.h"
#include "dsp/Kernels.h"
#include "hosting/ChannelSampleSteps.h"
#include "platform/Numbers.h"
#include "runtime/Scope.h"

namespace meshlo {
namespace {

constexpr double Pi = std::numbers::pi;

/// Sets value = change(value, frame) for all frames of a channel.
template <class Change>
void ChangeChannel(TWAVSample& sample, int channel, Change change) {
  // The frames are interleaved, so a channel's values lie `channels` apart. They are visited in
  // ascending order, on which effects with a memory, such as FilterTone and Tilt, depend.
  const std::span<float> values = sample.EditFloats();
  const auto channels = static_cast<std::size_t>(sample.Channels());
  std::int64_t frame = 0;
  for (std::size_t i = static_cast<std::size_t>(channel); i < values.size(); i += channels) {
    values[i] = static_cast<float>(change(double{values[i]}, frame++));
  }
}

/// Interpolates between y[0] and y[1] with a polynomial of third order.
double Hermite(const float* y, double part) {
  // Reads y[-1] to y[2]. The result is y[0] at part 0 and y[1] at part 1, so neighbouring pieces
  // join without a step.
  const double a = ((double{y[0]} - y[1]) * 3 - y[-1] + y[2]) * 0.5;
  const double b = double{y[1]} * 2 + y[-1] - (double{y[0]} * 5 + y[2]) * 0.5;
  const double c = (double{y[1]} - y[-1]) * 0.5;
  return ((a * part + b) * part + c) * part + y[0];
}

/// Gradually slows the sound down (`amount` above 0) or speeds it up. The length stays the same.
void WarpTime(TWAVSample& sample, double amount) {
  const auto last = static_cast<double>(sample.Length() - 1);
  // One frame in front and two behind give Hermite its neighbours even at the last position. The
  // copy is needed because the channel is overwritten while it is still being read.
  std::vector<float> source(static_cast<std::size_t>(sample.Length()) + 3);  // with silence at both ends
  for (int channel = 0; channel < sample.Channels(); ++channel) {
    sample.ReadChannel(channel, -1, sample.Length() + 3, source.data());
    ChangeChannel(sample, channel, [&](double, std::int64_t frame) {
      const double time = static_cast<double>(frame) / last;
      // With an amount of 1, the frame at time 0.5 comes from sin(Pi / 4) = 0.71 of the sound:
      // reading starts fast and ends slowly.
      const double warped = amount < 0 ? ArcSinDouble(time - 1) * 2 / Pi + 1 : std::sin(time * Pi / 2);
      const double position = last * std::clamp(std::lerp(time, warped, std::abs(amount)), 0.0, 1.0);
      const double whole = std::floor(position);
      return Hermite(source.data() + 1 + static_cast<std::size_t>(whole), position - whole);
    });
  }
}

/// `frequency`: cycles per frame. The second channel is a quarter of a cycle ahead.
void RingModulate(TWAVSample& sample, double frequency, double mix) {
  for (int channel = 0; channel < sample.Channels(); ++channel) {
    ChangeChannel(sample, channel, [=](double value, std::int64_t frame) {
      const double cycles = channel * 0.25 + static_cast<double>(frame) * frequency;
      // A mix of 0.5 moves the gain between 0 and 1, a mix of 1 between -1 and 1. Dropping whole
      // cycles keeps the sine's argument small in long samples.
      return value * (1 - mix + mix * std::sin(2 * Pi * (cycles - std::floor(cycles))));
    });
  }
}

/// Maps 0 to 1024 to the range from 0 to 1, with most of the rise at the end.
double ExponentialCurve(int value) { return (std::exp(value / 1024.0 * Ln601) - 1) / 600; }

/// A resonant low-pass.
void FilterTone(TWAVSample& sample, int cut, int resonance) {
  // A cut of 512 gives a speed of only about 0.04. Without resonance, `kept` is 0 and no velocity
  // carries over to the next frame; at 1024 it is 1 and the velocity is not damped.
  const double speed = ExponentialCurve(cut), kept = 1 - ExponentialCurve(1024 - resonance);
  for (int channel = 0; channel < sample.Channels(); ++channel) {
    double velocity = 0, position = 0;
    ChangeChannel(sample, channel, [&](double value, std::int64_t) {
      velocity += speed * (value - position);
      position += velocity;
      velocity *= kept;
      return position;
    });
  }
}

/// Adds the previous output, for more bass, or subtracts it, for less.
void Tilt(TWAVSample& sample, double feedback) {
  for (int channel = 0; channel < sample.Channels(); ++channel) {
    double last = 0;
    ChangeChannel(sample, channel, [&](double value, std::int64_t) { return last = value + feedback * last; });
  }
}

/// Multiplies a channel by gain(time). The time runs from 0 to 1.
template <class Gain>
void Shape(TWAVSample& sample, int channel, Gain gain) {
  const auto last = static_cast<double>(sample.Length() - 1);
  ChangeChannel(sample, channel,
                [&](double value, std::int64_t frame) { return value * gain(static_cast<double>(frame) / last); });
}

}  // namespace

void ApplySampleEffects(TWAVSample& sample, const TSave_ChannelSampleParams& params) {
  const std::int64_t last = sample.Length() - 1;
  if (params.TimeWarp != 256) WarpTime(sample, (params.TimeWarp - 256) / 256.0);
  if (params.RingAmount > 0) RingModulate(sample, (params.RingFrequency + 8) / 5760.0, params.RingAmount / 256.0);
  if (params.Cutoff < 1024 || params.Resonance > 0) FilterTone(sample, params.Cutoff, params.Resonance);

  if (params.Attack > 0 || params.Decay > 0 || params.Preamp > 0) {
    // Attack 128 starts at half the gain, Decay 128 ends at half, and Preamp 16 doubles it. With
    // Attack 512 the factor would be negative in the first half of the sound; the maximum turns
    // that into silence.
    const double attack = params.Attack / 256.0, decay = params.Decay / 256.0, boost = 1 + params.Preamp / 16.0;
    for (int channel = 0; channel < sample.Channels(); ++channel) {
      Shape(sample, channel, [=](double time) {
        return boost * std::max(1 - attack * (1 - time), 0.0) * std::max(1 - decay * time, 0.0);
      });
    }
  }
  if (params.Flags & SampleFlag::Clip) {
    for (int channel = 0; channel < sample.Channels(); ++channel)
      ChangeChannel(sample, channel, [](double value, std::int64_t) { return std::clamp(value, -1.0, 1.0); });
  }
  // Tone 0 to 256 becomes a feedback of -0.75 to 0.75. A size below 1 keeps the recursion from
  // growing without end, but the level can exceed 1 again after the clipping.
  if (params.Tone != 128) Tilt(sample, ((params.Tone * 192 >> 8) - 96) / 128.0);

  if (params.Flags & SampleFlag::FadeLeftToRight) {
    // The fade needs two channels. Cosine and sine keep the summed power constant: both are 0.71
    // in the middle.
    sample.ChangeFormat(2, sfFloat);
    Shape(sample, 0, [](double time) { return std::cos(time * Pi / 2); });
    Shape(sample, 1, [](double time) { return std::sin(time * Pi / 2); });
  }
  if (params.CenterDC) sample.RemoveDC(0, last);
  if (params.FlipY) sample.Invert(0, last);
  if (params.Normalize) sample.Normalize(0, last);
}

void CrossfadeLoop(TWAVSample& sample, int part, bool isAllLoop) {
  if (!sample.HasLoop()) return;
  // In a loop from 0 to 2047, part 512 gives 512 frames: 1536 to 2047 fade into copies of 0 to
  // 511. The loop then restarts at 512, where the copied sound continues.
  const std::int64_t start = sample.Loop.Start, end = sample.Loop.End, frames = (end - start + 1) * part / 2048;
  const std::span<float> values = sample.EditFloats();
  const auto channels = static_cast<std::size_t>(sample.Channels());
  const std::size_t from = static_cast<std::size_t>(start) * channels;
  const std::size_t to = static_cast<std::size_t>(end + 1 - frames) * channels;
  for (std::size_t i = 0; i < static_cast<std::size_t>(frames) * channels; ++i) {
    const float time = static_cast<float>(i / channels) / static_cast<float>(frames);
    values[to + i] = values[from + i] * time + values[to + i] * (1 - time);
  }
  sample.SetLoop(start + frames, end);
  if (!isAllLoop || frames == 0) return;
  const During unlocked(sample.RegionsLocked, false);
  sample.DeleteRange(start, start + frames - 1);
}

}  // namespace meshlo
