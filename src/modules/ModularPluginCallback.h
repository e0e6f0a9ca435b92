#pragma once

#include <cstdint>
#include <span>

#include "hosting/AudioPluginHost.h"
#include "modules/RealHost.h"

namespace meshlo {

class TModularPlugin;

/// The only way in which hosted modules reach the owner of the graph and, through it, the real host. Any thread.
class TModularPluginCallbackIntf {
 public:
  virtual ~TModularPluginCallbackIntf() = default;

  virtual TRealHost RealHost() = 0;
  /// For requests whose answer comes later, as a message to the owner: it belongs to this module.
  virtual std::int64_t RequestForModule(TModularPlugin& module, std::int64_t request, std::int64_t index,
                                        std::int64_t value) = 0;
  /// A module allows or forbids threaded processing from now on.
  virtual void ThreadingChanged() = 0;
  /// direct: the host shows the text at once.
  virtual void ShowHintMsg(StringView text, bool direct) = 0;
  virtual void ShowHintWithLevel(StringView text, int position, int total) = 0;
  /// text: a title and a message, separated by a vertical bar. Returns the button, 6 for "Yes".
  virtual int MessageBox(StringView text, int flags) = 0;
  virtual double GetCachedHostTime() = 0;
  virtual void LogMessage(StringView text) = 0;
  virtual void NotifyEditorForm(TModularPlugin& module) = 0;
  virtual void PluginChanged(TModularPlugin& module, std::uint32_t flags) = 0;
  /// A module whose plug-in has finished loading joins the graph. The owner frees it when it is not Loaded.
  virtual void AddModuleToMap(TModularPlugin& module) = 0;
  virtual void SetParamLink(TModularPlugin& module, int param, bool link, bool isInput) = 0;
  virtual void ParamValueChanged(TModularPlugin& module, int param, float value) = 0;
  /// For a voice of a plug-in's output.
  virtual std::uint64_t NextUniqueID() = 0;
  virtual String GetThumbnailAlias(StringView pluginName) = 0;
  virtual void SaveModulePreset(TModularPlugin& module, bool drag, std::int64_t value) = 0;
  virtual void EditorOpened(TModularPlugin& module) = 0;
  virtual void EditorClosed(TModularPlugin& module) = 0;
  virtual bool GetMenuAsTree() = 0;
  virtual void SetMenuAsTree(bool value) = 0;
  /// One line of the host's menu for the host parameter that the module's parameter is linked to.
  virtual bool GetParamMenuEntry(TModularPlugin& module, int param, int item, TParamMenuLine& line) = 0;
  virtual void ShowParamMenu(TModularPlugin& module, int param, int item) = 0;
  virtual String GetSharedDataPath() = 0;
  /// Whether a plug-in's state is a graph that holds more than nothing, and other work than `kept`.
  virtual bool IsNewWork(std::span<const std::byte> state, std::span<const std::byte> kept) = 0;
};

}  // namespace meshlo
