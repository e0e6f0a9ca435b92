#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "hosting/AudioPluginEditor.h"
#include "runtime/Text.h"
#include "window/ControlTypes.h"

// The window around a hosted plug-in belongs to the editor. A module knows it by these two classes.

namespace meshlo {

class TChannelSample;
struct TMessage;

/// Keys travel to and from native plug-ins with these flags.
namespace KeyFlag {
enum : int { Down = 1, Shift = 2, Ctrl = 4, Alt = 8, Command = 16 };
int FromShiftState(bool down, TShiftState shift);
TShiftState ToShiftState(int flags);
}  // namespace KeyFlag

/// What the window asks of its module. Main thread only.
class TPluginFormCallbackIntf {
 public:
  virtual ~TPluginFormCallbackIntf() = default;

  /// The user closes the window, which is hidden and stays.
  virtual void FormClose() = 0;
  virtual void FormHide() = 0;
  /// The middle button on the title bar asks for another name of the module.
  virtual void FormChanged() = 0;

  /// Why the plug-in is silent and shows nothing. Empty while all is well.
  virtual String GetProblem() = 0;

  virtual bool HasPresets(bool refresh) = 0;
  virtual void GetPresetInfo(std::vector<String>& programs, std::vector<String>& files) = 0;
  virtual void StepPreset(int delta) = 0;
  virtual void SelectPreset(int index) = 0;
  virtual int GetCurrentPreset() = 0;
  virtual void SavePresetAs(bool drag, std::int64_t value) = 0;
  virtual bool GetMenuAsTree() = 0;
  virtual void SetMenuAsTree(bool value) = 0;
  virtual void ShowPluginInBrowser() = 0;

  virtual bool HasSettings() = 0;
  virtual void SetSettingsVisible(bool visible) = 0;
  virtual bool PlaysSample() = 0;
  virtual bool IsDebugMode() = 0;
  /// The button with the keyboard on it, which few plug-ins have.
  virtual std::optional<bool> GetPluginOption() = 0;
  virtual void SetPluginOption(bool value) = 0;

  /// False for plug-ins that can grow, but say how large they are, not how small they can be.
  virtual bool KnowsMinimumEditorSize() = 0;
  virtual void GetEditorSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) = 0;
  virtual void SetEditorBounds(int x, int y, int width, int height) = 0;
  /// A key or a turn of the wheel, for editors that are made of this framework's controls. They answer by its Result.
  virtual void ForwardWindowMessage(TMessage& message) = 0;
  /// True when the host used the key.
  virtual bool KeyDown(bool down, int key, TShiftState shift, std::int64_t extra) = 0;
  virtual void ShowHint(StringView text, bool direct) = 0;
  /// The host brings the editor of the graph to the front.
  virtual void ShowGraph() = 0;
  /// A preset, or a sample for a plug-in that plays it.
  virtual bool AcceptsFile(StringView fileName) = 0;
  virtual void LoadFile(StringView fileName) = 0;

  virtual TChannelSample& GetChannelSample() = 0;
  /// Lets the user choose a file.
  virtual void SampleCommand() = 0;
  virtual void ShowSampleInBrowser() = 0;
  virtual bool ClearSample() = 0;
  virtual void BeforeChange() = 0;
  virtual String GetDataPath() = 0;
};

/// The window itself. It opens the editor of the plug-in inside its own view. Main thread only.
class TPluginWindow {
 public:
  struct Bounds {
    int Left = 0;
    int Top = 0;
    int Right = 0;
    int Bottom = 0;
    bool operator==(const Bounds&) const = default;
  };

  virtual ~TPluginWindow() = default;

  /// Both outlive the window.
  virtual void Attach(TBaseAudioPluginEditor& editor, TPluginFormCallbackIntf& callback) = 0;
  virtual TViewHandle GetHandle() const = 0;

  /// Before the window is shown, which then has its size.
  virtual void OpenEditor() = 0;
  virtual void Show() = 0;
  virtual void Hide() = 0;
  virtual void BringToFront() = 0;
  virtual bool IsVisible() const = 0;
  virtual bool IsFocused() const = 0;
  virtual Bounds GetBounds() const = 0;
  /// Left and top, also those that it will have again when it is rolled up or maximised now.
  virtual std::pair<int, int> GetPosition() const = 0;
  virtual void SetBounds(const Bounds& bounds) = 0;
  virtual void PlaceNextTo(TViewHandle anchor) = 0;

  virtual void SetCaption(StringView caption) = 0;
  /// The editor has another size, or other limits.
  virtual void FitToEditor() = 0;
  virtual void SetPresetName(StringView name) = 0;
  /// The plug-in has failed and shows nothing any more.
  virtual void ShowProblem() = 0;
  virtual void UpdateSampleSheet() = 0;
  /// 0 is the plug-in's editor, the others are pages of settings.
  virtual int GetActiveSheet() const = 0;
  virtual void SetActiveSheet(int sheet) = 0;
  /// A key that the plug-in did not use. True when the window did.
  virtual bool ForwardKey(bool down, int key, TShiftState shift, std::int64_t extra) = 0;
};

/// Set by the editor at its start. Without it, hosted plug-ins have no windows.
extern std::unique_ptr<TPluginWindow> (*CreatePluginWindow)();

}  // namespace meshlo
