#pragma once

#include "vst/VstPanel.h"

namespace meshlo {

class TVSTPlugin;

class TVSTPluginEditor final : public TBaseAudioPluginEditor {
 public:
  explicit TVSTPluginEditor(TVSTPlugin& plugin);
  ~TVSTPluginEditor() override { Close(); }

  void Open(int kind, TViewHandle parent, int x, int y) override;
  void Close() override;
  void SetVisible(bool visible) override;
  void SetBounds(int x, int y, int& width, int& height) override;
  /// Asks the plug-in, while there is a window for it.
  void UpdateScale() override;
  TViewHandle GetViewHandle() override { return reinterpret_cast<TViewHandle>(panel_.Id()); }
  void GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) override;
  void Idle() override;

 private:
  void StartTimer();
  void StopTimer();
  void HandleTimer(TEventData& event);

  TVSTPlugin& plugin_;
  TVSTPanel panel_;
  BridgeHandle timer_ = nullptr;
  double openedAt_ = 0;  // as GetPerformanceSeconds counts
};

}  // namespace meshlo
