#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "hosting/AudioPluginEditor.h"
#include "runtime/Text.h"
#include "window/ControlTypes.h"

// The window around a hosted plug-in belongs to the editor layer. The window and its module know each other only
// through these two classes.

namespace meshlo {

class TChannelSample;
class TQuickPopupMenu;
struct TMessage;

/// Flags for keys that are passed to and from native plug-ins.
namespace KeyFlag {
enum : int { Down = 1, Shift = 2, Ctrl = 4, Alt = 8, Command = 16 };
int FromShiftState(bool down, TShiftState shift);
TShiftState ToShiftState(int flags);
}  // namespace KeyFlag

/// The calls of a plug-in window to its module. Main thread only.
class TPluginFormCallbackIntf {
 public:
  virtual ~TPluginFormCallbackIntf() = default;

  /// Called when the user closes the window. The window is only hidden, not deleted.
  virtual void WindowClosed() = 0;
  virtual void WindowHidden() = 0;
  /// Called when the user clicks the title bar with the middle mouse button to rename the module.
  virtual void RenameRequested() = 0;

  /// Returns why the plug-in is silent and shows no editor. Empty if there is no problem.
  virtual String GetProblem() = 0;

  virtual bool HasPresets(bool refresh) = 0;
  virtual void GetPresetInfo(std::vector<String>& programs, std::vector<String>& files) = 0;
  virtual void StepPreset(int delta) = 0;
  virtual void SelectPreset(int index) = 0;
  virtual int GetCurrentPreset() = 0;
  /// Saves the settings as a preset. `dragMenu` is the menu out of which the user is dragging the preset. If it is
  /// nullptr, the user chooses a file.
  virtual void SavePresetAs(TQuickPopupMenu* dragMenu) = 0;
  virtual bool GetMenuAsTree() = 0;
  virtual void SetMenuAsTree(bool value) = 0;
  virtual void ShowPluginInBrowser() = 0;

  virtual bool HasSettings() = 0;
  virtual void SetSettingsVisible(bool visible) = 0;
  virtual bool PlaysSample() = 0;
  virtual bool IsDebugMode() = 0;
  /// The state of the button with the keyboard symbol. Most plug-ins do not have this button, and return nothing.
  virtual std::optional<bool> GetKeystrokePriority() = 0;
  virtual void SetKeystrokePriority(bool value) = 0;

  /// Returns whether the size limits contain the real minimum size. Native plug-ins with a variable size may report
  /// their current size instead.
  virtual bool KnowsMinimumEditorSize() = 0;
  virtual void GetEditorSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) = 0;
  virtual void SetEditorBounds(int x, int y, int width, int height) = 0;
  /// Passes on a key or wheel message, for editors that are built from this framework's controls. message.Result tells
  /// whether the editor used the message.
  virtual void ForwardWindowMessage(TMessage& message) = 0;
  /// Offers a key to the plug-in and to the host. Returns whether one of them used it.
  virtual bool OfferKey(bool down, int key, TShiftState shift, std::int64_t extra) = 0;
  virtual void ShowHint(StringView text, bool direct) = 0;
  /// Asks the host to bring the editor of the graph to the front.
  virtual void ShowGraph() = 0;
  /// Returns whether LoadFile handles files of this type. All others are offered to the plug-in's own window.
  virtual bool AcceptsFile(StringView fileName) = 0;
  virtual void LoadFile(StringView fileName) = 0;

  virtual TChannelSample& GetChannelSample() = 0;
  virtual void ChooseSample() = 0;
  virtual void ShowSampleInBrowser() = 0;
  virtual bool ClearSample() = 0;
  virtual void BeforeChange() = 0;
  virtual String GetDataPath() = 0;
};

/// The window of a hosted plug-in. It opens the plug-in's editor inside its own view. Main thread only.
class TPluginWindow {
 public:
  virtual ~TPluginWindow() = default;

  /// Both arguments must outlive the window.
  virtual void Attach(TBaseAudioPluginEditor& editor, TPluginFormCallbackIntf& callback) = 0;
  virtual TViewHandle GetHandle() const = 0;

  /// Opens the editor while the window is still hidden, so that the window appears with the right size.
  virtual void OpenEditor() = 0;
  virtual void Show() = 0;
  /// Shows the window without moving the keyboard focus to it.
  virtual void ShowNoActivate() = 0;
  virtual void Hide() = 0;
  virtual void BringToFront() = 0;
  virtual bool IsVisible() const = 0;
  virtual bool IsFocused() const = 0;
  virtual TRect GetBounds() const = 0;
  /// Returns left and top. For a window that is rolled up or maximized, this is the position that it will return to.
  virtual std::pair<int, int> GetPosition() const = 0;
  virtual void SetBounds(const TRect& bounds) = 0;
  /// Returns whether the window would hide another plug-in window if it had these bounds.
  virtual bool HidesAnother(const TRect& bounds) const = 0;
  virtual void PlaceNextTo(TViewHandle anchor) = 0;

  virtual void SetCaption(StringView caption) = 0;
  /// Called after the size or the size limits of the editor have changed.
  virtual void FitToEditor() = 0;
  virtual void SetPresetName(StringView name) = 0;
  /// Called after the plug-in has crashed, or after a preset has loaded a plug-in that was missing. Shows the problem
  /// or the editor.
  virtual void UpdateProblem() = 0;
  virtual void UpdateSampleSheet() = 0;
  /// 0 is the plug-in's editor, the others are pages of settings.
  virtual int GetActiveSheet() const = 0;
  virtual void SetActiveSheet(int sheet) = 0;
  /// Passes on a key that the plug-in did not use. Returns whether the window used it.
  virtual bool ForwardKey(bool down, int key, TShiftState shift, std::int64_t extra) = 0;
};

/// Set when the editor layer creates an editor with windows. Until then, hosted plug-ins have no windows.
extern std::unique_ptr<TPluginWindow> (*CreatePluginWindow)();

}  // namespace meshlo
