#pragma once

#include "runtime/Text.h"
#include "window/ControlTypes.h"

namespace meshlo {

/// Ends a press on one control and begins the same press on another, for example when a menu or a dragged control takes
/// over.
void SendMouseButtonMessage(TControl* from, TControl* to, TMouseButton button, TShiftState shift, int x, int y);
/// Sends a mouse move with the current position of the pointer.
void SendMouseMoveAtCursor(TControl* control);

/// Sets the position from which drag distances are measured. With NoDragStart as X, every distance exceeds the
/// threshold.
constexpr int NoDragStart = MaxInt;
void SetDragStartPoint(int x, int y);
/// The scale of the whole interface. Set by the code that scales it.
extern float DisplayScale;
/// Returns whether the mouse has moved further than `threshold` from the start point. -1 is the default distance at the
/// given scale, and any other negative value the system's. A scale of 0 stands for DisplayScale.
bool IsDragThresholdExceeded(int x, int y, int threshold, float scale = 0);
/// Like IsDragThresholdExceeded, but false unless the control has the mouse capture.
bool IsCaptureDragThresholdExceeded(const TControl* control, int x, int y, int threshold, float scale = 0);

/// Shows the busy cursor. Calls can be nested.
void BeginWaitCursor();
void EndWaitCursor();
/// Sets an animation that replaces the busy cursor. `begin` returns whether the animation is shown.
void SetWaitAnimation(bool (*begin)(), void (*end)());

/// Shows a message with the buttons of the MB_ flags, and returns the code of the pressed button. `text` is the title
/// and the message, separated by a bar.
int AppMessageBox(const String& text, int flags);

}  // namespace meshlo
