/*
 * Calculates the geometry of a scroll bar, finds the part under a point and fades the parts'
 * highlights. Changes of size, options, style or enabled state lead to UpdateLayout, which divides
 * the length into arrows and track and then calls UpdateKnobSize and, through it, PlaceKnob. That
 * order matters, because the knob's position depends on the track and on the knob's length.
 * Lengths are measured along the bar, and Section turns them into rectangles for either
 * orientation.
 */
#include "toolkit/scrolling/QuickScroller.h"

#include <algorithm>
#include <cmath>

#include "platform/Numbers.h"
#include "raster/SystemColors.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/TouchTools.h"
#include "toolkit/look/UISettings.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickScroller)

void TQuickScroller::Create(TComponent* owner) {
  Super::Create(owner);
  ControlStyle &= ~(csAcceptsControls | csSetCaption);
  SetQuickOptions(QuickOptions() | qoTouchTarget);
  SetColor(0xC0C0C0);
  SetStyle(ssDefault);
  for (TPartLook& look : looks_) look.Glow = HighVisibilityEnabled;
}

void TQuickScroller::Destroy() {
  EndDrag();
  SetLinkedScroller(nullptr);
  Super::Destroy();
}

void TQuickScroller::Loaded() {
  Super::Loaded();
  SetOptions(options_ | nbPaint_Arrows | nbPaint_Handle);
}

void TQuickScroller::Notification(TComponent* component, ComponentOperation operation) {
  Super::Notification(component, operation);
  // The linked scroller is being freed, so the pointer must not outlive it.
  if (operation == ComponentOperation::Remove && component == linkedScroller_) linkedScroller_ = nullptr;
}

void TQuickScroller::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_SIZE:
    case CM_ENABLEDCHANGED: {
      const TControlWatch self(this);
      Super::Dispatch(message);
      if (self) UpdateLayout();
      return;
    }
    case WM_CAPTURECHANGED: {
      const TControlWatch self(this);
      // The message doesn't always mean that this control has lost the capture, so the drag ends
      // only if it has.
      if (!HasQuickCapture(this)) EndDrag();
      if (self) Super::Dispatch(message);
      return;
    }
    case WM_SETFOCUS:
    case WM_KILLFOCUS: {
      const TControlWatch self(this);
      Super::Dispatch(message);
      if (!self) return;
      if (TabStop()) Invalidate();
      // The release of a held key would go to the newly focused control, so the gesture is ended
      // here.
      if (std::exchange(keyScrolling_, false) && message.Msg == WM_KILLFOCUS) EndGesture();
      return;
    }
    case WM_GETDLGCODE:
      message.Result = DLGC_WANTARROWS;
      return;
    case CM_COLORCHANGED:
      ShadeBaseInit(shade_, RGBOf(Color()), 86);
      Invalidate();
      return Super::Dispatch(message);
    case CM_MOUSELEAVE:
      // During a drag the parts stay lit even if the mouse leaves the bar.
      if (drag_ == TDrag::None) SetOver({});
      return Super::Dispatch(message);
    default:
      return Super::Dispatch(message);
  }
}

void TQuickScroller::ChangeScale(int m, int d) {
  const TControlWatch self(this);
  Super::ChangeScale(m, d);
  // Only the arrow width is stored in pixels by the caller. The other sizes are derived from the
  // metrics in UpdateLayout.
  if (self && m != d) SetArrowsWidth(MulDiv(arrowsWidth_, m, d));
}

TColor TQuickScroller::GetBackgroundColor() {
  return style_ == ssSoberOpaque ? Color() : GetParentBackgroundColor(this);
}

void TQuickScroller::SetLinkedScroller(TQuickScroller* value) {
  if (value == linkedScroller_) return;
  if (linkedScroller_) RemoveFreeNotification(linkedScroller_);
  linkedScroller_ = value;
  // The notification lets Notification clear the pointer when the other scroller is freed first.
  if (value) FreeNotification(value);
}

void TQuickScroller::SetOrientation(TTrackBarOrientation value) {
  orientation_ = value;
  UpdateLayout();
}

void TQuickScroller::SetOptions(TNumBarOptions value) {
  if (options_ == value) return;
  options_ = value;
  if (!Has(nbCanSelect)) selMin_ = 0;
  selLength_ = std::clamp(selLength_, selMin_, LongestSelection());
  UpdateLayout();
}

void TQuickScroller::SetStyle(TQuickScrollerStyle value) {
  style_ = value;
  SetTransparent(value != ssDefault && value != ssSimpleOpaque && value != ssSoberOpaque);
  UpdateLayout();
}

void TQuickScroller::SetBtnStyle(TBtnFrameStyle value) {
  btnStyle_ = value == FS_Transparent ? FS_VectorTransparent : value;
  UpdateLayout();
}

void TQuickScroller::SetArrowsWidth(int value) {
  arrowsWidth_ = value;
  UpdateLayout();
}

// --- Layout

int TQuickScroller::PageCount() const {
  // A range of 90 with a PageSize of 10 gives 10 pages. The limit of 1000 keeps the conversion to
  // int in range for huge ranges.
  return PageSize > 0 ? RoundToInt(std::min((moveMax_ - moveMin_) / PageSize, 1000.0)) + 1 : 1;
}

// With nbPages, the square cells are centered and the arrows share the rest. For length 200,
// thickness 20 and 5 pages, a cell is min(20, 40) = 20, the pages take 100 and each arrow gets 50.
void TQuickScroller::UpdateLayout() {
  if (IsLoading()) return;
  const int line = DispMetrics().LineWidth;
  const int length = Vertical() ? Height() : Width(), thickness = Vertical() ? Width() : Height();
  const int bare = PartBorder() == TQuickBorderStyle::bsNone ? line : 0;
  // If there are so many pages that their dots would be too small, the bar has a plain knob.
  const int cell = Has(nbPages) ? std::min(thickness, length / PageCount()) : 0;
  cellSize_ = cell >= DispMetrics().ScaleFloor(6) ? cell : 0;
  const int pages = cellSize_ * PageCount();
  arrowLength_ = pages > 0 ? (length - pages) / 2 : arrowsWidth_;
  // The two arrows overlap by one line. With length 40 and a line of 2, each is 21 long.
  if (Has(nbArrowsOnly)) arrowLength_ = (length + line) / 2;
  // Arrows that don't fit are dropped, so that the track gets the whole length. Subtracting a line
  // allows for the overlap above.
  if (!Enabled() || Has(nbHideArrows) || (!Has(nbCanSelect) && length < 2 * arrowLength_ - line)) arrowLength_ = 0;
  trackStart_ = arrowLength_ > 0 ? arrowLength_ + bare : line;
  trackLength_ = std::max(0, pages > 0 ? pages - 2 * bare : length - 2 * trackStart_);
  UpdateKnobSize();
  Invalidate();
}

// Sizes here include the knob's border, which knobLength_ leaves out. With a line of 1, a track of
// 198 and a range of 9, room is 200 and the proportional size 200 / 10 = 20. At normal scale the
// minimum of 22 replaces it, and knobLength_ becomes 20.
void TQuickScroller::UpdateKnobSize() {
  const TDispMetrics& metrics = DispMetrics();
  const int border = 2 * metrics.LineWidth, room = trackLength_ + border;
  int size = cellSize_, smallest = 0;
  if (Has(nbCanSelect)) {
    size = border;
  } else if (cellSize_ == 0) {
    const double range = moveMax_ - moveMin_;
    // With nb1To1KnobWidth, the knob has as many pixels to travel as the range has units, unless a
    // minimum makes it longer.
    size = RoundToInt(Has(nb1To1KnobWidth) ? std::max(room - range, 0.0) : room / (range + 1));
    smallest = std::max(metrics.ScaleFloor(11), std::min(RoundToInt(room * (2 / 3.0)), metrics.ScaleFloor(22)));
    if (Has(nbShowNumber)) {
      double width = 0, height = 0;
      QuickFont()->TextExtentF(IntToText(std::llround(std::max(std::abs(max_), std::abs(min_)))), width, height);
      size = std::max(size, RoundUpToInt(width) + metrics.ScaleFloor(16));
    } else {
      size = std::max(size, smallest);
    }
    OnSetKnobWidth(this, size);
    // The minimum or the number's width may exceed a short track, so this limit comes after them.
    // Snapping then only rounds down: with a border of 2 and a grid of 3, 23 becomes 22.
    size = std::min(size, room);
    if (Has(nbSnapKnobWidth) && style_ == ssDefault) {
      const int grid = metrics.ScaleFloor(3);
      size = (size + border) / grid * grid - border;
    }
  }
  knobLength_ = std::max(0, size - border);
  // A knob that can't have its smallest size is hidden, but a selection is always shown.
  knobShown_ = Has(nbCanSelect) || (Enabled() && smallest < trackLength_);
  PlaceKnob();
}

void TQuickScroller::PlaceKnob() {
  const int line = DispMetrics().LineWidth;
  const double from = std::clamp(position_, moveMin_, moveMax_);
  int start = PosToPixel(from), extent = Has(nbReversed) ? 0 : knobLength_ + 2 * line;
  if (Has(nbCanSelect)) {
    const int shortest = 3 * line;
    // Near the end of the track, the start moves back to leave room for the shortest visible
    // selection.
    start = std::min(start, trackStart_ + trackLength_ - shortest);
    extent = 2 * line + std::max(shortest, PosToPixel(std::min(moveMax_, from + selLength_)) - start);
  }
  start -= line;
  // With nbShowNumber, the text can change although the knob stays in place, so it is repainted
  // anyway.
  if (start == knobStart_ && extent == knobExtent_ && !Has(nbShowNumber)) return;
  // The track has its own border lines on both sides of the knob.
  const auto invalidate = [&] { InvalidateRect(Section(knobStart_ - 2 * line, knobStart_ + knobExtent_ + 2 * line)); };
  invalidate();
  knobStart_ = start;
  knobExtent_ = extent;
  invalidate();
}

// The knob's start travels over the track minus the knob. With a range of 100 from 0, a track of
// 220 starting at 10 and a knob of 20, position 50 gives 50 * 200 / 100 + 10 = 110. An empty range
// would divide by zero.
int TQuickScroller::PosToPixel(double position) const {
  const double range = moveMax_ - moveMin_;
  if (range <= 0) return trackStart_;
  return RoundToInt((position - moveMin_) * (trackLength_ - knobLength_) / range) + trackStart_;
}

// The inverse scale of PosToPixel, 0.5 in its example. It is 0 if the knob fills the track, so
// dragging can't divide by zero.
double TQuickScroller::UnitsPerPixel() const {
  const int room = trackLength_ - knobLength_;
  return room > 0 ? (moveMax_ - moveMin_) / room : 0;
}

TRect TQuickScroller::Section(int from, int to) const {
  return Vertical() ? TRect{0, from, Width(), to} : TRect{from, 0, to, Height()};
}

TRect TQuickScroller::TrackRect() const {
  const int line = DispMetrics().LineWidth;
  return Section(trackStart_ - line, trackStart_ + trackLength_ + line);
}

std::vector<TRect> TQuickScroller::TrackAroundKnob() const {
  const int line = DispMetrics().LineWidth, from = trackStart_ - line, to = trackStart_ + trackLength_ + line;
  // The track is also needed behind a knob in the transparent style. Otherwise the knob's section
  // is left out.
  if (!knobShown_ || btnStyle_ == FS_VectorTransparent) return {Section(from, to)};
  std::vector<TRect> parts;
  if (knobStart_ > from) parts.push_back(Section(from, knobStart_));
  if (knobStart_ + knobExtent_ < to) parts.push_back(Section(knobStart_ + knobExtent_, to));
  return parts;
}

TRect TQuickScroller::PartRect(TPart part) const {
  const int length = Vertical() ? Height() : Width();
  switch (part) {
    case FirstArrow:
      return Section(0, arrowLength_);
    case SecondArrow:
      return arrowLength_ > 0 ? Section(length - arrowLength_, length) : TRect();
    case Knob:
      return knobShown_ ? Section(knobStart_, knobStart_ + knobExtent_) : TRect();
    default:
      return TrackRect();
  }
}

TQuickScroller::TPart TQuickScroller::PartAt(TPoint point) const {
  // The ends of a selection can also be grabbed from slightly outside.
  const int reach = Has(nbCanSelect) ? DispMetrics().ScaleFloor(InputDeviceType == 2 ? 24 : 2) : 0;
  const int at = Along(point);
  // The knob is tested first, so its extended reach wins over an adjacent arrow.
  if (knobShown_ && at >= knobStart_ - reach && at < knobStart_ + knobExtent_ + reach) return Knob;
  for (const TPart arrow : {FirstArrow, SecondArrow}) {
    if (PartRect(arrow).Contains(point)) return arrow;
  }
  return Track;
}

// --- How the parts look

void TQuickScroller::SetOver(std::optional<TPart> part) {
  for (const TPart each : {FirstArrow, SecondArrow, Knob}) {
    // The knob lights up wherever the mouse is over the bar, an arrow only under the mouse.
    // Without a part, everything goes dark.
    const bool over = part && (each == Knob || each == part) && Enabled();
    if (std::exchange(looks_[each].Over, over) != over) Glow(each);
  }
}

void TQuickScroller::SetDown(TPart part, bool value) {
  if (std::exchange(looks_[part].Down, value) != value) InvalidatePart(part);
}

void TQuickScroller::Glow(TPart part) {
  // A hidden control or disabled animations make the part jump to its final look.
  if (FancyAnimationsLevel > 0 && !IsQuickControlHidden(this)) {
    RegisterAnimation(AnimateGlow, this);
    return;
  }
  looks_[part].Glow = IsLit(part);
  InvalidatePart(part);
}

// Starts at full glow, from which the animation fades to the part's normal state.
void TQuickScroller::Blink(TPart part) {
  looks_[part].Glow = 1;
  Glow(part);
}

void TQuickScroller::GlowStep() {
  bool done = true;
  for (const TPart part : {FirstArrow, SecondArrow, Knob}) {
    TPartLook& look = looks_[part];
    const float before = look.Glow;
    // One registration serves all three parts. &= still calls the function after another part has
    // reported that it isn't done, so they fade together.
    done &= AnimateTowards(IsLit(part), look.Glow, 150, 400);
    if (look.Glow != before) InvalidatePart(part);
  }
  if (done) UnregisterAnimation(AnimateGlow, this);
}

}  // namespace meshlo
