/*
 * Puts the general editor interface in front of one form, which the constructor makes and this
 * object owns. Many calls go straight to that form or its scene. The rest need what is remembered
 * between calls: whether the form was ever shown, which plug-in windows have yet to open, and
 * which of them gets the focus. Around a load, ClearScene notes the focused plug-in,
 * SetPendingEditors stores the IDs, and OpenPendingEditors hands them to the form and opens them
 * one by one from the main queue.
 */
#pragma once

#include "editor/EditorForm.h"

namespace meshlo {

/// The editor of an instance whose host has windows.
class TWindowEditor final : public TGraphEditor {
 public:
  explicit TWindowEditor(TEditorOwner& owner) : owner_(owner), form_(New<TSynthEditorForm>(owner)) {}
  // Removes the calls that OpenPendingEditors and OpenNextEditor queued under this object. They
  // capture `this`, and would otherwise run after it is gone.
  ~TWindowEditor() override;

  TSynthEditorForm& Form() const { return *form_; }

  void Show(void* parentView) override;
  void Hide() override;
  void* ViewHandle() override;
  void GetSize(std::int32_t& width, std::int32_t& height) override;
  void Tick() override { form_->Scene->UpdateHint(); }
  void HandlePosted(std::int64_t message, std::int64_t wParam, std::int64_t lParam) override {
    form_->Perform(static_cast<std::uint32_t>(message), static_cast<std::uint64_t>(wParam), lParam);
  }
  void UpdateActivity() override { form_->UpdateActivity(); }
  void SetTickRate(std::int32_t value) override { form_->Scene->SetUpdateRate(value); }
  void Relayout() override { form_->Resize(); }

  // Asks for a place in the chain only until the first Show. Hide does not reset wasShown_, so
  // this does not start again.
  void BeforeModuleRequest() override;
  void PlaceHostNodes() override;
  void PlaceModule(TModularModule& module, TScenePoint place, bool requested) override;
  TScenePoint GetPosition(TModularModule& module) override;
  void SetPosition(TModularModule& module, TScenePoint position) override;
  void UpdateDashboardSheet(TModularPlugin& module, DashboardAction action) override {
    form_->UpdateDashboardSheet(module, action);
  }

  // Keeps IDs instead of pointers, so a module that is deleted before its turn is simply not
  // found. A new call replaces the earlier list.
  void SetPendingEditors(std::span<TModularPlugin* const> modules) override;
  void OpenPendingEditors() override;
  bool IsModuleEditorOpen(TModularPlugin& module) override;
  void HideAllPluginWindows() override { form_->HidePluginWindows(); }
  /// If `drag` is set, `menu` is the menu out of which the user drags the preset.
  void SaveModulePreset(TModularPlugin& module, TQuickPopupMenu* dragMenu) override;

  void BeginUpdate() override { form_->Scene->ChangeUpdateLock(true); }
  void EndUpdate() override { form_->Scene->ChangeUpdateLock(false); }
  void ClearScene() override;
  void FinishLoad() override;
  TEditorState GetState() override { return form_->GetState(); }
  void SetState(const TEditorState& state) override { form_->SetState(state); }
  std::vector<std::byte> GetSceneRecord() override { return form_->Scene->GetViewState(); }
  void SetSceneRecord(std::span<const std::byte> record) override { form_->Scene->SetViewState(record); }
  std::pair<std::int32_t, std::int32_t> GetScrollPosition() override;
  float DisplayScale() override { return form_->DispMetrics().Scale; }

 private:
  void SpreadModules();
  TModularPlugin* FocusedPlugin();
  void OpenNextEditor();

  TEditorOwner& owner_;
  bool wasShown_ = false;
  const Owned<TSynthEditorForm> form_;
  std::vector<std::uint64_t> pendingEditors_;  // module IDs
  std::uint64_t focusedModule_ = 0;            // the module whose window gets the keyboard focus when it returns
};

}  // namespace meshlo
