#pragma once

#include <cstdint>

#include "bindings/abi/AnimationTimer.h"

// Animations of all plug-ins share one timer per process. Main thread only.

namespace meshlo {

/// The fraction of the remaining distance that a smoothed value covers in each frame.
extern float AnimationSmoothing;
/// The "Smoothing factor" setting. After changing it, call SetAnimationInterval(GetAnimationInterval()).
extern std::int32_t SmoothingFactor;

/// Calls `callback(data)` once per frame from now on. With `runNow`, a new animation is also called immediately.
bool RegisterAnimation(AnimationCallback callback, void* data, bool runNow = false);
bool UnregisterAnimation(AnimationCallback callback, void* data);
/// Removes all animations with this data. Destructors of animated objects call it.
bool RemoveAnimationsOf(void* data);
void SetAnimationInterval(std::int32_t milliseconds);
std::int32_t GetAnimationInterval();
/// Inside a callback: how many times the callback must apply its step.
std::int32_t GetElapsedAnimationFrames();
/// Inside a callback: milliseconds since the previous frame.
double GetAnimationFrameTime();
/// Inside a callback: the fraction of the distance to a target that is left after this frame, if 1 % should be left
/// after `timeConstant` milliseconds.
float AnimationDecay(float timeConstant);
/// Inside a callback: moves a value towards 0 or 1, each with its own time constant. Returns whether the value has
/// arrived.
bool AnimateTowards(bool target, float& value, float timeUp, float timeDown);
void SetAnimationTimerOption(std::int32_t key, std::int32_t value);
/// Removes all animations and releases the timer. Must be called before the font-cache library is unloaded.
void ReleaseAnimTimer();

}  // namespace meshlo
