#include "bindings/SignalLibrary.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numbers>
#include <numeric>
#include <string>
#include <vector>

using namespace meshlo;

namespace {

using Floats = std::vector<float>;
using Bytes = std::vector<std::uint8_t>;

class SignalLibrary : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(StartSignalLibrary()); }
};

}  // namespace

TEST_F(SignalLibrary, ReportsAMissingPrimitive) {
  void* slot = &slot;
  testing::internal::CaptureStdout();
  EXPECT_FALSE(LoadIppFunction(slot, "ippsNothing_32f", false));
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "IPP function not found: ippsNothing_32f\n");
  EXPECT_EQ(slot, nullptr);
  EXPECT_TRUE(BindIppLibrary()) << "the result of the first binding is kept";
  EXPECT_NE(GetIppLibraryHandle(), nullptr);
}

TEST_F(SignalLibrary, ComputesOverAnyLength) {
  struct Case {
    std::string Name;
    std::function<void(const float* source, float* dest, int count)> Run;
    std::function<double(float source, float old, int index)> Expected;
  };
  const std::vector<Case> cases = {
      {"MulC", [](auto s, auto d, int n) { ippsMulC_32f(s, 3, d, n); }, [](float s, float, int) { return 3 * s; }},
      {"AddProductC", [](auto s, auto d, int n) { ippsAddProductC_32f(s, 3, d, n); },
       [](float s, float old, int) { return old + 3 * s; }},
      {"Sub_I", [](auto s, auto d, int n) { ippsSub_32f_I(s, d, n); }, [](float s, float old, int) { return old - s; }},
      {"SubCRev", [](auto s, auto d, int n) { ippsSubCRev_32f(s, 3, d, n); },
       [](float s, float, int) { return 3 - s; }},
      {"VectorSlope", [](auto, auto d, int n) { ippsVectorSlope_32f(d, n, 2, 0.5f); },
       [](float, float, int i) { return 2 + 0.5 * i; }},
      {"Threshold_GT", [](auto s, auto d, int n) { ippsThreshold_GT_32f(s, d, n, 2); },
       [](float s, float, int) { return s > 2 ? 2 : s; }},
      {"Threshold_LT_I", [](auto, auto d, int n) { ippsThreshold_LT_32f_I(d, n, 102); },
       [](float, float old, int) { return old < 102 ? 102 : old; }},
      {"Exp", [](auto s, auto d, int n) { ippsExp_32f_A11(s, d, n); }, [](float s, float, int) { return std::exp(s); }},
      {"Ln of exp", [](auto s, auto d, int n) { ippsExp_32f_A11(s, d, n), ippsLn_32f_A11(d, d, n); },
       [](float s, float, int) { return s; }},
      {"Log10", [](auto, auto d, int n) { ippsLog10_32f_A11(d, d, n); },
       [](float, float old, int) { return std::log10(old); }},
      {"Atan", [](auto s, auto d, int n) { ippsAtan_32f_A11(s, d, n); },
       [](float s, float, int) { return std::atan(s); }},
      {"Atan2", [](auto s, auto d, int n) { ippsAtan2_32f_A21(s, d, d, n); },
       [](float s, float old, int) { return std::atan2(s, old); }},
      {"Round", [](auto s, auto d, int n) { ippsRound_32f(s, d, n); },
       [](float s, float, int) { return std::round(s); }},
      {"Sqrt", [](auto s, auto d, int n) { ippsSqr_32f(s, d, n), ippsSqrt_32f_A21(d, d, n); },
       [](float s, float, int) { return std::fabs(s); }},
  };
  for (const Case& test : cases) {
    for (int count : {0, 1, 37}) {
      Floats source(static_cast<std::size_t>(count)), dest(source.size() + 1);
      for (std::size_t i = 0; i < source.size(); ++i) source[i] = 0.5f * static_cast<float>(i) - 3;
      std::iota(dest.begin(), dest.end(), 100.0f);
      const Floats old = dest;
      test.Run(source.data(), dest.data(), count);
      for (std::size_t i = 0; i < source.size(); ++i) {
        ASSERT_NEAR(dest[i], test.Expected(source[i], old[i], static_cast<int>(i)), 1e-6 + 1e-5 * std::fabs(dest[i]))
            << test.Name << " " << i;
      }
      EXPECT_EQ(dest.back(), old.back()) << test.Name;
    }
  }
}

TEST_F(SignalLibrary, ConvertsSampleFormatsWithRoundingAndLimits) {
  const Floats floats = {0.5f, -0.25f, 1, -1, 2, -2};
  Bytes packed(18);
  Floats back(6);
  ippsConvert_32f24s_Sfs(floats.data(), packed.data(), 6, -23);
  ippsConvert_24s32f(packed.data(), back.data(), 6);
  EXPECT_EQ(back, (Floats{4194304, -2097152, 8388607, -8388608, 8388607, -8388608}));
  const std::int32_t wide[] = {0x18000, 0x28000, 0x7FFFFFFF, -0x8000};
  std::int16_t narrow[4];
  ippsConvert_32s16s_Sfs(wide, narrow, 4, 16);
  EXPECT_THAT(narrow, testing::ElementsAre(2, 2, 32767, 0));
  ippsConvert_16s32f_Sfs(narrow, back.data(), 4, 15);
  EXPECT_EQ(back[2], 32767.0f / 32768);
}

TEST_F(SignalLibrary, FindsExtremesSumsAndWindows) {
  Floats values(101, 1.5f);
  values[3] = -7;
  values[98] = 9;
  float low, high, sum;
  ippsMinMax_32f(values.data(), 101, &low, &high);
  ippsSum_32f(values.data(), 101, &sum, ippAlgHintAccurate);
  EXPECT_EQ(low, -7);
  EXPECT_EQ(high, 9);
  EXPECT_EQ(sum, 99 * 1.5f + 2);
  Floats window(9, 1);
  ippsWinKaiser_32f_I(window.data(), 9, 0.5f);
  EXPECT_EQ(window[4], 1);
  EXPECT_NEAR(window[0], 1 / std::cyl_bessel_i(0, 2.0), 1e-6);
  EXPECT_EQ(window[1], window[7]);
}

namespace {

template <class Value, class Spec, auto& GetSize, auto& Init, auto& Forward, auto& Inverse>
void CheckTransform(double tolerance) {
  for (const int order : {0, 1, 2, 5, 12, 17}) {
    const int size = 1 << order;
    int specSize, initSize, workSize;
    ASSERT_EQ(GetSize(order, IPP_FFT_DIV_INV_BY_N, ippAlgHintNone, &specSize, &initSize, &workSize), ippStsNoErr);
    Bytes memory(static_cast<std::size_t>(specSize)), work(static_cast<std::size_t>(workSize));
    Spec* spec = nullptr;
    ASSERT_EQ(Init(&spec, order, IPP_FFT_DIV_INV_BY_N, ippAlgHintNone, memory.data(), nullptr), ippStsNoErr);
    std::vector<Value> wave(static_cast<std::size_t>(size)), bins(wave.size()), back(wave.size());
    for (std::size_t i = 0; i < wave.size(); ++i) {
      const double turn = 2 * std::numbers::pi * static_cast<double>(i) / size;
      wave[i] = static_cast<Value>(0.25 + std::cos(3 * turn) + 2 * std::sin(5 * turn));
    }
    Forward(wave.data(), bins.data(), spec, work.data());
    if (size > 16) {
      EXPECT_NEAR(bins[0], 0.25 * size, tolerance * size);
      EXPECT_NEAR(bins[5], 0.5 * size, tolerance * size) << "real part of bin 3";
      EXPECT_NEAR(bins[10], -1.0 * size, tolerance * size) << "imaginary part of bin 5";
    }
    Inverse(bins.data(), back.data(), spec, work.data());
    for (std::size_t i = 0; i < wave.size(); ++i) ASSERT_NEAR(back[i], wave[i], tolerance * 10) << order;
  }
}

}  // namespace

TEST_F(SignalLibrary, TransformsForwardAndBack) {
  CheckTransform<float, IppsFFTSpec_R_32f, ippsFFTGetSize_R_32f, ippsFFTInit_R_32f, ippsFFTFwd_RToPack_32f,
                 ippsFFTInv_PackToR_32f>(1e-6);
  CheckTransform<double, IppsFFTSpec_R_64f, ippsFFTGetSize_R_64f, ippsFFTInit_R_64f, ippsFFTFwd_RToPack_64f,
                 ippsFFTInv_PackToR_64f>(1e-13);
  const float a[] = {2, 1, 2, 3}, b[] = {5, 3, 4, 6};
  float product[4];
  ippsMulPack_32f(a, b, product, 4);
  EXPECT_THAT(product, testing::ElementsAre(10, -5, 10, 18));
}

TEST_F(SignalLibrary, ComposesAndPremultipliesPixels) {
  Bytes white(8, 255), mixed(8);
  ippiAlphaCompC_8u_C4R(white.data(), 8, 100, white.data(), 8, 255, mixed.data(), 8, {2, 1}, ippAlphaOver);
  EXPECT_EQ(mixed, white) << "equal colors stay the same with any alpha";
  const Bytes red = {0, 0, 200, 255}, blue = {100, 0, 0, 255};
  ippiAlphaCompC_8u_C4R(red.data(), 4, 51, blue.data(), 4, 255, mixed.data(), 4, {1, 1}, ippAlphaOver);
  EXPECT_EQ(Bytes(mixed.begin(), mixed.begin() + 4), (Bytes{80, 0, 40, 255}));
  ippiAlphaCompC_8u_C4R(red.data(), 4, 51, blue.data(), 4, 255, mixed.data(), 4, {1, 1}, ippAlphaPlus);
  EXPECT_EQ(Bytes(mixed.begin(), mixed.begin() + 4), (Bytes{100, 0, 40, 255}));
  Bytes straight = {255, 100, 1, 128};
  ippiAlphaPremul_8u_AC4IR(straight.data(), 4, {1, 1});
  EXPECT_EQ(straight, (Bytes{128, 50, 1, 128}));
  const std::uint8_t amount[] = {10, 20, 30, 250};
  ippiAddC_8u_C4IRSfs(amount, straight.data(), 4, {1, 1}, 0);
  EXPECT_EQ(straight, (Bytes{138, 70, 31, 255}));
}

TEST_F(SignalLibrary, AddsBordersToAnImage) {
  const Bytes image = {1, 1, 1, 1, 2, 2, 2, 2};
  Bytes grown(4 * 4 * 3);
  auto firsts = [&] {
    Bytes values;
    for (std::size_t i = 0; i < grown.size(); i += 4) values.push_back(grown[i]);
    return values;
  };
  ippiCopyReplicateBorder_8u_C4R(image.data(), 8, {2, 1}, grown.data(), 16, {4, 3}, 1, 1);
  EXPECT_EQ(firsts(), (Bytes{1, 1, 2, 2, 1, 1, 2, 2, 1, 1, 2, 2}));
  const std::uint8_t nine[] = {9, 9, 9, 9};
  ippiCopyConstBorder_8u_C4R(image.data(), 8, {2, 1}, grown.data(), 16, {4, 3}, 1, 1, nine);
  EXPECT_EQ(firsts(), (Bytes{9, 9, 9, 9, 9, 1, 2, 9, 9, 9, 9, 9}));
}

TEST_F(SignalLibrary, AveragesBoxesInPlace) {
  Bytes image(7 * 5, 0);
  image[2 * 7 + 3] = 90;
  ippiFilterBox_8u_C1IR(image.data() + 7 + 1, 7, {5, 3}, {3, 3}, {1, 1});
  for (int y = 0; y < 5; ++y) {
    for (int x = 0; x < 7; ++x) {
      const bool near = x >= 2 && x <= 4 && y >= 1 && y <= 3;
      EXPECT_EQ(image[static_cast<std::size_t>(7 * y + x)], near ? 10 : 0) << x << " " << y;
    }
  }
  const Bytes pixels(4 * 9, 60);
  Bytes blurred(4 * 9), work(100);
  const std::uint8_t none[4] = {};
  ippiFilterBoxBorder_8u_C4R(pixels.data(), 12, blurred.data(), 12, {3, 3}, {3, 3}, ippBorderConst, none, work.data());
  EXPECT_EQ(blurred[0], 27) << "4 of 9 pixels";
  EXPECT_EQ(blurred[16], 60);
  ippiFilterBoxBorder_8u_C4R(pixels.data(), 12, blurred.data(), 12, {3, 3}, {3, 3}, ippBorderRepl, none, work.data());
  EXPECT_EQ(blurred, pixels);
}

TEST_F(SignalLibrary, ResizesWithEveryInterpolation) {
  auto resize = [](const Bytes& row, int width, int interpolation) {
    const int from = static_cast<int>(row.size());
    const double factor = static_cast<double>(width) / from;
    Bytes result(static_cast<std::size_t>(width), 77);
    ippiResizeSqrPixel_8u_C1R(row.data(), {from, 1}, from, {0, 0, from, 1}, result.data(), width, {0, 0, width, 1},
                              factor, 1, 0, 0, interpolation, nullptr);
    return result;
  };
  EXPECT_EQ(resize({10, 20, 30}, 6, IPPI_INTER_NN), (Bytes{10, 10, 20, 20, 30, 30}));
  EXPECT_EQ(resize({10, 20, 30, 50}, 2, IPPI_INTER_SUPER), (Bytes{15, 40}));
  EXPECT_EQ(resize({0, 90, 90}, 2, IPPI_INTER_SUPER), (Bytes{30, 90})) << "pixels are weighted by their coverage";
  EXPECT_EQ(resize({0, 80}, 4, IPPI_INTER_LINEAR), (Bytes{0, 20, 60, 80}));
  for (int interpolation : {IPPI_INTER_CUBIC, IPPI_INTER_LANCZOS, IPPI_INTER_SUPER}) {
    EXPECT_EQ(resize(Bytes(5, 200), 13, interpolation), Bytes(13, 200)) << interpolation;
    EXPECT_EQ(resize(Bytes(13, 200), 5, interpolation), Bytes(5, 200)) << interpolation;
  }
  const Bytes step = resize({0, 0, 0, 0, 200, 200, 200, 200}, 16, IPPI_INTER_LANCZOS);
  EXPECT_LT(step[7], 100);
  EXPECT_GT(step[8], 100);
  EXPECT_EQ(step[15], 200);
}

TEST_F(SignalLibrary, WarpsQuadrangles) {
  // Four pixels, rotated clockwise by 90 degrees.
  const Bytes image = {1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4};
  const double whole[4][2] = {{0, 0}, {2, 0}, {2, 2}, {0, 2}}, turned[4][2] = {{2, 0}, {2, 2}, {0, 2}, {0, 0}};
  for (auto warp : {ippiWarpAffineQuad_8u_C4R, ippiWarpPerspectiveQuad_8u_C4R}) {
    Bytes result(16);
    warp(image.data(), {2, 2}, 8, {0, 0, 2, 2}, whole, result.data(), 8, {0, 0, 2, 2}, turned, IPPI_INTER_LINEAR);
    EXPECT_EQ((Bytes{result[0], result[4], result[8], result[12]}), (Bytes{3, 1, 4, 2}));
  }
  Bytes clipped(16, 9);
  ippiWarpAffineQuad_8u_C4R(image.data(), {2, 2}, 8, {0, 0, 2, 2}, whole, clipped.data(), 8, {1, 0, 1, 2}, whole,
                            IPPI_INTER_CUBIC);
  EXPECT_EQ((Bytes{clipped[0], clipped[4], clipped[8], clipped[12]}), (Bytes{9, 2, 9, 4}));
}
