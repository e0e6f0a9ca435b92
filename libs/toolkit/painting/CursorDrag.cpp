#include "toolkit/painting/CursorDrag.h"

#include <cmath>
#include <cstdlib>
#include <optional>
#include <utility>

#include "window/Screen.h"

namespace meshlo {
namespace {

struct Drag {
  TPoint Return, Last;
  TRect Bounds;    // the pointer is kept inside
  TPoint Wrapped;  // how far the program has moved the pointer to keep it inside
  bool Touch;
  int Speed;
};
std::optional<Drag> drag;

/// Returns the movement from one position to another. Tablets, virtual machines and remote screens report absolute
/// positions: the pointer immediately returns to where it was before the program moved it. A step of more than half of
/// `wrapped` is such a return, because no hand moves that fast. It is corrected by `wrapped`.
int Movement(int from, int to, int wrapped) {
  const int step = to - from;
  return 2 * std::abs(step) > wrapped && wrapped > 0 ? step + (step < 0 ? wrapped : -wrapped) : step;
}

int Wrapped(int at, int from, int to) { return at < from ? at + to - from : at > to ? at - (to - from) : at; }

/// Returns whether the pointer is still near the last mouse event of the drag. If the program was busy, the user may
/// already have moved on to something else, and the pointer must not jump.
bool IsNearLastEvent(const Drag& drag, TPoint pointer) {
  constexpr int farthest = 32;
  return std::abs(Movement(drag.Last.X, pointer.X, drag.Wrapped.X)) <= farthest &&
         std::abs(Movement(drag.Last.Y, pointer.Y, drag.Wrapped.Y)) <= farthest;
}

/// Returns whether the pointer is at least as near to its return position as to the last mouse event of the drag. If
/// the program was busy, the user may already have moved the pointer back. A pointer that the program has moved to the
/// other side of the screen never counts as returned.
bool HasReturned(const Drag& drag, TPoint pointer) {
  const auto distance = [&](TPoint to) { return std::hypot(pointer.X - to.X, pointer.Y - to.Y); };
  return drag.Wrapped == TPoint{} && distance(drag.Return) <= distance(drag.Last);
}

}  // namespace

bool StartCursorDrag(TShiftState shift, TPoint press, int touchSpeed) {
  if (drag) return false;
  constexpr int margin = 32;
  const TRect bounds = Grown(Screen->MonitorFromPoint(press)->WorkAreaRect(), -margin);
  const bool touch = (shift & (ssTouch | ssPen)) != 0;
  drag = {press, press, bounds, {}, touch, touch ? touchSpeed : 1};
  ShowCursor(false);
  return true;
}

TPoint GetCursorDragDelta(TPoint at) {
  if (!drag) return {};
  const TRect& bounds = drag->Bounds;
  const TPoint delta{Movement(at.X, drag->Last.X, drag->Wrapped.X) * drag->Speed,
                     Movement(at.Y, drag->Last.Y, drag->Wrapped.Y) * drag->Speed};
  drag->Last = at;
  if (drag->Touch) return delta;
  const TPoint now = GetCursorPos();
  if (!IsNearLastEvent(*drag, now)) return delta;
  const TPoint inside{Wrapped(now.X, bounds.Left, bounds.Right), Wrapped(now.Y, bounds.Top, bounds.Bottom)};
  if (inside != now) {
    SetCursorPos(inside.X, inside.Y);
    // The event may have happened before or after an earlier jump of the pointer.
    drag->Last = {inside.X - Movement(at.X, now.X, drag->Wrapped.X), inside.Y - Movement(at.Y, now.Y, drag->Wrapped.Y)};
    if (inside.X != now.X) drag->Wrapped.X = bounds.Width();
    if (inside.Y != now.Y) drag->Wrapped.Y = bounds.Height();
  }
  return delta;
}

TPoint* CursorDragReturn() { return drag ? &drag->Return : nullptr; }

bool EndCursorDrag() {
  if (!drag) return false;
  const Drag ended = *std::exchange(drag, std::nullopt);
  const TPoint now = GetCursorPos();
  if (!ended.Touch && !HasReturned(ended, now) && IsNearLastEvent(ended, now)) {
    // Keep the movement since the last event, because the user may already be on the way to the next drag.
    SetCursorPos(ended.Return.X + Movement(ended.Last.X, now.X, ended.Wrapped.X),
                 ended.Return.Y + Movement(ended.Last.Y, now.Y, ended.Wrapped.Y));
  }
  ShowCursor(true);
  return true;
}

}  // namespace meshlo
