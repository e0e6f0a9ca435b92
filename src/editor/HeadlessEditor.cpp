#include "editor/HeadlessEditor.h"

#include "graph/ModularMap.h"
#include "modules/ModularPlugin.h"

namespace meshlo {
namespace {

constexpr TScenePoint FromNodePlace{40, 40};
constexpr TScenePoint ToNodePlace{640, 40};

/// Modules stand between the host nodes in rows of four, in the order of adding.
TScenePoint PlaceOf(std::size_t index) {
  return {160.0f + 120.0f * static_cast<float>(index % 4), 40.0f + 90.0f * static_cast<float>(index / 4)};
}

}  // namespace

void THeadlessEditor::PlaceModule(TModularModule& module, TScenePoint place, bool requested) {
  positions_[module.ID] = place == AutomaticPlace ? PlaceOf(positions_.size()) : place;
  if (requested) ConnectHostMidi(owner_, module);
}

TScenePoint THeadlessEditor::GetPosition(TModularModule& module) {
  const auto found = positions_.find(module.ID);
  if (found != positions_.end()) return found->second;
  if (module.ID == TModularMap::FromNodeID) return FromNodePlace;
  return module.ID == TModularMap::ToNodeID ? ToNodePlace : TScenePoint{0, 0};
}

void THeadlessEditor::SetPosition(TModularModule& module, TScenePoint position) { positions_[module.ID] = position; }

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
