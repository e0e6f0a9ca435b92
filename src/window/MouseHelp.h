#pragma once

#include "runtime/Text.h"
#include "window/ControlTypes.h"

namespace meshlo {

/// Ends a press on one control and begins the same on another, as when a menu or a dragged control takes over.
void SendMouseButtonMessage(TControl* from, TControl* to, TMouseButton button, TShiftState shift, int x, int y);
/// As if the mouse had moved to where it is.
void SendMouseMoveAtCursor(TControl* control);

/// Where a drag may begin; NoDragStart in X for nowhere.
constexpr int NoDragStart = MaxInt;
void SetDragStartPoint(int x, int y);
/// The scale of the interface as a whole, from whoever scales it.
extern float DisplayScale;
/// Whether the mouse went further than `threshold` since. -1 is the usual distance at the scale given, any other
/// negative value the system's. The scale 0 stands for that of the whole interface.
bool IsDragThresholdExceeded(int x, int y, int threshold, float scale = 0);
/// The same for the control that has the mouse capture; false for all others.
bool IsCaptureDragThresholdExceeded(const TControl* control, int x, int y, int threshold, float scale = 0);

/// Shows that the program is busy; the calls nest.
void BeginWaitCursor();
void EndWaitCursor();
/// An animation in place of the busy cursor, from whoever draws it. `begin` answers whether it is shown.
void SetWaitAnimation(bool (*begin)(), void (*end)());

/// A message with a title, separated by a bar, with MB_ flags; returns the pressed button's code.
int AppMessageBox(const String& text, int flags);

}  // namespace meshlo
