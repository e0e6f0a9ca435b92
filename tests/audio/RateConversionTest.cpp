/*
 * Measures how cleanly sample rates are converted and spectra are filtered. Tones of known
 * frequency go through SetSampleRate, Resample or TFFTFilter, and Measure then gives the level and
 * delay of the expected tone and what is left beside it. Frequencies are in cycles per frame, so
 * they change by the inverse of the conversion ratio. Both suites use one fixture, which starts
 * the signal library before each suite and ends it afterwards.
 */
#include <gtest/gtest.h>

#include <tuple>

#include "audio/FFTFilter.h"
#include "audio/Samples.h"
#include "audio/Tones.h"
#include "bindings/SignalLibrary.h"

using namespace meshlo;

namespace {

class RateConversion : public testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_TRUE(StartSignalLibrary()); }
  static void TearDownTestSuite() { EndSignalLibrary(); }
};
using FFTFilter = RateConversion;

// The sum has the length of `a`, so `b` needs at least as many values.
std::vector<float> Mixed(std::vector<float> a, const std::vector<float>& b) {
  for (std::size_t i = 0; i < a.size(); ++i) a[i] += b[i];
  return a;
}

}  // namespace

TEST_F(RateConversion, ConvertsAtAllLevels) {
  const struct {
    int Level;
    double Rest;
  } cases[] = {{1, 50}, {2, 100}, {3, 95}, {4, 95}, {5, 100}, {6, 115}, {7, 130}, {8, 130}, {9, 130}, {10, 110}};
  for (const auto& c : cases) {
    for (const double rate : {48000.0, 32000.0}) {
      // This is one second at 44100 Hz, so the converted length equals the new rate and the loop
      // starts at half of it.
      TWAVSample sample = Floats(1, Tone(0.04, 44100));
      sample.SetLoop(22050, 44099);
      sample.LoopToEnd = false;
      ASSERT_TRUE(sample.SetSampleRate(rate, c.Level));
      EXPECT_EQ(sample.Length(), rate);
      EXPECT_EQ(sample.Loop.Start, rate / 2);
      EXPECT_EQ(sample.SampleRate(), rate);
      const TMeasuredTone tone = Measure(ValuesOf(sample), 0.04 * 44100 / rate, 2000);
      EXPECT_NEAR(tone.Level, 1, c.Level == 1 ? 0.01 : 1e-4) << c.Level;
      EXPECT_NEAR(tone.Delay, 0, 1e-3) << c.Level;
      EXPECT_LT(Decibels(tone.Rest), -c.Rest) << c.Level;
    }
  }
}

TEST_F(RateConversion, DoesNotAlias) {
  // The tone on the left is too high for the new rate, the one on the right is not.
  const std::vector<float> left = Tone(23000.0 / 48000, 48000), right = Tone(16000.0 / 48000, 48000);
  std::vector<float> both;
  for (std::size_t i = 0; i < left.size(); ++i) both.insert(both.end(), {left[i], right[i]});
  for (int level = 3; level <= 10; ++level) {
    // 44100 to 48000 reduces to 147 to 160, while 44101 and 48000 have no common factor.
    for (const double rate : {44100.0, 44101.0}) {
      TWAVSample sample = Floats(2, both);
      sample.SetSampleRate(48000);
      ASSERT_TRUE(sample.SetSampleRate(rate, level));
      std::vector<float> channel(static_cast<std::size_t>(sample.Length()));
      sample.ReadChannel(0, 0, sample.Length(), channel.data());
      // No tone should remain on the left, so the frequency of 0.1 is arbitrary and the rest is
      // what counts. At 44100 Hz an alias of 23000 Hz would appear at 21100 Hz.
      EXPECT_LT(Decibels(Measure(channel, 0.1, 8000).Rest), -100) << level;
      sample.ReadChannel(1, 0, sample.Length(), channel.data());
      const TMeasuredTone tone = Measure(channel, 16000 / rate, 8000);
      EXPECT_NEAR(tone.Level, 1, 1e-4) << level;
      EXPECT_LT(Decibels(tone.Rest), -100) << level;
    }
  }
}

TEST_F(RateConversion, CutsOffSharplyAtTheBestLevel) {
  // Half of the new rate is a quarter of the old one.
  TWAVSample sample = Floats(1, Mixed(Tone(0.24, 88200), Tone(0.251, 88200)));
  // Halving the rate doubles both frequencies: 0.24 becomes 0.48 and passes, 0.251 becomes 0.502
  // and lies just above the limit of 0.5.
  ASSERT_TRUE(sample.Resample(0.5, 10));
  const TMeasuredTone tone = Measure(ValuesOf(sample), 0.48, 4000);
  EXPECT_NEAR(tone.Level, 1, 1e-3);
  EXPECT_LT(Decibels(tone.Rest), -90);
}

TEST_F(RateConversion, ContinuesAtTheStartOfALoop) {
  // The whole sample is the loop, so its last frame also precedes the first one.
  for (const auto& [period, level, ratio] : {std::tuple(32, 6, 512.0), {64, 6, 256.0}, {65536, 10, 0.25}}) {
    // The sample is a single period, and period times ratio is 16384 in each case. Taking silence
    // for the frames beyond the ends would bend the curve there and raise the rest.
    TWAVSample sample = Floats(1, Tone(1.0 / period, period));
    sample.SetLoop(0, period - 1);
    ASSERT_TRUE(sample.Resample(ratio, level));
    const std::vector<float> values = ValuesOf(sample);
    ASSERT_EQ(values.size(), 16384);
    EXPECT_LT(Decibels(Measure(values, 1.0 / 16384).Rest), -100) << period;
  }
}

TEST_F(FFTFilter, KeepsFrequenciesThatTheCurvePasses) {
  TWAVSample curve(1, sfFloat, 257);
  // The 257 points run from zero to half the rate, so point 128 is a quarter of it.
  std::ranges::fill(curve.EditFloats(0, 128), 1.0f);  // up to a quarter of the rate
  const std::vector<float> low = Tone(0.1, 50000), high = Tone(0.4, 50000), both = Mixed(low, high);
  std::vector<float> stereo;
  for (std::size_t i = 0; i < both.size(); ++i) stereo.insert(stereo.end(), {both[i], -both[i]});
  TWAVSample sample = Floats(2, stereo);
  meshlo::TFFTFilter filter;
  filter.SetEQ(curve, 44100);
  filter.Filter(sample, 1000, 49000);
  for (std::int64_t i = 0; i < 50000; ++i) {
    const bool filtered = i >= 1000 && i <= 49000;
    ASSERT_NEAR(sample.GetValue(i, 0), filtered ? low[i] : both[i], 1e-4) << i;
    ASSERT_NEAR(sample.GetValue(i, 1), -sample.GetValue(i, 0), 1e-6) << i;
  }
}

TEST_F(FFTFilter, MixesAndShiftsPhases) {
  // Shifts all frequencies by a quarter of a cycle: a sine becomes a cosine.
  TWAVSample curve(2, sfFloat, 1025);
  for (int i = 0; i < 1025; ++i) {
    curve.SetValue(i, 0, 0.5f);
    curve.SetValue(i, 1, static_cast<float>(std::numbers::pi / 2));
  }
  TWAVSample sample = Floats(1, Tone(0.1, 10000));
  meshlo::TFFTFilter filter;
  filter.SetEQ(curve, 44100, true);
  // The wet part has the level 2 * 0.5 = 1. A sine plus a cosine of equal level is a sine of
  // sqrt(2) times the level, an eighth of a cycle earlier. With a period of 10 frames that is a
  // delay of -10 / 8.
  filter.WetGain = 2;
  filter.DryGain = 1;
  filter.Filter(sample, 0, 9999);
  const TMeasuredTone tone = Measure(ValuesOf(sample), 0.1, 2000);
  EXPECT_NEAR(tone.Level, std::sqrt(2), 1e-3);
  EXPECT_NEAR(tone.Delay, -10.0 / 8, 1e-3);
  EXPECT_THROW(filter.SetEQ(TWAVSample(1, sfFloat, 1024), 44100), Exception);
}

TEST_F(FFTFilter, FiltersTheSameFrequenciesAtOtherRates) {
  TWAVSample curve(1, sfFloat, 513);
  std::ranges::fill(curve.EditFloats(0, 255), 1.0f);  // up to 10 kHz
  meshlo::TFFTFilter filter;
  filter.SetEQ(curve, 40000);
  // The first sample keeps its rate. The second is raised to 40000 Hz, where 5000 Hz is 0.125
  // cycles per frame.
  for (const double rate : {60000.0, 30000.0}) {
    const std::vector<float> low = Tone(5000 / rate, 30000);
    TWAVSample sample = Floats(1, Mixed(low, Tone(14000 / rate, 30000)));
    sample.SetSampleRate(rate);
    filter.Filter(sample, 0, 29999);
    EXPECT_EQ(sample.SampleRate(), std::max(rate, 40000.0)) << "the rate is never reduced to that of the curve";
    const TMeasuredTone tone = Measure(ValuesOf(sample), 5000 / sample.SampleRate(), 2000);
    EXPECT_NEAR(tone.Level, 1, 1e-3) << rate;
    EXPECT_NEAR(tone.Delay, 0, 1e-3) << rate;
    EXPECT_LT(Decibels(tone.Rest), -70) << rate;
  }
}
