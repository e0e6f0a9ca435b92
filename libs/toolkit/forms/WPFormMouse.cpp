#include <algorithm>
#include <cmath>

#include "toolkit/forms/WPForm.h"
#include "window/DockForm.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

// How the mouse moves and resizes forms that draw their own frame.

namespace meshlo {
namespace {

// Indexed by edge: 1 for left or 2 for right, plus 3 for top or 6 for bottom, and 0 for no edge.
// The bottom right corner is 2 + 6 = 8 and gets crSizeNWSE.
constexpr TCursor EdgeCursors[] = {crDefault,  crSizeWE, crSizeWE,   crSizeNS,  crSizeNWSE,
                                   crSizeNESW, crSizeNS, crSizeNESW, crSizeNWSE};

}  // namespace

TCustomWPForm::TZone TCustomWPForm::BorderHitTest(int x, int y) {
  TZone zone;
  zone.Nothing = !MovesByInnerArea();
  const TRect inner = GetInnerRect();
  if (!IsSizeable() || FrameMargins() == TRect() || inner.Contains({x, y})) return zone;
  const int corner = DispMetrics().ScaleFloor(12);
  const int width = inner.Width(), height = inner.Height();
  // How far a corner zone reaches along each side. The limit of a quarter leaves room for plain
  // edges on small forms: an inner width of 40 gives 10, even where `corner` is 12.
  const int across = std::min(width / 4, corner), down = std::min(height / 4, corner);
  x -= inner.Left;
  y -= inner.Top;
  int edge = 0;
  // An axis whose minimum and maximum size agree adds nothing, so a corner then acts as the plain
  // edge of the other axis.
  if (MinSize().X != MaxSize().X) edge = x >= width - across ? 2 : x < across ? 1 : 0;
  if (MinSize().Y != MaxSize().Y) edge += y >= height - down ? 6 : y < down ? 3 : 0;
  if (edge != 0) zone = {static_cast<TFormEdge>(edge), false, false};
  zone.Grip = x >= width - across && y >= height - down;
  return zone;
}

void TCustomWPForm::BeginDrag(TControl* source, TShiftState shift, int x, int y, TFormEdge edge) {
  if (drag_ != TDrag::None || (Options & wpNoMoveResize)) return;
  const TPoint pointer = source->ClientToScreen({x, y});
  dragAnchor_ = {pointer.X - Left(), pointer.Y - Top()};
  if (edge == TFormEdge::Move) {
    if (!(Options & wpMovable) || WindowState() != wsNormal) return;
    // Touch moves the form at once. A mouse press is only armed, so that a click with a slight
    // tremble doesn't move the form.
    drag_ = shift & ssTouch ? TDrag::Moving : TDrag::Armed;
  } else {
    if (!IsSizeable()) return;
    const int index = static_cast<int>(edge);
    // The anchor becomes the pointer's distance from the held edge. A form at 100 that is 300 wide
    // and pressed at 398 gets 298 - 300 = -2, so a pointer at 450 later puts the right edge at
    // 452.
    if (index % 3 == 2) dragAnchor_.X -= Width();
    if (index >= 6) dragAnchor_.Y -= Height();
    drag_ = TDrag::Resizing;
    zone_ = edge;
    SetHovered(true);
    SetCursor(EdgeCursors[index]);
    meshlo::SetCursor(Screen->GetCursors(Cursor()));  // a quick press may come before any mouse move
  }
  SetQuickCapture(this);
}

void TCustomWPForm::DragResize(TControl* source, TShiftState shift, int x, int y) {
  if (drag_ == TDrag::None) return;
  const TPoint pointer = source->ClientToScreen({x, y});
  const TPoint at{pointer.X - dragAnchor_.X, pointer.Y - dragAnchor_.Y};
  if (drag_ == TDrag::Armed) {
    if (std::max(std::abs(at.X - Left()), std::abs(at.Y - Top())) < ScaledTwoPixels) return;
    drag_ = TDrag::Moving;
  }
  if (drag_ == TDrag::Moving) {
    const TPoint snapped = SnapPosition(at);
    return SetBounds(snapped.X, snapped.Y, Width(), Height());
  }
  const int edge = static_cast<int>(zone_);
  TRect rect = BoundsRect();
  if (edge % 3 == 1) rect.Left = at.X;
  if (edge % 3 == 2) rect.Right = at.X;
  if (edge >= 3 && edge <= 5) rect.Top = at.Y;
  if (edge >= 6) rect.Bottom = at.Y;
  // Only corners give a square. The height follows the width, and the horizontal edge opposite the
  // held corner stays in place.
  if (shift & ssShift) {
    if (zone_ == TFormEdge::BottomLeft || zone_ == TFormEdge::BottomRight) rect.Bottom = rect.Top + rect.Width();
    if (zone_ == TFormEdge::TopLeft || zone_ == TFormEdge::TopRight) rect.Top = rect.Bottom - rect.Width();
  }
  SnapRect(zone_, rect);
  // A form that floats in a window fills it. The window moves instead of the form.
  const TWatch window(dynamic_cast<TCustomDockForm*>(HostDockSite()));
  const TPoint moved = window ? TPoint{rect.Left - Left(), rect.Top - Top()} : TPoint();
  // If the left edge is dragged 10 pixels to the left, the window moves by -10 and Left() stays
  // the same. The anchor must shift by -10 too, or the next mouse move would count those pixels
  // again.
  dragAnchor_ = {dragAnchor_.X + moved.X, dragAnchor_.Y + moved.Y};
  SetBoundsRect(rect.Moved(-moved.X, -moved.Y));
  if (window) window->SetBounds(window->Left() + moved.X, window->Top() + moved.Y, window->Width(), window->Height());
}

void TCustomWPForm::EndDrag() {
  // The state is reset first, so a nested call caused by the steps below finds nothing left to
  // end.
  const TDrag drag = std::exchange(drag_, TDrag::None);
  if (drag == TDrag::None) return;
  if (drag == TDrag::Resizing) {
    SetCursor(crDefault);
    SetHovered(false);
    SaveRestoreSize();
  }
  ReleaseQuickCapture(this);
}

void TCustomWPForm::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  if (button == mbLeft && !((shift & ssDouble) && (shift & ssTouch))) {
    const TZone zone = BorderHitTest(x, y);
    if (zone.Grip && RolledUp()) {
      SetRolledUp(false);
    } else if (!zone.Nothing) {
      BeginDrag(this, shift, x, y, zone.Edge);
    }
  }
  Super::MouseDown(button, shift, x, y);
}

void TCustomWPForm::MouseMove(TShiftState shift, int x, int y) {
  // Moving or resizing can run other code that destroys the form, so the watch is tested before
  // the inherited handler is called.
  const TControlWatch self(this);
  if (drag_ != TDrag::None) {
    DragResize(this, shift, x, y);
  } else if (!(Options & wpNoMoveResize) && FrameMargins() != TRect()) {
    const TZone zone = BorderHitTest(x, y);
    const bool onBorder = zone.Edge != TFormEdge::Move;
    if (onBorder) zone_ = zone.Edge;
    SetCursor(EdgeCursors[static_cast<int>(zone.Edge)]);
    SetHovered(onBorder);
  }
  if (self) Super::MouseMove(shift, x, y);
}

void TCustomWPForm::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  EndDrag();
  Super::MouseUp(button, shift, x, y);
}

}  // namespace meshlo
