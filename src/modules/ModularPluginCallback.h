#pragma once

#include <cstdint>

#include "hosting/AudioPluginHost.h"
#include "runtime/Text.h"

namespace meshlo {

class TModularPlugin;

/// The only way in which hosted modules reach the owner of the graph and, through it, the real host. Operations that
/// are named after a number pass that request or call of the native plug-in interface on: pointers travel as integers.
/// Any thread.
class TModularPluginCallbackIntf {
 public:
  virtual ~TModularPluginCallbackIntf() = default;

  virtual void RefreshPluginFlags(TModularPlugin& module, bool flag) = 0;
  /// direct: the host shows the text at once.
  virtual void ShowHintMsg(StringView text, bool direct) = 0;
  virtual void ShowHintWithLevel(StringView text, int position, int total) = 0;
  virtual void IOChanged(TModularPlugin& module) = 0;
  virtual void LatencyChanged(TModularPlugin& module) = 0;
  /// text: a title and a message, separated by a vertical bar. Returns the button, 6 for "Yes".
  virtual int MessageBox(StringView text, int flags) = 0;
  virtual double GetCachedHostTime() = 0;
  virtual bool QueryHostRange(std::int64_t index, std::int64_t& first, std::int64_t& second) = 0;
  virtual void LogMessage(StringView text) = 0;
  virtual void LogDebug(StringView text, int value, bool flag) = 0;
  virtual String GetArtworkPath() = 0;
  virtual void NotifyEditorForm(TModularPlugin& module) = 0;
  virtual void PluginChanged(TModularPlugin& module, std::uint32_t flags) = 0;
  /// A module whose plug-in has finished loading joins the graph. The owner frees it when it is not Loaded.
  virtual void AddModuleToMap(TModularPlugin& module) = 0;
  virtual void SetParamLink(TModularPlugin& module, int param, bool link, bool isInput) = 0;
  virtual void ParamValueChanged(TModularPlugin& module, int param, float value) = 0;
  virtual std::uint64_t NextUniqueID() = 0;
  virtual String GetThumbnailAlias(StringView pluginName) = 0;
  virtual void SaveModulePreset(TModularPlugin& module, bool drag, std::int64_t value) = 0;
  virtual std::int64_t HostRequest53() = 0;
  virtual void EditorOpened(TModularPlugin& module) = 0;
  virtual void EditorClosed(TModularPlugin& module) = 0;
  virtual void ShowPluginInBrowser(TModularPlugin& module) = 0;
  virtual bool GetMenuAsTree() = 0;
  virtual void SetMenuAsTree(bool value) = 0;
  virtual String HostRequest14(StringView text) = 0;
  virtual void HostRequest16(std::int64_t value, std::int64_t index) = 0;
  virtual String HostRequest28(StringView text) = 0;
  virtual void HostRequest32(StringView text, bool flag) = 0;
  virtual void HostRequest42(StringView text, std::int64_t index) = 0;
  virtual void HostRequest43(StringView text) = 0;
  virtual void ShowFileInBrowser(StringView fileName) = 0;
  /// A window handle.
  virtual std::int64_t HostRequest46() = 0;
  virtual std::int64_t HostRequest48() = 0;
  virtual void HostRequest49(StringView text) = 0;
  virtual String HostRequest7(StringView text, std::int64_t index) = 0;
  virtual void HostRequest17(std::int64_t index, std::int64_t value) = 0;
  /// The text comes back edited; false when the user declined.
  virtual bool HostCall26(String& text, std::int64_t value, std::int64_t flags, std::int64_t tag) = 0;
  virtual std::int64_t HostCall27(std::int64_t index, std::int64_t value) = 0;
  /// record: 108 bytes, filled by the host.
  virtual std::int64_t HostCall36(void* record, std::int64_t buffer) = 0;
  /// record: 552 bytes, filled by the host.
  virtual std::int64_t HostCall43(void* record, std::int64_t index, std::int64_t value) = 0;
  virtual std::int64_t GetHostTimeInt() = 0;
  virtual double GetHostTimeFloat() = 0;
  virtual std::int64_t HostCall31(std::int64_t value) = 0;
  virtual void LockMap() = 0;
  virtual void UnlockMap() = 0;
  /// One line of the host's menu for the host parameter that the module's parameter is linked to.
  virtual bool GetParamMenuEntry(TModularPlugin& module, int param, int item, TParamMenuLine& line) = 0;
  virtual void ShowParamMenu(TModularPlugin& module, int param, int item) = 0;
  /// selector: 0 for host request 36, 1 for 37.
  virtual void HostTimeQuery(int selector, std::int64_t index, std::int64_t value) = 0;
  virtual void ShowPluginPicker(TModularPlugin& module, std::int64_t index, std::int64_t value) = 0;
  virtual void HostRequest59() = 0;
  virtual void HostRequest60(std::int64_t index, std::int64_t value) = 0;
  virtual String HostRequest61(std::int64_t index) = 0;
  virtual void FileDraggedOut() = 0;
  virtual void HostRequest64() = 0;
  /// flags: 1 down, 2 Shift, 4 Ctrl, 8 Alt, 16 Command. True when the host used the key.
  virtual bool PreviewKey(int key, int flags, std::int64_t extra) = 0;
  virtual void HostRequest66(std::int64_t index, std::int64_t value) = 0;
  virtual std::int64_t GetPluginMenuLayout() = 0;
  virtual void HostRequest70(std::int64_t index, StringView text) = 0;
  virtual void BrowsePlugins(TModularPlugin& module, std::int64_t value) = 0;
  /// text2 comes back changed.
  virtual bool HostCallWithText(std::int64_t code, std::int64_t index, StringView text, String& text2,
                                const std::int64_t (&values)[5]) = 0;
  virtual String GetHostPath(TModularPlugin& module, std::int64_t kind, std::int64_t value) = 0;
  virtual std::int64_t HostRequest83(TModularPlugin& module, std::int64_t index, std::int64_t value) = 0;
  virtual std::int64_t HostRequest84(std::int64_t index, std::int64_t value) = 0;
  virtual void ReportEditorWindow(std::int64_t window, std::int64_t shown) = 0;
  virtual void HostRequest91() = 0;
  virtual String GetSharedDataPath() = 0;
  virtual String HostRequest92() = 0;
  virtual std::uint32_t GetHostValue() = 0;
  /// True when the owner supplied the buffer of that input or output of the module's plug-in itself.
  virtual bool QueryFeature85(TModularPlugin& /*module*/, bool /*isInput*/, int /*index*/, TBufferInfo& /*buffer*/) {
    return false;
  }
};

}  // namespace meshlo
