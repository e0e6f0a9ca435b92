#include "toolkit/look/AnimationTimer.h"

#include <cmath>
#include <utility>

#include "bindings/FontCacheLibrary.h"
#include "dsp/Smoothing.h"

namespace meshlo {

float AnimationSmoothing = 1;
std::int32_t SmoothingFactor = 128;

namespace {

IAnimationTimer* timer = nullptr;
std::int32_t interval = 16;

IAnimationTimer* AcquireAnimTimer() {
  if (!timer) {
    if (auto* acquire = FontCacheEntry<AcquireSharedAnimTimerFunction>("AcquireSharedAnimTimer")) timer = acquire();
    if (timer) timer->SetInterval(interval);
  }
  return timer;
}

}  // namespace

bool RegisterAnimation(AnimationCallback callback, void* data, bool runNow) {
  IAnimationTimer* shared = AcquireAnimTimer();
  const AnimationStatus status = shared ? shared->Register(callback, data) : AnimationFailed;
  if (runNow && status != AnimationAlreadyRuns) callback(data);
  return status != AnimationFailed;
}

bool UnregisterAnimation(AnimationCallback callback, void* data) { return timer && timer->Unregister(callback, data); }

bool RemoveAnimationsOf(void* data) { return timer && timer->RemoveAll(data); }

void SetAnimationInterval(std::int32_t milliseconds) {
  interval = milliseconds;
  if (timer) timer->SetInterval(milliseconds);
  AnimationSmoothing =
      SmoothingFactor > 0
          ? static_cast<float>(1 - std::exp(milliseconds * LnOnePercent / (SmoothingFactor * 1.07421875)))
          : 1;
}

std::int32_t GetAnimationInterval() { return interval; }

std::int32_t GetElapsedAnimationFrames() { return timer ? timer->ElapsedFrames() : 1; }

double GetAnimationFrameTime() { return timer ? timer->FrameTime() : interval; }

float AnimationDecay(float timeConstant) {
  if (timeConstant < 1) return 0;
  return static_cast<float>(std::exp(GetAnimationFrameTime() * LnOnePercent / timeConstant));
}

bool AnimateTowards(bool target, float& value, float timeUp, float timeDown) {
  constexpr float near = 1 / 4096.f;
  if (value == (target ? 1 : 0)) return true;
  value = target ? (value - 1) * AnimationDecay(timeUp) + 1 : value * AnimationDecay(timeDown);
  const bool arrived = target ? value >= 1 - near : value <= near;
  if (arrived) value = target;
  return arrived;
}

void SetAnimationTimerOption(std::int32_t, std::int32_t value) {
  if (timer) timer->SetOption(value);
}

void ReleaseAnimTimer() {
  if (timer) std::exchange(timer, nullptr)->Release();
}

}  // namespace meshlo
