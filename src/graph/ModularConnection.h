#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "graph/InputMix.h"
#include "graph/ModularIO.h"

namespace meshlo {

/// Carries samples and events from an output to an input. Owned by the graph.
class TModularConnection {
 public:
  TModularInput* const Input;
  TModularOutput* const Output;
  // The editor writes these two while blocks run.
  Relaxed<float> Gain;
  Relaxed<bool> Muted;

  TModularConnection(TModularInput* input, TModularOutput* output, TConnectionLevel level)
      : Input(input), Output(output), Gain(level.Gain), Muted(level.Muted) {}

  TConnectionLevel Level() const { return {Gain, Muted}; }

  /// Returns nullptr if the port does not belong to this connection.
  TModularIO* OtherEnd(const TModularIO* port) const;

 private:
  friend class TModularMap;

  static constexpr float NoGain = std::numeric_limits<float>::quiet_NaN();

  /// Returns whether the next block can use the output's samples unchanged, without a fade. Only for connections whose
  /// delay_ is 0.
  bool IsPlain() const { return Gain == 1 && lastGain_ == 1 && lastDelay_ == 0 && !Muted; }
  /// Returns the gain for the next block. Changes by the user, muting included, become a ramp, because steps would
  /// crackle.
  GainRamp NextGain(std::uint32_t frames) {
    const float gain = Muted ? 0 : +Gain;
    const float last = std::exchange(lastGain_, gain);
    if (last == gain || std::isnan(last)) return {gain, 0};
    return {last, (gain - last) / static_cast<float>(frames)};
  }

  /// Returns whether the connection was audible at the end of the last block.
  bool WasAudible() const { return std::abs(lastGain_) > 0; }

  /// Makes the next block treat the connection as new: it starts without a fade, and without audio from before.
  void Restart() {
    lastGain_ = NoGain;
    missingHistory_ = delay_;
  }
  /// Returns whether the next block uses the same delay as the last one, with all samples available.
  bool HasSteadyDelay() const { return missingHistory_ == 0 && lastDelay_ == delay_; }
  void SetDelay(std::int32_t frames) {
    const std::int32_t known = std::max(delay_ - missingHistory_, WasAudible() ? lastDelay_ : 0);
    delay_ = frames;
    missingHistory_ = std::max(frames - known, 0);
  }

  // In the last block. Declared first to fill the padding after Muted: blocks run faster with small connections.
  bool wasMuted_ = false;
  // At the end of the last block. With NoGain the connection starts without a fade, with 0 it fades in.
  float lastGain_ = NoGain;
  std::int32_t lastDelay_ = 0;
  // In frames.
  std::int32_t delay_ = 0;
  std::int32_t missingHistory_ = 0;  // time until the output's history covers delay_
};

}  // namespace meshlo
