/*
 * Builds the ports of the two host nodes. Each object is both a graph port and a THostPort, so
 * code that holds a TModularIO can reach the host's number with a dynamic_cast. The two Make
 * functions choose the class by direction and leave the result with the caller, who passes it on
 * to the map.
 */
#include "plugin/HostPort.h"

namespace meshlo {

THostAudioInput::THostAudioInput(TModularModule* node, StringView name, std::uint32_t channels, std::int32_t hostIndex,
                                 std::uint64_t id)
    : TModularInput(node, name, PortType::Audio, channels, id), THostPort(hostIndex) {
  // Negative host numbers are possible too, and they do not count as main.
  IsMain = hostIndex == 0;
}

THostAudioOutput::THostAudioOutput(TModularModule* node, StringView name, std::uint32_t channels,
                                   std::int32_t hostIndex, std::uint64_t id)
    : TModularOutput(node, name, PortType::Audio, channels, id), THostPort(hostIndex) {
  IsMain = hostIndex == 0;
}

// Event ports carry no audio, hence the 0 channels.
THostEventInput::THostEventInput(TModularModule* node, StringView name, std::int32_t hostIndex, std::uint64_t id)
    : TModularInput(node, name, PortType::Event, 0, id), THostPort(hostIndex) {}

THostEventOutput::THostEventOutput(TModularModule* node, StringView name, std::int32_t hostIndex, std::uint64_t id)
    : TModularOutput(node, name, PortType::Event, 0, id), THostPort(hostIndex) {}

std::unique_ptr<TModularIO> MakeHostAudioPort(TModularModule* node, bool isInput, StringView name,
                                              std::uint32_t channels, std::int32_t hostIndex, std::uint64_t id) {
  // An input of the graph is an output of the host, so isInput gives the port that sends audio
  // out.
  if (isInput) return std::make_unique<THostAudioInput>(node, name, channels, hostIndex, id);
  return std::make_unique<THostAudioOutput>(node, name, channels, hostIndex, id);
}

std::unique_ptr<TModularIO> MakeHostEventPort(TModularModule* node, bool isInput, StringView name,
                                              std::int32_t hostIndex, std::uint64_t id) {
  if (isInput) return std::make_unique<THostEventInput>(node, name, hostIndex, id);
  return std::make_unique<THostEventOutput>(node, name, hostIndex, id);
}

}  // namespace meshlo
