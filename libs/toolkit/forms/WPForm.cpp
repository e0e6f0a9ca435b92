/*
 * Implements forms that draw their own frame: their size limits, snapping, rolling up, maximizing,
 * scaling and focus. Limits and saved sizes describe the inner area, while the window uses outer
 * bounds, so WithFrame and WithoutFrame convert between the two. Each SetBounds ends with
 * SaveRestoreSize, which remembers the last normal size for unrolling. The derived classes add
 * focus inside a panel, the link to a title bar, and a wallpaper.
 */
#include "toolkit/forms/WPForm.h"

#include <algorithm>

#include "platform/SnapRect.h"
#include "toolkit/forms/NewCaption.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TCustomWPForm)
MESHLO_DEFINE_CLASS(TUnpaintedWPForm)
MESHLO_DEFINE_CLASS(TWPForm)

namespace {

// A rectangle from -Far to Far is 2147483646 wide, which still fits into 32 bits.
constexpr std::int32_t Far = 1073741823;  // too far away for snapping

bool MovesLeft(TFormEdge edge) {
  return edge == TFormEdge::Left || edge == TFormEdge::TopLeft || edge == TFormEdge::BottomLeft;
}
bool MovesRight(TFormEdge edge) {
  return edge == TFormEdge::Right || edge == TFormEdge::TopRight || edge == TFormEdge::BottomRight;
}
// These two comparisons depend on the order of TFormEdge, where the three top edges come directly
// before the three bottom ones.
bool MovesTop(TFormEdge edge) { return edge >= TFormEdge::Top && edge <= TFormEdge::TopRight; }
bool MovesBottom(TFormEdge edge) { return edge >= TFormEdge::Bottom; }

TRect ScaledRect(const TRect& r, int m, int d) {
  return {MulDiv(r.Left, m, d), MulDiv(r.Top, m, d), MulDiv(r.Right, m, d), MulDiv(r.Bottom, m, d)};
}

TRect WithoutFrame(const TRect& r, const TRect& margins) {
  return {r.Left + margins.Left, r.Top + margins.Top, r.Right - margins.Right, r.Bottom - margins.Bottom};
}
TRect WithFrame(const TRect& r, const TRect& margins) {
  return {r.Left - margins.Left, r.Top - margins.Top, r.Right + margins.Right, r.Bottom + margins.Bottom};
}

/// MaxInt for `left` or `top` keeps that edge in place.
TRect Placed(const TRect& r, int left, int top, int width, int height) {
  if (left == MaxInt) left = r.Left;
  if (top == MaxInt) top = r.Top;
  return {left, top, left + width, top + height};
}

TRect Resized(const TRect& r, TPoint size, bool keepRight) {
  return Placed(r, keepRight ? r.Right - size.X : r.Left, r.Top, size.X, size.Y);
}

// Rounds down to a step counted from the minimum: with a minimum of 100 and a step of 20, 155
// becomes 140. The maximum is applied last, so it wins even if it is not on a step. The step must
// not be 0.
int ClampToStep(int size, int minimum, int maximum, int step) {
  return std::min(std::max(size - (size - minimum) % step, minimum), maximum);
}

/// Rounds a size that includes the frame to the nearest step.
int RoundToStep(int size, int frame, int minimum, int step) {
  // With a frame of 10, a minimum of 100 and a step of 20, 157 becomes 150 and 161 becomes 170.
  // The result is never below the frame plus the minimum, but no maximum is applied.
  return frame + minimum + std::max(0, (size + step / 2 - frame - minimum) / step) * step;
}

TRect DesktopWorkArea() {
  TRect area = Screen->WorkAreaRect();
  // The union is a single bounding rectangle, so with monitors of different sizes it can include
  // places that no monitor shows.
  for (int i = 1; i < Screen->MonitorCount(); ++i) area = Union(area, Screen->Monitors(i)->WorkAreaRect());
  return area;
}

}  // namespace

void TCustomWPForm::CreateNew(TComponent* owner) {
  Super::CreateNew(owner);
  SetBorderStyle(bsNone);
  InitQuickControl(qoSolid);
  SetPaintHost(this, true);
  QuickCanvas().DispMetrics = DefaultDispMetrics;
  Touch.InteractiveGestures = igPressAndTap;
  Touch.InteractiveGestureOptions = igoParentPassthrough;
  SnapBuffer = 8;
}

void TCustomWPForm::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_WINDOWPOSCHANGING: {
      auto& position = *reinterpret_cast<TWindowPos*>(message.LParam);
      // Changes the position inside the message, so the base already sees the corrected values.
      ClampPosition(position.X, position.Y, position.Width, position.Height);
      return Super::Dispatch(message);
    }
    case WM_NCHITTEST: {
      const TPoint at = ScreenToClient(LParamToPoint(message.LParam));
      // An aligned form has no edges to drag, so all of it counts as client area.
      const TFormEdge edge = Align() == alNone ? BorderHitTest(at.X, at.Y).Edge : TFormEdge::Move;
      // Both enums have the same order.
      constexpr int offset = HTBOTTOMRIGHT - static_cast<int>(TFormEdge::BottomRight);
      // HTBOTTOMRIGHT is 17 and BottomRight is 8, so the offset is 9 and Left, which is 1, becomes
      // 10, HTLEFT. Move has no counterpart in that order and needs its own case.
      message.Result = edge == TFormEdge::Move ? int{HTCLIENT} : offset + static_cast<int>(edge);
      return;
    }
    case WM_CAPTURECHANGED:
      EndDrag();
      return Super::Dispatch(message);
    case CM_MOUSELEAVE:
      // During a drag the mouse may leave the form, and the edge being dragged stays highlighted.
      if (drag_ == TDrag::None) SetHovered(false);
      return Super::Dispatch(message);
    case CM_VISIBLECHANGED: {
      const TControlWatch self(this);
      Super::Dispatch(message);
      if (self) InvalidateParentPaintList(this);
      return;
    }
    default:
      return Super::Dispatch(message);
  }
}

void TCustomWPForm::CreateWnd() {
  const TControlWatch self(this);
  Super::CreateWnd();
  // Limits that were set before the window existed could not be reported then, so they are
  // reported now.
  if (self) ReportMinimumSize();
}

void TCustomWPForm::SetBounds(int left, int top, int width, int height) {
  const TControlWatch self(this);
  Super::SetBounds(left, top, width, height);
  if (!self) return;
  InvalidateHostPaintList(this);
  InvalidateParentPaintList(this);
  SaveRestoreSize();
}

TRect TCustomWPForm::GetInnerRect() { return WithoutFrame(GetClientRect(), FrameMargins()); }
TRect TCustomWPForm::InnerBoundsInParent() const { return WithoutFrame(BoundsRect(), FrameMargins()); }

void TCustomWPForm::UpdateFrameMargins(const TRect& normal, const TRect& maximized) {
  // The inner bounds have to be read while the old margins still apply. If the top margin then
  // grows from 4 to 24, the top of the form moves up by 20 and the content stays in place.
  const TRect inner = InnerBoundsInParent();
  normalMargins_ = normal;
  maximizedMargins_ = maximized;
  FrameMarginsChanged();
  if (!Maximized()) SetInnerBounds(inner.Left, inner.Top, inner.Width(), inner.Height());
}

void TCustomWPForm::SetInnerBounds(int left, int top, int width, int height) {
  SetBoundsRect(WithFrame(Placed(InnerBoundsInParent(), left, top, width, height), FrameMargins()));
}

TRect TCustomWPForm::NormalBounds() {
  // A maximized form without restored bounds falls through and reports its current ones.
  if (Maximized() && !RestoredBounds().Empty()) return RestoredBounds();
  if (!RolledUp()) return BoundsRect();
  // The rolled-up form supplies the position and `restoreSize_` the size; the edge that was kept
  // when rolling up is kept here too.
  return WithFrame(Resized(InnerBoundsInParent(), restoreSize_, rolledUpToRight_), normalMargins_);
}

TRect TCustomWPForm::GetInnerBoundsState() { return WithoutFrame(NormalBounds(), normalMargins_); }

void TCustomWPForm::SetInnerBoundsState(int left, int top, int width, int height) {
  // A maximized form does not move now. Only the bounds for its return are changed, and these use
  // the normal margins.
  if (Maximized()) {
    return SetRestoredBounds(WithFrame(Placed(GetInnerBoundsState(), left, top, width, height), normalMargins_));
  }
  // The new size is saved for unrolling, while the position takes effect at once with the
  // rolled-up size.
  if (RolledUp()) {
    restoreSize_ = {width, height};
    const TRect inner = GetInnerRect();
    width = inner.Width();
    height = inner.Height();
  }
  SetInnerBounds(left, top, width, height);
}

void TCustomWPForm::SetSizeLimits(TPoint minimum, TPoint maximum, TPoint step) {
  const int unlimited = DispMetrics().ScaleFloor(Unlimited);
  maximum = {std::min(maximum.X, unlimited), std::min(maximum.Y, unlimited)};
  step = {std::max(step.X, 1), std::max(step.Y, 1)};
  // Unchanged limits return early, which also leaves the rolled-up size alone.
  if (minimum == minSize_ && maximum == maxSize_ && step == step_) return;
  // New limits reset the rolled-up size to the minimum, which turns rolling up off.
  // SetRolledUpSize therefore has to be called after this method.
  minSize_ = rolledUpSize_ = minimum;
  maxSize_ = maximum;
  step_ = step;
  ReportMinimumSize();
  const TRect inner = GetInnerBoundsState();
  // Fits the current size, or the size to return to, into the new limits without moving the form.
  SetInnerBoundsState(MaxInt, MaxInt, ClampInnerWidth(inner.Width()), ClampInnerHeight(inner.Height()));
}

void TCustomWPForm::ReportMinimumSize() {
  const TRect& frame = FrameMargins();
  if (!NativeWindow()) return;
  ObjectSetPropSize(NativeWindow(), WindowProp::MinimumSize, minSize_.X + frame.Left + frame.Right,
                    minSize_.Y + frame.Top + frame.Bottom);
}

void TCustomWPForm::MakeSizable() {
  const int unlimited = DispMetrics().ScaleFloor(Unlimited);
  SetSizeLimits({0, 0}, {unlimited, unlimited});
}

void TCustomWPForm::MakeFixedSize() {
  const TRect inner = GetInnerRect();
  // Equal limits are what marks a fixed size: IsSizeable and CanResize compare them.
  SetSizeLimits({inner.Width(), inner.Height()}, {inner.Width(), inner.Height()});
}

int TCustomWPForm::ClampInnerWidth(int width) const { return ClampToStep(width, minSize_.X, maxSize_.X, step_.X); }
int TCustomWPForm::ClampInnerHeight(int height) const { return ClampToStep(height, minSize_.Y, maxSize_.Y, step_.Y); }

bool TCustomWPForm::CanResize(int& newWidth, int& newHeight) {
  if (!Super::CanResize(newWidth, newHeight)) return false;
  // For a maximized or fixed form, the sizes accepted by the base stay as they are.
  if (Maximized() || minSize_ == maxSize_) return true;
  const int across = FrameMargins().Left + FrameMargins().Right, down = FrameMargins().Top + FrameMargins().Bottom;
  // The lower limit is the rolled-up size, not the minimum. With a frame of 10, a rolled-up width
  // of 50 and a maximum of 400, a request for 30 gives 60 and one for 500 gives 410.
  newWidth = std::min(maxSize_.X + across, std::max(rolledUpSize_.X + across, newWidth));
  newHeight = std::min(maxSize_.Y + down, std::max(rolledUpSize_.Y + down, newHeight));
  return true;
}

/// Sends no messages, because the host may save the position of a plug-in's window on another thread.
bool TCustomWPForm::RolledUp() const {
  // The state is derived from the height and not stored. Without the first comparison, an ordinary
  // form at its minimum height would count as rolled up.
  return rolledUpSize_.Y < minSize_.Y && InnerBoundsInParent().Height() <= rolledUpSize_.Y;
}

void TCustomWPForm::SaveRestoreSize() {
  // Sizes in these states are temporary, and saving them would lose the size to which the form
  // should return.
  if (drag_ != TDrag::None || Maximized() || RolledUp()) return;
  const TRect inner = GetInnerRect();
  restoreSize_ = {inner.Width(), inner.Height()};
}

void TCustomWPForm::SetRolledUp(bool value, bool keepRight) {
  const bool possible = rolledUpSize_.Y < minSize_.Y;
  if (RolledUp() == value || !possible) return;
  if (Maximized()) SetMaximized(false);
  // Saves the full size before rolling up. Before unrolling, the form still counts as rolled up,
  // so this call does nothing and `restoreSize_` survives.
  SaveRestoreSize();
  rolledUpToRight_ = keepRight;
  const TRect inner = Resized(InnerBoundsInParent(), value ? rolledUpSize_ : restoreSize_, keepRight);
  const TRect bounds = WithFrame(inner, normalMargins_);
  // The form may have been moved to a place that only has room for its title bar.
  SetBoundsRect(value || Parent() ? bounds : Screen->FitIntoWorkArea(bounds));
}

void TCustomWPForm::SetMaximized(bool value) {
  if (Maximized() == value) return;
  // Unrolls first, so the form enters the maximized state from its full size. The two methods call
  // each other, but this one gets here only if the form isn't maximized, so SetRolledUp does not
  // call back.
  if (value) SetRolledUp(false, rolledUpToRight_);
  SetWindowState(value ? wsMaximized : wsNormal);
  // From here on, FrameMargins returns the other set of widths.
  FrameMarginsChanged();
  Realign();
  Invalidate();
}

void TCustomWPForm::ChangeScale(int m, int d) {
  const TRect before = BoundsRect();
  // The stored limits and margins change before the base call, so that size checks made during it
  // use the new scale.
  minSize_ = ScaledPoint(minSize_, m, d);
  maxSize_ = ScaledPoint(maxSize_, m, d);
  rolledUpSize_ = ScaledPoint(rolledUpSize_, m, d);
  restoreSize_ = ScaledPoint(restoreSize_, m, d);
  SnapBuffer = MulDiv(SnapBuffer, m, d);
  normalMargins_ = ScaledRect(normalMargins_, m, d);
  maximizedMargins_ = ScaledRect(maximizedMargins_, m, d);
  Super::ChangeScale(m, d);
  FrameMarginsChanged();
  // Keeps the top left corner where it was and takes only the size from the base.
  SetBounds(before.Left, before.Top, Width(), Height());
  if (!Maximized()) return;
  // A maximized form gets its old bounds back, and only the bounds for its return grow. At 3/2, a
  // rectangle from 100, 50 to 500, 350 becomes 100, 50 to 700, 500.
  SetBoundsRect(before);
  const TRect& restored = RestoredBounds();
  SetRestoredBounds({restored.Left, restored.Top, restored.Left + MulDiv(restored.Width(), m, d),
                     restored.Top + MulDiv(restored.Height(), m, d)});
}

void TCustomWPForm::ClampPosition(int& x, int& y, int width, int) {
  constexpr int reach = 32, grip = 16;  // pixels that the mouse can still grab
  if (Parent() && Parent()->DockSite()) return;
  const TRect area = Parent() ? Parent()->GetClientRect() : DesktopWorkArea();
  if (area.Empty()) return;
  // In an area from 0 to 1000, a form 300 wide can have its left edge from -268 to 968, so 32
  // pixels remain visible. The top edge may go at most 16 pixels above the area.
  x = std::min(area.Right - reach, std::max(area.Left + reach - width, x));
  y = std::min(area.Bottom - grip, std::max(area.Top - grip, y));
}

/// Returns the rectangle after snapping it to other forms and to the edges of the screen or panel.
TRect TCustomWPForm::Snapped(const TRect& rect) {
  TRect snapped = rect;
  if (!ScreenSnap || IsKeyDown(VK_MENU)) return snapped;
  // Both distances start at SnapBuffer, and the same two variables go through all the calls below.
  std::int32_t dx = SnapBuffer, dy = SnapBuffer;
  for (TCustomForm* other : Screen->CustomForms()) {
    const auto* form = dynamic_cast<TCustomWPForm*>(other);
    if (form && form != this && form->Parent() == Parent() && form->Owner() == Owner() && form->ScreenSnap &&
        form->Visible() && !form->Maximized()) {
      SnapRectToRect(snapped, rect, form->BoundsRect(), dx, dy);
    }
  }
  const TRect area = Parent() ? Parent()->GetClientRect() : GetMonitor()->WorkAreaRect();
  // The walls are huge rectangles just outside the area, so its edges can be handled like the
  // edges of other forms.
  const TRect walls[] = {{area.Left - Far, area.Top, area.Left, area.Bottom},
                         {area.Left, area.Top - Far, area.Right, area.Top},
                         {area.Right, area.Top, Far, area.Bottom},
                         {area.Left, area.Bottom, area.Right, Far}};
  for (const TRect& wall : walls) SnapRectToRect(snapped, rect, wall, dx, dy);
  return snapped;
}

void TCustomWPForm::SnapRect(TFormEdge edge, TRect& rect) {
  int width = rect.Width(), height = rect.Height();
  // Only the adjusted sizes matter here. Any correction is applied to the moving edge, and the
  // opposite one stays in place.
  CanResize(width, height);
  (MovesLeft(edge) ? rect.Left : rect.Right) = MovesLeft(edge) ? rect.Right - width : rect.Left + width;
  (MovesTop(edge) ? rect.Top : rect.Bottom) = MovesTop(edge) ? rect.Bottom - height : rect.Top + height;
  // Edges that do not move are put far away, where nothing is near enough to attract them.
  const TRect snapped = Snapped({MovesLeft(edge) ? rect.Left : -Far, MovesTop(edge) ? rect.Top : -Far,
                                 MovesRight(edge) ? rect.Right : Far, MovesBottom(edge) ? rect.Bottom : Far});
  // With steps of 2 or more, a snapped position would rarely match a step, so the rounding below
  // decides alone.
  if (MovesLeft(edge) && step_.X < 2) rect.Left = snapped.Left;
  if (MovesRight(edge) && step_.X < 2) rect.Right = snapped.Right;
  if (MovesTop(edge) && step_.Y < 2) rect.Top = snapped.Top;
  if (MovesBottom(edge) && step_.Y < 2) rect.Bottom = snapped.Bottom;
  // Rounding also matters with a step of 1: it raises the height to the minimum, although
  // CanResize accepts the smaller rolled-up height.
  if (MovesTop(edge) || MovesBottom(edge)) {
    height = RoundToStep(rect.Height(), FrameMargins().Top + FrameMargins().Bottom, minSize_.Y, step_.Y);
    (MovesTop(edge) ? rect.Top : rect.Bottom) = MovesTop(edge) ? rect.Bottom - height : rect.Top + height;
  }
  if (MovesLeft(edge) || MovesRight(edge)) {
    width = RoundToStep(rect.Width(), FrameMargins().Left + FrameMargins().Right, minSize_.X, step_.X);
    (MovesLeft(edge) ? rect.Left : rect.Right) = MovesLeft(edge) ? rect.Right - width : rect.Left + width;
  }
}

TPoint TCustomWPForm::SnapPosition(TPoint position) {
  const TRect rect = Snapped({position.X, position.Y, position.X + Width(), position.Y + Height()});
  return {rect.Left, rect.Top};
}

void TCustomWPForm::ShowNoActivate() {
  // DoShow reads this flag and leaves the focus alone while it is false. The old value returns
  // after Show.
  const DeletionSafeDuring quietly(this, ActivatesWhenShown, false);
  Show();
}

void TCustomWPForm::DeactivateChild() {
  if (!Parent()) return;
  Perform(WM_NCACTIVATE);
  Deactivate();
}

void TCustomWPForm::DeactivateOtherChildForms(TWinControl* panel, TCustomWPForm* except) {
  for (TWinControl* child : DeletionSafeList(panel->WinControlList())) {
    auto* form = dynamic_cast<TCustomWPForm*>(child);
    if (form && form != except && form->Active()) form->DeactivateChild();
  }
}

void TCustomWPForm::FocusNextSibling() {
  if (!Parent()) return;
  const auto& siblings = Parent()->WinControlList();
  // The list is searched from its end, where the front-most control is. Hidden controls and those
  // without a window can't take the focus, and if none is left, nothing changes.
  const auto next = std::find_if(siblings.rbegin(), siblings.rend(),
                                 [this](TWinControl* c) { return c != this && c->Visible() && c->HandleAllocated(); });
  if (next != siblings.rend()) meshlo::SetFocus((*next)->Handle());
}

void TCustomWPForm::MouseWheelHandler(TMessage& message) {
  if (message.Result != 0) return;
  // While the mouse is captured, the message is marked as handled, so nothing scrolls unless the
  // option allows it.
  if (GetCaptureControl() && !(Options & wpWheelOnCapture)) {
    message.Result = 1;
    return;
  }
  ForwardMouseWheel(this, message, true);
  if (message.Result == 0) Super::MouseWheelHandler(message);
}

void TUnpaintedWPForm::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_MOUSEACTIVATE:
      // A click inside a panel has to move the focus explicitly, and this happens before the base
      // handles the click.
      if (Parent() && !Active() && Visible()) SetFocus();
      return Super::Dispatch(message);
    case CM_TEXTCHANGED:
      Super::Dispatch(message);
      if (CaptionBar) CaptionBar->SetCaption(Caption());
      return;
    default:
      return Super::Dispatch(message);
  }
}

int TUnpaintedWPForm::ShowModal() {
  // The style is not set back after the dialog closes.
  if (FormStyle() == fsStayOnTop) SetFormStyle(fsNormal);
  return Super::ShowModal();
}

void TUnpaintedWPForm::SetFocus() {
  if (Parent() && !Active() && HandleAllocated()) meshlo::SetFocus(Handle());
  Super::SetFocus();
}

void TUnpaintedWPForm::GetTabOrderList(std::vector<TWinControl*>& list) {
  // Inside a panel, the form that has the focus adds nothing to the list.
  if (!Parent() || Screen->FocusedForm != this) Super::GetTabOrderList(list);
}

void TUnpaintedWPForm::DoShow() {
  Super::DoShow();
  if (!Parent() || !ActivatesWhenShown) return;
  SetFocus();
  // The surrounding form also records this form as its active control, in addition to the focus
  // set above.
  if (TCustomForm* around = GetParentForm(this)) around->SetActiveControl(this);
}

void TUnpaintedWPForm::DoHide() {
  Super::DoHide();
  FocusNextSibling();
}

void TWPForm::CreateNew(TComponent* owner) {
  Super::CreateNew(owner);
  Wallpaper.Owner = this;
}

void TWPForm::Dispatch(TMessage& message) {
  const TControlWatch self(this);
  Super::Dispatch(message);
  // The title bar follows the activation only after the base has handled it, and only if the form
  // still exists.
  if (self && message.Msg == WM_NCACTIVATE && CaptionBar) CaptionBar->SetActiveAmount(message.WParam != 0);
}

void TWPForm::PaintBackground() {
  TDIB& image = *QuickCanvas().DIB;
  // Works on a copy, so the changes for this one paint do not reach the public Wallpaper. Without
  // an image, Draw fills the form with its color.
  TWallpaper wallpaper = Wallpaper;
  if (Options & wpPlainBackground) wallpaper.Image = nullptr;
  // The borders of the image take the widths of the frame, so a maximized form uses its own set.
  wallpaper.Borders = FrameMargins();
  wallpaper.Draw(image, Width(), Height(), 256);
  OnPaint(this);
}

}  // namespace meshlo
