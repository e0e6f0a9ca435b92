#include "audio/Reverb.h"

#include <gtest/gtest.h>

#include "audio/Tones.h"
#include "audio/WAVSample.h"
#include "bindings/SignalLibrary.h"

using namespace meshlo;

namespace {

/// Returns the reverberation of a click in the left channel.
TWAVSample Click(int algorithm, double decayTime, int frames) {
  TWAVSample sample(2, sfFloat, frames);
  sample.SetValue(0, 0, 1);
  ReverbAlgorithms[algorithm](sample, decayTime);
  return sample;
}

double Level(const TWAVSample& sample, int first, int count) {
  double power = 0;
  for (int i = first; i < first + count; ++i) power += std::pow(sample.GetValue(i, 0), 2);
  return Decibels(std::sqrt(power / count));
}

class Reverb : public testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_TRUE(StartSignalLibrary()); }
  static void TearDownTestSuite() { EndSignalLibrary(); }
};

}  // namespace

TEST_F(Reverb, DecaysInTheGivenTime) {
  for (const int algorithm : {0, 1}) {
    for (const double time : {0.5, 1.0}) {
      const TWAVSample sample = Click(algorithm, time, 30000);
      EXPECT_EQ(sample.Length(), 52050);
      EXPECT_NEAR(Level(sample, 10000, 8820) - Level(sample, 18820, 8820), 60 * 0.2 / time, 1.5) << algorithm;
      for (int i = 0; i < 52050; ++i)
        ASSERT_LT(std::abs(sample.GetValue(i, 1)), 1e-6) << "the right channel stays silent";
    }
  }
}

TEST_F(Reverb, StartsWithTheExpectedFrames) {
  // 0.7 of the dry sound, and 0.3 of four combs after three all-passes. The smoothing passes a quarter of these.
  TWAVSample sample = Click(0, 1, 1);
  const double passed = -0.7 * 0.7 * 0.7;
  EXPECT_NEAR(sample.GetValue(0, 0), 0.7 + 0.3 * 4 * passed / 4, 1e-6);
  EXPECT_NEAR(sample.GetValue(1, 0), 0.3 * 4 * passed / 2, 1e-6);
  EXPECT_NEAR(sample.GetValue(2, 0), 0.3 * 4 * passed / 4, 1e-6);
  EXPECT_NEAR(sample.GetValue(3, 0), 0, 1e-6);
  // The first echo is that of the shortest all-pass, which is 43 frames long. It has 1 - 0.7 * 0.7 of the level.
  EXPECT_NEAR(sample.GetValue(43, 0), 0.3 * 0.7 * 0.7 * (1 - 0.7 * 0.7), 1e-6);
  // Six combs, five all-passes and three factors of 0.3.
  sample = Click(1, 1, 1);
  EXPECT_NEAR(sample.GetValue(0, 0), 0.7 + 0.3 * 0.3 * 0.3 * 6 * std::pow(-0.7, 5), 1e-6);

  // The last all-pass makes the channels differ: it is 97 frames long on the left and 79 on the right.
  TWAVSample both(2, sfFloat, 1);
  both.SetValue(0, 0, 1);
  both.SetValue(0, 1, 1);
  ReverbSixComb(both, 1);
  EXPECT_EQ(both.GetValue(78, 0), both.GetValue(78, 1));
  EXPECT_NE(both.GetValue(79, 0), both.GetValue(79, 1));
}
