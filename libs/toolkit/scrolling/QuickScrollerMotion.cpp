/*
 * Keeps range, position and selection consistent and animates the bar. position_ takes its new
 * value at once, while shownPosition_ trails behind it during a glide, and GetElasticPosition
 * derives from them what the content shows. MoveTo is the hub: it clamps, ends coasting, samples
 * drags and starts or stops the glide. EndGesture first tries inertia, whose steps feed back into
 * MoveTo; if the bar does not coast, it springs back and snaps to a page at once, otherwise when
 * the coasting ends.
 */
#include <algorithm>
#include <cmath>

#include "platform/Clock.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/UISettings.h"
#include "toolkit/scrolling/QuickScroller.h"

namespace meshlo {

// --- Range

void TQuickScroller::SetRange(double min, double max, double selMin) {
  selMin_ = Has(nbCanSelect) ? selMin : 0;
  min_ = min;
  // A range that is reversed or too short is extended to hold the minimum selection.
  max_ = std::max(max, min + selMin_);
  const TControlWatch self(this);
  // Must come before the room is added, so that the move range keeps the plain ends. Unscaled, 0
  // to 100 then becomes -300 to 400, with a move range of 0 to 100.
  SetMoveRange(min_, max_);
  if (!self) return;
  if (Has(nbAutoElastic) && max_ > min_ && FancyAnimationsLevel > 0) {
    const int room = DispMetrics().ScaleFloor(300);
    min_ -= room;
    max_ += room;
  }
  if (shownPosition_ && (*shownPosition_ < min_ || *shownPosition_ > max_ - selMin_)) {
    shownPosition_ = std::clamp(*shownPosition_, min_, max_ - selMin_);
    // The follower has a state of its own and would otherwise carry on from the old place outside
    // the range.
    SmoothingReset(positionFollower_, *shownPosition_);
  }
  // shownLength_ is only set together with shownPosition_, so the position can be read here.
  if (shownLength_ && *shownPosition_ + *shownLength_ > max_) {
    shownLength_ = max_ - *shownPosition_;
    SmoothingReset(lengthFollower_, *shownLength_);
  }
  SetEnabled(min_ < max_);
}

void TQuickScroller::SetMin(double value) {
  if (value != min_) SetMinMax(value, max_);
}

void TQuickScroller::SetMax(double value) {
  if (value != max_) SetMinMax(min_, value);
}

void TQuickScroller::SetMoveRange(double min, double max) {
  moveMin_ = std::clamp(min, min_, max_);
  moveMax_ = std::clamp(max, moveMin_, max_);
  const TControlWatch self(this);
  // Passes the current values again only to fit them into the range; OnChange is called if that
  // changes them.
  SetSelection(true, 0, position_, position_ + selLength_);
  if (!self) return;
  if (Has(nbPages)) return UpdateLayout();
  UpdateKnobSize();
}

void TQuickScroller::SetSelMin(double value) {
  value = Has(nbCanSelect) || IsLoading() ? std::min(value, max_ - min_) : 0;
  if (value == selMin_) return;
  selMin_ = value;
  SetSelection(true, smAnimate, position_, position_ + selLength_);
}

// --- Position

void TQuickScroller::ClampPosition(double& position) const {
  // Rounding comes before the limits, so the result stays in the range even if its ends are not
  // whole numbers.
  if (Has(nbInteger)) position = std::nearbyint(position);
  // A drag stops at the ends; only steps wrap around.
  const bool endless = Has(nbEndless) && (drag_ == TDrag::None || drag_ == TDrag::Arrow);
  // The last position leaves room for the selection. With 0 to 100 and a length of 30 it is 70: a
  // step to 75 ends at 70, or at 0 on an endless bar. A selection longer than the range starts at
  // min_.
  const double last = std::max(min_, max_ - selLength_);
  if (position < min_) {
    position = endless ? last : min_;
  } else if (position > last) {
    position = endless ? min_ : last;
  }
}

void TQuickScroller::SetPosition(double value) {
  ClampPosition(value);
  position_ = value;
  PlaceKnob();
}

void TQuickScroller::SetSelection(bool notify, int moves, double a, double b) {
  // With a length of zero, ClampPosition lets both ends reach max_. With a length of 30 in 0 to
  // 100, an end at 90 would be pulled to 70.
  const double length = std::exchange(selLength_, 0);
  ClampPosition(a);
  ClampPosition(b);
  if (a > b) std::swap(a, b);
  if (b - a < selMin_) {
    // A selection that is too short grows around its center: 48 to 50 with a minimum of 10 becomes
    // 44 to 54. It is then clamped with its new length, so that its end fits, too.
    a = (a + b - selMin_) * 0.5;
    selLength_ = selMin_;
    ClampPosition(a);
    b = a + selMin_;
  }
  // MoveTo compares with the old length to detect a resize, so it has to be restored.
  selLength_ = length;
  MoveTo(notify, moves, a, b - a);
}

void TQuickScroller::MoveTo(bool notify, int moves, double position, double length) {
  if (moves & smKeepInside) {
    length = std::min(length, moveMax_ - moveMin_);
    position = std::clamp(position, moveMin_, moveMax_ - length);
  }
  const double oldPosition = position_, oldLength = selLength_;
  // The length comes first, because SetPosition clamps with selLength_. Without nbCanSelect it
  // ends up as zero, since selMin_ and the longest selection are both zero then.
  selLength_ = std::clamp(length, selMin_, std::max(selMin_, LongestSelection()));
  SetPosition(position);
  const TControlWatch self(this);
  const bool moved = position_ != oldPosition, resized = selLength_ != oldLength;
  if (moved || resized) {
    if (inertiaTime_ != 0) {
      // Any move that is not a step of the inertia takes over from it. This precedes TakeSample
      // because it discards the samples from before the coasting.
      if (!(moves & smInertia)) EndInertia();
      if (moves & smDrag) TakeSample();
    }
    // With a smoothing time of zero or more the length has no follower, so a resize ends the glide
    // and both values apply at once.
    if (!(moves & smAnimate) || (resized && smoothingTime_ >= 0)) {
      StopSmoothing(false);
    } else if ((moved || smoothingTime_ < 0) && StartSmoothing(oldPosition, oldLength)) {
      notify = false;  // each step of the glide calls OnChange
    }
    // StopSmoothing is silent here, but the first step of a glide may already have called
    // OnChange, so the bar may be gone.
    if (self && Has(nbUpdateOnChange)) Update();
    if (self && notify) OnChange(this);
  }
  if (self && (moves & smRelease)) EndGesture();
}

double TQuickScroller::Precision() const {
  // Half a unit for whole positions, otherwise the move range divided by 131072, but never below
  // about a millionth. Glides and inertia end at this threshold.
  return Has(nbInteger) ? 0.5 : std::max(1.0 / (1 << 20), (moveMax_ - moveMin_) / (1 << 17));
}

double TQuickScroller::GetElasticPosition() const {
  const double p = shownPosition_ ? std::clamp(*shownPosition_, min_, max_) : position_;
  if (!Has(nbElastic)) return p;
  // The further the bar is stretched, the less the shown position changes.
  const auto shown = [](double stretch, double room) {
    // Starts at half the stretch and flattens out. With a room of 300, a stretch of 75 shows about
    // 29, and one of 300 about 50.
    return room > 0 ? std::atan(stretch / room * 4) * 0.125 * room : stretch;
  };
  if (p < moveMin_) return moveMin_ - shown(moveMin_ - p, moveMin_ - min_);
  if (p > moveMax_) return moveMax_ + shown(p - moveMax_, max_ - moveMax_);
  return p;
}

// --- Gliding

void TQuickScroller::SetSmoothingTime(int value) {
  if (std::exchange(smoothingTime_, value) != value) StopSmoothing(true);
}

void TQuickScroller::InitSmoothing() {
  // Converts the time to frames: 200 at a factor of 128 and an interval of 10 gives 10 frames. It
  // is computed for each new glide, but the coefficients are renewed only if the result differs.
  const double frames =
      std::abs(smoothingTime_) * static_cast<double>(SmoothingFactor) / (GetAnimationInterval() * 256.0);
  if (std::exchange(smoothingFrames_, frames) != frames) SmoothingInit(smoothing_, SmoothingTwoPoles, frames, 1);
}

bool TQuickScroller::StartSmoothing(double position, double length) {
  if (smoothingTime_ == 0 || SmoothingFactor <= 0) return false;
  // A running glide needs no restart, since each step reads the current target from position_.
  if (shownPosition_) return true;
  InitSmoothing();
  shownPosition_ = position;
  SmoothingReset(positionFollower_, position);
  if (smoothingTime_ < 0) {
    shownLength_ = length;
    SmoothingReset(lengthFollower_, length);
  }
  // Returning false makes MoveTo call OnChange itself, as if there were no smoothing.
  if (!RegisterAnimation(AnimateSmoothing, this)) {
    shownPosition_.reset();
    shownLength_.reset();
    return false;
  }
  SmoothingStep();
  return true;
}

void TQuickScroller::SmoothingStep() {
  const std::optional<double> position = shownPosition_, length = shownLength_;
  // Makes one tick per elapsed frame, so a late timer does not slow the glide down.
  for (int frames = GetElapsedAnimationFrames(); frames > 0; --frames) {
    shownPosition_ = SmoothingTick(smoothing_, positionFollower_, position_);
    if (shownLength_) shownLength_ = SmoothingTick(smoothing_, lengthFollower_, selLength_);
  }
  const bool changed = shownPosition_ != position || shownLength_ != length;
  const auto arrived = [this](double shown, double target) { return std::abs(shown - target) <= Precision(); };
  if (arrived(*shownPosition_, position_) && (!shownLength_ || arrived(*shownLength_, selLength_))) {
    StopSmoothing(false);
  }
  // Comes last, as the handler may destroy the bar, and after StopSmoothing, so that it sees the
  // final position on arrival. If the length glides, too, steps without a change are not reported.
  if (changed || !length) OnChange(this);
}

void TQuickScroller::StopSmoothing(bool notify) {
  if (!shownPosition_) return;
  // Has to be found out before the shown values are cleared; OnChange is only needed if the
  // content was not yet at the target.
  const bool there = *shownPosition_ == position_ && shownLength_.value_or(selLength_) == selLength_;
  UnregisterAnimation(AnimateSmoothing, this);
  shownPosition_.reset();
  shownLength_.reset();
  if (notify && !there) OnChange(this);
}

// --- Coasting

void TQuickScroller::SetInertiaTime(int value) {
  if (std::exchange(inertiaTime_, value) != value) StopInertia();
}

void TQuickScroller::TakeSample() {
  constexpr std::uint32_t sampleInterval = 24;  // milliseconds
  const std::uint32_t now = timeGetTime();
  // The unsigned difference stays right when the clock wraps around.
  if (lastSample_ && now - lastSample_->Time < sampleInterval) return;
  const TSample sample{position_, now};
  // Keeps the sample before the last one, so the speed covers more than one interval. With samples
  // at 0, 24 and 48 and a release at 65, it is measured from 24, over 41 milliseconds. The first
  // sample serves as both.
  olderSample_ = lastSample_.value_or(sample);
  lastSample_ = sample;
}

void TQuickScroller::EndGesture() {
  const TControlWatch self(this);
  OnRelease(this);
  if (!self || StartInertia()) return;
  SnapBack();
  if (self) SnapToPage();
}

bool TQuickScroller::StartInertia() {
  // Taking the sample away keeps a later gesture without a drag from coasting at an old speed.
  const bool sampled = std::exchange(lastSample_, std::nullopt).has_value();
  if (!sampled || inertiaTime_ == 0 || FancyAnimationsLevel < 1) return false;
  const std::uint32_t held = timeGetTime() - olderSample_.Time;
  if (held < 24) return false;
  // If the mouse paused before the release, no flick was intended: the longer the pause, the lower the speed.
  double time = held;
  if (held > 50) {
    // Continues from 50 without a jump and grows quadratically: 100 milliseconds count as 400, so
    // 40 units give a speed of 0.1 instead of 0.4.
    const double pause = (held - 50) * 0.1 + 1;
    time = (pause * pause - 1) * 10 + 50;
  }
  velocity_ = (position_ - olderSample_.Position) / time;
  coastingPosition_ = position_;
  // Too slow a movement also returns false, so that EndGesture springs back and snaps to a page
  // immediately.
  return std::abs(velocity_) * GetAnimationInterval() > Precision() && RegisterAnimation(AnimateInertia, this);
}

void TQuickScroller::InertiaStep() {
  constexpr int stretchedTime = 250;
  // The speed fades within 250 milliseconds at most while the bar is stretched, so that it springs
  // back soon.
  velocity_ *= AnimationDecay(static_cast<float>(Stretched() ? std::min(inertiaTime_, stretchedTime) : inertiaTime_));
  // Added up apart from position_, where rounding to whole units would swallow steps below half a
  // unit.
  coastingPosition_ += velocity_ * GetAnimationFrameTime();
  const bool atEnd = coastingPosition_ <= min_ || coastingPosition_ >= max_ - selLength_;
  const TControlWatch self(this);
  MoveToPos(true, smAnimate | smInertia, coastingPosition_);
  if (!self || (!atEnd && std::abs(velocity_) * GetAnimationInterval() >= Precision())) return;
  // StopInertia also springs back, so only the page is left to do.
  StopInertia();
  if (self) SnapToPage();
}

void TQuickScroller::EndInertia() {
  // The sample is cleared only if the bar was coasting. MoveTo calls this at each step of a drag,
  // whose own samples must survive.
  if (UnregisterAnimation(AnimateInertia, this)) lastSample_.reset();
}

// Unlike EndInertia, which leaves the bar where it is for the next move, this also springs back
// from a stretch.
void TQuickScroller::StopInertia() {
  if (!UnregisterAnimation(AnimateInertia, this)) return;
  lastSample_.reset();
  SnapBack();
}

void TQuickScroller::HoldStill() {
  EndInertia();
  // Makes the shown position the target; without smAnimate, MoveTo drops the glide.
  if (shownPosition_) MoveToPos(true, 0, *shownPosition_);
}

void TQuickScroller::SnapBack() {
  if (Stretched()) MoveToPos(true, smAnimate, position_ < moveMin_ ? moveMin_ : moveMax_);
}

void TQuickScroller::SnapToPage() {
  if (!(options_ & (nbPages | nbSnapToPage)) || PageSize <= 0) return;
  // With a PageSize of 10, 27 goes to 30. If the move range ends at 95, a bar at 95 rounds to 100
  // and smKeepInside brings it back to 95, so a last, shorter page can be reached.
  MoveToPos(true, smAnimate | smInertia | smKeepInside, std::nearbyint(position_ / PageSize) * PageSize);
}

}  // namespace meshlo
