#pragma once

#include <cstdint>

#include "bindings/abi/AnimationTimer.h"

// Animations of all plug-ins run on one timer of the process. Main thread only.

namespace meshlo {

/// Part of the way that a smoothed value goes to its target in each frame.
extern float AnimationSmoothing;
/// The "Smoothing factor" setting; apply a change with SetAnimationInterval(GetAnimationInterval()).
extern std::int32_t SmoothingFactor;

/// Calls `callback(data)` each frame from now on, and at once with `runNow` unless it runs already.
bool RegisterAnimation(AnimationCallback callback, void* data, bool runNow = false);
bool UnregisterAnimation(AnimationCallback callback, void* data);
/// For destructors of what animates.
bool RemoveAnimationsOf(void* data);
void SetAnimationInterval(std::int32_t milliseconds);
std::int32_t GetAnimationInterval();
/// Inside a callback: its step is to be applied this many times.
std::int32_t GetElapsedAnimationFrames();
/// Inside a callback: milliseconds since the last one.
double GetAnimationFrameTime();
/// Inside a callback: the part of the distance to a target that is left after this frame, when 1 % is to be left after
/// `timeConstant` milliseconds.
float AnimationDecay(float timeConstant);
/// Inside a callback: takes a value towards 0 or 1, each with a time constant of its own. True once it has arrived.
bool AnimateTowards(bool target, float& value, float timeUp, float timeDown);
void SetAnimationTimerOption(std::int32_t key, std::int32_t value);
/// Gives the timer back; call before the font-cache library goes.
void ReleaseAnimTimer();

}  // namespace meshlo
