#pragma once

#include "toolkit/painting/QuickTimers.h"

// One timer for what a held button repeats and what happens a moment later. It serves whoever started it last. Main
// thread only.

namespace meshlo {

/// Fires every `milliseconds` until it is cancelled or started anew.
void StartSharedTimer(int milliseconds, const TNotifyEvent& event);
/// Both answer whether the timer ran for that event or object, and leave it alone when it did not.
bool CancelSharedTimer(const TNotifyEvent& event);
bool CancelSharedTimerFor(const TObject* target);

}  // namespace meshlo
