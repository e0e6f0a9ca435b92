/*
 * Computes smoothing coefficients once, and then applies them step by step to a state kept by the
 * caller. A coefficient is the share of the remaining distance that survives a step, so 0 follows
 * the input at once. SmoothingInit reduces the curves to the few forms that SmoothingTick knows,
 * and SmoothingReset sets the starting point. The envelope follower works separately, on whole
 * buffers.
 */
#include "dsp/Smoothing.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "dsp/Kernels.h"
#include "platform/Numbers.h"

namespace meshlo {

// After `steps` steps the remaining distance is exp(LnOnePercent), or 1 %. For 720 steps the
// coefficient is about 0.9936.
double SmoothingCoef(double steps) { return std::exp(LnOnePercent / steps); }

namespace {

// The logarithms of the stages are evenly spaced, which makes the weights proportional to 1, -2
// and 1. They add up to 0, so the first step does not move the output. `shape` must be positive
// and not 1, or the logarithms coincide and the weights become 0 / 0.
void InitWeighted(TSmoothingCoefs& coefs, double time, double shape) {
  // The lower bound of 10 keeps this at 0.52 or more, so that its logarithm is finite.
  const double first = 1 - 4.8 / std::max(time, 10.0);
  const double stages[3] = {first, first * shape, first * shape * shape};
  std::copy_n(stages, 3, coefs.Stage);
  const double l0 = std::log(stages[0]), l1 = std::log(stages[1]), l2 = std::log(stages[2]);
  const double weight = 1 / (2 / l1 - 1 / l2 - 1 / l0);
  coefs.Weight[0] = weight;
  coefs.Weight[1] = weight * ((l0 - l1) * l2 / (l1 * (l2 - l1)) - l0 / l1);
  coefs.Weight[2] = -weight * (l0 - l1) / (l2 - l1);
}

void InitFractional(TSmoothingCoefs& coefs, double time, double shape) {
  const int poles = RoundUpToInt(shape);
  double stageTime = time / std::sqrt(shape);
  for (int k = 0; k < 3; ++k) {
    // The last pole gets only the fractional part of the time. A time of 100 and a shape of 2.5
    // give stages of about 63.2, 63.2 and 31.6 steps.
    if (k == poles - 1) stageTime *= 1 - (poles - shape);
    if (k >= poles) stageTime = 0;
    coefs.Stage[k] = stageTime > 0 ? SmoothingCoef(stageTime) : 0;
  }
}

}  // namespace

void SmoothingInit(TSmoothingCoefs& coefs, int curve, double time, double shape) {
  if (time <= 0) {
    coefs.Curve = SmoothingOff;
    return;
  }
  coefs.Curve = curve;
  switch (curve) {
    case SmoothingOnePole:
      coefs.Stage[0] = SmoothingCoef(std::max(time, 1.0));
      break;
    case SmoothingWeighted:
      InitWeighted(coefs, time, shape);
      break;
    case SmoothingThreePoles:
      std::fill_n(coefs.Stage, 3, SmoothingCoef(std::max(time * std::numbers::inv_sqrt3, 1.0)));
      break;
    case SmoothingTwoPoles:
      std::fill_n(coefs.Stage, 2, SmoothingCoef(std::max(time * (std::numbers::sqrt2 / 2), 1.0)));
      break;
    case SmoothingFractional:
      InitFractional(coefs, time, shape);
      // Unused stages have the coefficient 0 and pass their input on, so the loop for three poles
      // fits any number of them.
      coefs.Curve = SmoothingThreePoles;
      break;
  }
}

void SmoothingReset(TSmoothingState& state, double value) { state = {.Base = value}; }

double SmoothingTick(const TSmoothingCoefs& coefs, TSmoothingState& state, double input) {
  if (coefs.Curve == SmoothingOnePole) {
    // Here Base itself moves; in the other curves it stays fixed until the next reset.
    state.Base = (state.Base - input) * coefs.Stage[0] + input;
    return state.Base;
  }
  // The other curves follow the distance from the value of the last reset.
  const double distance = input - state.Base;
  if (coefs.Curve == SmoothingWeighted) {
    double result = state.Base;
    for (int k = 0; k < 3; ++k) {
      state.Stage[k] = coefs.Stage[k] * state.Stage[k] + distance;
      result += coefs.Weight[k] * state.Stage[k];
    }
    return result;
  }
  if (coefs.Curve != SmoothingThreePoles && coefs.Curve != SmoothingTwoPoles) return input;
  const int poles = coefs.Curve == SmoothingThreePoles ? 3 : 2;
  double follow = distance;
  for (int k = 0; k < poles; ++k) {
    state.Stage[k] = (state.Stage[k] - follow) * coefs.Stage[k] + follow;
    follow = state.Stage[k];
  }
  return state.Base + follow;
}

void FollowEnvelope(TEnvFollower& follower, float* buffer, int count) {
  const double attack = follower.Attack, release = follower.AttackOnly ? follower.Attack : follower.Release;
  double value = follower.Value;
  for (int i = 0; i < count; ++i) {
    const double input = buffer[i];
    value = input + (value - input) * (input >= value ? attack : release);
    buffer[i] = static_cast<float>(value);
  }
  // A decayed value is stored as exactly 0, so that the next buffer does not start from a
  // denormal.
  follower.Value = std::fabs(value) <= DenormalLimit ? 0 : value;
}

}  // namespace meshlo
