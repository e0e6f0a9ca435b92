#include "audio/Reverb.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "audio/WAVSample.h"

namespace meshlo {
namespace {

/// Added to the output of the combs, so that it does not decay into denormal numbers, which are slow to compute.
constexpr float AntiDenormal = 0x1p-23f;

/// A delay line for one channel, with feedback.
class TFilterLine {
 public:
  TFilterLine(int length, double gain) : line_(static_cast<std::size_t>(length)), gain_(static_cast<float>(gain)) {}

  /// Adds the source and its echoes to `dest`.
  void AddComb(const float* source, float* dest, int count) {
    Run(count, [&](int i, float& slot) {
      slot = source[i] + gain_ * slot;
      dest[i] += slot;
    });
  }
  /// Changes only the phases.
  void AllPass(float* values, int count) {
    Run(count, [&](int i, float& slot) {
      const float delayed = slot;
      slot = values[i] + gain_ * delayed;
      values[i] = delayed - gain_ * slot;
    });
  }

 private:
  /// Calls tick(index, slot). The slot still holds the value that was written one length of the line before.
  template <class Tick>
  void Run(int count, Tick tick) {
    for (int done = 0; done < count;) {
      const int run = std::min<int>(count - done, static_cast<int>(line_.size() - next_));
      float* const slots = line_.data() + next_;
#pragma GCC ivdep
      for (int i = 0; i < run; ++i) tick(done + i, slots[i]);
      done += run;
      next_ = (next_ + run) % line_.size();
    }
  }

  std::vector<float> line_;
  std::size_t next_ = 0;
  float gain_;
};

using TFilterLines = std::vector<TFilterLine>;

/// The sound in each comb falls by 60 dB in the decay time.
TFilterLines Combs(std::initializer_list<int> lengths, double decayTime) {
  TFilterLines lines;
  for (const int length : lengths) lines.emplace_back(length, std::pow(10, -3 * length / (44100 * decayTime)));
  return lines;
}

TFilterLines AllPasses(std::initializer_list<int> lengths) {
  TFilterLines lines;
  for (const int length : lengths) lines.emplace_back(length, 0.7);
  return lines;
}

// Each reverb object processes one channel. The channels are never mixed.

class TFourComb {
 public:
  TFourComb(int, double decayTime)
      : combs_(Combs({1777, 1847, 1993, 2137}, decayTime)), allPasses_(AllPasses({389, 127, 43})) {}

  void Process(float* source, float* wet, int count) {
    for (TFilterLine& line : allPasses_) line.AllPass(source, count);
    for (TFilterLine& line : combs_) line.AddComb(source, wet, count);
    for (int i = 0; i < count; ++i) {
      const float value = wet[i];
      wet[i] = (value + last_[1]) * 0.25f + 0.5f * last_[0];
      last_[1] = last_[0];
      last_[0] = value;
    }
  }

 private:
  TFilterLines combs_, allPasses_;
  float last_[2] = {};
};

class TSixComb {
 public:
  TSixComb(int channel, double decayTime)
      : combs_(Combs({2467, 2767, 3217, 3533, 3877, 4127}, decayTime)),
        allPasses_(AllPasses({599, 197, 67})),
        darkAllPasses_(AllPasses({101, channel == 0 ? 97 : 79})) {}

  void Process(float* source, float* wet, int count) {
    for (TFilterLine& line : combs_) line.AddComb(source, wet, count);
    for (TFilterLine& line : allPasses_) line.AllPass(wet, count);
    for (int i = 0; i < count; ++i) wet[i] = damped_ = 0.7f * damped_ + 0.3f * wet[i];
    for (TFilterLine& line : darkAllPasses_) line.AllPass(wet, count);
    for (int i = 0; i < count; ++i) wet[i] *= 0.3f;
  }

 private:
  TFilterLines combs_, allPasses_, darkAllPasses_;
  float damped_ = AntiDenormal;
};

template <class TReverb>
void Reverberate(TWAVSample& sample, double decayTime) {
  constexpr int tailFrames = 22050;
  constexpr std::size_t blockFrames = 512;
  sample.ResizeAt(sample.Length(), tailFrames);
  const std::span<float> values = sample.EditFloats();
  const auto channels = static_cast<std::size_t>(sample.Channels());
  for (std::size_t channel = 0; channel < channels; ++channel) {
    TReverb reverb(static_cast<int>(channel), decayTime);
    for (std::size_t at = channel; at < values.size(); at += blockFrames * channels) {
      float source[blockFrames], wet[blockFrames];
      const std::size_t count = std::min(blockFrames, (values.size() - at - 1) / channels + 1);
      for (std::size_t i = 0; i < count; ++i) source[i] = values[at + i * channels];
      std::fill_n(wet, count, AntiDenormal);
      reverb.Process(source, wet, static_cast<int>(count));
      for (std::size_t i = 0; i < count; ++i) {
        float& value = values[at + i * channels];
        value = 0.3f * wet[i] + 0.7f * value;
      }
    }
  }
}

}  // namespace

void ReverbFourComb(TWAVSample& sample, double decayTime) { Reverberate<TFourComb>(sample, decayTime); }
void ReverbSixComb(TWAVSample& sample, double decayTime) { Reverberate<TSixComb>(sample, decayTime); }

}  // namespace meshlo
