/*
 * Offers Windows-style functions that either find the control behind a handle and call its
 * methods, or go straight to the native library for the cursor, scrolling and keys. Focus and
 * mouse buttons are read from the state that GlobalState returns, while capture is kept by
 * MouseOwner. Modifier keys combine the native event flags with the shared mouse flags. A posted
 * message lives in a block that PostMessage allocates and TakePostedMessage frees, so the two must
 * agree on the allocator.
 */
#include "window/WindowApi.h"

#include <cstdlib>
#include <new>
#include <utility>

#include "bindings/abi/ScreenMetric.h"
#include "raster/Regions.h"
#include "window/Application.h"
#include "window/MouseOwner.h"
#include "window/Screen.h"

namespace meshlo {
namespace {

// Remembers the last cursor passed to SetCursor, which is what GetCursor returns. The native
// library is not asked.
BridgeHandle currentCursor = nullptr;

TCustomForm* AsForm(TControl* control) {
  return control && control->IsForm ? static_cast<TCustomForm*>(control) : nullptr;
}

BridgeHandle HandleOf(TControl* control) { return control && control->HandleAllocated() ? control->Handle() : nullptr; }

struct ModifierKey {
  int Key;
  std::uint64_t Held;   // the flag of the key in an event
  std::uint64_t Side;   // the flag of the left or right key; 0 for either
  std::uint64_t Mouse;  // the flag of the key in the shared mouse flags
};

// The Control codes follow the Command key. The mouse flags do not tell left from right, so they
// count for the general and the left code only: with MouseFlag::Shift alone, VK_SHIFT and
// VK_LSHIFT are down and VK_RSHIFT is up.
constexpr ModifierKey ModifierKeys[] = {
    {VK_SHIFT, EventFlag::Shift, 0, MouseFlag::Shift},
    {VK_LSHIFT, EventFlag::Shift, EventFlag::LeftShift, MouseFlag::Shift},
    {VK_RSHIFT, EventFlag::Shift, EventFlag::RightShift, 0},
    {VK_CONTROL, EventFlag::Command, 0, MouseFlag::Command},
    {VK_LCONTROL, EventFlag::Command, EventFlag::LeftCommand, MouseFlag::Command},
    {VK_RCONTROL, EventFlag::Command, EventFlag::RightCommand, 0},
    {VK_MENU, EventFlag::Option, 0, MouseFlag::Option},
    {VK_LMENU, EventFlag::Option, EventFlag::LeftOption, MouseFlag::Option},
    {VK_RMENU, EventFlag::Option, EventFlag::RightOption, 0},
};

constexpr std::int64_t MacEscape = 53;
// In 16 bits this is 0xFFFE. The top bit, which means down, is set, and the lowest, which Windows
// uses for toggled keys, is clear.
constexpr std::int16_t KeyDownState = -2;

}  // namespace

// Without an application, callers share a static fallback. Values written to it are not carried
// over to the application's state, and a reference taken earlier keeps pointing to the fallback.
TApplicationGlobalState& GlobalState() {
  static TApplicationGlobalState none{};
  TApplicationGlobalState* state =
      Application && Application->Handle() ? Cocoa.QNApplicationGetGlobalState(Application->Handle()) : nullptr;
  return state ? *state : none;
}

void PostMessage(BridgeHandle target, std::uint32_t message, std::uint64_t wParam, std::int64_t lParam) {
  if (!target || !Cocoa.QNObjectPostCustomEvent) return;
  // Allocated with malloc because TakePostedMessage releases the block with free. If there is no
  // memory, the message is dropped silently.
  void* block = std::malloc(sizeof(BridgeMessage));
  if (!block) return;
  const BridgeHandle application = Application ? Application->Handle() : nullptr;
  Cocoa.QNObjectPostCustomEvent(application, target, new (block) BridgeMessage{message, 0, wParam, lParam, 0});
}

TMessage TakePostedMessage(TEventData& event) {
  const auto& posted = event.As<BridgeMessage>();
  const TMessage message{posted.Msg, 0, posted.WParam, posted.LParam, 0};
  // The fields were copied first, since posted refers to the event's record. Clearing Payload
  // keeps the event from pointing at freed memory.
  std::free(std::exchange(event.Payload, nullptr));
  return message;
}

std::int64_t SendMessage(BridgeHandle target, std::uint32_t message, std::uint64_t wParam, std::int64_t lParam) {
  TControl* control = FindControl(target);
  return control ? control->Perform(message, wParam, lParam) : 0;
}

void SetFocus(BridgeHandle target) {
  if (target) SendMessage(target, WM_SETFOCUS);
}

BridgeHandle GetFocus() {
  const TScreen* screen = GlobalState().Screen;
  if (!screen) screen = Screen;
  if (!screen) return nullptr;
  // The active control decides even if it has no view: the result is then null, and the active
  // form is not asked.
  if (screen->ActiveControl) return HandleOf(screen->ActiveControl);
  return screen->ActiveForm ? HandleOf(screen->ActiveForm->ActiveControl()) : nullptr;
}

BridgeHandle GetParent(BridgeHandle window) {
  const TControl* control = FindControl(window);
  return control && control->Parent() ? control->Parent()->GetHandle() : nullptr;
}

bool IsWindowVisible(BridgeHandle window) {
  for (TControl* control = FindControl(window); control; control = control->Parent()) {
    if (!control->Visible()) return false;
  }
  return true;
}

void ShowWindow(BridgeHandle window, int command) {
  TCustomForm* form = AsForm(FindControl(window));
  if (!form) return;
  if (command == SW_HIDE) return form->Hide();
  const bool quietly = command == SW_SHOWNOACTIVATE || command == SW_SHOWMINNOACTIVE;
  // The flag is changed only around Show. Quiet commands switch it off, while other commands leave
  // it as it is, so they never make a form activate that would not do so by itself.
  const DeletionSafeDuring activates(form, form->ActivatesWhenShown, form->ActivatesWhenShown && !quietly);
  form->Show();
}

bool GetWindowPlacement(BridgeHandle window, TWindowPlacement& placement) {
  TControl* control = FindControl(window);
  if (!control) return false;
  const TCustomForm* form = AsForm(control);
  const TWindowState state = form ? form->WindowState() : wsNormal;
  // Without a form, state is wsNormal, so the null pointer is not used here. A maximized form that
  // has no restored bounds yet reports its current ones.
  const bool hasNormalBounds = state == wsMaximized && !form->RestoredBounds().Empty();
  placement.NormalPosition = hasNormalBounds ? form->RestoredBounds() : control->BoundsRect();
  placement.MinPosition = placement.MaxPosition = {placement.NormalPosition.Left, placement.NormalPosition.Top};
  // Hidden takes precedence over the window state: a hidden maximized form reports SW_HIDE.
  placement.ShowCommand = !control->Visible()    ? SW_HIDE
                          : state == wsMinimized ? SW_SHOWMINIMIZED
                          : state == wsMaximized ? SW_SHOWMAXIMIZED
                                                 : SW_SHOWNORMAL;
  return true;
}

bool SetWindowPlacement(BridgeHandle window, const TWindowPlacement& placement) {
  TControl* control = FindControl(window);
  if (!control) return false;
  TCustomForm* form = AsForm(control);
  // A maximized form still fills its monitor. It takes these bounds when it is restored.
  if (form && form->WindowState() == wsMaximized) {
    form->SetRestoredBounds(placement.NormalPosition);
  } else {
    control->SetBoundsRect(placement.NormalPosition);
  }
  control->SetVisible(placement.ShowCommand != SW_HIDE);
  if (!form) return true;
  // The state changes after the bounds are stored, so a maximized form that returns to normal
  // already has its new restored bounds. Other commands, including SW_HIDE, leave the state alone.
  if (placement.ShowCommand == SW_SHOWNORMAL) form->SetWindowState(wsNormal);
  if (placement.ShowCommand == SW_SHOWMINIMIZED) form->SetWindowState(wsMinimized);
  if (placement.ShowCommand == SW_SHOWMAXIMIZED) form->SetWindowState(wsMaximized);
  return true;
}

TRect GetClientRect(BridgeHandle window) {
  TControl* control = FindControl(window);
  return control ? control->GetClientRect() : TRect();
}

TRect GetWindowRect(BridgeHandle window) {
  TControl* control = FindControl(window);
  if (!control) return {};
  const TPoint origin = control->GetClientOrigin();
  // Moves the client area to its place on the screen: (0, 0, 200, 100) with the origin (50, 80)
  // becomes (50, 80, 250, 180).
  return control->GetClientRect().Moved(origin.X, origin.Y);
}

void InvalidateRect(BridgeHandle window, const TRect* rect) {
  TControl* control = FindControl(window);
  if (control) rect ? control->InvalidateViewRect(*rect) : control->Invalidate();
}

void RedrawWindow(BridgeHandle window, RegionHandle region) {
  if (!region) return InvalidateRect(window);
  // Unlike a null region, which stands for the whole control, a region without rectangles
  // invalidates nothing.
  for (const TRect& rect : GetRegionRects(region)) InvalidateRect(window, &rect);
}

void ScrollWindow(BridgeHandle window, int dx, int dy, const TRect& rect, const TRect& clip) {
  const std::int32_t from[] = {rect.Left, rect.Top, rect.Right, rect.Bottom};
  const std::int32_t inside[] = {clip.Left, clip.Top, clip.Right, clip.Bottom};
  // The record refers to the two local arrays, so it is valid only during the call below and must
  // not be kept by the receiver.
  const BridgeScroll scroll{dx, dy, from, inside, BridgeScroll::Invalidate};
  ObjectSetPropPointer(window, ViewProp::Scroll, &scroll);
}

BridgeHandle SetCapture(BridgeHandle window) {
  // Read before the owner changes, so the caller can restore the earlier capture. The result is
  // null if that control has no view.
  const BridgeHandle before = HandleOf(MouseOwner::Control());
  MouseOwner::SetControl(FindControl(window));
  return before;
}

void ReleaseCapture() { MouseOwner::Clear(); }

BridgeHandle GetCapture() {
  const BridgeHandle control = HandleOf(MouseOwner::Control());
  // Falls back to the form that owns the mouse when no control with a view does.
  return control ? control : HandleOf(MouseOwner::Form());
}

TPoint GetCursorPos() {
  BridgePoint point;
  Cocoa.QNScreenGetCursorPos(&point);
  return NSPointToPoint(point);
}

void SetCursorPos(int x, int y) { Cocoa.QNScreenSetCursorPos(x, y); }
void ShowCursor(bool show) { Cocoa.QNCursorShow(show); }

void SetCursor(BridgeHandle cursor) {
  Cocoa.QNCursorActivate(cursor);
  currentCursor = cursor;
}

BridgeHandle GetCursor() { return currentCursor; }

void DestroyCursor(BridgeHandle cursor) {
  // Keeps GetCursor from returning a handle that has been disposed of.
  if (cursor == currentCursor) currentCursor = nullptr;
  if (cursor) Cocoa.QNObjectDispose(cursor);
}

std::int16_t GetKeyState(int key) {
  // Escape is no modifier, so its key is queried directly. The result differs from KeyDownState,
  // so callers should test the sign, as IsKeyDown does.
  if (key == VK_ESCAPE) return Cocoa.QNKeyIsDown(MacEscape) ? -1 : 0;
  const std::uint32_t mouse = GlobalState().MouseFlags;
  if (key == VK_LBUTTON) return mouse & MouseFlag::Left ? KeyDownState : 0;
  if (key == VK_RBUTTON) return mouse & MouseFlag::Right ? KeyDownState : 0;
  std::uint64_t held = 0;
  if (!Cocoa.QNCurrentEventFlags(&held)) return 0;
  for (const ModifierKey& modifier : ModifierKeys) {
    if (modifier.Key != key) continue;
    // A side code needs both flags. With the right Shift key held, VK_SHIFT and VK_RSHIFT are
    // down, but VK_LSHIFT is not, unless the mouse flags contain Shift.
    const bool down = (held & modifier.Held) && (!modifier.Side || (held & modifier.Side));
    return down || (mouse & modifier.Mouse) ? KeyDownState : 0;
  }
  // Keys outside the table, such as VK_TAB, count as up even while they are held.
  return 0;
}

// Asks GetKeyState for each key, so ssCtrl here means that Command is down.
TShiftState KeyboardStateToShiftState() {
  constexpr std::pair<int, TShiftState> keys[] = {
      {VK_SHIFT, ssShift}, {VK_CONTROL, ssCtrl}, {VK_MENU, ssAlt}, {VK_LBUTTON, ssLeft}, {VK_RBUTTON, ssRight}};
  TShiftState shift = 0;
  for (const auto& [key, state] : keys) {
    if (IsKeyDown(key)) shift |= state;
  }
  return shift;
}

int GetSystemMetrics(int index) {
  switch (index) {
    case SM_CXCURSOR:
    case SM_CYCURSOR:
      return 16;
    case SM_CXEDGE:
    case SM_CYEDGE:
    case SM_CXDRAG:
    case SM_CYDRAG:
      return 1;
    case SM_CXVSCROLL:
    case SM_CYHSCROLL:
    case SM_CYVSCROLL:
    case SM_CXHSCROLL:
      // One native width serves both directions and also the length of the arrow buttons.
      return static_cast<int>(Cocoa.QNScreenGetMetric(ScreenMetric::ScrollBarWidth));
    default:
      // An index that is not listed gives 0, which callers cannot tell from a real size of 0.
      return 0;
  }
}

}  // namespace meshlo
