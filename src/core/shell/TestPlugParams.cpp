#include "core/shell/TestPlug.h"

// The host's parameters, each linked to a parameter of a hosted module.

namespace meshlo {

TParamLink TTestPlug::MakeParamLink(TModularIO* port) {
  if (!port || port->IOType != PortType::Param) return {};
  return {.Port = port, .Module = port->Module, .Param = port->GetPortIndex(), .Range = port->Properties};
}

void TTestPlug::FlushParamNotifications() {
  for (const auto& [index, value] : notifications_.Take()) Host.NotifyParamChanged(HostTag, index, value);
}

std::int32_t TTestPlug::AccessParam(std::int32_t, std::int32_t value, std::int32_t) { return value; }

std::int64_t TTestPlug::GetItemName(std::int32_t, std::int32_t, std::int32_t, char* buffer) {
  *buffer = 0;
  return 0;
}

}  // namespace meshlo
