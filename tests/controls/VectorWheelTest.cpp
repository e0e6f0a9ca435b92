/*
 * Checks that knobs and sliders paint within their repaint rectangles and turn pointer positions
 * into the right values. The painting tests give each control a random style, and ForEachState
 * repaints it at three values, lit and unlit, into an image with a margin where stray pixels are
 * found. The other tests send mouse events or read the layout, with sizes that let the expected
 * values be worked out from pixels.
 */
#include <gmock/gmock.h>

#include "controls/VectorSlider.h"
#include "controls/VectorWheel.h"
#include "runtime/Scope.h"
#include "support/ToolkitFixture.h"
#include "toolkit/look/UISettings.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class VectorControls : public ToolkitTest {
 protected:
  void SetUp() override {
    ToolkitTest::SetUp();
    Host->SetBounds(0, 0, 300, 200);
  }

  /// Returns whether the difference is visible.
  static bool Differs(TPixel a, TPixel b) {
    // Compares the three lower bytes and leaves out the top one, alpha. Differences up to 6 per
    // byte pass as invisible.
    for (const int shift : {0, 8, 16}) {
      if (std::abs(int(a >> shift & 0xFF) - int(b >> shift & 0xFF)) > 6) return true;
    }
    return false;
  }

  /// Checks that the control only draws inside its repaint rectangle.
  static void ExpectPaintsInsideRepaintRect(TQuickGraphicControl* control) {
    constexpr int around = 60;
    constexpr TPixel paper = 0xFF405060;
    const int width = control->Width() + 2 * around, height = control->Height() + 2 * around;
    const auto image = TDIB::CreateDIB(width, height);
    image->FillRectAlpha(image->BoundsRect(), paper);
    // Puts the control's corner at 0, 0 and the margin at negative coordinates. For a control 20
    // pixels wide, x then runs from -60 to 79.
    image->OffsetOrigin(around, around);
    control->QuickCanvas().BeginPaint(*image);
    control->PaintBackground();
    control->QuickCanvas().EndPaint();
    const TRect covered = control->GetRepaintRect();
    for (int y = -around; y < height - around; ++y) {
      for (int x = -around; x < width - around; ++x) {
        // FAIL leaves this function at the first stray pixel but not the calling test, which
        // therefore asks HasFailure.
        if (!covered.Contains({x, y}) && Differs(image->GetPixel(x, y), paper))
          FAIL() << "at " << x << ", " << y << " outside of " << covered.Left << ", " << covered.Top << ", "
                 << covered.Right << ", " << covered.Bottom;
      }
    }
  }
};

/// Calls `check` at both ends and in between, with the control lit and not lit.
template <class T, class Check>
void ForEachState(T* control, Check check) {
  const During still(FancyAnimationsLevel, 0);
  for (const bool lit : {false, true}) {
    control->SetFXActive(lit);
    for (const int value : {0, 37, 100}) {
      control->SetValueEx(value, false, false);
      check();
    }
  }
}

}  // namespace

TEST_F(VectorControls, KnobsPaintOnlyInsideTheirRepaintRect) {
  for (int i = 0; i < 150 && !HasFailure(); ++i) {
    // 40 and 37 have no common factor, so no two of the 150 knobs have the same width and height.
    // They are 20 to 59 pixels wide and 20 to 56 high.
    auto* knob = Add<TVectorWheel>({0, 0, 20 + i % 40, 20 + i % 37});
    knob->SetRange(0, 100);
    knob->SetDefaultValue(50);
    knob->SetOptions(i % 3 ? wwPause : wwPause | wwRulerPauses);
    knob->RandomizeStyle();
    EXPECT_NE(knob->RailStyle, VWR_None);
    EXPECT_GE(knob->CapStyle, VWC_SoftBump);
    ForEachState(knob, [&] { ExpectPaintsInsideRepaintRect(knob); });
    // The style is random, so the number of the round would not be enough to identify a failing
    // knob.
    if (HasFailure()) {
      ADD_FAILURE() << "rail " << int(knob->RailStyle) << " gear " << int(knob->GearStyle()) << " cap "
                    << int(knob->CapStyle) << " pointer " << int(knob->PointerStyle) << " pauses "
                    << int(knob->PauseStepStyle) << " texture " << int(knob->GearTexture) << " dent " << knob->DentSize
                    << " more " << knob->PointerDentSize;
    }
    knob->Free();
  }
}

TEST_F(VectorControls, SlidersPaintOnlyInsideTheirRepaintRect) {
  for (int i = 0; i < 150 && !HasFailure(); ++i) {
    const int across = 20 + i % 20, along = 60 + i % 37;
    auto* slider = Add<TVectorSlider>(i % 2 ? TRect{0, 0, across, along} : TRect{0, 0, along, across});
    slider->SetOrientation(i % 2 ? trVertical : trHorizontal);
    slider->SetRange(0, 100);
    slider->SetOptions(i % 3 ? wwRulerPauses : wwAutoSize);
    slider->RandomizeStyle();
    ForEachState(slider, [&] { ExpectPaintsInsideRepaintRect(slider); });
    if (HasFailure()) {
      ADD_FAILURE() << "rail " << int(slider->RailStyle) << " ruler " << int(slider->RulerStyle) << " handle "
                    << int(slider->HandleStyle()) << " pointer " << int(slider->PointerStyle()) << " pauses "
                    << int(slider->PauseStepStyle) << " pan " << slider->RulerPan << " size " << slider->HandleSize()
                    << " upright " << i % 2;
    }
    slider->Free();
  }
}

TEST_F(VectorControls, ARightClickTurnsAKnobToThePointer) {
  auto* knob = Add<TVectorWheel>({0, 0, 101, 101});
  // The size is odd, so pixel 50, 50 is the exact center. Straight up gives 50, and left and right
  // mirror each other: 21 + 79 = 100.
  knob->SetRange(0, 100);
  struct Case {
    int X, Y, Value;
  };
  // In the gap at the bottom, the nearer end is selected.
  for (const auto& [x, y, value] :
       {Case{50, 10, 50}, Case{10, 50, 21}, Case{90, 50, 79}, Case{47, 90, 0}, Case{53, 90, 100}}) {
    Click(Form, x, y, 1);
    EXPECT_EQ(knob->Value(), value);
  }
  // The value is still 100 from the last case; a click that took effect would make it 50.
  knob->SetOptions(wwNoRightClick);
  Click(Form, 50, 10, 1);
  EXPECT_EQ(knob->Value(), 100);
}

TEST_F(VectorControls, PreciseHitTestsOfKnobsAreRound) {
  auto* knob = Add<TVectorWheel>({0, 0, 60, 60});
  knob->SetPreciseHitTest(true);
  EXPECT_EQ(Host->ControlAtPos({30, 1}, false), knob);
  // 3, 3 is about 38 pixels from the center and so outside the circle with radius 30, but inside
  // the square.
  EXPECT_EQ(Host->ControlAtPos({3, 3}, false), nullptr);
  knob->SetPreciseHitTest(false);
  EXPECT_EQ(Host->ControlAtPos({3, 3}, false), knob);
}

TEST_F(VectorControls, TheHandleStaysInsideTheSlider) {
  auto* slider = Add<TVectorSlider>({0, 0, 40, 100});
  const TSliderLayout l = slider->GetLayout();
  // The handle reaches 14 pixels up and 16 pixels down from its position. These 30 pixels leave 70
  // of the 100 for its travel, from 84 to 14.
  EXPECT_EQ(l.Start, 84);
  EXPECT_EQ(l.At(1), 14);
  EXPECT_EQ(l.At(0) + l.HandleBottom, 100);
  EXPECT_EQ(l.At(1) + l.HandleTop, 0);
}

TEST_F(VectorControls, ARightClickMovesTheHandleToThePointer) {
  for (const bool upright : {true, false}) {
    auto* slider = Add<TVectorSlider>(upright ? TRect{0, 0, 40, 100} : TRect{0, 0, 100, 40});
    slider->SetOrientation(upright ? trVertical : trHorizontal);
    // The travel is 70 pixels, so a pixel is one step. Upright, a press at 50 is y = 49, and 84 -
    // 49 = 35.
    slider->SetRange(0, 70);
    slider->MoveSpeed = 16;
    const auto at = [&](int along) { return upright ? TPoint{20, 99 - along} : TPoint{along, 20}; };
    const auto mouse = [&](std::int64_t action, int along) {
      Mouse(Form, action, at(along).X, at(along).Y, 1, action == MouseAction::Up ? 0 : MouseFlag::Right);
    };
    mouse(MouseAction::Down, 50);
    EXPECT_EQ(slider->Value(), 35);
    mouse(MouseAction::Move, 60);
    EXPECT_EQ(slider->Value(), 45) << "the drag continues from there";
    mouse(MouseAction::Up, 60);
    EXPECT_EQ(GetCursorPos(), Form->ClientToScreen(at(60)));
    slider->Free();
  }
}

TEST_F(VectorControls, APressBesideTheHandleMovesItToThePointer) {
  for (const bool across : {false, true}) {
    auto* slider = Add<TVectorSlider>({0, 0, 40, 100});
    slider->SetRange(0, 20);
    slider->SetOptions(across ? wwSliderIncMode | wwFlipOrientation : wwSliderIncMode);
    slider->MoveSpeed = 16;
    // Upright, y = 40 is 44 of 70 pixels from the start at 84, and 44 / 70 * 20 = 12.6 rounds to
    // 13.
    const TPoint at = across ? TPoint{23, 90} : TPoint{20, 40};  // both are equally far from the ends
    Mouse(Form, MouseAction::Move, at.X, at.Y);
    Mouse(Form, MouseAction::Down, at.X, at.Y, 0, MouseFlag::Left);
    EXPECT_TRUE(RunUntil([&] { return slider->Value() >= 13; }));
    // A handle that ran past the pointer would show only after more time.
    RunFor(std::chrono::milliseconds(200));
    EXPECT_EQ(slider->Value(), 13) << "stops under the pointer";
    Mouse(Form, MouseAction::Up, at.X, at.Y);
    slider->Free();
  }
}

TEST_F(VectorControls, FitsTheLengthOfTheSliderToTheRuler) {
  auto* slider = Add<TVectorSlider>({0, 0, 40, 107});
  slider->SetOptions(wwAutoSize);
  slider->SetRulerSteps(4, 4);
  // Travel is negative because an upright slider counts toward the top. Four by four steps make 16
  // intervals of 5 pixels, 80 together.
  const auto length = -slider->GetLayout().Travel;
  EXPECT_EQ(length, 80);
  const TRect bounds = slider->BoundsRect();
  slider->SetRulerSteps(4, 4);
  EXPECT_EQ(slider->BoundsRect(), bounds);
  // 400 intervals on 80 pixels leave less than a pixel for each, so the length is kept.
  slider->SetRulerSteps(20, 20);
  EXPECT_EQ(slider->BoundsRect(), bounds) << "more marks than pixels";
}
