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
/// Ends the drag of a control that is no more.
void EndDragOfFreed();
/// The object is on its way out.
void ForgetInDrag(const TDragObject* object);

}  // namespace meshlo
