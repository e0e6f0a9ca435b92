/*
 * Decides where a plug-in that the host adds joins the graph, and gives it notes.
 * RequestPlaceInChain fills the owner's request before the module exists, and ConnectHostMidi runs
 * when it does. RoomForHostNotes looks at the finished connections, so it returns 0 if it is
 * called before ConnectHostMidi.
 */
#include "editor/GraphChain.h"

#include <algorithm>
#include <cmath>

#include "graph/ModularConnection.h"
#include "graph/ModularMap.h"
#include "modules/ModularPlugin.h"

namespace meshlo {

void RequestPlaceInChain(TEditorOwner& owner, TGraphEditor& editor) {
  TModularModule& outputs = *owner.GetMap().ToNode;
  const auto main = std::ranges::find(outputs.ActiveInputs, true, &TModularInput::IsMain);
  TModuleRequest& request = owner.ModuleRequest;
  request.ConnectPort = main == outputs.ActiveInputs.end() ? nullptr : *main;
  request.InChain = true;

  constexpr float step = 220, line = 60;  // between the modules of a row, and between rows
  const TScenePoint end = editor.GetPosition(outputs);
  TScenePoint source{end.X - step, end.Y};
  if (request.ConnectPort) {
    // The search starts 220 to the left of the outputs, so only modules nearer than that change
    // the source.
    for (const TModularConnection* wire : request.ConnectPort->Connections) {
      const TScenePoint at = editor.GetPosition(*wire->Output->Module);
      if (at.X > source.X) source = at;
    }
  }
  TScenePoint place{(source.X + end.X) / 2, end.Y};
  // With the outputs at 860, a source at 700 gives the place 780. A source at 800 leaves a gap of
  // only 60, less than 110, so the module goes to 1020, and 60 lower if the source is level with
  // the outputs.
  if (end.X - source.X < step / 2) {
    // There is no room before the outputs. Several modules form a row that passes above or below them.
    place = {source.X + step, std::abs(source.Y - end.Y) < line ? end.Y + line : source.Y};
  }
  request.Place = {place.X * editor.DisplayScale(), place.Y * editor.DisplayScale()};
}

void ConnectHostMidi(TEditorOwner& owner, TModularModule& module) {
  auto* const plugin = dynamic_cast<TModularPlugin*>(&module);
  // Modules that are not a TModularPlugin pass this test and get notes if they have an event
  // input.
  if (plugin && !plugin->IsInstrument() && !plugin->SendsNotes()) return;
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
