#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

// The main plug-in object and its editor know each other only as TEditorOwner (EditorOwner.h) and TGraphEditor.

namespace meshlo {

class TModularModule;
class TModularPlugin;
class TQuickPopupMenu;

struct TScenePoint {
  float X = -1;
  float Y = -1;

  bool operator==(const TScenePoint&) const = default;
};
/// Lets the editor choose a place.
inline constexpr TScenePoint AutomaticPlace{};

/// Size of the editor on one tab, in screen units; 0 if no size is remembered.
struct TTabSize {
  std::int32_t Width = 0;
  std::int32_t Height = 0;
};

namespace EditorFlag {
enum : std::uint32_t {
  Labels = 1,
  ShowAudio = 2,
  ShowEvents = 4,
  ShowParameters = 8,
  ShowLatency = 16,
  RememberTabSizes = 32,
  KeyboardShown = 64,
  ActivityHidden = 128,
  HidePluginsOnClose = 256,
  ShowPerformance = 512,
};
}

/// The settings of the editor, which are saved with the instance.
struct TEditorState {
  int Page = 0;
  std::uint32_t Flags = EditorFlag::Labels | EditorFlag::ShowAudio | EditorFlag::ShowEvents |
                        EditorFlag::ShowParameters | EditorFlag::RememberTabSizes;
  std::vector<TTabSize> TabSizes;  // by tab; saved only if RememberTabSizes is set
};

enum class DashboardAction { Added = 0, Removed = 1, Renamed = 2 };

/// The main plug-in object's interface to its editor. Main thread, but the host may save on another one, which then
/// reads the positions of the modules, the view, the settings, and which windows are open.
class TGraphEditor {
 public:
  virtual ~TGraphEditor() = default;

  /// Embeds the editor in a native view of the host.
  virtual void Show(void* parentView) = 0;
  virtual void Hide() = 0;
  /// Returns the native view of the editor, or nullptr if there is none.
  virtual void* ViewHandle() = 0;
  virtual void GetSize(std::int32_t& width, std::int32_t& height) = 0;
  /// Called periodically while the editor is shown.
  virtual void Tick() = 0;
  /// Handles a window message that another thread posted to the main object.
  virtual void HandlePosted(std::int64_t message, std::int64_t wParam, std::int64_t lParam) = 0;

  // Called after the host's transport, its tick rate or a module's window changed.
  virtual void UpdateActivity() = 0;
  virtual void SetTickRate(std::int32_t value) = 0;
  virtual void Relayout() = 0;

  /// Called before a plug-in from the host's list is added. The editor can still change the owner's ModuleRequest.
  virtual void BeforeModuleRequest() {}
  /// Places the two nodes of the host, and all modules between them. Called when the editor is first shown. Before
  /// that, also called when the instance is created, a module is added or the main thread saves, unless a project has
  /// placed them.
  virtual void PlaceHostNodes() = 0;
  /// Places a module that was added to the graph. `requested` is true if it comes from the host's list of plug-ins.
  virtual void PlaceModule(TModularModule& module, TScenePoint place, bool requested) = 0;
  virtual TScenePoint GetPosition(TModularModule& module) = 0;
  virtual void SetPosition(TModularModule& module, TScenePoint position) = 0;
  virtual void UpdateDashboardSheet(TModularPlugin& module, DashboardAction action) = 0;

  /// Sets the modules whose windows the next OpenPendingEditors opens.
  virtual void SetPendingEditors(std::span<TModularPlugin* const> modules) = 0;
  virtual void OpenPendingEditors() = 0;
  virtual bool IsModuleEditorOpen(TModularPlugin& module) = 0;
  virtual void HideAllPluginWindows() = 0;
  /// See TPluginFormCallbackIntf::SavePresetAs.
  virtual void SaveModulePreset(TModularPlugin& module, TQuickPopupMenu* dragMenu) = 0;

  /// Between these calls the graph changes as a whole, and the editor paints and lays out nothing.
  virtual void BeginUpdate() = 0;
  virtual void EndUpdate() = 0;
  /// Called at the start and at the end of loading a saved state.
  virtual void ClearScene() = 0;
  virtual void FinishLoad() = 0;
  virtual TEditorState GetState() = 0;
  virtual void SetState(const TEditorState& state) = 0;
  /// The view of the scene as projects store it: opaque bytes, and the scroll position.
  virtual std::vector<std::byte> GetSceneRecord() = 0;
  virtual void SetSceneRecord(std::span<const std::byte> record) = 0;
  virtual std::pair<std::int32_t, std::int32_t> GetScrollPosition() = 0;
  /// Returns the number of display pixels per pixel at 96 per inch.
  virtual float DisplayScale() = 0;
};

class TEditorOwner;

/// Creates the editor with its windows, or the headless editor if the host has created the instance without an
/// application.
std::unique_ptr<TGraphEditor> CreateGraphEditor(TEditorOwner& owner);

}  // namespace meshlo
