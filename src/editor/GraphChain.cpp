#include "editor/GraphChain.h"

#include <algorithm>

#include "graph/ModularConnection.h"
#include "graph/ModularMap.h"

namespace meshlo {

void RequestPlaceInChain(TEditorOwner& owner) {
  const auto& inputs = owner.GetMap().ToNode->ActiveInputs;
  const auto main = std::ranges::find(inputs, true, &TModularInput::IsMain);
  owner.ModuleRequest.ConnectPort = main == inputs.end() ? nullptr : *main;
  owner.ModuleRequest.InChain = true;
}

void ConnectHostMidi(TEditorOwner& owner, TModularModule& module) {
  const auto& inputs = module.ActiveInputs;
  const auto notes = std::ranges::find(inputs, PortType::Event, &TModularInput::IOType);
  if (notes == inputs.end()) return;
  if (TModularIO* midi = owner.EnableHostEventPort(false, 0)) midi->ConnectTo(*notes);
}

float RoomForHostNotes(const TModularModule& module) {
  constexpr float room = 45;
  const auto fromHost = [](const TModularConnection* wire) {
    return wire->Output->Module->ID == TModularMap::FromNodeID;
  };
  const bool getsNotes = std::ranges::any_of(module.ActiveInputs, [&](const TModularInput* port) {
    return port->IOType == PortType::Event && std::ranges::any_of(port->Connections, fromHost);
  });
  return getsNotes ? room : 0;
}

}  // namespace meshlo
