#pragma once

#include "graph/ModularIO.h"
#include "modules/HeldPedals.h"

// The ports of the graph's two host nodes: outputs of the "From" node carry what the host feeds in, inputs of the "To"
// node what it gets back.

namespace meshlo {

class THostPort {
 public:
  const std::int32_t HostPortIndex;  // the host's number of the input, output or MIDI port; 0 is the main one
  Relaxed<bool> HostValid = true;    // the host still offers it

 protected:
  explicit THostPort(std::int32_t index) : HostPortIndex(index) {}
  ~THostPort() = default;
};

/// A host audio output, as the graph sees it.
class THostAudioInput final : public TModularInput, public THostPort {
 public:
  THostAudioInput(TModularModule* node, StringView name, std::uint32_t channels, std::int32_t hostIndex,
                  std::uint64_t id = 0);
};

/// A host audio input.
class THostAudioOutput final : public TModularOutput, public THostPort {
 public:
  THostAudioOutput(TModularModule* node, StringView name, std::uint32_t channels, std::int32_t hostIndex,
                   std::uint64_t id = 0);
};

/// A MIDI port to the host.
class THostEventInput final : public TModularInput, public THostPort {
 public:
  THeldPedals Pedals;

  THostEventInput(TModularModule* node, StringView name, std::int32_t hostIndex, std::uint64_t id = 0);
};

/// A MIDI port from the host. What the host adds between two blocks can be read in the next one.
class THostEventOutput final : public TModularOutput, public THostPort {
 public:
  THostEventOutput(TModularModule* node, StringView name, std::int32_t hostIndex, std::uint64_t id = 0);
};

/// The name of the main audio port of a node.
constexpr StringView MainPortName(bool isInput) { return isInput ? u"Audio output" : u"Audio input"; }

std::unique_ptr<TModularIO> MakeHostAudioPort(TModularModule* node, bool isInput, StringView name,
                                              std::uint32_t channels, std::int32_t hostIndex, std::uint64_t id = 0);
std::unique_ptr<TModularIO> MakeHostEventPort(TModularModule* node, bool isInput, StringView name,
                                              std::int32_t hostIndex, std::uint64_t id = 0);

}  // namespace meshlo
