/*
 * Checks display scaling, animation timing, scaled cursors and the image clipboard. The plain
 * tests work on metrics objects and global settings alone, while the WithScreen fixture starts the
 * window framework once for its whole suite. Several settings are globals shared by the tests,
 * such as SmoothingFactor, the GUI scale and the input device type, so tests put back what they
 * change for later ones.
 */
#include <gtest/gtest.h>

#include <chrono>

#include "bindings/SignalLibrary.h"
#include "raster/DIB.h"
#include "runtime/Scope.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/Cursors.h"
#include "toolkit/look/DispMetrics.h"
#include "toolkit/look/Look.h"
#include "toolkit/look/TouchTools.h"
#include "toolkit/look/UISettings.h"
#include "window/Application.h"
#include "window/Framework.h"
#include "window/MouseHelp.h"
#include "window/Screen.h"

namespace meshlo {
namespace {

TEST(DispMetrics, SnapsToQuartersAndHalves) {
  // Scales come in quarters between 1 and 4. Both 108 and 132 lie exactly between two quarters:
  // 108 / 96 = 1.125 goes down to 1, but 132 / 96 = 1.375 goes up to 1.5.
  const std::pair<int, float> scales[] = {{50, 1},      {108, 1},   {110, 1.25f}, {132, 1.5f},
                                          {168, 1.75f}, {200, 2.f}, {300, 3},     {1000, 4}};
  for (const auto& [ppi, scale] : scales) {
    TDispMetrics metrics;
    metrics.SetSinglePPI(ppi);
    EXPECT_EQ(metrics.Scale, scale) << ppi;
    EXPECT_EQ(metrics.GraphicsPPI, 96 * scale);
  }
}

TEST(DispMetrics, RoundsLengthsDown) {
  TDispMetrics metrics;
  metrics.SetPPI(120, 144);
  // 120 PPI is a scale of 1.25, so 7.5 becomes 9.375 and then 9. The floor also applies below
  // zero: -1 becomes -1.25 and then -2. Text uses the second PPI, 144: 3 * 1.5 = 4.5 gives 4.
  EXPECT_EQ(metrics.ScaleFloor(7.5f), 9);
  EXPECT_EQ(metrics.ScaleFloor(10), 12);
  EXPECT_EQ(metrics.ScaleFloor(-1), -2);
  EXPECT_EQ(metrics.ScaleFloor(8), 10);
  EXPECT_EQ(metrics.ScaleTextFloor(3), 4);
  EXPECT_EQ(ScaledTwoPixels, 3);
}

TEST(DispMetrics, LinesFollowTheScaleIfTheFlagIsSet) {
  for (const auto& [flags, width] : {std::pair{0, 1}, std::pair{1, 2}}) {
    PPIFlags = flags;
    TDispMetrics metrics;
    metrics.SetSinglePPI(192);
    EXPECT_EQ(metrics.LineWidth, width);
    EXPECT_EQ(metrics.ThinLineWidth, 1);
  }
}

TEST(AnimationTimer, SmoothingReachesOnePercentInTime) {
  SmoothingFactor = 128;
  SetAnimationInterval(16);
  EXPECT_NEAR(AnimationSmoothing, 0.41, 0.005);
  EXPECT_EQ(AnimationDecay(0), 0);
  EXPECT_NEAR(AnimationDecay(16), 0.01, 1e-6);
  // A factor of 0 turns smoothing off, so one step covers the whole distance.
  SmoothingFactor = 0;
  SetAnimationInterval(16);
  EXPECT_EQ(AnimationSmoothing, 1);
  SmoothingFactor = 128;
  EXPECT_FALSE(RemoveAnimationsOf(this));
}

/// Starts the window framework on the platform without a display.
class WithScreen : public testing::Test {
 protected:
  // The look needs the window framework, which needs the signal library, so the chain stops at the
  // first failure.
  static void SetUpTestSuite() { ASSERT_TRUE(StartSignalLibrary() && StartWindowFramework() && StartLook()); }
  static void TearDownTestSuite() {
    EndLook();
    EndWindowFramework();
  }
};

TEST_F(WithScreen, FailingAnimationsKeepRunning) {
  struct Failing {
    int Calls = 0, Reports = 0;
    static void Step(void* self) {
      ++static_cast<Failing*>(self)->Calls;
      // The exception must reach OnException without ending the animation, so calls and reports
      // stay equal.
      throw Exception("no");
    }
    void CountReport(TObject*, const Exception&) { ++Reports; }
  } failing;
  Application->OnException = On<&Failing::CountReport>(&failing);
  EXPECT_TRUE(RegisterAnimation(Failing::Step, &failing));
  // The deadline turns an animation that has stopped into a failure instead of an endless loop.
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  while (failing.Calls < 3 && std::chrono::steady_clock::now() < end) Application->ProcessMessages();
  EXPECT_EQ(failing.Calls, 3);
  EXPECT_EQ(failing.Reports, 3);
  // Both the animation and the handler point to a local object, so they must be gone before it is.
  EXPECT_TRUE(RemoveAnimationsOf(&failing));
  Application->OnException = nullptr;
}

TEST_F(WithScreen, LimitsTheScaleToTheDesktop) {
  // This PPI leaves the desktop at least 512 unscaled units high. A height of 1080 gives 202,
  // which snaps to a scale of 2.
  const int limit = Screen->DesktopRect().Height() * 96 / 512;
  ApplyGUIScale(1000, 0, 0, 150, 0);
  TDispMetrics expected;
  expected.SetSinglePPI(limit);
  EXPECT_EQ(DefaultDispMetrics->Scale, expected.Scale);
  EXPECT_EQ(WholeDispMetrics->Scale, 2);
  EXPECT_FALSE(DispMetricsNotice.empty());
  ApplyGUIScale(0, 0, 0, 0, 0);
  EXPECT_EQ(DefaultDispMetrics->Scale, 1);
}

TEST_F(WithScreen, RegistersCursorsByTheirIds) {
  const BridgeHandle hand = Screen->GetCursors(-21), pointer = Screen->GetCursors(0);
  EXPECT_NE(hand, nullptr);
  EXPECT_NE(hand, pointer);
  EXPECT_NE(Screen->GetCursors(209), pointer);
  const BridgeHandle loose = CreateFontCursor(u'Z', MaxInt, CursorWhite);
  EXPECT_NE(loose, nullptr);
  EXPECT_EQ(Screen->GetCursors(0), pointer);
  SetInputDeviceType(1);
  EXPECT_NE(Screen->GetCursors(0), nullptr);
  SetInputDeviceType(0);
}

TEST_F(WithScreen, KeepsTheArrowCursorWithFancyAnimations) {
  for (const auto& [level, cursor] : {std::pair{2, 213}, std::pair{3, int{crArrow}}}) {
    const During fancy(FancyAnimationsLevel, level);
    BeginWaitCursor();
    EXPECT_EQ(Screen->Cursor(), cursor);
    EndWaitCursor();
  }
}

TEST_F(WithScreen, CopiesImagesThroughTheClipboard) {
  auto image = TDIB::CreateDIB(7, 3);
  // The colour bytes all differ, so swapped channels would show, and the pixel read back is the
  // last one of the last row.
  image->FillRectAlpha(image->BoundsRect(), 0xFF123456);
  ASSERT_TRUE(image->CopyToClipboard());
  Owned<TDIB> pasted(New<TDIB>());
  ASSERT_TRUE(pasted->PasteFromClipboard());
  EXPECT_EQ(pasted->GetWidth(), 7);
  EXPECT_EQ(pasted->GetPixel(6, 2), 0xFF123456u);
}

}  // namespace
}  // namespace meshlo
