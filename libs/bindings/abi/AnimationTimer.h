#pragma once

#include <cstdint>

namespace meshlo {

/// Called once per frame on the main thread.
using AnimationCallback = void (*)(void* data);

enum AnimationStatus : std::int32_t { AnimationFailed = 0, AnimationStarted = 1, AnimationAlreadyRuns = 2 };

/// The timer for all animations of a process, in the host's font-cache library. Main thread only. Callbacks may
/// register and remove any callbacks, including themselves.
class IAnimationTimer {
 public:
  virtual void Release() = 0;
  virtual AnimationStatus Register(AnimationCallback callback, void* data) = 0;
  // These return whether a callback was removed.
  virtual bool Unregister(AnimationCallback callback, void* data) = 0;
  virtual bool RemoveAll(void* data) = 0;
  virtual void SetInterval(std::int32_t milliseconds) = 0;
  /// Returns the number of frames since the previous tick, from 1 to 10.
  virtual std::int32_t ElapsedFrames() = 0;
  /// Returns the time since the previous tick in milliseconds, but at most 10 intervals, so that animations do not jump
  /// after a pause.
  virtual double FrameTime() = 0;
  virtual void SetOption(std::int32_t value) = 0;

 protected:
  ~IAnimationTimer() = default;
};

/// The library's entry "AcquireSharedAnimTimer".
using AcquireSharedAnimTimerFunction = IAnimationTimer*();

}  // namespace meshlo
