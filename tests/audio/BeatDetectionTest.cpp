/*
 * Checks DetectBeats and MarkBeats on sounds made in memory, so the true place of each onset is
 * known to the frame. Silence makes an empty recording, Strike adds sounds to it, and the
 * positions found are compared with where the sounds were put. The fixture starts the signal
 * library before the first test of the suite and ends it after the last one.
 */
#include "audio/BeatDetection.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "audio/WAVSample.h"
#include "bindings/SignalLibrary.h"

using namespace meshlo;
using testing::ElementsAre;

namespace {

class BeatDetection : public testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_TRUE(StartSignalLibrary()); }
  static void TearDownTestSuite() { EndSignalLibrary(); }
};

enum class Sound { Click, Noise, Bass };

/// Adds a sound that fades by a factor of e in 50 ms.
void Strike(TWAVSample& sample, Sound sound, std::int64_t at, float level = 1) {
  // The seed is fixed, so each strike and each run gets the same noise.
  std::minstd_rand random(1);
  const double rate = sample.SampleRate();
  // A click is a single frame; the other sounds run on to the end of the sample.
  const std::int64_t last = sound == Sound::Click ? at : sample.Length() - 1;
  for (std::int64_t i = at; i <= last; ++i) {
    const double time = static_cast<double>(i - at) / rate, fade = level * std::exp(-time / 0.05);
    const double value = sound == Sound::Click   ? 1
                         : sound == Sound::Noise ? std::uniform_real_distribution(-1.0, 1.0)(random)
                                                 : std::sin(2 * M_PI * 60 * time);
    // Adding keeps the tail of an earlier strike. After 0.25 s a level of 0.8 has faded to 0.8 *
    // e^-5, about 0.005.
    for (int channel = 0; channel < sample.Channels(); ++channel)
      sample.SetValue(i, channel, sample.GetValue(i, channel) + static_cast<float>(value * fade));
  }
}

TWAVSample Silence(double rate, double seconds, int channels = 1) {
  TWAVSample sample(channels, sfFloat, std::llrint(rate * seconds));
  sample.SetSampleRate(rate);
  return sample;
}

}  // namespace

TEST_F(BeatDetection, FindsOnsets) {
  for (const double rate : {22050.0, 44100.0, 96000.0}) {
    for (const Sound sound : {Sound::Noise, Sound::Bass}) {
      SCOPED_TRACE(testing::Message() << rate << " Hz, sound " << int(sound));
      TWAVSample sample = Silence(rate, 1.2, 2);
      const double times[] = {0, 0.25, 0.5, 0.875};
      for (const double time : times) Strike(sample, sound, std::llrint(rate * time), time == 0.5 ? 0.3f : 0.8f);
      const std::vector<TBeat> beats = DetectBeats(sample);
      ASSERT_EQ(beats.size(), 4u);
      for (std::size_t i = 0; i < 4; ++i) {
        // The tolerance of 0.2 ms is about 4 frames at 22050 Hz and 19 at 96000 Hz.
        EXPECT_NEAR(beats[i].Position / rate, times[i], 0.0002) << i;
        EXPECT_GE(beats[i].Strength, 1);
      }
    }
  }
}

TEST_F(BeatDetection, MergesOnsetsThatAreCloseTogether) {
  // At 44100 Hz these are 1323, 2756 and 3087 frames, so the span in which onsets merge must end
  // between 62.5 and 70 ms.
  for (const auto& [distance, count] : {std::pair(0.03, 1u), {0.0625, 1u}, {0.07, 2u}}) {
    TWAVSample sample = Silence(44100, 0.5);
    Strike(sample, Sound::Click, 4410);
    Strike(sample, Sound::Click, 4410 + std::llrint(distance * 44100));
    EXPECT_EQ(DetectBeats(sample).size(), count) << distance;
  }
}

TEST_F(BeatDetection, IgnoresSoundsWithoutABeat) {
  EXPECT_TRUE(DetectBeats(TWAVSample()).empty());
  EXPECT_TRUE(DetectBeats(Silence(44100, 1)).empty());
  TWAVSample sample = Silence(44100, 0.5);
  Strike(sample, Sound::Click, 22050 - 2000);  // within the last 60 ms
  EXPECT_TRUE(DetectBeats(sample).empty());
  // A steady tone has one onset.
  sample = Silence(44100, 1);
  // 0.05 radians per frame are about 351 Hz.
  for (int i = 0; i < 44100; ++i) sample.SetValue(i, 0, static_cast<float>(std::sin(i * 0.05)));
  EXPECT_EQ(DetectBeats(sample).size(), 1u);
  sample = Silence(44100, 100.0 / 44100);
  sample.SetValue(0, 0, 1);
  EXPECT_TRUE(DetectBeats(sample).empty()) << "too short";
}

TEST_F(BeatDetection, ReplacesBeatMarkers) {
  TWAVSample sample = Silence(44100, 0.5);
  Strike(sample, Sound::Click, 8820);
  sample.AddRegion(u"old", 100, TWAVRegion::Marker);
  sample.AddRegion(u"verse", 200, 299);
  // MarkBeats keeps a region of this kind, while "old" has to go.
  sample.Regions[1].Kind = rkRegion;
  MarkBeats(sample);
  ASSERT_EQ(sample.Regions.size(), 2u);
  EXPECT_EQ(sample.Regions[0].Name, u"verse");
  EXPECT_NEAR(static_cast<double>(sample.Regions[1].Start), 8820, 2);
}
