/*
 * Tests the channel sample, which turns a sound file and a set of effect settings into a mono
 * table of fixed length. Most tests of the fixture write a sound to a temporary WAV file, set the
 * parameters, load the file and look at the resulting table. Others call single steps such as
 * trimming, stretching or reverb directly on a sample, where frames can be counted exactly. The
 * last two tests convert parameter values to text and back. The signal library has to be running
 * before a fixture test processes a sample, so the suite starts it once and ends it after the last
 * test.
 */
#include "hosting/ChannelSample.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <map>

#include "audio/Samples.h"
#include "audio/TimeStretch.h"
#include "audio/Tones.h"
#include "audio/WAVWriter.h"
#include "bindings/SignalLibrary.h"
#include "bindings/abi/Translator.h"
#include "hosting/ChannelSampleText.h"
#include "runtime/Scope.h"
#include "settings/TranslationInstance.h"
#include "support/Fuzz.h"
#include "support/TemporaryFolder.h"

using namespace meshlo;
using testing::ElementsAre;
using testing::Pointwise;

namespace {

constexpr std::int64_t Marker = TWAVRegion::Marker;
// The length of the finished table. A frame given as a fraction of it is the same fraction of the
// sound.
constexpr int TableFrames = 16384;

class ChannelSample : public testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_TRUE(StartSignalLibrary()); }
  static void TearDownTestSuite() { EndSignalLibrary(); }

  /// Returns the processed sample for a file with this content.
  std::vector<float> Process(const TWAVSample& file, const TSave_ChannelSampleParams& params = {}) {
    const String path = Folder.File(u"sample.wav");
    SaveWAVToFile(file, path, 0, file.Length() - 1);
    // The settings come first, so that loading the file already applies them. Each call reuses the
    // path and replaces the previous sample.
    EXPECT_TRUE(Sample.SetSettings(params));
    EXPECT_TRUE(Sample.LoadSample(path));
    return ValuesOf(Sample.Output());
  }

  TemporaryFolder Folder;
  TChannelSample Sample;
};

// Each value equals its frame number, so the output shows directly which frames were kept and in
// which order.
TWAVSample Ramp(int frames) {
  TWAVSample sample(1, sfFloat, frames);
  for (int i = 0; i < frames; ++i) sample.SetValue(i, 0, static_cast<float>(i));
  return sample;
}

float Largest(const std::vector<float>& values) {
  float largest = 0;
  for (const float value : values) largest = std::max(largest, std::abs(value));
  return largest;
}

}  // namespace

TEST_F(ChannelSample, MakesOneCycleOfASound) {
  // Ten cycles of a sine, the right side silent.
  TWAVSample file(2, sfInt16, 44100);
  // The level of 0.8 is halved by mixing with the silent right side, which gives the 0.4 expected
  // below. All 44100 frames go into the table, so its 16384 frames hold the same ten cycles.
  for (int i = 0; i < 44100; ++i) file.SetValue(i, 0, static_cast<float>(0.8 * std::sin(2 * M_PI * 10 * i / 44100)));
  const std::vector<float> table = Process(file);
  ASSERT_EQ(table.size(), std::size_t{TableFrames});
  EXPECT_EQ(Sample.Output().Channels(), 1);
  const TMeasuredTone tone = Measure(table, 10.0 / TableFrames);
  EXPECT_NEAR(tone.Level, 0.4, 1e-4);
  EXPECT_NEAR(tone.Delay, 0, 0.01);
  EXPECT_LT(tone.Rest, 1e-4) << "also where the end meets the start";

  EXPECT_TRUE(Sample.RemoveSample());
  EXPECT_TRUE(Sample.IsEmpty());
  EXPECT_EQ(Sample.GetFileName(), u"");
}

TEST_F(ChannelSample, KeepsTheSoundOfSavedProjects) {
  // More cycles than fit into the table. The aliasing is part of the sound of existing projects.
  EXPECT_GT(Largest(Process(Floats(1, Tone(8300.0 / 65536, 65536)))), 0.1f);
}

TEST_F(ChannelSample, KeepsTheSampleIfTheNextOneCannotBeLoaded) {
  EXPECT_FALSE(Sample.LoadSample(u"/missing/one.wav"));
  // While nothing is loaded, the first missing name is kept, and a second failure does not replace
  // it.
  EXPECT_FALSE(Sample.LoadSample(u"/missing/other.wav"));
  EXPECT_EQ(Sample.GetFileName(), u"/missing/one.wav") << "so that a saved project still has it";
  EXPECT_TRUE(Sample.IsEmpty());
  Process(Ramp(100));
  EXPECT_FALSE(Sample.LoadSample(u"/missing/two.wav"));
  // Setting parameters after a failed load must go on with the sample that was loaded before.
  EXPECT_TRUE(Sample.SetSettings({}));
  EXPECT_EQ(Sample.GetFileName(), Folder.File(u"sample.wav"));
  EXPECT_FALSE(Sample.IsEmpty());
}

TEST_F(ChannelSample, AppliesEffects) {
  // A cycle of a sine shows what each effect does.
  TWAVSample sine = Floats(1, Tone(1.0 / TableFrames, TableFrames));
  // Half the level leaves room for the effects that make the sine louder.
  sine.Amplify(0, TableFrames - 1, 0.5f);
  // The sine fills the table once, so its peak of 0.5 lies at a quarter and its trough at three
  // quarters. Reversed, the quarter shows the trough. A fade-in over the whole table has reached
  // 1/4 there, a fade-out still leaves 3/4. With the first half only, the middle of the table
  // shows the old quarter. The warped case expects 0: sin(pi / 6) is 0.5, so the sine is read at
  // its half, where it crosses zero, while without the warp a third of the table would show about
  // 0.43.
  struct {
    const char* Name;
    TSave_ChannelSampleParams Params;
    int Frame;
    double Value;
  } const cases[] = {
      {"as it is", {}, TableFrames / 4, 0.5},
      {"upside down", {.FlipY = 255}, TableFrames / 4, -0.5},
      {"backwards", {.Flags = SampleFlag::Reverse}, TableFrames / 4, -0.5},
      {"normalized", {.Normalize = 255}, TableFrames / 4, 1},
      {"boosted by half", {.Preamp = 8}, TableFrames / 4, 0.75},
      {"boosted and clipped", {.Preamp = 32, .Flags = SampleFlag::Clip}, TableFrames / 4, 1},
      {"faded in", {.Attack = 256}, TableFrames / 4, 0.5 / 4},
      {"faded out", {.Decay = 256}, TableFrames / 4, 0.5 * 3 / 4},
      {"filter closed", {.Cutoff = 0}, TableFrames / 4, 0},
      {"more bass", {.Tone = 256}, TableFrames / 4, 0.5 * 4},
      {"more treble", {.Tone = 0}, TableFrames / 4, 0.5 / 1.75},
      {"warped", {.TimeWarp = 512}, TableFrames / 3, -0.5 * std::sin(2 * M_PI * (1 - std::sin(M_PI / 6)))},
      {"first half only", {.Length = 0.5}, TableFrames / 2, 0.5},
      {"second half only", {.Start = 0.5}, TableFrames / 2, -0.5},
  };
  for (const auto& [name, params, frame, value] : cases) {
    EXPECT_NEAR(Process(sine, params)[static_cast<std::size_t>(frame)], value, 0.01) << name;
  }
  EXPECT_GT(Largest(Process(sine, {.RingAmount = 256})), 0.4f);
}

TEST_F(ChannelSample, AcceptsAnySettings) {
  // Fills the fields with values far outside their useful range, among them NAN and infinity,
  // which pass through ordinary comparisons in unexpected ways.
  TSave_ChannelSampleParams wild;
  wild.Start = NAN;
  wild.Length = -INFINITY;
  wild.SmoothLoop = wild.Trim = wild.StretchTime = wild.PitchShift = wild.TimeMul = INT32_MIN;
  wild.StretchMode = INT32_MAX;
  wild.ReverbTime = wild.ReverbType = wild.Tone = wild.TimeWarp = wild.Cutoff = wild.Resonance = 65535;
  wild.Preamp = wild.Decay = wild.Attack = wild.StereoDelay = wild.RingAmount = wild.RingFrequency = wild.Flags = 65535;
  const TWAVSample noise = Floats(2, Tone(0.1, 2000));
  // Each mode is combined with both extremes of the loop, stretch and pitch settings, because a
  // product or negation of these is where integers would overflow.
  for (const int mode : {INT32_MIN, 1, 3, 4, 9, INT32_MAX}) {
    wild.StretchMode = mode;
    for (const int value : {INT32_MIN, INT32_MAX}) {
      wild.SmoothLoop = wild.StretchTime = wild.TimeMul = wild.PitchShift = value;
      for (const float v : Process(noise, wild)) ASSERT_TRUE(std::isfinite(v));
    }
  }
  // Limits have to be applied where a setting is used, not where it is stored. The unary plus
  // passes a temporary int instead of a reference to the field.
  EXPECT_EQ(+Sample.Settings().Attack, 65535) << "settings are stored unchanged";
}

TEST_F(ChannelSample, SurvivesDamagedFiles) {
  TWAVSample file = Floats(1, Tone(0.01, 3000));
  // Markers, a loop and a tempo give the file more than bare samples, so that the damage can hit
  // this data as well.
  for (int i = 0; i < 3; ++i) file.AddRegion(u"", 1000 * i, Marker);
  file.SetLoop(100, 2000);
  file.LoopMode = lmAlternating;
  file.Tempo = 120;
  Process(file);
  const String path = Sample.GetFileName();
  const Bytes whole = ReadFile(path);
  FuzzFor([&](unsigned seed) {
    ReplaceFile(path, Mutator(seed)(whole));
    // The settings follow from the seed, so a failure can be repeated. Their cycles of 3, 5, 7, 10
    // and 2 coincide again only after 210 seeds.
    Sample.SetSettings({.SmoothLoop = int(seed % 3) * 500,
                        .Trim = int(seed % 5) * 1000,
                        .StretchTime = int(seed % 7) * 10,
                        .StretchMode = int(seed % 10),
                        .ReverbTime = std::uint16_t(seed % 2 * 100)});
    // The result is ignored, since a damaged file may be refused or accepted. In both cases the
    // output has to be finite.
    Sample.LoadSample(path);
    for (const float value : ValuesOf(Sample.Output())) ASSERT_TRUE(std::isfinite(value));
    // A failed load keeps the previous sample, so without this the next seed could check an old
    // sound.
    Sample.RemoveSample();
  });
}

TEST_F(ChannelSample, CrossfadesTheLoop) {
  // A ramp jumps at its end. A crossfade over half of it removes the jump.
  const auto jump = [](const std::vector<float>& table) { return std::abs(table.front() - table.back()); };
  TWAVSample ramp = Ramp(TableFrames);
  // Scales the ramp from 0 to 16383 down to just below 1, which makes the jump at its end almost
  // 1.
  ramp.Amplify(0, TableFrames - 1, 1.0f / TableFrames);
  EXPECT_GT(jump(Process(ramp)), 0.5);
  EXPECT_LT(jump(Process(ramp, {.SmoothLoop = 1024})), 0.01);
  EXPECT_LT(jump(Process(ramp, {.SmoothLoop = 128})), 0.01);

  // Frames outside the loop do not change.
  TWAVSample sound = Floats(1, Tone(4.0 / TableFrames, TableFrames));
  // One cycle has 16384 / 4 = 4096 frames, and the loop from 8192 to 12287 is exactly one of them.
  // A crossfade therefore blends equal values, and the whole table has to stay as it was.
  sound.SetLoop(TableFrames / 2, TableFrames * 3 / 4 - 1);
  EXPECT_THAT(Process(sound, {.SmoothLoop = 1}), Pointwise(testing::FloatNear(0.01f), Process(sound)));
}

TEST_F(ChannelSample, StretchesToTheProjectTempo) {
  // At 120 beats per minute a beat has 22050 frames, and a step a quarter of them.
  Sample.PPQ = 96;
  Sample.TicksPerStep = 24;
  Sample.TicksPerBar = 384;
  Sample.SamplesPerTick = 22050.0f / 96;
  Sample.ProjectTempo = 120;
  const TWAVSample bar = Floats(1, Tone(0.01, 4 * 22050));
  Process(bar, {.StretchMode = 1});
  EXPECT_FALSE(Sample.StretchActive());
  EXPECT_TRUE(Sample.SetStretchTime(Sample.StretchTimeAt(false)));
  // Stretch times count 48 units for a step. The bar has 384 / 24 = 16 steps.
  EXPECT_EQ(+Sample.Settings().StretchTime, 16 * 48);
  EXPECT_TRUE(Sample.StretchActive());

  // Twice the steps double the cycles of the tone, at the same pitch.
  TSave_ChannelSampleParams params = Sample.Settings();
  // Two steps of 24 ticks with 22050 / 96 frames each make 11025 frames, half a beat, which is the
  // length expected below.
  params.StretchTime = 2;
  params.StretchTime *= 48;
  EXPECT_TRUE(Sample.SetSettings(params));
  TWAVSample sample = bar;
  EstimateSampleTempo(sample, Sample);
  EXPECT_DOUBLE_EQ(sample.Tempo, 120);
  EXPECT_TRUE(StretchSample(sample, params, Sample));
  EXPECT_EQ(sample.Length(), 22050 / 2);
  // This value doubles the length from 11025 to 22050 frames. The shift by 1200 cents is an
  // octave, so the tone moves from 0.01 to 0.02 cycles per frame without changing the length.
  params.TimeMul = 10000;
  params.PitchShift = 1200;
  // Stretching changes the sample in place, so the second try needs a fresh copy.
  sample = bar;
  EXPECT_TRUE(StretchSample(sample, params, Sample));
  EXPECT_EQ(sample.Length(), 22050);
  EXPECT_NEAR(Measure(ValuesOf(sample), 0.02, 2000).Level, 1, 0.05);
}

TEST_F(ChannelSample, KeepsTheEndsOfSlicesInLongClips) {
  // 1000 bars in 16000 frames. The stretch time is exactly the length of the clip, so nothing changes.
  Sample.PPQ = 4;
  Sample.TicksPerStep = 1;
  Sample.TicksPerBar = 16;
  TWAVSample clip = Floats(1, Tone(0.001, 16000));
  // The markers at 0 and 8000 cut the clip into two slices. Frames lost at the end of either would
  // show in the comparison with the unstretched clip.
  for (int i = 0; i < 2; ++i) clip.AddRegion(u"", 8000 * i, Marker);
  EXPECT_THAT(Process(clip, {.StretchTime = 16000 * 48, .StretchMode = smAuto}),
              Pointwise(testing::FloatNear(0.01f), Process(clip)));
}

TEST_F(ChannelSample, EstimatesTheTempoFromWholeBars) {
  Sample.TicksPerBar = 16;
  Sample.SamplesPerTick = 1000;
  // A bar has 16 * 1000 = 16000 frames and 4 beats. Half a bar keeps its 2 beats, 0.8 bars count
  // as one, 3.6 as four with 16 beats, and 100 are limited to 64 with 256.
  for (const auto& [bars, beats] : {std::pair(0.5, 2), {0.8, 4}, {3.6, 16}, {100.0, 256}}) {
    TWAVSample sample(1, sfInt16, std::llrint(bars * 16000));
    EstimateSampleTempo(sample, Sample);
    EXPECT_NEAR(sample.BeatsOf(static_cast<double>(sample.Length()), sample.Tempo), beats, 1e-9) << bars;
    sample.Tempo = 99;
    // With the flag off, the tempo counts as known, and the estimate must not replace it.
    sample.TempoEstimated = false;
    EstimateSampleTempo(sample, Sample);
    EXPECT_EQ(sample.Tempo, 99) << "a known tempo stays";
  }
}

TEST_F(ChannelSample, TrimsAndCrops) {
  TWAVSample sample = Floats(1, {0, 0.1f, 0, 0.5f, -0.6f, 0.1f, 0.7f, 0.1f, 0});
  sample.AddRegion(u"", 4, Marker);
  TWAVSample trimmed = sample;
  // The threshold is 16384 / 32768 = 0.5. Frames 3 to 6 remain: a value equal to the threshold is
  // not silent, and the quiet 0.1 between louder frames stays. The marker moves from 4 to 4 - 3 =
  // 1.
  TrimSilence(trimmed, 16384);
  EXPECT_THAT(ValuesOf(trimmed), ElementsAre(0.5f, -0.6f, 0.1f, 0.7f));
  EXPECT_EQ(trimmed.Regions[0].Start, 1);
  trimmed = sample;
  trimmed.SetLoop(1, 7);
  TrimSilence(trimmed, 16384);
  EXPECT_EQ(trimmed.Length(), 7) << "the loop is not trimmed";
  EXPECT_EQ(trimmed.Loop.Start, 0) << "the loop moves with its frames";
  TrimSilence(trimmed, 32768);
  EXPECT_EQ(trimmed.Length(), 7);
  // No value reaches 32767 / 32768, yet one frame is left, so that the sample does not become
  // empty.
  TrimSilence(sample, 32767);
  EXPECT_EQ(sample.Length(), 1) << "all is silent";

  // The length is a fraction of what remains after the start: from 500, half of the other 500
  // frames ends at 750. A length of 0 still keeps 42 frames, 500 to 541, and a start at the very
  // end moves back to 958 to make room for them.
  struct {
    double Start, Length;
    int First, Last;
  } const cases[] = {{0, 1, 0, 999}, {0.5, 0.5, 500, 750}, {0.5, 0, 500, 541}, {1, 0, 958, 999}};
  for (const auto& [start, length, first, last] : cases) {
    TWAVSample ramp = Ramp(1000);
    ramp.AddRegion(u"", first + 20, Marker);
    CropFraction(ramp, start, length);
    EXPECT_EQ(ramp.Length(), last - first + 1) << start;
    EXPECT_EQ(ramp.Regions.at(0).Start, 20) << start;
  }
  // Three frames are fewer than that minimum, so the crop has to cope with a sample that cannot
  // provide it.
  TWAVSample tiny = Ramp(3);
  CropFraction(tiny, 0.5, 0.1);
  EXPECT_GT(tiny.Length(), 0);
}

TEST_F(ChannelSample, ResamplesOnlyLowRates) {
  // From 4000 to 48000 Hz the frames grow twelvefold, while 8000 Hz is left alone. The rates 999
  // and 4e9 are not believed: the frames stay and only the rate is replaced.
  for (const auto& [rate, frames] : {std::pair(4000.0, 48000), {8000.0, 4000}, {999.0, 4000}, {4e9, 4000}}) {
    TWAVSample sample = Ramp(4000);
    sample.SetSampleRate(rate);
    ResampleLowRate(sample, 48000);
    EXPECT_EQ(sample.Length(), frames) << rate;
    EXPECT_EQ(sample.SampleRate(), rate == 8000 ? 8000 : 48000);
  }
}

TEST_F(ChannelSample, UnfoldsAnAlternatingLoop) {
  TWAVSample sample = Ramp(10);
  sample.LoopMode = lmAlternating;
  sample.SetLoop(2, 6);
  UnfoldPingPongLoop(sample, false);
  // The way back, 5, 4, 3, is inserted after frame 6. The turning points 6 and 2 are not repeated,
  // so the loop grows by 3 frames and ends at 9.
  EXPECT_THAT(ValuesOf(sample), ElementsAre(0, 1, 2, 3, 4, 5, 6, 5, 4, 3, 7, 8, 9));
  EXPECT_EQ(sample.Loop.Start, 2);
  EXPECT_EQ(sample.Loop.End, 9);
  EXPECT_EQ(sample.LoopMode, lmForward);

  TWAVSample file = Ramp(1000);
  file.LoopMode = lmAlternating;
  file.SetLoop(100, 800);
  Process(file, {.Start = 0.5});
  EXPECT_EQ(Sample.Output().LoopMode, lmForward) << "the sound has got a new loop";
}

TEST_F(ChannelSample, DelaysOneChannel) {
  TWAVSample sample = Integers(1, {1, 2, 3});
  ApplyStereoDelay(sample, 1);
  // The pairs are left and right. A positive delay holds back the right side by one frame here and
  // adds a frame at the end, so that its last value is not lost.
  EXPECT_THAT(ValuesOf<std::int16_t>(sample), ElementsAre(1, 0, 2, 1, 3, 2, 0, 3));
  sample = Integers(1, {1, 2});
  sample.SetSampleRate(88200);
  // A negative delay holds back the left side. At 88200 Hz the same time takes two frames.
  ApplyStereoDelay(sample, -1);
  EXPECT_THAT(ValuesOf<std::int16_t>(sample), ElementsAre(0, 1, 0, 2, 1, 0, 2, 0));
}

TEST_F(ChannelSample, RemovesTheSilentEndOfTheReverb) {
  TWAVSample sample = Floats(1, {1, 0, 0, 0});
  ApplyReverb(sample, 0, 16);
  EXPECT_LT(sample.Length(), 8000);
  // The tail is cut where it falls below 1/512, so the last remaining frame must still reach that
  // level.
  EXPECT_GE(sample.GetPeakLevel(sample.Length() - 1, sample.Length() - 1), 1.0f / 512);
}

TEST(ChannelSampleText, ReadsWhatItWrites) {
  // Kind 1 maps 0 to 1 onto -1200 to 1200 cents: 1201 / 2400 is one cent above the middle. Kind 2
  // maps the same range onto 1 to 48.
  struct {
    int Kind;
    double Value;
    StringView Text;
  } const cases[] = {{1, 0.5, u"0 cents"},
                     {1, 1201.0 / 2400, u"+1 cent"},
                     {1, 1198.0 / 2400, u"-2 cents"},
                     {1, 1, u"+1200 cents"},
                     {2, 0, u"1"},
                     {2, 1, u"48"},
                     {5, 0.5, u"50%"},
                     {8, 1, u"100%"}};
  for (const auto& [kind, value, shown] : cases) {
    String text;
    double number = value;
    EXPECT_TRUE(ChannelSampleParamText(kind, true, number, text));
    EXPECT_EQ(text, shown);
    // An impossible value shows that the number really comes from the text and is not left over
    // from the first call.
    number = -1;
    EXPECT_TRUE(ChannelSampleParamText(kind, false, number, text));
    EXPECT_NEAR(number, value, 1e-9) << ToUtf8(text);
  }
  double number = 7;
  String text = u"x";
  EXPECT_FALSE(ChannelSampleParamText(9, true, number, text));
  EXPECT_FALSE(ChannelSampleParamText(0, false, number, text));
  EXPECT_EQ(text, u"x");
}

TEST(ChannelSampleText, ReadsTranslatedUnits) {
  class Russian final : public ITranslator {
    void Translate(const char* text, char* buffer, std::int32_t size) override {
      const std::map<std::string_view, const char*> words{
          {"cent", "цент"}, {"cents", "центов"}, {"Cent", "Цент"}, {"Cents", "Центы"}, {"%d %s", "%d %s"}};
      // A text without an entry makes at() throw, so an unexpected request for a translation fails
      // the test.
      std::snprintf(buffer, static_cast<std::size_t>(size), "%s", words.at(text));
    }
  } russian;
  DefaultInstance().SetHostTranslator(u"default", &russian);
  // The default instance outlives this test, but the translator is a local object. Being declared
  // later, this guard runs first and detaches it before it is destroyed.
  const AtExit restore([] { DefaultInstance().SetHostTranslator(u"default", nullptr); });
  // These values cover both signs, zero, and the singular and plural forms of the unit. 600 cents
  // must come back as 1800 / 2400 = 0.75.
  for (const int cents : {-1, 0, 1, 600}) {
    String text = PitchCentsText(cents);
    double value = -1;
    EXPECT_TRUE(ChannelSampleParamText(1, false, value, text));
    EXPECT_NEAR(value, (cents + 1200) / 2400.0, 1e-9) << ToUtf8(text);
  }
}
