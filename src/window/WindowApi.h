#pragma once

#include "bindings/BridgeObjects.h"
#include "window/ControlTypes.h"
#include "window/Messages.h"

// Windows-style services over the host's window library. A window handle is the handle of a view or window; the
// control behind it is found with FindControl. Main thread only, except PostMessage.

namespace meshlo {

/// What all modules over one application object share: capture, hover, open menu, the key being handled.
TApplicationGlobalState& GlobalState();

/// The target's event handler gets the message later, on the main thread; it is dropped when the target is gone by
/// then. Any thread.
void PostMessage(BridgeHandle target, std::uint32_t message, std::uint64_t wParam = 0, std::int64_t lParam = 0);
/// The message of a Posted event. Its record is freed.
TMessage TakePostedMessage(TEventData& event);
/// The answer of the control behind the handle, 0 without one.
std::int64_t SendMessage(BridgeHandle target, std::uint32_t message, std::uint64_t wParam = 0, std::int64_t lParam = 0);

void SetFocus(BridgeHandle target);
/// The handle of the focused control of the module that owns the application.
BridgeHandle GetFocus();
BridgeHandle GetParent(BridgeHandle window);
/// False when the control or one of its parents is hidden.
bool IsWindowVisible(BridgeHandle window);
/// Only for forms.
void ShowWindow(BridgeHandle window, int command);
constexpr int SW_HIDE = 0, SW_SHOWNORMAL = 1, SW_SHOWMINIMIZED = 2, SW_SHOWMAXIMIZED = 3, SW_SHOWNOACTIVATE = 4,
              SW_SHOWMINNOACTIVE = 7;

/// How a window is shown, and the bounds that it has or goes back to.
struct TWindowPlacement {
  int ShowCommand = SW_SHOWNORMAL;  // hidden, normal, minimised or maximised
  TPoint MinPosition, MaxPosition;  // told only
  TRect NormalPosition;
};
/// Both are false when no control is behind the handle.
bool GetWindowPlacement(BridgeHandle window, TWindowPlacement& placement);
bool SetWindowPlacement(BridgeHandle window, const TWindowPlacement& placement);

/// The client area of the control behind the handle, in its own coordinates and on the screen.
TRect GetClientRect(BridgeHandle window);
TRect GetWindowRect(BridgeHandle window);
/// Without a rectangle or region all of it.
void InvalidateRect(BridgeHandle window, const TRect* rect = nullptr);
void RedrawWindow(BridgeHandle window, RegionHandle region = nullptr);
/// Moves the pixels inside `rect`, of which nothing leaves `clip`, and paints anew what is uncovered.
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

/// The keys as GetKeyState takes them: the control keys read Command and the menu keys Option.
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
/// Negative while the key or mouse button is down.
std::int16_t GetKeyState(int key);
inline bool IsKeyDown(int key) { return GetKeyState(key) < 0; }
/// The modifier keys and mouse buttons that are down.
TShiftState KeyboardStateToShiftState();

constexpr int SM_CXVSCROLL = 2, SM_CYHSCROLL = 3, SM_CXCURSOR = 13, SM_CYCURSOR = 14, SM_CYVSCROLL = 20,
              SM_CXHSCROLL = 21, SM_CXEDGE = 45, SM_CYEDGE = 46, SM_CXDRAG = 68, SM_CYDRAG = 69;
int GetSystemMetrics(int index);

}  // namespace meshlo
