#pragma once

namespace meshlo::cocoa {

class Window;

// The key window receives the keys. The bridge chooses it itself, because platforms differ in which window they
// activate, and some activate none.

Window* KeyWindow();
/// Notifies both windows before it returns, and requests the keyboard focus from the window system.
void SetKeyWindow(Window* window);
/// Passes the keys back to the visible window that was key before. Called when `window` is hidden.
void LeaveKeyWindow(Window& window);
void ForgetKeyWindow(Window& window);
/// Requests the keyboard focus for the key window again, for example after one of Qt's menus.
void ReclaimKeyboard();
/// From now on, updates the key window when the user changes to another window or program.
void WatchNativeFocus();
bool ApplicationIsActive();
/// Makes the program inactive before it exits. Open menus then close: their run loops would keep the program running.
void Deactivate();

}  // namespace meshlo::cocoa
