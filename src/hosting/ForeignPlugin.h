#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <type_traits>

#include "hosting/AudioPluginHost.h"
#include "platform/GuardedCall.h"
#include "runtime/Scope.h"

// Shared by the classes that host native plug-ins and those that host other formats.

namespace meshlo {

/// Upper limits for the counts that a plug-in reports, because tables and buffers are allocated for them. Channels is
/// the limit for one bus.
namespace PluginLimit {
inline constexpr std::int32_t Buses = 256, Channels = 256, Params = 1 << 16, Programs = 1 << 16;
}

/// The prefix of the names of programs that are files in the system's preset folders. Slashes in these names separate
/// folders.
inline constexpr StringView PresetFolderPrefix = u"VST - ";

/// An audio or event bus of a plug-in.
struct TBusDescription {
  static constexpr std::size_t MaxNameBytes = 63;
  std::string Name;
  std::int32_t Channels = 2;
  bool ActiveByDefault = false;
};

/// A key event for a plug-in's editor.
struct TPluginKeyEvent {
  std::uint16_t Key = 0;    // Windows virtual key
  std::uint32_t Shift = 0;  // TShiftState
  char16_t Character = 0;
};

/// A note that starts in a plug-in.
struct TNoteOn {
  std::int32_t VoiceIndex = 0;
  std::int64_t Tag = -1;  // the voice that this note follows, or -1 for a plain note
  float Key = 0;
  float Pitch = 0;
  std::uint8_t Velocity = 0;  // 0 to 127
  std::uint8_t Channel = 0;   // 0 to 15
  std::int32_t Length = -1;
  bool IsLive = false;
  std::int32_t FrameOffset = 0;
  TVoiceCallbackIf* Source = nullptr;
};

struct TNoteOff {
  std::int32_t VoiceIndex = 0;
  std::int64_t Tag = -1;
  float Key = 0;
  std::uint8_t ReleaseVelocity = 64;
  std::uint8_t Channel = 0;
  bool IsLive = false;
  std::int32_t FrameOffset = 0;
};

/// The base of classes that host a plug-in. It stops calling the plug-in's code after a failure.
class TForeignPlugin {
 public:
  TForeignPlugin(const TForeignPlugin&) = delete;
  TForeignPlugin& operator=(const TForeignPlugin&) = delete;

  TAudioPluginHostIf& Host() const { return *host_; }
  /// Returns whether the plug-in's code has failed. It is then not called any more.
  bool HasFailed() const { return failed_; }
  /// Runs `function` with calls of a failed plug-in enabled again, to rescue its state.
  template <class Function>
  std::invoke_result_t<Function&> TryAgain(Function&& function) {
    failed_ = false;
    const AtExit stay([this] { failed_ = true; });
    return function();
  }

 protected:
  /// If `host` is nullptr, a private host that returns defaults takes its place.
  explicit TForeignPlugin(TAudioPluginHostIf* host) : host_(host ? host : &ownHost_) {}
  ~TForeignPlugin() = default;

  /// Calls the plug-in's code. If that fails, marks the plug-in as failed and throws the exception again. If the
  /// plug-in has failed before, returns a default without a call.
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
  /// Like Call, for callers that cannot handle a failure. Reports it to the owner and returns a default.
  template <class Function>
  std::invoke_result_t<Function&> Ask(Function&& function) {
    try {
      return Call(function);
    } catch (const EForeignCode& error) {
      host_->PluginFailed(error.Message());
      return std::invoke_result_t<Function&>();
    }
  }
  /// Stops all further calls of the plug-in, as after a failure.
  void GiveUp() { failed_ = true; }
  /// Returns whether there is a plug-in object to call.
  virtual bool HasPlugin() const { return true; }
  /// Releases the locks that the plug-in acquired through its host object and that this thread still holds.
  virtual void ReleaseForeignLocks() {}

 private:
  std::atomic<bool> failed_{false};
  TDummyHost ownHost_;
  TAudioPluginHostIf* const host_;
};

/// Holds the lock under which the plug-in processes audio.
class ProcessingLock {
 public:
  explicit ProcessingLock(const TForeignPlugin& plugin) : host_(plugin.Host()) { host_.LockProcessing(true); }
  ~ProcessingLock() { host_.LockProcessing(false); }
  ProcessingLock(const ProcessingLock&) = delete;
  ProcessingLock& operator=(const ProcessingLock&) = delete;

 private:
  TAudioPluginHostIf& host_;
};

/// Silences the plug-in for work that takes longer than a block. Blocks continue without it, but notes and parameter
/// changes may still arrive.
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
