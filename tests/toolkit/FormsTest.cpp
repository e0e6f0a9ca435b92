/*
 * Checks how toolkit forms react to mouse input, size limits, docking, scaling and activation,
 * mainly by comparing bounds and painted pixels with exact values. The fixture builds one framed
 * form with a caption control before each test. Some tests use plain or child forms of their own
 * instead. Input is sent as synthetic mouse events in the coordinates of the receiving form, so a
 * form that moves during a drag needs them worked out again. Effects that run over time are
 * awaited by polling a condition before the result is checked.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>

#include "support/Paths.h"
#include "support/ToolkitFixture.h"
#include "toolkit/forms/NewCaption.h"

using namespace meshlo;
using namespace meshlo::testing;

class Forms : public ToolkitTest {
 protected:
  // The bounds are set before the frame is added, so the 240 by 160 form grows by one pixel on
  // each side. Tests therefore start from the outer rectangle {299, 199, 541, 361}, which is 242
  // by 162.
  void SetUp() override {
    ToolkitTest::SetUp();
    form_ = NewBy<TVectorForm>(&TVectorForm::CreateNew, nullptr);
    form_->SetBounds(300, 200, 240, 160);
    form_->SetColor(0x4A4038);
    form_->SetCaption(u"Reverb on the drums");
    caption_ = New<TNewCaption>(form_);
    caption_->SetParent(form_);
    caption_->SetStyle(CS_SoberAlt);
    caption_->SetTextColors(0xFFFFFF, 0x909090);
    caption_->Loaded();
    form_->ApplyStyleMetrics(fsFlat);  // adds a frame of one pixel around the form
  }
  void TearDown() override {
    // The caption was created with the form as its owner and goes with it, so it is not freed
    // separately.
    FreeAndNil(form_);
    ToolkitTest::TearDown();
  }
  // Both points are in form coordinates as they are when the drag starts. The target is turned
  // into a fixed screen point once, and each event is converted back from the form's current
  // position. With the form at {299, 199}, a target of {140, 30} is screen point {439, 229}; once
  // the form has moved to {339, 219}, the same point is {100, 10} in the form.
  void Drag(TPoint from, TPoint to, std::uint64_t flags = 0) {
    Mouse(form_, MouseAction::Move, from.X, from.Y, 0, flags);
    Mouse(form_, MouseAction::Down, from.X, from.Y, 0, flags | MouseFlag::Left);
    // The form moves with the pointer, so the pointer's coordinates in the form change.
    const TPoint screen{form_->Left() + to.X, form_->Top() + to.Y};
    for (int i = 0; i < 3; ++i)
      Mouse(form_, MouseAction::Move, screen.X - form_->Left(), screen.Y - form_->Top(), 0, flags | MouseFlag::Left);
    Mouse(form_, MouseAction::Up, screen.X - form_->Left(), screen.Y - form_->Top(), 0, flags);
  }

  TVectorForm* form_ = nullptr;
  TNewCaption* caption_ = nullptr;
};

TEST_F(Forms, CanBeMovedAndResizedWithTheMouse) {
  form_->Show();
  Settle();
  Drag({100, 10}, {101, 10});
  EXPECT_EQ(form_->BoundsRect(), (TRect{299, 199, 541, 361})) << "less than the drag threshold";
  Drag({100, 10}, {140, 30});
  EXPECT_EQ(form_->BoundsRect(), (TRect{339, 219, 581, 381}));
  // The last pixel of the 242 by 162 form is {241, 161}, so this grabs the bottom right corner.
  Drag({241, 161}, {260, 180});
  EXPECT_EQ(form_->Width(), 242) << "the size is fixed";

  // Limits and steps apply to the inner size, without the frame. The corner drag below asks for a
  // width of 242 + 22 = 264, which is 262 inside, and the step of 10 brings that down to 260. The
  // height has a step of 1 and follows the full 29 pixels.
  form_->SetSizeLimits({100, 50}, {400, 300}, {10, 1});
  form_->SetBounds(300, 200, 242, 162);
  Drag({241, 161}, {263, 190});
  EXPECT_EQ(form_->BoundsRect(), (TRect{300, 200, 562, 391}));  // the inner width is 260, a multiple of 10
  // Pulling the left edge by 200 would leave an inner width of 60. The minimum of 100 plus the
  // frame gives 102, and the right edge stays at 562, so the left edge stops at 460.
  Drag({0, 80}, {200, 80});
  EXPECT_EQ(form_->BoundsRect(), (TRect{460, 200, 562, 391}));
}

TEST_F(Forms, ResizeTheWindowInWhichTheyFloat) {
  form_->SetSizeLimits({100, 50}, {400, 300});
  form_->Show();
  form_->ManualFloat({300, 200, 540, 360});
  auto* const window = static_cast<TCustomForm*>(form_->HostDockSite());
  // The form's place inside its window must stay the same while the window is resized around it.
  const TPoint inside{form_->Left(), form_->Top()};
  const TRect size = form_->GetClientRect();
  struct Case {
    TPoint From;
    TRect Grown;  // by how much each edge of the window moves
  };
  // The cases share one window and each starts from the bounds the last one left. The size
  // measured beforehand still fits: the right edge is used first, and the bottom edge is used when
  // just the width has changed.
  for (const Case& c : {Case{{size.Right - 1, 80}, {0, 0, 20, 0}}, Case{{100, size.Bottom - 1}, {0, 0, 0, 10}},
                        Case{{0, 80}, {20, 0, 0, 0}}, Case{{0, 0}, {20, 10, 0, 0}}}) {
    const TRect before = window->BoundsRect();
    const TPoint from = form_->ClientToScreen(c.From);
    const auto mouse = [&](std::int64_t action, int dx, int dy) {
      // Dragging the left or top edge moves the window's origin, so the screen point is converted
      // anew for each event.
      const TPoint at = window->ScreenToClient({from.X + dx, from.Y + dy});
      Mouse(window, action, at.X, at.Y, 0, MouseFlag::Left);
    };
    mouse(MouseAction::Down, 0, 0);
    for (const int part : {1, 2}) mouse(MouseAction::Move, 10 * part, 5 * part);
    mouse(MouseAction::Up, 20, 10);
    const TRect& g = c.Grown;
    EXPECT_EQ(window->BoundsRect(),
              (TRect{before.Left + g.Left, before.Top + g.Top, before.Right + g.Right, before.Bottom + g.Bottom}));
    EXPECT_EQ((TPoint{form_->Left(), form_->Top()}), inside);
  }
}

TEST_F(Forms, StayWithinReachAndSnapToEachOther) {
  form_->Show();
  form_->SetBounds(-5000, -5000, 240, 160);
  // A strip of 32 pixels stays reachable at the left side of the work area, while the top may go
  // 16 pixels above it.
  EXPECT_EQ(form_->Left(), Screen->WorkAreaLeft() + 32 - 240);
  EXPECT_EQ(form_->Top(), Screen->WorkAreaTop() - 16);

  Owned<TVectorForm> other(NewBy<TVectorForm>(&TVectorForm::CreateNew, nullptr));
  other->SetBounds(100, 100, 50, 50);
  other->ScreenSnap = form_->ScreenSnap = true;
  other->Show();
  // The other form spans 100 to 150. A left edge at 155 is 5 pixels from its right edge and snaps
  // to 150, and the top goes from 103 to 100. At 170 the gap is 20 pixels, and then the top does
  // not snap either, although it is just 3 pixels off.
  EXPECT_EQ(form_->SnapPosition({155, 103}), (TPoint{150, 100}));
  EXPECT_EQ(form_->SnapPosition({170, 103}), (TPoint{170, 103}));
}

TEST_F(Forms, RollUpAndRestore) {
  form_->Show();
  form_->SetRolledUp(true);
  EXPECT_EQ(form_->Height(), 162) << "there is no smaller size to roll up to";
  form_->SetSizeLimits({100, 50}, {400, 300});
  form_->SetRolledUpSize({100, 20});
  form_->SetInnerBounds(300, 200, 220, 120);
  // The second argument keeps the right edge in place: 520 - 100 = 420. Without it the left edge
  // stays, which is why the later plain restore gives 420 to 640.
  form_->SetRolledUp(true, true);
  EXPECT_EQ(form_->InnerBoundsInParent(), (TRect{420, 200, 520, 220}));
  EXPECT_EQ(form_->GetInnerBoundsState().Height(), 120);
  form_->SetWindowState(wsMinimized);
  EXPECT_TRUE(form_->RolledUp());
  form_->SetWindowState(wsNormal);
  form_->SetMaximized(true);
  // While the form is maximized, the stored state is the full rectangle from before rolling up,
  // not the small one at 420.
  EXPECT_EQ(form_->GetInnerBoundsState(), (TRect{300, 200, 520, 320}));
  form_->SetMaximized(false);
  EXPECT_EQ(form_->InnerBoundsInParent(), (TRect{300, 200, 520, 320})) << "not rolled up";
  form_->SetRolledUp(true, true);
  form_->SetRolledUp(false);
  EXPECT_EQ(form_->InnerBoundsInParent(), (TRect{420, 200, 640, 320}));
  form_->SetRolledUp(true);
  // Restoring to the left from here would put the form 120 pixels outside the work area, as the
  // width grows from 100 to 220 inside the frame.
  form_->SetBounds(Screen->WorkAreaLeft(), 200, form_->Width(), form_->Height());
  form_->SetRolledUp(false, true);
  EXPECT_EQ(form_->Left(), Screen->WorkAreaLeft()) << "the title bar must stay on the screen";
}

TEST_F(Forms, KeepTheirStateWhenTheScaleChanges) {
  form_->MakeSizable();
  auto* child = New<TQuickWinControl>(form_);
  child->SetBounds(10, 30, 50, 20);
  child->SetParent(form_);
  form_->Show();
  form_->SetMaximized(true);
  const TRect maximized = form_->BoundsRect();
  EXPECT_EQ(child->Left(), 9) << "a maximized form has no frame";
  // Scaling a maximized form must leave its visible bounds alone but still double the stored ones:
  // 242 by 162 becomes 484 by 324 once it is restored.
  form_->ScaleBy(2, 1);
  EXPECT_EQ(form_->BoundsRect(), maximized);
  form_->SetMaximized(false);
  EXPECT_EQ(form_->BoundsRect(), (TRect{299, 199, 299 + 484, 199 + 324}));
  EXPECT_EQ(caption_->Left(), 6);  // the frame and the distance from it, both doubled
  EXPECT_EQ(child->Left(), 20);
}

TEST_F(Forms, FollowTheEdgesOfTheirPanel) {
  struct Case {
    TRect Before;
    TWPControlOptions Options;
    TRect After;
  };
  // The panel grows by 40 and 30 pixels. A form touching the right or bottom edge moves with it,
  // or stretches if the resize option for that direction is set. The last case does both: its
  // width stretches to 240 and its top moves from 80 to 110. A form that fills the panel without
  // options stays as it is.
  const Case cases[] = {{{0, 10, 50, 30}, 0, {0, 10, 50, 30}},
                        {{150, 10, 200, 30}, 0, {190, 10, 240, 30}},
                        {{150, 80, 200, 100}, wpSnapHResize | wpSnapVResize, {150, 80, 240, 130}},
                        {{0, 0, 200, 30}, wpSnapHResize, {0, 0, 240, 30}},
                        {{0, 0, 200, 100}, 0, {0, 0, 200, 100}},
                        {{0, 80, 200, 100}, wpSnapHResize, {0, 110, 240, 130}}};
  for (const Case& c : cases) {
    auto* panel = Add<TWPControl>({0, 0, 200, 100});
    panel->Options = wpSnapChildren;
    auto* form = NewBy<TChildVectorForm>(&TChildVectorForm::CreateNew, panel);
    form->SetParent(panel);
    form->SetBoundsRect(c.Before);
    form->MakeSizable();
    form->ScreenSnap = true;
    form->Options |= c.Options;
    panel->SetBounds(0, 0, 240, 130);
    EXPECT_EQ(form->BoundsRect(), c.After);
    panel->Free();
  }
}

TEST_F(Forms, MeasureTheAmpersandInTheirTitle) {
  const auto end = [&](StringView title) {
    form_->SetCaption(String(title));
    return caption_->GetTextRight();
  };
  // The second title is what would remain if the ampersand were swallowed as a shortcut mark, so
  // the extra width must come from the painted character.
  EXPECT_GT(end(u"Rock & Roll"), end(u"Rock  Roll") + 3);
}

TEST_F(Forms, PlainFormsMoveByTheirTitleBar) {
  Owned<TWPForm> plain(NewBy<TWPForm>(&TWPForm::CreateNew, nullptr));
  plain->SetBounds(300, 200, 200, 100);
  New<TNewCaption>(plain.get())->SetParent(plain.get());
  plain->Show();
  Mouse(plain.get(), MouseAction::Down, 50, 10, 0, MouseFlag::Left);
  for (int i = 0; i < 2; ++i) {
    // The press at {50, 10} is screen point {350, 210} and the target is {380, 230}, which moves
    // the form by 30 and 20. The repeated move must not add to that.
    Mouse(plain.get(), MouseAction::Move, 380 - plain->Left(), 230 - plain->Top(), 0, MouseFlag::Left);
  }
  EXPECT_EQ((TPoint{plain->Left(), plain->Top()}), (TPoint{330, 220}));
  Mouse(plain.get(), MouseAction::Up, 50, 10);
}

TEST_F(Forms, PlainFormsResizeByTheirFrameAndHighlightTheirTitle) {
  Owned<TWPForm> plain(NewBy<TWPForm>(&TWPForm::CreateNew, nullptr));
  plain->SetBounds(300, 200, 200, 100);
  plain->UpdateFrameMargins({4, 4, 4, 4}, {});
  plain->SetColor(0x4A4038);
  plain->SetCaption(u"Title");
  auto* caption = New<TNewCaption>(plain.get());
  caption->SetParent(plain.get());
  caption->SetTextColors(0xFFFFFF, 0x303030);
  caption->Loaded();
  plain->Show();
  // Returns the highest luma in the top 20 rows, where the title is. The form's color is the same
  // in both states, so a change comes from the title text.
  const auto look = [&] {
    const auto image = TDIB::CreateDIB(plain->Width(), plain->Height());
    PaintHostToDIB(plain.get(), *image, 0, 0);
    int brightest = 0;
    for (int y = 0; y < 20; ++y) {
      for (int x = 0; x < image->GetWidth(); ++x) brightest = std::max(brightest, ColorLuma(image->GetPixel(x, y)));
    }
    return brightest;
  };
  plain->Perform(WM_NCACTIVATE, 0);
  const int inactive = look();
  plain->Perform(WM_NCACTIVATE, 1);
  EXPECT_GT(look(), inactive);

  const TRect before = plain->BoundsRect();
  const auto hit = [&](int x, int y) {
    // The hit test takes screen coordinates, so the form's origin is added.
    return plain->Perform(WM_NCHITTEST, 0, PointToLParam({before.Left + x, before.Top + y}));
  };
  EXPECT_EQ(hit(50, 50), HTCLIENT);
  EXPECT_EQ(hit(before.Width() - 1, before.Height() - 1), HTBOTTOMRIGHT);
  const int edge = before.Width() - 1;
  Mouse(plain.get(), MouseAction::Down, edge, 60, 0, MouseFlag::Left);
  // The right edge leaves the form's origin in place, so these coordinates need no conversion
  // during the drag.
  Mouse(plain.get(), MouseAction::Move, edge + 30, 60, 0, MouseFlag::Left);
  Mouse(plain.get(), MouseAction::Up, edge + 30, 60);
  EXPECT_EQ(plain->BoundsRect(), (TRect{before.Left, before.Top, before.Right + 30, before.Bottom}));
}

TEST_F(Forms, DimTheirTitleUntilTheyAreActive) {
  caption_->SetStyle(CS_Sober);
  form_->Show();
  // The opacity runs from 128 at level 0 to 256 at level 1; a level of 0.5 would give 192.
  EXPECT_EQ(caption_->Opacity, 128 + std::lround(128 * form_->ActiveLevel()));  // 128 unless the machine is busy
  ASSERT_TRUE(RunUntil([&] { return form_->ActiveLevel() == 1; }));
  EXPECT_EQ(caption_->Opacity, 256);
}

TEST_F(Forms, DarkenTheirFrameWhenTheMouseLeaves) {
  form_->MakeSizable();
  form_->Show();
  const auto frame = [&] {
    const auto image = TDIB::CreateDIB(form_->Width(), form_->Height());
    PaintHostToDIB(form_, *image, 0, 0);
    return image->GetPixel(form_->Width() - 1, 80);
  };
  // Activation has to finish first, or its own fade could change the frame's color and be taken
  // for the effect of the mouse.
  ASSERT_TRUE(RunUntil([&] { return form_->ActiveLevel() == 1; }));
  const TPixel dark = frame();
  Mouse(form_, MouseAction::Move, form_->Width() - 1, 80);
  ASSERT_TRUE(RunUntil([&] { return frame() != dark; }));
  form_->Perform(CM_MOUSELEAVE);
  EXPECT_TRUE(RunUntil([&] { return frame() == dark; }));
}

TEST_F(Forms, ChildFormsBecomeActiveWhenClicked) {
  std::array<TChildVectorForm*, 2> forms{};
  for (int i = 0; i < 2; ++i) {
    auto* form = NewBy<TChildVectorForm>(&TChildVectorForm::CreateNew, Host);
    form->SetParent(Host);
    form->SetBounds(100 * i, 0, 80, 60);
    form->Show();
    forms[static_cast<std::size_t>(i)] = form;
  }
  Settle();
  // Going back to the first form shows that activation also returns to a form that has lost it.
  for (const int clicked : {0, 1, 0}) {
    Click(Form, 100 * clicked + 40, 30);
    Settle();
    EXPECT_EQ(forms[0]->Active(), clicked == 0);
    EXPECT_EQ(forms[1]->Active(), clicked == 1);
  }
}

TEST_F(Forms, PaintTheirFrameAndTitle) {
  form_->MakeSizable();
  form_->Show();
  Mouse(form_, MouseAction::Move, 239, 159);
  ASSERT_TRUE(RunUntil([&] { return form_->ActiveLevel() == 1; }));
  const auto image = TDIB::CreateDIB(240, 160);
  PaintHostToDIB(form_, *image, 0, 0);
  std::filesystem::create_directories(BinDir() + "/pictures");
  image->SaveToFile(ToUtf16(BinDir() + "/pictures/form.png"));
  // The form's color 0x4A4038 has blue in its high byte, while a pixel has red there, so the bytes
  // appear in reverse order behind the opaque alpha.
  EXPECT_EQ(image->GetPixel(120, 100), 0xFF38404Au);
  EXPECT_NE(image->GetPixel(120, 0), image->GetPixel(120, 100));
  bool text = false;
  // Row 12 crosses the title. Column 200 serves as the background, so a differing pixel between 20
  // and 119 counts as text.
  for (int x = 20; x < 120; ++x) text |= image->GetPixel(x, 12) != image->GetPixel(200, 12);
  EXPECT_TRUE(text);
}
