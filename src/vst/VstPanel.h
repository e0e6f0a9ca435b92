#pragma once

#include "bindings/BridgeObjects.h"
#include "hosting/AudioPluginEditor.h"

namespace meshlo {

/// The native window in which a plug-in opens its editor, over a view of the host. Without a display there is none, and
/// nothing may be asked of the plug-in's editor then: some plug-ins end the process.
class TVSTPanel {
 public:
  TVSTPanel() = default;
  ~TVSTPanel() { Close(); }
  TVSTPanel(const TVSTPanel&) = delete;
  TVSTPanel& operator=(const TVSTPanel&) = delete;

  /// Hidden until it has a size.
  bool Open(TViewHandle parent) {
    Close();
    window_ = parent ? CreateVstWindow(reinterpret_cast<void*>(parent), true, 0, 0) : nullptr;
    return window_ != nullptr;
  }
  void Close() {
    if (window_) CloseVstWindow(std::exchange(window_, nullptr));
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
