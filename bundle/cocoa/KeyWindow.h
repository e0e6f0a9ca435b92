#pragma once

namespace meshlo::cocoa {

class Window;

// The key window receives the keys. The bridge chooses it itself, because platforms differ in which window they
// activate, and some activate none.

Window* KeyWindow();
/// Notifies both windows before it returns, and requests the keyboard focus from the window system.
void SetKeyWindow(Window* window);
/// Makes the last visible window that was key before the key window again. Called when `window` is hidden.
void LeaveKeyWindow(Window& window);
void ForgetKeyWindow(Window& window);
/// Requests the keyboard focus for the key window again, as after one of Qt's dialogs.
void ReclaimKeyboard();
/// Starts to follow the window system when the user changes to another window or program.
void WatchNativeFocus();
bool ApplicationIsActive();
/// Makes the program inactive before it exits. This closes open menus, which have a run loop of their own.
void Deactivate();

}  // namespace meshlo::cocoa
