#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace meshlo {

/// The gain of frame i is Start + i * Step.
struct GainRamp {
  float Start;
  float Step;
};

/// Sums the sources of one input, four at a time. This saves most of the reads and writes of the sum.
class InputMix {
 public:
  InputMix(float* sum, std::uint32_t frames) : sum_(sum), frames_(frames) {}

  void Add(const float* source, GainRamp gain) {
    if (gain.Step != 0) return AddPart(0, {source, 2 * std::size_t{frames_}}, gain);
    pending_[count_++] = {source, gain.Start};
    if (count_ == pending_.size()) Flush();
  }
  /// Adds a source that covers only a part of the block, from frame `first` on. The gain ramp still begins at frame 0.
  void AddPart(std::uint32_t first, std::span<const float> source, GainRamp gain);
  /// Adds a source that repeats one frame during the whole block.
  void AddFrame(std::array<float, 2> frame, GainRamp gain);
  /// Adds the pending sources to the sum. Without any source the sum is silence.
  void Finish();

 private:
  struct Source {
    const float* Samples;
    float Gain;
  };
  void Flush();

  float* const sum_;
  const std::uint32_t frames_;
  bool written_ = false;
  std::size_t count_ = 0;
  std::array<Source, 4> pending_;
};

}  // namespace meshlo
