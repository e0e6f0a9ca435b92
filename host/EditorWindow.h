#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <vector>

#include "bindings/BridgeObjects.h"
#include "runtime/Object.h"
#include "vantic/VanticPlug.h"
#include "window/ControlTypes.h"

namespace meshlo {
class TQuickLabel;
class TWPControlForm;
}  // namespace meshlo

namespace meshlo::host {

/// The host's window: the editor of a plug-in, and a bar for hints below it.
class EditorWindow {
 public:
  /// The size of the editor, as it says.
  static TPoint EditorSize(TVanticPlug& plug);

  /// A size of 0 leaves that to the editor. `onScreen`: no larger than the screen.
  EditorWindow(BridgeHandle application, TVanticPlug& plug, TPoint size, bool onScreen);
  ~EditorWindow();
  EditorWindow(const EditorWindow&) = delete;
  EditorWindow& operator=(const EditorWindow&) = delete;

  std::function<void()> OnClose;  // the window stays until its owner ends it
  std::function<void()> OnSave;   // Ctrl+S

  void SetTitle(const std::string& text);
  /// A key that nothing in the window uses. False when the window does not, either.
  bool PressKey(int key, TShiftState shift);

  void BringToFront();
  /// The editor has chosen another size.
  void FollowEditor();
  void ShowHint(const std::string& text);
  /// Where hints are shown, which do not replace it until it can have been read.
  void ShowMessage(const std::string& text);
  /// What it shows, as a PNG file.
  std::vector<std::byte> Picture() const;

 private:
  void MakeHintBar();
  void HandleEvent(TEventData& event);
  void FitContent();
  void SetSize(TPoint size);
  void MoveOntoScreen();

  TVanticPlug& plug_;
  BridgeHandle window_ = nullptr;
  BridgeHandle hintView_ = nullptr;  // gives the bar its place
  Owned<TWPControlForm> hintBar_;
  TQuickLabel* hint_ = nullptr;
  std::chrono::steady_clock::time_point messageEnd_{};
};

}  // namespace meshlo::host
