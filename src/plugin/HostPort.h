#pragma once

#include "graph/ModularIO.h"
#include "modules/HeldPedals.h"

// The ports of the graph's two host nodes. The outputs of the "From" node carry audio and events from the host into the
// graph. The inputs of the "To" node carry them back to the host.

namespace meshlo {

constexpr std::size_t MaxHostPorts = 4096;  // far more than any host has; each port takes some kilobytes

class THostPort {
 public:
  const std::int32_t HostPortIndex;  // number of the host's input, output or MIDI port; 0 is the main one
  Relaxed<bool> HostValid = true;    // the host has this input or output
  bool WasValid = true;              // the host has or had this input or output

 protected:
  explicit THostPort(std::int32_t index) : HostPortIndex(index) {}
  ~THostPort() = default;
};

/// An audio output of the host, which is an input of the "To" node.
class THostAudioInput final : public TModularInput, public THostPort {
 public:
  THostAudioInput(TModularModule* node, StringView name, std::uint32_t channels, std::int32_t hostIndex,
                  std::uint64_t id = 0);
};

/// An audio input of the host, which is an output of the "From" node.
class THostAudioOutput final : public TModularOutput, public THostPort {
 public:
  THostAudioOutput(TModularModule* node, StringView name, std::uint32_t channels, std::int32_t hostIndex,
                   std::uint64_t id = 0);
};

/// A MIDI port through which the graph sends events to the host.
class THostEventInput final : public TModularInput, public THostPort {
 public:
  THeldPedals Pedals;

  THostEventInput(TModularModule* node, StringView name, std::int32_t hostIndex, std::uint64_t id = 0);
};

/// A MIDI port through which the host sends events to the graph. The graph processes them in the next block.
class THostEventOutput final : public TModularOutput, public THostPort {
 public:
  THostEventOutput(TModularModule* node, StringView name, std::int32_t hostIndex, std::uint64_t id = 0);
};

/// Returns the name of a node's main audio port. isInput: the "To" node.
constexpr StringView MainPortName(bool isInput) { return isInput ? u"Audio output" : u"Audio input"; }

std::unique_ptr<TModularIO> MakeHostAudioPort(TModularModule* node, bool isInput, StringView name,
                                              std::uint32_t channels, std::int32_t hostIndex, std::uint64_t id = 0);
std::unique_ptr<TModularIO> MakeHostEventPort(TModularModule* node, bool isInput, StringView name,
                                              std::int32_t hostIndex, std::uint64_t id = 0);

}  // namespace meshlo
