#pragma once

#include "runtime/Event.h"

// One timer for the auto-repeat of held buttons and for short delays. Each start replaces the previous event. Main
// thread only.

namespace meshlo {

/// Calls `event` every `milliseconds`, until the timer is canceled or started again.
void StartSharedTimer(int milliseconds, const TNotifyEvent& event);
// Both stop the timer if it runs for that event or object, and return whether it did.
bool CancelSharedTimer(const TNotifyEvent& event);
bool CancelSharedTimerFor(const TObject* target);

}  // namespace meshlo
