/*
 * Reports each event as not handled and leaves it untouched.
 */
#include "bundle/cocoa/Drag.h"

#include "bundle/cocoa/Window.h"

namespace meshlo::cocoa {

bool HandleDrag(Window&, QEvent&) { return false; }

}  // namespace meshlo::cocoa
