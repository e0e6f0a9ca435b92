/*
 * Tests of a combo box that keeps its lines in a string list, shows them in a popup menu and steps
 * through them with the wheel. Two numberings run through the tests: a line is an index into
 * Items, while a value counts just the lines that can be chosen. DropDown is the way into the open
 * menu; ListedTexts and Choose are built on it, and OnChange adds each new value to Changes. The
 * last test, run at three scales, saves a picture of the combo box with its menu.
 */
#include <gmock/gmock.h>

#include "runtime/Scope.h"
#include "support/MenuFixture.h"
#include "support/Sheet.h"
#include "toolkit/buttons/QuickCombo.h"

using namespace meshlo;
using namespace meshlo::testing;
using ::testing::ElementsAre;

namespace {

class Combo : public MenuTest {
 protected:
  void SetUp() override {
    MenuTest::SetUp();
    combo_ = Add<TQuickCombo>({10, 10, 130, 34});
    combo_->OnChange = On<&Combo::Changed>(this);
    SetLines({u"Sine", u"-", u"Saw", u"-Noise", u"White & pink"});
  }
  void SetLines(std::initializer_list<const char16_t*> lines) {
    // Groups the changes, as the empty list in between could otherwise limit the current value to
    // nothing.
    const StringListUpdate update(combo_->Items);
    combo_->Items.Clear();
    for (const char16_t* line : lines) combo_->Items.Add(line);
  }
  void Changed(TObject*) { Changes.push_back(combo_->Value()); }
  // A negative number turns the wheel towards later lines.
  void Turn(int notches) { combo_->DoMouseWheel(0, notches * WheelNotch, {}); }

  /// Opens the list with the mouse, calls `use`, and waits until the chosen line has taken effect.
  void DropDown(const std::function<void(TQuickPopupMenuWindow&)>& use) {
    bool opened = false;
    // The work is queued before the click because the click does not return while the menu is
    // open. The lambda refers to locals of this method, which stay alive until the Settle below
    // has finished.
    MainQueue::Queue([&] {
      Settle();
      // If no menu has opened, opened stays false and the expectation at the end reports it.
      if (!ActiveQuickMenu) return;
      opened = true;
      use(*ActiveQuickMenu->Windows().front());
      // Closes the menu even if nothing was chosen; otherwise the click below would not come back.
      CloseActiveQuickMenu();
    });
    Click(Form, 20, 20);
    Settle();
    EXPECT_TRUE(opened);
  }
  std::vector<std::string> ListedTexts() {
    std::vector<std::string> texts;
    DropDown([&](TQuickPopupMenuWindow& window) {
      for (int i = 0; i < window.ParentItem()->Count(); ++i) {
        const TMenuItem* item = window.ParentItem()->Items(i);
        // An asterisk marks the default item, which is the current line, and an exclamation mark a
        // disabled one.
        texts.push_back(ToUtf8(item->Caption()) + (item->Default() ? "*" : "") + (item->Enabled() ? "" : "!"));
      }
    });
    return texts;
  }
  // The row counts the items as the menu shows them, including separators and titles, so it is
  // neither a value nor, in a sorted list, a line.
  void Choose(int row) {
    DropDown([&](TQuickPopupMenuWindow& window) { ActiveQuickMenu->ItemAction(&window, row); });
  }

  TQuickCombo* combo_ = nullptr;
  std::vector<int> Changes;
};

}  // namespace

TEST_F(Combo, ValueCountsOnlySelectableLines) {
  EXPECT_EQ(combo_->ItemCount(), 3);
  struct {
    int Value, Line;
    // Values beyond the list are limited to it: 7 becomes 2 and -3 becomes 0. The ampersand is
    // doubled in the caption so that it is not taken for an accelerator mark.
    const char16_t* Caption;
  } constexpr cases[] = {{1, 2, u"Saw"}, {2, 4, u"White && pink"}, {7, 4, u"White && pink"}, {-3, 0, u"Sine"}};
  for (const auto& c : cases) {
    combo_->SetValue(c.Value);
    EXPECT_EQ(combo_->CurrentIndex(), c.Line) << c.Value;
    EXPECT_EQ(combo_->Caption(), c.Caption) << c.Value;
    EXPECT_EQ(combo_->IndexToValue(c.Line), combo_->Value()) << c.Value;
  }
  // Setting the value in code does not call OnChange.
  EXPECT_THAT(Changes, ElementsAre());
  EXPECT_EQ(combo_->ValueToIndex(3), 5) << "there is no line for this value";

  combo_->SetValue(2);
  SetLines({u"One", u"Two"});
  EXPECT_EQ(combo_->Caption(), u"Two") << "the value is limited to the list";
  // The arrow is shown while there is more than one line to choose from.
  EXPECT_TRUE(combo_->Options() & tbDownArrow);
  SetLines({u"One"});
  EXPECT_FALSE(combo_->Options() & tbDownArrow);
  SetLines({});
  EXPECT_EQ(combo_->Caption(), u"");
  // With no lines at all, neither the wheel nor a press may do anything.
  Turn(-1);
  Click(Form, 20, 20);
  EXPECT_FALSE(IsQuickMenuActive());
}

TEST_F(Combo, OpensItsListOnAPress) {
  combo_->SetValue(1);
  EXPECT_THAT(ListedTexts(), ElementsAre("Sine", "-", "Saw*", "-Noise", "White & pink"));
  EXPECT_EQ(combo_->Value(), 1);
  Choose(4);
  EXPECT_THAT(Changes, ElementsAre(2));
  EXPECT_EQ(combo_->Caption(), u"White && pink");
  DropDown([&](TQuickPopupMenuWindow& window) {
    // The menu opens below the combo box. The tolerances leave room for borders.
    const int under = combo_->ClientToScreen({0, combo_->Height()}).Y;
    EXPECT_LE(std::abs(window.Top() - under), 3);
    EXPECT_GE(window.Width(), combo_->Width() - 6);
    EXPECT_TRUE(combo_->Down());
  });
  EXPECT_FALSE(combo_->Down());
}

TEST_F(Combo, WheelAndSideButtonsStepThroughTheLines) {
  // Stepping wraps around: from 0 three steps forward give 1, 2 and 0, and one step back gives 2.
  for (const int notches : {-1, -1, -1, 1}) Turn(notches);
  EXPECT_THAT(Changes, ElementsAre(1, 2, 0, 2));
  Changes.clear();
  // The first side button steps forward, from 2 around to 0, and the second steps back to 2.
  combo_->MouseDown(mbX1, 0, 5, 5);
  combo_->MouseDown(mbX2, 0, 5, 5);
  EXPECT_THAT(Changes, ElementsAre(0, 2));
  Changes.clear();
  Click(Form, 20, 20, 2);
  EXPECT_THAT(Changes, ElementsAre(0)) << "the middle button restores the default";
  combo_->SetDefaultValue(TQuickCombo::NoDefaultValue);
  combo_->SetValue(1);
  Click(Form, 20, 20, 2);
  EXPECT_EQ(combo_->Value(), 1);
  // While the combo box has captured the mouse, the wheel is ignored.
  combo_->SetMouseCapture(true);
  Turn(1);
  combo_->SetMouseCapture(false);
  EXPECT_EQ(combo_->Value(), 1);
}

TEST_F(Combo, StepsInTheOrderOfASortedList) {
  combo_->Options2 = tbSorted;
  // Values still follow the order of Items: b is 0, a is 1 and c is 2. The sorted menu leaves the
  // title out.
  SetLines({u"b", u"a", u"-Title", u"c"});
  EXPECT_THAT(ListedTexts(), ElementsAre("a", "b*", "c"));
  Choose(0);
  // Choosing the first row has set a, which is value 1. Three steps through a, b, c then reach b,
  // c and again a, which are the values 0, 2 and 1.
  for (int i = 0; i < 3; ++i) Turn(-1);
  EXPECT_THAT(Changes, ElementsAre(1, 0, 2, 1));
  // The value stays 1, but with a line inserted in front it now belongs to b.
  combo_->Items.Insert(0, u"0");
  EXPECT_THAT(ListedTexts(), ElementsAre("0", "a", "b*", "c")) << "lines can be added later";
}

TEST_F(Combo, ShowsFoldersAsSubMenus) {
  SetLines({u"Plain", u"Drums|Kick", u"Drums|Snare", u"-Title"});
  combo_->MenuPathSeparator = u"|";
  // Snare is value 2, as each path counts as one line and folders have no value of their own.
  combo_->SetValue(2);
  std::vector<std::string> shown;
  DropDown([&](TQuickPopupMenuWindow& window) {
    const TMenuItem* root = window.ParentItem();
    for (int i = 0; i < root->Count(); ++i) {
      shown.push_back(ToUtf8(root->Items(i)->Caption()));
      for (int j = 0; j < root->Items(i)->Count(); ++j) {
        const TMenuItem* line = root->Items(i)->Items(j);
        shown.push_back("> " + ToUtf8(line->Caption()) + (line->Default() ? "*" : ""));
      }
    }
  });
  EXPECT_THAT(shown, ElementsAre("Drums", "> Kick", "> Snare*", "Plain", "-Title"));
}

TEST_F(Combo, RemovesEmptyLinesWhenTheListOpens) {
  SetLines({u"First", u"", u"Third", u"Fourth"});
  combo_->Hints.SetText(u"1\n2\n3");
  // Empty lines count as values until they are removed, so 2 is Third.
  combo_->SetValue(2);
  combo_->Options2 = tbRemoveEmptyMenus | tbSorted;
  EXPECT_THAT(ListedTexts(), ElementsAre("First", "Fourth", "Third*"));
  EXPECT_EQ(combo_->Items.Count(), 4) << "a sorted list leaves the lines unchanged";
  // Without sorting, the empty line is deleted from Items together with its hint. The current line
  // remains Third, whose value drops to 1 without a call of OnChange.
  combo_->Options2 = tbRemoveEmptyMenus;
  EXPECT_THAT(ListedTexts(), ElementsAre("First", "Third*", "Fourth"));
  EXPECT_EQ(combo_->Items.Count(), 3);
  EXPECT_EQ(combo_->Hints[1], u"3");
  Choose(2);
  EXPECT_THAT(Changes, ElementsAre(2));
}

TEST_F(Combo, HandlersChangeTheItemsOfTheList) {
  struct Owner {
    // The handler receives the line and not the value: 2 is Saw, and 0 is Sine.
    void Flags(TObject*, int line, TCIFlags& flags) { flags = line == 2 ? CIDisabled : line == 0 ? CIChecked : 0; }
    void Text(TObject*, String& text) { text += u"!"; }
  } owner;
  combo_->OnGetItemFlags = On<&Owner::Flags>(&owner);
  combo_->OnAddMenuItem = On<&Owner::Text>(&owner);
  // Hints are matched by line, so the empty hint belongs to the separator. Lines beyond the last
  // hint get none.
  combo_->Hints.SetText(u"A pure tone\n\nAll harmonics");
  DropDown([&](TQuickPopupMenuWindow& window) {
    const TMenuItem* root = window.ParentItem();
    EXPECT_EQ(root->Items(0)->Caption(), u"Sine!");
    EXPECT_TRUE(root->Items(0)->Checked());
    EXPECT_FALSE(root->Items(2)->Enabled());
    EXPECT_EQ(root->Items(2)->Hint, u"All harmonics");
    EXPECT_EQ(root->Items(4)->Hint, u"");
  });
  Turn(-1);
  EXPECT_EQ(combo_->Value(), 2) << "disabled lines are skipped";
}

namespace {
// These are globals so that the dialog replacement below needs no captures.
String shownName, typedName;
}  // namespace

TEST_F(Combo, RenamesALineOnARightClick) {
  const During dialog(ShowNameDialog, [](int, int, const String&, String& name) {
    // Records the name that was offered and puts the typed one in its place. An empty typed name
    // stands for a cancelled dialog.
    shownName = std::exchange(name, typedName);
    return !typedName.empty();
  });
  combo_->SetValue(1);
  typedName = u"Ramp";
  Click(Form, 20, 20, 1);
  EXPECT_EQ(combo_->Items[2], u"Saw") << "only with tbCanEdit";
  combo_->SetOptions(combo_->Options() | tbCanEdit);
  Click(Form, 20, 20, 1);
  EXPECT_EQ(shownName, u"Saw");
  EXPECT_EQ(combo_->Items[2], u"Ramp");
  EXPECT_EQ(combo_->Caption(), u"Ramp");
  // An empty name comes from a cancelled dialog; one with a leading dash would turn the line into
  // a title and shift the values behind it.
  for (const char16_t* refused : {u"", u"-Ramp"}) {
    typedName = refused;
    Click(Form, 20, 20, 1);
    EXPECT_EQ(combo_->Items[2], u"Ramp");
  }
  typedName = u"Other";
  Click(Form, 20, 20, 1, MouseFlag::Option);
  EXPECT_EQ(combo_->Value(), 0) << "a click with the Option key restores the default";
  EXPECT_EQ(combo_->Items[0], u"Sine");
}

TEST_F(Combo, MayBeFreedByItsHandlers) {
  struct Owner {
    // The sender is deleted inside its own call, once after a choice from the menu and once during
    // a turn of the wheel. The code that called the handler must not touch the control afterwards.
    void Free(TObject* sender) { sender->Free(); }
  } owner;
  combo_->OnChange = On<&Owner::Free>(&owner);
  Choose(2);
  auto* second = Add<TQuickCombo>({10, 10, 130, 34});
  second->Items.SetText(u"a\nb");
  second->OnChange = On<&Owner::Free>(&owner);
  second->DoMouseWheel(0, WheelNotch, {});
  EXPECT_EQ(Host->ControlCount(), 0);
}

/// Writes images of the combo box with its list open, at three scales, for visual inspection.
class ComboPictures : public Combo, public ::testing::WithParamInterface<float> {};

TEST_P(ComboPictures, Open) {
  const int ppi = static_cast<int>(96 * GetParam());
  // The menu has metrics of its own, separate from those given to the combo box, so both must be
  // set for the picture to have one scale.
  MenuDispMetrics->SetSinglePPI(ppi);
  DefaultMenuProp->ApplyDisplayScale();
  TDispMetrics metrics;
  metrics.SetSinglePPI(ppi);
  Host->SetColor(ExchangeRedBlue(Paper) & 0xFFFFFF);
  Host->SetBounds(0, 0, 400, 100);
  combo_->QuickFont()->SetName("P_Normal");
  combo_->QuickFont()->SetColor(RGB(211, 218, 224));
  combo_->SetColor(0x6E665E);
  combo_->SetStyle(FS_SoberCombo);
  combo_->SetOptions((combo_->Options() | tbTextMidEllipsis) & ~tbShowPressed);
  combo_->TextAlign = ttaLeft;
  combo_->Corners.fill(BC_Rounded_Medium);
  SetControlDispMetrics(combo_, &metrics);
  if (ppi != 96) combo_->ChangeScale(ppi, 96);
  combo_->SetValue(1);
  Settle();
  DropDown([&](TQuickPopupMenuWindow& window) {
    RunFor(std::chrono::milliseconds(300));  // until the arrow has turned towards the list
    // Both windows are placed relative to the host's origin on the screen, so the menu appears in
    // the image where it was on the screen.
    const TPoint origin = Host->ClientToScreen({0, 0});
    // Multiplying before dividing keeps the integers exact: 180 * 144 / 96 = 270.
    const int width = 180 * ppi / 96, height = 170 * ppi / 96;
    const auto image = TDIB::CreateDIB(width, height);
    image->FillRectAlpha(image->BoundsRect(), Paper);
    PaintHostToDIB(Host, *image, 0, 0);
    PaintHostToDIB(&window, *image, window.Left() - origin.X, window.Top() - origin.Y);
    // The menu must fit into the image, or the picture would be cut off.
    EXPECT_LE(window.BoundsRect().Right - origin.X, width);
    EXPECT_LE(window.BoundsRect().Bottom - origin.Y, height);
    std::filesystem::create_directories(BinDir() + "/pictures");
    image->SaveToFile(ToUtf16(BinDir() + "/pictures/combo-" + std::to_string(ppi) + ".png"));
  });
}

INSTANTIATE_TEST_SUITE_P(AtScales, ComboPictures, ::testing::Values(1.f, 1.5f, 2.f));
