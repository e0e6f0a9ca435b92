/*
 * Runs timer handlers from a thread's own message loop, and forwards an option to the animation
 * timer.
 */
#include "toolkit/painting/QuickTimers.h"

#include "runtime/Scope.h"
#include "toolkit/look/AnimationTimer.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickBaseTimer)
MESHLO_DEFINE_CLASS(TQuickCustomTimer)
MESHLO_DEFINE_CLASS(TQuickTimer)

constinit thread_local std::int32_t TQuickBaseTimer::tick_ = 0;

bool TQuickBaseTimer::HandleTimerMessage(const TMessage& message) {
  if (message.Msg != TimerMessage) return false;
  // The tick is set only while the handler runs. Nothing after Timer() may touch a member, because
  // the object may be gone by then.
  const During ticking(tick_, static_cast<std::int32_t>(message.LParam));
  Timer();
  return true;
}

std::span<const Property> TQuickCustomTimer::Published() {
  static constexpr Property list[] = {
      PublishedField<&TQuickCustomTimer::Mode>("Mode"),
      PublishedField<&TQuickCustomTimer::Resolution>("Resolution"),
      PublishedField<&TQuickCustomTimer::NoOverflow>("NoOverflow"),
  };
  return list;
}

// This version has no way to fail. Being virtual, it lets a subclass report a failure.
bool TQuickCustomTimer::Start() {
  SetEnabled(true);
  return true;
}

void PassToAnimationTimer(std::int32_t value, const TQuickBaseTimer*) { SetAnimationTimerOption(0, value); }

}  // namespace meshlo
