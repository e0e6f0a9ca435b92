#pragma once

#include "bindings/BridgeObjects.h"
#include "window/ControlTypes.h"
#include "window/Messages.h"

// Windows-style functions on top of the host's window library. A window handle is the handle of a view or window, and
// FindControl returns the control behind it. Main thread only, except PostMessage.

namespace meshlo {

/// Returns the state that all modules with the same native application share, such as the captured and hovered
/// controls, the open menu and the current key.
TApplicationGlobalState& GlobalState();

/// Sends the message later, on the main thread, to the target's event handler. The message is dropped if the target was
/// deleted by then. May be called on any thread.
void PostMessage(BridgeHandle target, std::uint32_t message, std::uint64_t wParam = 0, std::int64_t lParam = 0);
/// Returns the message of a Posted event and frees its record.
TMessage TakePostedMessage(TEventData& event);
/// Sends the message to the control behind the handle. Returns the control's result, or 0 if there is no control.
std::int64_t SendMessage(BridgeHandle target, std::uint32_t message, std::uint64_t wParam = 0, std::int64_t lParam = 0);

void SetFocus(BridgeHandle target);
/// Returns the handle of the focused control in the module that owns the native application.
BridgeHandle GetFocus();
BridgeHandle GetParent(BridgeHandle window);
/// Returns whether the control and all its parents are visible.
bool IsWindowVisible(BridgeHandle window);
/// Shows or hides a form. Does nothing for other controls.
void ShowWindow(BridgeHandle window, int command);
constexpr int SW_HIDE = 0, SW_SHOWNORMAL = 1, SW_SHOWMINIMIZED = 2, SW_SHOWMAXIMIZED = 3, SW_SHOWNOACTIVATE = 4,
              SW_SHOWMINNOACTIVE = 7;

/// How a window is shown, and the bounds that it has or will return to.
struct TWindowPlacement {
  int ShowCommand = SW_SHOWNORMAL;  // hidden, normal, minimized or maximized
  TPoint MinPosition, MaxPosition;  // filled in by GetWindowPlacement, ignored by SetWindowPlacement
  TRect NormalPosition;
};
// These two functions return false if there is no control behind the handle.
bool GetWindowPlacement(BridgeHandle window, TWindowPlacement& placement);
bool SetWindowPlacement(BridgeHandle window, const TWindowPlacement& placement);

// These two functions return the client area of the control behind the handle: GetClientRect in the control's own
// coordinates, and GetWindowRect on the screen.
TRect GetClientRect(BridgeHandle window);
TRect GetWindowRect(BridgeHandle window);
// Without a rectangle or region, these two functions invalidate the whole control.
void InvalidateRect(BridgeHandle window, const TRect* rect = nullptr);
void RedrawWindow(BridgeHandle window, RegionHandle region = nullptr);
/// Moves the pixels inside `rect`, without changing any outside `clip`, and invalidates the area that is uncovered.
void ScrollWindow(BridgeHandle window, int dx, int dy, const TRect& rect, const TRect& clip);

BridgeHandle SetCapture(BridgeHandle window);
void ReleaseCapture();
BridgeHandle GetCapture();

TPoint GetCursorPos();
void SetCursorPos(int x, int y);
void ShowCursor(bool show);
void SetCursor(BridgeHandle cursor);
BridgeHandle GetCursor();
void DestroyCursor(BridgeHandle cursor);

/// Key codes for GetKeyState. VK_MENU and its variants are the Alt key.
enum VirtualKey : int {
  VK_LBUTTON = 1,
  VK_RBUTTON = 2,
  VK_CANCEL = 3,
  VK_BACK = 8,
  VK_TAB = 9,
  VK_RETURN = 13,
  VK_SHIFT = 16,
  VK_CONTROL = 17,
  VK_MENU = 18,
  VK_ESCAPE = 27,
  VK_SPACE = 32,
  VK_PRIOR = 33,
  VK_NEXT = 34,
  VK_END = 35,
  VK_HOME = 36,
  VK_LEFT = 37,
  VK_UP = 38,
  VK_RIGHT = 39,
  VK_DOWN = 40,
  VK_EXECUTE = 43,
  VK_INSERT = 45,
  VK_DELETE = 46,
  VK_NUMPAD0 = 96,
  VK_NUMPAD9 = 105,
  VK_F1 = 112,
  VK_F4 = 115,
  VK_F8 = 119,
  VK_LSHIFT = 160,
  VK_RSHIFT = 161,
  VK_LCONTROL = 162,
  VK_RCONTROL = 163,
  VK_LMENU = 164,
  VK_RMENU = 165,
};
/// Returns a negative number while the key or mouse button is down.
std::int16_t GetKeyState(int key);
inline bool IsKeyDown(int key) { return GetKeyState(key) < 0; }
/// Returns the modifier keys and mouse buttons that are down.
TShiftState KeyboardStateToShiftState();

constexpr int SM_CXVSCROLL = 2, SM_CYHSCROLL = 3, SM_CXCURSOR = 13, SM_CYCURSOR = 14, SM_CYVSCROLL = 20,
              SM_CXHSCROLL = 21, SM_CXEDGE = 45, SM_CYEDGE = 46, SM_CXDRAG = 68, SM_CYDRAG = 69;
int GetSystemMetrics(int index);

}  // namespace meshlo
