#pragma once

#include <cstdint>

#include "modules/RealHost.h"

namespace meshlo {

class TVanticPlugin;

/// What a native plug-in and its host object ask of their module, beside TAudioPluginHostIf. Any thread.
class TOVPluginHostIf {
 public:
  virtual ~TOVPluginHostIf() = default;

  /// For all that does not concern the module.
  virtual TRealHost RealHost() = 0;
  /// A request of the real host whose answer comes later and is for this module.
  virtual std::int64_t RequestForModule(std::int64_t request, std::int64_t index, std::int64_t value) = 0;
  /// For a plug-in record without a file; nullptr when the owner has none.
  virtual TVanticPlug* CreateHostedPlugin(TVanticPlugHost* host, TVanticPlugin& plugin) = 0;
  /// The plug-in wants notes as MIDI messages: the module builds its event ports.
  virtual void SetRawMidiInput(bool on) = 0;
  virtual void LogMessage(StringView text) = 0;
  virtual void SetSettingsVisible(bool visible) = 0;
  virtual void SetInfoText(StringView text) = 0;
  virtual String GetInfoText() = 0;
  virtual void ShowPluginEditor(std::int64_t value) = 0;
  virtual void SetThreadingAllowed(bool allowed) = 0;
  /// The lock that all graphs share.
  virtual void LockStatic() = 0;
  virtual void UnlockStatic() = 0;
  /// True when the module knows its ports' names; an empty name then stands for no port.
  virtual bool GetPortName(bool input, int index, String& name) = 0;
  virtual bool ForwardKey(int key, int flags, std::int64_t extra) = 0;
  virtual String GetHostPath(std::int64_t folder, std::int64_t value) = 0;
  virtual std::int64_t GetPathManager() = 0;
  virtual void SetPluginOption(bool flag) = 0;
  /// For a voice of the plug-in's output.
  virtual std::uint64_t NextUniqueID() = 0;
};

}  // namespace meshlo
