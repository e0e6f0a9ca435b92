/*
 * Lends one timer to whoever started it last. Canceling compares the event or its object first, so
 * an earlier user can't stop the timer of a later one.
 */
#include "toolkit/painting/SharedTimer.h"

#include "toolkit/painting/QuickTimers.h"

namespace meshlo {
namespace {

constinit Owned<TQuickTimer> timer;  // exists only while it runs

}  // namespace

void StartSharedTimer(int milliseconds, const TNotifyEvent& event) {
  if (!timer) {
    timer.reset(New<TQuickTimer>(nullptr));
    timer->NoOverflow = true;
  }
  timer->SetInterval(milliseconds);
  timer->SetOnTimer(event);
}

bool CancelSharedTimer(const TNotifyEvent& event) {
  if (!timer || timer->OnTimer() != event) return false;
  timer.reset();
  return true;
}

bool CancelSharedTimerFor(const TObject* target) {
  // Matches the event's object, whichever of its methods is called.
  if (!timer || timer->OnTimer().Self() != target) return false;
  timer.reset();
  return true;
}

}  // namespace meshlo
