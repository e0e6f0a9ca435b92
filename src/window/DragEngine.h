#pragma once

#include "bindings/BridgeObjects.h"
#include "window/ControlTypes.h"

// Drags a control with the mouse onto others, one at a time. While it runs, every mouse event of the library's windows
// comes here. Main thread only.

namespace meshlo {

class TDragObject;

bool IsDragging();
/// Unless it is immediate, the drag waits until the mouse is `threshold` pixels away on one axis.
void StartDrag(TControl* control, bool immediate, int threshold);
/// Nothing is dropped.
void CancelDrag();

/// A mouse event while a drag runs.
void DragWithMouse(const BridgeMouse& mouse, TPoint screenPoint);
/// Both are on their way out.
void ForgetInDrag(const TControl* control);
void ForgetInDrag(const TDragObject* object);

}  // namespace meshlo
