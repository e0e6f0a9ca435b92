#pragma once

namespace meshlo {

/// ln 0.01. The time of a smoother is the number of steps in which it covers 99 % of the distance to its input.
constexpr double LnOnePercent = -4.605170185988091;

/// Returns the coefficient of a one-pole smoother with that time.
double SmoothingCoef(double steps);

enum TSmoothingCurve : int {
  SmoothingOff = -1,
  SmoothingOnePole = 0,
  SmoothingWeighted = 1,  // starts with zero slope
  SmoothingThreePoles = 2,
  SmoothingTwoPoles = 3,
  SmoothingFractional = 4,  // `shape` poles, up to three
};

struct TSmoothingCoefs {
  double Stage[3] = {};
  double Weight[3] = {};  // used by SmoothingWeighted
  int Curve = SmoothingOff;
};

struct TSmoothingState {
  double Stage[3] = {};
  double Base = 0;
};

/// A time of 0 or less switches the smoother off: it passes its input on.
void SmoothingInit(TSmoothingCoefs& coefs, int curve, double time, double shape);
void SmoothingReset(TSmoothingState& state, double value);
/// Takes one step towards `input` and returns the new value.
double SmoothingTick(const TSmoothingCoefs& coefs, TSmoothingState& state, double input);

struct TEnvFollower {
  double Attack = 0, Release = 0;  // coefficients
  double Value = 0;
  bool AttackOnly = false;  // Attack is used in both directions
};

/// Replaces the buffer by its envelope.
void FollowEnvelope(TEnvFollower& follower, float* buffer, int count);

}  // namespace meshlo
