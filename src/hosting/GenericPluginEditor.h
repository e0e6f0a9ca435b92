#pragma once

#include "bindings/BridgeObjects.h"
#include "hosting/AudioPluginEditor.h"
#include "hosting/GenericInterface.h"

namespace meshlo {

class TGenericPlugin;

/// The editor of a generic plug-in, in a native child window of its own.
class TGenericPluginEditor final : public TBaseAudioPluginEditor {
 public:
  bool Resizable = false;

  /// `editor` may be missing.
  TGenericPluginEditor(TGenericPlugin& plugin, generic::IEditor* editor);
  ~TGenericPluginEditor() override;

  void Open(int kind, TViewHandle parent, int x, int y) override;
  void Close() override;
  void SetVisible(bool visible) override;
  void SetPosition(int x, int y) override;
  void SetBounds(int x, int y, int& width, int& height) override;
  void RefreshBounds() override;
  void UpdateScale() override;
  TViewHandle GetViewHandle() override;
  void GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) override;
  void Idle() override;
  void AfterIdle() override;

 private:
  void CloseWindow();
  void FitWindow();

  TGenericPlugin& plugin_;
  generic::IEditor* editor_;
  VstWindow window_ = nullptr;
};

}  // namespace meshlo
