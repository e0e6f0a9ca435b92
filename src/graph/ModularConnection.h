#pragma once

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

  // In frames. A connection starts silent, and does so again when its delay changes or its mute ends.
  std::int32_t delay_ = 0;
  std::int32_t silence_ = 0;  // what is left of it
  bool wasMuted_ = false;     // in the last block
};

}  // namespace meshlo
