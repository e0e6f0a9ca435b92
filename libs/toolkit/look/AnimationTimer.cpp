/*
 * Runs animations on a shared timer that is acquired when the first one is registered. Registered
 * callbacks live in a set, and the address of a set entry is what the timer passes back to
 * RunAnimation, so an entry must stay in the set for as long as the timer knows it. Inside a
 * callback, AnimateTowards and AnimationDecay derive the size of a step from the frame time, which
 * keeps the speed independent of the frame rate.
 */
#include "toolkit/look/AnimationTimer.h"

#include <cmath>
#include <set>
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

/// The animations that this library has registered.
std::set<AnimationKey>& Animations() {
  static std::set<AnimationKey> animations;
  return animations;
}

/// Called by the timer. Catches all exceptions, because other libraries share the timer.
void RunAnimation(void* entry) {
  // Copied before the call, because a callback may unregister itself and so destroy the entry that
  // the pointer refers to.
  const auto [callback, data] = *static_cast<const AnimationKey*>(entry);
  try {
    callback(data);
  } catch (...) {
    if (Application) Application->HandleException(Application);
  }
}

/// Returns the pointer that identifies an animation to the timer.
void* DataOf(const AnimationKey& entry) { return const_cast<AnimationKey*>(&entry); }

template <class Matches>
bool RemoveIf(Matches matches) {
  const std::size_t before = Animations().size();
  for (auto entry = Animations().begin(); entry != Animations().end();) {
    if (matches(*entry)) {
      // The timer must let go of the address before the entry is erased. `timer` isn't null here,
      // since RegisterAnimation keeps no entry without a timer and ReleaseAnimTimer empties the
      // set first.
      timer->Unregister(RunAnimation, DataOf(*entry));
      entry = Animations().erase(entry);
    } else {
      ++entry;
    }
  }
  return Animations().size() < before;
}

}  // namespace

bool RegisterAnimation(AnimationCallback callback, void* data, bool runNow) {
  IAnimationTimer* shared = AcquireAnimTimer();
  const auto [entry, isNew] = Animations().emplace(callback, data);
  // A pair that is already registered isn't run immediately either, even with `runNow`.
  if (!isNew) return true;
  const bool runs = shared && shared->Register(RunAnimation, DataOf(*entry)) != AnimationFailed;
  if (!runs) Animations().erase(entry);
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
  // A factor of 128 gives 128 * 1.07421875 = 137.5 ms until 1 % of the distance is left. At 16 ms
  // per frame, exp(-4.605 * 16 / 137.5) is about 0.585, so a frame covers 0.415.
  AnimationSmoothing =
      SmoothingFactor > 0
          ? static_cast<float>(1 - std::exp(milliseconds * LnOnePercent / (SmoothingFactor * 1.07421875)))
          : 1;
}

std::int32_t GetAnimationInterval() { return interval; }

std::int32_t GetElapsedAnimationFrames() { return timer ? timer->ElapsedFrames() : 1; }

double GetAnimationFrameTime() { return timer ? timer->FrameTime() : interval; }

float AnimationDecay(float timeConstant) {
  // Very short times reach the target in one frame. This also keeps zero out of the division.
  if (timeConstant < 1) return 0;
  return static_cast<float>(std::exp(GetAnimationFrameTime() * LnOnePercent / timeConstant));
}

bool AnimateTowards(bool target, float& value, float timeUp, float timeDown) {
  constexpr float near = 1 / 4096.f;
  if (value == (target ? 1 : 0)) return true;
  // With a time constant of 100 ms and a frame of 16 ms the decay is about 0.479, so a value of 0
  // on its way to 1 becomes 0.521. The curve only approaches its target, so `near` decides when to
  // set the exact value that the first test looks for.
  value = target ? (value - 1) * AnimationDecay(timeUp) + 1 : value * AnimationDecay(timeDown);
  const bool arrived = target ? value >= 1 - near : value <= near;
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
