/*
 * Drives scroll bars with simulated mouse, wheel and keyboard input, and checks their positions,
 * callbacks and painted pixels. The fixture builds bars on which one unit is one pixel, so most
 * expected positions follow directly from mouse coordinates. Its handlers record the elastic
 * position at each change and count the releases. The bars of a test share these records, and
 * adding a bar clears only the changes. Animation tests wait for a state, and some repeat a whole
 * gesture if the machine was too slow. The last two tests cover the timers.
 */
#include <gmock/gmock.h>

#include <chrono>
#include <cmath>
#include <functional>

#include "runtime/Scope.h"
#include "support/ToolkitFixture.h"
#include "toolkit/look/UISettings.h"
#include "toolkit/painting/CursorDrag.h"
#include "toolkit/painting/QuickTimers.h"
#include "toolkit/painting/SharedTimer.h"
#include "toolkit/scrolling/NumBar.h"

using namespace meshlo;
using namespace meshlo::testing;
using std::chrono::milliseconds;
using ::testing::ElementsAre;

namespace {

class Scroller : public ToolkitTest {
 protected:
  static constexpr int y = 8;  // inside all bars of these tests

  void SetUp() override {
    ToolkitTest::SetUp();
    Form->SetBounds(100, 100, 300, 200);
    Host->SetBounds(0, 0, 300, 200);
  }

  /// Adds a bar that is 200 pixels long, with arrows of 20 pixels and a knob of 60. One unit is one pixel.
  template <class T = TQuickScroller>
  T* AddBar(TNumBarOptions options = nbSlideKnob) {
    // The knob gets what the arrows and the range leave: 200 - 2 * 20 - 100 = 60 pixels. Its left
    // edge is therefore at 20 + position, which the tests use to choose where to press.
    auto* bar = Add<T>({0, 0, 200, 17});
    bar->SetBtnStyle(FS_VectorTransparent);
    bar->SetArrowsWidth(20);
    bar->SetOptions(options | nb1To1KnobWidth);
    bar->SetMinMax(0, 100);
    bar->OnChange = On<&Scroller::Changed>(this);
    bar->OnRelease = On<&Scroller::Released>(this);
    // Bars added earlier in the same test report to the same list, so their changes must not be
    // counted for this one. Releases is not reset.
    Changes.clear();
    return bar;
  }
  // Records the elastic position, not Position(), which already holds the target while the bar
  // still glides.
  void Changed(TObject* sender) { Changes.push_back(static_cast<TQuickScroller*>(sender)->GetElasticPosition()); }
  void Released(TObject*) { ++Releases; }

  // Moves the mouse to the place before pressing. The left flag is set even if another button is
  // passed.
  void Press(int x, std::uint64_t flags = 0, int button = 0) {
    Mouse(Form, MouseAction::Move, x, y, 0, flags);
    Mouse(Form, MouseAction::Down, x, y, button, flags | MouseFlag::Left);
  }
  void Drag(int x) { Mouse(Form, MouseAction::Move, x, y, 0, MouseFlag::Left); }
  void Release(int x, int button = 0) { Mouse(Form, MouseAction::Up, x, y, button); }

  std::vector<double> Changes;
  int Releases = 0;
};

}  // namespace

TEST_F(Scroller, KeepsItsPositionInTheRange) {
  struct Case {
    TNumBarOptions Options;
    double Position, Result;
  };
  // Halves are rounded to the even neighbor: 50.5 becomes 50 and 51.5 becomes 52. An endless bar
  // goes to the opposite end and does not carry the excess over, so 107 gives 0 and not 7.
  for (const auto& [options, position, result] :
       {Case{0, 50.3, 50.3}, Case{nbInteger, 50.5, 50}, Case{nbInteger, 51.5, 52}, Case{0, -7, 0}, Case{0, 107, 100},
        Case{nbEndless, -7, 100}, Case{nbEndless, 107, 0}}) {
    TQuickScroller* bar = AddBar(options);
    bar->MoveToPos(true, 0, position);
    EXPECT_EQ(bar->Position(), result);
    // A new bar is at 0, so the cases that end at 0 must not call OnChange.
    EXPECT_EQ(Changes.size(), result != 0) << "only real changes are reported";
    bar->Free();
  }
  TQuickScroller* bar = AddBar();
  bar->SetPosition(80);
  // A shrinking range pulls the position along, from 80 to 60. An empty range even disables the
  // bar.
  bar->SetMinMax(0, 60);
  EXPECT_EQ(bar->Position(), 60);
  EXPECT_TRUE(bar->Enabled());
  bar->SetMinMax(0, 0);
  EXPECT_FALSE(bar->Enabled());

  // TNumBar forces whole numbers and drops the selection option, whatever the caller asks for.
  auto* whole = AddBar<TNumBar>(nbCanSelect);
  EXPECT_EQ(whole->Options() & (nbInteger | nbCanSelect), nbInteger);
}

TEST_F(Scroller, TheKnobFollowsTheMouse) {
  TQuickScroller* bar = AddBar();
  bar->SetPosition(33.25);
  Press(60);  // on the knob, which begins at 54
  EXPECT_EQ(bar->Position(), 33.25) << "pressing the knob does not move it";
  Drag(70);
  EXPECT_EQ(bar->Position(), 43.25);
  Drag(500);
  EXPECT_EQ(bar->Position(), 100);
  // The position follows from the distance to the place of the press, so the 400 pixels beyond the
  // end have to be undone first. Back at 60, the bar has its old position again.
  Drag(60);
  EXPECT_EQ(bar->Position(), 33.25);
  Release(60);
  EXPECT_EQ(Releases, 1);
  Drag(90);
  EXPECT_EQ(bar->Position(), 33.25);

  Press(150);  // beside the knob, whose center jumps to the mouse
  Release(150);
  // The knob is centered on 150, so its left edge is at 120 and the position is 120 - 20 = 100.
  EXPECT_EQ(bar->Position(), 100);
  bar->SetOptions(bar->Options() | nbSlideKnobOnly);
  Press(30);
  EXPECT_EQ(bar->Position(), 100);
  Drag(20);
  // The press at 30 does not move the knob, but the drag still counts from there: 10 pixels to the
  // left turn 100 into 90.
  EXPECT_EQ(bar->Position(), 90);
  Release(20);

  // This replaces all options, so sliding the knob is off as well. Dragging 10 pixels to the left
  // now raises the position from 90 to 100.
  bar->SetOptions(nbReversed);
  Press(100);
  Drag(90);
  Release(90);
  EXPECT_EQ(bar->Position(), 100) << "the content follows the mouse";
}

TEST_F(Scroller, HeldArrowsRepeat) {
  TQuickScroller* bar = AddBar();
  bar->LineSize = 2;
  // Taken before the press, so that the measured time cannot be shorter than the real delay before
  // the first repetition.
  const auto pressed = std::chrono::steady_clock::now();
  // The right arrow covers 180 to 200. The first step of 2 comes with the press itself, the others
  // come from a timer.
  Press(190);
  EXPECT_EQ(bar->Position(), 2);
  EXPECT_TRUE(RunUntil([&] { return bar->Position() > 2; }));
  EXPECT_GE(std::chrono::steady_clock::now() - pressed, milliseconds(150));
  EXPECT_TRUE(RunUntil([&] { return bar->Position() >= 10; }));
  Release(190);
  const double stopped = bar->Position();
  RunFor(milliseconds(80));
  EXPECT_EQ(bar->Position(), stopped);
  EXPECT_EQ(Releases, 1);

  Press(30, MouseFlag::Shift);  // a step towards the mouse
  Release(30);
  EXPECT_EQ(bar->Position(), stopped) << "the knob covers this place";
  // Without Shift, the knob would jump to the mouse. With it, the bar moves by only one LineSize.
  Press(150, MouseFlag::Shift);
  Release(150);
  EXPECT_EQ(bar->Position(), stopped + 2);
  // The bar is freed while its left arrow is held. It must take its repeat timer along, so there
  // is nothing left to cancel.
  Press(10);
  bar->Free();
  EXPECT_FALSE(CancelSharedTimerFor(bar));
}

TEST_F(Scroller, TheWheelStepsByLines) {
  struct Case {
    double LineSize;
    TShiftState Shift;
    std::vector<int> Deltas;
    double Result;
  };
  // Fine steps are proportional: a quarter of a notch with lines of 4 moves by 1, and six events
  // of -10 make half a notch, which moves by 2. With ssDouble, the wheel works in the opposite
  // direction. With lines of 10, small events are collected: three of -20 are enough for a whole
  // line, but -20, -20, 20 are not.
  const Case cases[] = {
      {4, 0, {-WheelNotch}, 54},       {4, 0, {WheelNotch / 4}, 49},
      {4, ssDouble, {WheelNotch}, 54}, {4, 0, {-10, -10, -10, -10, -10, -10}, 52},  // a touch pad
      {10, 0, {-5 * WheelNotch}, 60},                                               // few lines: one line per event
      {10, 0, {-20, -20, -20}, 60},    {10, 0, {-20, -20, 20}, 50},
  };
  for (const Case& c : cases) {
    auto* bar = AddBar<TNumBar>();
    bar->SetPosition(50);
    bar->LineSize = c.LineSize;
    // The event counts as handled even if it is too small to move the bar.
    for (const int delta : c.Deltas) EXPECT_TRUE(bar->DoMouseWheel(c.Shift, delta, {}));
    EXPECT_EQ(bar->Position(), c.Result) << c.LineSize << " " << c.Deltas[0];
    bar->Free();
  }
}

TEST_F(Scroller, MovesWithTheKeyboard) {
  TQuickScroller* bar = AddBar(nbElastic | nbAutoElastic);
  bar->SetMinMax(0, 100);
  bar->LineSize = 3;
  bar->PageSize = 30;
  // The positions build on each other, for example 100 - 30 = 70, then 70 - 3 = 67, then 67 + 30 =
  // 97. Although the bar is elastic, the keys stop at 0 and 100.
  for (const auto& [code, position] : {std::pair{VK_END, 100},
                                       {VK_RIGHT, 100},
                                       {VK_PRIOR, 70},
                                       {VK_LEFT, 67},
                                       {VK_NEXT, 97},
                                       {VK_INSERT, 50},
                                       {VK_HOME, 0},
                                       {VK_DOWN, 0}}) {
    auto key = static_cast<std::uint16_t>(code);
    bar->KeyDown(key, 0);
    EXPECT_EQ(bar->Position(), position) << code;
    // A key that the bar handles is set to 0, even if the position stays the same, as for VK_RIGHT
    // at the end. VK_DOWN does not belong to a horizontal bar and is left for others.
    EXPECT_EQ(key, code == VK_DOWN ? VK_DOWN : 0);
  }
  auto key = static_cast<std::uint16_t>(VK_HOME);
  bar->KeyUp(key, 0);
  EXPECT_EQ(Releases, 1);
}

TEST_F(Scroller, GlidesToItsPosition) {
  TQuickScroller* bar = AddBar();
  bar->SetSmoothingTime(350);
  ASSERT_TRUE(RunUntil([&] {
    bar->MoveToPos(false, 0, 0);
    Changes.clear();
    bar->MoveToPos(true, smAnimate, 100);
    // Position() is the target at once, while the elastic position is still on its way.
    EXPECT_EQ(bar->Position(), 100);
    EXPECT_LT(bar->GetElasticPosition(), 50);
    EXPECT_TRUE(RunUntil([&] { return bar->GetElasticPosition() == 100; }));
    return Changes.size() > 5;  // a busy machine may show fewer steps; then try again
  }));
  // The glide must neither overshoot nor step back.
  EXPECT_TRUE(std::ranges::is_sorted(Changes));
  EXPECT_EQ(Changes.back(), 100);

  bar->MoveToPos(true, smAnimate, 0);
  Changes.clear();
  // Turning smoothing off in the middle of a glide ends it with a single change to the target.
  bar->SetSmoothingTime(0);
  EXPECT_THAT(Changes, ElementsAre(0)) << "the bar arrives immediately";
}

TEST_F(Scroller, CoastsAfterAFlick) {
  TQuickScroller* bar = AddBar();
  bar->SetMinMax(0, 100000);
  bar->SetInertiaTime(300);
  bar->PageSize = 1000;
  // Moves 400 units in four steps of 100, each after 30 milliseconds, which is about 3.3 units per
  // millisecond. The pause is the time between the last movement and the release.
  const auto flick = [&](int pause) {
    bar->MoveToPos(false, 0, 20000);
    for (int i = 1; i <= 4; ++i) {
      RunFor(milliseconds(30));
      bar->MoveToPos(true, smAnimate | smDrag, 20000 + 100 * i);
    }
    RunFor(milliseconds(pause));
    bar->EndGesture();
  };
  const auto rest = [&] {
    return RunUntil([&, last = 0.0]() mutable {
      RunFor(milliseconds(60));
      // The bar rests when two readings, 60 milliseconds apart, are equal. The first reading is
      // compared with 0, so it cannot end the wait.
      return std::exchange(last, bar->Position()) == bar->Position();
    });
  };
  // On a busy machine, the flick may be too slow. Then try again.
  ASSERT_TRUE(RunUntil([&] {
    flick(0);
    // The drag itself ends at 20400, so anything clearly beyond that comes from coasting.
    return rest() && bar->Position() > 20410;
  }));
  // 4 * 300 / 4.6 is about 261, which puts the end near 20661 at most.
  EXPECT_LT(bar->Position(), 20700);  // at most 4 units per millisecond, for 300 / 4.6 milliseconds

  flick(300);
  ASSERT_TRUE(rest());
  EXPECT_LT(bar->Position(), 20410) << "the mouse had stopped";

  bar->SetOptions(bar->Options() | nbSnapToPage);
  flick(0);
  ASSERT_TRUE(rest());
  EXPECT_EQ(std::fmod(bar->Position(), 1000), 0);
}

TEST_F(Scroller, StretchesAndSpringsBack) {
  auto* bar = AddBar<TNumBar>(nbElastic | nbAutoElastic);
  bar->SetMinMax(0, 100);
  // The elastic margin of 300 widens Min(), while MoveMin() remains the real start of the range.
  EXPECT_EQ(bar->Min(), -300);
  EXPECT_EQ(bar->MoveMin(), 0);
  bar->MoveToPos(true, smAnimate | smDrag, -75);
  EXPECT_EQ(bar->Position(), -75);
  // The curve divides the overshoot by 75, a quarter of the margin. An overshoot of 75 gives 37.5
  // * atan(1), about 29.45, which becomes a whole number here.
  EXPECT_EQ(bar->GetElasticPosition(), -29);  // 300 / 8 * atan(1)
  bar->MoveToPos(true, smAnimate | smDrag, 5000);
  // The target 5000 is cut to the margin of 300, hence atan(300 / 75). This gives about 49.7, so
  // the bar shows 150.
  EXPECT_EQ(bar->GetElasticPosition(), 150);  // 100 + 300 / 8 * atan(4)
  bar->EndGesture();
  EXPECT_EQ(bar->Position(), 100);
  bar->MoveToPos(true, smAnimate | smKeepInside, 5000);
  EXPECT_EQ(bar->Position(), 100);

  const During plain(FancyAnimationsLevel, 0);
  // The margin is worked out when the range is set, so the range is set again under the lower
  // animation level.
  bar->SetMinMax(0, 100);
  EXPECT_EQ(bar->Min(), 0);
}

TEST_F(Scroller, TheEndsOfASelectionCanBeDragged) {
  TQuickScroller* bar = AddBar(nbCanSelect | nbSlideKnob | nbHideArrows);
  // 200 pixels without a border of one pixel on either side leave 198, so unit 0 is at x = 1. The
  // 10 is the shortest selection allowed.
  bar->SetRange(0, 198, 10);  // one unit per pixel, starting after the border
  // The last two arguments are the start and the end, not a length. The selection is 50 units
  // long.
  bar->SetSelection(false, 0, 50, 100);
  const auto selection = [&] { return std::pair(bar->Position(), bar->SelLength()); };
  const auto drag = [&](int from, int to, std::uint64_t flags = 0) {
    Press(from, flags);
    Drag(to);
    Release(to);
    return selection();
  };
  // Each drag starts from the result of the one before. Here the middle is taken, so 50 to 100
  // becomes 60 to 110 and the length stays.
  EXPECT_EQ(drag(75, 85), std::pair(60., 50.));
  // The start is at pixel 61, so a press at 62 takes the edge. The end stays at 110, and the
  // length grows to 60.
  EXPECT_EQ(drag(62, 52), std::pair(50., 60.)) << "the start is dragged";
  EXPECT_EQ(drag(109, 129), std::pair(50., 80.)) << "the end is dragged";
  EXPECT_EQ(drag(129, 20), std::pair(50., 10.)) << "the minimum length";
  EXPECT_EQ(drag(121, 141, MouseFlag::Command), std::pair(120., 20.)) << "a new selection";
  // The selection is moved as a whole and stops at 198 - 20 = 178.
  EXPECT_EQ(drag(130, 400), std::pair(178., 20.));
}

TEST_F(Scroller, DragsWithAHiddenPointerAreNotLimited) {
  TQuickScroller *bar = AddBar(), *linked = AddBar();
  linked->SetBounds(0, 50, 17, 150);
  linked->SetOrientation(trVertical);
  bar->SetLinkedScroller(linked);
  bar->SetPosition(50);
  const auto drag = [&](int toX, int toY) { Mouse(Form, MouseAction::Move, toX, toY, 0, MouseFlag::Right); };
  drag(60, y);
  Mouse(Form, MouseAction::Down, 60, y, 1, MouseFlag::Right);
  EXPECT_FALSE(StartCursorDrag(0)) << "there can only be one drag";
  drag(70, y + 20);
  // One drag moves both bars: 10 pixels across for this one, 20 pixels down for the linked
  // vertical one.
  EXPECT_EQ(bar->Position(), 60);
  EXPECT_EQ(linked->Position(), 20);
  drag(270, y);
  drag(260, y);
  // Unlike a drag of the knob with the left button, the excess beyond 100 is dropped, so 10 pixels
  // back count immediately.
  EXPECT_EQ(bar->Position(), 90) << "the way back starts at the end of the range";
  // The drag must survive the loss of the linked bar, and the pointer must still return to where
  // it was pressed.
  linked->Free();
  Mouse(Form, MouseAction::Up, 260, y, 1);
  EXPECT_EQ(GetCursorPos(), Form->ClientToScreen({60, y}));
  EXPECT_FALSE(EndCursorDrag());

  const TRect area = Screen->MonitorFromPoint({0, 0})->WorkAreaRect();
  SetCursorPos(area.Left + 40, 300);
  ASSERT_TRUE(StartCursorDrag(0));
  SetCursorPos(area.Left + 31, 300);
  // The delta is the old position minus the new one, so movements to the left and up are positive:
  // 40 - 31 = 9.
  EXPECT_EQ(GetCursorDragDelta(), (TPoint{9, 0}));
  // Near an edge, the pointer is moved across the work area by its width less 64 pixels: Left + 31
  // becomes Right - 33. The next delta must not contain this jump.
  EXPECT_EQ(GetCursorPos().X, area.Right - 33);
  EXPECT_EQ(GetCursorDragDelta(), TPoint());
  SetCursorPos(area.Right - 43, 300);
  EXPECT_EQ(GetCursorDragDelta(), (TPoint{10, 0}));
  SetCursorPos(area.Left + 20, 297);
  // The last position, Right - 43, corresponds to Left + 21 before the jump. A device that reports
  // absolute positions and ignores the jump has thus moved by only 1, not by nearly the whole
  // width.
  EXPECT_EQ(GetCursorDragDelta(), (TPoint{1, 3})) << "a pen is still where it was";
  SetCursorPos(area.Left + 50, 297);
  EXPECT_EQ(GetCursorDragDelta(), (TPoint{-30, 0}));
  EndCursorDrag();

  const TPoint edge{area.Right - 30, 300}, inside{area.Left + 34, 300}, next{area.Right - 29, 300};
  ASSERT_TRUE(StartCursorDrag(0, edge));
  SetCursorPos(edge.X, edge.Y);
  // Handling the event at Right - 30 makes the pointer jump to Left + 34, by the same distance as
  // above but in the other direction.
  GetCursorDragDelta(edge);
  EXPECT_EQ(GetCursorPos(), inside);
  SetCursorPos(next.X, next.Y);
  // The event carries the place of the jump, although the pointer is elsewhere by now. It must
  // count as no movement, and the next event is measured from Right - 30.
  EXPECT_EQ(GetCursorDragDelta(inside), TPoint()) << "a pen has moved again since this event";
  EXPECT_EQ(GetCursorDragDelta(next), (TPoint{-1, 0}));
  EndCursorDrag();

  const int farRight = area.Right - 1;
  const struct {
    int Release, Return, Moved, End;
  } drags[] = {{500, 400, 32, 432},                 // on the way to the next drag
               {500, 500, 32, 532},                 // the same, after a drag that leaves the pointer where it ended
               {500, 480, -20, 480},                // already moved back by the user
               {farRight, farRight, 0, farRight}};  // moved to the other side of the screen by the program
  // EndCursorDrag puts the pointer at the return position plus whatever it moved since the last
  // event, for example 400 + 32 = 432. If it is already at the return position, as in the third
  // case, the movement is not added a second time.
  for (const auto& [release, back, moved, end] : drags) {
    ASSERT_TRUE(StartCursorDrag(0, {400, 300}));
    SetCursorPos(release, 300);
    GetCursorDragDelta({release, 300});
    GetCursorDragDelta({release, 300});  // the release, at the position of the last movement
    *CursorDragReturn() = {back, 300};
    // Starts from the real pointer position, because the drag may have moved the pointer away from
    // the edge.
    SetCursorPos(GetCursorPos().X + moved, 300);  // before a busy program handles the release
    EndCursorDrag();
    EXPECT_EQ(GetCursorPos(), (TPoint{end, 300})) << "the next drag starts in the wrong place";
  }
}

TEST_F(Scroller, ReleasesThePointerWhenDisabled) {
  TQuickScroller* bar = AddBar();
  for (const int button : {1, 2}) {
    Mouse(Form, MouseAction::Down, 60, y, button);
    // Disabling must end the drag and give up the capture by itself. The release that follows
    // reaches a bar without a drag.
    bar->SetEnabled(false);
    EXPECT_FALSE(EndCursorDrag()) << "the drag has ended";
    EXPECT_EQ(GetCaptureControl(), nullptr);
    Mouse(Form, MouseAction::Up, 60, y, button);
    bar->SetEnabled(true);
  }
}

TEST_F(Scroller, CanBeFreedByItsHandlers) {
  struct Freer {
    void Free(TObject* bar) { bar->Free(); }
  } freer;
  for (const bool onChange : {false, true}) {
    // Covers both arrows and the free space beside the knob, which covers 50 to 110. Position 30
    // leaves room for a change in either direction.
    for (const int x : {10, 190, 150}) {
      TQuickScroller* bar = AddBar();
      bar->SetPosition(30);
      (onChange ? bar->OnChange : bar->OnRelease) = On<&Freer::Free>(&freer);
      Press(x);
      Release(x);
      EXPECT_EQ(Host->ControlCount(), 0);
    }
  }
}

TEST_F(Scroller, CanBeFreedWhileItsRangeShrinks) {
  struct Freer {
    void Free(TObject* bar) { bar->Free(); }
  } freer;
  // Both setters call OnChange before they return: the first cuts 80 down to 20, the second ends
  // the glide. The bar is thus freed inside its own method, which must not touch it afterwards.
  const std::function<void(TQuickScroller&)> changes[] = {
      [](TQuickScroller& bar) { bar.SetMinMax(0, 20); },
      [](TQuickScroller& bar) { bar.SetSmoothingTime(0); },
  };
  for (const auto& change : changes) {
    TQuickScroller* bar = AddBar();
    bar->SetSmoothingTime(350);
    bar->MoveToPos(true, smAnimate, 80);
    bar->OnChange = On<&Freer::Free>(&freer);
    change(*bar);
    EXPECT_EQ(Host->ControlCount(), 0);
  }
}

TEST_F(Scroller, TheKnobLightsUpWhileTheMouseIsOnTheBarOrDragsIt) {
  TQuickScroller* bar = AddBar(nbSlideKnob | nbNotPressed);  // with the knob at 20 to 80
  bar->SetStyle(ssSimpleTransparent);
  bar->QuickFont()->SetColor(0xFFFFFF);
  const auto isLit = [&] { return ColorLuma(PixelAt(50, y)) > 200; };
  const auto leave = [&] {
    Mouse(Form, MouseAction::Move, 50, 100);
    return RunUntil([&] { return !isLit(); });
  };
  // The knob itself, the left arrow and the free space all light up the knob.
  for (const int x : {50, 10, 150}) {
    ASSERT_TRUE(leave());
    Mouse(Form, MouseAction::Move, x, y);
    EXPECT_TRUE(RunUntil(isLit)) << x;
  }
  for (const int button : {0, 1, 2}) {
    ASSERT_TRUE(leave());
    Mouse(Form, MouseAction::Down, 50, y, button);
    EXPECT_TRUE(RunUntil(isLit)) << button;
    // The button is released below the bar, so the light can go out before the next button is
    // tried.
    Mouse(Form, MouseAction::Up, 50, 100, button);
  }
}

TEST_F(Scroller, HighVisibilityLightsTheArrows) {
  const auto brightest = [&] {
    // Each call paints a new bar, so the setting in force at that moment applies. Only the 20
    // pixels of the left arrow are searched.
    TQuickScroller* bar = AddBar();
    bar->SetStyle(ssSimpleTransparent);
    bar->QuickFont()->SetColor(0xFFFFFF);
    const auto image = TDIB::CreateDIB(200, 17);
    image->FillRectAlpha(image->BoundsRect(), 0xFF000000);
    PaintQuickControlToDIB(bar, *image, 0, 0);
    bar->Free();
    int luma = 0;
    for (int x = 0; x < 20; ++x) luma = std::max(luma, ColorLuma(image->GetPixel(x, 8)));
    return luma;
  };
  EXPECT_LT(brightest(), 200);
  const During visible(HighVisibilityEnabled, true);
  EXPECT_GT(brightest(), 200);
}

TEST_F(Scroller, ShowsPageDotsIfTheyFit) {
  for (const auto& [pages, dots] : {std::pair{5, 5}, {20, 20}, {30, 30}, {60, 0}, {4000, 0}}) {
    TQuickScroller* bar = AddBar(nbPages | nbHideArrows);
    bar->SetStyle(ssSimpleTransparent);
    bar->PageSize = 10;
    bar->SetMinMax(0, (pages - 1) * 10);
    bar->SetPosition(pages / 2 * 10);
    const auto image = TDIB::CreateDIB(200, 17);
    image->FillRectAlpha(image->BoundsRect(), 0xFFFFFFFF);
    PaintQuickControlToDIB(bar, *image, 0, 0);
    // A row through the middle crosses each ring twice, and the knob once.
    int marks = 0;
    // Counts the places where the row changes from the background to something else. If dots do
    // not fit, the knob is the only such place.
    for (int x = 1; x < 200; ++x)
      marks += image->GetPixel(x, 8) != 0xFFFFFFFF && image->GetPixel(x - 1, 8) == 0xFFFFFFFF;
    EXPECT_GE(marks, dots) << pages;
    EXPECT_EQ(marks == 1, dots == 0) << pages;
    bar->Free();
  }
}

TEST_F(Scroller, TimersAlsoFireByMessage) {
  struct Counter : TObject {
    std::vector<int> Ticks;
    void Count(TObject*) { Ticks.push_back(TQuickTimer::Tick()); }
  } counter;
  const Owned<TQuickTimer> timer(New<TQuickTimer>(nullptr));
  // Stopped, so that the tick below can only come from the message.
  timer->Stop();
  timer->SetInterval(5);
  timer->SetOnTimer(On<&Counter::Count>(&counter));
  EXPECT_FALSE(timer->HandleTimerMessage({WM_CHAR, 0, 0, 7, 0}));
  EXPECT_TRUE(timer->HandleTimerMessage({TQuickBaseTimer::TimerMessage, 0, 0, 7, 0}));
  EXPECT_THAT(counter.Ticks, ElementsAre(7));
  // The number from the message is only available while the handler runs. Ordinary ticks report 0.
  EXPECT_EQ(timer->Tick(), 0);
  EXPECT_TRUE(timer->Start());
  EXPECT_TRUE(RunUntil([&] { return counter.Ticks.size() > 2; }));
  EXPECT_EQ(counter.Ticks.back(), 0);
}

TEST_F(Scroller, TheSharedTimerServesTheLastCaller) {
  struct Counter : TObject {
    int First = 0, Second = 0;
    void CountFirst(TObject*) { ++First; }
    void CountSecond(TObject*) { ++Second; }
  } counter;
  const TNotifyEvent first = On<&Counter::CountFirst>(&counter), second = On<&Counter::CountSecond>(&counter);
  StartSharedTimer(5, first);
  StartSharedTimer(5, second);
  // The second start has replaced the first caller, which must no longer be able to stop the
  // timer.
  EXPECT_FALSE(CancelSharedTimer(first));
  EXPECT_TRUE(RunUntil([&] { return counter.Second > 1; }));
  EXPECT_EQ(counter.First, 0);
  EXPECT_TRUE(CancelSharedTimerFor(&counter));
  EXPECT_FALSE(CancelSharedTimer(second));
}
