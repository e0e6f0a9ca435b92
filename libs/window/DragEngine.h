#pragma once

#include "bindings/abi/CocoaBridge.h"
#include "window/ControlTypes.h"

// Drags a control with the mouse onto other controls. Only one drag can run at a time, and it receives all mouse events
// of the library's windows. Main thread only.

namespace meshlo {

class TDragObject;

bool IsDragging();
/// Unless `immediate` is set, the drag begins when the mouse has moved `threshold` pixels on one axis.
void StartDrag(TControl* control, bool immediate, int threshold);
/// Ends the drag without a drop.
void CancelDrag();

/// Handles a mouse event during a drag.
void DragWithMouse(const BridgeMouse& mouse, TPoint screenPoint);
/// Cancels the drag if the dragged control was freed.
void CancelOrphanedDrag();
/// Called when a drag object is destroyed.
void DragObjectDestroyed(const TDragObject* object);

}  // namespace meshlo
