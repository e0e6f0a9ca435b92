/*
 * Maps a zoomable layout to the client area and remembers views to return to. Scene coordinates
 * are multiplied by the zoom of each axis, then shifted by margin and scroll position; items keep
 * their pixel size, which is why the fitting and overlap calculations treat positions and extents
 * separately. The top of history_ stands for the current view: RecordView overwrites it on
 * scrolling, except while ShowRect and AnimationStep are moving to a stored view. The entry FitAll
 * marks a view that is computed from the content rather than stored.
 */
#include "editor/PanZoomScene.h"

#include <algorithm>
#include <cmath>

#include "platform/Numbers.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/UISettings.h"
#include "window/MouseHelp.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TPanZoomScene)

constexpr float MaxZoom = 10;

void TPanZoomScene::Create(TComponent* owner) {
  Super::Create(owner);
  Touch.InteractiveGestures = igZoom | igPan;
  // The history starts with an entry, so RecordView has one to replace from the beginning.
  history_.Push(FitAll);
  minimap_ = New<TMinimap>(*this);
  // Reports the destruction of the minimap by others, upon which Notification clears the pointer.
  FreeNotification(minimap_);
}

void TPanZoomScene::Destroy() {
  // The timer must not call this object once its destruction has begun.
  UnregisterAnimation(Animate, this);
  FreeAndNil(minimap_);
  Super::Destroy();
}

void TPanZoomScene::Notification(TComponent* component, ComponentOperation operation) {
  Super::Notification(component, operation);
  if (operation == ComponentOperation::Remove && component == minimap_) minimap_ = nullptr;
}

void TPanZoomScene::SetParent(TWinControl* value) {
  Super::SetParent(value);
  // The minimap is a sibling of the scene, not a child, so it has to follow each change of parent.
  if (minimap_) minimap_->SetParent(value);
}

void TPanZoomScene::Resize() {
  // Resizing can run code that destroys this control. `self` is tested before any member is
  // touched again.
  const TControlWatch self(this);
  Super::Resize();
  if (self && minimap_) minimap_->UpdateLayout();
}

void TPanZoomScene::SetViewActive(bool value) {
  Super::SetViewActive(value);
  ApplyPendingView();
  minimap_->UpdateLayout();
}

void TPanZoomScene::UpdateHint() {
  Super::UpdateHint();
  ApplyPendingView();
  // During a capture the flag stays set, so the update is made up for later.
  if (!hoverOutdated_ || GetCaptureControl()) return;
  hoverOutdated_ = false;
  // Content can move under a mouse that stands still. The simulated move lets the control find out
  // what is under the cursor now.
  if (TControl* control = GlobalState().MouseControl; ContainsControl(control)) SendMouseMoveAtCursor(control);
}

void TPanZoomScene::ViewChanged() {
  hoverOutdated_ = true;
  if (minimap_) minimap_->Invalidate();
}

void TPanZoomScene::SetOptions(TSceneOptions value) {
  options_ = value;
  SetScrollOptions(sbScrollChildren | sbInvalidate | sbPan | sbInertia | sbParentAlphaAlt);
  Invalidate();
}

TRect TPanZoomScene::GetContentClientRect() {
  const TRect view = GetViewRect();
  return {view.Left + MarginX, view.Top + MarginY, view.Right - MarginX, view.Bottom - MarginY};
}

TRect TPanZoomScene::DragArea() { return Grown(GetViewRect(), -EdgeMargin()); }

TRectF TPanZoomScene::ClientRectToScene(const TRectF& r) const {
  const TPoint scroll = ScrollOffset();
  // Reverses the mapping of the layout. With a scroll offset of -200, a margin of 50 and a zoom of
  // 2, client position 150 becomes (150 + 200 - 50) / 2 = 150.
  const auto x = [&](float at) { return (at - static_cast<float>(scroll.X + MarginX)) / ZoomX(); };
  const auto y = [&](float at) { return (at - static_cast<float>(scroll.Y + MarginY)) / ZoomY(); };
  return {x(r.Left), y(r.Top), x(r.Right), y(r.Bottom)};
}

TRectF TPanZoomScene::VisibleSceneRect() { return ClientRectToScene(ToRectF(GetContentClientRect())); }

/// Returns the zoom range of each axis. Fitting is the largest zoom that shows all content. Min is the smaller of
/// Fitting and 1. Items do not shrink with the zoom, so the room that the last items need is subtracted first.
TPanZoomScene::TZoomRanges TPanZoomScene::ZoomRanges() {
  const TRect area = GetContentClientRect();
  const auto range = [&](float TPointF::*axis, int room, float TRectF::*end) {
    // At least 1, so that a tiny window does not lead to a zoom of 0.
    const auto whole = static_cast<float>(std::max(room, 1));
    float fitting = MaxZoom, first = Limit, last = 0;
    for (const auto& item : Items()) {
      // `reach` is how far the item extends beyond its position; it keeps its size when the zoom
      // falls below 1.
      const float at = item->Position().*axis, reach = item->Extent().*end - at;
      const float zoom = whole / (at + reach);
      // Below 1 only the position shrinks. With 500 pixels, a position of 800 and a reach of 50,
      // the plain ratio is 0.59, but the item fits at (500 - 50) / 800 = 0.5625. From 1 on, the
      // reach is counted as growing too, as in UpdateScrollRanges.
      fitting = std::min(fitting, zoom >= 1 ? zoom : std::max(whole - reach, 1.f) / at);
      first = std::min(first, at);
      last = std::max(last, at);
    }
    if (last - first < 1) fitting = std::min(fitting, 1.f);  // zooming cannot spread items that are in one line
    return TZoomRange{std::min(fitting, 1.f), fitting};
  };
  return {range(&TPointF::X, area.Width(), &TRectF::Right), range(&TPointF::Y, area.Height(), &TRectF::Bottom)};
}

void TPanZoomScene::ZoomAt(TPointF point, TPointF factor) {
  const TZoomRanges ranges = ZoomRanges();
  // A zoom that is already outside the range can only come back, step by step.
  const auto zoomed = [](float zoom, float by, const TZoomRange& range) {
    // With a minimum of 0.5 and a current zoom of 0.3, a factor of 0.9 changes nothing, while 1.1
    // leads to 0.33.
    return std::clamp(zoom * by, std::min(zoom, range.Min), std::max(zoom, MaxZoom));
  };
  const TRectF at{point.X, point.Y, point.X, point.Y};
  const TRectF before = ClientRectToScene(at);
  SetZoom(zoomed(ZoomX(), factor.X, ranges.X), zoomed(ZoomY(), factor.Y, ranges.Y));
  const TRectF after = ClientRectToScene(at);
  // Scrolls by the distance that the scene point has moved away from `point`. At zoom 2, a shift
  // from 100 to 50 in the scene requires 100 pixels. Position and scene point are both read after
  // SetZoom, so they match even if it scrolls.
  ScrollToXY(HPos() + RoundToInt((before.Left - after.Left) * ZoomX()),
             VPos() + RoundToInt((before.Top - after.Top) * ZoomY()));
}

void TPanZoomScene::ShowRect(bool animate, const TRectF& rect) {
  constexpr float visible = 10;  // the smallest movement that is worth an animation, in pixels
  animateFrom_ = VisibleSceneRect();
  animateTo_ = rect;
  animatePos_ = 0;
  const auto moves = [](float a, float b) { return std::abs(a - b) > visible; };
  const bool far = moves(animateFrom_.Left, rect.Left) || moves(animateFrom_.Top, rect.Top) ||
                   moves(animateFrom_.Right, rect.Right) || moves(animateFrom_.Bottom, rect.Bottom);
  // A step of 0.1 takes about ten frames; a step of 1 reaches the target in a single call.
  animateStep_ = animate && FancyAnimationsLevel >= 2 && far ? 0.1f : 1;
  // Needed for the immediate change too: it keeps RecordView from replacing the history entry with
  // an intermediate view.
  animating_ = true;
  if (animateStep_ < 1) {
    RegisterAnimation(Animate, this, true);
  } else {
    AnimationStep();
  }
}

void TPanZoomScene::AnimationStep() {
  // The limit makes the last step end on the target despite rounding errors in the sum.
  animatePos_ = std::min(animatePos_ + animateStep_, 1.f);
  const auto between = [t = animatePos_](float a, float b) { return a + (b - a) * t; };
  ApplyVisibleRect({between(animateFrom_.Left, animateTo_.Left), between(animateFrom_.Top, animateTo_.Top),
                    between(animateFrom_.Right, animateTo_.Right), between(animateFrom_.Bottom, animateTo_.Bottom)});
  if (animatePos_ < 1) return;
  // Reached after the last scroll, so the entry on top of the history is still the one that was
  // asked for.
  UnregisterAnimation(Animate, this);
  animating_ = false;
  ViewChanged();
}

void TPanZoomScene::ApplyVisibleRect(const TRectF& r) {
  const float width = r.Right - r.Left, height = r.Bottom - r.Top;
  // Keeps the zoom from becoming infinite or extreme; such a rectangle leaves the view as it is.
  if (width <= 1 || height <= 1) return;
  const TRect view = GetContentClientRect();
  SetZoom(static_cast<float>(view.Width()) / width, static_cast<float>(view.Height()) / height);
  // The scroll position is in pixels of the new zoom, so SetZoom has to come first.
  ScrollToXY(RoundToInt(r.Left * ZoomX()), RoundToInt(r.Top * ZoomY()));
}

void TPanZoomScene::ZoomToContent(bool animate) {
  const TRect area = GetContentClientRect();
  const TZoomRanges ranges = ZoomRanges();
  // ApplyVisibleRect divides the area by this rectangle, which yields exactly the fitting zoom.
  ShowRect(animate, {0, 0, static_cast<float>(area.Width()) / ranges.X.Fitting,
                     static_cast<float>(area.Height()) / ranges.Y.Fitting});
}

void TPanZoomScene::BringContentIntoView() {
  const TZoomRanges ranges = ZoomRanges();
  const TPointF apart = MinZoomWithoutOverlap();
  // Limits the zoom to the range, then raises it until items no longer overlap, but for that
  // purpose not beyond 1. A zoom of 0.4 in a range of 0.3 to 0.8 becomes 0.6 if the items need
  // 0.6.
  SetZoom(std::max(std::clamp(ZoomX(), ranges.X.Min, ranges.X.Fitting), std::min(apart.X, 1.f)),
          std::max(std::clamp(ZoomY(), ranges.Y.Min, ranges.Y.Fitting), std::min(apart.Y, 1.f)));
  ScrollToXY(0, 0);
}

void TPanZoomScene::SeparateItems() {
  const TPointF apart = MinZoomWithoutOverlap();
  if (apart.X <= ZoomX() && apart.Y <= ZoomY()) return;
  // The zoom below scrolls and thereby overwrites the top entry. The additional entry takes that
  // change, and the view before it remains underneath.
  history_.Push(VisibleSceneRect());  // for ZoomBack
  // An axis with enough room gets the factor 1, so separating items does not shrink anything.
  ZoomAt({static_cast<float>(MarginX), static_cast<float>(MarginY)},
         {std::max(apart.X / ZoomX(), 1.f), std::max(apart.Y / ZoomY(), 1.f)});
}

/// Returns the least zoom of each axis at which no items cover each other. For each pair it is enough if the items are
/// apart along one axis; the axis that needs the smaller zoom is used.
TPointF TPanZoomScene::MinZoomWithoutOverlap() const {
  constexpr float max = 2;  // items that need more were placed over each other
  const auto wireRoom = static_cast<float>(DispMetrics().ScaleFloor(12));
  struct TSpan {
    float At, From, To;
  };
  const auto needed = [](const TSpan& a, const TSpan& b) {
    // Adds up the sides that face each other and divides by the distance of the positions. If a at
    // 100 ends at 140 and b at 150 begins at 120, they need (40 + 30) / 50 = 1.4. Items at the
    // same position need an infinite zoom, so the other axis decides.
    const float room = a.At < b.At ? a.To - a.At + b.At - b.From : b.To - b.At + a.At - a.From;
    return room / std::abs(a.At - b.At);
  };
  const auto across = [&](const TSceneItem& item) {
    return TSpan{item.Position().X, item.Extent().Left, item.Extent().Right + wireRoom};
  };
  const auto down = [](const TSceneItem& item) {
    return TSpan{item.Position().Y, item.Extent().Top, item.Extent().Bottom};
  };
  TPointF min;
  for (const auto& one : Items()) {
    for (const auto& other : Items()) {
      // Stopping at the item itself visits each pair once.
      if (one == other) break;
      const float x = needed(across(*one), across(*other)), y = needed(down(*one), down(*other));
      if (std::min(x, y) > max) continue;
      float& zoom = x < y ? min.X : min.Y;
      // An axis has to satisfy its most demanding pair, hence the maximum over pairs of the
      // smaller need.
      zoom = std::max(zoom, std::min(x, y));
    }
  }
  return min;
}

void TPanZoomScene::ToggleZoomAll(bool toAll) {
  if (!toAll) return ZoomBack();
  if (IsFitAllOnTop() && history_.Count() > 0) return;
  history_.Push(FitAll);
  ZoomToContent(true);
}

void TPanZoomScene::ZoomBack() {
  if (!CanZoomBack()) return;
  if (IsFitAllOnTop()) {
    // Removing the entry for the whole content uncovers the view that was shown before it.
    history_.Pop();
  } else {
    // Swapping keeps both views, so calling this again returns to the first one.
    history_.SwapTop();
    // This entry has no rectangle of its own; the content may have changed, so the fit is computed
    // anew.
    if (IsFitAllOnTop()) return ZoomToContent(true);
  }
  ShowRect(true, history_.Peek());
}

TPanZoomScene::TViews TPanZoomScene::GetZoomRects() const {
  // Skips the entry for the whole content, so that the two views below it are returned.
  const int first = IsFitAllOnTop() ? 1 : 0;
  return {history_.Peek(first), history_.Peek(first + 1)};
}

void TPanZoomScene::RecordView() {
  // Scrolling by hand replaces even an entry for the whole content, since the view no longer shows
  // that. During an animation the entry is the target and must stay.
  if (!animating_) {
    history_.Pop();
    history_.Push(VisibleSceneRect());
  }
  ViewChanged();
}

void TPanZoomScene::ScrollerChanged(TObject* sender) {
  Super::ScrollerChanged(sender);
  RecordView();
  Invalidate();
}

/// Also moves all items so that the content begins at the origin of the layout.
void TPanZoomScene::ComputeContentBounds() {
  float left = static_cast<float>(Limit), top = left;
  for (const auto& item : Items()) {
    const TPointF size = item->GetSize(), at = item->Position();
    // Positions are centers, so half the size leads to the left edge.
    left = std::min(left, std::nearbyint(at.X - size.X / 2));
    top = std::min(top, std::nearbyint(at.Y - size.Y / 2));
  }
  if (left != 0 || top != 0) {
    // All items move by the same amount, so their arrangement stays the same and the least edge
    // becomes 0.
    for (const auto& item : Items()) item->MoveTo(item->Position().X - left, item->Position().Y - top);
    Invalidate();
  }
  const TRect before = ContentBounds();
  Super::ComputeContentBounds();
  UpdateScrollRanges();
  RecordView();
  if (ContentBounds() != before) minimap_->UpdateLayout();
}

void TPanZoomScene::UpdateScrollRanges() {
  // Above a zoom of 1, leave room as if items grew with the zoom, so that what is under the mouse can stay there.
  const auto length = [&](float TPointF::*axis, float TRectF::*end, float zoom) {
    float max = 0;
    for (const auto& item : Items()) {
      const float at = item->Position().*axis;
      // An item at 100 that reaches 30 further needs 260 pixels at zoom 2, but 50 + 30 = 80 at
      // zoom 0.5, where it keeps its size.
      max = std::max(max, at * zoom + (item->Extent().*end - at) * std::max(zoom, 1.f));
    }
    return RoundToInt(max);
  };
  SetScrollMax(HorizontalAxis, 2 * MarginX + length(&TPointF::X, &TRectF::Right, ZoomX()));
  SetScrollMax(VerticalAxis, 2 * MarginY + length(&TPointF::Y, &TRectF::Bottom, ZoomY()));
  for (const TScrollAxis axis : {HorizontalAxis, VerticalAxis}) {
    if (TNumBar* bar = ScrollBar(axis)) bar->SetSmoothingTime(0);  // zooming must place the content exactly
  }
  if (dragMode_ == dmMoveItems && dragItem_) ScrollInto(ToRectF(dragItem_->ControlRect()));
}

void TPanZoomScene::ScrollInto(const TRectF& r) {
  const TRect area = DragArea();
  const auto way = [](float low, float high, int areaLow, int areaHigh) {
    // The far edge is tested first, so it wins if the rectangle is larger than the area. In an
    // area from 0 to 500, a range of 480 to 520 gives 20 and one of -30 to 10 gives -30.
    if (high > static_cast<float>(areaHigh)) return high - static_cast<float>(areaHigh);
    return std::min(low - static_cast<float>(areaLow), 0.f);
  };
  const int dx = RoundToInt(way(r.Left, r.Right, area.Left, area.Right));
  const int dy = RoundToInt(way(r.Top, r.Bottom, area.Top, area.Bottom));
  if (dx != 0 || dy != 0) ScrollToXY(HPos() + dx, VPos() + dy);
}

void TPanZoomScene::AutoScrollToDragPoint() {
  const TPoint before{HPos(), VPos()};
  ScrollInto({dragPoint_.X, dragPoint_.Y, dragPoint_.X, dragPoint_.Y});
  // Measured afterwards, because the ends of the scroll range can cut the movement short.
  const TPoint scrolled{HPos() - before.X, VPos() - before.Y};
  // Moves the start against the scrolling, so that it stays on the same spot of the content.
  dragStart_ = {dragStart_.X - scrolled.X, dragStart_.Y - scrolled.Y};
  dragPoint_ = {dragPoint_.X - static_cast<float>(scrolled.X), dragPoint_.Y - static_cast<float>(scrolled.Y)};
}

}  // namespace meshlo
