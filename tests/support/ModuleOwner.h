/*
 * Plays the part of the host towards modular plug-ins and brings plug-in files into a module
 * graph. Calls from a module end in public lists and counters, which a test reads afterwards, or
 * get a fixed neutral answer. TestPluginRecord describes a plug-in file by name, and
 * AddHostedModule loads one from a request, with the owner as the receiver of its calls. The lists
 * have no lock; only the counter for identifiers is atomic.
 */
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "host/HostObject.h"
#include "hosting/PluginKinds.h"
#include "modules/ModularPlugin.h"
#include "runtime/MainQueue.h"
#include "support/Paths.h"

/// An owner of hosted modules. It records what tests check, and ignores most other calls.
class ModuleOwner : public meshlo::TModularPluginCallbackIntf {
 public:
  using String = meshlo::String;
  using StringView = meshlo::StringView;
  using TModularPlugin = meshlo::TModularPlugin;

  std::vector<String> Log;
  std::function<void()> OnLog;  // what the host does while it shows a message
  std::vector<String> Messages;
  std::vector<String> Hints;
  std::vector<std::pair<int, float>> ParamChanges;
  std::vector<int> LinkedParams;
  std::vector<std::uint32_t> Changes;
  int Button = 0;  // the button that the user presses in message boxes
  int EditorsOpened = 0;
  meshlo::host::HostObject Host;

  meshlo::TRealHost RealHost() override { return {Host, 0}; }
  std::int64_t RequestForModule(TModularPlugin&, std::int64_t, std::int64_t, std::int64_t) override { return 0; }
  void ThreadingChanged() override {}
  void ShowHintMsg(StringView text, bool) override { Hints.emplace_back(text); }
  void ShowHintWithProgress(StringView, int, int) override {}
  int MessageBox(StringView text, int) override {
    // Queued work runs before the text is recorded, so a message box that this work opens comes
    // earlier in Messages than the box that was waiting.
    meshlo::MainQueue::RunQueued();  // like the event loop of a message box
    Messages.emplace_back(text);
    return Button;
  }
  double GetCachedHostTime() override { return 0; }
  void LogMessage(StringView text) override {
    Log.emplace_back(text);
    // The line is already in Log here, so OnLog can inspect it. The check is needed because
    // calling an empty std::function throws.
    if (OnLog) OnLog();
  }
  void EditorResized(TModularPlugin&) override {}
  void PluginChanged(TModularPlugin&, std::uint32_t flags) override { Changes.push_back(flags); }
  void AddModuleToMap(TModularPlugin&) override {}
  void SetParamLink(TModularPlugin&, int param, bool link, bool isInput) override {
    if (!isInput) return;
    // Removing the parameter first keeps each one in the list at most once, in the order of the
    // latest link. Linking 3, 5 and 3 again leaves 5, 3.
    std::erase(LinkedParams, param);
    if (link) LinkedParams.push_back(param);
  }
  void ParamValueChanged(TModularPlugin&, int param, float value) override { ParamChanges.emplace_back(param, value); }
  // The first identifier is 1, so 0 is not handed out. The atomic increment gives concurrent
  // callers different values.
  std::uint64_t NextUniqueID() override { return ++lastId_; }
  String GetThumbnailAlias(StringView name) override { return String(name); }
  void SaveModulePreset(TModularPlugin&, meshlo::TQuickPopupMenu*) override {}
  void EditorOpened(TModularPlugin&) override { ++EditorsOpened; }
  void EditorClosed(TModularPlugin&) override {}
  bool GetMenuAsTree() override { return false; }
  void SetMenuAsTree(bool) override {}
  bool GetParamMenuEntry(TModularPlugin&, int param, int item, meshlo::TParamMenuLine& line) override {
    line.Text = u"Host " + meshlo::IntToText(param) + u"." + meshlo::IntToText(item);
    return true;
  }
  void ShowParamMenu(TModularPlugin&, int, int) override {}
  String GetSharedDataPath() override { return {}; }
  bool IsNewWork(std::span<const std::byte>, std::span<const std::byte>) override { return false; }

 private:
  std::atomic<std::uint64_t> lastId_ = 0;
};

/// Returns the record of a native test plug-in.
inline meshlo::TPluginRecord TestPluginRecord(const std::string& name,
                                              std::int32_t kind = meshlo::PluginKind::NativeEffect) {
  const std::string path = TestPluginFile(name);
  return meshlo::MakePluginRecord(kind, meshlo::ToUtf16(name), meshlo::ToUtf16(path));
}

/// Loads a plug-in as a module of the graph and activates it. Returns nullptr if loading fails.
inline meshlo::TModularPlugin* AddHostedModule(meshlo::TModularMap& map, ModuleOwner& owner,
                                               const meshlo::TLoadPluginRec& request) {
  auto module = std::make_unique<meshlo::TModularPlugin>(&map, owner);
  // The rate is set before Load, so the plug-in is loaded with the rate of the graph that it will
  // join.
  module->SetSampleRate(map.SampleRate());
  module->Load(request);
  // On failure the map has not been given the module yet, and the unique_ptr destroys it on
  // return.
  if (!module->Loaded()) return nullptr;
  // Ownership passes to the map here, so the caller gets a plain pointer that it must not delete.
  auto* const added = static_cast<meshlo::TModularPlugin*>(map.AddModule(std::move(module)));
  added->SetActive(true);
  return added;
}
