/*
 * Draws a small map of the scene and lets the user scroll the scene, or move and resize the map,
 * with the mouse. UpdateLayout derives the size from the content, and Place keeps the map inside
 * the parking area and anchors it to the nearest edges. A press chooses what is dragged, MouseMove
 * applies the movement, and MouseUp snaps to a corner or treats an unmoved press as a click.
 * Painting and hit tests both use ToMinimap, so they agree on where the frames are.
 */
#include "editor/Minimap.h"

#include <algorithm>
#include <cmath>

#include "editor/PanZoomScene.h"
#include "platform/Numbers.h"
#include "toolkit/painting/CursorDrag.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TMinimap)

namespace {

constexpr TPixel Background = 0xFF303030, Border = 0xFF202030;
constexpr TPixel ViewFill = 0xFF3795DA, ViewFrame = 0xFF3A9DE6, PastFrame = 0xFF205780;
constexpr int Faint = 40, Shown = 100;  // alpha values, out of 256

int BaseSize(TMinimapSize size) { return size == TMinimapSize::Large ? 150 : size == TMinimapSize::Medium ? 100 : 64; }

bool IsRight(TMinimapCorner corner) {
  return corner == TMinimapCorner::TopRight || corner == TMinimapCorner::BottomRight;
}
bool IsBottom(TMinimapCorner corner) {
  return corner == TMinimapCorner::BottomRight || corner == TMinimapCorner::BottomLeft;
}
TMinimapCorner CornerAt(bool right, bool bottom) {
  if (bottom) return right ? TMinimapCorner::BottomRight : TMinimapCorner::BottomLeft;
  return right ? TMinimapCorner::TopRight : TMinimapCorner::TopLeft;
}

}  // namespace

void TMinimap::Create(TPanZoomScene& scene) {
  Super::Create(scene.Owner());
  scene_ = &scene;
  SetBorderStyle(TQuickBorderStyle::bsNone);
  SetCaptionHeight(0);
  SetScrollOptions(0);
  SetTransparent(true);
  QuickCanvas().DispMetrics = &scene.DispMetrics();
  const int size = DispMetrics().ScaleFloor(BaseSize(sizeMode_));
  SetBounds(0, 0, size, size);
  OnMouseEnter = OnMouseLeave = On<&TMinimap::HoverChanged>(this);
}

void TMinimap::Resize() {
  Super::Resize();
  Invalidate();
}

// --- Size and place

void TMinimap::Command(TMinimapCommand command) {
  switch (command) {
    case mcTopLeft:
    case mcTopRight:
    case mcBottomRight:
    case mcBottomLeft:
      // The corner commands must keep the order of TMinimapCorner, whose values are one higher.
      // The size commands below have the same values as TMinimapSize.
      SetCorner(static_cast<TMinimapCorner>(command + 1));
      break;
    case mcTiny:
    case mcMedium:
    case mcLarge:
      SetSizeMode(static_cast<TMinimapSize>(command));
      break;
    case mcNextSize:
      SetVisible(true);
      // Large, and sizes that were set by hand or restored, continue with Tiny.
      SetSizeMode(sizeMode_ == TMinimapSize::Tiny     ? TMinimapSize::Medium
                  : sizeMode_ == TMinimapSize::Medium ? TMinimapSize::Large
                                                      : TMinimapSize::Tiny);
      break;
    case mcToggleShown:
      SetVisible(!Visible());
      break;
  }
  OnChange(this);
}

TRect TMinimap::ParkingArea() const {
  // The area is in the coordinates of the scene's parent, as the bounds of the minimap are. It
  // leaves out a margin at the left and top, and the scroll bars at the right and bottom.
  const TRect view = scene_->GetViewRect().Moved(scene_->Left(), scene_->Top());
  const int margin = scene_->EdgeMargin();
  return {view.Left + margin, view.Top + margin, view.Right - scene_->ScrollerSize(VerticalAxis),
          view.Bottom - scene_->ScrollerSize(HorizontalAxis)};
}

TMinimapCorner TMinimap::AnchoredCorner() const {
  return CornerAt((Anchors() & akRight) != 0, (Anchors() & akBottom) != 0);
}

void TMinimap::Place(int left, int top) {
  const TRect area = ParkingArea();
  // std::clamp would not allow an area smaller than the minimap, where the upper limit is below
  // the lower one. Here, the right and bottom edges win in that case.
  left = std::min(std::max(left, area.Left), area.Right - Width());
  top = std::min(std::max(top, area.Top), area.Bottom - Height());
  // The center decides: in an area from 0 to 1000, a minimap 100 wide is anchored to the right if
  // its left edge is beyond 450.
  const bool right = left + Width() / 2 > area.Left + area.Width() / 2;
  const bool bottom = top + Height() / 2 > area.Top + area.Height() / 2;
  SetAnchors((right ? akRight : akLeft) | (bottom ? akBottom : akTop));  // first, because this can move the minimap
  SetBounds(left, top, Width(), Height());
}

void TMinimap::PlaceInCorner(TMinimapCorner corner) {
  const TRect area = ParkingArea();
  // The right or bottom edge of the area is too far for the upper left corner of the minimap.
  // Place moves it back by the size of the minimap.
  Place(IsRight(corner) ? area.Right : area.Left, IsBottom(corner) ? area.Bottom : area.Top);
}

void TMinimap::SetCorner(TMinimapCorner value) {
  corner_ = value;
  // Free only ends the parking; the minimap stays where it is.
  if (value != TMinimapCorner::Free) PlaceInCorner(value);
}

void TMinimap::SetSizeMode(TMinimapSize value) {
  sizeMode_ = value;
  UpdateLayout();
}

void TMinimap::SetSize(int width, int height) {
  const int min = DispMetrics().ScaleFloor(64), max = DispMetrics().ScaleFloor(180);
  SetBounds(Left(), Top(), std::clamp(width, min, max), std::clamp(height, min, max));
}

void TMinimap::Restore(const TRect& bounds, TMinimapSize size, TMinimapCorner corner, bool visible) {
  SetVisible(visible);
  // The mode is set directly, because SetSizeMode would do the layout before the saved size and
  // corner are known. SetSize limits the saved size to the range for the current scale.
  sizeMode_ = size == TMinimapSize::ByHand ? TMinimapSize::Restored : size;
  SetSize(bounds.Width(), bounds.Height());
  corner_ = corner;
  if (corner == TMinimapCorner::Free) Place(bounds.Left, bounds.Top);
  UpdateLayout();
  OnChange(this);
}

void TMinimap::UpdateLayout() {
  const TRect& content = scene_->ContentBounds();
  // Without content there is no aspect ratio, and the division below would fail. Size and place
  // stay as they are.
  if (content.Height() <= 0) return;
  // Modes below Tiny keep the current size, so the order of the enumeration matters.
  if (sizeMode_ >= TMinimapSize::Tiny) {
    const int base = DispMetrics().ScaleFloor(BaseSize(sizeMode_));
    const double aspect = double(content.Width()) / content.Height();
    // The shorter side gets the base size. At a scale of 1, Medium shows content of 1600 x 1200 as
    // 133 x 100. For 600 x 1200, it would be 100 x 200, which SetSize limits to 100 x 180.
    SetSize(RoundToInt(aspect >= 1 ? base * aspect : base), RoundToInt(aspect >= 1 ? base : base / aspect));
  }
  const TRect area = ParkingArea();
  const TRect bounds = BoundsRect();
  // A free minimap stays in its place while it fits into the area. If it no longer fits, it is
  // moved inside and then parked in the nearest corner, so it is not free anymore.
  if (corner_ != TMinimapCorner::Free) {
    PlaceInCorner(corner_);
  } else if (Intersection(bounds, area) != bounds) {
    Place(bounds.Left, bounds.Top);  // other edges may be nearer now
    SetCorner(AnchoredCorner());
  }
  Invalidate();
}

// --- The mouse

TMinimapCorner TMinimap::HandleAt(TPoint p) const {
  const int handle = DispMetrics().ScaleTextFloor(16);
  const bool left = p.X < handle, right = p.X >= Width() - handle;
  const bool top = p.Y < handle, bottom = p.Y >= Height() - handle;
  return (left || right) && (top || bottom) ? CornerAt(right, bottom) : TMinimapCorner::Free;
}

/// Returns what a press at the point drags. While the scene shows all content, the frame of the view covers the minimap
/// but cannot move, so the press moves or resizes the minimap.
TMinimap::TDrag TMinimap::DragAt(TPoint p) const {
  const bool scrolls = scene_->Scrolls(HorizontalAxis) || scene_->Scrolls(VerticalAxis);
  // Where the frame of the view covers a corner handle, the frame wins.
  if (scrolls && ToMinimap(scene_->GetZoomRects().Current).Contains(p)) return TDrag::View;
  return HandleAt(p) == TMinimapCorner::Free ? TDrag::Move : TDrag::Resize;
}

bool TMinimap::DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) {
  return scene_->DoMouseWheel(shift, wheelDelta, mousePos);
}

void TMinimap::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  if (button == mbLeft) {
    handle_ = HandleAt({x, y});
    drag_ = DragAt({x, y});
    pendingMove_ = {};
    viewStart_ = {scene_->HPos(), scene_->VPos()};
    moved_ = false;
    // DraggedPoint depends on the kind of drag and on the handle, so both must be set before.
    dragStart_ = DraggedPoint();
    StartCursorDrag(shift, ClientToScreen({x, y}));
  }
  Super::MouseDown(button, shift, x, y);
}

void TMinimap::MouseMove(TShiftState shift, int x, int y) {
  Super::MouseMove(shift, x, y);
  if (drag_ == TDrag::None) {
    const TMinimapCorner handle = HandleAt({x, y});
    const bool falling = handle == TMinimapCorner::TopLeft || handle == TMinimapCorner::BottomRight;
    return SetCursor(DragAt({x, y}) != TDrag::Resize ? crDefault : falling ? crSizeNWSE : crSizeNESW);
  }
  const TPoint delta = GetCursorDragDelta(ClientToScreen({x, y}));
  const int dx = -delta.X, dy = -delta.Y;
  if (dx == 0 && dy == 0) return;
  // From now on, MouseUp does not take the press for a click, even if the pointer returns to its
  // start.
  moved_ = true;
  // When the pointer turns back from an edge, it first has to return to where the edge stopped the minimap.
  pendingMove_ = {pendingMove_.X + dx, pendingMove_.Y + dy};
  if (drag_ == TDrag::View) return DragView();
  // Otherwise, the next UpdateLayout would put the minimap back into its corner.
  corner_ = TMinimapCorner::Free;
  if (drag_ == TDrag::Resize) return DragSize(dx, dy);
  const TPoint before{Left(), Top()};
  Place(before.X + pendingMove_.X, before.Y + pendingMove_.Y);
  // Only the part that the edge held back remains. If the minimap is 10 from the left edge and the
  // pointer moves 30 to the left, 20 remain. Moving 15 back leaves 5, and the minimap still rests
  // at the edge.
  pendingMove_ = {pendingMove_.X - (Left() - before.X), pendingMove_.Y - (Top() - before.Y)};
}

void TMinimap::DragSize(int dx, int dy) {
  const TRect before = BoundsRect(), area = ParkingArea();
  const bool right = IsRight(handle_), bottom = IsBottom(handle_);
  TRect wanted = before;
  (right ? wanted.Right : wanted.Left) += dx;
  (bottom ? wanted.Bottom : wanted.Top) += dy;
  // The dragged corner cannot leave the parking area.
  wanted = Intersection(wanted, area);
  sizeMode_ = TMinimapSize::ByHand;
  SetSize(wanted.Width(), wanted.Height());
  // The corner opposite the handle stays fixed. This uses the actual size, because SetSize may
  // have limited the wanted one: with the right edge at 300 and a width limited to 64, the left
  // edge is at 236.
  Place(right ? before.Left : before.Right - Width(), bottom ? before.Top : before.Bottom - Height());
}

/// Scrolls the scene so that the frame of the view stays under the pointer.
void TMinimap::DragView() {
  // The whole movement since the press is added to the scroll position at the press, so rounding
  // errors do not add up. With a minimap scale of 0.1 and a zoom of 2, moving the frame by 5
  // pixels scrolls by 100.
  const TPointF scale = Scale();
  scene_->ScrollToXY(viewStart_.X + RoundToInt(static_cast<float>(pendingMove_.X) * scene_->ZoomX() / scale.X),
                     viewStart_.Y + RoundToInt(static_cast<float>(pendingMove_.Y) * scene_->ZoomY() / scale.Y));
}

TPoint TMinimap::DraggedPoint() const {
  // Returns the dragged corner, the upper left corner of the minimap or that of the view's frame,
  // in the coordinates of the parent. MouseUp compares it with the point at the press.
  const TRect bounds = BoundsRect();
  if (drag_ == TDrag::Resize)
    return {IsRight(handle_) ? bounds.Right : bounds.Left, IsBottom(handle_) ? bounds.Bottom : bounds.Top};
  if (drag_ == TDrag::Move) return {bounds.Left, bounds.Top};
  const TRect view = ToMinimap(scene_->GetZoomRects().Current);
  return {bounds.Left + view.Left, bounds.Top + view.Top};
}

void TMinimap::SnapToCorner() {
  constexpr double near = 12;
  const TMinimapCorner corner = AnchoredCorner();
  const TRect area = ParkingArea();
  const int dx = IsRight(corner) ? area.Right - Left() - Width() : Left() - area.Left;
  const int dy = IsBottom(corner) ? area.Bottom - Top() - Height() : Top() - area.Top;
  // The distance is diagonal: 8 and 8 pixels give 11.3 and snap, 8 and 10 give 12.8 and do not.
  if (std::hypot(dx, dy) < near) SetCorner(corner);
}

void TMinimap::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  Super::MouseUp(button, shift, x, y);
  if (button != mbLeft || drag_ == TDrag::None) return;
  if (moved_ && drag_ == TDrag::Move) SnapToCorner();
  // This must come before the end of the drag and the reset of drag_, on which DraggedPoint
  // depends. If the minimap was moved 20 to the right, the return point moves 20 to the right too.
  if (TPoint* back = CursorDragReturn()) {
    // The pointer reappears on what it has dragged.
    const TPoint at = DraggedPoint();
    *back = {back->X + at.X - dragStart_.X, back->Y + at.Y - dragStart_.Y};
  }
  EndCursorDrag();
  drag_ = TDrag::None;
  // Only a press that was neither moved nor canceled counts as a click. On the frame of the
  // current or the previous view, it switches the zoom back.
  if (moved_ || TPoint{x, y} == CanceledPress) return;
  const TPanZoomScene::TViews views = scene_->GetZoomRects();
  if (ToMinimap(views.Current).Contains({x, y}) || ToMinimap(views.Previous).Contains({x, y})) scene_->ZoomBack();
}

// --- Painting

TRect TMinimap::ContentRect() const {
  const int inset = DispMetrics().ScaleFloor(4);
  return Grown(GetLocalRect(this), -inset);
}

TPointF TMinimap::Scale() const {
  const TRect in = ContentRect(), &content = scene_->ContentBounds();
  // The map starts at the origin of the scene, so the right and bottom edges count, not the width
  // and height. The minimum of 1 prevents a division by zero. The axes have their own scales,
  // because limiting the size can change the aspect ratio.
  return {static_cast<float>(in.Width()) / static_cast<float>(std::max(content.Right, 1)),
          static_cast<float>(in.Height()) / static_cast<float>(std::max(content.Bottom, 1))};
}

TRect TMinimap::ToMinimap(const TRectF& r) const {
  const TRect in = ContentRect();
  const TPointF scale = Scale();
  const int left = in.Left + RoundToInt(r.Left * scale.X), top = in.Top + RoundToInt(r.Top * scale.Y);
  // The size is rounded apart from the position, so a frame does not grow and shrink by a pixel
  // while it moves.
  return {left, top, left + RoundToInt((r.Right - r.Left) * scale.X), top + RoundToInt((r.Bottom - r.Top) * scale.Y)};
}

void TMinimap::PaintBackground() {
  TDIB& image = *QuickCanvas().DIB;
  const TRect all = GetLocalRect(this);
  const int line = RoundUpToInt(DispMetrics().ScaleFloat(2));
  const int radius = DispMetrics().ScaleFloor(3);
  image.FillRectAlpha(Grown(all, -line), Background, MouseInControl() ? 235 : 180);
  image.FrameRoundRect(all, radius, line, Border, 250);

  const TSceneHit& hover = scene_->Hover();
  for (const auto& item : scene_->Items()) {
    const bool hovered = hover.Part == ItemPart && hover.Object == item.get();
    TLook look{hovered ? 0xFFEEE0E0 : 0xFF888080, 220};
    // The handler can replace the default color and alpha, including those of the hovered item.
    OnGetItemColor(*item, look);
    TRect mark = ToMinimap(item->Extent());
    // Items that would be narrower or lower than a pixel stay visible.
    mark.Right = std::max(mark.Right, mark.Left + 1);
    mark.Bottom = std::max(mark.Bottom, mark.Top + 1);
    mark = Intersection(mark, ContentRect());  // captions may extend beyond the origin of the content
    image.FillRoundRect(mark, 1, look.Color, look.Alpha);
  }
  const auto drawView = [&](const TRectF& view, int alpha, TPixel frame) {
    const TRect r = Intersection(ToMinimap(view), ContentRect());
    if (r.Empty()) return;
    image.FillRectAlpha(Grown(r, -1), ViewFill, alpha);
    image.FrameRoundRect(r, 2, 1, frame, 256);
  };
  const TPanZoomScene::TViews views = scene_->GetZoomRects();
  const bool showsAll = scene_->IsFitAllOnTop();
  // The current view is painted last, over the previous one. While it shows all content, it is as
  // faint as the previous one.
  drawView(views.Previous, Faint, PastFrame);
  drawView(views.Current, showsAll ? Faint : Shown, showsAll ? PastFrame : ViewFrame);
}

}  // namespace meshlo
