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

/// The host's window, with the editor of a plug-in and a bar for hints below it.
class EditorWindow {
 public:
  /// Returns the size that the plug-in's editor requests.
  static TPoint EditorSize(TVanticPlug& plug);

  /// Without a size, the window fits the editor. `onScreen`: limits the window to the screen.
  EditorWindow(BridgeHandle application, TVanticPlug& plug, TPoint size, bool onScreen);
  ~EditorWindow();
  EditorWindow(const EditorWindow&) = delete;
  EditorWindow& operator=(const EditorWindow&) = delete;

  std::function<void()> OnClose;  // called for the close button; the window stays open
  std::function<void()> OnSave;   // Ctrl+S

  void SetTitle(const std::string& text);
  /// Handles a key that no control in the window has used. Returns whether it was used here.
  bool PressKey(int key, TShiftState shift);
  void PressCloseButton();

  void BringToFront();
  /// Adapts the window after the editor has changed its size.
  void FollowEditor();
  void ShowHint(const std::string& text);
  /// Shows a message in the hint bar. Hints do not replace it until the user has had time to read it.
  void ShowMessage(const std::string& text);
  /// Returns a picture of the window, as a PNG file.
  std::vector<std::byte> Picture() const;

 private:
  void MakeHintBar();
  void HandleEvent(TEventData& event);
  void CallAfterMenu(const std::function<void()>& function);
  void FitContent();
  void SetSize(TPoint size);
  void MoveOntoScreen();

  TVanticPlug& plug_;
  BridgeHandle window_ = nullptr;
  BridgeHandle hintView_ = nullptr;  // the view that contains the hint bar
  Owned<TWPControlForm> hintBar_;
  TQuickLabel* hint_ = nullptr;
  std::chrono::steady_clock::time_point messageEnd_{};
};

}  // namespace meshlo::host
