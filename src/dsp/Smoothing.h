#pragma once

namespace meshlo {

/// ln 0.01. Times count the steps in which a smoother closes 99 % of the distance to its input.
constexpr double LnOnePercent = -4.605170185988091;

/// The coefficient of a one-pole smoother with that time.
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
  double Weight[3] = {};  // of SmoothingWeighted
  int Curve = SmoothingOff;
};

struct TSmoothingState {
  double Stage[3] = {};
  double Base = 0;
};

/// A time of 0 or less switches the smoother off: it passes its input on.
void SmoothingInit(TSmoothingCoefs& coefs, int curve, double time, double shape);
void SmoothingReset(TSmoothingState& state, double value);
/// One step towards `input`.
double SmoothingTick(const TSmoothingCoefs& coefs, TSmoothingState& state, double input);

struct TEnvFollower {
  double Attack = 0, Release = 0;  // coefficients
  double Value = 0;
  bool AttackOnly = false;  // Attack serves both ways
};

/// Replaces the buffer by its envelope.
void FollowEnvelope(TEnvFollower& follower, float* buffer, int count);

}  // namespace meshlo
