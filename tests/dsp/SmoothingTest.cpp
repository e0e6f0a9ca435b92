/*
 * Checks the smoothing curves, the envelope follower and the factors derived from the sample rate
 * against values worked out by hand. The local helper feeds a constant 1 into a filter that starts
 * at 0, so each result reads as the share of the step covered after so many ticks.
 */
#include "dsp/Smoothing.h"

#include <gtest/gtest.h>

#include <cmath>

#include "dsp/RenderRate.h"

using namespace meshlo;

namespace {

double After(int ticks, int curve, double time, double shape) {
  TSmoothingCoefs coefs;
  TSmoothingState state;
  SmoothingInit(coefs, curve, time, shape);
  SmoothingReset(state, 0);
  double value = 0;
  for (int i = 0; i < ticks; ++i) value = SmoothingTick(coefs, state, 1);
  return value;
}

}  // namespace

TEST(Smoothing, ReachesItsInputInTime) {
  EXPECT_DOUBLE_EQ(SmoothingCoef(1), 0.01);
  EXPECT_NEAR(After(100, SmoothingOnePole, 100, 0), 0.99, 1e-12);
  // A time below one tick counts as one tick: 0.5 gives the same 0.99 as a time of 1, since 1 -
  // 0.01 = 0.99.
  EXPECT_NEAR(After(1, SmoothingOnePole, 0.5, 0), 0.99, 1e-12);
  EXPECT_NEAR(After(1, SmoothingWeighted, 50, 0.95), 0, 1e-9);
  for (int curve : {SmoothingWeighted, SmoothingThreePoles, SmoothingTwoPoles, SmoothingFractional}) {
    EXPECT_NEAR(After(2000, curve, 50, 0.95), 1, 1e-5) << curve;
  }
  EXPECT_NEAR(After(100, SmoothingFractional, 100, 1), 0.99, 1e-12);
  EXPECT_EQ(After(1, SmoothingTwoPoles, -1, 0), 1) << "switched off";
}

TEST(Smoothing, FractionalCascadeShortensItsLastStage) {
  TSmoothingCoefs coefs;
  SmoothingInit(coefs, SmoothingFractional, 100, 2.5);
  const double time = 100 / std::sqrt(2.5);
  EXPECT_EQ(coefs.Curve, SmoothingThreePoles);
  EXPECT_DOUBLE_EQ(coefs.Stage[1], SmoothingCoef(time));
  EXPECT_DOUBLE_EQ(coefs.Stage[2], SmoothingCoef(time / 2));
}

TEST(Smoothing, FollowsAttackAndRelease) {
  TEnvFollower follower{0.5, 0.25, 0, false};
  float buffer[] = {1, 1, 0};
  // Rising keeps 0.5 of the distance: 0, 0.5, 0.75. Falling keeps 0.25 of it: 0.75 * 0.25 =
  // 0.1875.
  FollowEnvelope(follower, buffer, 3);
  EXPECT_EQ(buffer[1], 0.75f);
  EXPECT_EQ(buffer[2], 0.1875f);
}

TEST(RenderRate, DerivesItsFactorsFromTheRate) {
  TRenderRate rate;
  EXPECT_EQ(rate.SampleRate, 44100);
  EXPECT_FLOAT_EQ(rate.MaxFrequency, 22045.59f);
  EXPECT_FLOAT_EQ(rate.MsScale32768, 32.768f);
  EXPECT_FLOAT_EQ(rate.Decay15ms, static_cast<float>(std::exp(std::log(0.01) / 661.5)));
  rate.SetSampleRate(96000);
  // A rate of 0 is ignored, so the ratio stays 44100 / 96000 = 0.459375.
  rate.SetSampleRate(0);
  EXPECT_EQ(rate.RateRatio, 0.459375);
  EXPECT_EQ(rate.SamplesForMs(15), 1440);
}
