#pragma once

#include <functional>
#include <string>

#include "bindings/BridgeObjects.h"
#include "vantic/VanticPlug.h"

namespace meshlo::host {

/// The host's window around the editor of a plug-in. The two have the same size at all times.
class EditorWindow {
 public:
  /// Sizes of 0 leave that to the editor.
  EditorWindow(BridgeHandle application, TVanticPlug& plug, int width, int height);
  ~EditorWindow();
  EditorWindow(const EditorWindow&) = delete;
  EditorWindow& operator=(const EditorWindow&) = delete;

  std::function<void()> OnClose;

  void BringToFront();
  /// The editor has chosen another size.
  void FollowEditor();
  /// False when the file was not written.
  bool SavePicture(const std::string& pngFile) const;

 private:
  void HandleEvent(TEventData& event);
  void FitEditor();
  void SetSize(TPoint size);
  TPoint EditorSize() const;

  TVanticPlug& plug_;
  BridgeHandle window_ = nullptr;
};

}  // namespace meshlo::host
