/*
 * Sets up the audio ports of the host nodes and restricts what the event ports accept. An audio
 * port with host index 0 becomes the main one. Both event ports let the base class decide first
 * and then accept only partners of the event type.
 */
#include "core/shell/HostPorts.h"

namespace meshlo {

TTestAudioInput::TTestAudioInput(TModularModule* node, StringView name, std::uint32_t channels, std::int32_t hostIndex,
                                 std::uint64_t id)
    : TModularInput(node, name, PortType::Audio, channels, id), HostPortIndex(hostIndex) {
  IsMain = hostIndex == 0;
}

TTestAudioOutput::TTestAudioOutput(TModularModule* node, StringView name, std::uint32_t channels,
                                   std::int32_t hostIndex, std::uint64_t id)
    : TModularOutput(node, name, PortType::Audio, channels, id), HostPortIndex(hostIndex) {
  IsMain = hostIndex == 0;
}

bool TTestEventInput::CanConnect(const TModularIO* other, bool checkCycle, bool askOther) const {
  // The partner's type is read only after the base class has agreed.
  return TModularInput::CanConnect(other, checkCycle, askOther) && other->IOType == PortType::Event;
}

bool TTestEventOutput::CanConnect(const TModularIO* other, bool checkCycle, bool askOther) const {
  return TModularOutput::CanConnect(other, checkCycle, askOther) && other->IOType == PortType::Event;
}

}  // namespace meshlo
