/*
 * Checks edits, conversions, measurements and file mapping of TWAVSample on small samples whose
 * results can be worked out by hand. A typical test builds a sample, runs several edits on it in
 * sequence and compares values or region places after each, so a later expectation depends on the
 * edits before it. Ranges are given as first and last frame, both included, except where a call
 * takes a count. The signal library is started once before the first test and ended after the
 * last.
 */
#include "audio/WAVSample.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <unistd.h>

#include <cmath>
#include <limits>
#include <numbers>

#include "audio/Samples.h"
#include "bindings/SignalLibrary.h"
#include "runtime/Streams.h"
#include "support/TemporaryFolder.h"

using namespace meshlo;
using testing::ElementsAre;
using testing::FloatEq;
using testing::Pointwise;

namespace {

// Stands in the End of a region that is a single position. RegionEnd works out where such a region
// stops.
constexpr std::int64_t Marker = TWAVRegion::Marker;

class WAVSample : public testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_TRUE(StartSignalLibrary()); }
  static void TearDownTestSuite() { EndSignalLibrary(); }
};

using Places = std::vector<std::pair<std::int64_t, std::int64_t>>;
// Names and kinds are left out, so two regions at the same place look equal here. The order is
// kept, because the tests also check sorting.
Places PlacesOf(const TWAVSample& sample) {
  Places places;
  for (const TWAVRegion& region : sample.Regions) places.emplace_back(region.Start, region.End);
  return places;
}

// Regions are pushed straight into the list, past AddRegion, so they may be unsorted, empty or out
// of range. ValidatesRegions depends on that.
TWAVSample WithRegions(std::int64_t frames, const Places& places) {
  TWAVSample sample(1, sfInt16, frames);
  for (const auto& [start, end] : places) {
    TWAVRegion region;
    region.Start = start;
    region.End = end;
    sample.Regions.push_back(region);
  }
  return sample;
}

}  // namespace

TEST_F(WAVSample, ChangesItsFormat) {
  const std::vector<std::int16_t> extremes = {32767, -32768, 1, 0};
  TWAVSample sample = Integers(2, extremes);
  sample.ChangeFormat(2, sfFloat);
  EXPECT_EQ(ValuesOf(sample), (std::vector<float>{32767 / 32768.0f, -1, 1 / 32768.0f, 0}));
  sample.ChangeFormat(2, sfInt16);
  // Reading divides by 32768 but writing multiplies by 32767, so the round trip is not exact:
  // 32767 / 32768 * 32767 is about 32766, and -1 becomes -32767.
  EXPECT_THAT(ValuesOf<std::int16_t>(sample), ElementsAre(32766, -32767, 1, 0)) << "floats are scaled by 32767";

  sample = Integers(1, extremes);
  // Going from mono to stereo copies each value to both channels, and going back averages them, so
  // this round trip restores even the extremes.
  sample.ChangeFormat(2, sfInt16);
  EXPECT_THAT(ValuesOf<std::int16_t>(sample), ElementsAre(32767, 32767, -32768, -32768, 1, 1, 0, 0));
  sample.ChangeFormat(1, sfInt16);
  EXPECT_EQ(ValuesOf<std::int16_t>(sample), extremes);

  sample = Floats(2, {1.5f, -1.5f, 0.5f, 0.25f});
  TWAVSample mono = sample;
  sample.ChangeFormat(2, sfInt16);
  // 1.5 and -1.5 are clipped to full scale, while 0.5 * 32767 = 16383.5 is rounded to 16384.
  EXPECT_THAT(ValuesOf<std::int16_t>(sample), ElementsAre(32767, -32767, 16384, 8192));
  mono.ChangeFormat(1, sfFloat);
  EXPECT_THAT(ValuesOf(mono), ElementsAre(0, 0.375f));
}

TEST_F(WAVSample, ConvertsAllFramesAlike) {
  constexpr int frames = 3 * 4096 + 5;
  TWAVSample sample(2, sfInt16, frames);
  for (int i = 0; i < frames; ++i) sample.SetValue(i, 1, static_cast<float>(i) / 32768);
  sample.ChangeFormat(1, sfInt16);
  EXPECT_EQ(sample.Length(), frames);
  // The left channel stays silent, so the mix is i / 2, with halves rounded to the even neighbour
  // as nearbyint does: frame 1023 gives 511.5 and so 512, frame 3069 gives 1534.5 and so 1534.
  for (int i = 0; i < frames; i += 1023) EXPECT_EQ(sample.GetValue(i, 0), std::nearbyint(float(i) / 2) / 32768) << i;
}

TEST_F(WAVSample, ReadsSilenceOutsideItsFrames) {
  TWAVSample sample = Floats(2, {1, 2, 3, 4});
  std::vector<float> values(10, 9);
  // Five stereo frames from -2 on fill ten values. The buffer starts with nines, which shows that
  // frames outside the sample are written as zeros and not skipped.
  sample.ReadFloats(-2, 5, 2, values.data());
  EXPECT_THAT(values, ElementsAre(0, 0, 0, 0, 1, 2, 3, 4, 0, 0));
  sample.ReadFloats(5, 2, 1, values.data());
  // Frames -1 to 2 of the right channel give 0, 2, 4, 0, placed behind the two zeros of the read
  // before.
  sample.ReadChannel(1, -1, 4, values.data() + 2);
  EXPECT_THAT(std::vector(values.begin(), values.begin() + 6), ElementsAre(0, 0, 0, 2, 4, 0));
  // 5 and 8 would land on frames -1 and 2, which don't exist, so they are dropped and the sample
  // does not grow.
  sample.WriteChannel(0, -1, 4, std::vector<float>{5, 6, 7, 8}.data());
  EXPECT_THAT(ValuesOf(sample), ElementsAre(6, 2, 7, 4));
}

TEST_F(WAVSample, InsertsAndDeletesFrames) {
  TWAVSample sample = Integers(1, {1, 2, 3, 4});
  sample.ResizeAt(1, 2);
  EXPECT_THAT(ValuesOf<std::int16_t>(sample), ElementsAre(1, 0, 0, 2, 3, 4));
  // The last frame is cut to the end of the sample, so this deletes frames 4 and 5. The same call
  // again starts at the end and finds nothing.
  sample.DeleteRange(4, 99);
  EXPECT_THAT(ValuesOf<std::int16_t>(sample), ElementsAre(1, 0, 0, 2));
  sample.DeleteRange(4, 99);
  sample.ResizeAt(4, -1);
  EXPECT_EQ(sample.Length(), 4) << "there are no frames to delete";
  sample.Crop(0, 1);
  EXPECT_THAT(ValuesOf<std::int16_t>(sample), ElementsAre(1, 0));
  // Impossible lengths must throw before anything is changed, which the length check after them
  // confirms.
  EXPECT_THROW(sample.ResizeAt(1, std::numeric_limits<std::int64_t>::max() / 2), std::bad_alloc);
  EXPECT_THROW(sample.SetLength(std::numeric_limits<std::int64_t>::max()), std::bad_alloc);
  EXPECT_EQ(sample.Length(), 2) << "unchanged";
}

TEST_F(WAVSample, RegionsFollowEditsUnlessLocked) {
  const Places before = {{50, 150}, {120, Marker}, {150, 250}, {250, 300}, {300, Marker}};
  TWAVSample sample = WithRegions(1000, before);
  sample.SetLoop(150, 400);
  // Regions are locked unless a test unlocks them, so the places stay as they were although 100
  // frames vanish.
  sample.DeleteRange(100, 199);
  EXPECT_EQ(PlacesOf(sample), before);
  sample = WithRegions(1000, before);
  sample.SetLoop(210, 400);
  sample.RegionsLocked = false;
  sample.DeleteRange(100, 199);
  // Regions that start inside the cut, at 120 and 150, are dropped. The one from 50 to 150 ends at
  // the cut, and those behind it move down by 100.
  EXPECT_EQ(PlacesOf(sample), (Places{{50, 100}, {150, 200}, {200, Marker}}));
  sample.ResizeAt(160, 10);
  // An insertion at 160 stretches the region around it, from 150 to 200, by 10 and shifts what
  // lies behind. The loop, from 110 to 300 after the cut, is stretched likewise.
  EXPECT_EQ(PlacesOf(sample), (Places{{50, 100}, {150, 210}, {210, Marker}}));
  EXPECT_EQ(sample.Loop.Start, 110);
  EXPECT_EQ(sample.Loop.End, 310);
  sample.Reverse(0, 909);
  // Position p becomes 909 - p, and start and end trade places: 150 to 210 turns into 699 to 759.
  // The list is sorted by start again.
  EXPECT_EQ(PlacesOf(sample), (Places{{699, 759}, {699, Marker}, {809, 859}}));
  EXPECT_EQ(sample.Loop.Start, 599);
}

TEST_F(WAVSample, ValidatesRegions) {
  TWAVSample sample = WithRegions(
      1000, {{300, 2000}, {100, Marker}, {5, 5}, {-1, 10}, {1000, Marker}, {100, 200}, {999, Marker}, {300, 2000}});
  sample.SetLoop(1500, 3000);
  sample.Validate(TWAVSample::vaKeepLoop);
  // Ends are cut to the last frame, 999. Regions that are empty or start outside the sample are
  // dropped, and the rest are sorted by start, keeping the earlier order among equals.
  EXPECT_EQ(PlacesOf(sample), (Places{{100, Marker}, {100, 200}, {300, 999}, {300, 999}, {999, Marker}}));
  EXPECT_EQ(sample.Loop.Start, 1500);
  // A marker lasts until just before the next later start. The region that also starts at 100 is
  // passed over, so the end is 300 - 1.
  EXPECT_EQ(sample.RegionEnd(0), 299);
  EXPECT_EQ(sample.RegionEnd(1), 200);
  EXPECT_EQ(sample.RegionEnd(4), 999);
  // A different name is enough to make two regions at the same place no duplicates, so five remain
  // until the name is cleared. Without vaKeepLoop the loop start is cut to 999.
  sample.Regions[3].Name = u"other";
  sample.Validate(TWAVSample::vaNoDuplicates);
  EXPECT_EQ(sample.Regions.size(), 5u);
  EXPECT_EQ(sample.Loop.Start, 999);
  sample.Regions[3].Name.clear();
  sample.Validate(TWAVSample::vaNoDuplicates | TWAVSample::vaEndMarkers);
  // vaEndMarkers writes the worked-out ends into the markers. The last one becomes 999 to 999 and
  // stays, though 5 to 5 was dropped as empty.
  EXPECT_EQ(PlacesOf(sample), (Places{{100, 299}, {100, 200}, {300, 999}, {999, 999}}));
}

TEST_F(WAVSample, AddsAndDeletesRegions) {
  TWAVSample sample = WithRegions(1000, {{100, 200}, {500, Marker}});
  // The result is the index at which the region was inserted. At an equal start the new region
  // goes behind the existing one, hence 1 and not 0.
  EXPECT_EQ(sample.AddRegion(u"a", 100, Marker), 1u);
  EXPECT_EQ(sample.AddRegion(u"b", 50, 5000), 0u);
  // An end before the start gives an empty region at the smaller position, 70.
  EXPECT_EQ(sample.AddRegion(u"c", 500, 70), 1u);
  EXPECT_EQ(PlacesOf(sample), (Places{{50, 999}, {70, 70}, {100, 200}, {100, Marker}, {500, Marker}}));
  sample.Regions[0].Kind = rkSlice;
  sample.SetLoop(10, 20);
  sample.DeleteRegions(150, 600, 1 << rkBeat);
  // The kind mask spares the slice from 50 to 999, although it overlaps the range. The marker at
  // 100 stays because its position lies before 150.
  EXPECT_EQ(PlacesOf(sample), (Places{{50, 999}, {100, Marker}}));
  // The loop counts as a kind of its own here, so its bit in the mask clears it along with the
  // slices.
  sample.DeleteRegions(1 << rkSlice | 1 << rkLoop);
  EXPECT_EQ(PlacesOf(sample), (Places{{100, Marker}}));
  EXPECT_FALSE(sample.HasLoop());
}

TEST_F(WAVSample, MeasuresLevels) {
  const TWAVSample floats = Floats(2, {0.5f, -0.25f, 0, 0.125f, 0, 0});
  EXPECT_EQ(floats.GetPeakLevel(0, 5), 0.5f);
  EXPECT_EQ(floats.GetPeakLevel(1, 2), 0.125f);
  // The mean is taken over both channels of the frame, which is why the sum of squares is divided
  // by 2.
  EXPECT_FLOAT_EQ(floats.GetRMSLevel(0, 0), std::sqrt((0.25f + 0.0625f) / 2));
  EXPECT_EQ(floats.GetRMSLevel(3, 5), 0);
  EXPECT_EQ(Integers(1, {5, -32768}).GetPeakLevel(0, 1), 1);
  TWAVSample sample(1, sfFloat, 1000);
  // A silent sample is trimmed to one frame rather than to none; an empty one has length 0. A loop
  // keeps the silence it covers.
  EXPECT_EQ(sample.TrimmedLength(), 1);
  sample.SetValue(699, 0, 1);
  EXPECT_EQ(sample.TrimmedLength(), 700);
  sample.SetLoop(0, 900);
  EXPECT_EQ(sample.TrimmedLength(), 900);
  EXPECT_EQ(TWAVSample().TrimmedLength(), 0);
  sample = TWAVSample(2, sfInt16, 5000);
  sample.SetValue(10, 0, 0.5f);
  EXPECT_EQ(sample.TrimmedLength(), 11);
}

TEST_F(WAVSample, ChangesLevels) {
  TWAVSample sample = Floats(1, {0.25f, -0.5f, 0, 0.25f});
  // The result is the peak found before the change, 0.5, so the gain is 2.
  EXPECT_EQ(sample.Normalize(0, 3), 0.5f);
  EXPECT_THAT(ValuesOf(sample), ElementsAre(0.5f, -1, 0, 0.5f));
  EXPECT_EQ(sample.Normalize(0, 3, 2, false, true), 1) << "not loud enough to be changed";
  EXPECT_EQ(sample.GetValue(1, 0), -1);
  sample.RemoveDC(0, 1);
  // The mean of 0.5 and -1 is -0.25, and it is subtracted within the range, leaving the last two
  // frames alone.
  EXPECT_THAT(ValuesOf(sample), ElementsAre(0.75f, -0.75f, 0, 0.5f));
  sample = Integers(2, {-32768, 1, 2, 3});
  sample.Invert(0, 0);
  sample.SwapChannels(0, 1);
  // Inverting -32768 would give 32768, which 16 bits can't hold, so it is clipped to 32767.
  EXPECT_THAT(ValuesOf<std::int16_t>(sample), ElementsAre(-1, 32767, 3, 2));
  sample.Reverse(0, 1);
  EXPECT_THAT(ValuesOf<std::int16_t>(sample), ElementsAre(3, 2, -1, 32767));
  sample.Amplify(0, 9, 0.5f);
  // Amplifying turns the sample into floats, so half of 3 stays 1.5 instead of being rounded.
  EXPECT_EQ(sample.Format(), sfFloat);
  EXPECT_EQ(sample.GetValue(0, 0), 1.5f / 32768);
}

TEST_F(WAVSample, FadesAlongCurves) {
  const struct {
    TFadeCurve Curve;
    double From, To, Shape;
    std::vector<float> Expected;
  } cases[] = {
      {fcLinear, 0, 1, 0, {0.25f, 0.5f, 0.75f}},
      {fcLinear, 1, 0.5, 0, {0.875f, 0.75f, 0.625f}},
      {fcCosine, 0, 1, 0, {0.14644661f, 0.5f, 0.85355339f}},
      {fcExponential, 0, 1, 15, {1 / 15.0f, 3 / 15.0f, 7 / 15.0f}},
      {fcExponential, 1, 0, 15, {7 / 15.0f, 3 / 15.0f, 1 / 15.0f}},
      {fcExponential,
       0,
       1,
       -3,
       {float(std::log(1.75) / std::log(4)), float(std::log(2.5) / std::log(4)), float(std::log(3.25) / std::log(4))}},
  };
  for (const auto& one : cases) {
    TWAVSample sample = Floats(1, {1, 1, 1, 1});
    sample.Fade(0, 2, one.Curve, one.From, one.To, one.Shape);
    EXPECT_EQ(sample.GetValue(3, 0), 1);
    sample.Crop(0, 2);
    EXPECT_THAT(ValuesOf(sample), Pointwise(FloatEq(), one.Expected)) << one.Curve << " " << one.Shape;
  }
  for (const TFadeCurve curve : {fcOnePole, fcSmooth}) {
    TWAVSample sample(1, sfFloat, 1000);
    std::ranges::fill(sample.EditFloats(), 1.0f);
    sample.Fade(0, 999, curve, 0, 1);
    EXPECT_LT(sample.GetValue(0, 0), 0.01f);
    EXPECT_GT(sample.GetValue(999, 0), 0.99f);
    for (int i = 1; i < 1000; ++i) ASSERT_GE(sample.GetValue(i, 0), sample.GetValue(i - 1, 0)) << i;
  }
  TWAVSample sample = Floats(1, {1, 1, 1});
  sample.Fade(0, 2, fcLinear, 0, 1, 0, true);
  // With the last argument set, the first gain is the cosine curve's value at 1/4 instead of the
  // linear 0.25.
  EXPECT_FLOAT_EQ(sample.GetValue(0, 0), 0.14644661f);
}

TEST_F(WAVSample, FindsAndDeclicksCuts) {
  TWAVSample sample(1, sfFloat, 10000);
  for (int i = 0; i < 10000; ++i) sample.SetValue(i, 0, i < 5100 ? 0.5f : -0.5f);
  EXPECT_NEAR(static_cast<double>(sample.FindZeroCrossing(5000)), 5100, 1);
  EXPECT_LE(sample.FindZeroCrossing(5000, 4990, 5010), 5010);
  // A start beyond the sample is brought back to the last frame.
  EXPECT_EQ(sample.FindZeroCrossing(20000, 9999, 20000), 9999);
  sample.Declick(0, 9999, false, 1);
  EXPECT_NEAR(sample.GetValue(0, 0), 0, 1e-6);
  EXPECT_EQ(sample.GetValue(5000, 0), 0.5f);
}

TEST_F(WAVSample, FindsPeaks) {
  const auto limits = [](TWAVPeak peak) { return std::pair<int, int>(peak.Min, peak.Max); };
  const std::vector<std::int16_t> odd = {1, -3, 4, 2, -1};
  TWAVPeak peak;
  Integers(1, odd).GetRangePeak(0, 5, -1, peak);
  // Peaks are kept at half scale and rounded down, so -3 becomes -2 and 4 becomes 2. This leaves
  // room for floats up to twice full scale: 1 is 16384, while -3 is clipped to -32768. NaN is
  // ignored.
  EXPECT_EQ(limits(peak), std::pair(-2, 2));
  peak = {};
  Floats(1, {1, -3, std::nanf("")}).GetRangePeak(0, 3, 0, peak);
  EXPECT_EQ(limits(peak), std::pair(-32768, 16384));

  TWAVSample sample(2, sfInt16, 1000);
  for (int i = 0; i < 1000; ++i) sample.SetValue(i, 1, static_cast<float>(2 * i) / 32768);
  // 1000 frames make four blocks of 256, the last one holding just 232. Frame i has the value 2 *
  // i, so its halved peak is i and the limits below can be read as frame numbers.
  EXPECT_EQ(sample.GetMipMap(256, -1).Maxs, (std::vector<std::int16_t>{255, 511, 767, 999}));
  EXPECT_EQ(sample.GetMipMap(256, 0).Maxs, std::vector<std::int16_t>(4, 0));
  const TWAVMipMap& map = sample.GetMipMap(256, 1);
  EXPECT_EQ(map.Mins, (std::vector<std::int16_t>{0, 256, 512, 768}));
  const struct {
    std::int64_t First, Count;
    bool WholeBlocks;
    // With whole blocks the range widens to the blocks it touches, 0 to 767; otherwise the limits
    // are exact. A range outside the sample leaves the peak empty, with Min above Max.
    std::pair<int, int> Expected;
  } cases[] = {{100, 600, false, {100, 699}}, {100, 600, true, {0, 767}},    {300, 10, false, {300, 309}},
               {256, 256, false, {256, 511}}, {990, 600, false, {990, 999}}, {1000, 1, false, {32767, -32768}}};
  for (const auto& one : cases) {
    peak = {};
    sample.GetRangePeak(one.First, one.Count, 1, peak, &map, one.WholeBlocks);
    EXPECT_EQ(limits(peak), one.Expected) << one.First;
  }
  sample.ResizeAt(1000, 100);
  // The appended silence also fills the rest of the fourth block, so its minimum drops from 768 to
  // 0.
  EXPECT_EQ(sample.GetMipMap(256, 1).Mins, (std::vector<std::int16_t>{0, 256, 512, 0, 0}));
  // The map is brought up to date in place, so a reference to it still holds after the edit.
  EXPECT_EQ(&sample.GetMipMap(256, 1), &map);
  sample.SetValue(0, 1, 1);
  EXPECT_EQ(sample.GetMipMap(256, 1).Maxs[0], 16383);
}

TEST_F(WAVSample, ColorsBassAndTreble) {
  // The left channel changes from bass to treble, and the right one from treble to silence.
  constexpr int half = 22050;
  TWAVSample sample(2, sfInt16, half);
  const auto sing = [&sample](int frame, int channel, double hertz) {
    sample.SetValue(frame, channel, static_cast<float>(0.5 * std::sin(2 * std::numbers::pi * hertz * frame / 44100)));
  };
  for (int i = 0; i < half; ++i) sing(i, 0, 60);
  for (int i = 0; i < half; ++i) sing(i, 1, 9000);
  EXPECT_LT(sample.GetColour(0, 0), 100);
  EXPECT_GT(sample.GetColour(half / 2, 1), 200);
  EXPECT_NEAR(sample.GetColour(half / 2, -1), (sample.GetColour(half / 2, 0) + sample.GetColour(half / 2, 1)) / 2, 1);

  sample.ResizeAt(half, half);
  EXPECT_EQ(sample.GetColour(2 * half - 1, 1), 0) << "silence";
  // These frames are written after their colour has been asked for, so the answers below show that
  // edits refresh it, while the first half stays bass.
  for (int i = half; i < 2 * half; ++i) sing(i, 0, 9000);
  EXPECT_LT(sample.GetColour(half / 2, 0), 100);
  EXPECT_GT(sample.GetColour(2 * half - 1, 0), 200);
  EXPECT_EQ(TWAVSample().GetColour(0, -1), 0);
}

TEST_F(WAVSample, ReadsAMappedFile) {
  const TemporaryFolder folder;
  const String path = folder.File(u"frames");
  TWAVSample sample = Mapped(path, 100000);
  EXPECT_FALSE(sample.IsResident());
  EXPECT_EQ(sample.GetValue(9, 0), 10.0f / 32768);
  sample.SetPlayPosition(50000);
  auto copy = std::make_unique<TWAVSample>(sample);
  // Copying a mapped sample does not copy its frames. An edit such as Reverse first brings the
  // frames of the edited sample into memory, so the copy still sees the file's order.
  EXPECT_EQ(copy->FrameAddress(0), sample.FrameAddress(0)) << "both read the same file";
  TMemoryStream stream;
  copy->WriteData(stream, 1, 2);
  EXPECT_THAT(stream.Bytes(), ElementsAre(std::byte(2), std::byte(), std::byte(3), std::byte()));
  sample.Reverse(0, 99999);
  EXPECT_TRUE(sample.IsResident());
  EXPECT_EQ(sample.GetValue(99999, 0), 1.0f / 32768);
  EXPECT_EQ(copy->GetValue(0, 0), 1.0f / 32768);
}

TEST_F(WAVSample, SurvivesTheTruncationOfItsFile) {
  const TemporaryFolder folder;
  const String path = folder.File(u"frames");
  TWAVSample sample = Mapped(path, 100000);
  // The file shrinks under the existing mapping. Touching its lost pages would normally raise a
  // bus error, but here reads give silence and the length stays.
  ASSERT_EQ(::truncate(ToUtf8(path).c_str(), 0), 0);
  EXPECT_EQ(sample.GetValue(99999, 0), 0);
  EXPECT_EQ(sample.GetMipMap(256, -1).Mins.back(), 0);
  EXPECT_EQ(sample.GetPeakLevel(0, 99999), 0);
  // Where silence would pass for real data, in loading or writing the frames, the loss is reported
  // instead.
  EXPECT_THROW(sample.MakeResident(), EReadError);
  TMemoryStream stream;
  EXPECT_THROW(sample.WriteData(stream, 0, 99999), EReadError);
  EXPECT_EQ(sample.Length(), 100000);
}

TEST_F(WAVSample, ConvertsBeatsAndTempo) {
  TWAVSample sample(1, sfInt16, 4 * 44100);
  sample.SetBeats(8);
  // Four seconds at 44100 Hz with 8 beats make 2 beats a second, or 120 a minute. An empty sample
  // gets tempo 0, as it has no duration to divide by.
  EXPECT_EQ(sample.Tempo, 120);
  EXPECT_EQ(sample.BeatsOf(44100, 120), 2);
  EXPECT_EQ(sample.MsToFrames(10), 441);
  TWAVSample empty;
  empty.SetBeats(8);
  EXPECT_EQ(empty.Tempo, 0);
}

TEST_F(WAVSample, ScalesRegionsWithItsRate) {
  TWAVSample sample = WithRegions(1000, {{100, 199}, {500, Marker}});
  sample.SetLoop(0, 999);
  sample.ScaleRegions(0.5);
  // The 100 frames from 100 to 199 become the 50 from 50 to 99. A marker's end is not scaled,
  // since it is no position.
  EXPECT_EQ(PlacesOf(sample), (Places{{50, 99}, {250, Marker}}));
  EXPECT_EQ(sample.Loop.End, 499);
  sample.SetSampleRate(48000);
  EXPECT_EQ(sample.BaseRate(), 48000);
  EXPECT_TRUE(sample.Resample(1, 4));
  // An infinite ratio and a rate of zero are refused by returning false, and the rate stays as it
  // was.
  EXPECT_FALSE(sample.Resample(std::numeric_limits<double>::infinity(), 4));
  EXPECT_FALSE(sample.SetSampleRate(0, 4));
  EXPECT_EQ(sample.SampleRate(), 48000);
}
