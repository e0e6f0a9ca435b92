#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "graph/InputMix.h"
#include "graph/ModularIO.h"

namespace meshlo {

/// Carries samples and events from an output to an input. The graph owns it.
class TModularConnection {
 public:
  TModularInput* const Input;
  TModularOutput* const Output;
  Relaxed<float> Gain;  // the editor writes both
  Relaxed<bool> Muted;  // while blocks run

  TModularConnection(TModularInput* input, TModularOutput* output, TConnectionLevel level)
      : Input(input), Output(output), Gain(level.Gain), Muted(level.Muted) {}

  TConnectionLevel Level() const { return {Gain, Muted}; }

  /// nullptr for a port of another connection.
  TModularIO* OtherEnd(const TModularIO* port) const;

 private:
  friend class TModularMap;

  static constexpr float NoGain = std::numeric_limits<float>::quiet_NaN();

  /// Whether the next block hears the source as it is.
  bool IsPlain() const { return Gain == 1 && lastGain_ == 1 && lastDelay_ == 0 && !Muted; }
  /// Of the next block. A gain that the user moves, and one that is muted, glides there, since steps would crackle.
  GainRamp NextGain(std::uint32_t frames) {
    const float gain = Muted ? 0 : +Gain;
    const float last = std::exchange(lastGain_, gain);
    if (last == gain || std::isnan(last)) return {gain, 0};
    return {last, (gain - last) / static_cast<float>(frames)};
  }

  /// Whether the last block heard the source to its end.
  bool WasAudible() const { return std::abs(lastGain_) > 0; }

  /// As if it were new.
  void Restart() {
    lastGain_ = NoGain;
    missingHistory_ = delay_;
  }
  /// Whether the next block hears the source from as far back as the last one.
  bool HasSteadyDelay() const { return missingHistory_ == 0 && lastDelay_ == delay_; }
  void SetDelay(std::int32_t frames) {
    const std::int32_t known = std::max(delay_ - missingHistory_, WasAudible() ? lastDelay_ : 0);
    delay_ = frames;
    missingHistory_ = std::max(frames - known, 0);
  }

  bool wasMuted_ = false;  // in the last block; stands beside Muted, as blocks are faster with small wires
  // At the end of the last block. Without a gain the connection starts whole, from 0 it fades in.
  float lastGain_ = NoGain;
  std::int32_t lastDelay_ = 0;
  // In frames.
  std::int32_t delay_ = 0;
  std::int32_t missingHistory_ = 0;  // until the source's history reaches back to the delay
};

}  // namespace meshlo
