#include "editor/HeadlessEditor.h"

#include <algorithm>

#include "editor/FreePlace.h"
#include "graph/ModularMap.h"
#include "modules/ModularPlugin.h"
#include "platform/Numbers.h"

namespace meshlo {
namespace {

constexpr TScenePoint FromNodePlace{40, 40};
constexpr TScenePoint ToNodePlace{860, 40};
constexpr float FirstColumn = 110, LastColumn = 800, FirstLine = 40, LineHeight = 90;

/// Estimates the width of the module's box from its name.
float WidthOf(const TModularModule& module) {
  constexpr float letter = 7, min = 100, gap = 20;
  return std::max(letter * static_cast<float>(module.Caption.size()), min) + gap;
}

}  // namespace

/// Returns the nearest place where the names of the module and of the others have room.
TScenePoint THeadlessEditor::FindRoom(const TModularModule& module, TScenePoint wish) {
  std::vector<TRect> taken;
  for (const auto& [id, at] : positions_) {
    const TModularModule* const other = owner_.GetMap().FindModuleByID(id);
    if (!other || other == &module) continue;
    const float width = (WidthOf(module) + WidthOf(*other)) / 2;
    taken.push_back({RoundToInt(at.X - width), RoundToInt(at.Y - LineHeight), RoundToInt(at.X + width),
                     RoundToInt(at.Y + LineHeight)});
  }
  const TPoint place = FindFreePlace(std::move(taken), {RoundToInt(wish.X), RoundToInt(wish.Y)}, {}, 6);
  return {static_cast<float>(place.X), static_cast<float>(place.Y)};
}

/// Returns the next free place. Modules are placed in rows between the nodes of the host, in the order in which they
/// are added. A new row is below all others, also if a damaged project has positions for some modules only.
TScenePoint THeadlessEditor::NextPlace(const TModularModule& module) {
  const float width = WidthOf(module);
  if (inLine_.empty() || lineEnd_ + width > LastColumn) {
    line_ = FirstLine;
    for (const auto& [id, at] : positions_) line_ = std::max(line_, at.Y + LineHeight);
    lineEnd_ = FirstColumn;
    inLine_.clear();
  }
  const float left = lineEnd_;
  lineEnd_ += width;
  inLine_.push_back(module.ID);
  return {left + width / 2, line_};
}

void THeadlessEditor::ClearScene() {
  positions_.clear();
  inLine_.clear();
}

void THeadlessEditor::PlaceModule(TModularModule& module, TScenePoint place, bool requested) {
  const bool isProjectLoaded = positions_.contains(TModularMap::ToNodeID);
  if (requested) place = isProjectLoaded ? FindRoom(module, place) : AutomaticPlace;
  const bool automatic = place == AutomaticPlace;
  if (automatic) place = NextPlace(module);
  positions_[module.ID] = place;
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
