#include "toolkit/CursorDrag.h"

#include <optional>
#include <utility>

#include "window/Screen.h"
#include "window/WindowApi.h"

namespace meshlo {
namespace {

struct Drag {
  TPoint Start, Last;
  TRect Bounds;  // in which the pointer stays
  bool Touch;
};
std::optional<Drag> drag;

int Wrapped(int at, int from, int to) { return at < from ? at + to - from : at > to ? at - (to - from) : at; }

}  // namespace

bool StartCursorDrag(TShiftState shift) {
  if (drag) return false;
  constexpr int margin = 32;
  const TPoint at = GetCursorPos();
  const TRect area = Screen->MonitorFromPoint(at)->WorkAreaRect();
  drag = {at,
          at,
          {area.Left + margin, area.Top + margin, area.Right - margin, area.Bottom - margin},
          (shift & (ssExtra1 | ssExtra2)) != 0};
  ShowCursor(false);
  return true;
}

TPoint GetCursorDragDelta() {
  if (!drag) return {};
  const int speed = drag->Touch ? 3 : 1;
  const TPoint at = GetCursorPos();
  const TPoint delta{(drag->Last.X - at.X) * speed, (drag->Last.Y - at.Y) * speed};
  drag->Last = at;
  if (drag->Touch) return delta;
  const TRect& bounds = drag->Bounds;
  drag->Last = {Wrapped(at.X, bounds.Left, bounds.Right), Wrapped(at.Y, bounds.Top, bounds.Bottom)};
  if (drag->Last != at) SetCursorPos(drag->Last.X, drag->Last.Y);
  return delta;
}

bool EndCursorDrag() {
  if (!drag) return false;
  const Drag ended = *std::exchange(drag, std::nullopt);
  if (!ended.Touch) SetCursorPos(ended.Start.X, ended.Start.Y);
  ShowCursor(true);
  return true;
}

}  // namespace meshlo
