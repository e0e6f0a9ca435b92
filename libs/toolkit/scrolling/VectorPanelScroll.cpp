/*
 * Scrolls the content of the panel with one scroll bar per axis, and moves pixels and children to
 * match. Each axis keeps its Max, Pos, Size and Bar in axes_; a bar exists only for a Max of 0 or
 * more. A new maximum goes through UpdateBar to UpdateScrollers, which works out the ranges and
 * places the bars. Requests to scroll go to the bar, and its OnChange comes back to
 * ScrollerChanged, the place where the content really moves. Alignment closes the circle:
 * AlignControls measures the children and may set new maxima.
 */
#include <algorithm>

#include "platform/Clock.h"
#include "platform/Numbers.h"
#include "raster/SystemColors.h"
#include "runtime/Scope.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/scrolling/VectorPanel.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

namespace meshlo {

constexpr TScrollAxis Axes[] = {HorizontalAxis, VerticalAxis};

// --- The scroll bars

void TCustomVectorPanel::SetScrollMax(TScrollAxis axis, int value) {
  // Ignoring an equal value also ends the circle of AlignControls, FitContent and UpdateScrollers,
  // which would otherwise go on aligning.
  if (std::exchange(axes_[axis].Max, value) != value) UpdateBar(axis);
}

void TCustomVectorPanel::UpdateBar(TScrollAxis axis) {
  if (IsLoading()) return;
  const TControlWatch self(this);
  // A negative maximum means that the axis has no bar at all. With 0 the bar exists, but PlaceBar
  // hides it as long as there is nothing to scroll.
  if (axes_[axis].Max < 0) {
    RemoveBar(axis);
  } else if (!axes_[axis].Bar) {
    AddBar(axis);
  }
  if (self) UpdateScrollers();
}

void TCustomVectorPanel::AddBar(TScrollAxis axis) {
  TAxis& a = axes_[axis];
  auto* bar = New<TQuickScrollBoxScroller>(this);
  bar->ControlStyle |= csNoDesignVisible;
  // The bar is a child of the panel like the content, but must not travel with it.
  bar->SetNoScroll(true);
  bar->SetVisible(false);
  bar->SetOptions((bar->Options() & ~nbHideArrows) | nb1To1KnobWidth);
  bar->SetSmoothingTime(350);
  bar->MoveSpeed = 2;
  bar->SetOrientation(axis == VerticalAxis ? trVertical : trHorizontal);
  bar->SetMinMax(0, a.Max);
  // The position is set before OnChange is connected, so restoring a stored Pos does not count as
  // scrolling.
  bar->SetPosition(a.Pos);
  bar->OnChange = On<&TCustomVectorPanel::ScrollerChanged>(this);
  bar->OnSetKnobWidth = On<&TCustomVectorPanel::ShowVisiblePart>(this);
  // The bar must be in axes_ before ApplyScrollerLook, which finds the bars there.
  a.Bar = bar;
  ApplyScrollerLook();
  // Alignment must wait until the bar is inserted. It measures the content and, if there is none, removes the bar
  // again.
  const auto lock = LockAlign();
  bar->SetParent(this);
}

/// Makes the knob as long, in proportion to the track, as the view is to the content. With nb1To1KnobWidth alone, the
/// knob would be tiny for content that is longer than two views.
void TCustomVectorPanel::ShowVisiblePart(TObject* sender, int& knobWidth) {
  const auto& bar = static_cast<const TNumBar&>(*sender);
  const double view = bar.Orientation() == trVertical ? Height() : Width(), content = view + bar.MoveMax();
  // With a view of 200 and 600 to scroll, the content is 800, so a track of 160 gets a knob of 40.
  // A longer knob that the bar has chosen itself is kept.
  if (content > 0) knobWidth = std::max(knobWidth, RoundToInt(bar.TrackLength() * view / content));
}

void TCustomVectorPanel::RemoveBar(TScrollAxis axis) {
  const TControlWatch self(this);
  // Each of the calls below may run handlers that free the bar or the panel, so the pointer is
  // read anew before every step.
  const auto bar = [&] { return self ? axes_[axis].Bar : nullptr; };
  // Going to 0 first brings the content back to its origin while there is still a bar to report
  // the move.
  if (bar()) bar()->MoveToPos(true, 0, 0);
  if (bar()) bar()->StopSmoothing(true);
  if (bar()) bar()->Free();
}

void TCustomVectorPanel::UpdateScrollers() {
  if (IsLoading() || IsDestroying()) return;
  const TControlWatch self(this);
  DisableAlign();
  // Runs on every way out, including the early return without bars, so DisableAlign is always
  // matched unless the panel is gone.
  const AtExit placed([&] {
    if (!self) return;
    HideContentUnderCaption();
    EnableAlign();
  });
  UpdatePadding();
  if (!axes_[HorizontalAxis].Bar && !axes_[VerticalAxis].Bar) return;
  const int width = Width(), height = FullHeight(), caption = std::max(0, captionRect_.Bottom);
  const bool framed = borderStyle_ != TQuickBorderStyle::bsNone && scrollerBtnStyle_ != FS_VectorTransparent;
  const int around = framed ? DispMetrics().LineWidth : 0;  // the borders of the bars overlap that of the panel
  // The horizontal bar is at most as high as the room under the caption, and never negative.
  const int across = std::min(std::max(4, axes_[HorizontalAxis].Size), std::max(height - caption, 0));
  // The layout counts at least 4 pixels for a bar, but a Size of 0 still means no bar: needed
  // stays false and PlaceBar hides it.
  const int down = std::max(4, axes_[VerticalAxis].Size);
  // Each bar reduces the room on the other axis.
  std::array<int, 2> ranges{};
  std::array<bool, 2> needed{};
  // Take a view of 100 x 100, content of 95 x 150 and bars of 10. The first pass needs only the
  // vertical bar; the second finds 95 - 100 + 10 = 5 to scroll sideways and raises the vertical
  // range from 50 to 60. Two passes are enough, since the second can add the horizontal bar only
  // if the vertical one is already needed.
  for (int pass = 0; pass < 2; ++pass) {
    ranges = {HMax() - width + (needed[VerticalAxis] ? down : 0), 0};
    needed[HorizontalAxis] = ranges[HorizontalAxis] > 0 && axes_[HorizontalAxis].Size > 0;
    ranges[VerticalAxis] = VMax() - height + (needed[HorizontalAxis] ? across : 0);
    needed[VerticalAxis] = ranges[VerticalAxis] > 0 && axes_[VerticalAxis].Size > 0;
  }
  const int right = width + around, bottom = height + around, top = caption > 0 ? caption : -around;
  // The horizontal bar gets the corner, and the vertical one ends where it begins, apart from the
  // shared border.
  const int taken = needed[HorizontalAxis] ? across - around : 0;
  TRect horizontal{-around, bottom - across, right, bottom}, vertical{right - down, top, right, bottom - taken};
  if (Has(sbReversedPosition)) {
    horizontal = {-around, top, right, top + across};
    vertical = {-around, top + taken, -around + down, bottom};
  }
  PlaceBar(HorizontalAxis, ranges[HorizontalAxis], horizontal);
  if (self) PlaceBar(VerticalAxis, ranges[VerticalAxis], vertical);
  if (!self) return;
  for (const TScrollAxis axis : Axes) {
    TNumBar* other = axes_[1 - axis].Bar;
    // A bar is linked to the other one only while that one is visible; otherwise the link is
    // cleared.
    if (axes_[axis].Bar) axes_[axis].Bar->SetLinkedScroller(other && other->Visible() ? other : nullptr);
  }
}

void TCustomVectorPanel::HideContentUnderCaption() {
  // Content that fits may still be gliding back to its place.
  const bool moves = slid_ > 0 || HPos() != 0 || VPos() != 0 || Scrolls(HorizontalAxis) || Scrolls(VerticalAxis);
  const int top = moves ? std::max(0, captionRect_.Bottom) : 0;
  // ContentTop is 0 while nothing can slide under the caption. Leaving on an equal value avoids a
  // full repaint at each scroll step.
  if (std::exchange(QuickCanvas().ContentTop, top) == top) return;
  InvalidateHostPaintList(this);
  Invalidate();
}

TControl* TCustomVectorPanel::ControlAtPos(TPoint point, bool allowDisabled, bool allowWinControls) {
  TControl* child = Super::ControlAtPos(point, allowDisabled, allowWinControls);
  // A scrolled child may reach under the caption, where it cannot be seen, so it must not be hit
  // there. Children that do not scroll can still be hit.
  return child && point.Y < QuickCanvas().ContentTop && IsScrollableChild(child) ? nullptr : child;
}

void TCustomVectorPanel::UpdatePadding() {
  if (!Has(sbAutoPadding)) return;
  const auto taken = [this](TScrollAxis axis) { return axes_[axis].Bar ? axes_[axis].Size : 0; };
  const int x = taken(VerticalAxis), y = taken(HorizontalAxis), caption = std::max(0, captionRect_.Bottom);
  // With a full height of 220, a current one of 170 and slid_ = 5, hidden is 45. Taking it from
  // the bottom padding and slid_ from the top leaves 220 minus caption and bar between the
  // paddings, the same as in the open panel.
  const int hidden = FullHeight() - Height() - slid_;
  if (Has(sbReversedPosition)) {
    Padding.SetBounds(x, caption + y - slid_, Padding.Right(), -hidden);
  } else {
    Padding.SetBounds(Padding.Left(), caption - slid_, x, y - hidden);
  }
}

void TCustomVectorPanel::PlaceBar(TScrollAxis axis, int range, const TRect& rect) {
  TQuickScrollBoxScroller* bar = axes_[axis].Bar;
  if (!bar) return;
  const int length = axis == VerticalAxis ? rect.Height() : rect.Width(), size = axes_[axis].Size;
  // The range is negative when the content is smaller than the view.
  range = std::max(range, 0);
  TNumBarOptions options = bar->Options() & ~(nbElastic | nbAutoElastic | nbPages | nbEndless);
  if (Has(sbElastic)) options |= nbElastic | nbAutoElastic;
  if (Has(sbPages)) options |= Has(sbEndless) ? nbPages | nbEndless : nbPages;
  const bool changed = options != bar->Options();
  const int line = DispMetrics().ScaleFloor(32);
  // With sbPages, an arrow moves by a whole view, just as a page does.
  bar->LineSize = Has(sbPages) ? length : line;
  bar->PageSize = Has(sbPages) ? length : 4 * line;
  bar->SetOptions(options);
  const TControlWatch placed(bar);  // handlers of the new position may remove the bar
  if (changed || range != bar->MoveMax()) bar->SetMinMax(0, range);
  if (!placed) return;
  bar->SetBoundsRect(rect);
  bar->SetArrowsWidth(std::min(std::max(4, size), length / 2));
  bar->SetInertiaTime(Has(sbInertia) ? 1500 : 0);
  // A bar must be longer than one and a half times its thickness: with a size of 16 it shows from
  // a length of 25 on.
  bar->SetVisible(range >= 1 && size >= 1 && 2 * length > 3 * size);
  // The event comes after the panel's own settings, so a handler can still change them.
  OnAdjustScroller(this, bar);
}

bool TCustomVectorPanel::BarsCoverContent() const {
  return scrollerStyle_ == ssDefault || scrollerStyle_ == ssSimpleOpaque || scrollerStyle_ == ssSoberOpaque;
}

void TCustomVectorPanel::ApplyScrollerLook() {
  for (const TAxis& axis : axes_) {
    if (!axis.Bar) continue;
    axis.Bar->SetBtnStyle(scrollerBtnStyle_);
    axis.Bar->SetStyle(scrollerStyle_);
    // The style is read back from the bar, not from scrollerBtnStyle_, so the choice follows what
    // the bar really uses.
    const bool classic = axis.Bar->BtnStyle() == FS_QueskFlat2;
    const TNumBarOptions options = axis.Bar->Options();
    axis.Bar->SetOptions(classic ? options | nbNotPressed : options & ~nbNotPressed);
    const TColor32 color = RGBOf(scrollerColor_);
    axis.Bar->SetColor(classic ? static_cast<TColor>(ColorAddLuma(color, 192)) : scrollerColor_);
  }
}

void TCustomVectorPanel::SetScrollerSize(TScrollAxis axis, int value) {
  axes_[axis].Size = value;
  UpdateScrollers();
}

void TCustomVectorPanel::SetScrollerColor(TColor value) {
  scrollerColor_ = value;
  ApplyScrollerLook();
}

void TCustomVectorPanel::SetScrollerBtnStyle(TBtnFrameStyle value) {
  // Only FS_VectorTransparent is ever stored here, so UpdateScrollers has to test for just one
  // transparent style.
  scrollerBtnStyle_ = value == FS_Transparent ? FS_VectorTransparent : value;
  ApplyScrollerLook();
  UpdateScrollers();
}

void TCustomVectorPanel::SetScrollerStyle(TQuickScrollerStyle value) {
  scrollerStyle_ = value;
  ApplyScrollerLook();
  UpdateScrollers();
}

// --- The content

void TCustomVectorPanel::ScrollTo(TScrollAxis axis, int value, int moves) {
  if (axes_[axis].Bar) return axes_[axis].Bar->MoveToPos(true, moves, value);
  // AddBar hands this position to the bar. After loading, a request for an axis without a bar has
  // no effect.
  if (IsLoading()) axes_[axis].Pos = value;  // the bar is created later
}

void TCustomVectorPanel::ScrollToXY(int x, int y) {
  const TControlWatch self(this);
  ScrollTo(HorizontalAxis, x, smAnimate | smKeepInside);
  if (self) ScrollTo(VerticalAxis, y, smAnimate | smKeepInside);
}

void TCustomVectorPanel::ScrollRectIntoView(const TRect& rect) {
  const TRect view = GetViewRect();
  // The rectangle is in coordinates of the unscrolled content. With a view from 20 to 120 at
  // position 50, a range from 200 to 230 ends beyond 170, so the position becomes 230 - 120 = 110.
  // A range that is too long for the view is shown from its start.
  const auto show = [this](TScrollAxis axis, int from, int to, int viewFrom, int viewTo) {
    if (!Scrolls(axis)) return;
    const int position = axes_[axis].Bar->Position();
    if (from < viewFrom + position || to - from > viewTo - viewFrom) {
      ScrollTo(axis, from - viewFrom, smAnimate | smKeepInside);
    } else if (to > viewTo + position) {
      ScrollTo(axis, to - viewTo, smAnimate | smKeepInside);
    }
  };
  const TControlWatch self(this);
  show(HorizontalAxis, rect.Left, rect.Right, view.Left, view.Right);
  if (self) show(VerticalAxis, rect.Top, rect.Bottom, view.Top, view.Bottom);
}

void TCustomVectorPanel::StopSmoothing() {
  const TControlWatch self(this);
  for (const TScrollAxis axis : Axes) {
    if (self && axes_[axis].Bar) axes_[axis].Bar->StopSmoothing(true);
  }
}

void TCustomVectorPanel::StopInertia() {
  const TControlWatch self(this);
  for (const TScrollAxis axis : Axes) {
    if (self && axes_[axis].Bar) axes_[axis].Bar->StopInertia();
  }
}

TRect TCustomVectorPanel::GetViewRect() {
  const TRect view = {0, std::max(0, captionRect_.Bottom), Width(), Height()};
  return BarsCoverContent() ? WithoutBars(view) : view;
}

TRect TCustomVectorPanel::WithoutBars(TRect rect) const {
  const TNumBar *horizontal = axes_[HorizontalAxis].Bar, *vertical = axes_[VerticalAxis].Bar;
  const bool reversed = Has(sbReversedPosition);
  if (horizontal && horizontal->Visible()) {
    (reversed ? rect.Top : rect.Bottom) = reversed ? horizontal->BoundsRect().Bottom : horizontal->Top();
  }
  if (vertical && vertical->Visible()) {
    (reversed ? rect.Left : rect.Right) = reversed ? vertical->BoundsRect().Right : vertical->Left();
  }
  return rect;
}

void TCustomVectorPanel::ScrollerChanged(TObject* sender) {
  if (Has(sbDisableChildrenOnScroll)) DisableChildrenWhileScrolling();
  const TPoint before{HPos(), VPos()};
  int bars = 0;
  for (TAxis& axis : axes_) {
    // The elastic position is used so that the content follows the bar when it swings past an end.
    if (axis.Bar == sender) axis.Pos = axis.Bar->GetElasticPosition();
    bars += axis.Bar != nullptr;
  }
  // Moving from position 10 to 25 gives -15: the content goes left or up when the position grows.
  const int dx = before.X - HPos(), dy = before.Y - VPos();
  if (dx == 0 && dy == 0) return;
  // Pixels can only be moved when all of them belong to the content.
  const bool fixedChildren = !Has(sbScrollChildren) && ControlCount() > bars;
  const bool paintsAnew =
      Has(sbInvalidate) || fixedChildren || Transparent() || style_ == psNoPaint || gradColor_ != clNone;
  TRect view = GetViewRect();
  if (!paintsAnew && !BarsCoverContent()) {
    // Transparent bars overlap the content. The area under them must be repainted.
    view = WithoutBars(view);
    for (const TAxis& axis : axes_) {
      if (axis.Bar && axis.Bar->Visible()) InvalidateRect(axis.Bar->BoundsRect());
    }
  }
  ScrollQuickControl(this, view, dx, dy, paintsAnew);
  const TControlWatch self(this);
  if (Has(sbScrollChildren)) ScrollChildren(this, dx, dy);
  if (self) HideContentUnderCaption();
}

void TCustomVectorPanel::AlignControls(TControl* control, TRect& rect) {
  const TControlWatch self(this);
  const TRect padding{Padding.Left(), Padding.Top(), Padding.Right(), Padding.Bottom()};
  Super::AlignControls(control, rect);
  if (!self || IsLoading()) return;
  if (options_ & (sbAutoHMax | sbAutoVMax)) FitContent();
  // FitContent may add or remove a bar, which changes the padding. The children were then aligned
  // to the old room, so they are aligned again, with a fresh rectangle because the first pass may
  // have used up the given one.
  if (self && padding != TRect{Padding.Left(), Padding.Top(), Padding.Right(), Padding.Bottom()}) {
    rect = GetClientRect();
    Super::AlignControls(nullptr, rect);
  }
  if (self) OnControlsAligned(this);
}

void TCustomVectorPanel::FitContent() {
  const TControlWatch self(this);
  const TRect extents = GetControlExtents();
  // Without any control to measure, Left stays at MaxInt, and the maximum of -1 below removes the
  // bar.
  const bool empty = extents.Left == MaxInt;
  // With sbAutoPadding, the padding is room for the bars, not a part of the content.
  const bool own = !Has(sbAutoPadding);
  // The extents are measured where the children are now. A right edge at 150 in content scrolled
  // by 40 lies at 190; the bottom needs slid_ added as well.
  const int right = extents.Right + HPos() + (own ? Padding.Right() : 0);
  const int bottom = extents.Bottom + VPos() + slid_ + (own ? Padding.Bottom() : 0);
  if (Has(sbAutoHMax)) SetScrollMax(HorizontalAxis, empty ? -1 : right);
  if (self && Has(sbAutoVMax)) SetScrollMax(VerticalAxis, empty ? -1 : bottom);
}

bool TCustomVectorPanel::CanAutoSize(int&, int& newHeight) {
  // A closing panel gets its height from ApplyCollapse, and one with alClient from its parent, so
  // the proposed height is left alone.
  if (collapse_ > 0 || Align() == alClient) return true;
  const TRect extents = GetControlExtents();
  if (extents.Left != MaxInt) newHeight = extents.Bottom;
  return true;
}

void TCustomVectorPanel::DisableChildrenWhileScrolling() {
  lastScroll_ = timeGetTime();
  // While the timer is already running, only lastScroll_ is renewed, and the children are not
  // collected a second time.
  if (!RegisterAnimation(WatchScrolling, this)) return;
  for (TControl* child : Children()) {
    // Children that are disabled already stay out of the list, or they would be enabled when the
    // scrolling ends.
    if (!child->Enabled() || (GetQuickOptionsOf(child) & qoNoScroll)) continue;
    disabledChildren_.push_back(child);
    child->SetEnabled(false);
  }
}

void TCustomVectorPanel::EnableChildrenStep() {
  constexpr std::uint32_t rest = 500;  // milliseconds
  // The timer wraps around, so the elapsed time is compared and not the two moments.
  if (timeGetTime() - lastScroll_ <= rest) return;
  UnregisterAnimation(WatchScrolling, this);
  // The list is emptied before the children are enabled, so handlers that scroll again start with
  // a new one.
  for (TControl* child : DeletionSafeList(std::exchange(disabledChildren_, {}))) child->SetEnabled(true);
}

// --- The mouse

void TCustomVectorPanel::BeginPan(int x, int y) {
  const bool horizontal = Scrolls(HorizontalAxis), vertical = Scrolls(VerticalAxis);
  if (panning_ || (!horizontal && !vertical)) return;
  panning_ = true;
  // Stored as a point of the content, so MouseMove only has to subtract the mouse position to get
  // the new scroll position.
  panOrigin_ = {HPos() + x, VPos() + y};
  SetQuickCapture(this);
  meshlo::SetCursor(Screen->GetCursors(horizontal && vertical ? crSizeAll : vertical ? crSizeNS : crSizeWE));
}

void TCustomVectorPanel::EndPan() {
  // MouseUp calls this for any button. The flag is cleared before the capture is released, so a
  // nested call returns here.
  if (!std::exchange(panning_, false)) return;
  ReleaseQuickCapture(this);
  Perform(WM_SETCURSOR);
  const TControlWatch self(this);
  for (const TScrollAxis axis : Axes) {
    if (self && Scrolls(axis)) axes_[axis].Bar->EndGesture();
  }
}

bool TCustomVectorPanel::DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) {
  if (Super::DoMouseWheel(shift, wheelDelta, mousePos)) return true;
  // The wheel scrolls sideways if there is nothing to scroll vertically, or with one of these
  // shift states.
  const bool sideways = !Scrolls(VerticalAxis) || (shift & (ssAlt | ssDouble));
  const TScrollAxis axis = sideways ? HorizontalAxis : VerticalAxis;
  return Scrolls(axis) && axes_[axis].Bar->DoMouseWheel(shift, wheelDelta, mousePos);
}

}  // namespace meshlo
