#pragma once

#include <array>

#include "editor/EditorOwner.h"
#include "editor/ModularScene.h"
#include "editor/PluginMenu.h"
#include "editor/PresetMenu.h"
#include "toolkit/buttons/CheckBoxes.h"
#include "toolkit/buttons/SheetSelector.h"
#include "toolkit/forms/WPControl.h"

namespace meshlo {

class TDropFileSourceEx;
struct TCommandLine;

/// The tags of the items in the editor's menus.
enum class TEditorCommand : std::int64_t {
  None,
  ShowPluginPicker,
  AddPlugin,
  // What the graph shows
  Audio,
  Events,
  Parameters,
  Activity,
  Labels,
  Latency,
  Performance,
  Minimap,
  ZoomOut,
  NextZoomArea,
  AutoArrange,
  HideAllPluginWindows,
  // Options
  RememberTabSizes,
  HidePluginsOnClose,
  LinkVelocity,
  Multithreading,
  About,
  FirstMinimapCommand,  // plus a TMinimapCommand; must stay the last one
};

/// Something that the user can show or hide in the graph: its command, the scene's option, and the flag in saved
/// projects.
struct TViewSwitch {
  TEditorCommand Command;
  TViewOptions Option;
  std::uint32_t Flag;
};
inline constexpr TViewSwitch ViewSwitches[] = {
    {TEditorCommand::Audio, voAudio, EditorFlag::ShowAudio},
    {TEditorCommand::Events, voEvents, EditorFlag::ShowEvents},
    {TEditorCommand::Parameters, voParameters, EditorFlag::ShowParameters},
    {TEditorCommand::Latency, voLatency, EditorFlag::ShowLatency},
    {TEditorCommand::Performance, voPerformance, EditorFlag::ShowPerformance},
};

/// The editor of an instance: a bar with tabs and tools, and below it the graph or the editor of a dashboard module.
/// The window around it belongs to the host.
class TSynthEditorForm : public TWPControlForm {
  MESHLO_CLASS(TSynthEditorForm, TWPControlForm)
 public:
  TModularScene* Scene = nullptr;
  TQuickSheetSelector* MainSelector = nullptr;
  TWPControl *TopWP = nullptr, *MapContextPanel = nullptr, *DashboardContextPanel = nullptr;
  TQuickBtn *MenuBtn = nullptr, *MinimapBtn = nullptr, *DashboardPresetsBtn = nullptr;
  TQuickBtn* ProblemBtn = nullptr;  // below the graph; shows why a plug-in is silent, until it is clicked
  std::array<TVectorCheckBox*, 3> PortTypeBoxes{};  // by PortType
  TVectorSheet* MapSheet = nullptr;
  TQuickPopupMenu *RootPopup = nullptr, *MinimapPopup = nullptr;
  TPresetMenu* PresetPopup = nullptr;
  TDropFileTarget* DropFileTarget = nullptr;
  TDropFileSourceEx* DropFileSource = nullptr;

  static void Form(FormReader& f);
  using Super::Create;
  /// The main plug-in object must outlive the editor.
  void Create(TEditorOwner& main);
  void Destroy() override;
  void Resize() override;
  bool DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) override;
  void KeyDown(std::uint16_t& key, TShiftState shift) override;
  void KeyUp(std::uint16_t& key, TShiftState shift) override;

  /// Called when the host shows or hides the editor.
  void ShownChanged(bool shown);
  TEditorState GetState() const;
  void SetState(const TEditorState& state);
  void UpdateActivity();

  // Dashboards: modules whose editors are pages of this editor
  void UpdateDashboardSheet(TModularPlugin& module, DashboardAction action);
  /// Returns the module whose editor is the current page, or nullptr while the graph is shown.
  TModularPlugin* ActiveDashboard() const { return DashboardAt(MainSelector->GetActiveIndex()); }
  /// Called after the page changed or a state was loaded.
  void SheetChanged();

  std::vector<std::uint64_t> OpeningEditors;  // IDs of modules whose windows will open, one after another
  void HidePluginWindows();
  /// Asks the user for a file name.
  void SaveModulePreset(TModularPlugin& module);
  /// Lets the user drag the preset out of the menu.
  void DragModulePreset(TModularPlugin& module, TQuickPopupMenu& menu);

  /// Executes a command of the menus.
  void Run(TEditorCommand command);

 private:
  void Translate();

  // Pages
  void SelectorChanged(TObject*) { SheetChanged(); }
  TModularPlugin* DashboardAt(int page) const;
  TQuickSheetProps* SheetOf(const TModularPlugin& module) const;
  void ShowDashboards();
  void FitDashboard();
  void ContextPanelResized(TObject*);
  void Arrange();
  bool IsOverScene(TPoint screenPoint) const;
  void ForwardToDashboard(bool down, std::uint16_t& key, TShiftState shift);

  // Tools
  void PortTypeClicked(TObject* sender);
  void PortTypePressed(TObject* sender, TMouseButton button, TShiftState, int, int);
  void ViewOptionsChanged(TObject*);
  void MinimapClicked(TObject*);
  void MinimapChanged(TObject*);
  void LiftPresetPopup(TObject*, TPoint& point) { --point.Y; }

  // Menus
  bool IsOn(TEditorCommand command) const;
  bool CanRun(TEditorCommand command) const;
  void CommandClicked(TObject* item) { Run(static_cast<TEditorCommand>(static_cast<TMenuItem*>(item)->Tag)); }
  void BuildMenus();
  void AddCommands(TQuickPopupMenu& menu, std::span<const TCommandLine> lines);
  void UpdateCommands(TMenuItem& items);
  void RootPopupOpens(TObject*);
  /// Called for shortcuts, which run a command without opening the menu. Clears the point at which the menu was last
  /// open, because the command must not use it.
  void ForgetMenuPlace(TObject*, TWMKey&, TBeforeShortcutResult&) { RootPopup->SetPopupPoint({-1, -1}); }
  void MinimapPopupOpens(TObject*, TPoint&);
  void ParamMenuClicked(TObject* item);

  // Events of the scene
  /// Cancels the request of an open plug-in picker, because the user has returned to the graph.
  void ScenePressed(TObject*) { main_->ModuleRequest = {}; }
  TModularIO* OtherActivePort(const TModularIO& port) const;
  void InsertPlugin(TQuickMenuItem& item, TModularIO& port, TPluginKindMask kinds, TScenePoint place);
  void AddParamMenu(TMenuItem& items, TModularIO& port);
  void RenameModule(TModularModule& module);
  void DeleteModule(TModularModule& module);
  void OpenModule(TModularPlugin& module);
  void CloseModuleEditor(TModularPlugin& module, bool keepWindow);
  void SceneSavesPreset(TModularPlugin& module, bool dragged);
  TDIBmp* FindThumbnail(TModularModule& module);
  void ShowProblem(TModuleVisualObject& box);
  void HideProblem(TObject*);

  // Files
  void FilesOver(TObject*, TShiftState, TPoint point, std::int32_t& effect);
  TModularPlugin* PresetTarget(TPoint point) const;
  void FilesDropped(TObject*, TShiftState shift, TPoint point, std::int32_t& effect);
  bool AddModuleFromFile(const String& file, bool isTemporary, TShiftState shift, TPoint point);
  void ChooseDropEffect(TObject*, TShiftState, TPoint, std::int32_t& effect);
  void PresetDropped(TObject*, std::int32_t, bool& continueDrop);

  TEditorOwner* main_ = nullptr;
  std::unique_ptr<TPluginMenu> pluginMenu_;
  std::vector<TTabSize> tabSizes_{1};  // by page
  bool rememberTabSizes_ = true;
  bool hidePluginsOnClose_ = false;
  bool showActivity_ = true;
  bool keyboardShown_ = false;   // not used here, only saved with the project
  TScenePoint menuPlace_;        // where in the graph the root menu was opened
  std::int32_t menuParam_ = -1;  // host parameter whose commands are in the menu; -1 for none
  struct TPresetDrag {
    TModularPlugin* Module = nullptr;
    String FileName;
  } presetDrag_;
};

}  // namespace meshlo
