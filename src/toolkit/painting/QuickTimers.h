#pragma once

#include "runtime/Object.h"
#include "window/Timer.h"

namespace meshlo {

/// A timer that a thread with a message loop of its own can make fire.
class TQuickBaseTimer : public TTimer {
  MESHLO_CLASS(TQuickBaseTimer, TTimer)
 public:
  static constexpr std::uint32_t TimerMessage = 0x8FFC;  // LParam: the tick

  /// To be offered each message before it is dispatched. True when it was one for the timer, whose OnTimer has run
  /// then, on this thread.
  bool HandleTimerMessage(const TMessage& message);
  /// Of the message that is being handled; else 0.
  static std::int32_t Tick() { return tick_; }

 private:
  static thread_local std::int32_t tick_;  // not in the timer, which its handler may free
};

enum TQuickTimerMode : std::uint8_t { QT_Normal, QT_Video };

class TQuickCustomTimer : public TQuickBaseTimer {
  MESHLO_CLASS(TQuickCustomTimer, TQuickBaseTimer)
 public:
  static std::span<const Property> Published();

  // No effect: timers here are as exact as they can be.
  TQuickTimerMode Mode = QT_Normal;
  int Resolution = -1;  // milliseconds
  bool NoOverflow = false;

  virtual bool Start();
  void Stop() { SetEnabled(false); }
};

class TQuickTimer : public TQuickCustomTimer {
  MESHLO_CLASS(TQuickTimer, TQuickCustomTimer)
};

/// Gives the animation timer of the process an option value, for a timer that is about to go.
void PassToAnimationTimer(std::int32_t value, const TQuickBaseTimer* timer);

}  // namespace meshlo
