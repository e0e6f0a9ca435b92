/*
 * Stretches synthetic sounds whose right result can be calculated. Decaying noise bursts show
 * where attacks land, pure tones reveal clicks and errors of level or pitch, and a train of pulses
 * reveals smeared waves. Each test builds a sample, lets TimeStretchSample change it in place, and
 * measures the outcome with FindHit, the sample's level methods or Measure. For slices that have a
 * BeatPosition, the last argument is the length of one beat in the result, in frames. The fixture
 * keeps the signal library running for the whole suite.
 */
#include "audio/TimeStretch.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "audio/Samples.h"
#include "audio/Tones.h"
#include "bindings/SignalLibrary.h"

using namespace meshlo;

namespace {

constexpr std::int64_t Marker = TWAVRegion::Marker;
constexpr int Beat = 11025;  // frames

class TimeStretch : public testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_TRUE(StartSignalLibrary()); }
  static void TearDownTestSuite() { EndSignalLibrary(); }
};

/// Returns a burst of noise on each beat. It fades by a factor of e in 30 ms, and is half as loud on the right.
TWAVSample Drums(int beats) {
  // The seed is fixed, so the noise is the same in each call and the limits in the tests do not
  // fail by chance.
  std::minstd_rand random(1);
  std::uniform_real_distribution noise(-0.7, 0.7);
  std::vector<float> values;
  for (int i = 0; i < beats * Beat; ++i) {
    // By the next beat a burst has shrunk to exp(-11025 / 1323), about 0.0002 of its level, so the
    // beats are practically separated by silence.
    const double value = noise(random) * std::exp(-(i % Beat) / 1323.0);
    values.insert(values.end(), {static_cast<float>(value), static_cast<float>(value / 2)});
  }
  return Floats(2, values);
}

/// Returns the first frame from `frame` on that is as loud as a drum.
std::int64_t FindHit(const TWAVSample& sample, std::int64_t frame) {
  while (frame < sample.Length() && std::abs(sample.GetValue(frame, 0)) < 0.2f) ++frame;
  // Without a hit this is the sample's length, or `frame` itself if that is greater.
  return frame;
}

}  // namespace

TEST_F(TimeStretch, KeepsAttacksOfSlices) {
  for (const int mode : {smSlices, smSliceMap, smAuto}) {
    for (const double ratio : {0.6, 1.5}) {
      for (const double pitch : {1.0, 1.26}) {
        SCOPED_TRACE(testing::Message() << "mode " << mode << ", ratio " << ratio << ", pitch " << pitch);
        TWAVSample sample = Drums(4);
        const float level = sample.GetRMSLevel(0, 400);
        // Only this mode gets markers. The other two have to find the beats in the sound, and must
        // not leave regions behind.
        if (mode == smAuto) {
          for (int i = 0; i < 4; ++i) sample.AddRegion(u"", i * Beat, Marker);
        }
        ASSERT_TRUE(TimeStretchSample(sample, ratio * 4 * Beat, mode, pitch, 0));
        EXPECT_EQ(sample.Length(), std::llrint(ratio * 4 * Beat));
        EXPECT_EQ(sample.Regions.size(), mode == smAuto ? 4u : 0u);
        for (int i = 1; i < 4; ++i) {
          const std::int64_t place = std::llrint(ratio * i * Beat);
          // Even at ratio 0.6, where beats are 6615 frames apart, the burst before has faded to
          // about 0.01 here. A higher peak means that a part of the attack was moved or smeared
          // ahead of its beat.
          EXPECT_LT(sample.GetPeakLevel(place - 500, place - 20), 0.05) << "before beat " << i;
          EXPECT_NEAR(FindHit(sample, place - 500) - place, 0, 60) << "beat " << i;
          EXPECT_NEAR(Decibels(sample.GetRMSLevel(place, place + 400) / level), 0, 4) << "beat " << i;
        }
        EXPECT_NEAR(sample.GetValue(Beat / 9, 1), sample.GetValue(Beat / 9, 0) / 2, 0.01)
            << "the channels stay in sync";
      }
    }
  }
}

TEST_F(TimeStretch, DoesNotClickAtMarkers) {
  constexpr double frequency = 220.0 / 44100;
  for (const int mode : {smSlices, smSliceMap, smAuto}) {
    for (const double ratio : {0.7, 1.0, 1.5}) {
      for (const double pitch : {1.0, 1.26}) {
        if (mode == smSliceMap && ratio > 1) continue;  // the gaps are silent
        SCOPED_TRACE(testing::Message() << "mode " << mode << ", ratio " << ratio << ", pitch " << pitch);
        TWAVSample sample = Floats(1, Tone(frequency, 4 * Beat));
        // A beat holds exactly 55 waves of this tone, so markers on the beats would all cut at a
        // zero crossing. The extra 31 frames per marker move each cut to another phase of the
        // wave, which lasts about 200 frames.
        for (int i = 1; i < 4; ++i) sample.AddRegion(u"", i * Beat + 31 * i, Marker);
        ASSERT_TRUE(TimeStretchSample(sample, ratio * 4 * Beat, mode, pitch, 0));
        const std::vector<float> values = ValuesOf(sample);
        double sharpest = 0;
        // The second difference of a sine is at most about the square of its phase step, while a
        // jump or a kink gives a far larger one. The first and last 2000 frames are left out, as
        // the sound may begin and end abruptly.
        for (std::size_t i = 2001; i + 2001 < values.size(); ++i) {
          sharpest = std::max<double>(sharpest, std::abs(values[i - 1] - 2 * values[i] + values[i + 1]));
        }
        EXPECT_LT(sharpest, 2.5 * std::pow(2 * M_PI * frequency * pitch, 2));
      }
    }
  }
}

TEST_F(TimeStretch, DoesNotClickAtTheLoopPoint) {
  // The tone has exactly 110 waves in its 44100 frames, so its end continues smoothly at its
  // start.
  const std::vector<float> tone = Tone(110.0 / 44100, 4 * Beat);
  // These are about -0.016 and -0.031. The tolerance of 0.003 below is small enough to tell them
  // from each other and from 0.
  const float last = tone.back(), lastButOne = tone[tone.size() - 2];
  struct {
    int CutOff;   // frames that the sound has lost before
    int Missing;  // frames that it loses
    double Pitch, FirstBeat;
    float Expected;  // the last frame of the result
  } const cases[] = {
      {0, 0, 1, 0, last},           // not shorter
      {0, 1, 1, 0, lastButOne},     // shorter by rounding, so the sound is not changed
      {0, 100, 1, 0, last},         // the last slice is cut off
      {0, Beat + 100, 1, 0, last},  // the last slice is left out, and the one before it is cut off
      {0, 100, 1.26, 0, 0},         // at another pitch
      {0, 100, 1, 0.1, 0},          // begins with silence
      {100, 100, 1, 0, 0},          // ends abruptly, so it is not a loop
  };
  for (const int mode : {smSliceMap, smAuto}) {
    for (const auto& [cutOff, missing, pitch, firstBeat, expected] : cases) {
      SCOPED_TRACE(testing::Message() << "mode " << mode << ", without " << cutOff << " and " << missing
                                      << " frames, pitch " << pitch << ", from beat " << firstBeat);
      TWAVSample sample(2, sfFloat, 4 * Beat - cutOff);
      // With sound on one side only, a test of the loop point that looks at the left channel alone
      // would see nothing but silence.
      sample.WriteChannel(1, 0, sample.Length(), tone.data());  // the left channel is silent
      for (const double beat : {firstBeat, 1.0, 3.0}) {
        // The cast puts a first beat of 0.1 at frame 0 as well. Only its BeatPosition differs, so
        // the result has a gap before the first slice.
        sample.AddRegion(u"", static_cast<int>(beat) * Beat, Marker);
        sample.Regions.back().BeatPosition = beat;
      }
      ASSERT_TRUE(TimeStretchSample(sample, 4 * Beat - cutOff - missing, mode, pitch, Beat));
      std::vector<float> values(static_cast<std::size_t>(sample.Length()));
      sample.ReadChannel(1, 0, sample.Length(), values.data());
      EXPECT_NEAR(values.back(), expected, 0.003);
      for (std::size_t i = values.size() - 1000; i + 1 < values.size(); ++i) {
        // The tone itself bends by about 0.0003 per frame, so the limit leaves room for a short
        // fade but not for a cut.
        ASSERT_LT(std::abs(values[i - 1] - 2 * values[i] + values[i + 1]), 0.01) << "frame " << i;
      }
    }
  }
}

TEST_F(TimeStretch, ChangesLengthAndPitchIndependently) {
  constexpr double frequency = 441.0 / 44100;
  for (const int mode : {smGeneric, smMono, smOldTransient}) {
    // The last pair raises the pitch by one cent, to show that small changes are not rounded away.
    for (const auto& [ratio, pitch] : {std::pair(1.5, 1.0), {0.5, 1.0}, {1.0, 1.5}, {2.0, std::exp2(1 / 1200.0)}}) {
      SCOPED_TRACE(testing::Message() << "mode " << mode << ", ratio " << ratio << ", pitch " << pitch);
      TWAVSample sample = Floats(1, Tone(frequency, 44100));
      sample.Tempo = 120;
      sample.AddRegion(u"", 22050, Marker);
      // Beat 1.5 would put the region at 1.5 times the place that is expected below. These modes
      // must scale its start by the ratio instead.
      sample.Regions[0].BeatPosition = 1.5;  // only for slices
      ASSERT_TRUE(TimeStretchSample(sample, ratio * 44100, mode, pitch, ratio * 22050));
      ASSERT_EQ(sample.Length(), std::llrint(ratio * 44100));
      EXPECT_EQ(sample.Tempo, 120 / ratio);
      EXPECT_EQ(sample.Regions[0].Start, std::llrint(ratio * 22050));
      // A tone that is off by a tenth of a cent would increase Rest.
      const TMeasuredTone tone = Measure(ValuesOf(sample), frequency * pitch, 4000);
      EXPECT_NEAR(Decibels(tone.Level), 0, 0.3);
      EXPECT_LT(tone.Rest, 0.05);
    }
  }
}

TEST_F(TimeStretch, KeepsTheWaveformOfAVoice) {
  // 120 pulses a second, each with its own peak.
  std::vector<float> values;
  for (int i = 0; i < 2 * 44100; ++i) {
    // The period of 367.5 frames is not whole, so successive pulses are sampled at two different
    // phases.
    const double time = std::fmod(i, 367.5);
    values.push_back(static_cast<float>(std::exp(-time / 60) * std::sin(0.2 * time)));
  }
  for (const int mode : {smMono, smOldMono, smOldSpeech}) {
    for (const double ratio : {0.7, 1.5, 3.0}) {
      for (const double pitch : {1.0, 0.8}) {
        SCOPED_TRACE(testing::Message() << "mode " << mode << ", ratio " << ratio << ", pitch " << pitch);
        TWAVSample sample = Floats(1, values);
        const float peak = sample.GetPeakLevel(0, 44100);
        ASSERT_TRUE(TimeStretchSample(sample, ratio * 2 * 44100, mode, pitch, 0));
        // A window must be longer than the distance between pulses, so that it has a full peak
        // wherever it begins. At pitch 0.8 that distance grows to 367.5 / 0.8, about 459 frames.
        // Waves that are overlapped out of phase would lower or raise the peak.
        constexpr int wave = 500, edge = 4000;
        for (std::int64_t i = edge; i < sample.Length() - edge; i += wave) {
          ASSERT_NEAR(sample.GetPeakLevel(i, i + wave) / peak, 1, 0.05) << "frame " << i;
        }
      }
    }
  }
}

TEST_F(TimeStretch, KeepsAttacksSharpInTransientMode) {
  for (const double ratio : {0.7, 1.5, 2.0}) {
    TWAVSample sample = Drums(6);
    ASSERT_TRUE(TimeStretchSample(sample, ratio * 6 * Beat, smOldTransient, 1, 0));
    for (int i = 1; i < 5; ++i) {
      const std::int64_t place = std::llrint(ratio * i * Beat);
      // The range before the beat ends 100 frames early, so an attack that comes slightly too soon
      // does not count as noise ahead of it.
      const float before = sample.GetRMSLevel(place - 900, place - 100), hit = sample.GetRMSLevel(place, place + 400);
      EXPECT_LT(Decibels(before / hit), -15) << "ratio " << ratio << ", beat " << i;
    }
  }
}

TEST_F(TimeStretch, LimitsLengthAndPitch) {
  const TWAVSample tone = Floats(1, Tone(0.01, 4410));
  // The tone has 4410 frames. Generic stretching is limited to between a tenth and ten times that
  // length, even for an infinite request, and an excessive pitch leaves the length as requested.
  // Mode 0 changes nothing, and a slice map may exceed the tenfold length because it only moves
  // slices.
  struct {
    double Frames;
    int Mode;
    double Pitch;
    std::int64_t Length;
  } const cases[] = {
      {20 * 4410, smGeneric, 1, 10 * 4410},  {1, smGeneric, 1, 441},     {INFINITY, smGeneric, 1, 10 * 4410},
      {2 * 4410, smGeneric, 100, 2 * 4410},  {4410, smGeneric, 1, 4410}, {2 * 4410, 0, 1, 4410},
      {20 * 4410, smSliceMap, 1, 20 * 4410},
  };
  for (const auto& [frames, mode, pitch, length] : cases) {
    TWAVSample sample = tone;
    ASSERT_TRUE(TimeStretchSample(sample, frames, mode, pitch, 0));
    EXPECT_EQ(sample.Length(), length) << frames << ", mode " << mode;
  }
  TWAVSample empty;
  EXPECT_TRUE(TimeStretchSample(empty, 100, smGeneric, 1, 0));
}

TEST_F(TimeStretch, PlacesSlicesOnTheirBeats) {
  // The first drum stays at the start, although it has no marker.
  TWAVSample sample = Drums(3);
  sample.AddRegion(u"two", Beat, Marker);
  sample.AddRegion(u"three", 2 * Beat, 2 * Beat + 99);
  sample.Regions[0].BeatPosition = 1.5;
  sample.Regions[1].BeatPosition = 2;
  // A beat lasts 2 * Beat frames in the result, so beat 1.5 lands at 3 * Beat and beat 2 at 4 *
  // Beat.
  ASSERT_TRUE(TimeStretchSample(sample, 6 * Beat, smSliceMap, 1, 2 * Beat));
  EXPECT_NEAR(static_cast<double>(FindHit(sample, 0)), 0, 60);
  EXPECT_NEAR(static_cast<double>(FindHit(sample, Beat)), 3 * Beat, 60);
  // The search starts 8000 frames after the second drum, when that has faded below the level that
  // FindHit looks for.
  EXPECT_NEAR(static_cast<double>(FindHit(sample, 3 * Beat + 8000)), 4 * Beat, 60);
  EXPECT_EQ(sample.Regions[0].Start, 3 * Beat);
  EXPECT_EQ(sample.Regions[1].Start, 4 * Beat);
  EXPECT_TRUE(sample.Regions[1].IsMarker()) << "its old end is no longer true";
  EXPECT_GT(sample.GetPeakLevel(4 * Beat + 200, 4 * Beat + 1000), 0.3) << "a region's end cuts nothing off";
}

TEST_F(TimeStretch, KeepsSlicesOnTheirBeatsAfterACut) {
  TWAVSample sample = Drums(4);
  sample.SetBeats(4);
  for (int i = 0; i < 4; ++i) {
    sample.AddRegion(u"", i * Beat, Marker);
    sample.Regions.back().BeatPosition = i;
  }
  // The third and fourth drum remain and must become beats 0 and 1. With their old positions 2 and
  // 3 they would be placed at 3 * Beat or later, which is past the end of the result.
  sample.Crop(2 * Beat, 4 * Beat - 1);
  ASSERT_TRUE(TimeStretchSample(sample, 3 * Beat, smSlices, 1, 1.5 * Beat));
  EXPECT_NEAR(static_cast<double>(FindHit(sample, 0)), 0, 60);
  EXPECT_NEAR(static_cast<double>(FindHit(sample, Beat)), 1.5 * Beat, 60);
}
