/*
 * Runs this library's animation callbacks on a timer obtained through the font-cache library.
 * RegisterAnimation fetches the timer when needed and gives it the address of a map entry, which
 * comes back to RunAnimation with each call. An entry stays only while the timer holds its
 * address, so RemoveIf unregisters before erasing, and ReleaseAnimTimer empties the map before it
 * lets go of the timer.
 */
#include "toolkit/look/AnimationTimer.h"

#include <cmath>
#include <map>
#include <utility>

#include "bindings/FontCacheLibrary.h"
#include "dsp/Smoothing.h"
#include "window/Application.h"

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

using AnimationKey = std::pair<AnimationCallback, void*>;

/// Those of this library, each with whether its last call failed.
std::map<AnimationKey, bool>& Animations() {
  static std::map<AnimationKey, bool> animations;
  return animations;
}

/// What the timer calls: exceptions must not reach it, since it works for other libraries, too.
void RunAnimation(void* entry) {
  // Copied, since the callback may unregister itself and so destroy the entry; setFailed looks the
  // key up again for the same reason.
  const auto [key, failedBefore] = *static_cast<std::pair<const AnimationKey, bool>*>(entry);
  const auto setFailed = [key = key](bool failed) {
    if (const auto found = Animations().find(key); found != Animations().end()) found->second = failed;
  };
  try {
    key.first(key.second);
    if (failedBefore) setFailed(false);
  } catch (...) {
    setFailed(true);
    if (Application && !failedBefore) Application->HandleException(Application);  // not with each frame
  }
}

template <class Matches>
bool RemoveIf(Matches matches) {
  return std::erase_if(Animations(), [&](auto& entry) {
    if (!matches(entry.first)) return false;
    timer->Unregister(RunAnimation, &entry);
    return true;
  });
}

}  // namespace

bool RegisterAnimation(AnimationCallback callback, void* data, bool runNow) {
  IAnimationTimer* shared = AcquireAnimTimer();
  const auto [entry, isNew] = Animations().try_emplace({callback, data});
  if (!isNew) return true;
  // Map nodes don't move, so the address stays good until the entry is erased.
  const bool runs = shared && shared->Register(RunAnimation, &*entry) != AnimationFailed;
  if (!runs) Animations().erase(entry);
  // Also without a timer, so that the first step is still taken.
  if (runNow) callback(data);
  return runs;
}

bool UnregisterAnimation(AnimationCallback callback, void* data) {
  return RemoveIf([key = AnimationKey(callback, data)](const AnimationKey& other) { return other == key; });
}

bool RemoveAnimationsOf(void* data) {
  return RemoveIf([data](const AnimationKey& key) { return key.second == data; });
}

void SetAnimationInterval(std::int32_t milliseconds) {
  interval = milliseconds;
  if (timer) timer->SetInterval(milliseconds);
  // With a factor of 128 and 16 ms, about 0.41 of the way; without a factor, all of it at once.
  AnimationSmoothing =
      SmoothingFactor > 0
          ? static_cast<float>(1 - std::exp(milliseconds * LnOnePercent / (SmoothingFactor * 1.07421875)))
          : 1;
}

std::int32_t GetAnimationInterval() { return interval; }

std::int32_t GetElapsedAnimationFrames() { return timer ? timer->ElapsedFrames() : 1; }

double GetAnimationFrameTime() { return timer ? timer->FrameTime() : interval; }

float AnimationDecay(float timeConstant) {
  // Nothing is left of the distance, and zero never becomes a divisor.
  if (timeConstant < 1) return 0;
  return static_cast<float>(std::exp(GetAnimationFrameTime() * LnOnePercent / timeConstant));
}

bool AnimateTowards(bool target, float& value, float timeUp, float timeDown) {
  constexpr float near = 1 / 4096.f;
  if (value == (target ? 1 : 0)) return true;
  // With 16 ms a frame and a time constant of 100, 0.48 of the distance remains: from 0 towards 1
  // the value becomes 0.52, then 0.77.
  value = target ? (value - 1) * AnimationDecay(timeUp) + 1 : value * AnimationDecay(timeDown);
  const bool arrived = target ? value >= 1 - near : value <= near;
  // Decay alone only creeps closer; the exact value lets the next call return early.
  if (arrived) value = target;
  return arrived;
}

void SetAnimationTimerOption(std::int32_t, std::int32_t value) {
  if (timer) timer->SetOption(value);
}

void ReleaseAnimTimer() {
  RemoveIf([](const AnimationKey&) { return true; });
  if (timer) std::exchange(timer, nullptr)->Release();
}

}  // namespace meshlo
