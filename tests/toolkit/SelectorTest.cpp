/*
 * Checks selectors that divide their area into a grid of cells and hold the number of the chosen
 * one. The fixture adds a selector of 100 x 60 pixels and records what OnChange, OnRelease and the
 * application's hint report. Tests click, drag, turn the wheel or set values, then compare the
 * value and these records. Expected cells follow from the width divided by the columns, for
 * example 25 pixels each for 4 columns.
 */
#include <gmock/gmock.h>

#include "runtime/Scope.h"
#include "support/ToolkitFixture.h"
#include "toolkit/buttons/CellSelector.h"

using namespace meshlo;
using namespace meshlo::testing;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

class Selector : public ToolkitTest {
 protected:
  /// Adds a selector of 100 x 60 pixels.
  template <class T = TNoPaintSelector>
  T* AddSelector(int cols, int rows, TSelectorOptions options = 0) {
    T* selector = Add<T>({0, 0, 100, 60});
    selector->SetOptions(options);
    selector->SetGrid(cols, rows);
    selector->OnChange = On<&Selector::Changed>(this);
    selector->OnRelease = On<&Selector::Released>(this);
    Changes.clear();
    return selector;
  }

 public:
  void Changed(TObject* sender) { Changes.push_back(static_cast<TCustomSelector*>(sender)->Value()); }
  void Released(TObject*) { ++Releases; }
  // Must be public: a test body is a derived class, and it may not take the address of a protected
  // method through the name of its base class.
  void Hinted(TObject*) { Hint = Application->Hint(); }

  std::vector<int> Changes;
  int Releases = 0;
  String Hint;
};

}  // namespace

TEST_F(Selector, CountsCellsByRowsOrColumns) {
  struct Case {
    int Cols, Rows;
    TSelectorOptions Options;
    int Cell;
    TRect Rect;
  };
  // Cells are 100 / 3 = 33 pixels wide, which leaves one pixel over. With seMustFit, the edges are
  // rounded from 33.3 and 66.7 to 33 and 67, so the middle cell is wider. Cell 4 is in the second
  // row when counting by rows, but at the top of the third column with seAltOrder.
  for (const auto& [cols, rows, options, cell, rect] :
       {Case{3, 2, 0, 4, {33, 30, 66, 60}}, Case{3, 2, seAltOrder, 4, {66, 0, 99, 30}},
        Case{3, 1, seMustFit, 0, {0, 0, 33, 60}}, Case{3, 1, seMustFit, 1, {33, 0, 67, 60}},
        Case{3, 1, seMustFit | seCacheCellRect, 2, {67, 0, 100, 60}}}) {
    auto* selector = AddSelector(cols, rows, options);
    EXPECT_EQ(selector->Max(), cols * rows - 1);
    EXPECT_EQ(selector->CellRect(cell), rect);
    // Right and Bottom are just outside the cell, hence the - 1.
    for (const TPoint corner : {TPoint{rect.Left, rect.Top}, TPoint{rect.Right - 1, rect.Bottom - 1}})
      EXPECT_EQ(selector->CellAt(corner.X, corner.Y), cell);
    selector->Free();
  }
  EXPECT_EQ(AddSelector(3, 1)->CellAt(99, 70), 2) << "the remaining pixels belong to the last cell";
}

TEST_F(Selector, SelectsOnAPress) {
  auto* selector = AddSelector(4, 1);
  Click(Form, 30, 10);
  Click(Form, 30, 10);
  // The second click hits the selected cell and reports nothing.
  EXPECT_THAT(Changes, ElementsAre(1));
  Mouse(Form, MouseAction::Down, 60, 10, 0, MouseFlag::Left);
  Mouse(Form, MouseAction::Move, 90, 10, 0, MouseFlag::Left);
  Mouse(Form, MouseAction::Up, 90, 10);
  EXPECT_THAT(Changes, ElementsAre(1, 2)) << "a drag needs the right button";
  selector->SetOptions(seCanSlide);
  Mouse(Form, MouseAction::Down, 60, 10, 0, MouseFlag::Left);
  Mouse(Form, MouseAction::Move, 90, 10, 0, MouseFlag::Left);
  Mouse(Form, MouseAction::Up, 90, 10);
  EXPECT_THAT(Changes, ElementsAre(1, 2, 3));

  selector->SetDefaultValue(0);
  // Button 2 restores the default value, wherever the click is.
  Click(Form, 60, 10, 2);
  EXPECT_THAT(Changes, ElementsAre(1, 2, 3, 0));
  // Five presses have ended by now, but only one of them led to OnRelease.
  EXPECT_EQ(Releases, 1);
  EXPECT_EQ(GetCaptureControl(), nullptr);
  selector->SetValue(2);
  EXPECT_EQ(Changes.size(), 4u) << "OnChange is only called for changes by the user";
}

TEST_F(Selector, TogglesBetweenTwoValues) {
  auto* selector = AddSelector(2, 1);
  Click(Form, 10, 10);
  // With two cells, a press switches to the other value, even if it hits the selected cell. With
  // seCanSlide, the cell under the mouse counts instead, so the last click keeps 0.
  Click(Form, 10, 10);
  EXPECT_THAT(Changes, ElementsAre(1, 0));
  selector->SetOptions(seCanSlide);
  Click(Form, 10, 10);
  EXPECT_EQ(selector->Value(), 0);
}

TEST_F(Selector, TheWheelStepsByNotches) {
  auto* selector = AddSelector(5, 1);
  selector->SetValue(2);
  const auto turn = [&](int delta, TShiftState shift = 0) {
    selector->DoMouseWheel(shift, delta, {});
    return selector->Value();
  };
  EXPECT_EQ(turn(120), 1);
  // With Shift, a notch counts for two cells. Turning down raises the value.
  EXPECT_EQ(turn(-120, ssShift), 3);
  EXPECT_EQ(turn(-60), 3) << "half a notch of a touch pad";
  // The two halves add up to a notch.
  EXPECT_EQ(turn(-60), 4);
  EXPECT_EQ(turn(-120), 4);
  selector->SetOptions(seEndless);
  EXPECT_EQ(turn(-120), 0);
  // Two cells back from 0 lead over the end: 4, then 3.
  EXPECT_EQ(turn(240), 3);
}

TEST_F(Selector, ShowsTheHintOfACell) {
  auto* selector = AddSelector(3, 1);
  selector->SetHint(u"|effects target");
  selector->Hints.Add(u"A");
  selector->Hints.Add(u"B");
  const During listening(Application->OnHint, TNotifyEvent(On<&Selector::Hinted>(this)));
  Mouse(Form, MouseAction::Move, 50, 10);
  // The hint of the selector introduces that of the cell. x = 50 is in the second cell, from 33 to
  // 66.
  EXPECT_EQ(Hint, u"effects target: B");
}

TEST_F(Selector, ConvertsNormalizedValues) {
  auto* selector = AddSelector(5, 1);
  selector->SetNormalizedValue(0.75);
  // The highest value is 4, and 0.75 * 4 = 3.
  EXPECT_EQ(selector->Value(), 3);
  EXPECT_EQ(selector->GetNormalizedValue(), 0.75);
}

TEST_F(Selector, FadesTheSelection) {
  auto* selector = AddSelector(3, 1, seAnimate);
  const auto level = [&](int cell) { return selector->GetCellInfo(cell).Level; };
  selector->ChangeValue(1, true);
  // Directly after the change, the old cell is still partly lit and the new one is not yet fully
  // lit.
  EXPECT_GT(level(0), 0);
  EXPECT_LT(level(1), 1);
  EXPECT_TRUE(RunUntil([&] { return level(0) == 0 && level(1) == 1; }));
  selector->Hide();
  selector->ChangeValue(2, true);
  EXPECT_EQ(level(1), 0);
  EXPECT_EQ(level(2), 1) << "a hidden selector does not fade";
}

namespace {

struct PaintedCells {
  std::vector<int> Cells;
  void Paint(TObject*, int cell, float, const TRect&) { Cells.push_back(cell); }
};

}  // namespace

TEST_F(Selector, PaintsTheSelectedCellLast) {
  auto* selector = AddSelector<TPaintBoxSelector>(4, 1);
  selector->SetValue(1);
  PaintedCells painted;
  selector->OnPaintCell = On<&PaintedCells::Paint>(&painted);
  // Reading a pixel makes the selector paint; its color does not matter.
  PixelAt(0, 0);
  // Being last, the selected cell stays on top wherever it overlaps its neighbors.
  EXPECT_THAT(painted.Cells, ElementsAre(0, 2, 3, 1));
}

TEST_F(Selector, SwitchHasOneRowOrOneColumn) {
  auto* selector = AddSelector<TSwitchSelector>(3, 4);
  // A grid of 3 x 4 would allow values up to 11, but a switch does not take it.
  EXPECT_EQ(selector->Max(), 1);
  selector->SetGrid(1, 4);
  EXPECT_EQ(selector->Max(), 3);
}
