#pragma once

#include <unordered_map>
#include <unordered_set>

#include "editor/GraphChain.h"

namespace meshlo {

/// The editor of an instance that renders without a display. It keeps the editor's part of the saved state, and
/// connects the modules that the host adds.
class THeadlessEditor final : public TGraphEditor {
 public:
  explicit THeadlessEditor(TEditorOwner& owner) : owner_(owner) {}

  void Show(void*) override {}
  void Hide() override {}
  void* ViewHandle() override { return nullptr; }
  void GetSize(std::int32_t& width, std::int32_t& height) override { width = height = 0; }
  void Tick() override {}
  void HandlePosted(std::int64_t, std::int64_t, std::int64_t) override {}
  void UpdateActivity() override {}
  void SetTickRate(std::int32_t) override {}
  void Relayout() override {}

  void BeforeModuleRequest() override { RequestPlaceInChain(owner_, *this); }
  void PlaceHostNodes() override {}
  void PlaceModule(TModularModule& module, TScenePoint place, bool requested) override;
  TScenePoint GetPosition(TModularModule& module) override;
  void SetPosition(TModularModule& module, TScenePoint position) override;
  void UpdateDashboardSheet(TModularPlugin&, DashboardAction) override {}

  void SetPendingEditors(std::span<TModularPlugin* const> modules) override;
  void OpenPendingEditors() override { openEditors_ = std::move(pendingEditors_); }
  bool IsModuleEditorOpen(TModularPlugin& module) override;
  void HideAllPluginWindows() override {}
  void SaveModulePreset(TModularPlugin&, TQuickPopupMenu*) override {}

  void BeginUpdate() override {}
  void EndUpdate() override {}
  void ClearScene() override;
  void FinishLoad() override {}
  TEditorState GetState() override { return state_; }
  void SetState(const TEditorState& state) override { state_ = state; }
  std::vector<std::byte> GetSceneRecord() override { return sceneRecord_; }
  void SetSceneRecord(std::span<const std::byte> record) override;
  std::pair<std::int32_t, std::int32_t> GetScrollPosition() override { return {}; }
  float DisplayScale() override { return 1; }

 private:
  static constexpr std::size_t sceneRecordSize = 324;

  TScenePoint FindRoom(const TModularModule& module, TScenePoint wish);
  TScenePoint NextPlace(const TModularModule& module);

  TEditorOwner& owner_;
  TEditorState state_;
  std::vector<std::byte> sceneRecord_ = std::vector<std::byte>(sceneRecordSize);  // all zeros: show the whole graph
  std::unordered_map<std::uint64_t, TScenePoint> positions_;                      // by module ID
  // The current row of modules: its Y position, its right end, and the IDs of its modules
  float line_ = 0, lineEnd_ = 0;
  std::vector<std::uint64_t> inLine_;
  // IDs of the modules whose windows are open in the loaded state. They are saved again, for an editor with a display.
  std::unordered_set<std::uint64_t> pendingEditors_, openEditors_;
};

}  // namespace meshlo
