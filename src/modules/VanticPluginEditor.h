#pragma once

#include "bindings/CocoaBridge.h"
#include "hosting/AudioPluginEditor.h"

namespace meshlo {

class TVanticPlugin;

/// The editor view that a native plug-in makes itself inside the parent it is given.
class TVanticPluginEditor final : public TBaseAudioPluginEditor {
 public:
  explicit TVanticPluginEditor(TVanticPlugin& plugin) : plugin_(plugin) {}

  void Open(TViewHandle parent, int x, int y) override;
  void Close() override;
  void SetBounds(int x, int y, int& width, int& height) override;
  TViewHandle GetViewHandle() override;
  void GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) override;
  void SetVisible(bool visible) override;
  /// Learns the size of the plug-in's view.
  void UpdateSize();
  /// After the view has taken another size by itself.
  void RefreshBounds();

 private:
  void ShowIn(TViewHandle view);
  BridgeHandle PaintedView();

  TVanticPlugin& plugin_;
  TViewHandle view_ = 0;  // what the plug-in was given
  bool shown_ = false;
};

}  // namespace meshlo
