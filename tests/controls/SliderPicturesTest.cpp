/*
 * Draws sliders and digit wheels in many styles into picture sheets, one sheet per group and
 * scale. Each test walks through enum values by number, and a cell gets its caption from a name
 * table that uses the same index. Slider applies common settings, lets the caller change them and
 * sets the value last, so cells differ only in what they are meant to show. The last argument of a
 * Sheet is its number of cells and has to match what the loops produce.
 */
#include "controls/VectorDigiWheel.h"
#include "controls/VectorSlider.h"
#include "runtime/Scope.h"
#include "support/ControlPictures.h"
#include "toolkit/look/UISettings.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class SliderPictures : public ControlPictures {
 protected:
  /// Adds a slider with a value of `value` / 100.
  template <class Prepare>
  void Slider(Sheet& sheet, StringView caption, TPoint size, int value, Prepare prepare) {
    Cell<TVectorSlider>(sheet, caption, size, [&](TVectorSlider& slider) {
      slider.SetRange(0, 100);
      // A square size counts as vertical.
      slider.SetOrientation(size.X > size.Y ? trHorizontal : trVertical);
      slider.SetRailColor(0x8C7C6C);
      slider.SetFillColor(0x30A8FF);
      slider.SetHandleSize(sheet.S(24));
      slider.RailSize = sheet.S(4);
      slider.RailPressedSize = sheet.S(4);
      slider.SetOptions(0);
      // Runs after the defaults, so it can override or scale them, and before Loaded and the
      // value, so these see the final setup.
      prepare(slider);
      slider.Loaded();
      slider.SetValueEx(value, false, false);
    });
  }
  static void LightUp(TCustomWheel& wheel) {
    // With animations off for this scope, the active look is there at once and the picture does
    // not catch it halfway.
    const During still(FancyAnimationsLevel, 0);
    wheel.SetFXActive(true);
  }
};

template <class Enum>
constexpr Enum At(int i) {
  // The value is not checked, so callers must stay within the range of the enum.
  return static_cast<Enum>(i);
}

// The order must follow the enum, since the style value is the index. "none" fills index 0
// although the loop below starts at the classic handle.
constexpr const char16_t* HandleNames[] = {u"none", u"classic", u"classic alt", u"chromed",   u"mixer",   u"flat",
                                           u"bump", u"chrome",  u"chrome 2",    u"simple eq", u"point up"};
constexpr const char16_t* PointerNames[] = {u"none",      u"carved",  u"full carved", u"carved 2", u"band",
                                            u"full band", u"opening", u"opening 2",   u"dots",     u"grid",
                                            u"holes",     u"line",    u"c dots"};

}  // namespace

TEST_P(SliderPictures, HandlesAndPointers) {
  for (const bool upright : {true, false}) {
    const TPoint size = upright ? TPoint{30, 80} : TPoint{80, 30};
    // A row of 13 pointer styles for each of the 10 handle styles makes 130 cells.
    Sheet sheet(upright ? "sliders" : "sliders-horizontal", GetParam(), 13, size.X + 24, size.Y + 26, 13 * 10);
    for (int handle = VSH_Classic; handle <= VSH_PointUp; ++handle) {
      for (int pointer = 0; pointer < 13; ++pointer) {
        // The first cell of a row names the handle, the others name the pointer. The values run
        // from 10 to 10 + 6 * 12 = 82, so the handles move along the row.
        Slider(sheet, pointer == 0 ? HandleNames[handle] : PointerNames[pointer], size, 10 + 6 * pointer,
               [&](TVectorSlider& slider) {
                 slider.SetHandleStyle(At<TVectorSliderHandleStyle>(handle));
                 slider.SetPointerStyle(At<TVectorSliderPointerStyle>(pointer));
                 slider.RulerStyle = VSRU_None;
                 slider.HandleSizeAspect = 0.75f;
                 slider.HandlePinch = 0.1f;
                 slider.HandleCornerSize = 0.12f;
                 // The two openings and the line are drawn in their active state.
                 if (pointer == 6 || pointer == 7 || pointer == 11) LightUp(slider);
               });
      }
    }
  }
}

TEST_P(SliderPictures, RailsAndRulers) {
  constexpr const char16_t* rails[] = {u"no rail", u"line", u"gauge", u"alt gauge", u"carved", u"dark", u"dark alt"};
  constexpr const char16_t* rulers[] = {u"no ruler", u"transparent", u"in", u"out", u"inter in", u"inter out"};
  constexpr const char16_t* pauses[] = {u"in ruler", u"none", u"dot", u"bar", u"ruler", u"horse shoe"};
  for (const bool upright : {true, false}) {
    const TPoint size = upright ? TPoint{40, 120} : TPoint{120, 40};
    // The 28 cells are 7 rails, 6 rulers, 6 pauses, 4 pans and 5 single cases. Upright sliders are
    // narrow and fill two rows of 14, horizontal ones four rows of 7.
    Sheet sheet(upright ? "slider-rails" : "slider-rails-horizontal", GetParam(), upright ? 14 : 7, size.X + 30,
                size.Y + 34, 28);
    const auto knob = [](TVectorSlider& slider) {
      slider.SetHandleStyle(VSH_SoftBumpKnob);
      // Replaces the handle size of 24 set by Slider and scales with the metrics of the control
      // itself.
      slider.SetHandleSize(slider.DispMetrics().ScaleFloor(16));
      slider.SetRulerSteps(4, 4);
    };
    for (int i = 0; i < 7; ++i) {
      Slider(sheet, rails[i], size, 65, [&](TVectorSlider& slider) {
        knob(slider);
        slider.RailStyle = At<TVectorSliderRailStyle>(i);
      });
    }
    for (int i = 0; i < 6; ++i) {
      Slider(sheet, rulers[i], size, 65, [&](TVectorSlider& slider) {
        knob(slider);
        slider.RulerStyle = At<TVectorSliderRulerStyle>(i);
        slider.VectorOptions |= vwFillRuler;
      });
    }
    for (int i = 0; i < 6; ++i) {
      // 50 is the middle of the range from 0 to 100, so the handle of these centered sliders sits
      // in the center.
      Slider(sheet, pauses[i], size, 50, [&](TVectorSlider& slider) {
        knob(slider);
        slider.PauseStepStyle = At<TVectorSliderPauseStepStyle>(i);
        // SetOptions replaces the options, while the |= on VectorOptions in other cells keeps the
        // flags that are already set.
        slider.SetOptions(wwRulerPauses | wwCentered);
      });
    }
    for (const float pan : {-1.0f, -0.5f, 0.5f, 1.0f}) {
      Slider(sheet, u"pan", size, 30, [&](TVectorSlider& slider) {
        knob(slider);
        slider.RulerPan = pan;
      });
    }
    Slider(sheet, u"from the end", size, 65, [&](TVectorSlider& slider) { slider.SetOptions(wwRight | wwAutoSize); });
    Slider(sheet, u"disabled", size, 65, [&](TVectorSlider& slider) { slider.SetOptions(wwShowDisabled); });
    Slider(sheet, u"reflection", size, 65, [&](TVectorSlider& slider) {
      slider.SetHandleStyle(VSH_Mixer);
      slider.VectorOptions |= vwReflection;
      slider.HandlePinch = 0.1f;
      // Doubles the size that Slider has already scaled, so no further scaling is needed.
      slider.RailSize *= 2;
    });
    // Changes nothing, so the cell shows the common settings alone and serves for comparison.
    Slider(sheet, u"as it comes", size, 65, [&](TVectorSlider&) {});
    Slider(sheet, u"pressed", size, 65, [&](TVectorSlider& slider) {
      slider.SetHandlePressedColor(0x4060C0);
      // Makes the pressed rail twice as thick as the normal one, as both start out equal.
      slider.RailPressedSize *= 2;
      LightUp(slider);
    });
  }
}

TEST_P(SliderPictures, DigitWheels) {
  // Two states, three arrow styles and four wheel styles make 24 cells, in three rows of 8.
  Sheet sheet("digit-wheels", GetParam(), 8, 70, 44, 24);
  constexpr const char16_t* styles[] = {u"default", u"simple", u"transparent", u"outline"};
  for (const bool pressed : {false, true}) {
    for (int arrows = VDWA_None; arrows <= VDWA_Hollow; ++arrows) {
      for (int style = 0; style < 4; ++style) {
        Cell<TVectorDigiWheel>(sheet, styles[style], {46, 17}, [&](TVectorDigiWheel& wheel) {
          wheel.SetRange(0, 255);
          wheel.SetColor(0x5A4C40);
          wheel.BorderStyleEx = bsxSingle;
          wheel.Style = At<TVectorDigiWheelStyle>(style);
          wheel.ArrowStyle = At<TVectorDigiWheelArrowStyle>(arrows);
          wheel.ArrowGutter = sheet.S(9);
          // Centers the second style and aligns the third to the left; the first and last are
          // aligned to the right.
          wheel.TextAlign = style == 1 ? ttaCenter : style == 2 ? ttaLeft : ttaRight;
          // The outline style gets 128 as its null value, which is also the value set next, so its
          // cell shows the null state. For the others -1 lies outside 0 to 255 and cannot match.
          wheel.SetNullValue(style == 3 ? 128 : -1);
          wheel.SetValue(128);
          if (pressed) LightUp(wheel);
        });
      }
    }
  }
}

// These parameters are the scale factors themselves, not multiples of 96 as in the dialog tests.
INSTANTIATE_TEST_SUITE_P(Scales, SliderPictures, ::testing::Values(1.f, 1.5f, 2.f));
