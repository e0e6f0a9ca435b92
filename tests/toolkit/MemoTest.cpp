/*
 * Drives a focused memo with simulated keys, mouse events and window messages, and checks its
 * text, caret, selection, undo step and clipboard. The fixture puts a memo of 200 by 100 at (10,
 * 10), and its helpers send their events to the form, so the focus decides where keys go. Many
 * results are read at once from the memo's state; for those that come later, such as scrolling,
 * the tests run the event loop until a condition holds.
 */
#include <random>

#include "bindings/Clipboard.h"
#include "runtime/MainQueue.h"
#include "support/ToolkitFixture.h"
#include "toolkit/menus/QuickPopupMenu.h"
#include "toolkit/text/QuickMemo.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

using Span = TQuickMemoStrings::TSpan;
constexpr std::uint64_t Ctrl = MouseFlag::Command, Shift = MouseFlag::Shift, Alt = MouseFlag::Option;

/// An editor with the focus, and functions that simulate the user.
class Memo : public ToolkitTest {
 public:
  // Public because the tests are classes derived from this one and take the address as
  // &Memo::Count, which the language does not allow them for a protected member.
  void Count(TObject*) { ++changes_; }

 protected:
  void SetUp() override {
    ToolkitTest::SetUp();
    Form->SetBounds(100, 100, 300, 200);
    Host->SetBounds(0, 0, 300, 200);
    memo_ = Add<TQuickCustomMemo>({10, 10, 210, 110});
    memo_->QuickFont()->SetName("P_Normal");
    memo_->SetOptions(qmWordBreak);
    memo_->OnChange = On<&Memo::Count>(this);
    memo_->SetFocus();
    Settle();
    ASSERT_TRUE(memo_->Focused());
  }
  // Goes through whole code points, so an emoji arrives as one key press and not as two
  // surrogates.
  void Type(std::u32string_view text) {
    for (const char32_t c : text) PressKey(Form, c == U' ' ? MacKey::Space : MacKey::None, c);
  }
  void Press(int key, std::uint64_t flags = 0, int times = 1) {
    const char32_t character = key == MacKey::Return ? U'\r' : key == MacKey::Space ? U' ' : 0;
    for (int i = 0; i < times; ++i) PressKey(Form, key, character, flags);
  }
  /// Presses a letter with Ctrl.
  void Command(char32_t letter) { PressKey(Form, MacKey::None, letter, Ctrl); }
  // Adds the memo's offset of 10 to turn its coordinates into those of the form, and takes the
  // middle of the caret's height so that the point lies within the row. This holds only while the
  // host sits at (0, 0) and the memo at (10, 10), as SetUp places them.
  TPoint PointOf(int place) const {
    const TRect caret = memo_->CaretRect(place);
    return {10 + caret.Left, 10 + (caret.Top + caret.Bottom) / 2};
  }
  // Leaves the button down, so a test can go on moving the mouse and has to send the Up event
  // itself. With 2 for clicks, the press is the second one of a double click.
  void Drag(TPoint from, TPoint to, std::uint64_t flags = 0, int clicks = 1) {
    Mouse(Form, MouseAction::Down, from.X, from.Y, 0, flags, clicks);
    Mouse(Form, MouseAction::Move, to.X, to.Y, 0, flags | MouseFlag::Left);
  }
  Span Selection() const { return memo_->State().Selection; }
  int Caret() const { return memo_->State().Caret; }

  TQuickCustomMemo* memo_ = nullptr;
  int changes_ = 0;
};

}  // namespace

TEST_F(Memo, ReportsItsCaretToInputMethods) {
  Type(U"na");
  EXPECT_TRUE(
      RunUntil([&] { return ObjectGetPropRect(memo_->Handle(), ViewProp::TextCursor) == memo_->CaretRect(2); }));
}

TEST_F(Memo, InsertsThePointOfTheNumberPad) {
  constexpr int decimalPoint = 65;
  Type(U"15");
  Press(MacKey::Left);
  PressKey(Form, decimalPoint, U'.');
  EXPECT_EQ(memo_->Text(), u"1.5");
}

TEST_F(Memo, InsertsTypedCharacters) {
  Type(U"na\u00EFve \U0001F600!");
  EXPECT_EQ(memo_->Text(), u"na\u00EFve \U0001F600!");
  EXPECT_EQ(changes_, 8) << "one for each character";
  Press(MacKey::Left);
  Press(MacKey::Back);
  EXPECT_EQ(memo_->Text(), u"na\u00EFve !");
  Press(MacKey::Return);
  Press(MacKey::Space, Alt | Shift);
  EXPECT_EQ(memo_->Text(), u"na\u00EFve \r\u2006!");
  Press(MacKey::Home);
  // Home went to the start of the second line, where two characters are left. The third Delete
  // finds nothing and must leave the break before the caret alone.
  Press(MacKey::Delete, 0, 3);
  EXPECT_EQ(memo_->Text(), u"na\u00EFve \r");
  Press(MacKey::Back, Ctrl, 2);
  EXPECT_EQ(memo_->Text(), u"") << "deletes the line break, then the word";
}

TEST_F(Memo, HandlesEditingMessages) {
  // WM_APPCOMMAND carries its command in the high word of the data, hence the shifts by 16.
  constexpr std::int64_t appUndo = 34 << 16, appCopy = 36 << 16, appCut = 37 << 16, appPaste = 38 << 16,
                         appSave = 32 << 16;
  const auto send = [&](std::uint32_t message, std::int64_t data = 0) {
    return memo_->TControl::Perform(message, 0, data);
  };
  memo_->SetText(u"one two");
  memo_->Select(0, 4);
  EXPECT_EQ(send(WM_CUT), 1);
  EXPECT_EQ(memo_->Text(), u"two");
  memo_->Select(3, 3);
  send(WM_PASTE);
  EXPECT_EQ(memo_->Text(), u"twoone ");
  send(WM_UNDO);
  EXPECT_EQ(memo_->Text(), u"two");
  memo_->SelectAll();
  send(WM_COPY);
  send(WM_CLEAR);
  EXPECT_EQ(memo_->Text(), u"");
  EXPECT_EQ(Clipboard().AsText(), u"two");
  EXPECT_EQ(send(WM_APPCOMMAND, appPaste), 1);
  EXPECT_EQ(memo_->Text(), u"two");
  send(WM_APPCOMMAND, appUndo);
  EXPECT_EQ(memo_->Text(), u"");
  EXPECT_EQ(send(WM_APPCOMMAND, appSave), 0) << "not an editing command";
  memo_->SetText(u"locked");
  memo_->SetAccessMode(qmReadOnly);
  // In read-only mode a cut still copies but deletes nothing. The selections differ, so "lock" and
  // then "lo" show that each command reached the clipboard.
  memo_->Select(0, 4);
  send(WM_APPCOMMAND, appCut);
  EXPECT_EQ(Clipboard().AsText(), u"lock");
  memo_->Select(0, 2);
  send(WM_APPCOMMAND, appCopy);
  EXPECT_EQ(Clipboard().AsText(), u"lo");
  EXPECT_EQ(memo_->Text(), u"locked");
}

TEST_F(Memo, UndoesAndRedoesOneStep) {
  Type(U"abc");
  Press(MacKey::Back);
  Command(U'z');
  EXPECT_EQ(memo_->Text(), u"abc");
  // There is one step to go back to, so a second undo takes back the first: "ab" becomes "abc" and
  // then "ab" again.
  Command(U'z');
  EXPECT_EQ(memo_->Text(), u"ab");
  Press(MacKey::Home);
  Press(MacKey::Back);  // nothing to delete, so nothing new to undo
  Command(U'z');
  EXPECT_EQ(memo_->Text(), u"abc");
  memo_->SetText(u"new");
  Command(U'z');
  EXPECT_EQ(memo_->Text(), u"new");
}

TEST_F(Memo, SelectsWithTheKeyboard) {
  memo_->SetText(u"one two\rthree");
  Press(MacKey::Right, Shift, 3);
  EXPECT_EQ(Selection(), (Span{0, 3}));
  Press(MacKey::Left, Shift);
  EXPECT_EQ(Selection(), (Span{0, 2}));
  Press(MacKey::End, Shift);
  EXPECT_EQ(Selection(), (Span{0, 7})) << "the end of the line";
  Press(MacKey::End, Shift | Ctrl);
  EXPECT_EQ(Selection(), (Span{0, 13}));
  // Ctrl+Left starts from the caret at 13 and not from the start of the selection, stops at 8,
  // where "three" begins, and drops the selection.
  Press(MacKey::Left, Ctrl);
  EXPECT_EQ(Caret(), 8);
  EXPECT_TRUE(Selection().Empty());
  Command(U'a');
  Type(U"x");
  EXPECT_EQ(memo_->Text(), u"x");
}

TEST_F(Memo, KeepsItsColumnWhenMovingByLines) {
  memo_->SetText(u"a long line\r-\ranother line");
  memo_->Select(8, 8);
  // The line "-" ends at 13, short of the caret's column. The column must outlast this stop, as
  // the next Down has to come within 4 pixels of where index 8 is.
  Press(MacKey::Down);
  EXPECT_EQ(Caret(), 13);
  Press(MacKey::Down);
  EXPECT_NEAR(memo_->CaretRect(Caret()).Left, memo_->CaretRect(8).Left, 4);
  Press(MacKey::Down);
  EXPECT_EQ(Caret(), memo_->State().Length());
  Press(MacKey::Up, 0, 5);
  EXPECT_EQ(Caret(), 0);
}

TEST_F(Memo, ExchangesTextWithTheClipboard) {
  memo_->SetText(u"one two");
  memo_->Select(0, 4);
  Command(U'x');
  EXPECT_EQ(memo_->Text(), u"two");
  EXPECT_EQ(Clipboard().AsText(), u"one ");
  Clipboard().SetAsText(u"a\nb\r\nc");
  Press(MacKey::End);
  Command(U'v');
  EXPECT_EQ(memo_->Text(), u"twoa\rb\rc");
  Command(U'a');
  Command(U'c');
  EXPECT_EQ(Clipboard().AsText(), u"twoa\nb\nc") << "line breaks are converted for other programs";

  memo_->SetOptions(qmSingleLine);
  memo_->SetText(u"0123");
  memo_->MaxLength = 6;
  // Replacing the "1" leaves three characters, so three of the six are free and only "two" fits
  // from the start of the clipboard's text.
  memo_->Select(1, 2);
  Command(U'v');
  EXPECT_EQ(memo_->Text(), u"0two23") << "pasting only fills the free space";
  Type(U"x");
  EXPECT_EQ(memo_->Text(), u"0two23");
  memo_->Select(0, 1);
  Type(U"x");
  EXPECT_EQ(memo_->Text(), u"xtwo23");

  memo_->SetOptions(qmSingleLine | qmPassword);
  memo_->SelectAll();
  Command(U'x');
  Command(U'c');
  EXPECT_EQ(memo_->Text(), u"xtwo23");
  EXPECT_EQ(Clipboard().AsText(), u"twoa\nb\nc");
}

TEST_F(Memo, SelectsWithTheMouse) {
  memo_->SetText(u"one two three\rfour");
  Click(Form, PointOf(5).X, PointOf(5).Y);
  EXPECT_EQ(Caret(), 5);
  Click(Form, 205, PointOf(0).Y);
  EXPECT_EQ(Caret(), 13) << "right of the line's end";
  Click(Form, 15, 105);
  EXPECT_EQ(Caret(), 18) << "below the last line";
  Drag(PointOf(1), PointOf(6));
  EXPECT_EQ(Selection(), (Span{1, 6}));
  Mouse(Form, MouseAction::Up, 50, 50);
  Click(Form, PointOf(9).X, PointOf(9).Y, 0, Shift);
  EXPECT_EQ(Selection(), (Span{1, 9}));

  // A double click selects the word around 5, and moving on extends the selection by whole words.
  // The first word stays selected in both directions: moving to 10 gives 4 to 13, and moving back
  // to 1 gives 0 to 7 with the caret in front.
  Drag(PointOf(5), PointOf(5), 0, 2);
  EXPECT_EQ(Selection(), (Span{4, 7}));
  EXPECT_EQ(Caret(), 7);
  Mouse(Form, MouseAction::Move, PointOf(10).X, PointOf(10).Y, 0, MouseFlag::Left);
  EXPECT_EQ(Selection(), (Span{4, 13}));
  Mouse(Form, MouseAction::Move, PointOf(1).X, PointOf(1).Y, 0, MouseFlag::Left);
  EXPECT_EQ(Selection(), (Span{0, 7}));
  EXPECT_EQ(Caret(), 0);
  Mouse(Form, MouseAction::Up, 50, 50);
  Click(Form, PointOf(5).X, PointOf(5).Y, 0, Ctrl);
  EXPECT_EQ(Selection(), (Span{0, 14}));
}

TEST_F(Memo, WrapsAndScrolls) {
  String text;
  // Without a line break, the 960 characters are one line that wraps into many rows, so End goes
  // to the last row and the view has to scroll there.
  for (int i = 0; i < 60; ++i) text += u"words that wrap ";
  memo_->SetText(text);
  EXPECT_EQ(memo_->HMax(), -1);
  EXPECT_GT(memo_->VMax(), 200);
  for (int i = 0; i < memo_->State().Length(); ++i) EXPECT_LE(memo_->CaretRect(i).Left, 200 - 17) << i;
  Press(MacKey::End);
  ASSERT_TRUE(RunUntil([&] { return memo_->CaretRect(Caret()).Bottom <= 100; }));
  EXPECT_GT(memo_->VPos(), 100);
  Mouse(Form, MouseAction::Down, 100, 50, 0, 0);
  EXPECT_EQ(memo_->CharIndexAtPoint(90, 40), Caret());

  memo_->SetOptions(0);
  EXPECT_GT(memo_->HMax(), 2000);
  memo_->SetOptions(qmSingleLine);
  EXPECT_EQ(memo_->VMax(), -1);
}

TEST_F(Memo, KeepsScrollingWhileTheMouseIsHeldOutside) {
  String text;
  for (int i = 0; i < 40; ++i) text += u"line\r";
  memo_->SetText(text);
  // The mouse stops at 150, below the memo's bottom edge at 110, and sends no further moves. The
  // memo must scroll by itself until the caret reaches the end at 40 * 5 = 200.
  Drag(PointOf(0), {50, 150});
  ASSERT_TRUE(RunUntil([&] { return Caret() == memo_->State().Length(); }));
  EXPECT_EQ(Selection(), (Span{0, 200}));
  Mouse(Form, MouseAction::Up, 50, 150);
}

TEST_F(Memo, KeepsAValidStateUnderRandomInput) {
  // The fixed seed repeats the same steps in the same build, so the step number in a failure leads
  // back to it.
  std::mt19937 random(7);
  const auto below = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
  constexpr int keys[] = {MacKey::Left, MacKey::Right,  MacKey::Up,     MacKey::Down, MacKey::Home,
                          MacKey::End,  MacKey::Delete, MacKey::Return, MacKey::Back};
  constexpr char32_t typed[] = {U'a', U'\U0001F600', U'e', U'\u0301', U' ', U'.', U'\u03B1', U'1'};
  constexpr std::uint64_t held[] = {0, 0, Shift, Ctrl, Shift | Ctrl};
  constexpr char32_t commands[] = {U'z', U'x', U'v', U'a'};
  for (int i = 0; i < 2000; ++i) {
    switch (below(8)) {
      case 0:
        Drag({below(230), below(130)}, {below(230), below(130)}, held[below(5)], 1 + below(2));
        Mouse(Form, MouseAction::Up, 100, 50);
        break;
      case 1:
        Command(commands[below(4)]);
        break;
      case 2:
      case 3:
        Press(keys[below(9)], held[below(5)]);
        break;
      case 4:
        if (below(20) == 0) memo_->SetOptions(static_cast<TQuickMemoOptions>(below(32) | below(2) * qmVFadeOut));
        break;
      default:
        Type({&typed[below(8)], 1});
    }
    const TQuickMemoStrings& state = memo_->State();
    ASSERT_LE(state.Selection.Start, state.Selection.End);
    for (const int place : {state.Caret, state.Selection.Start, state.Selection.End}) {
      ASSERT_TRUE(place >= 0 && place <= state.Length()) << i;
      // From inside a character the step would go too far: with an emoji at 1 and 2, place 2 gives
      // NextCharacter(1) = 3. For place 0 the step starts at -1 and has to end at 0.
      ASSERT_EQ(state.NextCharacter(place - 1), place) << "inside a character, after step " << i;
    }
    if (i % 50 == 0) PixelAt(20, 20);
  }
}

TEST_F(Memo, ZoomsWithTheWheel) {
  const float before = memo_->QuickFont()->Height();
  const TPoint point = memo_->ClientToScreen({20, 20});
  EXPECT_TRUE(memo_->DoMouseWheel(ssCtrl, 120, point));
  EXPECT_EQ(memo_->QuickFont()->Height(), before + 1);
  for (int i = 0; i < 50; ++i) memo_->DoMouseWheel(ssCtrl, -120, point);
  EXPECT_EQ(memo_->QuickFont()->Height(), 8);
}

TEST_F(Memo, LosesTheFocusOnReturnAndEscape) {
  auto* next = Add<TQuickEdit>({10, 120, 210, 140});
  memo_->SetOptions(qmSingleLine);
  Press(MacKey::Return);
  EXPECT_TRUE(next->Focused()) << "moves to the next field";
  next->OnAccept = On<&Memo::Count>(this);
  changes_ = 0;
  Press(MacKey::Return);
  EXPECT_EQ(changes_, 1);
  PressKey(Form, MacKey::Escape, 27);
  EXPECT_FALSE(next->Focused());
}

TEST_F(Memo, OffersItsCommandsInAMenu) {
  memo_->SetText(u"one two");
  Clipboard().SetAsText(u"x");
  std::vector<String> usable;
  // Queued ahead of the click so that it runs while the menu is open. It collects the usable
  // captions and closes the menu before it clicks the item. A failed ASSERT_NE leaves just this
  // function and not the test, and the variables it captures must still exist when it runs.
  MainQueue::Queue([&] {
    Settle();
    ASSERT_NE(ActiveQuickMenu, nullptr);
    TMenuItem* selectAll = nullptr;
    for (TMenuItem* item : ActiveQuickMenu->Items()->MergedItems()) {
      if (item->Visible() && item->Enabled() && !item->IsLine()) usable.push_back(item->Caption());
      if (item->Caption() == u"Select all") selectAll = item;
    }
    CloseActiveQuickMenu();
    selectAll->Click();
  });
  Click(Form, 50, 20, 1);
  Settle();
  std::erase(usable, u"Character map");  // offered only on desktops that have one
  EXPECT_EQ(usable, (std::vector<String>{u"Paste", u"Select all", u"Edit", u"Zoom in", u"Zoom out"}));
  EXPECT_EQ(Selection(), (Span{0, 7}));
}

TEST_F(Memo, RejectsWhatItsModeForbids) {
  memo_->SetText(u"fixed");
  memo_->SetAccessMode(qmReadOnly);
  memo_->SetFocus();
  Settle();
  Type(U"x");
  Command(U'e');  // only editable text can be locked and unlocked
  Type(U"x");
  Command(U'a');
  Command(U'x');
  EXPECT_EQ(memo_->Text(), u"fixed");
  Command(U'c');
  EXPECT_EQ(Clipboard().AsText(), u"fixed");
  memo_->SetAccessMode(qmViewOnly);
  EXPECT_EQ(memo_->GetPopupMenu(), nullptr);
  EXPECT_FALSE(memo_->Focused());

  memo_->SetAccessMode(qmFull);
  memo_->SetOptions(qmSingleLine | qmNumerical);
  memo_->SetText(u"");
  memo_->SetFocus();
  Settle();
  // The letters are dropped as they arrive, while digits and the point are kept.
  Type(U"1a2.b5");
  EXPECT_EQ(memo_->Text(), u"12.5");
}
