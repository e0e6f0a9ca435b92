/*
 * Works a wheel's value menu as a user does, through clicks on its items, a dialog and an open
 * popup menu. The menu starts with one item of the fixture's own, and Fill rebuilds the value
 * items behind it from the wheel and the clipboard. Input for a dialog or an open menu is queued
 * before the click that opens it, because the test goes on after it has closed.
 */
#include "bindings/Clipboard.h"
#include "controls/NameEdit.h"
#include "controls/ValueMenu.h"
#include "controls/VectorWheel.h"
#include "support/MenuFixture.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class ValueMenu : public MenuTest {
 protected:
  void SetUp() override {
    MenuTest::SetUp();
    Wheel = Add<TVectorWheel>({0, 0, 40, 40});
    Wheel->SetRange(0, 1000);
    Wheel->SetHint(u"Gain|^bOutput gain");
    Wheel->OnRelease = On<&ValueMenu::Released>(this);
    Wheel->SetPopupMenu(Menu);
    AddItem(u"Own");
    Menu->OnPopup = On<&ValueMenu::Fill>(this);
  }
  // Rebuilds the items first, so captions and enabled states match the wheel and the clipboard at
  // the time of the call. The 1 skips "Own": Paste picks the item at index 3.
  TMenuItem* Command(int index) {
    Fill(nullptr);
    return Menu->Items()->Items(1 + index);
  }
  enum { Reset, Copy, Paste, TypeIn };

  String Caption, Shown;  // as shown by the dialog
  /// Converts to thousandths.
  static bool Convert(std::uint32_t context, int kind, double& value, String& text) {
    // A positive kind turns the value into text, other kinds turn text into a value. The result is
    // false for text other than "half", which is then tried as a plain number.
    if (kind > 0) {
      text = IntToText(std::llrint(value * 1000)) + u" of " + IntToText(context);
    } else {
      value = text == u"half" ? 0.5 : 0;
    }
    return kind > 0 || text == u"half";
  }

 public:
  void Fill(TObject*) { AddValueMenuItems(Wheel, Menu, 1); }
  void Released(TObject*) { ++Releases; }

  TVectorWheel* Wheel = nullptr;
  int Releases = 0;
};

}  // namespace

TEST_F(ValueMenu, CopiesAndPastes) {
  Wheel->SetValue(250);
  Command(Copy)->Click();
  EXPECT_EQ(Clipboard().AsText(), u"0.25");
  struct Case {
    StringView Text, Caption;
    int Value;
  };
  // A bare 2 counts as percent and becomes 20 of 1000, while 0.5 is a fraction and becomes 500.
  // 150% is limited to the end of the range.
  for (const auto& [text, caption, value] :
       {Case{u"0.5", u"Paste &value (50%)", 500}, Case{u"2", u"Paste &value (2%)", 20},
        Case{u"1/4", u"Paste &value (25%)", 250}, Case{u"150%", u"Paste &value (100%)", 1000}}) {
    Clipboard().SetAsText(text);
    TMenuItem* item = Command(Paste);
    EXPECT_EQ(item->Caption(), caption);
    Releases = 0;
    item->Click();
    EXPECT_EQ(Wheel->Value(), value);
    EXPECT_EQ(Releases, 1);
  }
  Clipboard().SetAsText(u"loud");
  EXPECT_EQ(Command(Paste)->Caption(), u"Paste &value");
  EXPECT_FALSE(Command(Paste)->Enabled());
}

TEST_F(ValueMenu, Resets) {
  EXPECT_FALSE(Command(Reset)->Enabled());
  Wheel->SetDefaultValue(400);
  Command(Reset)->Click();
  EXPECT_EQ(Wheel->Value(), 400);
  EXPECT_EQ(Menu->Items()->Count(), 5) << "the items are replaced each time";
}

TEST_F(ValueMenu, AcceptsTypedValues) {
  const auto type = [&](StringView text, bool plain = false, bool accept = true) {
    // Starts at 100, so that rejected or cancelled input shows as an unchanged 100.
    Wheel->SetValue(100);
    MainQueue::Queue([&] {
      Settle();
      auto* dialog = dynamic_cast<TNameEditForm*>(Screen->ActiveForm);
      ASSERT_NE(dialog, nullptr);
      Caption = dialog->Caption();
      Shown = dialog->NameEdit->Text();
      if (plain) dialog->PlainNumberBtn->Click();
      dialog->NameEdit->SetText(String(text));
      dialog->SetModalResult(accept ? mrOk : mrCancel);
    });
    Command(TypeIn)->Click();
    return Wheel->Value();
  };
  EXPECT_EQ(type(u"75"), 750);
  EXPECT_EQ(Caption, u"Value for Output gain");
  EXPECT_EQ(Shown, u"0.1");
  EXPECT_EQ(type(u"0.75"), 750);
  EXPECT_EQ(type(u"loud"), 100);
  EXPECT_EQ(type(u"0.75", false, false), 100);

  Wheel->ValueTextHook = Convert;
  Wheel->ValueTextKind = 7;
  Wheel->ValueTextMode = 1;
  EXPECT_EQ(type(u"half"), 500);
  EXPECT_EQ(Shown, u"100 of 7");
  EXPECT_EQ(type(u"0.25"), 250) << "a plain number is accepted, too";
  EXPECT_EQ(type(u"half", true), 100) << "the user selected the plain number";
}

TEST_F(ValueMenu, OpensWithARightClick) {
  Wheel->SetDefaultValue(400);
  MainQueue::Queue([&] {
    Settle();
    ASSERT_NE(ActiveQuickMenu, nullptr);
    EXPECT_EQ(Menu->Items()->Count(), 5);
    // Index 1 is the reset item behind "Own", hence the 400 below.
    const TPoint at = PointOf(Top(), 1);
    Menu->MenuMouseDown(mbLeft, at);
    Menu->MenuMouseUp(mbLeft, at);
    CloseActiveQuickMenu();
  });
  Click(Form, 20, 20, 1);
  Settle();
  EXPECT_EQ(Wheel->Value(), 400);
  EXPECT_FALSE(Wheel->Pressed());

  // The item has to be fetched while the wheel exists, since Fill uses it. Clicked later, it must
  // notice that its wheel is gone and leave the clipboard alone.
  TMenuItem* item = Command(Copy);
  Clipboard().SetAsText(u"kept");
  FreeAndNil(Wheel);
  item->Click();
  EXPECT_EQ(Clipboard().AsText(), u"kept");
}
