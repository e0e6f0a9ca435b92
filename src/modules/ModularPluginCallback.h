#pragma once

#include <cstdint>
#include <span>

#include "hosting/AudioPluginHost.h"
#include "modules/RealHost.h"

namespace meshlo {

class TModularPlugin;
class TQuickPopupMenu;

/// Hosted modules reach the owner of the graph only through this interface, and the real host only through the owner.
/// May be called on any thread.
class TModularPluginCallbackIntf {
 public:
  virtual ~TModularPluginCallbackIntf() = default;

  virtual TRealHost RealHost() = 0;
  /// Sends the host a request that it answers later, with a message to the owner. The owner passes the answer on to
  /// this module.
  virtual std::int64_t RequestForModule(TModularPlugin& module, std::int64_t request, std::int64_t index,
                                        std::int64_t value) = 0;
  /// Called after a module has allowed or forbidden processing on worker threads.
  virtual void ThreadingChanged() = 0;
  /// With `direct`, the host shows the text immediately.
  virtual void ShowHintMsg(StringView text, bool direct) = 0;
  virtual void ShowHintWithProgress(StringView text, int position, int total) = 0;
  /// `text` is a title and a message, separated by a vertical bar. Returns the button, 6 for "Yes".
  virtual int MessageBox(StringView text, int flags) = 0;
  virtual double GetCachedHostTime() = 0;
  virtual void LogMessage(StringView text) = 0;
  virtual void EditorResized(TModularPlugin& module) = 0;
  virtual void PluginChanged(TModularPlugin& module, std::uint32_t flags) = 0;
  /// Adds a module to the graph after its plug-in has finished loading. If the module is not Loaded, the owner deletes
  /// it.
  virtual void AddModuleToMap(TModularPlugin& module) = 0;
  virtual void SetParamLink(TModularPlugin& module, int param, bool link, bool isInput) = 0;
  virtual void ParamValueChanged(TModularPlugin& module, int param, float value) = 0;
  /// Returns an ID for a voice at an output of a plug-in.
  virtual std::uint64_t NextUniqueID() = 0;
  virtual String GetThumbnailAlias(StringView pluginName) = 0;
  /// See TPluginFormCallbackIntf::SavePresetAs.
  virtual void SaveModulePreset(TModularPlugin& module, TQuickPopupMenu* dragMenu) = 0;
  virtual void EditorOpened(TModularPlugin& module) = 0;
  virtual void EditorClosed(TModularPlugin& module) = 0;
  virtual bool GetMenuAsTree() = 0;
  virtual void SetMenuAsTree(bool value) = 0;
  /// Gets one line of the host's menu for the host parameter that is linked to the module's parameter.
  virtual bool GetParamMenuEntry(TModularPlugin& module, int param, int item, TParamMenuLine& line) = 0;
  virtual void ShowParamMenu(TModularPlugin& module, int param, int item) = 0;
  virtual String GetSharedDataPath() = 0;
  /// Returns whether a plug-in's state contains a graph that is not empty and differs from the one in `kept`.
  virtual bool IsNewWork(std::span<const std::byte> state, std::span<const std::byte> kept) = 0;
};

}  // namespace meshlo
