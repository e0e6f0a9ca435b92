#pragma once

#include "bindings/BridgeObjects.h"
#include "hosting/AudioPluginEditor.h"

namespace meshlo {

/// The native window for a plug-in's editor, on top of a view of the host. Without a display, there is no window, and
/// the plug-in's editor must not be called, because some plug-ins then end the process.
class TVSTPanel {
 public:
  TVSTPanel() = default;
  ~TVSTPanel() { Close(); }
  TVSTPanel(const TVSTPanel&) = delete;
  TVSTPanel& operator=(const TVSTPanel&) = delete;

  /// Creates the window, which is hidden until it has a size.
  bool Open(TViewHandle parent) {
    Close();
    window_ = parent ? CreateVstWindow(reinterpret_cast<void*>(parent), true, 0, 0) : nullptr;
    return window_ != nullptr;
  }
  void Close() {
    if (window_) CloseVstWindow(std::exchange(window_, nullptr));
  }
  /// Hides the window instead of deleting it, because a failed plug-in may still draw into it.
  void Leave() {
    SetSize(0, 0);
    window_ = nullptr;
  }
  void SetSize(int width, int height) {
    if (window_) SetVstWindowSize(window_, width, height);
  }
  /// The X11 window.
  void* Id() const { return window_; }
  explicit operator bool() const { return window_ != nullptr; }

 private:
  VstWindow window_ = nullptr;
};

}  // namespace meshlo
