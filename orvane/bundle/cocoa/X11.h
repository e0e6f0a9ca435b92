#pragma once

#include <cstdint>
#include <vector>

using Display = struct _XDisplay;

// The few requests that go directly to the X server. They use a connection of their own, unless they take `qtDisplay`,
// the connection whose events Qt reads. Only X11.cpp includes the Xlib headers, because their macros break other
// headers.

namespace meshlo::cocoa {

inline constexpr int FirstEvdevCode = 8;

bool CanReachX11();
/// Makes the process ignore X errors. By default an error on any connection, such as that of a hosted plug-in, exits
/// the process. Plug-ins may replace the handler, so call this again before one of them opens a window.
void IgnoreX11Errors();
/// Returns the window that has the keyboard focus, followed by all its ancestors.
std::vector<std::uintptr_t> X11FocusChain();
/// `code` is an evdev key code. The X11 code of the same key is higher by FirstEvdevCode.
bool X11KeyIsDown(int code);
/// Returns the milliseconds since the last user input, or -1 while a mouse button is held.
std::int64_t X11IdleTime();
/// Restores the source of a gesture's end. If the X server ends the gesture itself, for example because a menu grabs
/// the pointer, it names the pointer instead of the touchpad, and Qt would crash. `event` is any event of the X server,
/// before Qt handles it.
void RestoreX11Touchpad(void* event);
int X11Socket(Display* qtDisplay);
/// Returns whether any window inside this one listens to keys.
bool X11ListensToKeys(std::uintptr_t window);
/// Returns whether the program that paints inside this window also shows a menu.
bool X11ShowsMenu(std::uintptr_t window);
/// Returns whether another program or a plug-in has grabbed the mouse, as menus of GTK do.
bool X11PointerIsGrabbed();
/// Sends a press or release of a key to the first window inside `window` that listens to keys. Returns false if none
/// does. `key` and `modifiers` are X11 values.
bool SendX11Key(std::uintptr_t window, bool down, std::uint32_t key, std::uint32_t modifiers);
/// Returns the innermost window inside `window` that accepts drops at this point of the screen, or 0.
std::uintptr_t FindX11DropTarget(std::uintptr_t window, int x, int y);
/// Returns the version of the drag-and-drop protocol that the window supports, or 0 if it accepts no drops.
long X11DropVersion(std::uintptr_t window);
/// Returns whether a compositor is running. Without one, windows cannot be translucent.
bool X11Composites();
/// Returns whether a window manager is running, which keeps windows in front of their owners.
bool X11WindowsAreManaged();
struct X11Area {
  int Left, Top, Right, Bottom;
};
/// Returns the area of a monitor that the panels at its edges leave free.
X11Area WithoutX11Panels(X11Area monitor);
/// Returns whether the desktop offers GTK programs a list of settings that contains none.
bool X11SettingsAreEmpty();
/// Sets the color that the window shows until something is painted in it.
void SetX11Background(std::uintptr_t window, std::uint32_t rgb);
/// Notifies the hidden windows inside this one that they are embedded, as the XEmbed protocol requires. Some plug-ins
/// show their window only then.
void ConfirmX11Embedding(std::uintptr_t window);
/// While the window is shown, sends it all mouse events outside of Qt's windows. Other programs' windows, title bars
/// and the desktop do not receive them.
void GrabX11Pointer(Display* qtDisplay, std::uintptr_t window);
void UngrabX11Pointer(Display* qtDisplay);
/// Sends Escape, which closes the window, and Ctrl+S, which saves, to the window even while a window inside it has the
/// keyboard focus.
void GrabX11Shortcuts(Display* qtDisplay, std::uintptr_t window);
/// Sets the window's owner. The window manager keeps the window in front of it.
void SetX11Owner(Display* qtDisplay, std::uintptr_t window, std::uintptr_t owner);
void RaiseX11Window(Display* qtDisplay, std::uintptr_t window);
/// Returns the window's owner, followed by all ancestors of the owner. Empty if the window has none.
std::vector<std::uintptr_t> X11OwnerChain(std::uintptr_t window);
/// Starts to watch for windows that appear on the screen. Returns the socket that becomes readable when one does, or
/// -1. This needs a separate connection: on the one that Qt reads, Qt would mistake messages to the window manager for
/// messages to its own windows.
int WatchX11Windows();
/// Returns the windows that appeared since the last call.
std::vector<std::uintptr_t> NewX11Windows();

}  // namespace meshlo::cocoa
