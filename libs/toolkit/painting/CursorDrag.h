#pragma once

#include "window/WindowApi.h"

// Drags that are not limited by the edges of the screen: the pointer is hidden, and only its movement counts. There is
// one drag at a time. Main thread only.

namespace meshlo {

/// Starts a drag at the position of the press. Returns false if another drag is active. If `shift` reports touch or a
/// pen, the program cannot move the pointer, and all movement is multiplied by `touchSpeed`.
bool StartCursorDrag(TShiftState shift, TPoint press = GetCursorPos(), int touchSpeed = 3);
/// Returns the movement since the last call, positive to the left and upwards. `at` is the position of the mouse event,
/// which may be handled so late that the pointer is somewhere else now.
TPoint GetCursorDragDelta(TPoint at = GetCursorPos());
/// Returns the screen position where the mouse pointer will reappear, which is initially where the drag began. The
/// caller may change it. Returns nullptr without a drag.
TPoint* CursorDragReturn();
/// Ends the drag and shows the pointer again. A mouse pointer moves to CursorDragReturn, plus any movement since the
/// last event of the drag. It stays where it is after a long movement, or if the user has already moved it back.
/// Returns false without a drag.
bool EndCursorDrag();

}  // namespace meshlo
