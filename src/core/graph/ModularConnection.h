#pragma once

#include "core/graph/ModularIO.h"
#include "core/graph/MultiBufferDelay.h"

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

  TMultiBufferDelay delay_;
  std::uint32_t wantedDelay_ = 0;  // frames, as the last computation of the latencies found
  bool wasMuted_ = false;          // in the last block
};

}  // namespace meshlo
