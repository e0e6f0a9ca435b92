/*
 * Drives the name, color and value dialogs with simulated keys and presses, then checks what the
 * caller gets back. Use takes two callbacks: the second opens the dialog and checks its result,
 * and the first acts inside the dialog while it is open. If the first callback ends without
 * accepting, the call counts as cancelled. Name, color, text and kind are variables that carry the
 * start value in and the result out, while the color history outlives the dialogs.
 */
#include "controls/NameEdit.h"

#include "controls/PickedColor.h"
#include "support/DialogFixture.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class NameEditor : public ScaledDialogTest {
 protected:
  void SetUp() override {
    ScaledDialogTest::SetUp();
    // The history outlives a test too, so entries left by an earlier one would shift those checked
    // by index below.
    ColorHistory = {};
  }
  static void Type(TCustomForm& dialog, std::u32string_view text) {
    for (const char32_t c : text) PressKey(&dialog, MacKey::None, c);
  }
  static void Return(TCustomForm& dialog) { PressKey(&dialog, MacKey::Return, U'\r'); }
};

/// Converts between 0 to 1 and -60 to 0 dB.
bool Decibels(std::uint32_t, int kind, double& value, String& text) {
  // A positive kind asks for text: 0.9 gives 0.9 * 60 - 60 = -6 and so "-6 dB". Otherwise the text
  // is turned back into a number.
  if (kind > 0) {
    text = FloatToText(value * 60 - 60, 4) + u" dB";
    return true;
  }
  double level = 0;
  // Without a space, find returns npos and the whole text is parsed, so "-30" works like "-30 dB".
  // On failure value keeps what it had.
  if (!ParseFloat(text.substr(0, text.find(u' ')), level)) return false;
  value = (level + 60) / 60;
  return true;
}

}  // namespace

TEST_P(NameEditor, ChangesTheNameOnlyWhenAccepted) {
  String name = u"Reverb";
  Use<TNameEditForm>(
      [&](TNameEditForm& dialog) {
        EXPECT_EQ(dialog.NameEdit->Text(), u"Reverb");
        EXPECT_TRUE(Screen->MainMonitor()->WorkAreaRect().Contains({dialog.Left(), dialog.Top()}));
        Save(dialog, "name");
        EXPECT_NEAR(dialog.OkBtn->Height(), dialog.OkBtn->Width(), 2) << "the ring of the button is a circle";
        // Nothing clears the field first, yet the result must be "Hall" and not "ReverbHall":
        // typing has to replace the initial name.
        Type(dialog, U"Hall");
        Return(dialog);
      },
      [&] { EXPECT_TRUE(EditNameDialog(200, 200, u"Rename module", name)); });
  EXPECT_EQ(name, u"Hall");
  for (const bool byKey : {true, false}) {
    Use<TNameEditForm>(
        [&](TNameEditForm& dialog) {
          Type(dialog, U"x");
          // One branch of the conditional is void, so the other must be cast to void as well.
          byKey ? void(PressKey(&dialog, MacKey::Escape, 27)) : Press(dialog, dialog.CloseBtn);
        },
        [&] { EXPECT_FALSE(EditNameDialog(-1, -1, u"Rename", name)); });
  }
  // The position lies far to the right and below, and the OK button must still be reachable. The
  // name was not edited, so accepting returns it as it was.
  Use<TNameEditForm>([&](TNameEditForm& dialog) { Press(dialog, dialog.OkBtn); },
                     [&] { EXPECT_TRUE(EditNameDialog(5000, 5000, u"Rename", name)); });
  EXPECT_EQ(name, u"Hall");
}

TEST_P(NameEditor, ShowsTheEndOfALongName) {
  String name(80, u'n');
  Use<TNameEditForm>(
      [&](TNameEditForm& dialog) {
        const TQuickEdit& edit = *dialog.NameEdit;
        // Index 80 is the place after the last of the 80 characters, so its caret is inside the
        // field only if the text has scrolled to its end.
        EXPECT_TRUE(RunUntil([&] { return edit.CaretRect(80).Left < edit.Width(); }));
      },
      [&] { EditNameDialog(200, 200, u"Rename", name); });
}

TEST_P(NameEditor, ChangesTheColorAndTheHistory) {
  String name = u"Drums";
  TColor color = 0x3796FF;
  Use<TNameEditForm>(
      [&](TNameEditForm& dialog) {
        Save(dialog, "name-color");
        EXPECT_NEAR(dialog.ColorBtn->Width(), dialog.ColorBtn->Height() * 0.85, 1.5);
        Press(dialog, dialog.ColorBtn, 1);
        EXPECT_NE(dialog.ColorBtn->Color(), 0x3796FF) << "a random color";
      },
      [&] { EXPECT_FALSE(EditNameColorDialog(200, 200, u"Name and color", name, color)); });
  EXPECT_EQ(color, 0x3796FF);
  EXPECT_EQ(ColorHistory[0], 0x3796FF) << "even if the user cancels";
  ColorHistory = {0x010203, 0x3796FF, 0x040506};
  Use<TNameEditForm>(
      [&](TNameEditForm& dialog) {
        PressKey(&dialog, 99);  // F3: the last color
        Return(dialog);
      },
      [&] { EXPECT_TRUE(EditNameColorDialog(200, 200, u"Name and color", name, color)); });
  EXPECT_EQ(color, 0x010203);
  // This color is already in the list, so it moves to the front instead of appearing twice. The
  // empty fifth slot below confirms that no duplicate is left.
  AddToColorHistory(0x040506);
  AddToColorHistory(0x070809);
  EXPECT_EQ((std::vector(ColorHistory.begin(), ColorHistory.begin() + 5)),
            (std::vector<std::optional<TColor>>{0x070809, 0x040506, 0x010203, 0x3796FF, std::nullopt}));
}

TEST_P(NameEditor, ConvertsValuesBetweenUnitAndNumber) {
  String text = u"-6 dB";
  int kind = 1;
  const auto ask = [&] { return TypeInValueDialog(200, 200, 0, u"Value for Output gain", text, kind, Decibels); };
  Use<TNameEditForm>(
      [&](TNameEditForm& dialog) {
        Save(dialog, "value");
        Press(dialog, dialog.UnitBtn);
        EXPECT_EQ(dialog.NameEdit->Text(), u"-6 dB") << "the text already has this unit";
        // The callback turns "-6 dB" into (-6 + 60) / 60 = 0.9.
        Press(dialog, dialog.PlainNumberBtn);
        EXPECT_EQ(dialog.NameEdit->Text(), u"0.9");
        EXPECT_TRUE(dialog.UnitBtn->Down()) << "the inactive button is shown pressed";
        EXPECT_FALSE(dialog.PlainNumberBtn->Down());
        // In number mode a percentage is accepted: 50% is 0.5, which becomes 0.5 * 60 - 60 = -30
        // dB.
        Type(dialog, U"50%");
        Press(dialog, dialog.UnitBtn);
        EXPECT_EQ(dialog.NameEdit->Text(), u"-30 dB");
        Return(dialog);
      },
      [&] { EXPECT_TRUE(ask()); });
  EXPECT_EQ(text, u"-30 dB");
  EXPECT_EQ(kind, 1);
  kind = 7;
  Use<TNameEditForm>([&](TNameEditForm& dialog) { EXPECT_FALSE(dialog.PlainNumberBtn->Visible()); },
                     [&] { EXPECT_FALSE(ask()); });
  kind = 99;
  Use<TNameEditForm>([&](TNameEditForm& dialog) { EXPECT_FALSE(dialog.UnitPanel->Visible()); },
                     [&] { EXPECT_FALSE(ask()); });
  // Kind is written back even though the dialog was cancelled: it went in as 99.
  EXPECT_EQ(kind, 0);
}

INSTANTIATE_TEST_SUITE_P(Scales, NameEditor, ::testing::Values(96, 144, 192));
