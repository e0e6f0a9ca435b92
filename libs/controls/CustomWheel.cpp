/*
 * Keeps the value of a wheel and, apart from it, the displayed position, which may lag behind
 * while it glides. StepBy, JumpToPause and SetValueEx lead to ChangeValue, which stores the
 * clamped value and has UpdateDisplayPos either jump to it or register SmoothingStep as an
 * animation. The light effect works alike, with SetFXActive as its switch and FXStep as its
 * animation. Handlers such as OnChange may destroy the control, so where members are used after
 * such a call, a TControlWatch is tested first.
 */
#include "controls/CustomWheel.h"

#include <cmath>
#include <utility>

#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/UISettings.h"
#include "toolkit/painting/CursorDrag.h"
#include "toolkit/painting/SharedTimer.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TCustomWheel)

void TCustomWheel::Create(TComponent* owner) {
  Super::Create(owner);
  SetBounds(0, 0, 29, 29);
  SetRange(0, 65536);
  Touch.InteractiveGestureOptions = igoParentPassthrough;
  Touch.InteractiveGestures = igZoom | igRotate | igTwoFingerTap;
  // While this option is set, MouseDown turns a touch press into a drag even where a mouse press
  // would repeat steps.
  Touch.TabletOptions = toPressAndHold;
}

void TCustomWheel::Destroy() {
  // TDrag::Steps is left out because BeginSteps starts no cursor drag for it.
  if (drag_ == TDrag::Mouse || drag_ == TDrag::ButtonSteps) EndCursorDrag();
  CancelSharedTimerFor(this);
  Super::Destroy();
}

void TCustomWheel::Loaded() {
  Super::Loaded();
  if (!IsSmallRange()) options_ |= wwSmoothing;
  UpdateDisplayPos();
}

void TCustomWheel::ChangeScale(int m, int d) {
  hotSides_ = {MulDiv(hotSides_.X, m, d), MulDiv(hotSides_.Y, m, d)};
  Super::ChangeScale(m, d);
}

void TCustomWheel::Notification(TComponent* component, ComponentOperation operation) {
  Super::Notification(component, operation);
  if (operation == ComponentOperation::Remove && component == linkedWheel_) linkedWheel_ = nullptr;
}

// --- Properties

void TCustomWheel::SetOptions(TWheelOptions value) {
  const TWheelOptions changed = std::exchange(options_, value) ^ value;
  if (!changed) return;
  if (changed & wwPause) SetDefaultValue(DefaultValue());
  SetRange(Min(), Max());
  Invalidate();
}

void TCustomWheel::SetMouseButton(TMouseButton value) {
  mouseButton_ = value;
  UpdateFineMask();
}

void TCustomWheel::UpdateFineMask() { fineMask_ = ssCtrl | (mouseButton_ == mbLeft ? ssRight : ssLeft); }

void TCustomWheel::SetLinkedWheel(TCustomWheel* value) {
  if (value == linkedWheel_ || value == this) return;
  if (linkedWheel_) RemoveFreeNotification(linkedWheel_);
  linkedWheel_ = value;
  if (value) FreeNotification(value);
}

void TCustomWheel::SetHotSides(int x, int y) {
  hotSides_ = {x, y};
  UpdateHotRect();
}

void TCustomWheel::UpdateHotRect() {
  Super::UpdateHotRect();
  const TRect& hot = HotRect();
  SetHotRect({hot.Left - hotSides_.X, hot.Top - hotSides_.Y, hot.Right + hotSides_.X, hot.Bottom + hotSides_.Y});
}

// --- The value

void TCustomWheel::SetRange(int min, int max) {
  Super::SetRange(min, max);
  // An endless range has one more step, from the maximum back to the minimum. With 0 to 9, a step
  // is then 0.1 and the value 9 is at 0.9, because 1 would be 0 again. Otherwise, 9 is at 1.
  const double length = double(Max()) - Min() + (Has(wwEndless) ? 1 : 0);
  posScale_ = length < 1 ? 0 : 1 / length;
}

void TCustomWheel::SetDefaultValue(int value) {
  Super::SetDefaultValue(value);
  if (Has(wwPause) && value != NoDefaultValue) SetPauses({value});
}

// The list must be in ascending order, because JumpToPause uses a binary search and MoveBy stops
// at the first pause that it has not passed.
void TCustomWheel::SetPauses(std::vector<int> values) {
  pauses_ = std::move(values);
  Invalidate();
}

bool TCustomWheel::ValueIsAtPause() const { return std::ranges::find(pauses_, Value()) != pauses_.end(); }

void TCustomWheel::ChangeValue(int value, bool notify) {
  value = ClampToRange(value);
  const bool changed = value != Value(), jump = std::exchange(skipSmoothing_, false);
  StoreValue(value);
  const TControlWatch self(this);
  // Also needed if the value is unchanged, since a jump must end a glide that is still under way.
  UpdateDisplayPos(jump);
  if (self && changed && notify) OnChange(this);
}

void TCustomWheel::SetValueEx(std::int64_t value, bool notify, bool smooth) {
  skipSmoothing_ = !smooth;
  ChangeValue(Has(wwEndless) ? WrapToRange(value) : static_cast<int>(std::clamp<std::int64_t>(value, -MaxInt, MaxInt)),
              notify);
}

void TCustomWheel::StepBy(int count) {
  if (count == 0) return;
  // A count of 8 at a MoveSpeed of 32 gives 8 * 32 / 16 = 16, and very small products still give
  // 1. The loop below then shortens the way to the nearest pause. A pause at the current value
  // does not count, or the wheel could not leave it.
  const int size = static_cast<int>(std::max<std::int64_t>(1, std::int64_t{std::abs(count)} * MoveSpeed / 16));
  std::int64_t value = std::int64_t{Value()} + (count < 0 ? -size : size);
  for (const int pause : pauses_) {
    if ((pause > Value() && pause < value) || (pause < Value() && pause > value)) value = pause;
  }
  SetValueEx(value, true, true);
}

void TCustomWheel::JumpToPause(int direction) {
  const bool up = direction > 0;
  // Both searches skip the current value. With pauses at 10 and 20 and the value at 10, up finds
  // 20. Down finds none and goes to Min(), or with wwEndless to 20.
  const auto at = up ? std::ranges::upper_bound(pauses_, Value()) : std::ranges::lower_bound(pauses_, Value());
  int target = up ? Max() : Min();
  if (up ? at != pauses_.end() : at != pauses_.begin()) {
    target = up ? *at : *std::prev(at);
  } else if (Has(wwEndless)) {
    if (pauses_.empty()) return;
    target = up ? pauses_.front() : pauses_.back();
  }
  SetValueEx(target, true, true);
}

// --- The displayed state

void TCustomWheel::StoreDisplayPos(double value) {
  displayPos_ = value;
  if (Has(wwUpdateOnSmooth)) OnChange(this);
}

void TCustomWheel::SetDisplayPos(double value) {
  const TControlWatch self(this);
  StoreDisplayPos(value);
  if (self) InvalidateValue();
}

void TCustomWheel::UpdateDisplayPos(bool jump) {
  if (TargetPos() == displayPos_) return;
  if (Has(wwSmoothing) && !jump && SmoothingFactor > 0 && !IsQuickControlHidden(this)) {
    RegisterAnimation(Smooth, this);
  } else {
    UnregisterAnimation(Smooth, this);
    SetDisplayPos(TargetPos());
  }
}

void TCustomWheel::StopSmoothing() {
  if (UnregisterAnimation(Smooth, this)) SetDisplayPos(TargetPos());
}

void TCustomWheel::SmoothingStep() {
  constexpr double tolerance = 0.0005;
  double pos = displayPos_;
  for (int frames = std::max(1, GetElapsedAnimationFrames()); frames > 0; --frames) {
    double distance = TargetPos() - pos;
    // From 0.9 to 0.0 the distance is -0.9, which rounds to -1, so the glide goes forward by 0.1.
    if (Has(wwEndless)) distance -= std::nearbyint(distance);  // the shorter way round
    if (std::abs(distance) < tolerance) return StopSmoothing();
    pos += AnimationSmoothing * distance;
    pos = Has(wwEndless) ? pos - std::floor(pos) : std::clamp(pos, 0.0, 1.0);
  }
  SetDisplayPos(pos);
}

void TCustomWheel::SetPressed(bool value) {
  if (std::exchange(pressed_, value) == value) return;
  if (FXWhen == FX_OnPress || (FXWhen == FX_OnOver && FXBlink != FX_NoBlink)) SetFXActive(value);
  OnPressedChange(this);
}

void TCustomWheel::SetFXActive(bool value) {
  if ((value && Has(wwShowDisabled)) || value == fxActive_) return;
  fxActive_ = value;
  // The level jumps to its end, but the animation is registered all the same, so that FXStep
  // repaints and then unregisters it.
  if (FancyAnimationsLevel < 1 || IsQuickControlHidden(this)) fxLevel_ = value;
  RegisterAnimation(AnimateFX, this, true);
}

void TCustomWheel::FXStep() {
  constexpr float end = 0x1p-11f, turn = 0x1p-6f;
  bool done = false;
  if (fxActive_) {
    fxLevel_ = 1 + AnimationDecay(300) * (fxLevel_ - 1);
    // Near full brightness a blink turns to fading, but a held wheel stays lit unless FXWhen is
    // FX_OnDemand. Turning leaves `done` false, so the animation continues in the other direction.
    if (fxLevel_ >= 1 - turn && FXBlink != FX_NoBlink && (!pressed_ || FXWhen == FX_OnDemand)) {
      fxActive_ = false;
    } else if (fxLevel_ >= 1 - end) {
      fxLevel_ = 1;
      done = true;
    }
  } else {
    fxLevel_ *= AnimationDecay(900);
    const bool blinks = (FXBlink == FX_BlinkOnOver && hover_) || (pressed_ && FXWhen != FX_OnDemand);
    if (fxLevel_ <= turn && blinks && FXBlink != FX_NoBlink && !Has(wwShowDisabled)) {
      fxActive_ = true;
    } else if (fxLevel_ <= end) {
      fxLevel_ = 0;
      done = true;
    }
  }
  if (done) UnregisterAnimation(AnimateFX, this);
  InvalidateValue();
}

}  // namespace meshlo
