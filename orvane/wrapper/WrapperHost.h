/*
 * Declares the object through which a hosted plug-in calls back into the wrapper. It holds a
 * reference to the wrapper and owns the one popup menu, which gets the same reference, so a chosen
 * item goes straight to the wrapper and not through this class.
 */
#pragma once

#include "hosting/AudioPluginHost.h"
#include "wrapper/WrapperMenu.h"

namespace meshlo {

class TVanticWrapper;

/// The host of the hosted plug-in. It passes most calls on to the wrapper's own host.
class WrapperHost final : public TAudioPluginHostIf {
 public:
  // Only the reference may be stored here, because the wrapper is still being constructed. It
  // declares this member before the hosted plug-in, so the plug-in is destroyed first.
  explicit WrapperHost(TVanticWrapper& wrapper) : wrapper_(wrapper), menu_(wrapper) {}

  /// Must be called before the hosted plug-in is deleted.
  void CloseMenu() { menu_.Close(); }

  void ParamChanged(int index, float value) override;
  void EditorResized() override;
  void ShowHint(StringView text, int direct) override;
  void GetTimeInfo(std::uint32_t request, TTimeInfo& info) override;
  void OutputMidiMessage(std::uint32_t message) override;
  void OutputSysex(int port, int count, const void* data) override;
  void ShowProgress(int percent) override;
  void PluginLoaded() override;
  int ConvertTime(bool toSamples, int amount) override;
  void PluginFailed(StringView message) override;
  void LockProcessing(bool lock) override;
  void SuspendProcessing(bool suspend) override;
  void ProcessSilence() override;
  void PluginChanged(std::uint8_t flags) override;
  void LatencyChanged() override;
  void IOChanged() override;
  int MessageBox(StringView text, int flags) override;
  bool GetParamMenu(int index, int item, TParamMenuLine& line) override;
  void ParamMenuCommand(int index, int item) override;
  // The two numbers are ignored, because the menu opens at the mouse pointer.
  void PopupParamMenu(TMenuItemList& items, int, int) override { menu_.Popup(items); }
  bool SupportsEditorResize() override { return true; }
  bool ResizesEditorAtOnce() override { return true; }

 private:
  // May return 0, so callers must check before they divide by it.
  double SamplesPerQuarter() const;

  TVanticWrapper& wrapper_;
  WrapperMenu menu_;
};

}  // namespace meshlo
