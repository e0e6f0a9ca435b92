#pragma once

#include "bindings/abi/CocoaBridge.h"
#include "hosting/AudioPluginEditor.h"

namespace meshlo {

class TVanticPlugin;

/// The editor of a native plug-in, which creates its own view inside the given parent.
class TVanticPluginEditor final : public TBaseAudioPluginEditor {
 public:
  explicit TVanticPluginEditor(TVanticPlugin& plugin) : plugin_(plugin) {}

  void Open(TViewHandle parent, int x, int y) override;
  void Close() override;
  void SetBounds(int x, int y, int& width, int& height) override;
  TViewHandle GetViewHandle() override;
  void GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) override;
  void SetVisible(bool visible) override;
  /// Reads the size of the plug-in's view.
  void UpdateSize();
  /// Called after the plug-in's view has changed its own size.
  void RefreshBounds();

 private:
  void ShowIn(TViewHandle view);
  BridgeHandle PaintedView();

  TVanticPlugin& plugin_;
  TViewHandle view_ = 0;  // the parent that the plug-in was given
  bool shown_ = false;
};

}  // namespace meshlo
