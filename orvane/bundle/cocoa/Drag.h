#pragma once

#include <QEvent>

namespace meshlo::cocoa {

class Window;

/// Passes files and text that are dragged over a window on to the view under the pointer. Returns false for other
/// events.
bool HandleDrag(Window& surface, QEvent& event);

}  // namespace meshlo::cocoa
