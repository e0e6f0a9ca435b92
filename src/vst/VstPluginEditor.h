/*
 * Shows a plug-in's editor inside a native panel and keeps it drawing with a timer. The panel
 * exists before the plug-in opens its window in it, and closing ends the timer before the plug-in
 * is told to close.
 */
#pragma once

#include "vst/VstPanel.h"

namespace meshlo {

class TVSTPlugin;

class TVSTPluginEditor final : public TBaseAudioPluginEditor {
 public:
  explicit TVSTPluginEditor(TVSTPlugin& plugin) : plugin_(plugin) {}
  ~TVSTPluginEditor() override { Close(); }

  void Open(TViewHandle parent, int x, int y) override;
  void Close() override;
  void SetBounds(int x, int y, int& width, int& height) override;
  TViewHandle GetViewHandle() override { return reinterpret_cast<TViewHandle>(panel_.Id()); }
  void GetSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) override;
  /// Reads the size from the plug-in if there is a window.
  void UpdateSize();
  void Idle();

 private:
  void StartTimer();
  void StopTimer();
  void HandleTimer(TEventData& event);

  TVSTPlugin& plugin_;
  TVSTPanel panel_;
  // Null while no timer runs. StopTimer swaps in null before disposing, so a repeated call does
  // nothing.
  BridgeHandle timer_ = nullptr;
};

}  // namespace meshlo
