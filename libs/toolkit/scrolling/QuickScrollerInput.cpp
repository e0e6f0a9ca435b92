/*
 * Turns presses, pointer movement, wheel turns and keys into moves of the bar. A press picks one
 * drag mode, kept in drag_; MouseMove reads it to turn movement into a position or a selection,
 * and EndDrag clears it. Steps from arrows, wheel and keys go through StepTo, and a gesture closes
 * with EndGesture, which lets the bar coast, spring back or settle on a page. Moves can call
 * OnChange, whose handler may destroy the bar, so code that still needs the bar afterwards tests a
 * TControlWatch first.
 */
#include <algorithm>
#include <cmath>

#include "toolkit/painting/CursorDrag.h"
#include "toolkit/painting/SharedTimer.h"
#include "toolkit/scrolling/QuickScroller.h"
#include "window/WindowApi.h"

namespace meshlo {

// --- The mouse

void TQuickScroller::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  const TControlWatch self(this);
  Super::MouseDown(button, shift, x, y);
  if (!self || drag_ != TDrag::None || IsIgnoredExtraMouseEvent(this, shift) || (button == mbRight && PopupMenu())) {
    return;
  }
  if (TabStop()) SetFocus();
  if (!self) return;
  // The extra buttons act as arrows: mbX1 steps towards Min on a horizontal bar but towards Max on
  // a vertical one, and mbX2 does the opposite.
  if (button == mbX1 || button == mbX2) return PressArrow(Vertical() == (button == mbX1) ? SecondArrow : FirstArrow);

  const TPoint point{x, y};
  const TPart part = PartAt(point);
  const bool endless = button != mbLeft || (shift & ssAlt);
  // The comparison relies on both arrows coming first in TPart.
  if (!endless && part <= SecondArrow) return PressArrow(part);
  if (!knobShown_) return;
  // Shift inverts the option: with nbIncrementalScroll a plain press beside the knob steps and
  // Shift makes it a drag; without the option it is the other way round.
  if (!endless && part == Track && Has(nbIncrementalScroll) != ((shift & ssShift) != 0)) {
    return PressArrow(Along(point) < knobStart_ ? FirstArrow : SecondArrow);
  }
  SetQuickCapture(this);
  // drag_ is still None here, so a cursor drag that cannot start leaves nothing but the capture to
  // undo.
  if (endless && !StartCursorDrag(shift)) return ReleaseQuickCapture(this);
  pressPixel_ = Along(point);
  SetOver(Knob);
  if (!Has(nbNotPressed)) SetDown(Knob, true);
  if (endless) {
    BeginEndlessDrag();
  } else {
    BeginDrag(shift, point, part == Knob);
  }
}

TQuickScroller::TZone TQuickScroller::ZoneAt(TPoint point, TShiftState shift) const {
  if (!Has(nbCanSelect)) return TZone::Middle;
  // An end zone takes a third of the knob, at least one pixel and at most 7 scaled pixels, or 24
  // for touch. Unscaled, a knob of 12 pixels has zones of 4, and one of 60 has zones of 7.
  const int end = std::min(std::max(knobExtent_ / 3, 1), DispMetrics().ScaleFloor(shift & ssTouch ? 24 : 7));
  const int at = Along(point) - knobStart_;
  // The End zone is tested first, so it wins on a knob of a single pixel.
  return at >= knobExtent_ - end ? TZone::End : at < end ? TZone::Start : TZone::Middle;
}

// Sets dragged_ to the value that follows the mouse and fixedEnd_ to the end that stays; Drag then
// adds the distance from pressPixel_. Ctrl takes precedence over the zones: it begins a new
// selection even on the knob, and without nbCanSelect it makes the knob jump to the mouse.
void TQuickScroller::BeginDrag(TShiftState shift, TPoint point, bool onKnob) {
  const bool command = (shift & ssCtrl) != 0;
  const TZone zone = onKnob ? ZoneAt(point, shift) : TZone::Middle;
  drag_ = TDrag::Knob;
  dragged_ = position_;
  if (Has(nbCanSelect) && command) {
    drag_ = TDrag::NewSelection;
    dragged_ = fixedEnd_ = PixelToPos(pressPixel_);
  } else if (zone == TZone::Start) {
    drag_ = TDrag::SelectionStart;
    fixedEnd_ = position_ + selLength_;
  } else if (zone == TZone::End) {
    drag_ = TDrag::SelectionEnd;
    fixedEnd_ = position_;
    dragged_ = position_ + selLength_;
  } else if (!Has(nbReversed) && (command || !Has(onKnob ? nbSlideKnob : nbSlideKnobOnly))) {
    // The knob's center jumps to the mouse.
    dragged_ = PixelToPos(pressPixel_ - knobExtent_ / 2 + DispMetrics().LineWidth);
  }
  // A distance of zero applies a jump or a new, empty selection at the press, before the mouse
  // moves.
  Drag(0);
}

// The distance counts from the press, not from the last event, so the knob meets the pointer again
// after being held at an end. With dragged_ at 20 and 0.5 units per pixel, 30 pixels give 35; a
// reversed bar gives 20 - 30 = -10 before clamping.
void TQuickScroller::Drag(int distance) {
  constexpr int moves = smAnimate | smDrag;
  const double value = dragged_ + distance * UnitsPerPixel();
  switch (drag_) {
    case TDrag::Knob:
      return MoveToPos(true, moves, Has(nbReversed) ? dragged_ - distance : value);
    case TDrag::NewSelection:
      return SetSelection(true, smAnimate, fixedEnd_, value);
    case TDrag::SelectionStart:
      // The dragged end stops selMin_ short of the fixed one: with the fixed end at 50 and a
      // minimum of 10, a start dragged to 45 stays at 40. A new selection may cross its fixed end,
      // because SetSelection sorts the two.
      return SetSelection(true, smAnimate, std::min(fixedEnd_ - selMin_, value), fixedEnd_);
    case TDrag::SelectionEnd:
      return SetSelection(true, smAnimate, fixedEnd_, std::max(fixedEnd_ + selMin_, value));
    default:
      return;
  }
}

void TQuickScroller::BeginEndlessDrag() {
  drag_ = TDrag::Endless;
  // For this bar dragged_ is the center of the selection, which lets Zoom change the length around
  // it.
  dragged_ = position_ + selLength_ * 0.5;
  // Kept apart from selLength_, which may be rounded to whole units and would then swallow small
  // zoom steps.
  zoomedLength_ = selLength_;
  if (linkedScroller_) linkedScroller_->dragged_ = linkedScroller_->position_;
}

void TQuickScroller::DragEndlessly(TShiftState shift) {
  const TPoint delta = GetCursorDragDelta();
  const int along = Along(delta), across = Vertical() ? delta.X : delta.Y;
  const auto drag = [](TQuickScroller& bar, int distance) {
    const double half = bar.selLength_ * 0.5;
    // The movement is added to dragged_ at each step and clamped there, so turning back at an end
    // takes effect at once. The minus sign makes the content follow the mouse.
    bar.dragged_ =
        std::clamp(bar.dragged_ - distance * bar.MoveSpeed, bar.min_ + half, std::max(bar.min_, bar.max_ - half));
    bar.MoveToPos(true, smAnimate | smDrag, bar.dragged_ - half);
  };
  // Moving the linked bar runs its handlers, which may destroy this bar before its own turn comes.
  const TControlWatch self(this);
  if (linkedScroller_) {
    drag(*linkedScroller_, across);
  } else if (Has(nbCanSelect)) {
    return Zoom(shift, along, Vertical() ? -across : across);
  }
  if (self) drag(*this, along);
}

void TQuickScroller::Zoom(TShiftState shift, int along, int across) {
  // The lower limit keeps the length above zero in a range that is not empty; a length of zero
  // could not grow again by multiplication.
  const double range = max_ - min_, shortest = std::max(selMin_, range / (1 << 20));
  // At a MoveSpeed of 1, each pixel halves or doubles the length: 40 becomes 20 for an across of 1
  // and 80 for -1.
  zoomedLength_ *= std::exp2(-std::clamp(across, -32, 32) * MoveSpeed);
  zoomedLength_ = std::clamp(zoomedLength_, shortest, std::max(shortest, range));
  const double half = zoomedLength_ * 0.5;
  // A pixel moves the center by half the selection, but at most by a quarter of the range, so
  // movement gets finer as the selection shrinks. With Ctrl, only the length changes.
  if (!(shift & ssCtrl)) dragged_ -= MoveSpeed * std::min(range * 0.25, half) * along;
  dragged_ = std::clamp(dragged_, min_ + half, std::max(min_ + half, max_ - half));
  // The length glides only with a negative smoothing time. Otherwise both values are set at once,
  // so that the position does not trail behind the length.
  SetSelection(true, smoothingTime_ < 0 ? smAnimate : 0, dragged_ - half, dragged_ + half);
}

void TQuickScroller::MouseMove(TShiftState shift, int x, int y) {
  const TControlWatch self(this);
  Super::MouseMove(shift, x, y);
  if (!self) return;
  const TPoint point{x, y};
  if (drag_ == TDrag::Endless) {
    DragEndlessly(shift);
  } else if (drag_ != TDrag::None) {
    Drag(Along(point) - pressPixel_);
  } else {
    const TPart part = PartAt(point);
    SetOver(part);
    if (Has(nbCanSelect)) ShowZoneCursor(part, point, shift);
  }
}

void TQuickScroller::ShowZoneCursor(TPart part, TPoint point, TShiftState shift) {
  constexpr TCursor horizontalStart = 200, verticalStart = 202;  // the cursor for the other end has the next number
  // Uses the same ZoneAt as BeginDrag, so the cursor tells which end a plain press would drag.
  const TZone zone = part == Knob ? ZoneAt(point, shift) : TZone::Middle;
  const TCursor start = Vertical() ? verticalStart : horizontalStart;
  SetCursor(zone == TZone::Middle ? crDefault : zone == TZone::Start ? start : static_cast<TCursor>(start + 1));
}

void TQuickScroller::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  const TControlWatch self(this);
  Super::MouseUp(button, shift, x, y);
  if (self) EndDrag();
  if (!self) return;
  const TPoint point{x, y};
  // A lifted finger leaves no pointer over the bar, so no part stays lit after a touch.
  const bool isOver = GetLocalRect(this).Contains(point) && !(shift & ssTouch);
  SetOver(isOver ? std::optional(PartAt(point)) : std::nullopt);
}

void TQuickScroller::EndDrag() {
  // Clearing drag_ first makes a nested call return at once, and lets ClampPosition wrap again on
  // an endless bar.
  const TDrag ended = std::exchange(drag_, TDrag::None);
  if (ended == TDrag::None) return;
  if (ended == TDrag::Arrow) CancelSharedTimerFor(this);
  if (ended == TDrag::Endless) EndCursorDrag();
  if (IsDestroying()) return;
  ReleaseQuickCapture(this);
  SetDown(ended == TDrag::Arrow ? pressedArrow_ : Knob, false);
  const TControlWatch self(this);
  // The linked bar took its own speed samples during the drag, so it coasts or settles on its own.
  if (ended == TDrag::Endless && linkedScroller_) linkedScroller_->EndGesture();
  if (self && Has(nbUpdateOnChange)) Update();
  if (self) EndGesture();
}

// --- Steps

void TQuickScroller::StepTo(double position) {
  // On an endless bar smKeepInside must be left out, since MoveTo would clamp the position before
  // ClampPosition could wrap it.
  MoveToPos(true, Has(nbEndless) ? smAnimate : smAnimate | smKeepInside, position);
}

void TQuickScroller::PressArrow(TPart arrow) {
  SetQuickCapture(this);
  drag_ = TDrag::Arrow;
  pressedArrow_ = arrow;
  SetDown(arrow, true);
  MakeStep(240);
}

void TQuickScroller::MakeStep(int delay) {
  // The timer starts before the step: if OnChange ends the drag, EndDrag can then cancel it. The
  // first delay is longer than the 30 of the repeats, so a short press makes one step.
  StartSharedTimer(delay, On<&TQuickScroller::RepeatStep>(this));
  const bool forward = (pressedArrow_ == SecondArrow) != Has(nbReversed);
  StepTo(forward ? position_ + std::abs(LineSize) : position_ - std::abs(LineSize));
}

bool TQuickScroller::DoMouseWheel(TShiftState shift, int wheelDelta, TPoint) {
  if (!Enabled() || wheelDelta == 0) return Enabled();
  const double notches = (shift & ssDouble ? -wheelDelta : wheelDelta) / double{WheelNotch};
  // Turning back drops the remainder: 0.4 notches left and a turn of -0.25 give -0.25, not 0.15.
  wheelRemainder_ = wheelRemainder_ * notches < 0 ? notches : wheelRemainder_ + notches;
  const double line = std::abs(LineSize);
  // With pages or few lines, the bar moves one line at a time, however fast the wheel turns. Touch pads send fractions
  // of a notch, which are added up.
  const bool coarse = Has(nbPages) || LineSize < 0 || LineSize >= (moveMax_ - moveMin_) / 16;
  double distance = wheelRemainder_ * line;
  // A coarse step waits for half a notch, then moves one whole line and drops the remainder.
  if (coarse) {
    distance = std::abs(wheelRemainder_) < 0.5 ? 0 : std::copysign(line, wheelRemainder_);
  } else if (Has(nbInteger)) {
    distance = std::trunc(distance);
  }
  if (distance == 0) return true;
  // Keeps what rounding cut off. With whole positions, a LineSize of 3 and half a notch, 1.5 is
  // cut to 1, and 0.5 - 1/3 of a notch remains.
  wheelRemainder_ = coarse ? 0 : wheelRemainder_ - distance / line;
  Blink(distance > 0 ? FirstArrow : SecondArrow);
  const TControlWatch self(this);
  StepTo(position_ - distance);
  if (self) EndGesture();
  return true;
}

namespace {

// The key codes from VK_PRIOR to VK_LEFT are contiguous and include End and Home. Up and Down are
// left out, so they stay unhandled.
bool IsScrollKey(int key) { return (key >= VK_PRIOR && key <= VK_LEFT) || key == VK_RIGHT || key == VK_INSERT; }

}  // namespace

void TQuickScroller::KeyDown(std::uint16_t& key, TShiftState shift) {
  const TControlWatch self(this);
  Super::KeyDown(key, shift);
  if (!self || !IsScrollKey(key)) return;
  // Zero marks the key as handled.
  const int pressed = std::exchange(key, 0);
  keyScrolling_ = true;
  const double line = std::abs(LineSize);
  switch (pressed) {
    case VK_PRIOR:
      return StepTo(position_ - PageSize);
    case VK_NEXT:
      return StepTo(position_ + PageSize);
    case VK_HOME:
      return StepTo(moveMin_);
    case VK_END:
      return StepTo(moveMax_);
    case VK_LEFT:
      return StepTo(position_ - line);
    case VK_RIGHT:
      return StepTo(position_ + line);
    // Only Insert gets here; it goes to the middle of the move range.
    default:
      return StepTo((moveMin_ + moveMax_) * 0.5);
  }
}

void TQuickScroller::KeyUp(std::uint16_t& key, TShiftState shift) {
  const TControlWatch self(this);
  Super::KeyUp(key, shift);
  // A held key repeats KeyDown, but the gesture ends once, at the release. The flag also ignores
  // the release of a key that was pressed elsewhere.
  if (self && IsScrollKey(key) && std::exchange(keyScrolling_, false)) EndGesture();
}

}  // namespace meshlo
