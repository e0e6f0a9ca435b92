#include "editor/WindowEditor.h"

#include "core/graph/ModularMap.h"
#include "editor/ModuleVisualObject.h"
#include "hosting/ModularPlugin.h"

namespace meshlo {

void TWindowEditor::Show(void* parentView) {
  AttachAndShow(form_.get(), static_cast<BridgeHandle>(parentView));
  form_->ShownChanged(true);
}

void TWindowEditor::Hide() {
  form_->ShownChanged(false);
  AttachAndShow(form_.get(), nullptr);
}

void* TWindowEditor::ViewHandle() { return form_->HandleAllocated() ? form_->GetNSView() : nullptr; }

void TWindowEditor::GetSize(std::int32_t& width, std::int32_t& height) {
  width = form_->Width();
  height = form_->Height();
}

void TWindowEditor::PlaceModule(TModularModule& module, TScenePoint place, bool requested) {
  form_->Scene->PlaceModule(module, place, true);
  if (requested) owner_.ModuleRequest = {};  // the next plug-in may be one that the user did not ask for here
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

void TWindowEditor::OpenPendingEditors() {
  const std::scoped_lock lock(owner_.LinkLock());
  for (const std::uint64_t id : std::exchange(pendingEditors_, {})) {
    auto* const module = dynamic_cast<TModularPlugin*>(owner_.GetMap().FindModuleByID(id));
    if (module && !module->IsControlPlugin()) module->ShowEditor(EditorMode::Show);
  }
}

bool TWindowEditor::IsModuleEditorOpen(TModularPlugin& module) {
  return module.IsControlPlugin() || module.EditorOpen();
}

void TWindowEditor::SaveModulePreset(TModularPlugin& module, bool drag, std::int64_t value) {
  form_->SaveModulePreset(module, drag ? reinterpret_cast<TQuickPopupMenu*>(value) : nullptr);
}

void TWindowEditor::FinishLoad() {
  form_->Scene->RefreshContent();
  form_->SheetChanged();
}

std::pair<std::int32_t, std::int32_t> TWindowEditor::GetViewSize() {
  return {form_->Scene->HPos(), form_->Scene->VPos()};
}

}  // namespace meshlo
