/*
 * Checks recursive filters on inputs whose output can be worked out by hand, and compares the
 * stereo forms with the mono ones. Filters keep their memory in a state that the caller passes in,
 * so a run that must not depend on an earlier one begins with a fresh state. The last test covers
 * the mapping of values to places on a linear or logarithmic scale.
 */
#include "dsp/Filters.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <tuple>
#include <vector>

#include "dsp/ScaleMapping.h"

using namespace meshlo;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

namespace {

using Buffer = std::vector<float>;
constexpr int Frames = 300;

Buffer Wave(double step) {
  Buffer wave(Frames);
  for (int i = 0; i < Frames; ++i) wave[i] = static_cast<float>(std::sin(step * i));
  return wave;
}

/// Expects the stereo filter to treat each channel like the mono filter does.
template <class Mono, class Stereo>
void ExpectSameChannels(const char* filter, Mono mono, Stereo stereo) {
  SCOPED_TRACE(filter);
  // The two waves differ, so channels that are swapped or leak into each other would show.
  Buffer left = Wave(0.1), right = Wave(0.23), both(2 * Frames);
  for (int i = 0; i < Frames; ++i) {
    both[2 * i] = left[i];
    both[2 * i + 1] = right[i];
  }
  stereo(both.data());
  // The mono filter runs twice, so the callable has to make a new state on each call, or the left
  // channel would disturb the right one.
  mono(left.data());
  mono(right.data());
  for (int i = 0; i < Frames; ++i) {
    ASSERT_FLOAT_EQ(both[2 * i], left[i]) << i;
    ASSERT_FLOAT_EQ(both[2 * i + 1], right[i]) << i;
  }
}

}  // namespace

TEST(Filters, BiquadsFollowTheirCoefficients) {
  TBiquadState state;
  Buffer values = {1, 2, 3, 4};
  // With b1 alone the output is the input one frame late. Source and destination are the same
  // buffer, so the old input must come from the state.
  BiquadMono({.b0 = 0, .b1 = 1}, state, values.data(), values.data(), 4);
  EXPECT_THAT(values, ElementsAre(0, 1, 2, 3));
  EXPECT_EQ(state.x1[0], 4);
  state = {};
  values = {1, 0, 0, 0};
  // The a coefficients are subtracted: the second output is 0.5 * 1, the third 3 + 0.5 * 0.5 -
  // 0.25 * 1 = 3, and the fourth 0.5 * 3 - 0.25 * 0.5 = 1.375.
  BiquadMono({.b0 = 1, .b2 = 3, .a1 = -0.5, .a2 = 0.25}, state, values.data(), values.data(), 4);
  EXPECT_THAT(values, ElementsAre(1, 0.5f, 3, 1.375f));

  const TBiquadCoefs coefs{0.2, 0.3, 0.1, -0.6, 0.2};
  ExpectSameChannels(
      "biquad",
      [&](float* v) {
        TBiquadState s;
        BiquadMono(coefs, s, v, v, Frames);
      },
      [&](float* v) {
        TBiquadState s;
        BiquadStereo(coefs, s, v, v, Frames);
      });
  // Only the filters for floats remove denormals from the state.
  state = {.x1 = {1e-9}, .y1 = {1e-9}};
  BiquadStereoDouble(coefs, state, nullptr, nullptr, 0);
  EXPECT_EQ(state.x1[0], 1e-9);
  // The state is cleared even when there are no frames, so null buffers are fine here.
  BiquadStereo(coefs, state, nullptr, nullptr, 0);
  EXPECT_EQ(state.x1[0] + state.y1[0], 0);
}

TEST(Filters, StateVariableFiltersSplitTheSound) {
  constexpr double cutoff = 0.2;
  // The cutoff is in radians per frame, as are the steps of the test waves, which lie a factor of
  // ten below it, on it and a factor of ten above it.
  const TSvfCoefs coefs{static_cast<float>(2 * std::sin(cutoff / 2)), 1};
  const auto level = [](const Buffer& values) {
    float peak = 0;
    // Only the second half counts, when the filter has settled after its start from zero.
    for (int i = Frames / 2; i < Frames; ++i) peak = std::max(peak, std::abs(values[i]));
    return peak;
  };
  const struct { double Step, Low, Band, High; } cases[] = {{0.02, 1, 0.1, 0.01}, {0.2, 1, 1, 1}, {2, 0.01, 0.12, 1.1}};
  for (const auto& c : cases) {
    Buffer low(Frames), band(Frames), high = Wave(c.Step);
    TSvfState state;
    // The high band is written over the input, so each input has to be read before its outputs are
    // stored.
    SvfMono(coefs, state, high.data(), {low.data(), band.data(), high.data()}, Frames);
    EXPECT_NEAR(level(low), c.Low, 0.05) << c.Step;
    EXPECT_NEAR(level(band), c.Band, 0.05) << c.Step;
    EXPECT_NEAR(level(high), c.High, 0.12) << c.Step;
  }
  // Only the low band is compared; the other two may overwrite each other here.
  Buffer ignored(2 * Frames);
  ExpectSameChannels(
      "state variable filter",
      [&](float* v) {
        TSvfState s;
        SvfMono(coefs, s, v, {v, ignored.data(), ignored.data()}, Frames, 1e-4f, -1e-4f);
      },
      [&](float* v) {
        TSvfState s;
        SvfStereo(coefs, s, v, {v, ignored.data(), ignored.data()}, Frames, 1e-4f, -1e-4f);
      });
}

TEST(Filters, LaddersPassLowFrequencies) {
  const Buffer ones(4, 1);
  Buffer values(4);
  TLadderState state;
  LadderMono({.Gain = 0.5f, .Feedback = 0, .Pole = 1}, state, ones.data(), values.data(), 4);
  // These values agree with Gain times the sum of this input and the one before it: 0.5 * (1 + 0),
  // then 0.5 * (1 + 1).
  EXPECT_THAT(values, ElementsAre(0.5f, 1, 1, 1));

  // Each of the four stages moves by half of the distance, so the first output is 1/16 of the step.
  state = {};
  LadderMono({.Gain = 1, .Feedback = 0, .Pole = 0.5}, state, ones.data(), values.data(), 1);
  EXPECT_FLOAT_EQ(values[0], 1 / 16.0f);

  // Each stage halves small inputs, and limits large ones.
  const auto saturated = [](float input) {
    TLadderState s;
    float value;
    LadderMonoSat({.Gain = 1, .Feedback = 0, .Pole = 1, .Drive = 1}, s, &input, &value, 1);
    return value;
  };
  EXPECT_NEAR(saturated(0.001f), 0.001f / 16, 1e-8);
  // A thousand times more input changes nothing once the stages are at their limit.
  EXPECT_NEAR(saturated(1e6f), saturated(1e9f), 1e-4);
  for (const auto& [name, mono, stereo] :
       {std::tuple("ladder", &LadderMono, &LadderStereo), {"saturated ladder", &LadderMonoSat, &LadderStereoSat}}) {
    const TLadderCoefs coefs{0.5f, -0.4f, 0.3, 2};
    ExpectSameChannels(
        name,
        [&, mono = mono](float* v) {
          TLadderState s;
          mono(coefs, s, v, v, Frames);
        },
        [&, stereo = stereo](float* v) {
          TLadderState s;
          stereo(coefs, s, v, v, Frames);
        });
  }
}

TEST(Filters, ResonatorsFollowRamps) {
  // The stiffness grows from 0 by 0.5 per frame, so the first output is 0.
  TTwoPoleFilter filter{0, 1, 0, 0, 0, 0};
  Buffer values(3, 1);
  TwoPoleLowpassMono(filter, values.data(), values.data(), 3, 0.5f, 0);
  // The stiffness is 0, 0.5 and 1 in turn, and adds its share of the distance to the speed. Frame
  // 1 has speed 0.5 and place 0.5; frame 2 has speed 0.5 + 1 * 0.5 = 1 and place 1.5.
  EXPECT_THAT(values, ElementsAre(0, 0.5f, 1.5f));
  // The ramp leaves the stored stiffness alone, so the caller has to set the new one.
  EXPECT_EQ(filter.Stiffness, 0);
  const auto run = [](auto process) {
    return [=](float* v) {
      TTwoPoleFilter f{0.1f, 0.9f, 0, 0, 0, 0};
      process(f, v, v, Frames, 1e-4f, -1e-4f);
    };
  };
  ExpectSameChannels("lowpass", run(TwoPoleLowpassMono), run(TwoPoleLowpassStereo));
  ExpectSameChannels("highpass", run(TwoPoleHighpassMono), run(TwoPoleHighpassStereo));
}

TEST(ScaleMapping, MapsValuesToPositions) {
  const auto places = [](const TScaleMapping& mapping) {
    Buffer values = {0, 1, 2, 10};
    // The 10 multiplies the values before they are mapped, and 200 is the length of the side.
    MapToScale(mapping, values.data(), 4, 10, 200);
    return values;
  };
  // For the value 1 this is 1 * 10 * 0.01 * 200 = 20.
  EXPECT_THAT(places({.Linear = true, .LinearFactor = 0.01}), ElementsAre(0, 20, 40, 200));
  // Places count from the knee and may leave the side: (0 - 10) * 0.1 * 200 = -200 and (100 - 10)
  // * 0.1 * 200 = 1800.
  EXPECT_THAT(places({.Linear = true, .FromKnee = true, .Knee = 10, .Slope = 0.1}), ElementsAre(-200, 0, 200, 1800));
  // Linear up to 20, which is a tenth of the side, then logarithmic up to 100.
  const TScaleMapping scale{.Knee = 20, .KneePlace = 0.1, .Slope = 0.1, .LogFactor = 1 / std::log(9)};
  // At the top the logarithm is that of 1 + (100 - 20) * 0.1 = 9, which LogFactor turns into 1,
  // the end of the side.
  EXPECT_THAT(places(scale), Pointwise(FloatNear(1e-4f), Buffer{0, 10, 20, 200}));
  const Buffer fromKnee = places({.FromKnee = true, .Knee = 20, .Slope = 0.1, .LogFactor = 1 / std::log(9)});
  // Here the logarithm would be that of 1 - 20 * 0.1 = -1, and the result is minus infinity, not
  // NaN.
  EXPECT_EQ(fromKnee[0], -INFINITY);
  EXPECT_FLOAT_EQ(fromKnee[2], 0);
  EXPECT_FLOAT_EQ(fromKnee[3], 200);
}
