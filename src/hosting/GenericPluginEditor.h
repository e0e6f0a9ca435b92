#pragma once

#include "bindings/abi/CocoaBridge.h"
#include "hosting/AudioPluginEditor.h"
#include "hosting/GenericInterface.h"

namespace meshlo {

class TGenericPlugin;

/// The editor of a generic plug-in, in a native child window of its own.
class TGenericPluginEditor final : public TBaseAudioPluginEditor {
 public:
  /// `editor` may be nullptr.
  TGenericPluginEditor(TGenericPlugin& plugin, generic::IEditor* editor) : plugin_(plugin), editor_(editor) {}
  ~TGenericPluginEditor() override;

  void Open(TViewHandle parent, int x, int y) override;
  void Close() override;
  void SetBounds(int x, int y, int& width, int& height) override;
  TViewHandle GetViewHandle() override;
  void GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) override;
  /// Reads the size from the plug-in, and resizes the window to it.
  void UpdateSize();
  /// Must be called regularly, because some editors redraw only then.
  void Idle();

 private:
  void CloseWindow();
  void FitWindow();

  TGenericPlugin& plugin_;
  generic::IEditor* editor_;
  VstWindow window_ = nullptr;
};

}  // namespace meshlo
