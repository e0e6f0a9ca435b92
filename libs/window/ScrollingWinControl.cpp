/*
 * Works out how large the content of a scrolling control is and lays out the children in that
 * area. CalcAutoRange derives a range from the children for each scroll bar, and AdjustClientRect
 * turns ranges and positions into the rectangle for the layout. A range set by hand turns
 * automatic scrolling off for both directions. TScrollBox adds a border, which is part of the
 * window styles and therefore needs a new window when it changes.
 */
#include "window/ScrollingWinControl.h"

#include <algorithm>

namespace meshlo {

MESHLO_DEFINE_CLASS(TScrollingWinControl)
MESHLO_DEFINE_CLASS(TScrollBox)

void TControlScrollBar::Assign(const TControlScrollBar& source) {
  Visible = source.Visible;
  // This also turns off AutoScroll in the control that owns this bar.
  SetRange(source.Range());
  SetPosition(source.Position());
  Increment = source.Increment;
}

void TControlScrollBar::SetColor(TColor value) {
  if (color_ == value) return;
  color_ = value;
  parentColor_ = false;
}

void TControlScrollBar::SetParentColor(bool value) {
  if (value) color_ = clBtnHighlight;
  parentColor_ = value;
}

// Keeps the value just while the control is being read. At other times, the position becomes 0.
void TControlScrollBar::SetPosition(int value) { position_ = control_->IsReading() ? value : 0; }

void TControlScrollBar::SetRange(int value) {
  control_->autoScroll_ = false;
  // Tells ChangeScaleDpi that this range was set explicitly and has to be scaled even during
  // loading.
  scaled_ = true;
  DoSetRange(value);
}

void TControlScrollBar::CalcAutoRange() {
  if (!control_->AutoScroll()) return;
  // Calls DoSetRange, because SetRange would turn AutoScroll off.
  if (!control_->AutoScrollEnabled()) return DoSetRange(0);
  const TAlign first = vertical_ ? alTop : alLeft, last = vertical_ ? alBottom : alRight;
  const TAnchors firstAnchor = vertical_ ? akTop : akLeft, lastAnchor = vertical_ ? akBottom : akRight;
  int range = 0, aligned = 0;
  for (int i = 0; i < control_->ControlCount(); ++i) {
    TControl* child = control_->GetControl(i);
    if (!child->Visible()) continue;
    const int start = vertical_ ? child->Top() : child->Left(), size = vertical_ ? child->Height() : child->Width();
    // A child that is also anchored to the far edge changes its size with the client area, so it
    // must not determine the range.
    const bool fixed = child->Align() == alNone && (child->Anchors() & (firstAnchor | lastAnchor)) == firstAnchor;
    // Child positions are relative to the scrolled view, so the scroll position is added back.
    // With a child from 50 to 150, a bottom-aligned one of 20 and no margin, the range is 170.
    if (child->Align() == first || fixed) range = std::max(range, position_ + start + size);
    if (child->Align() == last) aligned += size;
  }
  DoSetRange(Margin + aligned + range);
}

void TScrollingWinControl::Create(TComponent* owner) {
  Super::Create(owner);
  ControlStyle |= csNeedsBorderPaint | csNoOwnView;
}

void TScrollingWinControl::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_SIZE:
      return WMSize(message);
    case WM_NCCALCSIZE:
      return;
    default:
      return Super::Dispatch(message);
  }
}

void TScrollingWinControl::WMSize(TMessage& message) {
  const TControlWatch self(this);
  {
    // Resizing can move children many times. The raised level makes CalcAutoRange return at once,
    // and the ranges are calculated a single time after this block has ended.
    const DeletionSafeDuring keepRanges(this, autoRangeLevel_, autoRangeLevel_ + 1);
    Super::Dispatch(message);
    // Handlers of the size message may delete this control.
    if (!self) return;
    const std::uint64_t state = message.WParam;
    Resizing(state == 0xFFFFFFFF ? OnlySize : state <= 2 ? static_cast<int>(state) : 0);
  }
  if (self) CalcAutoRange();
}

void TScrollingWinControl::CalcAutoRange() {
  if (autoRangeLevel_ > 0) return;
  HorzScrollBar.CalcAutoRange();
  VertScrollBar.CalcAutoRange();
}

void TScrollingWinControl::SetAutoScroll(bool value) {
  if (autoScroll_ == value) return;
  autoScroll_ = value;
  if (value) return CalcAutoRange();
  HorzScrollBar.SetRange(0);
  VertScrollBar.SetRange(0);
}

void TScrollingWinControl::AutoScrollInView(TControl* control) {
  if (control && !control->IsLoading() && !IsLoading()) ScrollInView(control);
}

void TScrollingWinControl::ScrollInView(TControl* control) {
  if (!control) return;
  const TRect client = control->GetClientRect();
  const TPoint from = ScreenToClient(control->ClientToScreen({client.Left, client.Top}));
  const auto scroll = [](TControlScrollBar& bar, int start, int size, int room) {
    start -= bar.Margin;
    // The margin counts on both sides. Without one, a control of 100 at 250 ends at 350. In a room
    // of 300, a position 50 higher is requested.
    int end = start + size + 2 * bar.Margin;
    if (start < 0) return bar.SetPosition(bar.Position() + start);
    if (end <= room) return;
    // If the control is larger than the room, its start is what should be visible, so the end is
    // limited to one room after it.
    end = std::min(end, start + room);
    bar.SetPosition(bar.Position() + end - room);
  };
  scroll(HorzScrollBar, from.X, client.Right, ClientWidth());
  scroll(VertScrollBar, from.Y, client.Bottom, ClientHeight());
}

void TScrollingWinControl::AdjustClientRect(TRect& rect) {
  const int left = -HorzScrollBar.Position(), top = -VertScrollBar.Position();
  // The rectangle passed in is replaced. At position 40, with a range of 500 and a client height
  // of 300, it reaches from -40 to 460.
  rect = {left, top, left + std::max(HorzScrollBar.Range(), ClientWidth()),
          top + std::max(VertScrollBar.Range(), ClientHeight())};
  Super::AdjustClientRect(rect);
}

void TScrollingWinControl::AlignControls(TControl* control, TRect& rect) {
  CalcAutoRange();
  Super::AlignControls(control, rect);
}

void TScrollingWinControl::ChangeScaleDpi(int m, int d, bool isDpiChange) {
  for (TControlScrollBar* bar : {&HorzScrollBar, &VertScrollBar}) {
    // The flag is cleared even if the scale stays the same. During loading, a range that wasn't
    // set explicitly is not scaled.
    const bool scaled = std::exchange(bar->scaled_, false) || !IsLoading();
    if (m == d) continue;
    bar->SetPosition(0);
    // Automatic ranges follow from the children and are not scaled here. A manual range of 200
    // becomes 300 for 144 to 96.
    if (!autoScroll_ && scaled) bar->DoSetRange(MulDiv(bar->Range(), m, d));
  }
  Super::ChangeScaleDpi(m, d, isDpiChange);
}

void TScrollingWinControl::CreateParams(TCreateParams& params) {
  Super::CreateParams(params);
  // These class styles would repaint the whole window on each change of size.
  params.ClassStyle &= ~(CS_HREDRAW | CS_VREDRAW);
}

BridgeHandle TScrollingWinControl::CreateControlHandle() {
  return ControlStyle & csNoOwnView ? nullptr : Super::CreateControlHandle();
}

void TScrollBox::Create(TComponent* owner) {
  Super::Create(owner);
  // Replaces the flags set by the inherited Create, so csNoOwnView has to be repeated. Without it,
  // CreateControlHandle would create a view.
  ControlStyle = csAcceptsControls | DefaultControlStyle | csNoOwnView;
  SetBounds(0, 0, 185, 41);
}

void TScrollBox::CreateParams(TCreateParams& params) {
  Super::CreateParams(params);
  // Both conditions must agree, because the 3D edge is an extended style and the plain border a
  // normal one.
  if (borderStyle_ == bsSingle) (Ctl3D() ? params.ExStyle : params.Style) |= Ctl3D() ? WS_EX_CLIENTEDGE : WS_BORDER;
}

void TScrollBox::Dispatch(TMessage& message) {
  if (message.Msg == CM_CTL3DCHANGED && borderStyle_ == bsSingle) RecreateWnd();
  Super::Dispatch(message);
}

void TScrollBox::SetBorderStyle(TBorderStyle value) {
  if (borderStyle_ == value) return;
  borderStyle_ = value;
  RecreateWnd();
}

}  // namespace meshlo
