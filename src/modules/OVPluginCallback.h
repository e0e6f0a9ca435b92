#pragma once

#include "modules/ModularPluginCallback.h"
#include "modules/VanticPluginHost.h"

namespace meshlo {

/// What native plug-ins ask of their module beside TAudioPluginHostIf.
class TOVPluginCallback final : public TOVPluginHostIf {
 public:
  explicit TOVPluginCallback(TModularPlugin& module);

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

  // The rest goes on to the owner as it is.
  String HostRequest14(StringView text) override { return owner_.HostRequest14(text); }
  void HostRequest16(std::int64_t value, std::int64_t index) override { owner_.HostRequest16(value, index); }
  String HostRequest28(StringView text) override { return owner_.HostRequest28(text); }
  void HostRequest32(StringView text, bool flag) override { owner_.HostRequest32(text, flag); }
  void HostRequest42(StringView text, std::int64_t index) override { owner_.HostRequest42(text, index); }
  void HostRequest43(StringView text) override { owner_.HostRequest43(text); }
  void ShowFileInBrowser(StringView fileName) override { owner_.ShowFileInBrowser(fileName); }
  void LogMessage(StringView text) override;
  std::int64_t GetHostWindow() override { return owner_.HostRequest46(); }
  std::int64_t HostRequest48() override { return owner_.HostRequest48(); }
  void HostRequest49(StringView text) override { owner_.LogDebug(text, 0, false); }
  String HostRequest7(StringView text, std::int64_t index) override { return owner_.HostRequest7(text, index); }
  void HostRequest17(std::int64_t index, std::int64_t value) override { owner_.HostRequest17(index, value); }
  bool HostCall26(String& text, std::int64_t value, std::int64_t flags, std::int64_t tag) override {
    return owner_.HostCall26(text, value, flags, tag);
  }
  std::int64_t HostCall27(std::int64_t index, std::int64_t value) override { return owner_.HostCall27(index, value); }
  std::int64_t HostCall36(void* record, std::int64_t buffer) override { return owner_.HostCall36(record, buffer); }
  std::int64_t HostCall43(void* record, std::int64_t index, std::int64_t value) override {
    return owner_.HostCall43(record, index, value);
  }
  std::int64_t GetHostTimeInt() override { return owner_.GetHostTimeInt(); }
  double GetHostTimeFloat() override { return owner_.GetHostTimeFloat(); }
  std::int64_t HostCall31(std::int64_t value) override { return owner_.HostCall31(value); }
  void HostTimeQuery(int selector, std::int64_t index, std::int64_t value) override {
    owner_.HostTimeQuery(selector, index, value);
  }
  bool QueryHostRange(std::int64_t index, std::int64_t (&range)[2]) override {
    return owner_.QueryHostRange(index, range[0], range[1]);
  }
  std::uint64_t NextUniqueID() override { return owner_.NextUniqueID(); }
  void ShowPluginPicker(std::int64_t index, std::int64_t value) override {
    owner_.ShowPluginPicker(module_, index, value);
  }
  void HostRequest59() override { owner_.HostRequest59(); }
  void HostRequest60(std::int64_t index, std::int64_t value) override { owner_.HostRequest60(index, value); }
  String HostRequest61(std::int64_t index) override { return owner_.HostRequest61(index); }
  void FileDraggedOut() override { owner_.FileDraggedOut(); }
  void HostRequest64() override { owner_.HostRequest64(); }
  void HostRequest66(std::int64_t index, std::int64_t value) override { owner_.HostRequest66(index, value); }
  std::int64_t GetPluginMenuLayout() override { return owner_.GetPluginMenuLayout(); }
  void HostRequest70(std::int64_t index, StringView text) override { owner_.HostRequest70(index, text); }
  void BrowsePlugins(std::int64_t value) override { owner_.BrowsePlugins(module_, value); }
  String GetHostPath(std::int64_t folder, std::int64_t value) override {
    return owner_.GetHostPath(module_, folder, value);
  }
  std::int64_t HostRequest83(std::int64_t index, std::int64_t value) override {
    return owner_.HostRequest83(module_, index, value);
  }
  std::int64_t HostRequest84(std::int64_t index, std::int64_t value) override {
    return owner_.HostRequest84(index, value);
  }
  void ReportEditorWindow(std::int64_t window, std::int64_t shown) override {
    owner_.ReportEditorWindow(window, shown);
  }
  String HostRequest92() override { return owner_.HostRequest92(); }
  std::uint32_t GetHostValue() override { return owner_.GetHostValue(); }
  bool GetIOBuffer(bool input, int index, TBufferInfo& buffer) override {
    return owner_.QueryFeature85(module_, input, index, buffer);
  }

 private:
  TModularPlugin& module_;
  TModularPluginCallbackIntf& owner_;
};

}  // namespace meshlo
