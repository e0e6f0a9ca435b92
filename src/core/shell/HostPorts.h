#pragma once

#include "core/graph/ModularIO.h"

// The ports of the graph's two host nodes. HostPortIndex is the host's number of the input, output or MIDI port; 0 is
// the main one.

namespace meshlo {

/// A host audio output, as the graph sees it.
class TTestAudioInput final : public TModularInput {
 public:
  const std::int32_t HostPortIndex;
  Relaxed<bool> HostValid = true;  // the host still offers it

  TTestAudioInput(TModularModule* node, StringView name, std::uint32_t channels, std::int32_t hostIndex,
                  std::uint64_t id = 0);
};

/// A host audio input.
class TTestAudioOutput final : public TModularOutput {
 public:
  const std::int32_t HostPortIndex;
  Relaxed<bool> HostValid = true;

  TTestAudioOutput(TModularModule* node, StringView name, std::uint32_t channels, std::int32_t hostIndex,
                   std::uint64_t id = 0);
};

/// A MIDI port to the host.
class TTestEventInput final : public TModularInput {
 public:
  const std::int32_t HostPortIndex;

  TTestEventInput(TModularModule* node, StringView name, std::int32_t hostIndex, std::uint64_t id = 0)
      : TModularInput(node, name, PortType::Event, 0, id), HostPortIndex(hostIndex) {}
  bool CanConnect(const TModularIO* other, bool checkCycle, bool askOther) const override;
};

/// A MIDI port from the host. What the host adds between two blocks can be read in the next one.
class TTestEventOutput final : public TModularOutput {
 public:
  const std::int32_t HostPortIndex;

  TTestEventOutput(TModularModule* node, StringView name, std::int32_t hostIndex, std::uint64_t id = 0)
      : TModularOutput(node, name, PortType::Event, 0, id), HostPortIndex(hostIndex) {}
  void PrepareBlock() override { Events.Swap(); }
  bool CanConnect(const TModularIO* other, bool checkCycle, bool askOther) const override;
};

}  // namespace meshlo
