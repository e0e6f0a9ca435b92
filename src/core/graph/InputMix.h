#pragma once

#include <array>

#include "core/graph/MultiBufferDelay.h"

namespace meshlo {

/// Sums the sources of one input. Undelayed ones are taken four at a time, which saves most of the traffic of the sum.
class InputMix {
 public:
  InputMix(float* sum, std::uint32_t frames) : sum_(sum), frames_(frames) {}

  void Add(const float* source, float gain) {
    waiting_[count_++] = {source, gain};
    if (count_ == waiting_.size()) Flush();
  }
  void AddDelayed(TMultiBufferDelay& line, const float* source, float gain) {
    line.Process(source, gain, written_, sum_, frames_);
    written_ = true;
  }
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
  std::array<Source, 4> waiting_;
};

}  // namespace meshlo
