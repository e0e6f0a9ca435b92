#pragma once

#include "window/ControlTypes.h"

// Drags that no edge of the screen ends: the pointer is hidden and only its movement counts. One at a time. Main thread
// only.

namespace meshlo {

/// `shift` tells touch and pen, whose pointer cannot be moved by us and whose way counts `touchSpeed` times. False
/// while another drag runs.
bool StartCursorDrag(TShiftState shift, int touchSpeed = 3);
/// The way since the last call, positive to the left and upwards.
TPoint GetCursorDragDelta();
/// Where on the screen the pointer will come back; nullptr without a drag.
TPoint* CursorDragReturn();
/// The pointer is back, where the drag began or CursorDragReturn says. False when there was none.
bool EndCursorDrag();

}  // namespace meshlo
