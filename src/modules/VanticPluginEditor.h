#pragma once

#include "bindings/CocoaBridge.h"
#include "hosting/AudioPluginEditor.h"

namespace meshlo {

class TVanticPlugin;

/// The editor view that a native plug-in makes itself inside the parent it is given.
class TVanticPluginEditor final : public TBaseAudioPluginEditor {
 public:
  explicit TVanticPluginEditor(TVanticPlugin& plugin);

  void Open(int kind, TViewHandle parent, int x, int y) override;
  void Close() override;
  void SetVisible(bool visible) override;
  void SetPosition(int x, int y) override;
  void SetBounds(int x, int y, int& width, int& height) override;
  void RefreshBounds() override;
  void UpdateScale() override;
  TViewHandle GetViewHandle() override;
  void GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) override;

 private:
  void ShowIn(TViewHandle view);
  BridgeHandle PaintedView();

  TVanticPlugin& plugin_;
  TViewHandle view_ = 0;  // what the plug-in was given
  bool shown_ = false;
};

}  // namespace meshlo
