/*
 * Checks on the screen itself that forms follow the mouse, that frames glow under it, and that
 * menus cover what lies below them and close on a click outside. Input goes either to the display
 * or straight to a menu window, and much of the outcome is read as screen pixels. These change
 * some time after the input, so the checks wait with RunUntil. Open takes a function that works on
 * the menu while it is shown.
 */
#include <gtest/gtest.h>

#include "support/DisplayFixture.h"
#include "support/MenuFixture.h"
#include "toolkit/forms/VectorForm.h"

using namespace meshlo;
using namespace meshlo::testing;

class MenuDisplay : public Displayed<MenuTest> {
 protected:
  /// Returns whether the left edge of the item gets this color.
  static bool Shows(TQuickPopupMenuWindow* window, int index, TColor32 color) {
    const TRect rect = window->ItemRectOnScreen(index);
    // The pixel lies slightly inside the corner. Red and blue change places because menu colors
    // and screen pixels hold them in opposite order.
    return RunUntil([&] { return ScreenPixel(rect.Left + 1, rect.Top + 2) == ExchangeRedBlue(color); });
  }
};

TEST_F(MenuDisplay, FormsFollowAFastMouse) {
  Owned<TVectorForm> form(NewBy<TVectorForm>(&TVectorForm::CreateNew, nullptr));
  form->SetBounds(500, 300, 200, 100);
  form->Show();
  ASSERT_TRUE(RunUntil([] { return ScreenPixel(550, 350) != 0; }));
  SendPointer(PointerEvent::Press, 550, 350);
  for (const int x : {560, 600, 650, 700}) {
    // The press came 50 pixels right of the form's left edge, and this distance must stay: 560
    // puts the edge at 510. The jumps grow from 10 to 50 pixels, and each has to be followed
    // before the next is sent.
    SendPointer(PointerEvent::Move, x, 350);
    EXPECT_TRUE(RunUntil([&] { return form->Left() == x - 50; })) << form->Left();
  }
  SendPointer(PointerEvent::Release, 700, 350);
}

TEST_F(MenuDisplay, FramesGlowUnderTheMouse) {
  Owned<TVectorForm> form(NewBy<TVectorForm>(&TVectorForm::CreateNew, nullptr));
  form->SetBounds(500, 300, 200, 100);
  form->ApplyStyleMetrics(fsSizeable);
  form->MakeSizable();
  form->SetColor(0x3B3731);  // a bluish gray
  form->Show();
  ASSERT_TRUE(RunUntil([&] { return form->ActiveLevel() == 1; }));
  RunFor(std::chrono::milliseconds(50));
  const int right = form->Left() + form->Width() - 1, middle = form->Top() + form->Height() / 2;
  // Read only once the form is active and a short wait is over, as this is the color to which the
  // frame must return.
  const std::uint32_t dark = ScreenPixel(right, middle);
  SetCursorPos(right, middle + 5);
  const auto blueness = [&] {
    const std::uint32_t color = ScreenPixel(right, middle);
    // Subtracts the upper part of the color from its lowest byte. The form's own color would give
    // 0x3B - 0x31 = 10, far below the 100 that is expected.
    return static_cast<int>(color & 0xFF) - static_cast<int>(color >> 16);
  };
  EXPECT_TRUE(RunUntil([&] { return blueness() > 100; })) << "sky blue";
  SetCursorPos(1200, 900);
  EXPECT_TRUE(RunUntil([&] { return ScreenPixel(right, middle) == dark; }));
}

TEST_F(MenuDisplay, EachLevelCoversThoseBelow) {
  for (const char16_t* caption : {u"One", u"More", u"Two"}) AddItem(caption);
  for (const char16_t* caption : {u"Three", u"Four"}) AddItem(caption, Menu->Items()->Items(1));
  const TPoint at{150, 120};  // over the form
  const std::uint32_t form = ScreenPixel(at.X + 10, at.Y + 10);
  Open(
      [&] {
        TQuickPopupMenuWindow* root = Top();
        const TQuickMenuProp& look = root->Prop;
        EXPECT_TRUE(Shows(root, 0, look.BackgroundColor));
        const auto use = [](TQuickPopupMenuWindow* window, std::int64_t action, int index) {
          const TRect& rect = window->Infos()[static_cast<std::size_t>(index)].Bounds;
          Mouse(window, action, rect.Left + 9, rect.Top + 9);
        };
        use(root, MouseAction::Move, 1);
        EXPECT_TRUE(Shows(root, 1, look.HighlightColor));
        ASSERT_TRUE(RunUntil([&] { return Menu->Windows().size() == 2; }));
        // Top now returns the submenu's window, while root still points to the first level.
        use(Top(), MouseAction::Move, 1);
        EXPECT_TRUE(Shows(Top(), 0, look.BackgroundColor));
        EXPECT_TRUE(Shows(Top(), 1, look.HighlightColor));
        EXPECT_TRUE(Form->Active());
        use(Top(), MouseAction::Down, 1);
        use(Top(), MouseAction::Up, 1);
      },
      at);
  EXPECT_TRUE(RunUntil([&] { return ScreenPixel(at.X + 10, at.Y + 10) == form; }));
}

TEST_F(MenuDisplay, AnyClickOutsideClosesMenus) {
  AddItem(u"More");
  for (const char16_t* caption : {u"One", u"Two"}) AddItem(caption, Menu->Items()->Items(0));
  int chosen = 0;
  struct Counter {
    int& Clicks;
    void Count(TObject*) { ++Clicks; }
  } counter{chosen};
  Menu->Items()->Items(0)->Items(1)->OnClick = On<&Counter::Count>(&counter);
  const TPoint desktop{1200, 900};  // like another program's window or a title bar
  const TPoint form = Form->ClientToScreen({5, 5});
  // Tries both places with one open level and with two; in each case a single click has to close
  // all levels.
  for (const bool subMenu : {false, true}) {
    for (const TPoint at : {desktop, form}) {
      Open([&] {
        if (subMenu) Menu->ItemAction(Top(), 0);
        ASSERT_EQ(Menu->Windows().size(), subMenu ? 2u : 1u);
        ClickWithMouse(at.X, at.Y);
        EXPECT_TRUE(RunUntil([&] { return Menu->Windows().empty(); })) << at.X << " " << subMenu;
      });
    }
  }
  EXPECT_EQ(chosen, 0);
  Open([&] {
    Menu->ItemAction(Top(), 0);
    const TPoint at = PointOf(Top(), 1);
    ClickWithMouse(at.X, at.Y);
    EXPECT_TRUE(RunUntil([&] { return Menu->Windows().empty(); }));
  });
  // The count was still 0 after the clicks outside, so 1 shows that a click in the submenu counts
  // as inside and chooses its item once.
  EXPECT_EQ(chosen, 1);
}
