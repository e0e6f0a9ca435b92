#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace meshlo {

/// Frame i sounds with Start + i * Step.
struct GainRamp {
  float Start;
  float Step;
};

/// Sums the sources of one input. They are taken four at a time, which saves most of the traffic of the sum.
class InputMix {
 public:
  InputMix(float* sum, std::uint32_t frames) : sum_(sum), frames_(frames) {}

  void Add(const float* source, GainRamp gain) {
    if (gain.Step != 0) return AddPart(0, {source, 2 * std::size_t{frames_}}, gain);
    pending_[count_++] = {source, gain.Start};
    if (count_ == pending_.size()) Flush();
  }
  /// For a source that sounds in a part of the frames. The gain is that of the whole block.
  void AddPart(std::uint32_t first, std::span<const float> source, GainRamp gain);
  /// One that stands still.
  void AddFrame(std::array<float, 2> frame, GainRamp gain);
  /// Silence when there was no source.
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
