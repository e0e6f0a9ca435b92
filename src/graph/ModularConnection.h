#pragma once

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
  Relaxed<float> Gain = 1;      // the editor writes both
  Relaxed<bool> Muted = false;  // while blocks run

  TModularConnection(TModularInput* input, TModularOutput* output) : Input(input), Output(output) {}

  /// nullptr for a port of another connection.
  TModularIO* OtherEnd(const TModularIO* port) const;

 private:
  friend class TModularMap;

  static constexpr float NoGain = std::numeric_limits<float>::quiet_NaN();

  /// Whether the next block hears the source as it is.
  bool IsPlain() const { return Gain == 1 && heardGain_ == 1 && !Muted; }
  /// Of the next block. A gain that the user moves, and one that is muted, glides there, since steps would crackle.
  GainRamp NextGain(std::uint32_t frames) {
    const float gain = Muted ? 0 : +Gain;
    const float last = std::exchange(heardGain_, gain);
    if (last == gain || std::isnan(last)) return {gain, 0};
    return {last, (gain - last) / static_cast<float>(frames)};
  }

  /// Whether the last block heard the source to its end.
  bool WasHeard() const { return std::abs(heardGain_) > 0 && silence_ == 0; }

  /// As if it were new.
  void Restart() {
    heardGain_ = NoGain;
    silence_ = delay_;
  }

  float heardGain_ = NoGain;  // at the end of the last block, unless the wire was new
  // In frames. A connection starts silent, and does so again when its delay changes.
  std::int32_t delay_ = 0;
  std::int32_t silence_ = 0;  // what is left of it
  bool wasMuted_ = false;     // in the last block
};

}  // namespace meshlo
