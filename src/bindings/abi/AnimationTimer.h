#pragma once

#include <cstdint>

namespace meshlo {

/// Main thread. Called with its data once per frame.
using AnimationCallback = void (*)(void* data);

enum AnimationStatus : std::int32_t { AnimationFailed = 0, AnimationStarted = 1, AnimationAlreadyRuns = 2 };

/// The timer that all animations of a process run on, in the host's font-cache library. Main thread only. Callbacks may
/// register and remove anything, themselves too.
class IAnimationTimer {
 public:
  virtual void Release() = 0;
  virtual AnimationStatus Register(AnimationCallback callback, void* data) = 0;
  /// These answer whether something was removed.
  virtual bool Unregister(AnimationCallback callback, void* data) = 0;
  virtual bool RemoveAll(void* data) = 0;
  virtual void SetInterval(std::int32_t milliseconds) = 0;
  /// Frames since the previous tick, 1 at least.
  virtual std::int32_t ElapsedFrames() = 0;
  /// In milliseconds.
  virtual double FrameTime() = 0;
  virtual void SetOption(std::int32_t value) = 0;

 protected:
  ~IAnimationTimer() = default;
};

/// The library's entry "AcquireSharedAnimTimer".
using AcquireSharedAnimTimerFunction = IAnimationTimer*();

}  // namespace meshlo
