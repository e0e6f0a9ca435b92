#pragma once

#include <cstdint>

#include "runtime/Text.h"
#include "vantic/VanticPlug.h"

namespace meshlo {

class TVanticPlugin;

/// What a native plug-in and its host object ask of their module, beside TAudioPluginHostIf. Operations that are named
/// after a number pass that request or call on to the real host: pointers travel as integers. Any thread.
class TOVPluginHostIf {
 public:
  virtual ~TOVPluginHostIf() = default;

  /// For a plug-in record without a file; nullptr when the owner has none.
  virtual TVanticPlug* CreateHostedPlugin(TVanticPlugHost* host, TVanticPlugin& plugin) = 0;
  /// The plug-in wants notes as MIDI messages: the module builds its event ports.
  virtual void SetRawMidiInput(bool on) = 0;
  virtual String HostRequest14(StringView text) = 0;
  virtual void HostRequest16(std::int64_t value, std::int64_t index) = 0;
  virtual String HostRequest28(StringView text) = 0;
  virtual void HostRequest32(StringView text, bool flag) = 0;
  virtual void HostRequest42(StringView text, std::int64_t index) = 0;
  virtual void HostRequest43(StringView text) = 0;
  virtual void ShowFileInBrowser(StringView fileName) = 0;
  virtual void LogMessage(StringView text) = 0;
  virtual std::int64_t GetHostWindow() = 0;
  virtual std::int64_t HostRequest48() = 0;
  virtual void HostRequest49(StringView text) = 0;
  virtual void SetSettingsVisible(bool visible) = 0;
  virtual String HostRequest7(StringView text, std::int64_t index) = 0;
  virtual void SetInfoText(StringView text) = 0;
  virtual String GetInfoText() = 0;
  virtual void HostRequest17(std::int64_t index, std::int64_t value) = 0;
  /// The text comes back edited; false when the user declined.
  virtual bool HostCall26(String& text, std::int64_t value, std::int64_t flags, std::int64_t tag) = 0;
  virtual std::int64_t HostCall27(std::int64_t index, std::int64_t value) = 0;
  /// record: 108 bytes, filled by the host.
  virtual std::int64_t HostCall36(void* record, std::int64_t buffer) = 0;
  /// record: 552 bytes, filled by the host.
  virtual std::int64_t HostCall43(void* record, std::int64_t index, std::int64_t value) = 0;
  virtual void ShowPluginEditor(std::int64_t value) = 0;
  virtual void SetThreadingAllowed(bool allowed) = 0;
  virtual std::int64_t GetHostTimeInt() = 0;
  virtual double GetHostTimeFloat() = 0;
  virtual std::int64_t HostCall31(std::int64_t value) = 0;
  /// The lock that all graphs share.
  virtual void LockStatic() = 0;
  virtual void UnlockStatic() = 0;
  virtual void HostTimeQuery(int selector, std::int64_t index, std::int64_t value) = 0;
  virtual bool QueryHostRange(std::int64_t index, std::int64_t (&range)[2]) = 0;
  virtual std::uint64_t NextUniqueID() = 0;
  /// True when the module knows its ports' names; an empty name then stands for no port.
  virtual bool GetPortName(bool input, int index, String& name) = 0;
  virtual void ShowPluginPicker(std::int64_t index, std::int64_t value) = 0;
  virtual void HostRequest59() = 0;
  virtual void HostRequest60(std::int64_t index, std::int64_t value) = 0;
  virtual String HostRequest61(std::int64_t index) = 0;
  virtual void FileDraggedOut() = 0;
  virtual void HostRequest64() = 0;
  virtual bool ForwardKey(int key, int flags, std::int64_t extra) = 0;
  virtual void HostRequest66(std::int64_t index, std::int64_t value) = 0;
  virtual std::int64_t GetPluginMenuLayout() = 0;
  virtual void HostRequest70(std::int64_t index, StringView text) = 0;
  virtual void BrowsePlugins(std::int64_t value) = 0;
  virtual String GetHostPath(std::int64_t folder, std::int64_t value) = 0;
  virtual std::int64_t GetPathManager() = 0;
  virtual void SetPluginOption(bool flag) = 0;
  virtual std::int64_t HostRequest83(std::int64_t index, std::int64_t value) = 0;
  virtual std::int64_t HostRequest84(std::int64_t index, std::int64_t value) = 0;
  virtual void ReportEditorWindow(std::int64_t window, std::int64_t shown) = 0;
  virtual void OpenSampleFile() = 0;
  virtual String HostRequest92() = 0;
  virtual std::uint32_t GetHostValue() = 0;
  /// True when the module supplied the buffer itself.
  virtual bool GetIOBuffer(bool input, int index, TBufferInfo& buffer) = 0;
};

}  // namespace meshlo
