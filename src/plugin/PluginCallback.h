#pragma once

#include <atomic>

#include "modules/ModularPluginCallback.h"

namespace meshlo {

class TMeshloPlug;

/// The main object's answer to its hosted modules: most requests go on to the real host unchanged, the others concern
/// the graph and the editor. Any thread, as the module calls.
class TPluginCallback final : public TModularPluginCallbackIntf {
 public:
  // Folders of the host, as it named them when the instance was created.
  const String HostPath1;     // for data files
  const String HostPath2;     // database of effects
  const String HostPath2Alt;  // database of generators

  explicit TPluginCallback(TMeshloPlug& main);

  void RefreshPluginFlags(TModularPlugin& module, bool flag) override;
  void ShowHintMsg(StringView text, bool direct) override;
  void ShowHintWithLevel(StringView text, int position, int total) override;
  void IOChanged(TModularPlugin&) override {}
  void LatencyChanged(TModularPlugin&) override {}
  int MessageBox(StringView text, int flags) override;
  double GetCachedHostTime() override;
  bool QueryHostRange(std::int64_t index, std::int64_t (&range)[2]) override;
  void LogMessage(StringView text) override;
  void LogDebug(StringView, int, bool) override {}
  String GetArtworkPath() override;
  void NotifyEditorForm(TModularPlugin& module) override;
  void PluginChanged(TModularPlugin&, std::uint32_t) override {}
  void AddModuleToMap(TModularPlugin& module) override;
  void SetParamLink(TModularPlugin& module, int param, bool link, bool isInput) override;
  void ParamValueChanged(TModularPlugin& module, int param, float value) override;
  std::uint64_t NextUniqueID() override { return nextUniqueID_++; }
  String GetThumbnailAlias(StringView pluginName) override;
  void SaveModulePreset(TModularPlugin& module, bool drag, std::int64_t value) override;
  std::int64_t HostRequest53() override;
  void EditorOpened(TModularPlugin& module) override;
  void EditorClosed(TModularPlugin& module) override;
  void ShowPluginInBrowser(TModularPlugin& module) override;
  bool GetMenuAsTree() override;
  void SetMenuAsTree(bool value) override;
  String HostRequest14(StringView text) override;
  void HostRequest16(std::int64_t value, std::int64_t index) override;
  String HostRequest28(StringView text) override;
  void HostRequest32(StringView text, bool flag) override;
  void HostRequest42(StringView text, std::int64_t index) override;
  void HostRequest43(StringView text) override;
  void ShowFileInBrowser(StringView fileName) override;
  std::int64_t GetHostWindow() override;
  std::int64_t HostRequest48() override;
  void HostRequest49(StringView text) override;
  String HostRequest7(StringView text, std::int64_t index) override;
  void HostRequest17(std::int64_t index, std::int64_t value) override;
  bool HostCall26(String& text, std::int64_t value, std::int64_t flags, std::int64_t tag) override;
  std::int64_t HostCall27(std::int64_t index, std::int64_t value) override;
  std::int64_t HostCall36(void* record, std::int64_t buffer) override;
  std::int64_t HostCall43(void* record, std::int64_t index, std::int64_t value) override;
  std::int64_t GetHostTimeInt() override;
  double GetHostTimeFloat() override;
  std::int64_t HostCall31(std::int64_t value) override;
  void LockMap() override;
  void UnlockMap() override;
  bool GetParamMenuEntry(TModularPlugin& module, int param, int item, TParamMenuLine& line) override;
  void ShowParamMenu(TModularPlugin& module, int param, int item) override;
  void HostTimeQuery(int selector, std::int64_t index, std::int64_t value) override;
  void ShowPluginPicker(TModularPlugin& module, std::int64_t index, std::int64_t value) override;
  void HostRequest59() override;
  void HostRequest60(std::int64_t index, std::int64_t value) override;
  String HostRequest61(std::int64_t index) override;
  void FileDraggedOut() override;
  void HostRequest64() override;
  bool PreviewKey(int key, int flags, std::int64_t extra) override;
  void HostRequest66(std::int64_t index, std::int64_t value) override;
  std::int64_t GetPluginMenuLayout() override;
  void HostRequest70(std::int64_t index, StringView text) override;
  void BrowsePlugins(TModularPlugin& module, std::int64_t value) override;
  bool HostCallWithText(std::int64_t code, std::int64_t index, StringView text, String& text2,
                        const std::int64_t (&values)[5]) override;
  String GetHostPath(TModularPlugin& module, std::int64_t kind, std::int64_t value) override;
  std::int64_t HostRequest83(TModularPlugin& module, std::int64_t index, std::int64_t value) override;
  std::int64_t HostRequest84(std::int64_t index, std::int64_t value) override;
  void ReportEditorWindow(std::int64_t window, std::int64_t shown) override;
  void HostRequest91() override;
  String GetSharedDataPath() override;
  String HostRequest92() override;
  std::uint32_t GetHostValue() override;

 private:
  TMeshloPlug& main_;
  std::atomic<std::uint64_t> nextUniqueID_ = 0;
};

}  // namespace meshlo
