/*
 * Hands mouse messages from control to control, measures drag distances and changes the pointer
 * while the program is busy. The start of a drag, the count of nested waits and the cursor to
 * restore are module variables that the functions share. Until SetDragStartPoint is called,
 * distances are measured from NoDragStart.
 */
#include "window/MouseHelp.h"

#include <cmath>
#include <cstdlib>
#include <utility>

#include "window/Application.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

namespace meshlo {

float DisplayScale = 1;

namespace {

TPoint dragStart{NoDragStart, 0};

constexpr TCursor BusyCursor = 213;
int waiting = 0;
TCursor cursorBefore = crDefault;
bool animated = false;
bool (*beginAnimation)() = nullptr;
void (*endAnimation)() = nullptr;

}  // namespace

void SendMouseButtonMessage(TControl* from, TControl* to, TMouseButton button, TShiftState shift, int x, int y) {
  // Indexed by the button, so the order must match the values of TMouseButton.
  static constexpr std::uint64_t buttons[] = {MouseFlag::Left, MouseFlag::Right, MouseFlag::Middle, MouseFlag::Back,
                                              MouseFlag::Forward};
  const std::uint32_t offset = MouseButtonOffset(button);
  const std::uint64_t keys =
      MouseButtonParam(button, buttons[button] | (shift & ssCtrl ? MouseFlag::Command : 0) |
                                   (shift & ssShift ? MouseFlag::Shift : 0) | (shift & ssAlt ? MouseFlag::Option : 0));
  // Converted before the release is sent, because a handler of the release can move or delete
  // `from`.
  const TPoint screen = from->ClientToScreen({x, y});
  from->Perform(WM_LBUTTONUP + offset, keys, PointToLParam({x, y}));
  if (to) to->Perform(WM_LBUTTONDOWN + offset, keys, PointToLParam(to->ScreenToClient(screen)));
}

void SendMouseMoveAtCursor(TControl* control) {
  control->Perform(WM_MOUSEMOVE, 0, PointToLParam(control->ScreenToClient(GetCursorPos())));
}

void SetDragStartPoint(int x, int y) { dragStart = {x, y}; }

bool IsDragThresholdExceeded(int x, int y, int threshold, float scale) {
  // Subtracted to round down. With exactly 0.5, an odd whole number would become the even one below.
  constexpr double JustBelowHalf = 0.49999996;
  const int usual = static_cast<int>(std::nearbyint(8.0 * (scale > 0 ? scale : DisplayScale) - JustBelowHalf));
  const int dx = threshold >= 0 ? threshold : threshold == -1 ? usual : GetSystemMetrics(SM_CXDRAG);
  const int dy = threshold >= 0 ? threshold : threshold == -1 ? usual : GetSystemMetrics(SM_CYDRAG);
  // Uses 64 bits, because subtracting a negative position from NoDragStart would overflow an int.
  return std::abs(std::int64_t{dragStart.X} - x) > dx || std::abs(std::int64_t{dragStart.Y} - y) > dy;
}

bool IsCaptureDragThresholdExceeded(const TControl* control, int x, int y, int threshold, float scale) {
  return GetCaptureControl() == control && IsDragThresholdExceeded(x, y, threshold, scale);
}

void SetWaitAnimation(bool (*begin)(), void (*end)()) {
  beginAnimation = begin;
  endAnimation = end;
}

void BeginWaitCursor() {
  // The count rises even without a Screen, so that each call still pairs with its EndWaitCursor.
  // Two nested pairs count 1, 2, 1, 0, and just the outermost calls touch the cursor.
  if (waiting++ > 0 || !Screen) return;
  cursorBefore = Screen->Cursor();
  animated = beginAnimation && beginAnimation();
  Screen->SetCursor(animated ? crArrow : BusyCursor);
}

void EndWaitCursor() {
  // A call without a matching BeginWaitCursor is ignored, so the count can't become negative.
  if (waiting == 0 || --waiting > 0 || !Screen) return;
  if (std::exchange(animated, false) && endAnimation) endAnimation();
  Screen->SetCursor(cursorBefore);
}

int AppMessageBox(const String& text, int flags) {
  return Application ? Application->MessageBox(GetLongHint(text), GetShortHint(text), flags) : 0;
}

}  // namespace meshlo
