/*
 * Checks the inner loops for gains, matrices, panning, ramps, sample formats, lookup tables,
 * resonators, levels and curves against results found in a simpler way. Many inputs are small
 * whole numbers or binary fractions, so that results can be compared exactly; tolerances appear
 * where roots, exponentials or long recursions come in. The tests share nothing but the pan law, a
 * global setting that its test puts back to 0.
 */
#include "dsp/Filters.h"
#include "dsp/Kernels.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <limits>
#include <numeric>
#include <string>
#include <vector>

using namespace meshlo;

namespace {

using Buffer = std::vector<float>;

/// Distinct small whole numbers, so that sums and products are exact.
Buffer Numbers(int count, float first) {
  Buffer values(static_cast<std::size_t>(count));
  std::iota(values.begin(), values.end(), first);
  return values;
}

constexpr float infinity = std::numeric_limits<float>::infinity();
const float NotANumber = std::nanf("");

}  // namespace

TEST(Kernels, GainsApplyToEveryFrame) {
  // One kernel with its gains filled in, and a formula for a single value of its result. Expected
  // gets the whole source, what the destination held before, and the frame and channel within the
  // destination.
  struct Case {
    std::string Name;
    int SourceChannels, DestChannels;
    std::function<void(const float*, float*, int)> Run;
    std::function<float(const float* source, float old, int frame, int channel)> Expected;
  };
  // Gains and steps are powers of two, so that every result is exact.
  const auto left = [](int channel, float l, float r) { return channel == 0 ? l : r; };
  // Four channels stand for two stereo frames at each step: DecimateStereo averages two source
  // frames into one, and RepeatStereoFrames writes each source frame twice.
  const std::vector<Case> cases = {
      {"AddStereoLR", 2, 2, [](auto s, auto d, int n) { AddStereoLR(s, d, n, 0.5f, 2); },
       [=](auto s, float old, int i, int c) { return old + s[2 * i + c] * left(c, 0.5f, 2); }},
      {"AddStereoLRRamp", 2, 2, [](auto s, auto d, int n) { AddStereoLRRamp(s, d, n, 0.5f, 2, 0.25f, -1); },
       [=](auto s, float old, int i, int c) {
         // Frame 0 has the starting gains, without a step. At frame 3 they are 0.5 + 0.75 = 1.25
         // and 2 - 3 = -1.
         return old + s[2 * i + c] * left(c, 0.5f + 0.25f * float(i), 2 - float(i));
       }},
      {"AddMonoToStereoLR", 1, 2, [](auto s, auto d, int n) { AddMonoToStereoLR(s, d, n, 0.5f, 2); },
       [=](auto s, float old, int i, int c) { return old + s[i] * left(c, 0.5f, 2); }},
      {"AddMonoToStereoLRRamp", 1, 2, [](auto s, auto d, int n) { AddMonoToStereoLRRamp(s, d, n, 0.5f, 2, 0.25f, -1); },
       [=](auto s, float old, int i, int c) { return old + s[i] * left(c, 0.5f + 0.25f * float(i), 2 - float(i)); }},
      {"AddMonoGain", 1, 1, [](auto s, auto d, int n) { AddMonoGain(s, d, n, 0.5f); },
       [](auto s, float old, int i, int) { return old + s[i] * 0.5f; }},
      {"AddMonoGainRamp", 1, 1, [](auto s, auto d, int n) { AddMonoGainRamp(s, d, n, 0.5f, 0.25f); },
       [](auto s, float old, int i, int) { return old + s[i] * (0.5f + 0.25f * float(i)); }},
      {"CopyMonoGain", 1, 1, [](auto s, auto d, int n) { CopyMonoGain(s, d, n, 0.5f); },
       [](auto s, float, int i, int) { return s[i] * 0.5f; }},
      {"CopyMonoGainRamp", 1, 1, [](auto s, auto d, int n) { CopyMonoGainRamp(s, d, n, 0.5f, 0.25f); },
       [](auto s, float, int i, int) { return s[i] * (0.5f + 0.25f * float(i)); }},
      {"CopyStereoGain", 2, 2, [](auto s, auto d, int n) { CopyStereoGain(s, d, n, 0.5f); },
       [](auto s, float, int i, int c) { return s[2 * i + c] * 0.5f; }},
      {"CopyStereoGainRamp", 2, 2, [](auto s, auto d, int n) { CopyStereoGainRamp(s, d, n, 0.5f, 0.25f); },
       [](auto s, float, int i, int c) { return s[2 * i + c] * (0.5f + 0.25f * float(i)); }},
      {"AddStereoGainRamp", 2, 2, [](auto s, auto d, int n) { AddStereoGainRamp(s, d, n, 0.5f, 0.25f); },
       [](auto s, float old, int i, int c) { return old + s[2 * i + c] * (0.5f + 0.25f * float(i)); }},
      {"AddStereo", 2, 2, [](auto s, auto d, int n) { AddStereo(s, d, n); },
       [](auto s, float old, int i, int c) { return old + s[2 * i + c]; }},
      {"AddMonoToStereo", 1, 2, [](auto s, auto d, int n) { AddMonoToStereo(s, d, n); },
       [](auto s, float old, int i, int) { return old + s[i]; }},
      {"AddChannelOfStereo", 2, 2, [](auto s, auto d, int n) { AddChannelOfStereo(s, d, n); },
       [](auto s, float old, int i, int c) { return c == 0 ? old + s[2 * i] : old; }},
      {"MixStereoLR", 2, 2, [](auto s, auto d, int n) { MixStereoLR(s, d, d, n, 0.5f, 2); },
       [=](auto s, float old, int i, int c) { return old + s[2 * i + c] * left(c, 0.5f, 2); }},
      {"StereoToMonoSum", 2, 1, [](auto s, auto d, int n) { StereoToMonoSum(s, d, n); },
       [](auto s, float, int i, int) { return s[2 * i] + s[2 * i + 1]; }},
      {"StereoToMonoGain", 2, 1, [](auto s, auto d, int n) { StereoToMonoGain(s, d, n, 2); },
       [](auto s, float, int i, int) { return 2 * (s[2 * i] + s[2 * i + 1]); }},
      {"DecimateStereo", 4, 2, [](auto s, auto d, int n) { DecimateStereo(s, d, n); },
       [](auto s, float, int i, int c) { return (s[4 * i + c] + s[4 * i + 2 + c]) / 2; }},
      {"RepeatStereoFrames", 2, 4, [](auto s, auto d, int n) { RepeatStereoFrames(s, d, n); },
       [](auto s, float, int i, int c) { return s[2 * i + c % 2]; }},
  };
  for (const Case& test : cases) {
    // No frames must leave the destination alone. 11 and 37 are not multiples of 4 or 8, so a loop
    // that works on groups also has to handle the rest.
    for (int frames : {0, 1, 11, 37}) {
      // The destination begins at 100 rather than 0, which tells adding from copying, and has one
      // extra value as a guard behind its end.
      const Buffer source = Numbers(frames * test.SourceChannels, 1),
                   old = Numbers(frames * test.DestChannels + 1, 100);
      Buffer dest = old;
      test.Run(source.data(), dest.data(), frames);
      for (int i = 0; i < frames * test.DestChannels; ++i) {
        const auto k = static_cast<std::size_t>(i);
        ASSERT_EQ(dest[k], test.Expected(source.data(), old[k], i / test.DestChannels, i % test.DestChannels))
            << test.Name << " over " << frames << " frames, value " << i;
      }
      EXPECT_EQ(dest.back(), old.back()) << test.Name << " wrote past its end";
    }
  }
}

TEST(Kernels, MatrixAppliesStepsAndCrossGains) {
  const Buffer source = {1, 10, 2, 20};
  Buffer dest(4);
  // The gains are left to left, right to right, right to left and left to right, followed by their
  // steps in the same order. Frame 0 gives 1 + 0.5 * 10 = 6 and 10. Frame 1 gives 2 * 2 + 0.5 * 20
  // = 14 and 20 + 2 * 2 = 24. The result tells that there are steps.
  EXPECT_TRUE(CopyStereoMatrix(source.data(), dest.data(), 2, {1, 1, 0.5f, 0, 1, 0, 0, 2}));
  EXPECT_EQ(dest, (Buffer{6, 10, 14, 24}));
  EXPECT_FALSE(AddStereoMatrix(source.data(), dest.data(), 2, {1, 1, 0, 1, 0, 0, 0, 0}));
  // The right channel also gets the left one: 10 + 10 + 1 = 21 and 24 + 20 + 2 = 46.
  EXPECT_EQ(dest, (Buffer{7, 21, 16, 46}));
  Buffer same = {NotANumber, 1};
  // Zero cross gains must be left out and not multiplied, because 0 times NaN is NaN and would
  // spoil the right channel.
  EXPECT_FALSE(CopyStereoMatrix(same.data(), same.data(), 1, {1, 1, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(same[1], 1);
  // Minus zero equals 0, yet it counts as a step, so a plain comparison with 0 would not give this
  // result.
  EXPECT_TRUE(CopyStereoMatrix(source.data(), dest.data(), 2, {1, 1, 0, 0, 0, 0, 0, -0.0f}));
}

TEST(Kernels, PanLawsAgreeAtTheCenter) {
  struct Case {
    int Law;
    float Pan, Volume, Left, Right;
  };
  // Law 0 moves along a quarter circle: pan 0.5 is 67.5 degrees, so the gains are 0.8 * cos and
  // 0.8 * sin of it. Law 1 lowers only the far side, in a straight line: SqrtHalf * (1 - 0.5). A
  // pan of 2 acts like 1.
  for (const Case& c : {Case{0, 0.5f, 0.8f, 0.3061467f, 0.7391036f}, Case{0, 0, 1, SqrtHalf, SqrtHalf},
                        Case{1, 0, 1, SqrtHalf, SqrtHalf}, Case{0, 2, 1, 0, 1}, Case{0, -1, 1, 1, 0},
                        Case{1, 0.5f, 1, SqrtHalf / 2, SqrtHalf}, Case{1, -1, 1, SqrtHalf, 0}}) {
    SetPanLaw(c.Law);
    float left, right;
    ComputePanVolume(left, right, c.Pan, c.Volume);
    EXPECT_NEAR(left, c.Left, 1e-7) << c.Law << " " << c.Pan;
    EXPECT_NEAR(right, c.Right, 1e-7) << c.Law << " " << c.Pan;
  }
  // The law outlives the test, so it is set back for whatever runs next.
  SetPanLaw(0);
}

TEST(Kernels, LimitedRampMovesByItsStepAndEndsAtZero) {
  struct Case {
    float Current, Target, Maximum, Step, Next;
  };
  // Over 100 frames, 0 to 1 would need steps of 0.01, but 0.001 is the limit, so this ramp ends at
  // 0.1. The way from 1 to 0.95 fits with -0.0005. In the last case the limit would leave 5e-8
  // over, and the step may exceed it to end exactly at 0.
  for (const Case& c : {Case{0, 1, 0.001f, 0.001f, 0.1f}, Case{1, 0.95f, 0.001f, -0.0005f, 0.95f},
                        Case{0.5f, 0.5f, 0.001f, 0, 0.5f}, Case{5.5e-7f, 0, 5e-9f, -5.5e-9f, 0}}) {
    float step, current = c.Current, start;
    InitLimitedRamp(step, current, start, 100, c.Target, c.Maximum);
    EXPECT_FLOAT_EQ(step, c.Step);
    EXPECT_FLOAT_EQ(current, c.Next);
    // The start receives the old value, while the current value already moves to the end of the
    // ramp.
    EXPECT_EQ(start, c.Current);
  }
}

TEST(Kernels, ConvertsSampleFormats) {
  const Buffer floats = {0.5f, 1.5f, 2.5f, -0.5f, 32767.4f, -32768.4f, 32768, NotANumber, -40000};
  std::vector<std::int16_t> shorts(floats.size());
  FloatToInt16(floats.data(), shorts.data(), static_cast<int>(floats.size()), 1);
  // Halves go to the even neighbour, so 1.5 and 2.5 both give 2. The positive value 32768 and NaN
  // come out as the lowest number.
  EXPECT_EQ(shorts, (std::vector<std::int16_t>{0, 2, 2, 0, 32767, -32768, -32768, -32768, -32768}));
  Buffer back(4);
  // Both halves share one buffer, left values first, so a single comparison covers the two
  // channels.
  const TStereoBufferPair split{back.data(), back.data() + 2};
  const std::int16_t frames[] = {1, 2, 3, -4};
  Int16StereoToSplitFloat(frames, split, 2, 0.5f);
  EXPECT_EQ(back, (Buffer{0.5f, 1.5f, 1, -2}));
  Buffer joined(4);
  InterleaveStereo(joined.data(), split, 2);
  EXPECT_EQ(joined, (Buffer{0.5f, 1, 1.5f, -2}));
  // Only the first two values are the mono input. The second one has to be read before the first
  // frame is written over it.
  MonoToStereoInPlace(joined.data(), 2);
  EXPECT_EQ(joined, (Buffer{0.5f, 0.5f, 1, 1}));
  std::int32_t high;
  std::uint32_t low;
  // The high part rounds down, and the low part is the fraction in units of 2^-32: -1.25 = -2 +
  // 0.75, and 0.75 * 2^32 is 0xC0000000.
  DoubleToFixed32(-1.25, high, low);
  EXPECT_EQ(high, -2);
  EXPECT_EQ(low, 0xC0000000u);
}

TEST(Kernels, TablesAreMirroredAndLimited) {
  std::vector<std::int16_t> table(102);
  // Entry i is 100 + 4 * i, so a result shows which index was read. The kernels are told 100: the
  // entries 0 to 100 cover the range, and one more gives interpolation a neighbour at the end.
  for (std::size_t i = 0; i < table.size(); ++i) table[i] = static_cast<std::int16_t>(100 + 4 * i);
  using Shape = void (*)(const float*, float*, int, const std::int16_t*, int, float, float, float);
  struct Case {
    Shape Kernel;
    float Input, Entry;
  };
  // The plain tables read the magnitude and put the sign back: 0.25 reads entry 25, which is 200,
  // and -0.25 gives -200. The bipolar ones spread -1 to 1 over the table, so 0 reads entry 50,
  // which is 300. With interpolation 0.125 falls between entries 12 and 13, at 150.
  for (const Case& c :
       {Case{ShapeInt16Table, 0.25f, 200}, Case{ShapeInt16Table, -0.25f, -200}, Case{ShapeInt16Table, 1e30f, 500},
        Case{ShapeInt16Table, 0, 100}, Case{ShapeInt16TableInterp, 0.125f, 150},
        Case{ShapeInt16TableInterp, -0.125f, -150}, Case{ShapeInt16TableInterp, -1.5f, -500},
        Case{ShapeInt16TableInterp, 1e30f, 0}, Case{ShapeInt16Bipolar, -1, 100}, Case{ShapeInt16Bipolar, 0, 300},
        Case{ShapeInt16Bipolar, 1e30f, 500}, Case{ShapeInt16BipolarInterp, -1.5f, 100},
        Case{ShapeInt16BipolarInterp, 1.5f, 500}, Case{ShapeInt16BipolarInterp, 0.125f / 2, 312.5f}}) {
    // Twice the drive at half the input reads the same entry.
    const float input = c.Input / 2;
    float output;
    // After the size come the share of the input, here 0, the share of the table and the drive.
    // Entries are divided by 32768, so a share of 32768 returns them as they stand.
    c.Kernel(&input, &output, 1, table.data(), 100, 0, 32768, 2);
    EXPECT_FLOAT_EQ(output, c.Entry) << c.Input;
  }
  const float drive = 0.5f;
  float mixed;
  ShapeInt16Table(&drive, &mixed, 1, table.data(), 100, 2, 1, 1);
  // The input adds 2 * 0.5 = 1, and entry 50 adds 300 / 32768.
  EXPECT_FLOAT_EQ(mixed, 1 + 300.0f / 32768);
  const float values[] = {1, 3, 5};
  float shaped[] = {0.25f, -0.25f, NotANumber};
  ShapeFloatTableInterp(shaped, shaped, 3, values, 1, 10, 2);
  // The drive of 2 makes 0.25 into 0.5, halfway between 1 and 3, and the gain of 10 makes 20 of
  // that 2.
  EXPECT_FLOAT_EQ(shaped[0], 20);
  // NaN has no place in the table and becomes silence.
  EXPECT_FLOAT_EQ(shaped[2], 0);
}

TEST(Kernels, ResonatorSettlesAndFlushesItsState) {
  TTwoPoleFilter filter{0.01f, 0.9f, 0, 0, 0, 0};
  Buffer low(2000, 1.0f), high(1000, 1.0f);
  TwoPoleLowpassStereoSweep(filter, low.data(), low.data(), 1000, 0.01f, 0);
  EXPECT_FLOAT_EQ(low[0], 0.01f);  // the first step: stiffness times the distance
  EXPECT_NEAR(low[1998], 1, 1e-4);
  EXPECT_EQ(low[1998], low[1999]);
  // This clears the motion but keeps the coefficients, so the highpass below starts like the
  // lowpass did.
  ResetTwoPoleState(filter);
  TwoPoleHighpassMono(filter, high.data(), high.data(), 1000);
  EXPECT_FLOAT_EQ(high[0], 0.99f);
  // The highpass is the input minus the lowpass, and index 2 * i picks the left channel of the
  // stereo run.
  for (std::size_t i = 0; i < 1000; ++i) ASSERT_NEAR(high[i], 1 - low[2 * i], 1e-6);
  filter = {0.01f, 0.9f, 1e-9, 1e-9, 0, 0};
  // The tiny positions are cleared at the end of a call even if it has no frames, and the null
  // buffers are not read.
  TwoPoleHighpassStereo(filter, nullptr, nullptr, 0);
  EXPECT_EQ(filter.LeftPosition + filter.RightPosition, 0);
}

TEST(Kernels, LimitsAndMeasuresLevels) {
  Buffer clipped = {1, -1, 0.5f, -0.25f};
  // The result counts the samples above the threshold; 0.5 lies on it and stays as it is. For 1
  // the excess of 0.5 times 2 gives the exponent -1 below, and the curve nears 0.5 + 0.5.
  EXPECT_EQ(SoftClip(clipped.data(), 4, {0.5f, 0.5f, 2}), 2);
  EXPECT_NEAR(clipped[0], 0.5 + 0.5 * (1 - std::exp(-1)), 1e-6);
  EXPECT_EQ(clipped[1], -clipped[0]);
  EXPECT_EQ(clipped[2], 0.5f);

  Buffer limited = {3, -3, 1, -infinity, std::copysign(NotANumber, -1.0f)};
  ClipMagnitude(limited.data(), 5, 2);
  // NaN is limited like a number that is too large and keeps its sign.
  EXPECT_EQ(limited, (Buffer{2, -2, 1, -2, -2}));

  Buffer tiny = {1e-8f, -1e-8f, 1e-7f, -infinity, NotANumber};
  FlushDenormalsFloat(tiny.data(), 5);
  // The last value is left out because NaN never equals itself. Infinity and NaN pass through
  // here, and ZeroNonFinite removes them afterwards.
  EXPECT_EQ(Buffer(tiny.begin(), tiny.end() - 1), (Buffer{0, 0, 1e-7f, -infinity}));
  EXPECT_TRUE(std::isnan(tiny[4]));
  ZeroNonFinite(tiny.data(), 5);
  EXPECT_EQ(tiny, (Buffer{0, 0, 1e-7f, 0, 0}));

  Buffer buffer(1 + 2 * 300);
  float* const frames = buffer.data() + 1;  // not aligned to vectors
  std::fill_n(frames, 2 * 37, 0.25f);
  // This is the left value of frame 35, and index 73 below is the right value of frame 36, the
  // last of the short block.
  frames[70] = -3;
  frames[73] = 2;
  for (const int block : {37, 300}) {  // short and long blocks are read differently
    // The measurement replaces these two by 0 in the buffer, so they have to be put back for the
    // second block.
    frames[5] = NotANumber;
    frames[6] = -infinity;
    const auto [left, right] = PeakFiniteStereo(frames, block);
    EXPECT_EQ(left, 3);
    EXPECT_EQ(right, 2);
    EXPECT_EQ(frames[5], 0);
    EXPECT_EQ(frames[6], 0);
  }
  float left, right;
  // 36 frames stop just before the one that holds the 2, so the right peak falls to 0.25.
  PeakStereo(frames, 36, left, right);
  EXPECT_EQ(left, 3);
  EXPECT_EQ(right, 0.25f);

  Buffer quiet(3000, -0.5f);
  EXPECT_TRUE(IsSilent(quiet.data(), 3000, -0.5f));
  // Only the very last value is loud, so a search that stops early or drops the rest of a block
  // would miss it.
  quiet.back() = 0.6f;
  EXPECT_FALSE(IsSilent(quiet.data(), 3000, -0.5f));
  // An empty buffer is silent, and its pointer may be null.
  EXPECT_TRUE(IsSilent(nullptr, 0, 0));
}

TEST(Kernels, ComputesTheCurvesForDrawing) {
  const Buffer x = {0.25f, 1, 1.5f};
  Buffer y(3);
  BufferTriangleWave(x.data(), y.data(), 3, 0.5f, 2);
  // For these inputs the wave equals 2 * |x - 1|.
  EXPECT_EQ(y, (Buffer{1.5f, 0, 1}));
  BufferBumpCurve(x.data(), y.data(), 3);
  // The curve is (1 - (x - 1)^2)^2: for 0.25 this is 0.4375^2 = 0.19140625, and for 1.5 it is
  // 0.75^2.
  EXPECT_EQ(y, (Buffer{0.19140625f, 1, 0.5625f}));
  BufferRiseCurve(y.data(), 3, 1, 0.5f);
  // The curve starts at 0 and halves the distance to 1 with each value.
  EXPECT_EQ(y, (Buffer{0, 0.5f, 0.75f}));
}
