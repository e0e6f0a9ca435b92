/*
 * Moves a button's fade position between 0 and FXFull, either step by step on the animation timer
 * or at once. StartFX chooses the target and registers Animate when animation is possible;
 * otherwise it jumps to the end state. FXAnimationStep advances the fade and the arrow flash by
 * frame time, and unregisters once both are at rest.
 */
#include <algorithm>

#include "platform/Numbers.h"
#include "toolkit/buttons/QuickBtn.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/UISettings.h"

namespace meshlo {

void TCustomQuickBtn::SetFXType(TFXType value) {
  if (std::exchange(fxType_, value) == value) return;
  UpdateGlyphs();
  if (down_) fxPosition_ = FXFull;
  if (HighVisibilityEnabled && HighVisibility() == HV_Always) StartFX(true, false);
}

void TCustomQuickBtn::StartFX(bool target, bool reverse) {
  // While a reversing run is on its way out, a request for the opposite target is dropped, so the
  // pulse is not cut short.
  if (fxType_ == FX_None || (fxReverses_ && target != fxTarget_)) return;
  fxReverses_ = reverse;
  fxTarget_ = target;
  if (HighVisibilityEnabled && !reverse) {
    fxTarget_ = target || HighVisibility() == HV_Always || (down_ && HighVisibility() == HV_OnDown);
  }
  const bool ready = !IsLoading() && Parent() && Parent()->HandleAllocated();
  if (FancyAnimationsLevel >= 1 && ready && ((options_ & tbHiddenAnim) || !IsQuickControlHidden(this))) {
    RegisterAnimation(Animate, this, true);
    return;
  }
  // Without animation a reversing run must end where it would have returned to, so StartFX(true,
  // true) leaves the position at 0.
  if (std::exchange(fxReverses_, false)) fxTarget_ = !fxTarget_;
  fxPosition_ = fxTarget_ ? FXFull : 0;
  Invalidate();
}

void TCustomQuickBtn::FXAnimationStep() {
  const double time = GetAnimationFrameTime();
  const int step = RoundToInt(fxTarget_ ? FXAttack * time : -FXRelease * time), end = fxTarget_ ? FXFull : 0;
  fxPosition_ = std::clamp(fxPosition_ + step, 0, FXFull);
  bool arrived = fxPosition_ == end;
  const bool blinks = (FXBlink == FX_BlinkOnPress && down_) || (FXBlink == FX_BlinkOnOver && mouseOver_);
  if (arrived && fxType_ != FX_None && (blinks || fxReverses_)) {
    fxTarget_ = !fxTarget_;
    fxReverses_ = false;
    arrived = false;
  }
  if (arrowFlash_ > 0) {
    constexpr float dark = 0x1p-12f;
    arrowFlash_ *= AnimationDecay(650);
    // The decay only multiplies, so this cutoff supplies the exact zero that the unregister test
    // below needs.
    if (arrowFlash_ <= dark) arrowFlash_ = 0;
  }
  if (arrived && arrowFlash_ == 0) UnregisterAnimation(Animate, this);
  Invalidate();
}

void TCustomQuickBtn::JumpFXToTarget() {
  fxPosition_ = fxTarget_ ? FXFull : 0;
  FXAnimationStep();
}

void TCustomQuickBtn::StartArrowFlash() {
  if (FancyAnimationsLevel < 2) return;
  arrowFlash_ = 1;
  RegisterAnimation(Animate, this, true);
}

void TCustomQuickBtn::ApplyDownArrowDefaults() {
  if (!(options_ & tbDownArrow)) return;
  if (fxType_ == FX_None) {
    fxType_ = FX_Color;
    FXWhen = FX_OnOver;
    FXAttack = 85;
    FXRelease = 64;
  }
  options_ &= ~tbOnOver;
}

}  // namespace meshlo
