#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <type_traits>

#include "hosting/AudioPluginHost.h"
#include "platform/GuardedCall.h"
#include "runtime/Scope.h"

// What the hosting of native plug-ins and that of other formats have in common.

namespace meshlo {

/// The most that a plug-in is believed to have, channels in each bus: tables and buffers are made by these.
namespace PluginLimit {
inline constexpr std::int32_t Buses = 256, Channels = 256, Params = 1 << 16, Programs = 1 << 16;
}

/// Begins the names of programs that are files in the system's preset folders: slashes in them mean folders.
inline constexpr StringView PresetFolderPrefix = u"VST - ";

/// An audio or event bus of a plug-in.
struct TBusDescription {
  static constexpr std::size_t MostNameBytes = 63;
  std::string Name;
  std::int32_t Channels = 2;
  bool ActiveByDefault = false;
};

/// One key event as editors get it.
struct TPluginKeyEvent {
  std::uint16_t Key = 0;    // Windows virtual key
  std::uint32_t Shift = 0;  // TShiftState
  char16_t Character = 0;
};

/// A note that starts in a plug-in.
struct TNoteOn {
  std::int32_t VoiceIndex = 0;
  std::int64_t Tag = -1;  // of the voice that this note follows, -1 for a plain note
  float Key = 0;
  float Pitch = 0;
  std::uint8_t Velocity = 0;  // 0 to 127
  std::uint8_t Channel = 0;   // 0 to 15
  std::int32_t Length = -1;
  bool Flag = false;
  std::int32_t FrameOffset = 0;
  TVoiceCallbackIf* Source = nullptr;
};

struct TNoteOff {
  std::int32_t VoiceIndex = 0;
  std::int64_t Tag = -1;
  float Key = 0;
  std::uint8_t ReleaseVelocity = 64;
  std::uint8_t Channel = 0;
  bool Flag = false;
  std::int32_t FrameOffset = 0;
};

/// The code of a hosted plug-in, which is called until it fails.
class TForeignPlugin {
 public:
  TForeignPlugin(const TForeignPlugin&) = delete;
  TForeignPlugin& operator=(const TForeignPlugin&) = delete;

  TAudioPluginHostIf& Host() const { return *host_; }
  /// Its own code failed, and is not called again.
  bool HasFailed() const { return failed_; }
  /// Calls a plug-in that has failed once more, for what can still be saved of it.
  template <class Function>
  std::invoke_result_t<Function&> TryAgain(Function&& function) {
    failed_ = false;
    const AtExit stay([this] { failed_ = true; });
    return function();
  }

 protected:
  /// Without a host, a private one with fixed answers serves.
  explicit TForeignPlugin(TAudioPluginHostIf* host) : host_(host ? host : &ownHost_) {}
  ~TForeignPlugin() = default;

  /// Calls the plug-in's own code. A failure marks the plug-in as failed and is raised on; a failed plug-in is not
  /// called again, and the answer is a default.
  template <class Function>
  std::invoke_result_t<Function&> Call(Function&& function) {
    if (failed_ || !HasPlugin()) return std::invoke_result_t<Function&>();
    try {
      return GuardedCall(function);
    } catch (const EForeignCode&) {
      failed_ = true;
      ReleaseForeignLocks();
      throw;
    }
  }
  /// The same for callers that can do nothing about a failure: the owner is told, and the answer is a default.
  template <class Function>
  std::invoke_result_t<Function&> Ask(Function&& function) {
    try {
      return Call(function);
    } catch (const EForeignCode& error) {
      host_->PluginFailed(error.Message());
      return std::invoke_result_t<Function&>();
    }
  }
  /// Its code is not called again, as after a failure.
  void GiveUp() { failed_ = true; }
  /// False while there is no plug-in object to call.
  virtual bool HasPlugin() const { return true; }
  /// Gives back what the plug-in's code took through its host object and holds in this thread.
  virtual void ReleaseForeignLocks() {}

 private:
  std::atomic<bool> failed_{false};
  TDummyHost ownHost_;
  TAudioPluginHostIf* const host_;
};

/// Holds the lock under which the plug-in processes.
class ProcessingLock {
 public:
  explicit ProcessingLock(const TForeignPlugin& plugin) : host_(plugin.Host()) { host_.LockProcessing(true); }
  ~ProcessingLock() { host_.LockProcessing(false); }
  ProcessingLock(const ProcessingLock&) = delete;
  ProcessingLock& operator=(const ProcessingLock&) = delete;

 private:
  TAudioPluginHostIf& host_;
};

/// Silences the plug-in for what takes longer: blocks go on without it. Its notes and parameters may still come.
class ProcessingPause {
 public:
  explicit ProcessingPause(const TForeignPlugin& plugin) : host_(plugin.Host()) {
    host_.SuspendProcessing(true);
    const ProcessingLock endOfBlock(plugin);
  }
  ~ProcessingPause() { host_.SuspendProcessing(false); }
  ProcessingPause(const ProcessingPause&) = delete;
  ProcessingPause& operator=(const ProcessingPause&) = delete;

 private:
  TAudioPluginHostIf& host_;
};

}  // namespace meshlo
