#include "toolkit/painting/CursorDrag.h"

#include <cstdlib>
#include <optional>
#include <utility>

#include "window/Screen.h"
#include "window/WindowApi.h"

namespace meshlo {
namespace {

struct Drag {
  TPoint Return, Last;
  TRect Bounds;    // in which the pointer stays
  TPoint Wrapped;  // by how much it was moved to stay there
  bool Touch;
  int Speed;
};
std::optional<Drag> drag;

/// Tablets, virtual machines and remote screens tell where the pointer is, not how far it moved: it is back where it
/// was at once. No hand moves over half of the screen in one step.
int Way(int from, int to, int wrapped) {
  const int way = to - from;
  return 2 * std::abs(way) > wrapped && wrapped > 0 ? way + (way < 0 ? wrapped : -wrapped) : way;
}

int Wrapped(int at, int from, int to) { return at < from ? at + to - from : at > to ? at - (to - from) : at; }

}  // namespace

bool StartCursorDrag(TShiftState shift, int touchSpeed) {
  if (drag) return false;
  constexpr int margin = 32;
  const TPoint at = GetCursorPos();
  const TRect area = Screen->MonitorFromPoint(at)->WorkAreaRect();
  const TRect bounds{area.Left + margin, area.Top + margin, area.Right - margin, area.Bottom - margin};
  const bool touch = (shift & (ssExtra1 | ssExtra2)) != 0;
  drag = {at, at, bounds, {}, touch, touch ? touchSpeed : 1};
  ShowCursor(false);
  return true;
}

TPoint GetCursorDragDelta() {
  if (!drag) return {};
  const TPoint at = GetCursorPos();
  const TRect& bounds = drag->Bounds;
  const TPoint delta{Way(at.X, drag->Last.X, drag->Wrapped.X) * drag->Speed,
                     Way(at.Y, drag->Last.Y, drag->Wrapped.Y) * drag->Speed};
  drag->Last = at;
  if (drag->Touch) return delta;
  const TPoint inside{Wrapped(at.X, bounds.Left, bounds.Right), Wrapped(at.Y, bounds.Top, bounds.Bottom)};
  if (inside != at) {
    SetCursorPos(inside.X, inside.Y);
    drag->Last = inside;
    if (inside.X != at.X) drag->Wrapped.X = bounds.Width();
    if (inside.Y != at.Y) drag->Wrapped.Y = bounds.Height();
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
