#pragma once

#include <QEvent>

namespace meshlo::cocoa {

class Window;

/// Passes files and texts that are dragged over a window on to the views under them. False for other events.
bool HandleDrag(Window& surface, QEvent& event);

}  // namespace meshlo::cocoa
