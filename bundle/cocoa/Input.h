#pragma once

#include <QEvent>
#include <QPoint>

namespace meshlo::cocoa {

class View;
class Window;

/// Passes a mouse, wheel, key or gesture event on to the window it belongs to. False for other events.
bool HandleInput(Window& surface, QEvent& event);
/// Of several keys. An editor of a plug-in gets the keys themselves and does that on its own.
bool ComposesCharacters(Window& surface);
/// Where the button that is down was pressed; nullptr while none is.
Window* PressedWindow();
/// After a dialog: the mouse can be over something else than before, which has not heard of it.
void FindMouseAgain();
/// The buttons were released where no window could see it.
void ForgetButtons();
/// The keyboard went elsewhere, and with it the releases of keys that are down.
void ForgetKeys();
/// The deepest shown view there, in the window's pixels.
View* ViewAt(Window& surface, const QPoint& position);
/// The pointer in screen coordinates.
QPoint PointerPosition();

}  // namespace meshlo::cocoa
