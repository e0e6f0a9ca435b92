/*
 * Exercises how quick controls paint, and how clicks, scaling, scrolling, fading and freeing go
 * along with it. The two test controls fill themselves with a flat color and log the clip
 * rectangle of each background paint, so a test can check both the resulting pixels and the work
 * done for them. Where the amount of painting matters, a test lets pending paints finish, clears
 * the logs, makes a change and then compares what was logged. Later siblings lie above earlier
 * ones, and a pixel that no control covers reads as 0.
 */
#include <gmock/gmock.h>

#include <random>

#include "support/ToolkitFixture.h"
#include "toolkit/buttons/CellSelector.h"
#include "toolkit/buttons/CheckBoxes.h"
#include "toolkit/buttons/SheetSelector.h"
#include "toolkit/painting/QuickPaintBox.h"
#include "toolkit/text/QuickLabel.h"
#include "toolkit/text/QuickMemo.h"

using namespace meshlo;
using namespace meshlo::testing;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

constexpr TPixel Red = 0xFFFF0000, Green = 0xFF00FF00, Blue = 0xFF0000FF;

/// Fills itself with a color, and records the parts that are painted.
template <class Base>
class TFilled : public Base {
 public:
  TPixel Fill = Red;
  // In the control's own coordinates, not those of its host.
  std::vector<TRect> Painted;

  void PaintBackground() override {
    TDIB* image = this->QuickCanvas().DIB;
    Painted.push_back(image->ClipRect());
    // The fill covers the whole control, while the clip logged above tells how much was asked for.
    // Blue marks the pass over the children, whatever Fill is, so a single pixel shows whether
    // that pass ran.
    image->FillRectAlpha(GetLocalRect(this), this->QuickCanvas().PaintsOverChildren ? Blue : Fill);
  }
};

class TTile : public TFilled<TQuickGraphicControl> {
  MESHLO_CLASS(TTile, TFilled<TQuickGraphicControl>)
 public:
  int Clicks = 0;
  void Click() override { ++Clicks; }
};
MESHLO_DEFINE_CLASS(TTile)

class TBox : public TFilled<TQuickWinControl> {
  MESHLO_CLASS(TBox, TFilled<TQuickWinControl>)
};
MESHLO_DEFINE_CLASS(TBox)

}  // namespace

using QuickPaint = ToolkitTest;

TEST_F(QuickPaint, PaintsOnlyVisibleParts) {
  auto* back = Add<TTile>({0, 0, 40, 40});
  auto* hidden = Add<TTile>({10, 10, 30, 30});
  auto* front = Add<TTile>({5, 5, 35, 40});
  front->Fill = Green;
  Settle();
  EXPECT_EQ(PixelAt(2, 2), Red);
  EXPECT_EQ(PixelAt(20, 20), Green);
  // Its span of 10 to 30 lies within front's 5 to 35 by 5 to 40, so an opaque front spares it any
  // painting.
  EXPECT_THAT(hidden->Painted, IsEmpty());

  back->Painted.clear();
  front->Painted.clear();
  hidden->Invalidate();
  back->InvalidateRect({10, 10, 20, 20});
  Settle();
  EXPECT_THAT(back->Painted, IsEmpty());
  // This strip ends at row 3 and front starts at row 5, so front has no reason to paint.
  back->InvalidateRect({0, 0, 10, 3});
  Settle();
  EXPECT_THAT(back->Painted, ElementsAre(TRect{0, 0, 10, 3}));
  EXPECT_THAT(front->Painted, IsEmpty());

  front->SetTransparent(true);
  front->SetBounds(5, 5, 30, 36);
  Settle();
  EXPECT_FALSE(hidden->Painted.empty());
}

TEST_F(QuickPaint, RepaintsAfterChangesOfPositionOrderAndVisibility) {
  auto* first = Add<TTile>({0, 0, 40, 40});
  auto* second = Add<TTile>({20, 0, 60, 40});
  second->Fill = Green;
  EXPECT_EQ(PixelAt(30, 5), Green);
  first->BringToFront();
  EXPECT_EQ(PixelAt(30, 5), Red);
  first->SetLeft(100);
  EXPECT_EQ(PixelAt(30, 5), Green);
  EXPECT_EQ(PixelAt(110, 5), Red);
  second->Hide();
  EXPECT_EQ(PixelAt(30, 5), 0u);
  Host->Hide();
  // Changes made while the host is hidden must still show once the host is back.
  second->Show();
  second->Invalidate();
  Host->Show();
  EXPECT_EQ(PixelAt(30, 5), Green);
  first->Free();
  EXPECT_EQ(PixelAt(110, 5), 0u);
}

TEST_F(QuickPaint, BlendsTranslucentControlsWithTheBackground) {
  Add<TTile>({0, 0, 40, 40});
  auto* box = Add<TBox>({0, 0, 20, 20});
  box->Fill = Blue;
  auto* inside = Add<TTile>({10, 10, 20, 20}, box);
  inside->Fill = Green;
  SetControlOpacity(box, 128);
  EXPECT_EQ(PixelAt(5, 5), 0xFF7F007Fu);
  // Box and child are merged first, then blended as one: at 128 of 256, green and red each
  // contribute 255 / 2, cut to 0x7F. Blending them one by one would leave some blue here.
  EXPECT_EQ(PixelAt(15, 15), 0xFF7F7F00u);
  SetControlOpacity(box, 0);
  EXPECT_EQ(PixelAt(5, 5), Red);
}

TEST_F(QuickPaint, ContainersPaintTheirChildrenInTheirHost) {
  auto* box = Add<TBox>({10, 10, 60, 60});
  auto* tile = Add<TTile>({40, 40, 80, 80}, box);  // extends beyond the box
  tile->Fill = Green;
  EXPECT_EQ(PixelAt(20, 20), Red);
  EXPECT_EQ(PixelAt(55, 55), Green);
  EXPECT_EQ(PixelAt(65, 65), 0u);
  Settle();
  tile->Painted.clear();
  tile->Invalidate();
  Settle();
  // The tile starts at 50 in host coordinates and the box ends at 60, so 10 of its 40 pixels are
  // left each way.
  EXPECT_THAT(tile->Painted, ElementsAre(TRect{0, 0, 10, 10}));

  box->SetQuickOption(qoPaintOverChildren, true);
  InvalidateHostPaintList(box);
  EXPECT_EQ(PixelAt(55, 55), Blue);

  Click(Form, 55, 55);
  // The box covers the tile only visually; the click still goes to the child.
  EXPECT_EQ(tile->Clicks, 1);
  tile->SetSolid(false);
  Click(Form, 55, 55);
  EXPECT_EQ(tile->Clicks, 1);
}

TEST_F(QuickPaint, ScrollingRepaintsOnlyTheUncoveredPart) {
  auto* box = Add<TBox>({0, 0, 60, 60});
  auto* tile = Add<TTile>({0, 0, 60, 100}, box);
  const auto painted = [&] { return !tile->Painted.empty(); };
  EXPECT_TRUE(RunUntil(painted));
  tile->Painted.clear();
  ScrollChildren(box, 0, -20);
  ScrollQuickControl(box, {0, 0, 60, 60}, 0, -20);
  EXPECT_TRUE(RunUntil(painted));
  EXPECT_EQ(tile->Top(), -20);
  // The box now shows tile rows 20 to 80. Rows 20 to 60 were on screen before and are reused,
  // which leaves the last 20.
  EXPECT_THAT(tile->Painted, ElementsAre(TRect{0, 60, 60, 80}));
  tile->SetNoScroll(true);
  ScrollChildren(box, 0, -20);
  EXPECT_EQ(tile->Top(), -20);
}

TEST_F(QuickPaint, HotRectGrowsWithTheMarginsAndTheScale) {
  auto* tile = Add<TTile>({10, 10, 50, 30});
  tile->Margins.SetBounds(2, 3, 4, 5);
  tile->SetHotMargins(true);
  EXPECT_EQ(tile->HotRect(), (TRect{-2, -3, 44, 25}));
  // This is (-1, -2) in the tile: outside its bounds, but inside the left margin of 2 and the top
  // margin of 3.
  Click(Form, 9, 8);
  EXPECT_EQ(tile->Clicks, 1);
  tile->ChangeScale(2, 1);
  EXPECT_EQ(tile->HotRect(), (TRect{-4, -6, 88, 50}));
}

TEST_F(QuickPaint, ControlsCanBeFreedInOnResize) {
  struct Freer {
    void Free(TObject* control) { control->Free(); }
  } freer;
  const auto free = [&]<class T>(std::type_identity<T>) {
    for (const bool scaled : {false, true}) {
      T* control = Add<T>({0, 0, 50, 20});
      const TWatch watch(control);
      control->OnResize = On<&Freer::Free>(&freer);
      // Either call runs the handler from within the control's own method, which must not touch
      // the control once the handler has returned.
      scaled ? control->ChangeScale(2, 1) : control->SetWidth(60);
      EXPECT_FALSE(watch) << T::Info.Name << scaled;
    }
  };
  const auto freeAll = [&]<class... T>() { (free(std::type_identity<T>()), ...); };
  freeAll.operator()<TQuickLabel, TVectorCheckBox, TQuickPaintBox, TQuickSheetSelector, TQuickScroller, TQuickEdit>();
}

TEST_F(QuickPaint, DisabledControlsFade) {
  auto* tile = Add<TTile>({0, 0, 40, 40});
  Settle();
  tile->SetShowDisabled(true);
  // The fade has begun when the setter returns, but has not yet reached its end value of 100.
  EXPECT_LT(tile->Opacity, 256);
  EXPECT_GT(tile->Opacity, 100);
  EXPECT_TRUE(RunUntil([&] { return tile->Opacity == 100; }));
  tile->Hide();
  // A hidden control skips the fade and is back at full opacity at once.
  tile->SetShowDisabled(false);
  EXPECT_EQ(tile->Opacity, 256);
}

TEST_F(QuickPaint, LeavesNoStalePixels) {
  // The fixed seed makes a failure repeatable, so the step in its message can be reached again.
  std::mt19937 random(1);
  const auto upTo = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
  // The root box stays out of controls, so it is never moved, hidden or reparented. Change 6 can
  // therefore move any control into it without creating a cycle.
  std::vector<TWinControl*> boxes{Add<TBox>({0, 0, 200, 100})};
  std::vector<TControl*> controls;
  const auto place = [&](TControl* control) {
    // Positions start at -10, so controls also get cut off at the edges of their parent; sizes are
    // at least 1.
    control->SetBounds(upTo(120) - 10, upTo(70) - 10, 1 + upTo(80), 1 + upTo(60));
  };
  const auto add = [&]<class T>(T* control) {
    control->Fill = 0xFF000000 | random();
    control->SetTransparent(upTo(3) == 0);
    controls.push_back(control);
    return control;
  };
  for (int i = 0; i < 14; ++i) {
    TWinControl* parent = boxes[static_cast<std::size_t>(upTo(static_cast<int>(boxes.size())))];
    // New boxes join the possible parents, so later controls can be nested several levels deep.
    i % 2 ? void(add(Add<TTile>({}, parent))) : boxes.push_back(add(Add<TBox>({}, parent)));
  }
  for (int step = 0; step < 400; ++step) {
    TControl* control = controls[static_cast<std::size_t>(upTo(static_cast<int>(controls.size())))];
    const int change = upTo(7);
    if (change < 2) place(control);
    if (change == 2) control->SetVisible(!control->Visible());
    if (change == 3) control->BringToFront();
    if (change == 4) control->SendToBack();
    if (change == 5) SetControlOpacity(control, upTo(3) * 128);
    if (change == 6) control->SetParent(boxes[0]);
    ASSERT_TRUE(ShowsNothingStale()) << step << ": " << change;
  }
}

/// Each repaint must start with the background behind the corners.
TEST_F(QuickPaint, RoundCornersStayClean) {
  auto* ground = Add<TBox>({0, 0, 200, 100});
  auto* label = Add<TQuickLabel>({10, 10, 70, 30}, ground);
  label->SetOptions(0);
  label->SetStyle(QL_Rounded);
  auto* selector = Add<TSwitchSelector>({100, 10, 160, 30}, ground);
  selector->SetGrid(2, 1);
  // Repeated because corners blended over their previous result, not over the ground, would build
  // up from one paint to the next.
  for (int i = 0; i < 3; ++i) {
    label->SetCaption(IntToText(i));
    selector->SetValue(i % 2);
    EXPECT_TRUE(ShowsNothingStale()) << i;
  }
}
