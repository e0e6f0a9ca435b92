#pragma once

#include <algorithm>
#include <utility>

#include "modules/PluginWindow.h"

namespace meshlo {

class TModularPlugin;
struct TPluginKeyEvent;

/// Options for showing or hiding a plug-in's editor.
struct TEditorOpenRequest {
  int X = 0;  // 0 and 0: at the last position of the window, or next to the anchor
  int Y = 0;
  bool KeepOpen = false;  // shows or hides the editor without closing it
  bool Quiet = false;     // a new window leaves the keyboard focus where it is
  /// The view of the graph, if the user opens the window. The window then leaves its last position if another window
  /// has taken that position in the meantime.
  TViewHandle Anchor = 0;
};
enum class EditorMode { Show, Hide, Toggle };

/// Manages the editor of a hosted plug-in, in a window of its own or inside a page of the graph's editor. Owns the
/// window, and handles the window's calls to the module. Main thread only.
class TModularPluginFormCallback final : public TPluginFormCallbackIntf {
 public:
  explicit TModularPluginFormCallback(TModularPlugin& module) : module_(module) {}

  void ShowEditor(EditorMode mode, TViewHandle parent, const TEditorOpenRequest& request);
  bool IsOpen() const { return isOpen_; }
  /// Returns nullptr if there is no window.
  TPluginWindow* Window() const { return window_.get(); }
  TViewHandle GetEditorHandle() const { return window_ ? window_->GetHandle() : 0; }
  bool IsEditorFocused() const { return window_ && isOpen_ && window_->IsFocused(); }
  /// Returns the name that the host shows for the part that has the focus.
  String GetFocusName();

  /// The window reappears at the same position.
  void HideWindow();
  std::pair<int, int> GetEditorPosition() const;
  void SetEditorPosition(int left, int top) { position_ = {left, top}; }
  /// Returns the page that the window shows or, while there is no window, the page that it will open with. 0 is the
  /// plug-in's editor.
  int GetEditorSheet() const { return window_ ? window_->GetActiveSheet() : std::max(sheet_, 0); }
  void SetEditorSheet(int sheet);
  std::pair<int, int> GetEditorSize();
  const TEditorSizeLimits& EditorSizeLimits() const { return limits_; }
  const TEditorSizeStep& EditorSizeStep() const { return step_; }
  void UpdateEditorLimits();
  /// Moves the window into the host's visible area. Each value contains x in its lower and y in its upper 32 bits.
  void FitEditorToArea(std::int64_t topLeft, std::int64_t bottomRight);

  /// Passes the key event that is being handled to the plug-in's editor. Returns whether the editor used it.
  bool ForwardKeyEvent(bool down, int key, TShiftState shift);
  bool ForwardMouseWheel(int x, int y, int delta, std::uint32_t shift);

  // --- TPluginFormCallbackIntf

  void WindowClosed() override {}
  void WindowHidden() override;
  void RenameRequested() override;
  String GetProblem() override;
  bool HasPresets(bool refresh) override;
  void GetPresetInfo(std::vector<String>& programs, std::vector<String>& files) override;
  void StepPreset(int delta) override;
  void SelectPreset(int index) override;
  int GetCurrentPreset() override;
  void SavePresetAs(TQuickPopupMenu* dragMenu) override;
  bool GetMenuAsTree() override;
  void SetMenuAsTree(bool value) override;
  void ShowPluginInBrowser() override;
  bool HasSettings() override;
  void SetSettingsVisible(bool visible) override;
  bool PlaysSample() override;
  bool IsDebugMode() override;
  std::optional<bool> GetKeystrokePriority() override;
  void SetKeystrokePriority(bool value) override;
  bool KnowsMinimumEditorSize() override;
  void GetEditorSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) override;
  void SetEditorBounds(int x, int y, int width, int height) override;
  void ForwardWindowMessage(TMessage& message) override;
  bool OfferKey(bool down, int key, TShiftState shift, std::int64_t extra) override;
  void ShowHint(StringView text, bool direct) override;
  void ShowGraph() override;
  bool AcceptsFile(StringView fileName) override;
  void LoadFile(StringView fileName) override;
  TChannelSample& GetChannelSample() override;
  void ChooseSample() override;
  void ShowSampleInBrowser() override;
  bool ClearSample() override;
  void BeforeChange() override;
  String GetDataPath() override;

 private:
  TBaseAudioPluginEditor& Editor();
  bool IsEditorShown(const TBaseAudioPluginEditor& editor) const;
  void OpenEditor(TBaseAudioPluginEditor& editor, TViewHandle parent, const TEditorOpenRequest& request);
  void CloseEditor(TBaseAudioPluginEditor& editor, const TEditorOpenRequest& request);
  bool HasInfoFlag(std::uint32_t flag) const;
  void PlaceEditor(const TEditorOpenRequest& request, bool isNew);

  TModularPlugin& module_;
  std::unique_ptr<TPluginWindow> window_;
  bool isOpen_ = false;
  bool inInputEvent_ = false;  // the plug-in is handling a key or the wheel, and may pass the event back
  bool hidAnother_ = false;    // the window was already over another one when it was closed
  int sheet_ = -1;
  std::pair<int, int> position_;
  // Stands in for the editor of a missing plug-in. It never opens; the window shows the reason instead.
  TBaseAudioPluginEditor noEditor_;
  TEditorSizeLimits limits_;
  TEditorSizeStep step_{1, 1};
};

}  // namespace meshlo
