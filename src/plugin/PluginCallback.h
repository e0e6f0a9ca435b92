/*
 * Declares the object through which hosted modules reach the main plug-in object. It keeps little
 * of its own: the folders, which are read once at construction and stay constant, and a counter
 * for IDs. Most other calls are forwarded to main_, which must outlive this object.
 */
#pragma once

#include <atomic>

#include "modules/ModularPluginCallback.h"

namespace meshlo {

class TMeshloPlug;

/// Provides the services of the main plug-in object to its hosted modules. May be called on any thread.
class TPluginCallback final : public TModularPluginCallbackIntf {
 public:
  // Folders of the host, as reported when the instance was created.
  const String DataFolder;
  const String EffectsFolder;  // in the plug-in database
  const String GeneratorsFolder;

  explicit TPluginCallback(TMeshloPlug& main);

  TRealHost RealHost() override;
  std::int64_t RequestForModule(TModularPlugin& module, std::int64_t request, std::int64_t index,
                                std::int64_t value) override;
  void ThreadingChanged() override;
  void ShowHintMsg(StringView text, bool direct) override;
  void ShowHintWithProgress(StringView text, int position, int total) override;
  int MessageBox(StringView text, int flags) override;
  double GetCachedHostTime() override;
  void LogMessage(StringView text) override;
  void EditorResized(TModularPlugin& module) override;
  // Has no effect: this report of a module is not passed on to the host.
  void PluginChanged(TModularPlugin&, std::uint32_t) override {}
  void AddModuleToMap(TModularPlugin& module) override;
  void SetParamLink(TModularPlugin& module, int param, bool link, bool isInput) override;
  void ParamValueChanged(TModularPlugin& module, int param, float value) override;
  // Counts 0, 1, 2 and so on. The atomic increment gives two threads different numbers without a
  // lock. The count starts again in a new object, so IDs of two instances can be equal.
  std::uint64_t NextUniqueID() override { return nextUniqueID_++; }
  String GetThumbnailAlias(StringView pluginName) override;
  void SaveModulePreset(TModularPlugin& module, TQuickPopupMenu* dragMenu) override;
  void EditorOpened(TModularPlugin& module) override;
  void EditorClosed(TModularPlugin& module) override;
  bool GetMenuAsTree() override;
  void SetMenuAsTree(bool value) override;
  bool GetParamMenuEntry(TModularPlugin& module, int param, int item, TParamMenuLine& line) override;
  void ShowParamMenu(TModularPlugin& module, int param, int item) override;
  String GetSharedDataPath() override;
  bool IsNewWork(std::span<const std::byte> state, std::span<const std::byte> kept) override;

 private:
  TMeshloPlug& main_;
  std::atomic<std::uint64_t> nextUniqueID_ = 0;
};

}  // namespace meshlo
