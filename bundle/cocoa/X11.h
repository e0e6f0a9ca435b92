#pragma once

#include <cstdint>
#include <vector>

using Display = struct _XDisplay;

// The few things that are asked of the X server directly. They use a connection of their own, unless they are given the
// one whose events Qt reads. The Xlib headers stay in X11.cpp, since their macros break others.

namespace meshlo::cocoa {

inline constexpr int FirstEvdevCode = 8;

bool CanReachX11();
/// An error of any connection in the process, also a hosted plug-in's, would end it otherwise. Plug-ins may replace
/// the handler, so call this again before one of them opens a window.
void SurviveX11Errors();
/// The window that has the keyboard, and all around it.
std::vector<std::uintptr_t> X11FocusChain();
/// `code` as evdev counts; X11 counts the same keys from FirstEvdevCode.
bool X11KeyIsDown(int code);
/// Of the user, in milliseconds; negative while a button is held.
std::int64_t X11IdleTime();
int X11Socket(Display* qtDisplay);
/// Some window inside does.
bool X11ListensToKeys(std::uintptr_t window);
/// A press or release of a key, for the first window inside that listens to keys. False when none does. `key` and
/// `modifiers` as X11 counts them.
bool SendX11Key(std::uintptr_t window, bool down, std::uint32_t key, std::uint32_t modifiers);
/// The innermost window inside that takes drops at this point of the screen; 0 for none.
std::uintptr_t FindX11DropTarget(std::uintptr_t window, int x, int y);
/// Whether somebody mixes the pixels of windows. Else there are no translucent ones.
bool X11Composites();
/// There is a window manager that keeps windows over their owners.
bool X11WindowsAreManaged();
struct X11Area {
  int Left, Top, Right, Bottom;
};
/// What the panels at its edges leave of a monitor.
X11Area WithoutX11Panels(X11Area monitor);
/// What shows in a window until somebody paints.
void SetX11Background(std::uintptr_t window, std::uint32_t rgb);
/// While the window is shown it gets the mouse wherever no window of Qt's is: on those of other programs, on title bars
/// and on the desktop, which hear nothing of it.
void GrabX11Pointer(Display* qtDisplay, std::uintptr_t window);
/// Escape, which closes the window, and Ctrl+S, which saves, go to the window also while one inside it has the
/// keyboard.
void GrabX11Shortcuts(Display* qtDisplay, std::uintptr_t window);
/// The window manager keeps the window over its owner.
void SetX11Owner(Display* qtDisplay, std::uintptr_t window, std::uintptr_t owner);
/// The owner that somebody gave to the window, and all around it.
std::vector<std::uintptr_t> X11OwnerChain(std::uintptr_t window);
/// The socket of a connection that hears of each window that appears on the screen; -1 for none. Qt's own must not: it
/// would take what is sent to the window manager for orders to its windows.
int WatchX11Windows();
/// Those that appeared since the last call.
std::vector<std::uintptr_t> NewX11Windows();

}  // namespace meshlo::cocoa
