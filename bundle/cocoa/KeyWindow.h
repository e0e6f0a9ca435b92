#pragma once

namespace meshlo::cocoa {

class Window;

// The key window: the one that gets the keys. The bridge decides it itself, because platforms differ in which window
// they activate, and some activate none.

Window* KeyWindow();
/// Tells both windows before it returns, and asks the window system for the keyboard.
void SetKeyWindow(Window* window);
/// The window is hidden or gone: the visible one that was key before takes over.
void LeaveKeyWindow(Window& window);
void ForgetKeyWindow(Window& window);
/// After a dialog of the platform.
void ReclaimKeyboard();
/// Follows the window system when the user changes to another window or program.
void WatchNativeFocus();
bool ApplicationIsActive();
/// The program is about to end: open menus close, which have a loop of their own.
void Deactivate();

}  // namespace meshlo::cocoa
