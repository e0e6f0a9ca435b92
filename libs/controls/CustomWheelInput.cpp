/*
 * Turns presses, movements, touches, gestures and the mouse wheel into changes of the value. A
 * drag runs through BeginHold, MoveBy and EndHold: the first notes the start, the second moves
 * dragPos_ and derives the value from it, and the last decides whether to call OnRelease. A held
 * button can instead repeat steps, for which MakeStep starts the timer again after each one. drag_
 * tells which kind is active and keeps a second press or the mouse wheel from interfering;
 * gestures do not set it. valueAtPress_ is the starting value of a drag, but the value to stop at
 * while steps repeat.
 */
#include <algorithm>
#include <cmath>
#include <utility>

#include "controls/CustomWheel.h"
#include "platform/Numbers.h"
#include "runtime/Scope.h"
#include "toolkit/look/TouchTools.h"
#include "toolkit/painting/CursorDrag.h"
#include "toolkit/painting/SharedTimer.h"
#include "window/WindowApi.h"

namespace meshlo {

void TCustomWheel::Dispatch(TMessage& message) {
  const TControlWatch self(this);
  switch (message.Msg) {
    case WM_CANCELMODE:
    case WM_CAPTURECHANGED:
      Super::Dispatch(message);
      if (self && !MouseCapture()) EndMouseDrag(0);  // there will be no event for the release
      return;
    case WM_CONTEXTMENU:
      if (drag_ == TDrag::None && !rightPressUsed_) return Super::Dispatch(message);
      message.Result = 1;
      return;
    case CM_CURSORCHANGED:
      ownCursor_ = Cursor();
      return Super::Dispatch(message);
    case CM_MOUSEENTER:
      hover_ = Enabled();
      if (FXWhen == FX_OnOver && (!GetCaptureControl() || GetCaptureControl() == Parent())) SetFXActive(hover_);
      return Super::Dispatch(message);
    case CM_MOUSELEAVE:
      hover_ = false;
      if (FXWhen == FX_OnOver) SetFXActive(pressed_);
      if (drag_ == TDrag::None) stepDir_ = 0;
      return Super::Dispatch(message);
    default:
      return Super::Dispatch(message);
  }
}

// --- Dragging, common to mouse, touch and gestures

void TCustomWheel::BeginHold() {
  BeginMove();
  if (linkedWheel_) linkedWheel_->BeginMove();
  SetPressed(true);
}

void TCustomWheel::EndHold(bool alwaysNotify) {
  const TControlWatch self(this);
  const AtExit released([&] {
    // This runs after the calls of OnRelease, so their handlers still find Pressed() true.
    if (self) SetPressed(false);
  });
  if (linkedWheel_ && linkedWheel_->Value() != linkedWheel_->valueAtPress_) linkedWheel_->OnRelease(linkedWheel_);
  if (self && (alwaysNotify || Has(wwNeedRelease) || Value() != valueAtPress_)) OnRelease(this);
}

// Places dragPos_ on a track where a step is StepLength() long and a pause adds PauseLength().
// With a MoveSpeed of 32 and a SlowMotionDiv of 4, these are 64 and 2560. From a minimum of 0, the
// value 10 with a pause at 10 thus starts at 640 + 2560 = 3200, the far end of the pause. MoveBy
// corrects this if the drag goes down.
void TCustomWheel::BeginMove() {
  valueAtPress_ = Value();
  dragPos_ = (double(Value()) - Min()) * StepLength();
  atPause_ = false;
  if (pausesOff_) return;
  for (const int pause : pauses_) {
    if (pause <= Value()) dragPos_ += PauseLength();
    if (pause == Value()) atPause_ = true;
  }
}

void TCustomWheel::RestartDrag() {
  // EndHold must still compare with the value before the press, not with the one set during the
  // drag.
  const int before = valueAtPress_;
  BeginMove();
  valueAtPress_ = before;
}

double TCustomWheel::DragLength() const {
  // Without wwEndless, a pause at Max() adds no length. Otherwise, a drag could run on unseen
  // beyond the end and would have to undo that before turning back had an effect.
  const auto rests =
      pausesOff_ ? 0 : std::ranges::count_if(pauses_, [&](int p) { return Has(wwEndless) || p < Max(); });
  return (double(RangeMax()) - Min()) * StepLength() + double(rests) * PauseLength();
}

void TCustomWheel::MoveBy(TShiftState shift, double distance) {
  if (distance == 0) return;
  // With the default speeds, a pixel adds 32 * 4 = 128, which is two steps, and a pause lasts 20
  // pixels. A fine drag adds 32, half a step.
  dragPos_ += distance * MoveSpeed * (shift & fineMask_ ? 1 : SlowMotionDiv);
  // If the drag begins at a pause, it leaves the pause immediately, in both directions.
  if (std::exchange(atPause_, false) && distance < 0) dragPos_ -= PauseLength();
  const double length = DragLength();
  // At the end of the range the position stops, so that turning back has an immediate effect.
  dragPos_ = !Has(wwEndless) ? std::clamp(dragPos_, 0.0, std::max(0.0, length))
             : length > 0    ? dragPos_ - std::floor(dragPos_ / length) * length
                             : 0;
  double pos = dragPos_;
  if (!pausesOff_) {
    // Takes off the length of the pauses already passed. Inside a pause, the position is held at
    // its start: with the default speeds, a minimum of 0 and a pause at 10, a dragPos_ of 1000
    // becomes 640, the value 10.
    for (const int pause : pauses_) {
      const double rest = (double(pause) - Min()) * StepLength();
      if (pos < rest + PauseLength()) {
        pos = std::min(pos, rest);
        break;
      }
      pos -= PauseLength();
    }
  }
  const TControlWatch self(this);
  SetValueEx(std::llrint(pos / StepLength()) + Min(), true, (shift & ssTouch) || Has(wwTweakSmoothing));
  if (!self || !Has(wwDelayedChange)) return;
  constexpr int atRest = 60;
  StartSharedTimer(atRest, On<&TCustomWheel::DelayedRelease>(this));
}

void TCustomWheel::DelayedRelease(TObject*) {
  CancelSharedTimer(On<&TCustomWheel::DelayedRelease>(this));
  OnRelease(this);
}

void TCustomWheel::DragBy(TShiftState shift, double up, double right, double sidewaysDistance) {
  double distance = up, across = right;
  if (DragsHorizontally()) std::swap(distance, across);
  constexpr double free = 12;
  // At 112 pixels sideways the speed is halved, as 2 to the power of -0.01 * (112 - 12) is 0.5.
  // With a linked wheel, sideways movement can turn that wheel and must not slow this one.
  if (!linkedWheel_ && sidewaysDistance > free) distance *= std::exp2(-0.01 * (sidewaysDistance - free));
  const TControlWatch self(this);
  MoveBy(shift, distance);
  if (self && linkedWheel_) linkedWheel_->MoveBy(shift, Has(wwReversedLink) ? distance : across);
}

// --- The mouse

void TCustomWheel::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  if (IsIgnoredExtraMouseEvent(this, shift)) return;
  const TControlWatch self(this);
  Super::MouseDown(button, shift, x, y);
  // The flag from CancelPress is cleared even if a drag is active, so that it cannot swallow a
  // later press.
  if (!self || std::exchange(pressCanceled_, false) || drag_ != TDrag::None) return;
  rightPressUsed_ = false;
  if (button == mbRight && PopupMenu()) return;

  const bool doubleTap = button == mbLeft && (shift & ssDouble) && (shift & ssTouch);
  if (button == mbMiddle || (DefaultValue() != NoDefaultValue && ((shift & ssAlt) || doubleTap))) {
    rightPressUsed_ = button == mbRight;
    ResetToDefault();
    if (self) MouseUp(button, shift, x, y);
    if (self) SetMouseCapture(false);
    return;
  }

  stepDir_ = GetIncModeStep(DragsHorizontally() ? x : y);
  pausesOff_ = (shift & (ssShift | ssCtrl)) != 0;
  bool dragFollows = false;
  if (SelectPoint(button, shift, x, y, dragFollows)) {
    if (!self) return;
    // Ctrl or the right button has served to select the point. It must neither switch off the
    // pauses nor make the following drag fine. EndMouseDrag restores fineMask_.
    pausesOff_ = false;
    if (!dragFollows) return;
    fineMask_ = 0;
    stepDir_ = 0;
  }
  pressButton_ = button;
  if (button != mbLeft) SetQuickCapture(this);
  if (button == mbX1 || button == mbX2) {
    const int far = shift & ssShift ? RoundToInt(32 * DispMetrics().TextScale) : 0;
    stepDir_ = button == mbX1 ? -1 - far : 1 + far;
    drag_ = TDrag::ButtonSteps;
  } else if ((shift & ssShift) || ((shift & ssTouch) && (Touch.TabletOptions & toPressAndHold))) {
    stepDir_ = 0;
  }
  if (stepDir_ != 0) {
    BeginSteps(shift);
  } else {
    BeginDrag(shift);
  }
  if (self && drag_ != TDrag::None && FXWhen == FX_OnOver) SetFXActive(true);
}

bool TCustomWheel::SelectPoint(TMouseButton button, TShiftState shift, int x, int y, bool& dragFollows) {
  // Ctrl also makes drags fine. With a button other than the right one, it therefore selects a
  // point only where steps would repeat, or if it is the right Ctrl key.
  if (button != mbRight && !((shift & ssCtrl) && (stepDir_ != 0 || IsKeyDown(VK_RCONTROL)))) return false;
  const auto found = ValueAtPoint(x, y);
  if (!found) return false;
  dragFollows = found->DragFollows;
  rightPressUsed_ = button == mbRight;
  const TControlWatch self(this);
  ChangeValue(found->Value, true);
  if (self) OnRelease(this);
  return true;
}

void TCustomWheel::BeginDrag(TShiftState shift) {
  // If the drag cannot start, drag_ stays None and the preparations of MouseDown are undone.
  if (!StartCursorDrag(shift, GetCursorPos(), Has(wwFixedMoveSpeed) ? 1 : 3)) {
    pausesOff_ = false;
    UpdateFineMask();
    return ReleaseQuickCapture(this);
  }
  drag_ = TDrag::Mouse;
  penDrag_ = (shift & (ssTouch | ssPen)) != 0;
  sidewaysDistance_ = 0;
  ControlStyle |= csDoubleClicks;
  if (pausesOff_ && GetPauseMarkMode() != TPauseMarks::None) InvalidateValue();
  BeginHold();
}

void TCustomWheel::MouseMove(TShiftState shift, int x, int y) {
  if (IsIgnoredExtraMouseEvent(this, shift)) return;
  const TControlWatch self(this);
  if (drag_ == TDrag::Mouse) {
    DragWithMouse(shift);
  } else if (drag_ == TDrag::ButtonSteps) {
    GetCursorDragDelta();  // otherwise, the pointer would not return
  } else if (drag_ == TDrag::None || drag_ == TDrag::Steps) {
    stepDir_ = GetIncModeStep(DragsHorizontally() ? x : y);
    UpdateStepCursor();
  }
  if (self) Super::MouseMove(shift, x, y);
}

void TCustomWheel::DragWithMouse(TShiftState shift) {
  const TPoint delta = GetCursorDragDelta();
  const double scale = 1 / DispMetrics().TextScale, up = delta.Y * scale, right = -delta.X * scale;
  // The sum keeps its sign, so a pen that returns to its line regains full speed. The division
  // takes out the factor passed to StartCursorDrag.
  if (penDrag_) sidewaysDistance_ += (DragsHorizontally() ? up : right) / (Has(wwFixedMoveSpeed) ? 1 : 3);
  DragBy(shift, up, right, std::abs(sidewaysDistance_));
}

void TCustomWheel::Click() {
  // The release of the left button has ended the mouse capture. A drag with another button needs it back before the
  // handler runs, because the drag may end while the handler processes events.
  if (pressButton_ != mbLeft && IsMouseDrag()) SetQuickCapture(this);
  Super::Click();
}

void TCustomWheel::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  if (IsIgnoredExtraMouseEvent(this, shift)) return;
  const TControlWatch self(this);
  if (button == pressButton_ || TPoint{x, y} == CanceledPress) {
    EndMouseDrag(shift);
  } else if (IsMouseDrag()) {
    // Another button only makes the drag finer, but the release of the left one has ended the mouse capture.
    SetQuickCapture(this);
  }
  if (self) Super::MouseUp(button, shift, x, y);
}

void TCustomWheel::EndMouseDrag(TShiftState shift) {
  if (!IsMouseDrag()) return;
  if (drag_ != TDrag::Steps) EndCursorDrag();
  // drag_ is cleared before the capture is released, because losing the capture can lead back here
  // through Dispatch, and that call must do nothing.
  const bool stepped = std::exchange(drag_, TDrag::None) != TDrag::Mouse;
  if (stepped) CancelSharedTimer(On<&TCustomWheel::RepeatStep>(this));
  CancelSharedTimer(On<&TCustomWheel::DelayedRelease>(this));
  stepDir_ = 0;
  rightPressUsed_ |= pressButton_ == mbRight && Value() != valueAtPress_;
  ReleaseQuickCapture(this);
  UpdateFineMask();
  const bool marksChange = std::exchange(pausesOff_, false) && GetPauseMarkMode() != TPauseMarks::None;
  const TControlWatch self(this);
  const AtExit released([&] {
    if (!self) return;
    if (marksChange) InvalidateValue();
    if (FXWhen == FX_OnOver && ((shift & ssTouch) || !hover_)) SetFXActive(false);
  });
  // Repeated steps keep no starting value to compare with, so they ask for OnRelease in any case.
  EndHold(stepped);
}

bool TCustomWheel::DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) {
  if (drag_ != TDrag::None || GetCaptureControl()) return true;
  const TControlWatch self(this);
  bool handled = false;
  OnMouseWheel(this, shift, wheelDelta, mousePos, handled);
  if (!self) return true;
  if (!handled) {
    const int notches = TakeWheelNotches(orientation_ == trHorizontal ? -wheelDelta : wheelDelta);
    if (notches == 0) return true;
    if (shift & ssAlt) {
      JumpToPause(notches);
    } else {
      // The count is in eighths of a notch. At a MoveSpeed of 32, one notch changes the value by
      // 16, with Ctrl by 8, and with Shift and the default multiplier by 32.
      StepBy(notches * (shift & ssCtrl ? 4 : shift & ssShift ? 8 * ShiftSpeedMultiplier : 8));
    }
  }
  if (self) OnRelease(this);
  return true;
}

// --- Steps repeated by a held button

int TCustomWheel::GetRepeatDelay(bool first) { return !IsSmallRange() ? 30 : first ? 240 : 60; }

int TCustomWheel::GetIncModeStep(int coordinate) {
  // Drops an old stop target while nothing is held. During a hold, a target from SetStepTarget
  // stays.
  valueAtPress_ = drag_ == TDrag::None ? NoDefaultValue : valueAtPress_;
  if (!Has(wwIncMode) || DragsHorizontally()) return 0;
  const TDispMetrics& metrics = DispMetrics();
  const TRect& hot = HotRect();
  // If the area is 90 pixels high and begins at 0, the zone is 30 and the edge 11. A coordinate of
  // 5 then gives 6 before scaling, and -9 gives 20.
  const int zone = std::max(hot.Height() / 3, metrics.ScaleFloor(4)),
            edge = std::max(hot.Height() / 8, metrics.ScaleFloor(4));
  const int minStep = drag_ == TDrag::None ? 0 : 1;
  // Steps get faster as the pointer approaches the edge, and beyond it.
  if (coordinate < hot.Top + zone)
    return std::max(minStep, RoundToInt(metrics.ScaleByRatio(float(hot.Top + edge - coordinate))));
  if (coordinate > hot.Bottom - 1 - zone)
    return std::min(-minStep, RoundToInt(metrics.ScaleByRatio(float(hot.Bottom - 1 - edge - coordinate))));
  return 0;
}

void TCustomWheel::BeginSteps(TShiftState shift) {
  const TControlWatch self(this);
  if (drag_ == TDrag::None) drag_ = TDrag::Steps;
  pausesOff_ = true;
  // Steps have no target at first; SetStepTarget takes effect only after this line, for instance
  // during SetPressed. The linked wheel notes its current value because steps do not move it, so
  // EndHold has no change to report for it.
  valueAtPress_ = NoDefaultValue;
  if (linkedWheel_) linkedWheel_->valueAtPress_ = linkedWheel_->Value();
  if (GetPauseMarkMode() != TPauseMarks::None) InvalidateValue();
  ControlStyle &= ~csDoubleClicks;  // each of several quick presses makes a step
  if (drag_ == TDrag::Steps) {
    UpdateStepCursor();
  } else {
    StartCursorDrag(shift);
  }
  SetPressed(true);
  if (self) MakeStep(true);
}

void TCustomWheel::MakeStep(bool first) {
  const TControlWatch self(this);
  const int interval = StepTick(GetRepeatDelay(first));
  // A handler may have ended the hold during the step, and then the timer must not start again.
  if (self && (drag_ == TDrag::Steps || drag_ == TDrag::ButtonSteps))
    StartSharedTimer(interval, On<&TCustomWheel::RepeatStep>(this));
}

int TCustomWheel::StepTick(int interval) {
  if (stepDir_ == 0 || valueAtPress_ == Value()) return interval;
  const int size = std::abs(stepDir_);
  std::int64_t step = MoveSpeed;
  if (size > 1) {
    constexpr double shortest = 6;
    // A size of 33 at a TextScale of 1 halves the interval. Below 6 ms, time and step are doubled
    // together, which keeps the speed: 3.75 ms becomes 7.5 ms with twice the step. The minimum of
    // 1 ms limits the loop to three rounds.
    double time = std::max(1.0, std::exp2((1.0 - size) / (32 * DispMetrics().TextScale)) * interval);
    for (; time < shortest; time *= 2) step *= 2;
    interval = RoundToInt(time);
  }
  step = std::max<std::int64_t>(1, step / 16) * (stepDir_ < 0 ? -1 : 1);
  std::int64_t value = Value() + step;
  // A step across the target ends on it: from 10, a step of 5 with a target of 13 gives 13.
  // Further calls then return at the top.
  if (valueAtPress_ != NoDefaultValue && (Value() < valueAtPress_) != (value < valueAtPress_)) value = valueAtPress_;
  const TControlWatch self(this);
  const bool smooth = Has(wwTweakSmoothing);
  SetValueEx(value, true, smooth);
  if (self && !smooth) StopSmoothing();
  return interval;
}

void TCustomWheel::UpdateStepCursor() {
  constexpr TCursor stepLeft = 200, stepRight = 201, stepUp = 202, stepDown = 203;
  const TCursor own = ownCursor_;
  const bool across = orientation_ == trHorizontal;
  // Changing the cursor can bring CM_CURSORCHANGED, whose handler overwrites ownCursor_, so the
  // saved cursor is put back afterwards.
  SetCursor(stepDir_ == 0 ? own : stepDir_ < 0 ? (across ? stepLeft : stepDown) : across ? stepRight : stepUp);
  ownCursor_ = own;
}

// --- Touch and gestures

void TCustomWheel::DoTouch() {
  const TControlWatch self(this);
  Super::DoTouch();
  if (!self || TouchEngine->GroupCount() == 0) return;
  TTouchPointRec& point = TouchEngine->GetTouchPoint(0);
  if (!TouchPointIsMouse(point)) return;
  const TPointD at{point.X, point.Y};
  if (TouchPointIsDown(point)) {
    if (drag_ != TDrag::None) return;
    if ((KeyboardStateToShiftState() & ssAlt) && DefaultValue() != NoDefaultValue) return ResetToDefault();
    TouchPointStart(point);
    touchAt_ = at;
    drag_ = TDrag::Touch;
    BeginHold();
    if (self && FXWhen == FX_OnOver) SetFXActive(true);
  } else if (drag_ != TDrag::Touch) {
    return;
  } else if (TouchPointIsUp(point)) {
    drag_ = TDrag::None;
    EndHold(false);
    if (self && FXWhen == FX_OnOver) SetFXActive(false);
  } else {
    // Finger movements count double: at a TextScale of 1, 10 pixels act as 20.
    const double scale = 2 / DispMetrics().TextScale;
    const TPointD before = std::exchange(touchAt_, at);
    float x = 0, y = 0;
    TouchPointDelta(point, x, y);
    DragBy(ssTouch, (before.Y - at.Y) * scale, (at.X - before.X) * scale, std::abs(DragsHorizontally() ? y : x));
  }
}

void TCustomWheel::DoGesture(const TGestureEventInfo& info, bool& handled) {
  handled = true;
  double at, speed;
  switch (info.GestureID) {
    case GestureZoom:
      at = info.Distance;
      speed = 0.5;
      break;
    case GestureRotate:
      at = info.Flags & gfBegin ? 0 : info.Angle;
      speed = -64;
      break;
    case GesturePan:
      at = info.Location.Y;
      // Y grows downwards, so the minus sign makes an upward pan raise the value.
      speed = -1 / DispMetrics().TextScale;
      break;
    case GestureTwoFingerTap:
      return ResetToDefault();
    default:
      handled = false;
      return;
  }
  // gestureAt_ is also set by the first event, whose distance is dropped, so that the next event
  // measures from there.
  const double distance = at - std::exchange(gestureAt_, at);
  if (info.Flags & gfBegin) return BeginHold();
  const TControlWatch self(this);
  MoveBy(0, distance * speed);
  if (self && (info.Flags & gfEnd)) EndHold(false);
}

}  // namespace meshlo
