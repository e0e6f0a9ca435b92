#include "toolkit/painting/CursorDrag.h"

#include <optional>
#include <utility>

#include "window/Screen.h"
#include "window/WindowApi.h"

namespace meshlo {
namespace {

struct Drag {
  TPoint Return, Last;
  TRect Bounds;  // in which the pointer stays
  bool Touch;
  int Speed;
};
std::optional<Drag> drag;

int Wrapped(int at, int from, int to) { return at < from ? at + to - from : at > to ? at - (to - from) : at; }

}  // namespace

bool StartCursorDrag(TShiftState shift, int touchSpeed) {
  if (drag) return false;
  constexpr int margin = 32;
  const TPoint at = GetCursorPos();
  const TRect area = Screen->MonitorFromPoint(at)->WorkAreaRect();
  const TRect bounds{area.Left + margin, area.Top + margin, area.Right - margin, area.Bottom - margin};
  const bool touch = (shift & (ssExtra1 | ssExtra2)) != 0;
  drag = {at, at, bounds, touch, touch ? touchSpeed : 1};
  ShowCursor(false);
  return true;
}

TPoint GetCursorDragDelta() {
  if (!drag) return {};
  const TPoint at = GetCursorPos();
  const TPoint delta{(drag->Last.X - at.X) * drag->Speed, (drag->Last.Y - at.Y) * drag->Speed};
  drag->Last = at;
  if (drag->Touch) return delta;
  const TRect& bounds = drag->Bounds;
  const TPoint inside{Wrapped(at.X, bounds.Left, bounds.Right), Wrapped(at.Y, bounds.Top, bounds.Bottom)};
  if (inside != at) {
    SetCursorPos(inside.X, inside.Y);
    drag->Last = GetCursorPos();  // some systems do not let us move it
  }
  return delta;
}

TPoint* CursorDragReturn() { return drag ? &drag->Return : nullptr; }

bool EndCursorDrag() {
  if (!drag) return false;
  const Drag ended = *std::exchange(drag, std::nullopt);
  if (!ended.Touch) SetCursorPos(ended.Return.X, ended.Return.Y);
  ShowCursor(true);
  return true;
}

}  // namespace meshlo
