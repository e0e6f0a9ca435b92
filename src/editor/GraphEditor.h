#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "runtime/Text.h"

// The main plug-in object and its editor know each other only through the two classes here and in EditorOwner.h.

namespace meshlo {

class TModularModule;
class TModularPlugin;

struct TScenePoint {
  float X = -1;
  float Y = -1;

  bool operator==(const TScenePoint&) const = default;
};
/// Lets the editor choose a place.
inline constexpr TScenePoint AutomaticPlace{};

/// Size of the editor on one tab, in screen units; 0 when none is remembered.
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

/// What is saved of the editor with an instance.
struct TEditorState {
  int Page = 0;
  std::uint32_t Flags = EditorFlag::Labels | EditorFlag::ShowAudio | EditorFlag::ShowEvents |
                        EditorFlag::ShowParameters | EditorFlag::RememberTabSizes;
  std::vector<TTabSize> TabSizes;  // by tab, only while RememberTabSizes is set
};

enum class DashboardAction { Added = 0, Removed = 1, Renamed = 2 };

/// What the main plug-in object asks of its editor. Main thread only.
class TGraphEditor {
 public:
  virtual ~TGraphEditor() = default;

  /// Embeds the editor in a native view of the host and tells where it stands then.
  virtual void Show(void* parentView) = 0;
  virtual void Hide() = 0;
  /// The native view, nullptr while there is none.
  virtual void* ViewHandle() = 0;
  virtual void GetSize(std::int32_t& width, std::int32_t& height) = 0;
  /// From the host's periodic timer, while an editor is shown.
  virtual void Tick() = 0;
  /// A window message for the editor, which another thread posted to the main object.
  virtual void HandlePosted(std::int64_t message, std::int64_t wParam, std::int64_t lParam) = 0;

  // The host's transport, its tick rate or a module's window changed.
  virtual void UpdateActivity() = 0;
  virtual void SetTickRate(std::int32_t value) = 0;
  virtual void Relayout() = 0;

  /// The host hands over a plug-in from its own list: the last moment to say what the owner's ModuleRequest is.
  virtual void BeforeModuleRequest() {}
  /// Places the two host nodes, when the editor is shown for the first time.
  virtual void PlaceHostNodes() = 0;
  /// A module that joined the graph. `requested`: through the host's own list of plug-ins.
  virtual void PlaceModule(TModularModule& module, TScenePoint place, bool requested) = 0;
  virtual TScenePoint GetPosition(TModularModule& module) = 0;
  virtual void SetPosition(TModularModule& module, TScenePoint position) = 0;
  virtual void UpdateDashboardSheet(TModularPlugin& module, DashboardAction action) = 0;

  /// Modules whose windows open with the next OpenPendingEditors.
  virtual void SetPendingEditors(std::span<TModularPlugin* const> modules) = 0;
  virtual void OpenPendingEditors() = 0;
  virtual bool IsModuleEditorOpen(TModularPlugin& module) = 0;
  virtual void HideAllPluginWindows() = 0;
  virtual void SaveModulePreset(TModularPlugin& module, bool drag, std::int64_t value) = 0;

  /// Between the two the graph changes as a whole: nothing is painted or laid out.
  virtual void BeginUpdate() = 0;
  virtual void EndUpdate() = 0;
  /// A saved state begins to load, or has loaded.
  virtual void ClearScene() = 0;
  virtual void FinishLoad() = 0;
  virtual TEditorState GetState() = 0;
  virtual void SetState(const TEditorState& state) = 0;
  /// The scene's own record, as opaque bytes, and two numbers of the view.
  virtual std::vector<std::byte> GetSceneRecord() = 0;
  virtual void SetSceneRecord(std::span<const std::byte> record) = 0;
  virtual std::pair<std::int32_t, std::int32_t> GetViewSize() = 0;
  /// Screen units per unscaled unit.
  virtual float DisplayScale() = 0;
};

class TEditorOwner;

/// The editor with its windows, or the headless one for an instance that the host creates without an application.
std::unique_ptr<TGraphEditor> CreateGraphEditor(TEditorOwner& owner);

}  // namespace meshlo
