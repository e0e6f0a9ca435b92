/*
 * When painting begins, limits the canvas to the client rectangle of its control.
 */
#include "window/ControlCanvas.h"

#include "window/Control.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TControlCanvas)

void TControlCanvas::SetHandle(TPaintContext* value) {
  if (value && Control) ClipRect = Control->GetClientRect();
  Super::SetHandle(value);
}

}  // namespace meshlo
