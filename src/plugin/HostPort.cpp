#include "plugin/HostPort.h"

namespace meshlo {

TTestAudioInput::TTestAudioInput(TModularModule* node, StringView name, std::uint32_t channels, std::int32_t hostIndex,
                                 std::uint64_t id)
    : TModularInput(node, name, PortType::Audio, channels, id), THostPort(hostIndex) {
  IsMain = hostIndex == 0;
}

TTestAudioOutput::TTestAudioOutput(TModularModule* node, StringView name, std::uint32_t channels,
                                   std::int32_t hostIndex, std::uint64_t id)
    : TModularOutput(node, name, PortType::Audio, channels, id), THostPort(hostIndex) {
  IsMain = hostIndex == 0;
}

TTestEventInput::TTestEventInput(TModularModule* node, StringView name, std::int32_t hostIndex, std::uint64_t id)
    : TModularInput(node, name, PortType::Event, 0, id), THostPort(hostIndex) {}

TTestEventOutput::TTestEventOutput(TModularModule* node, StringView name, std::int32_t hostIndex, std::uint64_t id)
    : TModularOutput(node, name, PortType::Event, 0, id), THostPort(hostIndex) {}

std::unique_ptr<TModularIO> MakeHostAudioPort(TModularModule* node, bool isInput, StringView name,
                                              std::uint32_t channels, std::int32_t hostIndex, std::uint64_t id) {
  if (isInput) return std::make_unique<TTestAudioInput>(node, name, channels, hostIndex, id);
  return std::make_unique<TTestAudioOutput>(node, name, channels, hostIndex, id);
}

std::unique_ptr<TModularIO> MakeHostEventPort(TModularModule* node, bool isInput, StringView name,
                                              std::int32_t hostIndex, std::uint64_t id) {
  if (isInput) return std::make_unique<TTestEventInput>(node, name, hostIndex, id);
  return std::make_unique<TTestEventOutput>(node, name, hostIndex, id);
}

}  // namespace meshlo
