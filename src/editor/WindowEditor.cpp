#include "editor/WindowEditor.h"

#include <algorithm>
#include <cmath>

#include "editor/GraphChain.h"
#include "editor/ModuleVisualObject.h"
#include "graph/ModularMap.h"
#include "modules/ModularPlugin.h"
#include "runtime/MainQueue.h"
#include "toolkit/menus/QuickPopupMenu.h"
#include "window/MouseOwner.h"

namespace meshlo {

TWindowEditor::~TWindowEditor() { MainQueue::Remove(this); }

void TWindowEditor::Show(void* parentView) {
  wasShown_ = true;
  AttachAndShow(form_.get(), static_cast<BridgeHandle>(parentView));
  form_->ShownChanged(true);
}

void TWindowEditor::Hide() {
  // A hidden editor does not receive the release that ends a drag.
  if (form_->ContainsControl(MouseOwner::Control())) MouseOwner::Cancel();
  form_->ShownChanged(false);
  AttachAndShow(form_.get(), nullptr);
}

void* TWindowEditor::ViewHandle() { return form_->HandleAllocated() ? form_->GetNSView() : nullptr; }

void TWindowEditor::GetSize(std::int32_t& width, std::int32_t& height) {
  width = form_->Width();
  height = form_->Height();
}

void TWindowEditor::BeforeModuleRequest() {
  if (!wasShown_) RequestPlaceInChain(owner_, *this);
}

void TWindowEditor::PlaceHostNodes() {
  form_->Scene->PlaceHostNodes();
  SpreadModules();
}

/// Arranges the modules that were added before the graph was first shown, in rows between the nodes of the host.
void TWindowEditor::SpreadModules() {
  constexpr float lineHeight = 90;
  const auto& modules = owner_.GetMap().Modules();
  float columnWidth = 95;
  for (const auto& module : modules) {
    const TRectF& extent = form_->Scene->FindBox(module.get())->Extent();
    columnWidth = std::max(columnWidth, (extent.Right - extent.Left) / form_->Scene->DispMetrics().Scale);
  }
  TModularModule &fromNode = *owner_.GetMap().FromNode, &toNode = *owner_.GetMap().ToNode;
  const TScenePoint from = GetPosition(fromNode), to = GetPosition(toNode);
  const auto lineLength = static_cast<std::size_t>(std::max((to.X - from.X) / columnWidth - 1, 1.0f));
  const std::size_t columns = std::min(lineLength, modules.size());
  // Projects store whole numbers for the nodes of the host.
  const auto place = [&](TModularModule& module, std::size_t column, float y) {
    const float x = from.X + (to.X - from.X) * static_cast<float>(column) / static_cast<float>(columns + 1);
    SetPosition(module, {std::floor(x), std::floor(y)});
  };
  place(fromNode, 0, from.Y);
  place(toNode, columns + 1, from.Y);
  float line = from.Y;
  for (std::size_t first = 0; first < modules.size(); first += lineLength) {
    float y = line;
    for (std::size_t i = std::min(first + lineLength, modules.size()); i-- > first;) {
      place(*modules[i], i - first + 1, y);
      line = y + lineHeight;
      y += RoomForHostNotes(*modules[i]);
    }
  }
  form_->Scene->RefreshContent();
  form_->Scene->SetViewState({});
}

void TWindowEditor::PlaceModule(TModularModule& module, TScenePoint place, bool requested) {
  form_->Scene->PlaceModule(module, place, true);
  if (requested && !wasShown_) ConnectHostMidi(owner_, module);
}

TScenePoint TWindowEditor::GetPosition(TModularModule& module) {
  const TModuleVisualObject* box = form_->Scene->FindBox(&module);
  return box ? TScenePoint{box->ScenePosition().X, box->ScenePosition().Y} : TScenePoint{0, 0};
}

void TWindowEditor::SetPosition(TModularModule& module, TScenePoint position) {
  if (TModuleVisualObject* box = form_->Scene->FindBox(&module)) box->SetPosition(position.X, position.Y);
}

void TWindowEditor::SetPendingEditors(std::span<TModularPlugin* const> modules) {
  pendingEditors_.clear();
  for (const TModularPlugin* module : modules) pendingEditors_.push_back(module->ID);
}

/// Returns the plug-in whose window has the keyboard focus, or nullptr.
TModularPlugin* TWindowEditor::FocusedPlugin() {
  for (const auto& module : owner_.GetMap().Modules()) {
    auto* const plugin = dynamic_cast<TModularPlugin*>(module.get());
    if (plugin && plugin->FormCallback().IsEditorFocused()) return plugin;
  }
  return nullptr;
}

/// Opens the editors a little later. The host may show the window of the graph only when the project has been loaded,
/// and some window managers keep existing windows behind a new one. The window that had the keyboard focus comes first.
/// If it came later, it could take the focus from a window that the user has chosen in the meantime.
void TWindowEditor::OpenPendingEditors() {
  form_->OpeningEditors = std::exchange(pendingEditors_, {});
  std::stable_partition(form_->OpeningEditors.begin(), form_->OpeningEditors.end(),
                        [this](std::uint64_t id) { return id == focusedModule_; });
  MainQueue::Queue([this] { OpenNextEditor(); }, this);
}

/// Opens one editor at a time. Large editors take seconds, and the windows that are already open are painted in
/// between.
void TWindowEditor::OpenNextEditor() {
  if (form_->OpeningEditors.empty()) {
    // The window that the user works in may be behind those that opened after it.
    if (const TModularPlugin* plugin = FocusedPlugin()) plugin->FormCallback().Window()->BringToFront();
    return;
  }
  const std::scoped_lock lock(owner_.LinkLock());
  const std::uint64_t id = form_->OpeningEditors.front();
  form_->OpeningEditors.erase(form_->OpeningEditors.begin());
  MainQueue::Queue([this] { OpenNextEditor(); }, this);
  auto* const module = dynamic_cast<TModularPlugin*>(owner_.GetMap().FindModuleByID(id));
  // The user may have opened the window already.
  if (!module || module->IsControlPlugin() || module->FormCallback().IsOpen()) return;
  module->ShowEditor(EditorMode::Show, 0, {.Quiet = id != std::exchange(focusedModule_, 0)});
}

bool TWindowEditor::IsModuleEditorOpen(TModularPlugin& module) {
  return module.IsControlPlugin() || module.FormCallback().IsOpen() ||
         std::ranges::find(form_->OpeningEditors, module.ID) != form_->OpeningEditors.end();
}

void TWindowEditor::SaveModulePreset(TModularPlugin& module, TQuickPopupMenu* dragMenu) {
  dragMenu ? form_->DragModulePreset(module, *dragMenu) : form_->SaveModulePreset(module);
}

/// Called before the modules are deleted. A drag of a deleted box would never end, and a menu could have commands for
/// deleted ports.
void TWindowEditor::ClearScene() {
  if (form_->ContainsControl(MouseOwner::Control())) MouseOwner::Cancel();
  CloseActiveQuickMenu();
  // If the host loads twice in a row, the focused window may not have returned yet. Keep its module in that case.
  if (const auto& opening = form_->OpeningEditors; opening.empty() || opening.front() != focusedModule_) {
    const TModularPlugin* const plugin = FocusedPlugin();
    focusedModule_ = plugin ? plugin->ID : 0;
  }
  form_->Scene->SetViewState({});
  form_->ProblemBtn->SetVisible(false);
}

void TWindowEditor::FinishLoad() {
  form_->Scene->RefreshContent();
  form_->SheetChanged();
}

std::pair<std::int32_t, std::int32_t> TWindowEditor::GetScrollPosition() {
  return {form_->Scene->HPos(), form_->Scene->VPos()};
}

}  // namespace meshlo
