/*
 * Checks window shapes, Fourier transforms in both directions, a bank of transforms that measures
 * power and frequency, the smoothing of edges, and the search for cut positions. The fixture
 * starts the signal library once before the tests and ends it after them. Expected values come
 * from formulas or from signals short enough to follow by hand.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <numeric>

#include "bindings/SignalLibrary.h"
#include "dsp/FFT.h"
#include "dsp/SampleEdit.h"

using namespace meshlo;
using testing::ElementsAre;

namespace {

class Analysis : public testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_TRUE(StartSignalLibrary()); }
  static void TearDownTestSuite() { EndSignalLibrary(); }
};

// A sine with `bin` periods in `size` samples. The bin may be a fraction, and the length may go
// beyond the size.
std::vector<float> Sine(double bin, int size, int length) {
  std::vector<float> wave(static_cast<std::size_t>(length));
  for (int i = 0; i < length; ++i)
    wave[static_cast<std::size_t>(i)] = static_cast<float>(std::sin(2 * std::numbers::pi * bin * i / size));
  return wave;
}

}  // namespace

TEST_F(Analysis, WindowsHaveTheExpectedShapes) {
  float five[5];
  for (const TWindowKind kind : {wkHann, wkTriangle}) {
    // The result is the sum of the window, here 0.5 + 1 + 0.5.
    EXPECT_EQ(MakeWindow(five, 5, kind), 2);
    EXPECT_THAT(five, ElementsAre(0, 0.5f, 1, 0.5f, 0)) << kind;
  }
  // The ends and the middle of 101 values.
  const struct {
    TWindowKind Kind;
    double Parameter, End, Middle;
  } cases[] = {{wkBlackmanHarris, 0, 6e-5, 1},
               {wkBlackmanNuttall, 0, 3.628e-4, 1},
               {wkHamming, 0, 0.07672, 1},
               {wkGaussian, 0.5, std::exp(-2), 1},
               {wkTukey, 0.5, 0, 1},
               {wkTukey, 1, 1, 1},
               {wkFlatTop, 0, -4.21053e-4, 1},
               {wkBlackman, 0.16, 0, 1},
               {wkKaiser, 5, 1 / std::cyl_bessel_i(0, 5 * 100 / 101.0), 1}};
  // For wkGaussian the end follows from exp(-0.5 * (1 / 0.5)^2) = exp(-2). For wkTukey a parameter
  // of 1 keeps the ends at 1, while 0.5 brings them to 0.
  for (const auto& c : cases) {
    std::vector<float> window(101);
    const double sum = MakeWindow(window.data(), 101, c.Kind, c.Parameter);
    EXPECT_NEAR(window[50], c.Middle, 1e-6) << c.Kind;
    EXPECT_NEAR(window.front(), c.End, 1e-6) << c.Kind;
    EXPECT_NEAR(window.front(), window.back(), 1e-6) << c.Kind;
    EXPECT_NEAR(sum, std::accumulate(window.begin(), window.end(), 0.0), 1e-4) << c.Kind;
  }
}

TEST_F(Analysis, TransformsForwardAndBack) {
  const std::pair<int, int> orders[] = {{1, 1}, {2, 1}, {3, 2}, {1024, 10}, {1025, 11}};
  // The order rounds up to the next power of two, so 1025 needs 11, and it is 1 even for a single
  // sample.
  for (const auto& [size, order] : orders) EXPECT_EQ(FFTOrder(size), order);

  TFFT fft;
  ASSERT_TRUE(fft.Init(5, ippAlgHintNone, IPP_FFT_DIV_INV_BY_N));
  const std::vector<float> wave = Sine(3, 32, 32);
  std::vector<float> values = wave, spectrum(32);
  fft.Forward(values.data(), spectrum.data());
  // Bin 0 takes one value and the next bins two each, so bin 3 lies at 5 and 6. A sine of height 1
  // gives minus half the size, -32 / 2.
  EXPECT_NEAR(spectrum[6], -16, 1e-4);  // the imaginary part of bin 3
  // Working in place has to give exactly the same values as writing to a second buffer.
  fft.Forward(values.data(), values.data());
  EXPECT_EQ(values, spectrum);
  fft.Inverse(values.data(), values.data());
  EXPECT_THAT(values, testing::Pointwise(testing::FloatNear(1e-6f), wave));
  EXPECT_FALSE(fft.Init(-1, ippAlgHintNone, IPP_FFT_DIV_INV_BY_N));

  ASSERT_TRUE(fft.Init(5, ippAlgHintNone, IPP_FFT_DIV_INV_BY_N, fpDouble));
  std::vector<double> precise(32, 0.1);
  fft.Forward(precise.data(), precise.data());
  // Bin 0 is the plain sum, 32 * 0.1, because only the inverse divides by the size.
  EXPECT_NEAR(precise[0], 3.2, 1e-14);
  fft.Inverse(precise.data(), precise.data());
  EXPECT_NEAR(precise[31], 0.1, 1e-15);
  EXPECT_NE(fft.Forward(values.data(), values.data()), ippStsNoErr) << "initialized for doubles";
}

TEST_F(Analysis, BankMeasuresPowerAndFrequency) {
  TFFTBank bank;
  bank.SetWithFrequencies(true);
  ASSERT_TRUE(bank.Init(10, 8, ippAlgHintFast, IPP_FFT_NODIV_BY_ANY));
  bank.Setup(1024, wkHann, 0);
  // There are 1024 / 2 + 1 = 513 bins. Their powers come first and their frequencies, counted in
  // bins, follow from index 513. WorkSize counts bytes.
  std::vector<float> output(2 * 513), scratch(bank.WorkSize() / sizeof(float));

  const std::vector<float> silence(1025);
  EXPECT_TRUE(bank.Analyse(silence.data(), output.data(), scratch.data()));
  EXPECT_EQ(output[10], 0);

  const std::vector<float> sine = Sine(40.25, 1024, 1025);
  EXPECT_FALSE(bank.Analyse(sine.data(), output.data(), scratch.data()));
  EXPECT_EQ(std::max_element(output.begin(), output.begin() + 513) - output.begin(), 40);
  // The power peaks at bin 40, but both bins beside the sine report its real place between them.
  EXPECT_NEAR(output[513 + 40], 40.25, 0.01);
  EXPECT_NEAR(output[513 + 41], 40.25, 0.01);

  bank.SetCutoffs(100, 8);
  std::vector<int> bins;
  for (const auto& fft : bank.FFTs()) bins.push_back(fft->BinsInUse);
  // The FFTs have 1024, 512 and 256 samples. 100 bins of the first reach as high as 50 of the
  // second, and the last keeps its full 256 / 2 + 1.
  EXPECT_THAT(bins, ElementsAre(100, 50, 129));
  bank.SelectLevel(600);
  bank.SetWithFrequencies(false);
  EXPECT_FALSE(bank.Analyse(sine.data(), output.data(), scratch.data()));
  EXPECT_EQ(std::max_element(output.begin(), output.begin() + 513) - output.begin(), 40);
}

TEST_F(Analysis, DeclicksEdges) {
  std::vector<float> stereo(2 * 44100, 0.5f);
  stereo[0] = stereo[2] = 0;  // the left channel begins two frames later
  DeclickEdge(stereo.data(), 44100, 2, false, 44100);
  // Each channel fades in from its own first sound: the right one from frame 0, the left one from
  // frame 2.
  EXPECT_NEAR(stereo[1], 0, 1e-6);
  EXPECT_NEAR(stereo[4], 0, 1e-6);
  // The fade covers the 220 whole frames in 5 ms at 44100 Hz, so frame 219 is still changed and
  // frame 220 is not.
  EXPECT_EQ(stereo[2 * 220 + 1], 0.5f);
  EXPECT_NE(stereo[2 * 219 + 1], 0.5f);
  // For an ending the pointer names the last frame, and the fade reaches back from there, by less
  // than 1764 frames or 40 ms.
  DeclickEdge(&stereo[2 * 44099], 44100, 2, true, 44100);
  EXPECT_NEAR(stereo[2 * 44099], 0, 1e-6);
  EXPECT_EQ(stereo[2 * (44099 - 1764)], 0.5f);
  // The mean step is 0.5 / 220, about 0.0023, so the limit allows a curved fade but no audible
  // jump.
  for (std::size_t i = 3; i < 400; i += 2) EXPECT_LT(std::abs(stereo[i] - stereo[i - 2]), 0.02f);
}

TEST_F(Analysis, FindsTheBestFramesForCuts) {
  const float wave[] = {0.4f, 0.3f, 0.2f, -0.2f, -0.3f, -0.2f, -0.1f, 0.1f};
  // Results count from the position passed in. The sign changes between indices 2 and 3, which are
  // -2 and -1 from index 4, and the nearer one is expected.
  EXPECT_EQ(FindZeroCrossingMono(wave + 4, -4, 3, true), -1);
  EXPECT_EQ(FindZeroCrossingMono(wave + 5, -1, 2, true), 1);
  // The values in reach, 0.4, 0.3 and 0.2, have no change of sign.
  EXPECT_EQ(FindZeroCrossingMono(wave + 1, -1, 1, true), 1) << "the quietest frame";
  EXPECT_EQ(FindZeroCrossingMono(wave + 4, 0, 0, true), 0);

  // Only the left channel crosses zero two frames before the position; both do so four frames after it.
  std::int16_t stereo[2 * 10] = {};
  const int left[] = {-9, 9, 9, 9, 9, 9, 9, 9, -9, -9}, right[] = {9, 9, 9, 9, 9, 9, 9, 9, -9, -9};
  for (int i = 0; i < 10; ++i) {
    stereo[2 * i] = static_cast<std::int16_t>(left[i] * 1000);
    stereo[2 * i + 1] = static_cast<std::int16_t>(right[i] * 1000);
  }
  // Both channels change sign between frames 7 and 8, and frame 7 is 4 after the position. This
  // wins over the nearer crossing of the left channel alone.
  EXPECT_EQ(FindZeroCrossingStereo(stereo + 2 * 3, -3, 6, false), 4);
  // The shared crossing is now out of range, so the crossing of one channel is accepted.
  EXPECT_EQ(FindZeroCrossingStereo(stereo + 2 * 3, -3, 2, false), -2);
}
