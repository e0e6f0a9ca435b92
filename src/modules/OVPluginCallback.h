#pragma once

#include "modules/ModularPluginCallback.h"
#include "modules/VanticPluginHost.h"

namespace meshlo {

/// What native plug-ins ask of their module beside TAudioPluginHostIf.
class TOVPluginCallback final : public TOVPluginHostIf {
 public:
  explicit TOVPluginCallback(TModularPlugin& module);

  THostRequestsIf& RealHost() override { return owner_; }
  TVanticPlug* CreateHostedPlugin(TVanticPlugHost*, TVanticPlugin&) override { return nullptr; }
  void SetRawMidiInput(bool on) override;
  void SetSettingsVisible(bool visible) override;
  void SetInfoText(StringView text) override;
  String GetInfoText() override;
  void ShowPluginEditor(std::int64_t value) override;
  void SetThreadingAllowed(bool allowed) override;
  void LockStatic() override;
  void UnlockStatic() override;
  bool GetPortName(bool input, int index, String& name) override;
  bool ForwardKey(int key, int flags, std::int64_t extra) override;
  std::int64_t GetPathManager() override;
  void SetPluginOption(bool flag) override;
  void OpenSampleFile() override;
  void LogMessage(StringView text) override;

  // The owner answers these.
  void HostRequest49(StringView text) override { owner_.LogDebug(text, 0, false); }
  void ShowPluginPicker(std::int64_t index, std::int64_t value) override {
    owner_.ShowPluginPicker(module_, index, value);
  }
  void BrowsePlugins(std::int64_t value) override { owner_.BrowsePlugins(module_, value); }
  String GetHostPath(std::int64_t folder, std::int64_t value) override {
    return owner_.GetHostPath(module_, folder, value);
  }
  std::int64_t HostRequest83(std::int64_t index, std::int64_t value) override {
    return owner_.HostRequest83(module_, index, value);
  }
  bool GetIOBuffer(bool input, int index, TBufferInfo& buffer) override {
    return owner_.QueryFeature85(module_, input, index, buffer);
  }

 private:
  TModularPlugin& module_;
  TModularPluginCallbackIntf& owner_;
};

}  // namespace meshlo
