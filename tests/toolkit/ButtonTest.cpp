/*
 * Tests that drive buttons, check boxes and title bar buttons with simulated mouse and key input
 * or direct calls, then check their state, click count, fade position and drawn pixels. AddButton
 * connects OnClick to the fixture, so Clicks counts the clicks of the buttons it made unless a
 * test replaces the handler. Press, Drag and Release split a click into its steps; with the
 * default bounds, 20, 20 lies on the button and 100, 20 beside it. Fades take time, so tests that
 * look at them either wait with RunUntil or set FancyAnimationsLevel to 0 for a while.
 */
#include <gmock/gmock.h>

#include "runtime/Scope.h"
#include "support/ToolkitFixture.h"
#include "toolkit/buttons/CheckBoxes.h"
#include "toolkit/buttons/SysBtn.h"
#include "toolkit/forms/VectorForm.h"
#include "toolkit/look/UISettings.h"

using namespace meshlo;
using namespace meshlo::testing;
using ::testing::ElementsAre;

namespace {

// Pixels are stored as alpha, red, green and blue from the highest byte down, unlike the result of
// RGB(), which has red in the lowest byte.
constexpr TPixel Red = 0xFFFF0000, Green = 0xFF00FF00, Blue = 0xFF0000FF, White = 0xFFFFFFFF;

class Buttons : public ToolkitTest {
 protected:
  template <class T = TQuickBtn>
  T* AddButton(const TRect& bounds = {10, 10, 60, 40}) {
    T* button = Add<T>(bounds);
    button->OnClick = On<&Buttons::Clicked>(this);
    return button;
  }
  void Clicked(TObject*) { ++Clicks; }
  // Moves before pressing, so that the button has seen the mouse arrive when the press begins.
  void Press(int x, int y) {
    Mouse(Form, MouseAction::Move, x, y);
    Mouse(Form, MouseAction::Down, x, y);
  }
  void Drag(int x, int y) { Mouse(Form, MouseAction::Move, x, y); }
  void Release(int x, int y) { Mouse(Form, MouseAction::Up, x, y); }

  int Clicks = 0;
};

/// Returns four images of 16 x 16 side by side, each in a different color.
Owned<TDIBmp> Strip() {
  Owned<TDIBmp> strip(New<TDIBmp>());
  strip->SetSize(64, 16, 32);
  int x = 0;
  // The comma operator advances x within the loop body, which puts the colors at 0, 16, 32 and 48.
  for (const TPixel color : {Red, Green, Blue, White}) strip->FillRectAlpha({x, 0, x + 16, 16}, color), x += 16;
  // Four cells in a width of 64 make each glyph 16 wide. With the glyph options set in
  // ShowTheGlyphOfTheirState, the cells serve as released, pressed, disabled and under the mouse.
  strip->SetCellCountOrWidth(4);
  return strip;
}

}  // namespace

TEST_F(Buttons, ToggleUnlessTheyArePushButtons) {
  auto* button = AddButton();
  Click(Form, 20, 20);
  EXPECT_TRUE(button->Down());
  EXPECT_EQ(button->Value(), 1);
  Click(Form, 20, 20);
  EXPECT_FALSE(button->Down());
  EXPECT_EQ(Clicks, 2);

  // From here on it is a push button: it is down just while the mouse is held over it. Dragging
  // out raises it and dragging back lowers it again, and a release outside does not count as a
  // click.
  button->SetStayDown(false);
  Press(20, 20);
  EXPECT_TRUE(button->Down());
  Drag(100, 20);
  EXPECT_FALSE(button->Down());
  Drag(30, 30);
  EXPECT_TRUE(button->Down());
  Drag(100, 20);
  Release(100, 20);
  EXPECT_FALSE(button->Down());
  EXPECT_EQ(Clicks, 2);
  Click(Form, 20, 20);
  EXPECT_FALSE(button->Down());
  EXPECT_EQ(Clicks, 3);
}

TEST_F(Buttons, AnotherMouseButtonCancelsThePress) {
  auto* button = AddButton();
  // Runs from both starting states, since a cancelled press must bring back the earlier state and
  // not simply raise the button.
  for (const bool down : {false, true}) {
    button->SetDown(down);
    Press(20, 20);
    EXPECT_NE(button->Down(), down);
    // The last argument selects the right button. Its click ends the press, and the left button's
    // release that follows must neither toggle nor click.
    Click(Form, 20, 20, 1);
    EXPECT_EQ(button->Down(), down);
    Release(20, 20);
    EXPECT_EQ(button->Down(), down);
  }
  EXPECT_EQ(Clicks, 0);
}

TEST_F(Buttons, OptionsChangeTheEffectOfAPress) {
  // Each case presses on the button, drags off it and releases there. The fields hold the state
  // before and the expected results after each of these steps.
  struct Case {
    TTransBtnOptions Options;
    bool DownBefore;
    int ClicksWhenPressed;
    bool DownOutside, DownAtLast;
    int ClicksAtLast;
  };
  // Without options, leaving the button undoes the press. With tbDirectClick the click comes at
  // the press, so leaving changes nothing. With tbNoLostFocus the press survives outside, and the
  // release there clicks. The tbNoRelease cases expect the same results as those without options.
  for (const Case& c : {Case{0, false, 0, false, false, 0}, Case{0, true, 0, true, true, 0},
                        Case{tbDirectClick, false, 1, true, true, 1}, Case{tbNoLostFocus, false, 0, true, true, 1},
                        Case{tbNoRelease, false, 0, false, false, 0}, Case{tbNoRelease, true, 0, true, true, 0}}) {
    Clicks = 0;
    auto* button = AddButton();
    button->SetOptions(c.Options);
    button->SetDown(c.DownBefore);
    Press(20, 20);
    EXPECT_EQ(Clicks, c.ClicksWhenPressed) << c.Options;
    Drag(100, 20);
    EXPECT_EQ(button->Down(), c.DownOutside) << c.Options;
    Release(100, 20);
    EXPECT_EQ(button->Down(), c.DownAtLast) << c.Options;
    EXPECT_EQ(Clicks, c.ClicksAtLast) << c.Options;
    // The next case puts its button in the same place, so this one must be gone to leave the mouse
    // input to it.
    button->Free();
  }
}

TEST_F(Buttons, DisablingCancelsAPress) {
  auto* button = AddButton();
  Press(20, 20);
  EXPECT_TRUE(button->Down());
  button->SetEnabled(false);
  EXPECT_FALSE(button->Down());
  EXPECT_EQ(Clicks, 0);
  button->SetEnabled(true);
  // No release was sent after the press, so a press that was merely suspended would resume with
  // this move.
  Mouse(Form, MouseAction::Move, 25, 25);
  EXPECT_FALSE(button->Down()) << "the press has ended";

  // This state was set and not caused by a press in progress, so disabling has nothing to undo.
  button->SetDown(true);
  button->SetEnabled(false);
  EXPECT_TRUE(button->Down()) << "a toggle button keeps its state";
}

TEST_F(Buttons, SettingTheValueDoesNotClick) {
  auto* button = AddButton();
  // Values outside the range are limited: 5 counts as 1, and -1 below counts as 0. Neither calls
  // OnClick, but ResetToDefault does.
  button->SetValue(5);
  EXPECT_TRUE(button->Down());
  EXPECT_EQ(button->GetNormalizedValue(), 1);
  button->SetValue(-1);
  EXPECT_FALSE(button->Down());
  EXPECT_EQ(Clicks, 0);
  button->SetDown(true);
  button->ResetToDefault();
  EXPECT_FALSE(button->Down());
  EXPECT_EQ(Clicks, 1);
}

TEST_F(Buttons, AcceleratorKeysClick) {
  auto* button = AddButton();
  button->SetCaption(u"&Save");
  PressKey(Form, MacKey::S, U's');
  EXPECT_EQ(Clicks, 0) << "the caption's accelerator requires an AccelKey";
  // 27 is the code of Escape. Once AccelKey is set, both Escape and the letter after the ampersand
  // work.
  button->AccelKey = 27;
  PressKey(Form, MacKey::S, U's');
  EXPECT_EQ(Clicks, 1);
  EXPECT_TRUE(button->Down());
  PressKey(Form, MacKey::Escape, 27);
  EXPECT_EQ(Clicks, 2);
  // The count must stay at 2 through both keys that follow: the first finds the button hidden, the
  // second finds it visible but disabled.
  button->Hide();
  PressKey(Form, MacKey::Escape, 27);
  button->Show();
  button->SetEnabled(false);
  PressKey(Form, MacKey::Escape, 27);
  EXPECT_EQ(Clicks, 2);
}

TEST_F(Buttons, PreciseHitTestFollowsTheShape) {
  auto* button = AddButton({0, 0, 80, 40});
  button->SetStyle(FS_Sober);
  button->Corners.fill(BC_Rounded_Full);
  // The point is inside the bounds but outside the shape. With ends rounded to a radius of 20, the
  // corner's center is 20, 20, and 1, 1 is about 27 away from it. The point 40, 1 lies on the
  // straight top edge and still hits.
  Click(Form, 1, 1);
  EXPECT_EQ(Clicks, 1);
  button->SetPreciseHitTest(true);
  Click(Form, 1, 1);
  EXPECT_EQ(Clicks, 1);
  Click(Form, 40, 1);
  EXPECT_EQ(Clicks, 2);
}

TEST_F(Buttons, ShowTheBackgroundAtRoundCorners) {
  // Both buttons have the same bounds, and the later one is drawn over the earlier one.
  auto *back = AddButton({0, 0, 80, 40}), *front = AddButton({0, 0, 80, 40});
  back->SetStyle(FS_Plain);
  back->SetColor(RGB(255, 0, 0));
  EXPECT_EQ(PixelAt(40, 20), Red) << "the button in front has no glyph";
  front->SetStyle(FS_Sober);
  front->Corners.fill(BC_Rounded_Full);
  EXPECT_EQ(PixelAt(1, 1), Red);
  EXPECT_NE(PixelAt(40, 20), Red);
  // FS_Plain fills the corners although they are still set to round, so nothing of the red button
  // shows at 1, 1.
  front->SetStyle(FS_Plain);
  front->SetColor(RGB(0, 255, 0));
  EXPECT_EQ(PixelAt(1, 1), Green);
}

TEST_F(Buttons, FadeBetweenTheirStates) {
  auto* button = AddButton();
  button->SetFXType(FX_Blend);
  Settle();
  button->SetDown(true);
  // Right after the change the fade must have left 0 without having reached its end, which shows
  // that it neither waits nor jumps.
  EXPECT_GT(button->FXPosition(), 0);
  EXPECT_LT(button->FXPosition(), TCustomQuickBtn::FXFull);
  EXPECT_TRUE(RunUntil([&] { return button->FXPosition() == TCustomQuickBtn::FXFull; }));

  button->FXBlink = FX_BlinkOnPress;
  // The button was already down, so it is raised first to make the next SetDown a new press.
  button->SetDown(false);
  button->SetDown(true);
  // Two rounds of full and zero tell a repeated blink from a single fade.
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(RunUntil([&] { return button->FXPosition() == TCustomQuickBtn::FXFull; })) << i;
    EXPECT_TRUE(RunUntil([&] { return button->FXPosition() == 0; })) << i;
  }
  button->SetDown(false);
  EXPECT_TRUE(RunUntil([&] { return button->FXPosition() == 0; }));
  // Zero is also passed during a blink, so a second look after a pause is needed to show that the
  // blinking has ended.
  RunFor(std::chrono::milliseconds(60));
  EXPECT_EQ(button->FXPosition(), 0);

  // During holds the changed global until the end of the scope, so the level is restored even when
  // an expectation fails.
  const During calm(FancyAnimationsLevel, 0);
  button->SetDown(true);
  EXPECT_EQ(button->FXPosition(), TCustomQuickBtn::FXFull);
}

TEST_F(Buttons, HighVisibilityKeepsThemLit) {
  const During visible(HighVisibilityEnabled, true);
  const During calm(FancyAnimationsLevel, 0);
  auto* button = AddButton();
  button->SetFXType(FX_Color);
  button->FXWhen = FX_OnOver;
  // The effect is set to follow the mouse, yet high visibility lights a button that is down
  // without the mouse, and keeps it lit after the mouse has left. HV_Always lights it even when it
  // is up.
  button->SetDown(true);
  EXPECT_EQ(button->FXPosition(), TCustomQuickBtn::FXFull);
  button->SetMouseOver(true);
  button->SetMouseOver(false);
  EXPECT_EQ(button->FXPosition(), TCustomQuickBtn::FXFull);
  button->SetDown(false);
  EXPECT_EQ(button->FXPosition(), 0);
  button->SetHighVisibility(HV_Always);
  EXPECT_EQ(button->FXPosition(), TCustomQuickBtn::FXFull);
}

TEST_F(Buttons, ShowTheGlyphOfTheirState) {
  auto* list = New<TDIBmpList>(Form);
  // The strip is a temporary that is destroyed at the end of this statement, while the list is
  // used long after it.
  list->SetGlyph(*Strip());
  EXPECT_EQ(list->DefaultWidth, 16);
  EXPECT_EQ(list->DefaultHeight, 16);
  auto* button = AddButton();
  // The options tell which cells the strip contains besides the first. tbAutoSize shrinks the
  // button to one cell, from 10, 10 to 26, 26.
  button->SetOptions(tbHasDownGlyph | tbHasDisabledGlyph | tbHasOnOverGlyph | tbAutoSize);
  button->SetBmpList(list);
  EXPECT_EQ(button->BoundsRect(), (TRect{10, 10, 26, 26}));
  EXPECT_EQ(PixelAt(12, 12), Red);
  button->SetMouseOver(true);
  EXPECT_EQ(PixelAt(12, 12), White);
  // The mouse is still over the button, so this shows the precedence: disabled wins over pressed,
  // and pressed over the mouse.
  button->SetDown(true);
  EXPECT_EQ(PixelAt(12, 12), Green);
  button->SetEnabled(false);
  EXPECT_EQ(PixelAt(12, 12), Blue);

  list->Free();
  EXPECT_EQ(button->BmpList(), nullptr);
  EXPECT_EQ(PixelAt(12, 12), Blue) << "the button still uses the strip";
}

TEST_F(Buttons, BlendTheirGlyphsDuringAFade) {
  auto* button = AddButton();
  button->SetGlyph(*Strip());
  for (const TFXType type : {FX_Blend, FX_HRasterBlend}) {
    button->SetFXType(type);
    button->SetDown(false);
    EXPECT_TRUE(RunUntil([&] { return button->FXPosition() == 0; }));
    EXPECT_EQ(PixelAt(12, 24), Red);
    button->SetDown(true);
    const auto between = [&] { return PixelAt(12, 24) != Red && PixelAt(12, 24) != Green; };
    // The second condition ends the wait if the fade finishes without a mixed color; the next
    // expectation then fails instead of the wait running on.
    EXPECT_TRUE(RunUntil([&] { return between() || button->FXPosition() == TCustomQuickBtn::FXFull; }));
    EXPECT_TRUE(between());
    EXPECT_TRUE(RunUntil([&] { return button->FXPosition() == TCustomQuickBtn::FXFull; }));
    EXPECT_EQ(PixelAt(12, 12), Green);
  }
}

TEST_F(Buttons, ShrinkToTheirGlyphButKeepTheirClickArea) {
  auto* button = AddButton({10, 10, 60, 50});
  button->SetOptions(tbTransparent);
  button->SetGlyph(*Strip());
  // The glyph of 16 x 16 is centered in the old bounds of 50 x 40: 10 + (50 - 16) / 2 = 27 and 10
  // + (40 - 16) / 2 = 22.
  EXPECT_EQ(button->BoundsRect(), (TRect{27, 22, 43, 38}));
  EXPECT_EQ(PixelAt(27, 22), Red);
  // This point is outside the new bounds but inside the old ones, which still take clicks.
  Click(Form, 12, 12);
  EXPECT_EQ(Clicks, 1);
}

TEST_F(Buttons, ShareTheGlyphOfTheirSourceButton) {
  auto *first = AddButton({0, 0, 16, 16}), *second = AddButton({20, 0, 36, 16}), *third = AddButton({40, 0, 56, 16});
  first->SetGlyph(*Strip());
  second->SetSourceButton(first);
  third->SetSourceButton(second);
  // Resolves the source through the chain from third over second to first. The glyph must then
  // survive the deletion of first.
  third->Loaded();
  EXPECT_EQ(PixelAt(42, 2), Red);
  first->Free();
  EXPECT_EQ(PixelAt(42, 2), Red);
  second->SetSourceButton(third);
  third->Loaded();  // a circular reference
  EXPECT_EQ(second->SourceButton(), third);
}

TEST_F(Buttons, CaptionsFollowTheValue) {
  // The handler derives the text from the value it is given, so no caption is set here.
  struct Texts {
    void Get(TObject*, int value, String& text) { text = value ? u"On" : u"Off"; }
  } texts;
  auto* box = AddButton<TQuickCheckBox>();
  box->OnGetText = On<&Texts::Get>(&texts);
  Click(Form, 20, 20);
  EXPECT_TRUE(box->Checked());
  EXPECT_EQ(box->Caption(), u"On");
  box->SetChecked(false);
  EXPECT_EQ(box->Caption(), u"Off");
}

TEST_F(Buttons, CheckMarksLightUp) {
  // Makes the inherited GlyphSize callable from the test.
  class TBox : public TVectorCheckBox {
   public:
    using TVectorCheckBox::GlyphSize;
  };
  auto* box = Add<TBox>({0, 0, 80, 80});
  box->QuickFont()->SetHeight(5);
  EXPECT_EQ(box->GlyphSize(), (TPoint{20, 20}));
  // Extracts the red byte of one pixel of the check mark. The margin of 80 below demands a clear
  // change and leaves the exact shade open.
  const auto red = [&] { return static_cast<int>(PixelAt(14, 40) >> 16 & 0xFF); };
  const int off = red();
  box->SetChecked(true);
  EXPECT_GT(red(), off + 80);
  box->SetHeight(8);
  EXPECT_EQ(box->GlyphSize(), (TPoint{8, 8})) << "never higher than the box";
  // An explicit CheckSize is scaled with the control, 12 * 2 / 1 = 24, and is not limited by the
  // height, which was 8 before scaling.
  box->CheckSize = 12;
  box->ChangeScale(2, 1);
  EXPECT_EQ(box->GlyphSize(), (TPoint{24, 24}));
}

TEST_F(Buttons, TitleBarButtonsControlTheirForm) {
  auto* form = NewBy<TVectorForm>(&TVectorForm::CreateNew, nullptr);
  form->SetBounds(100, 100, 200, 150);
  form->SetSizeLimits({100, 60}, {400, 300});
  form->SetRolledUpSize({120, 30});
  form->Show();
  auto* button = New<TSysBtn>(form);
  button->SetParent(form);
  button->SetBounds(20, 20, 20, 20);
  Settle();
  EXPECT_FALSE(button->StayDown());

  button->SetSysCommand(scMaximize);
  Click(form, 30, 30);
  EXPECT_TRUE(form->Maximized());
  Click(form, 30, 30);
  EXPECT_FALSE(form->Maximized());

  button->SetSysCommand(scRollUp);
  // A roll-up by the left button or Click keeps the right edge: the form spans 100 to 300, so at a
  // width of 120 its left edge moves to 180. The right mouse button keeps the left edge instead.
  const int right = form->BoundsRect().Right, left = form->Left();
  button->Click();
  EXPECT_TRUE(form->RolledUp());
  EXPECT_EQ(form->BoundsRect().Right, right);
  button->Click();
  EXPECT_EQ(form->BoundsRect(), (TRect{left, 100, right, 250}));
  button->MouseUp(mbRight, 0, 5, 5);
  EXPECT_TRUE(form->RolledUp());
  EXPECT_EQ(form->Left(), left);

  button->SetSysCommand(scModalOk);
  button->Click();
  EXPECT_EQ(form->ModalResult(), mrOk);
  button->SetSysCommand(scSystemMenu);
  button->Click();
  EXPECT_TRUE(form->Visible());
  Click(form, 30, 25);
  // The last argument is the click count. The system menu button closes the form on the second
  // click of a double click; the single click before it must not.
  Click(form, 30, 25, 0, 0, 2);
  EXPECT_FALSE(form->Visible());
  form->Show();
  button->SetSysCommand(scClose);
  button->Click();
  EXPECT_FALSE(form->Visible());
  form->Free();
}

TEST_F(Buttons, AreReleasedWhenTheirHandlerThrows) {
  struct Listener {
    void Fail(TObject*) { throw Exception("handler"); }
  } listener;
  auto* button = AddButton();
  button->SetStayDown(false);
  button->OnClick = On<&Listener::Fail>(&listener);
  // The methods are called directly, with coordinates relative to the button, so that the
  // handler's exception reaches EXPECT_THROW without passing through event dispatch.
  button->MouseDown(mbLeft, ssLeft, 10, 10);
  EXPECT_THROW(button->MouseUp(mbLeft, 0, 10, 10), Exception);
  EXPECT_FALSE(button->Down());
  EXPECT_FALSE(button->MouseCapture());
}
