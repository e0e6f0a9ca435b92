#pragma once

#include "runtime/Object.h"
#include "window/Timer.h"

namespace meshlo {

/// A timer that can also be fired by a thread with its own message loop.
class TQuickBaseTimer : public TTimer {
  MESHLO_CLASS(TQuickBaseTimer, TTimer)
 public:
  static constexpr std::uint32_t TimerMessage = 0x8FFC;  // LParam: the tick

  /// Must be called with each message before the message is dispatched. Returns whether it was a TimerMessage. If so,
  /// OnTimer has been called on this thread.
  bool HandleTimerMessage(const TMessage& message);
  /// Returns the tick of the message that is being handled, or 0.
  static std::int32_t Tick() { return tick_; }

 private:
  static thread_local std::int32_t tick_;  // static, because the handler may free the timer
};

enum TQuickTimerMode : std::uint8_t { QT_Normal, QT_Video };

class TQuickCustomTimer : public TQuickBaseTimer {
  MESHLO_CLASS(TQuickCustomTimer, TQuickBaseTimer)
 public:
  static std::span<const Property> Published();

  // These have no effect: the timer is always as precise as possible.
  TQuickTimerMode Mode = QT_Normal;
  int Resolution = -1;  // milliseconds
  bool NoOverflow = false;

  virtual bool Start();
  void Stop() { SetEnabled(false); }
};

class TQuickTimer : public TQuickCustomTimer {
  MESHLO_CLASS(TQuickTimer, TQuickCustomTimer)
};

/// Passes an option value to the animation timer of the process, on behalf of a timer that is about to be freed.
void PassToAnimationTimer(std::int32_t value, const TQuickBaseTimer* timer);

}  // namespace meshlo
