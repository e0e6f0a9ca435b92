#pragma once

#include <QEvent>
#include <QPoint>

namespace meshlo::cocoa {

class View;
class Window;

/// Passes a mouse, wheel, key or gesture event on to the window that it is for. Returns false for other events.
bool HandleInput(Window& surface, QEvent& event);
/// Returns whether input methods compose characters for this window. They do not while it contains a plug-in's editor
/// that listens to keys: the plug-in receives each key and composes characters itself.
bool ComposesCharacters(Window& surface);
/// Updates what QNCurrentEventFlags returns. HandleInput does this for its own events.
void NoteModifiers(Qt::KeyboardModifiers modifiers);
/// Returns the window in which the mouse button that is still held was pressed, or nullptr.
Window* PressedWindow();
/// Returns whether the last mouse event came from a finger on a touch screen.
bool UsesFinger();
/// Sends a mouse move to the window under the pointer. Needed after a dialog: the pointer may now be over another view,
/// and no event has reported it.
void UpdateMouseTarget();
/// Call it if the mouse buttons were released without an event, as at the end of a drag.
void ForgetButtons();
/// Call it when the keyboard focus leaves the program's windows: the releases of held keys are not reported.
void ForgetKeys();
/// Returns the innermost shown view at a position in the window's pixels.
View* ViewAt(Window& surface, const QPoint& position);
/// Returns the position of the pointer on the screen.
QPoint PointerPosition();

}  // namespace meshlo::cocoa
