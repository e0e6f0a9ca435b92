#pragma once

#include <atomic>
#include <string>
#include <utility>
#include <vector>

#include "modules/ModularPlugin.h"
#include "support/Paths.h"

/// The owner of hosted modules: it answers nothing and writes down what matters to tests.
class ModuleOwner : public meshlo::TModularPluginCallbackIntf {
 public:
  using String = meshlo::String;
  using StringView = meshlo::StringView;
  using TModularPlugin = meshlo::TModularPlugin;

  std::vector<String> Log;
  std::vector<String> Messages;
  std::vector<std::pair<int, float>> ParamChanges;
  std::vector<int> LinkedParams;
  std::vector<std::uint32_t> Changes;
  int Button = 0;  // that the user presses in message boxes
  int EditorsOpened = 0;

  void RefreshPluginFlags(TModularPlugin&, bool) override {}
  void ShowHintMsg(StringView, bool) override {}
  void ShowHintWithLevel(StringView, int, int) override {}
  void IOChanged(TModularPlugin&) override {}
  void LatencyChanged(TModularPlugin&) override {}
  int MessageBox(StringView text, int) override {
    Messages.emplace_back(text);
    return Button;
  }
  double GetCachedHostTime() override { return 0; }
  bool QueryHostRange(std::int64_t, std::int64_t (&)[2]) override { return false; }
  void LogMessage(StringView text) override { Log.emplace_back(text); }
  void LogDebug(StringView, int, bool) override {}
  String GetArtworkPath() override { return {}; }
  void NotifyEditorForm(TModularPlugin&) override {}
  void PluginChanged(TModularPlugin&, std::uint32_t flags) override { Changes.push_back(flags); }
  void AddModuleToMap(TModularPlugin&) override {}
  void SetParamLink(TModularPlugin&, int param, bool link, bool isInput) override {
    if (!isInput) return;
    std::erase(LinkedParams, param);
    if (link) LinkedParams.push_back(param);
  }
  void ParamValueChanged(TModularPlugin&, int param, float value) override { ParamChanges.emplace_back(param, value); }
  std::uint64_t NextUniqueID() override { return ++lastId_; }
  String GetThumbnailAlias(StringView name) override { return String(name); }
  void SaveModulePreset(TModularPlugin&, bool, std::int64_t) override {}
  std::int64_t HostRequest53() override { return 0; }
  void EditorOpened(TModularPlugin&) override { ++EditorsOpened; }
  void EditorClosed(TModularPlugin&) override {}
  void ShowPluginInBrowser(TModularPlugin&) override {}
  bool GetMenuAsTree() override { return false; }
  void SetMenuAsTree(bool) override {}
  String HostRequest14(StringView) override { return {}; }
  void HostRequest16(std::int64_t, std::int64_t) override {}
  String HostRequest28(StringView text) override { return String(text); }
  void HostRequest32(StringView, bool) override {}
  void HostRequest42(StringView, std::int64_t) override {}
  void HostRequest43(StringView) override {}
  void ShowFileInBrowser(StringView) override {}
  std::int64_t GetHostWindow() override { return 0; }
  std::int64_t HostRequest48() override { return 0; }
  void HostRequest49(StringView) override {}
  String HostRequest7(StringView, std::int64_t) override { return {}; }
  void HostRequest17(std::int64_t, std::int64_t) override {}
  bool HostCall26(String&, std::int64_t, std::int64_t, std::int64_t) override { return false; }
  std::int64_t HostCall27(std::int64_t, std::int64_t) override { return 0; }
  std::int64_t HostCall36(void*, std::int64_t) override { return 0; }
  std::int64_t HostCall43(void*, std::int64_t, std::int64_t) override { return 0; }
  std::int64_t GetHostTimeInt() override { return 0; }
  double GetHostTimeFloat() override { return 0; }
  std::int64_t HostCall31(std::int64_t) override { return 0; }
  void LockMap() override {}
  void UnlockMap() override {}
  bool GetParamMenuEntry(TModularPlugin&, int param, int item, meshlo::TParamMenuLine& line) override {
    line.Text = u"Host " + meshlo::IntToText(param) + u"." + meshlo::IntToText(item);
    return true;
  }
  void ShowParamMenu(TModularPlugin&, int, int) override {}
  void HostTimeQuery(int, std::int64_t, std::int64_t) override {}
  void ShowPluginPicker(TModularPlugin&, std::int64_t, std::int64_t) override {}
  void HostRequest59() override {}
  void HostRequest60(std::int64_t, std::int64_t) override {}
  String HostRequest61(std::int64_t) override { return {}; }
  void FileDraggedOut() override {}
  void HostRequest64() override {}
  bool PreviewKey(int, int, std::int64_t) override { return false; }
  void HostRequest66(std::int64_t, std::int64_t) override {}
  std::int64_t GetPluginMenuLayout() override { return 0; }
  void HostRequest70(std::int64_t, StringView) override {}
  void BrowsePlugins(TModularPlugin&, std::int64_t) override {}
  bool HostCallWithText(std::int64_t, std::int64_t, StringView, String&, const std::int64_t (&)[5]) override {
    return false;
  }
  String GetHostPath(TModularPlugin&, std::int64_t, std::int64_t) override { return {}; }
  std::int64_t HostRequest83(TModularPlugin&, std::int64_t, std::int64_t) override { return 0; }
  std::int64_t HostRequest84(std::int64_t, std::int64_t) override { return 0; }
  void ReportEditorWindow(std::int64_t, std::int64_t) override {}
  void HostRequest91() override {}
  String GetSharedDataPath() override { return {}; }
  String HostRequest92() override { return {}; }
  std::uint32_t GetHostValue() override { return 0; }

 private:
  std::atomic<std::uint64_t> lastId_ = 0;
};

/// One of the sample plug-ins.
inline meshlo::TPluginRecord SamplePluginRecord(const std::string& name, std::int32_t kind = 2) {
  const std::string path = TestPluginFile(name);
  return meshlo::MakePluginRecord(kind, meshlo::ToUtf16(name), meshlo::ToUtf16(path));
}

/// Loads it into the graph and switches it on. nullptr when that fails.
inline meshlo::TModularPlugin* AddHostedModule(meshlo::TModularMap& map, ModuleOwner& owner,
                                               const meshlo::TLoadPluginRec& request) {
  auto module = std::make_unique<meshlo::TModularPlugin>(&map, owner);
  module->SetSampleRate(map.SampleRate());
  module->Load(request);
  if (!module->Loaded()) return nullptr;
  auto* const added = static_cast<meshlo::TModularPlugin*>(map.AddModule(std::move(module)));
  added->SetActive(true);
  return added;
}
