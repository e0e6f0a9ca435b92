/*
 * Checks controls that float in a window of their own, from placement and transparency to fading
 * and deferred closing. A test subclass paints a red frame, counts its paints and records its
 * destruction in a flag shared by its instances. Fades are stepped by hand with given times for
 * exact positions, or left to the timer. Controls are freed from the main loop after closing, so a
 * test has to run that loop before it expects them to be gone. A display test reads real screen
 * pixels, and a parameterized one saves pictures of the effects.
 */
#include <gmock/gmock.h>

#include "bindings/abi/GlyphFont.h"
#include "support/DisplayFixture.h"
#include "support/Sheet.h"
#include "support/ToolkitFixture.h"
#include "toolkit/forms/LayeredControls.h"
#include "toolkit/forms/WPForm.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

constexpr TPixel Red = 0xFFFF0000;
// Set by whichever instance is destroyed first, so it must be reset before a test looks for
// another destruction.
bool freed = false;

/// Draws a frame along its bounds.
template <class Base>
class TFrame : public Base {
 public:
  using Base::AdvanceFade;
  using Base::Layer;
  int Paints = 0;

  void Destroy() override {
    freed = true;
    Base::Destroy();
  }
  void Paint() override {
    ++Paints;
    // Clears to transparent first, so that nothing of an earlier image remains inside the frame.
    Layer().FillRectAlpha(Layer().BoundsRect(), 0);
    Layer().FrameRectAlpha(Layer().BoundsRect(), Red, 256, 2);
  }
};
using TFloating = TFrame<TThreadedLayeredControlEx>;

class Layered : public ToolkitTest {
 protected:
  void SetUp() override {
    ToolkitTest::SetUp();
    freed = false;
    control_ = New<TFloating>(Form);
  }
  /// Returns the window that shows the image.
  static TCustomWPForm* WindowOf(TComponent* control) {
    // The window is the first component the control owns, so call this when it exists, after
    // rendering has started. The result is null if that component is not a form.
    return dynamic_cast<TCustomWPForm*>(control->Components().front());
  }

  TFloating* control_ = nullptr;
};

}  // namespace

TEST_F(Layered, FloatsAboveEverything) {
  control_->SetBoundsRect({-40, 30, 60, 80});
  EXPECT_EQ(control_->Layer().BoundsRect(), (TRect{0, 0, 100, 50}));
  control_->Alpha = 100;
  control_->StartRendering();
  Settle();
  TCustomWPForm* window = WindowOf(control_);
  EXPECT_EQ(window->BoundsRect(), (TRect{-40, 30, 60, 80})) << "the window may leave the screen";
  EXPECT_EQ(window->AlphaBlendValue(), 100);
  EXPECT_FALSE(window->Active());
  const auto shown = TDIB::CreateDIB(100, 50);
  // Starts from opaque white, so that a zero pixel inside the frame proves that the transparency
  // was written.
  shown->FillRectAlpha(shown->BoundsRect(), 0xFFFFFFFF);
  PaintHostToDIB(window, *shown, 0, 0);
  EXPECT_EQ(shown->GetPixel(1, 1), Red);
  EXPECT_EQ(shown->GetPixel(50, 25), 0u) << "transparent inside the frame";

  // The rectangle is inverted, with a width of -10 and a height of -25, and is brought up to one
  // pixel each way.
  control_->SetBoundsRect({20, 30, 10, 5});
  EXPECT_EQ(control_->Bounds(), (TRect{20, 30, 21, 31}));
  const int paints = control_->Paints;
  control_->Alpha = 0;
  // An invisible control is repainted but keeps its place; with an alpha of 1 it follows the
  // cursor again.
  control_->MoveToCursor({7, 7});
  EXPECT_EQ(control_->Bounds(), (TRect{20, 30, 21, 31}));
  EXPECT_EQ(control_->Paints, paints + 1);
  control_->Alpha = 1;
  control_->MoveToCursor({7, 9});
  EXPECT_EQ(control_->Bounds().Left, GetCursorPos().X + 7);
  EXPECT_EQ(control_->Bounds().Top, GetCursorPos().Y + 9);
}

TEST_F(Layered, ClosesFromTheMainLoop) {
  control_->StartRendering();
  control_->Close();
  // A second request must be harmless while the first one is pending.
  control_->Close();
  EXPECT_FALSE(freed);
  Settle();
  EXPECT_TRUE(freed);

  freed = false;
  New<TFloating>(Form)->StartRendering();
  New<TFloating>(Form)->Close();
  // Destroys the controls together with their owner while a close request may still be waiting.
  // The loop run below must then not touch them.
  FreeAndNil(Form);
  EXPECT_TRUE(freed);
  Settle();
}

TEST_F(Layered, FadesFromTheCurrentState) {
  control_->SetVisible_Anim(true);
  EXPECT_EQ(control_->FadePos(), 1);
  control_->StartRendering();
  // Position 0 is fully shown and 1 is hidden. Showing takes 200 ms, so 2 steps of 16 ms give 1 -
  // 32 / 200 = 0.84.
  for (int i = 0; i < 2; ++i) control_->AdvanceFade(16);
  EXPECT_FLOAT_EQ(control_->FadePos(), 0.84f);
  control_->AdvanceFade(0);
  EXPECT_FLOAT_EQ(control_->FadePos(), 0.835f) << "a step takes at least 1 ms";
  control_->SetVisible_Anim(false);
  // Hiding takes 400 ms, half the speed of showing, so 2 ms add 0.005 to 0.835.
  control_->AdvanceFade(2);
  EXPECT_FLOAT_EQ(control_->FadePos(), 0.84f);
  control_->SetVisible_Anim(true);
  // 176 ms would cover 0.88, more than the 0.84 left, so the position stops at 0.
  for (int i = 0; i < 11; ++i) control_->AdvanceFade(16);
  EXPECT_EQ(control_->FadePos(), 0);
  control_->FadeSpeed = 2;
  control_->SetVisible_Anim(false);
  // At double speed 100 ms count as 200 of the 400 ms, which is half the way.
  control_->AdvanceFade(100);
  EXPECT_FLOAT_EQ(control_->FadePos(), 0.5f);
  EXPECT_TRUE(RunUntil([] { return freed; })) << "the timer completes the effect";
}

TEST_F(Layered, StaysUntilItMayClose) {
  class TKept : public TFloating {
   public:
    int Requests = 0;
    // Refuses twice and agrees the third time. Of the five steps below, the last two must not ask
    // again.
    bool RequestClose() override { return ++Requests > 2; }
  };
  auto* kept = New<TKept>(Form);
  kept->StartRendering();
  kept->SetVisible_Anim(false);
  for (int i = 0; i < 5; ++i) kept->AdvanceFade(400);
  EXPECT_EQ(kept->Requests, 3);
  EXPECT_EQ(kept->FadePos(), 1);
  // The main loop has not run since the close was agreed to, so the control still exists and can
  // be shown again.
  kept->SetVisible_Anim(true);
  kept->AdvanceFade(200);
  EXPECT_EQ(kept->FadePos(), 0);
  EXPECT_FALSE(freed);
}

/// Tests that run on a display without a compositor.
using DisplayedLayer = Displayed<Layered>;

TEST_F(DisplayedLayer, IsTransparentWithoutACompositor) {
  // Waits for the form to appear, since its color is the reference for what shows through the
  // layer.
  ASSERT_TRUE(RunUntil([] { return ScreenPixel(200, 150) != 0; }));
  // Screen pixels are compared without alpha, so it is masked out of the red.
  const std::uint32_t red = Red & 0xFFFFFF, form = ScreenPixel(200, 150);
  control_->StartRendering();
  for (const int left : {160, 180}) {
    control_->SetBoundsRect({left, 110, left + 80, 190});
    control_->Redraw();
    EXPECT_TRUE(RunUntil([=] { return ScreenPixel(left, 150) == red; }));
    EXPECT_TRUE(RunUntil([=] { return ScreenPixel(left + 40, 150) == form; }));
  }
  EXPECT_TRUE(RunUntil([=] { return ScreenPixel(160, 150) == form; })) << "the image has moved away";
}

/// Saves images of each effect at several stages, for visual inspection.
class LayeredPictures : public Layered, public ::testing::WithParamInterface<float> {};

TEST_P(LayeredPictures, Effects) {
  class TCard : public TFrame<TThreadedLayeredControlEx> {
   public:
    float Scale = 1;
    // Replaces the frame and does not count paints. Sizes follow the scale: at 1.5 the 96 PPI
    // become 144 and the corner radius of 8 becomes 12.
    void Paint() override {
      TDispMetrics metrics;
      metrics.SetSinglePPI(static_cast<int>(96 * Scale));
      TRect all = Layer().BoundsRect();
      Layer().FillRectAlpha(all, 0);
      Layer().FillRoundRect(all, metrics.ScaleFloor(8), 0xFF5A93D6, 256);
      const Owned<TQuickFont> font(New<TQuickFont>());
      font->SetName("P_Large");
      font->SetHeight(metrics.ScaleFloat(18));
      Layer().DrawTextRect(*font, u"Kick drum.wav", all, TextHCenter | TextVCenter, 0xFFFFFFFF);
    }
  };
  // The index is cast to the effect, so the names must stay in the order of the enumeration.
  constexpr const char16_t* names[] = {u"Fade", u"Zoom", u"ZoomSteep", u"TiltTop", u"TiltBottom"};
  constexpr float stages[] = {0, 0.1f, 0.25f, 0.5f, 0.75f, 0.95f};
  Sheet sheet("layer-effects", GetParam(), 1, 6 * 150 + 12, 80, std::size(names));
  for (int style = 0; style < 5; ++style) {
    sheet.Cell(names[style], [&](TDIB& image, TRect area) {
      int x = area.Left;
      for (const float stage : stages) {
        auto* card = New<TCard>(Form);
        card->Scale = GetParam();
        card->AnimStyle = static_cast<TLayerEffect>(style);
        card->SetBoundsRect({0, 0, sheet.S(140), sheet.S(50)});
        card->SetVisible_Anim(false);
        // A full hide lasts 400 ms, so a stage of 0.25 takes 100 ms. Stage 0 still advances by the
        // minimum of 1 ms.
        card->AdvanceFade(400 * stage);
        card->Redraw();
        // Copies the layer straight into the sheet, so no window has to be shown.
        card->Layer().DrawDIBAlpha(image, x, area.Top, card->Layer().BoundsRect(), 256);
        card->Free();
        x += sheet.S(150);
      }
    });
  }
}

INSTANTIATE_TEST_SUITE_P(AtScales, LayeredPictures, ::testing::Values(1.f, 1.5f, 2.f));
