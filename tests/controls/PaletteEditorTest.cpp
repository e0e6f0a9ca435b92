/*
 * Tests the color dialog through simulated input, and the color calculations below it directly.
 * Choose opens a dialog with a start color, hands it to a callback and passes on the accepted
 * color. The picker mode carries over from one dialog to the next, and the tests set the switches
 * they depend on before they check anything. The tests at the end need no dialog: they send
 * positions and colors through THueField and TPickedColor and compare the results.
 */
#include "controls/PaletteEditor.h"

#include "controls/NameEdit.h"
#include "support/DialogFixture.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class PaletteEditor : public ScaledDialogTest {
 protected:
  void SetUp() override {
    ScaledDialogTest::SetUp();
    // The number keys pick these by index, starting at 0. The last entry is a real black, not an
    // empty slot; the slots after it are empty.
    ColorHistory = {0x3796FF, 0xFEB438, 0x10E0B0, 0x4E2FFF, 0};
  }
  /// Returns the selected color, or -1 if the user cancels.
  TColor Choose(TColor color, const std::function<void(TPaletteEditorForm&)>& use) {
    TColor result = -1;
    Use<TPaletteEditorForm>(use, [&] {
      // Owned frees the dialog at the end of this lambda, so the color must be copied to result
      // before that.
      const Owned<TPaletteEditorForm> dialog(New<TPaletteEditorForm>(nullptr));
      dialog->CurColor = color;
      dialog->Placement = {20, 20};
      if (dialog->Execute()) result = dialog->CurColor;
    });
    return result;
  }
  static void SetSwitches(TPaletteEditorForm& dialog, bool snap, bool safe) {
    // A press toggles a switch, so it is only sent if the current state differs from the wanted
    // one.
    if (dialog.SnapBtn->Down() != snap) Press(dialog, dialog.SnapBtn);
    if (dialog.SafeLockBtn->Down() != safe) Press(dialog, dialog.SafeLockBtn);
  }
  static void Return(TCustomForm& dialog) { PressKey(&dialog, MacKey::Return, U'\r'); }
};

}  // namespace

TEST_P(PaletteEditor, SelectsColorsWithTheMouse) {
  Choose(0x4E2FFF, [&](TPaletteEditorForm& dialog) { Save(dialog, "palette-safe"); });
  const TColor chosen = Choose(0x0000FF, [&](TPaletteEditorForm& dialog) {
    SetSwitches(dialog, false, false);
    Press(dialog, dialog.ResetBtn);
    // Red lies where the hue range starts and ends; the wheel shows it as 359, not as 0.
    EXPECT_EQ(dialog.Selectors[0]->Value(), 359) << "red";
    // The right edge of the circle is a quarter of the way round.
    const TPoint edge = dialog.ScreenToClient(
        dialog.HuePanel->ClientToScreen({dialog.HuePanel->Width() * 96 / 100, dialog.HuePanel->Height() / 2}));
    Mouse(&dialog, MouseAction::Down, edge.X, edge.Y);
    // The drag goes on 200 pixels beyond the circle with the button held. The hue must stay at a
    // quarter turn and the saturation must stop at 1.
    Mouse(&dialog, MouseAction::Move, edge.X + 200, edge.Y, 0, MouseFlag::Left);
    Mouse(&dialog, MouseAction::Up, edge.X + 200, edge.Y);
    EXPECT_NEAR(dialog.Current().Hue, 0.25, 0.005);
    EXPECT_EQ(dialog.Current().Sat, 1);
    const auto press = [&](TControl* area, int x, int y) {
      // Mouse input is addressed to the dialog, so a point inside a panel goes through screen
      // coordinates into those of the dialog.
      const TPoint at = dialog.ScreenToClient(area->ClientToScreen({x, y}));
      Mouse(&dialog, MouseAction::Down, at.X, at.Y);
      Mouse(&dialog, MouseAction::Up, at.X, at.Y);
    };
    // The left edge is opposite the right one: 0.25 + 0.5 = 0.75.
    press(dialog.HuePanel, 1, dialog.HuePanel->Height() / 2);
    EXPECT_NEAR(dialog.Current().Hue, 0.75, 0.005) << "slightly outside the circle";
    press(dialog.LuminancePanel, 10, 1);
    EXPECT_EQ(dialog.Current().Lum, 1) << "slightly above the strip";
    Press(dialog, dialog.LuminancePanel);
    EXPECT_NEAR(dialog.Current().Lum, 0.5, 0.02);
    Save(dialog, "palette-circle");
    Press(dialog, dialog.ModeBtns[HueBox]);
    Save(dialog, "palette-box");
    Press(dialog, dialog.ModeBtns[PresetGrid]);
    EXPECT_FALSE(dialog.HuePanel->Visible());
    Press(dialog, dialog.PresetsPanel);
    Save(dialog, "palette-presets");
    Return(dialog);
  });
  // The preset that was hit is not fixed here. It only has to be a color, and the accepted one
  // must lead the history.
  EXPECT_NE(chosen, -1);
  EXPECT_EQ(ColorHistory[0], chosen);
  Choose(0, [&](TPaletteEditorForm& dialog) {
    EXPECT_TRUE(dialog.PresetsPanel->Visible()) << "the mode of the last dialog";
    // This dialog is cancelled, but its mode stays for the next one, which therefore opens with
    // the box and puts the circle back at its end.
    Press(dialog, dialog.ModeBtns[HueBox]);
    SetSwitches(dialog, true, false);
  });
  Choose(0x3796FF, [&](TPaletteEditorForm& dialog) {
    const float hue = dialog.Current().Hue;
    Press(dialog, dialog.ResetBtn);
    EXPECT_EQ(dialog.Current().Hue, hue) << "the same as when the dialog opened";
    Press(dialog, dialog.ModeBtns[HueCircle]);
  });
}

TEST_P(PaletteEditor, SelectsColorsByNumberCodeAndHistory) {
  // Pressing the control opens a second dialog on top of the palette, so the press belongs in the
  // opening callback and the typing in the other. The digit wheels open it with button 1, the
  // type-in button with button 0.
  const auto type = [&](TPaletteEditorForm& dialog, TControl* control, int button, std::u32string_view text) {
    Use<TNameEditForm>(
        [&](TNameEditForm& name) {
          for (const char32_t c : text) PressKey(&name, MacKey::None, c);
          Return(name);
        },
        [&] { Press(dialog, control, button); });
  };
  const TColor chosen = Choose(0x0000FF, [&](TPaletteEditorForm& dialog) {
    SetSwitches(dialog, false, false);
    // The code is written red first, but a TColor keeps red in its lowest byte: #485156 becomes
    // 0x565148.
    type(dialog, dialog.TypeInBtn, 0, U"#485156");
    EXPECT_EQ(dialog.Current().Color, 0x565148);
    type(dialog, dialog.TypeInBtn, 0, U"#12345");
    EXPECT_EQ(dialog.Current().Color, 0x565148) << "not a valid code";
    // Selector 3 is red, so only the lowest byte changes, from 0x48 to 0xFF.
    type(dialog, dialog.Selectors[3], 1, U"255");
    EXPECT_EQ(dialog.Current().Color, 0x5651FF);
    // 256 does not fit into a byte. The color must stay at 255 for red and must not spill over
    // into green.
    type(dialog, dialog.Selectors[3], 1, U"256");
    EXPECT_EQ(dialog.Current().Color, 0x5651FF);
    PressKey(&dialog, MacKey::None, U'2');
    EXPECT_EQ(dialog.Current().Color, 0x10E0B0);
    PressKey(&dialog, MacKey::None, U'4');
    EXPECT_EQ(dialog.Current().Color, 0) << "black";
    PressKey(&dialog, MacKey::None, U'7');
    EXPECT_EQ(dialog.Current().Color, 0x808080) << "an empty slot";
    // The color is a gray now, which has no hue of its own. The wheel must still keep the 30
    // instead of deriving a hue from the gray.
    type(dialog, dialog.Selectors[0], 1, U"30");
    EXPECT_EQ(dialog.Selectors[0]->Value(), 30);
    SetSwitches(dialog, true, true);
    PressKey(&dialog, MacKey::None, U'0');
    EXPECT_EQ(dialog.Current().Color, 0x3796FF) << "the restrictions do not change a selected color";
    // Unlike the history key, a press on this panel does obey the restriction, so the saturation
    // drops to a half or less.
    Press(dialog, dialog.ColorPanel);
    EXPECT_LE(dialog.Current().Sat, 0.5);
    // Takes the unrestricted color again, so that accepting it shows that neither switch alters
    // the result.
    PressKey(&dialog, MacKey::None, U'0');
    Return(dialog);
  });
  EXPECT_EQ(chosen, 0x3796FF);
}

TEST_P(PaletteEditor, ShowsTheSafeColorBesideAVividOne) {
  Choose(0x0000FF, [&](TPaletteEditorForm& dialog) {
    SetSwitches(dialog, false, true);
    Press(dialog, dialog.ResetBtn);
    const auto image = TDIB::CreateDIB(dialog.Width(), dialog.Height());
    PaintHostToDIB(&dialog, *image, 0, 0);
    const auto pixelAt = [&](int x) {
      const TPoint at = dialog.ScreenToClient(dialog.ColorPanel->ClientToScreen({x, 5}));
      return image->GetPixel(at.X, at.Y);
    };
    // Pixels hold alpha, red, green and blue from the highest byte down, so pure red is 0xFFFF0000
    // here but 0x0000FF as a TColor. The left end of the panel shows the vivid color, the right
    // end another one.
    EXPECT_EQ(pixelAt(5), 0xFFFF0000);
    EXPECT_NE(pixelAt(dialog.ColorPanel->Width() - 5), 0xFFFF0000);
  });
}

TEST_P(PaletteEditor, StepsFromOneSnappedValueToTheNext) {
  Choose(0x4E2FFF, [&](TPaletteEditorForm& dialog) {
    SetSwitches(dialog, true, false);
    for (const std::size_t index : {0, 1}) {
      TVectorDigiWheel* wheel = dialog.Selectors[index];
      std::vector<int> up, down;
      const auto step = [&](int direction) {
        wheel->StepBy(8 * direction);
        return wheel->Value();
      };
      // Two steps down first put the wheel on a snapped value with room above it, which then
      // serves as the start.
      for (int i = 0; i < 2; ++i) step(-1);
      const int start = wheel->Value();
      for (int i = 0; i < 2; ++i) up.push_back(step(1));
      for (int i = 0; i < 2; ++i) down.push_back(step(-1));
      // A gap of more than 10 shows that a step jumps to another snapped value instead of moving
      // by a few units.
      EXPECT_GT(up[0], start + 10) << "wheel " << index;
      EXPECT_GT(up[1], up[0] + 10);
      // The way back must meet the same values: after start, a, b the steps down give a and then
      // start.
      EXPECT_EQ(down, (std::vector{up[0], start}));
    }
  });
}

TEST_P(PaletteEditor, AcceptsEveryHue) {
  Choose(0x4E2FFF, [&](TPaletteEditorForm& dialog) {
    TVectorDigiWheel* hue = dialog.Selectors[0];
    for (const TPickerMode mode : {HueCircle, HueBox}) {
      Press(dialog, dialog.ModeBtns[mode]);
      for (const bool snap : {false, true}) {
        SetSwitches(dialog, snap, false);
        for (int from = 0; from < 360; from += 45) {
          for (int to = 5; to < 360; to += 10) {
            // Each target is approached from eight hues, since the result must not depend on where
            // the wheel stood before.
            hue->ChangeValue(from, true);
            hue->ChangeValue(to, true);
            const int distance = std::abs(hue->Value() - to);
            // Hues form a ring: if 355 snaps to 0, the plain distance is 355, but the real one is
            // 360 - 355 = 5. Without snapping the value must be exact.
            ASSERT_LE(std::min(distance, 360 - distance), snap ? 22 : 0) << from << " to " << to;
          }
        }
      }
    }
  });
}

TEST_P(PaletteEditor, StepsPrimaryColorsToTheNextAllowedValue) {
  Choose(0x565148, [&](TPaletteEditorForm& dialog) {
    SetSwitches(dialog, true, true);
    for (const std::size_t index : {3, 4, 5}) {
      TVectorDigiWheel* wheel = dialog.Selectors[index];
      for (const int direction : {1, 1, 1, -1, -1, -1}) {
        const int before = wheel->Value();
        wheel->StepBy(8 * direction);
        // Multiplying by the direction makes one check serve both ways: from 72 down to 64 gives
        // -8 * -1 = 8. A result of 0 would mean that the restrictions pushed the wheel back to
        // where it was.
        EXPECT_GT((wheel->Value() - before) * direction, 0) << "wheel " << index << " at " << before;
      }
    }
  });
}

INSTANTIATE_TEST_SUITE_P(Scales, PaletteEditor, ::testing::Values(96, 144, 192));

TEST(HueField, ConvertsBetweenPositionsAndColors) {
  for (const TPickerMode mode : {HueCircle, HueBox}) {
    for (const bool snap : {false, true}) {
      const THueField field{mode, 256, 256, 6, 1, snap, false};
      for (int y = 10; y < 246; y += 7) {
        for (int x = 10; x < 246; x += 7) {
          if (!field.Contains(x, y)) continue;
          TPickedColor color = field.ColorAt(x, y, 0.5f);
          // The color is snapped before its place is computed, so the place belongs to a snapped
          // color and the second lookup should find that color again.
          if (snap) color.Snap(mode == HueCircle);
          const TPointD place = field.PlaceOf(color);
          const TPickedColor again = field.ColorAt(static_cast<int>(place.X), static_cast<int>(place.Y), 0.5f);
          // The hue is a fraction of a turn, so 0.99 and 0.01 are only 0.02 apart.
          const double turn = std::abs(color.Hue - again.Hue), hue = std::min(turn, 1 - turn);
          // Near gray, cutting the place down to whole pixels can swing the hue widely, so it is
          // only compared above a saturation of 0.1.
          EXPECT_LT(color.Sat > 0.1 ? hue : 0, snap ? 0.005 : 0.02) << mode << snap << ' ' << x << ' ' << y;
          EXPECT_NEAR(color.Sat, again.Sat, 0.02) << mode << snap << ' ' << x << ' ' << y;
        }
      }
    }
  }
}

TEST(PickedColor, SnappingIsIdempotent) {
  for (const bool circle : {true, false}) {
    for (int i = 0; i < 360; ++i) {
      TPickedColor once = TPickedColor::OfShade(static_cast<float>(i) / 360, 0.4f, 0.5f), twice = once;
      once.Snap(circle);
      twice.Snap(circle);
      twice.Snap(circle);
      EXPECT_NEAR(once.Hue, twice.Hue, 1e-5) << i;
    }
  }
  TPickedColor gray = TPickedColor::Of(0x808080);
  gray.Snap(true);
  // Snapping does not keep a gray gray: it gets a saturation of one sixth.
  EXPECT_FLOAT_EQ(gray.Sat, 1 / 6.f);
}

TEST(PickedColor, FindsTheNameOfTheMostSimilarColor) {
  EXPECT_EQ(NearestColorName(0x0000FF), u"Red");
  EXPECT_EQ(NearestColorName(0x010203), u"Black");
  EXPECT_EQ(NearestColorName(0xFFFFFF), u"White");
  // RGB takes red first and packs it into the lowest byte, so this is 0x30CD9B.
  EXPECT_EQ(NearestColorName(RGB(0x9B, 0xCD, 0x30)), u"Lemon Lime");
}
