#pragma once

#include "modules/ModularPluginCallback.h"
#include "modules/VanticPluginHost.h"

namespace meshlo {

/// Handles the calls of native plug-ins to their module that TAudioPluginHostIf does not cover.
class TOVPluginCallback final : public TOVPluginHostIf {
 public:
  explicit TOVPluginCallback(TModularPlugin& module);

  TRealHost RealHost() override { return owner_.RealHost(); }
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
  void SetKeystrokePriority(bool value) override;
  String GetHostPath(std::int64_t folder, std::int64_t value) override;
  void LogMessage(StringView text) override;

  // Forwarded to the owner of the graph.
  std::int64_t RequestForModule(std::int64_t request, std::int64_t index, std::int64_t value) override {
    return owner_.RequestForModule(module_, request, index, value);
  }
  std::uint64_t NextUniqueID() override { return owner_.NextUniqueID(); }

  /// Lets the user choose a sample for the module.
  void OpenSampleFile();

 private:
  TModularPlugin& module_;
  TModularPluginCallbackIntf& owner_;
};

}  // namespace meshlo
