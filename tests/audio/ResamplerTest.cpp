/*
 * Checks the quality, position and range of TResampler against tones, constants and counted frames
 * whose right values are known. SetSource goes back to the start of the range and to a speed of 1,
 * so SetSpeed has to follow it. Process carries on where the last call stopped, and at the end of
 * the range it gives fewer frames than it was asked for.
 */
#include "audio/Resampler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "audio/Samples.h"
#include "audio/Tones.h"
#include "bindings/SignalLibrary.h"
#include "support/AllocationCounter.h"
#include "support/TemporaryFolder.h"

using namespace meshlo;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

namespace {

class Resampler : public testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_TRUE(StartSignalLibrary()); }
  static void TearDownTestSuite() { EndSignalLibrary(); }
};

// Returns only the frames that Process reports. The buffer starts out filled with 99, so a frame
// that is counted but not written shows up.
std::vector<float> Render(TResampler& resampler, int frames, int channels = 1) {
  std::vector<float> values(static_cast<std::size_t>(frames * channels), 99);
  values.resize(static_cast<std::size_t>(resampler.Process(values.data(), frames) * channels));
  return values;
}

// Each value is its own frame number, so the output tells which position was read.
std::vector<float> Counted(int count) {
  std::vector<float> values(static_cast<std::size_t>(count));
  for (int i = 0; i < count; ++i) values[static_cast<std::size_t>(i)] = static_cast<float>(i);
  return values;
}

}  // namespace

TEST_F(Resampler, KeepsTonesWithoutDistortion) {
  // Frequencies are fractions of the sample rate. Loss is in decibels, and Rest in decibels below the tone.
  const struct {
    int Level;
    double Speed, Tone, Loss, Rest;
  } cases[] = {
      {1, 0.9, 0.01, 0.01, 76},
      {2, 0.9, 0.1, 0.01, 71},
      {3, 0.9, 0.2, 0.01, 76},
      {4, 0.9, 0.3, 0.01, 76},
      {5, 0.9, 0.35, 0.01, 76},
      {6, 0.9, 0.4, 0.01, 88},
      {7, 0.9, 0.45, 0.01, 88},
      {8, 0.9, 0.475, 0.01, 88},
      {9, 0.9, 0.45, 0.01, 130},
      {9, 0.9, 0.475, 0.01, 104},
      // At four times the speed, frequencies above an eighth of the rate would alias.
      {3, 4, 0.05, 0.01, 76},
      {4, 4, 0.1, 0.06, 76},
      {7, 4, 0.11, 0.01, 130},
      {9, 4, 0.11, 0.01, 130},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << "level " << c.Level << ", tone " << c.Tone);
    const TWAVSample sample = Floats(1, Tone(c.Tone, 20000));
    TResampler resampler;
    resampler.SetQuality(ResampleQuality(c.Level));
    resampler.SetSource(sample);
    resampler.SetSpeed(c.Speed);
    const std::vector<float> result = Render(resampler, static_cast<int>(20000 / c.Speed));
    // At speed 0.9 an output frame moves 0.9 source frames ahead, so a tone of 0.45 comes out at
    // 0.405.
    const TMeasuredTone tone = Measure(result, c.Tone * c.Speed, static_cast<std::size_t>(1024 / c.Speed));
    EXPECT_LT(std::abs(Decibels(tone.Level)), c.Loss);
    EXPECT_LT(Decibels(tone.Rest), -c.Rest);
    EXPECT_NEAR(tone.Delay, 0, 1e-3);
  }
}

TEST_F(Resampler, DoesNotAlias) {
  // The first of the two tones fits into the result, the second one is too high for it.
  const struct {
    int Level;
    double Tone, Rest;
  } cases[] = {{3, 0.18, 58}, {4, 0.18, 76}, {5, 0.18, 85}, {6, 0.16, 88}, {7, 0.14, 88}, {9, 0.14, 113}};
  for (const auto& c : cases) {
    std::vector<float> both = Tone(0.02, 40000);
    const std::vector<float> high = Tone(c.Tone, 40000);
    for (std::size_t i = 0; i < both.size(); ++i) both[i] += high[i];
    const TWAVSample sample = Floats(1, both);
    TResampler resampler;
    resampler.SetQuality(ResampleQuality(c.Level));
    resampler.SetSource(sample);
    // The low tone moves to 0.08. A high one of 0.18 moves to 0.72 and would fold back to 0.28.
    resampler.SetSpeed(4);
    const TMeasuredTone tone = Measure(Render(resampler, 10000), 0.08, 256);
    EXPECT_LT(Decibels(tone.Rest), -c.Rest) << "level " << c.Level;
  }
}

TEST_F(Resampler, ChangesItsSpeedWithoutClicks) {
  constexpr double tone = 0.01;
  const TWAVSample sample = Floats(1, Tone(tone, 100000));
  for (const auto& [level, limit] : {std::pair(3, -76), {4, -88}, {7, -120}}) {
    TResampler resampler;
    resampler.SetQuality(ResampleQuality(level));
    resampler.SetSource(sample);
    double position = 1000, worst = 0;
    // Advance counts output frames at the current speed. It comes before SetSpeed, while each of
    // them is still one source frame.
    resampler.Advance(position);
    // About 500 blocks at a mean speed of 1.75 read some 56000 frames, so the end of the sample is
    // not reached.
    for (double speed = 0.5; speed < 3; speed += 0.005) {
      resampler.SetSpeed(speed);
      for (const float value : Render(resampler, 64)) {
        worst = std::max(worst, std::abs(value - std::sin(2 * std::numbers::pi * tone * position)));
        // A new speed holds in full from the next step on. If the resampler glided to it, this sum
        // would drift away from the real position.
        position += speed;
      }
    }
    EXPECT_LT(Decibels(worst), limit) << "level " << level;
  }
}

TEST_F(Resampler, KeepsConstantSignalsAtAnySpeed) {
  const TWAVSample sample = Floats(2, std::vector<float>(2 * 50000, 0.5f));
  for (int level = 1; level <= 10; ++level) {
    // Speed 0 stays at one position and still gives all ten frames. At 3000.7 they span about
    // 30000 of the 50000 source frames.
    for (const double speed : {0.0, 0.3, 1.7, 12.0, 3000.7}) {
      TResampler resampler;
      resampler.SetQuality(ResampleQuality(level));
      resampler.SetSource(sample);
      resampler.SetSpeed(speed);
      EXPECT_THAT(Render(resampler, 10, 2), Pointwise(FloatNear(1e-4f), std::vector<float>(20, 0.5f))) << speed;
    }
  }
}

TEST_F(Resampler, ReadsItsRange) {
  TWAVSample sample = Floats(1, Counted(1000));
  TResampler resampler;
  // Both ends belong to the range, which makes 100 frames: 30 are read first, then the other 70.
  resampler.SetSource(sample, false, 100, 199);
  EXPECT_EQ(Render(resampler, 30).front(), 100);
  EXPECT_EQ(Render(resampler, 150).size(), 70);
  EXPECT_TRUE(Render(resampler, 1).empty());
  // After the end the position stays right behind frame 199, so two frames back is 198.
  resampler.Advance(-2);
  EXPECT_THAT(Render(resampler, 5), ElementsAre(198, 199));
  resampler.SetQuality(1);
  resampler.SetSource(sample, false, 100, 199);
  resampler.SetSpeed(0.5);
  // Three output frames at speed 0.5 are 1.5 source frames, so the reads are at 98.5, 99, 99.5,
  // 100 and 100.5.
  resampler.Advance(-3);
  EXPECT_THAT(Render(resampler, 5), ElementsAre(100, 100, 100, 100, 100.5f))
      << "the first frame is repeated before the start";
  // The position is 101 by now, and 194 * 0.5 more leads to 198. The last read, at 199.5, repeats
  // frame 199.
  resampler.Advance(194);
  EXPECT_THAT(Render(resampler, 9), ElementsAre(198, 198.5f, 199, 199));

  sample = Integers(1, {16384, -32768});
  resampler.SetSource(sample);
  float stereo[4];
  // The single channel is copied to both outputs. Two frames, not four, also show that the earlier
  // speed of 0.5 is gone.
  EXPECT_EQ(resampler.Process(stereo, 9, true), 2);
  EXPECT_THAT(stereo, ElementsAre(0.5f, 0.5f, -1, -1));
  sample.ClearData();
  resampler.SetSource(sample);
  EXPECT_TRUE(Render(resampler, 1).empty());
}

TEST_F(Resampler, ReadsALoopLikeUnrolledFrames) {
  std::vector<float> values(2 * 90), unrolled;
  for (std::size_t i = 0; i < values.size(); ++i) values[i] = std::sin(static_cast<float>(i * i));
  for (const int loopStart : {10, 70}) {
    const auto frame = [&](int i) { return values.begin() + 2 * i; };
    // Frames 5 to 79 come once, then the loop up to 79 over and over. Frames 80 to 85 are in the
    // range but behind the loop, so they must not be heard.
    unrolled.assign(frame(5), frame(80));
    while (unrolled.size() < 2 * 20000) unrolled.insert(unrolled.end(), frame(loopStart), frame(80));
    const TWAVSample sample = Floats(2, values), expected = Floats(2, unrolled);
    for (const int quality : {1, 3, 12, 256}) {
      TResampler looping, straight;
      looping.SetQuality(quality);
      straight.SetQuality(quality);
      looping.SetSource(sample, true, 5, 85, loopStart, 79);
      straight.SetSource(expected);
      // The speed changes in mid-stream. Together the three rounds move about 9700 frames ahead,
      // well within the 20000 unrolled ones.
      for (const double speed : {0.37, 1.0, 5.1}) {
        looping.SetSpeed(speed);
        straight.SetSpeed(speed);
        EXPECT_THAT(Render(looping, 1500, 2), Pointwise(FloatNear(1e-5f), Render(straight, 1500, 2))) << quality;
      }
    }
  }
}

TEST_F(Resampler, ReadsAFileWithoutAllocating) {
  const TemporaryFolder folder;
  const TWAVSample sample = Mapped(folder.File(u"frames"), 20000);
  TWAVSample resident(sample);
  resident.MakeResident();
  TResampler fromFile, fromMemory;
  std::vector<float> values(5000);
  fromFile.SetSource(sample);
  fromMemory.SetSource(resident);
  fromMemory.SetSpeed(1.5);
  // The source and the buffer are set up before the count starts; changing the speed and
  // processing must then do without the heap.
  EXPECT_EQ(CountAllocations([&] {
              fromFile.SetSpeed(1.5);
              fromFile.Process(values.data(), 5000);
            }),
            0);
  EXPECT_EQ(values, Render(fromMemory, 5000));
}
