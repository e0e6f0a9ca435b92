#pragma once

#include "modules/PluginWindow.h"

namespace meshlo {

class TModularPlugin;

/// What the window around a hosted plug-in asks of its module.
class TModularPluginFormCallback final : public TPluginFormCallbackIntf {
 public:
  explicit TModularPluginFormCallback(TModularPlugin& module) : module_(module) {}

  void FormClose() override;
  void FormHide() override;
  void FormChanged() override;
  bool HasPresets(bool refresh) override;
  void GetPresetInfo(std::vector<String>& programs, std::vector<String>& files) override;
  void StepPreset(int delta) override;
  void SelectPreset(int index) override;
  int GetCurrentPreset() override;
  void SavePresetAs(bool drag, std::int64_t value) override;
  bool GetMenuAsTree() override;
  void SetMenuAsTree(bool value) override;
  void ShowPluginInBrowser() override;
  void GetEditorSizeLimits(TEditorSizeLimits& limits, TEditorSizeStep& step) override;
  void SetEditorBounds(int x, int y, int width, int height) override;
  bool KeyDown(bool down, int key, TShiftState shift, std::int64_t extra) override;
  void ShowHint(StringView text, bool direct) override;
  std::int64_t HostRequest53() override;
  void HostRequest16(std::int64_t value, std::int64_t index) override;
  TChannelSample& GetChannelSample() override;
  void SampleCommand() override;
  void ShowSampleInBrowser() override;
  bool ClearSample() override;
  void BeforeChange() override;
  String GetDataPath() override;

 private:
  TModularPlugin& module_;
};

}  // namespace meshlo
