/*
 * Runs a native timer only while the component is enabled, the interval is positive and a handler
 * is set. The setters all end in UpdateTimer, which replaces the native timer instead of adjusting
 * it.
 */
#include "window/Timer.h"

#include <utility>

namespace meshlo {

MESHLO_DEFINE_CLASS(TTimer)

void TTimer::Destroy() {
  SetEnabled(false);
  Super::Destroy();
}

void TTimer::SetEnabled(bool value) {
  if (enabled_ == value) return;
  enabled_ = value;
  UpdateTimer();
}

void TTimer::SetInterval(int value) {
  if (interval_ == value) return;
  interval_ = value;
  UpdateTimer();
}

void TTimer::SetOnTimer(TNotifyEvent value) {
  // There is no comparison with the old handler, so assigning the same one again also restarts the
  // period.
  onTimer_ = value;
  UpdateTimer();
}

void TTimer::UpdateTimer() {
  if (const BridgeHandle old = std::exchange(timer_, nullptr)) Cocoa.QNObjectDispose(old);
  if (!enabled_ || interval_ < 1 || !onTimer_) return;
  timer_ = Cocoa.QNTimerCreate(interval_);
  ObjectSetEventHandler(timer_, On<&TTimer::HandleEvent>(this));
}

void TTimer::HandleEvent(TEventData& event) {
  if (event.Kind == FiredEvent) Timer();
}

}  // namespace meshlo
