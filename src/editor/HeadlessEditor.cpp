#include "editor/HeadlessEditor.h"

#include <algorithm>

#include "editor/FreePlace.h"
#include "graph/ModularConnection.h"
#include "graph/ModularMap.h"
#include "modules/ModularPlugin.h"
#include "platform/Numbers.h"

namespace meshlo {
namespace {

constexpr TScenePoint FromNodePlace{40, 40};
constexpr TScenePoint ToNodePlace{860, 40};
constexpr float FirstColumn = 110, LastColumn = 800, LineHeight = 90;

/// Estimates the width of the module's box from its name.
float WidthOf(const TModularModule& module) {
  constexpr float letter = 7, min = 100, gap = 20;
  return std::max(letter * static_cast<float>(module.Caption.size()), min) + gap;
}

}  // namespace

/// Returns a place for a module that was inserted before the host's outputs in a loaded graph: halfway to the nearest
/// module that feeds it, or the nearest free place above or below.
TScenePoint THeadlessEditor::PlaceBeforeOutputs(const TModularModule& module) {
  const TModularMap& map = owner_.GetMap();
  const TScenePoint outputs = GetPosition(*map.ToNode);
  constexpr float farthest = 200;  // the module stays near the outputs, even if its sources are far away
  float source = outputs.X - farthest;
  for (const TModularInput* input : module.ActiveInputs) {
    for (const TModularConnection* wire : input->Connections) {
      if (const float x = GetPosition(*wire->Output->Module).X; x < outputs.X) source = std::max(source, x);
    }
  }
  std::vector<TRect> taken;
  const auto keepFree = [&](TModularModule& other) {
    const TScenePoint at = GetPosition(other);
    const float width = (WidthOf(module) + WidthOf(other)) / 2, height = LineHeight;
    taken.push_back(
        {RoundToInt(at.X - width), RoundToInt(at.Y - height), RoundToInt(at.X + width), RoundToInt(at.Y + height)});
  };
  keepFree(*map.FromNode);
  keepFree(*map.ToNode);
  for (const auto& other : map.Modules()) {
    if (other.get() != &module) keepFree(*other);
  }
  const TPoint wish{RoundToInt((source + outputs.X) / 2), RoundToInt(outputs.Y)};
  const TPoint place = FindFreePlace(std::move(taken), wish, {}, 3);
  return {static_cast<float>(place.X), static_cast<float>(place.Y)};
}

/// Returns the next free place. Modules are placed in rows between the nodes of the host, in the order in which they
/// are added.
TScenePoint THeadlessEditor::NextPlace(const TModularModule& module) {
  const float width = WidthOf(module);
  if (!inLine_.empty() && lineEnd_ + width > LastColumn) StartLine(positions_[inLine_.front()].Y + LineHeight);
  const float left = std::max(lineEnd_, FirstColumn);
  lineEnd_ = left + width;
  inLine_.push_back(module.ID);
  return {left + width / 2, line_};
}

void THeadlessEditor::StartLine(float y) {
  line_ = y;
  lineEnd_ = 0;
  inLine_.clear();
}

void THeadlessEditor::ClearScene() {
  positions_.clear();
  StartLine(FirstLine);
}

void THeadlessEditor::PlaceModule(TModularModule& module, TScenePoint place, bool requested) {
  if (requested && positions_.contains(TModularMap::ToNodeID)) place = PlaceBeforeOutputs(module);
  const bool automatic = place == AutomaticPlace;
  positions_[module.ID] = automatic ? NextPlace(module) : place;
  if (requested) ConnectHostMidi(owner_, module);
  if (!automatic) return;
  for (const std::uint64_t other : inLine_) {
    if (other != module.ID) positions_[other].Y += RoomForHostNotes(module);
  }
}

TScenePoint THeadlessEditor::GetPosition(TModularModule& module) {
  const auto found = positions_.find(module.ID);
  if (found != positions_.end()) return found->second;
  if (module.ID == TModularMap::FromNodeID) return FromNodePlace;
  return module.ID == TModularMap::ToNodeID ? ToNodePlace : TScenePoint{0, 0};
}

/// Modules that are added later are placed below this one.
void THeadlessEditor::SetPosition(TModularModule& module, TScenePoint position) {
  positions_[module.ID] = position;
  const bool isHost = module.ID == TModularMap::FromNodeID || module.ID == TModularMap::ToNodeID;
  if (!isHost && position.Y + LineHeight > line_) StartLine(position.Y + LineHeight);
}

void THeadlessEditor::SetPendingEditors(std::span<TModularPlugin* const> modules) {
  pendingEditors_.clear();
  for (const TModularPlugin* module : modules) pendingEditors_.insert(module->ID);
}

bool THeadlessEditor::IsModuleEditorOpen(TModularPlugin& module) { return openEditors_.contains(module.ID); }

void THeadlessEditor::SetSceneRecord(std::span<const std::byte> record) {
  sceneRecord_.assign(record.begin(), record.end());
  sceneRecord_.resize(sceneRecordSize);
}

}  // namespace meshlo
