/*
 * Fills sheets with knobs and varies style, value and state from cell to cell. A test passes Knob
 * a lambda that sets up one new control. The name arrays follow the order of the enums, since the
 * same loop index selects the caption and the style. A new style therefore needs a new name, a
 * higher loop bound and a larger cell count for its sheet.
 */
#include "controls/VectorWheel.h"
#include "runtime/Scope.h"
#include "support/ControlPictures.h"
#include "toolkit/look/UISettings.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class KnobPictures : public ControlPictures {
 protected:
  /// Adds a knob with a value of `value` / 100.
  template <class Prepare>
  void Knob(Sheet& sheet, StringView caption, int size, int value, Prepare prepare) {
    Cell<TVectorWheel>(sheet, caption, {size, size}, [&](TVectorWheel& knob) {
      knob.SetRange(0, 100);
      knob.SetBodyColor(0x8C7C6C);
      // The styles are set before Loaded, so that it sees the final setup. The value comes last,
      // when the range is known.
      prepare(knob);
      knob.Loaded();
      knob.SetValueEx(value, false, false);
    });
  }
};

/// Shows the wheel as it looks while it is held.
void LightUp(TCustomWheel& wheel) {
  // Animations are off just for this call, so that the held look is not caught halfway through a
  // fade.
  const During still(FancyAnimationsLevel, 0);
  wheel.SetFXActive(true);
}

template <class Enum>
constexpr Enum At(int i) {
  // The cast is not checked, so callers must keep i within the values of the enum.
  return static_cast<Enum>(i);
}

}  // namespace

TEST_P(KnobPictures, Rails) {
  constexpr const char16_t* names[] = {u"none",       u"ruler in", u"ruler out", u"inter fill in",
                                       u"inter fill", u"solid in", u"solid out", u"gauge",
                                       u"flat gauge", u"line",     u"pellix",    u"line start end"};
  constexpr int values[] = {0, 30, 75, 100};
  // Six rows of 12: one for each of the four values, then the full circles and the centred knobs.
  Sheet sheet("knob-rails", GetParam(), 12, 64, 74, 12 * 6);
  for (const int value : values) {
    for (int i = 0; i < 12; ++i) {
      Knob(sheet, names[i], 45, value, [&](TVectorWheel& knob) {
        knob.RailStyle = At<TVectorWheelRailStyle>(i);
        knob.VectorOptions |= vwFillRuler;
        // The two gauge rails keep the default gear size.
        if (i != VWR_Gauge && i != VWR_FlatGauge) knob.GearSize = 0.8f;
      });
    }
  }
  for (int i = 0; i < 12; ++i) {
    Knob(sheet, u"full circle", 45, 30, [&](TVectorWheel& knob) {
      knob.RailStyle = At<TVectorWheelRailStyle>(i);
      // Equal start and end angles turn the rail into a full circle.
      knob.StartAngle = knob.EndAngle;
      knob.SetOptions(wwEndless);
      knob.GearSize = 0.8f;
    });
  }
  for (int i = 0; i < 12; ++i) {
    Knob(sheet, u"centred", 25, 70, [&](TVectorWheel& knob) {
      knob.RailStyle = At<TVectorWheelRailStyle>(i);
      knob.SetOptions(wwCentered);
      knob.VectorOptions |= vwFillRuler;
      knob.GearSize = 0.8f;
    });
  }
}

TEST_P(KnobPictures, Gears) {
  constexpr const char16_t* names[] = {u"glossy", u"alt glossy", u"bright", u"hard", u"smooth", u"mid",
                                       u"linear", u"under",      u"glass",  u"glow", u"plain",  u"bevelled"};
  // The 72 cells hold two states, three gear styles and 12 textures.
  Sheet sheet("knob-gears", GetParam(), 12, 84, 90, 12 * 6);
  for (const bool pressed : {false, true}) {
    for (int gear = VWG_Smooth; gear <= VWG_Dented; ++gear) {
      for (int i = 0; i < 12; ++i) {
        Knob(sheet, names[i], 61, 25, [&](TVectorWheel& knob) {
          knob.RailStyle = VWR_Line;
          knob.SetGearStyle(At<TVectorWheelGearStyle>(gear));
          knob.GearTexture = At<TVectorWheelGearTexture>(i);
          knob.CapSize = 0.85f;
          knob.GearSize = 1;
          // Odd textures get a pointer dent of size 1, even ones get none.
          knob.PointerDentSize = i % 2;
          if (pressed) LightUp(knob);
        });
      }
    }
  }
}

TEST_P(KnobPictures, Caps) {
  constexpr const char16_t* names[] = {
      u"none",     u"nothing",  u"soft bump", u"soft bump 2", u"bump in",     u"bump out",    u"hole",
      u"g chrome", u"softer",   u"bevelled",  u"glow",        u"glass",       u"outline",     u"chrome",
      u"chrome 2", u"chrome 3", u"chrome 4",  u"chrome 5",    u"chrome 6",    u"colour ring", u"LED ring",
      u"pellix",   u"flat",     u"double",    u"retro",       u"chrome bump", u"retro square"};
  // Two gears, two values and 28 cells make 112. There are just 27 names: the last cell, i = 27,
  // shows a disabled knob and must not index the array or be cast to a cap style.
  Sheet sheet("knob-caps", GetParam(), 14, 74, 80, 28 * 4);
  for (const int gear : {VWG_None, VWG_Smooth}) {
    for (const int value : {20, 80}) {
      for (int i = 0; i < 28; ++i) {
        Knob(sheet, i < 27 ? names[i] : u"disabled", 57, value, [&](TVectorWheel& knob) {
          knob.SetGearStyle(At<TVectorWheelGearStyle>(gear));
          knob.CapStyle = i < 27 ? At<TVectorWheelCapStyle>(i) : VWC_SoftBump;
          if (i == 27) knob.SetOptions(wwShowDisabled);
        });
      }
    }
  }
}

TEST_P(KnobPictures, PointersAndPauses) {
  constexpr const char16_t* names[] = {u"none",    u"dot",      u"glow dot", u"short",  u"long",
                                       u"longest", u"bevelled", u"hole",     u"pellix", u"medium"};
  constexpr const char16_t* pauses[] = {u"in ruler", u"none", u"dot", u"arc", u"arrow", u"ruler"};
  // Ten pointers on plain knobs, ten with a gear, twenty with two kinds of cap and six pauses make
  // 46.
  Sheet sheet("knob-pointers", GetParam(), 10, 84, 90, 10 * 4 + 6);
  for (int i = 0; i < 10; ++i) {
    Knob(sheet, names[i], 61, 30, [&](TVectorWheel& knob) {
      knob.PointerStyle = At<TVectorWheelPointerStyle>(i);
      if (i == VWP_LongLinePellix) knob.CapStyle = VWC_BevelledPellix;
    });
  }
  for (int i = 0; i < 10; ++i) {
    Knob(sheet, names[i], 61, 30, [&](TVectorWheel& knob) {
      knob.PointerStyle = At<TVectorWheelPointerStyle>(i);
      knob.SetGearStyle(VWG_Smooth);
      knob.CapSize = 0.8f;
    });
  }
  for (int i = 0; i < 20; ++i) {
    Knob(sheet, names[i % 10], 61, 30, [&](TVectorWheel& knob) {
      // The index runs through the ten pointers twice, once for each cap style.
      knob.PointerStyle = At<TVectorWheelPointerStyle>(i % 10);
      knob.CapStyle = i < 10 ? VWC_SoftBumpDbl : VWC_Bevelled;
    });
  }
  for (int i = 0; i < 6; ++i) {
    Knob(sheet, pauses[i], 51, 50, [&](TVectorWheel& knob) {
      knob.PauseStepStyle = At<TVectorWheelPauseStepStyle>(i);
      // The first pause style is paired with a ruler rail and a smaller gear, the others with a
      // gauge.
      knob.RailStyle = i == VWPS_InRuler ? VWR_RulerOut : VWR_Gauge;
      if (i == VWPS_InRuler) knob.GearSize = 0.8f;
      knob.SetOptions(wwRulerPauses);
    });
  }
}

INSTANTIATE_TEST_SUITE_P(Scales, KnobPictures, ::testing::Values(1.f, 1.5f, 2.f));
