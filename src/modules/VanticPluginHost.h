#pragma once

#include <cstdint>

#include "modules/RealHost.h"
#include "runtime/Text.h"

namespace meshlo {

class TVanticPlugin;

/// The calls of a native plug-in and its host object to their module that TAudioPluginHostIf does not cover. They may
/// be made on any thread.
class TOVPluginHostIf {
 public:
  virtual ~TOVPluginHostIf() = default;

  /// Returns the host, for all requests that do not concern the module.
  virtual TRealHost RealHost() = 0;
  /// Sends the real host a request that it answers later. The answer is passed on to this module.
  virtual std::int64_t RequestForModule(std::int64_t request, std::int64_t index, std::int64_t value) = 0;
  /// Creates the plug-in for a record without a file. Returns nullptr if the module has none.
  virtual TVanticPlug* CreateHostedPlugin(TVanticPlugHost* host, TVanticPlugin& plugin) = 0;
  /// Called when the plug-in requests notes as MIDI messages, or no longer wants them. The module then adds the event
  /// ports that it needs.
  virtual void SetRawMidiInput(bool on) = 0;
  virtual void LogMessage(StringView text) = 0;
  virtual void SetSettingsVisible(bool visible) = 0;
  virtual void SetInfoText(StringView text) = 0;
  virtual String GetInfoText() = 0;
  virtual void ShowPluginEditor(std::int64_t value) = 0;
  virtual void SetThreadingAllowed(bool allowed) = 0;
  /// Take and release the lock that all graphs share.
  virtual void LockStatic() = 0;
  virtual void UnlockStatic() = 0;
  /// Returns whether the module knows the names of its ports. If it does, an empty name means that there is no such
  /// port.
  virtual bool GetPortName(bool input, int index, String& name) = 0;
  virtual bool ForwardKey(int key, int flags, std::int64_t extra) = 0;
  virtual String GetHostPath(std::int64_t folder, std::int64_t value) = 0;
  virtual std::int64_t GetPathManager() = 0;
  virtual void SetKeystrokePriority(bool value) = 0;
  /// Returns an ID for a voice at an output of the plug-in.
  virtual std::uint64_t NextUniqueID() = 0;
};

}  // namespace meshlo
