/*
 * Sends mouse, keyboard and gesture input to wheels, sliders and digit wheels and checks values,
 * notifications and the pointer. AddWheel creates a control whose handlers record into Changes and
 * Releases; Press, Drag and Release then play one drag in that order and share the pointer
 * position. A drag can move the real pointer and captures the mouse, so several tests check that
 * both are given back, even if a handler disables, cancels or frees the wheel.
 */
#include <gmock/gmock.h>

#include <array>

#include "controls/VectorDigiWheel.h"
#include "controls/VectorSlider.h"
#include "controls/VectorWheel.h"
#include "runtime/Scope.h"
#include "support/ToolkitFixture.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/painting/CursorDrag.h"
#include "window/MouseOwner.h"

using namespace meshlo;
using namespace meshlo::testing;
using std::chrono::milliseconds;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

class Wheel : public ToolkitTest {
 protected:
  void SetUp() override {
    ToolkitTest::SetUp();
    Host->SetBounds(0, 0, 300, 200);
  }
  /// Adds a wheel from 0 to 100 that is 60 pixels wide and high. In a normal drag, each pixel is a step.
  template <class T = TCustomWheel>
  T* AddWheel(int value = 0, TWheelOptions options = 0) {
    T* wheel = Add<T>({0, 0, 60, 60});
    wheel->SetRange(0, 100);
    wheel->SetOptions(options);
    wheel->MoveSpeed = 16;
    wheel->SetValue(value);
    // The handlers are attached after the first value is set and the records are emptied, so a
    // test starts counting at zero. The wheels of a test share both records, and adding another
    // wheel empties them again.
    wheel->OnChange = On<&Wheel::Changed>(this);
    wheel->OnRelease = On<&Wheel::Released>(this);
    Changes.clear();
    Releases = 0;
    return wheel;
  }

  void Press(std::uint64_t flags = 0, int button = 0) {
    at_ = {30, 30};
    Mouse(Form, MouseAction::Move, at_.X, at_.Y, 0, flags);
    // The event for a press already reports its own button as held, in addition to the modifier
    // keys in `flags`.
    Mouse(Form, MouseAction::Down, at_.X, at_.Y, button, flags | Held(button));
  }
  void Drag(int right, int up, std::uint64_t flags = MouseFlag::Left) {
    at_ = Form->ScreenToClient(GetCursorPos());  // long drags move the pointer back into the screen
    at_ = {at_.X + right, at_.Y - up};
    Mouse(Form, MouseAction::Move, at_.X, at_.Y, 0, flags);
  }
  void Release(int button = 0) { Mouse(Form, MouseAction::Up, at_.X, at_.Y, button); }
  static std::uint64_t Held(int button) {
    using namespace MouseFlag;
    return std::array{Left, Right, Middle, Back, Forward}.at(static_cast<std::size_t>(button));
  }

 public:
  void Changed(TObject* sender) { Changes.push_back(static_cast<TCustomSelector*>(sender)->Value()); }
  void Released(TObject*) { ++Releases; }
  void ReleaseRightButtonOutside(TObject*) { Mouse(Form, MouseAction::Up, 150, 80, 1); }
  void Disable(TObject* sender) { static_cast<TControl*>(sender)->SetEnabled(false); }

  std::vector<int> Changes;
  int Releases = 0;

 private:
  TPoint at_;
};

}  // namespace

TEST_F(Wheel, DragsChangeTheValue) {
  auto* wheel = AddWheel(50);
  Press();
  EXPECT_TRUE(wheel->Pressed());
  EXPECT_THAT(Changes, IsEmpty()) << "a press alone changes nothing";
  Drag(0, 3);
  Drag(40, 0);
  EXPECT_EQ(wheel->Value(), 53);
  Drag(0, 4, MouseFlag::Left | MouseFlag::Command);
  EXPECT_EQ(wheel->Value(), 54) << "a quarter as fast";
  const auto other = [&](std::int64_t action) {
    const TPoint at = Form->ScreenToClient(GetCursorPos());
    Mouse(Form, action, at.X, at.Y, 1, MouseFlag::Left);
  };
  other(MouseAction::Down);
  Drag(0, 8, MouseFlag::Left | MouseFlag::Right);
  EXPECT_EQ(wheel->Value(), 56) << "the other button has the same effect";
  other(MouseAction::Up);
  Drag(0, 2);
  EXPECT_EQ(wheel->Value(), 58);
  // From 58, 42 of the 100 pixels lead to the end. The rest is dropped, so the first pixel back
  // already gives 99.
  Drag(0, 100);
  Drag(0, -1);
  EXPECT_EQ(wheel->Value(), 99) << "movement beyond the end is ignored";
  EXPECT_EQ(Releases, 0);
  Release();
  EXPECT_EQ(Releases, 1);
  EXPECT_FALSE(wheel->Pressed());
  EXPECT_EQ(GetCursorPos(), Form->ClientToScreen({30, 30}));
  Press();
  Release();
  EXPECT_EQ(Releases, 1) << "nothing changed";
}

TEST_F(Wheel, TheLeftButtonMakesADragWithTheRightOneFiner) {
  auto* wheel = AddWheel(50);
  wheel->SetMouseButton(mbRight);
  Press(0, 1);
  Drag(0, 10);
  EXPECT_EQ(wheel->Value(), 60);
  const TPoint at = Form->ScreenToClient(GetCursorPos());
  Mouse(Form, MouseAction::Down, at.X, at.Y);
  Drag(0, 8);
  EXPECT_EQ(wheel->Value(), 62);
  Release();
  Drag(0, 30);
  EXPECT_EQ(wheel->Value(), 92) << "also beside the wheel";
  Release(1);
  EXPECT_FALSE(wheel->Pressed());
  EXPECT_EQ(GetCaptureControl(), nullptr);
}

TEST_F(Wheel, HorizontalWheelsFollowHorizontalMovements) {
  auto* wheel = AddWheel(50);
  auto* linked = AddWheel<>(10);
  // Both wheels are created at the same place; this one moves aside so that Press meets the first.
  linked->SetBounds(100, 0, 60, 60);
  wheel->SetOrientation(trHorizontal);
  wheel->SetLinkedWheel(linked);
  Press();
  Drag(5, 2);
  EXPECT_EQ(wheel->Value(), 55);
  EXPECT_EQ(linked->Value(), 12);
  // The wheel has to forget the freed one, since the vertical part of the next drag would
  // otherwise go to a dead object.
  linked->Free();
  Drag(-3, 2);
  EXPECT_EQ(wheel->Value(), 52);
  Release();
}

TEST_F(Wheel, DragsPauseAtMarkedValues) {
  auto* wheel = AddWheel(0);
  wheel->SetPauses({20, 50});
  Press();
  Drag(0, 15);
  EXPECT_EQ(wheel->Value(), 15);
  // The pause begins at 20 and swallows the next 20 pixels. After 15 + 10 + 10 + 10 = 45 pixels,
  // the value is therefore 45 - 20 = 25.
  Drag(0, 10);
  EXPECT_EQ(wheel->Value(), 20);
  Drag(0, 10);
  EXPECT_EQ(wheel->Value(), 20) << "pauses for 20 pixels";
  Drag(0, 10);
  EXPECT_EQ(wheel->Value(), 25);
  Release();

  for (const int distance : {-3, 3}) {
    wheel->SetValue(20);
    Press();
    Drag(0, distance);
    EXPECT_EQ(wheel->Value(), 20 + distance) << "a drag that begins at a pause leaves it immediately";
    Release();
  }
  wheel->SetValue(10);
  // Shift is held for the press but is missing from the move event, so holding it at the press is
  // enough.
  Press(MouseFlag::Shift);
  Drag(0, 15);
  EXPECT_EQ(wheel->Value(), 25) << "Shift ignores pauses";
  Release();
}

TEST_F(Wheel, EndlessWheelsWrapAround) {
  auto* wheel = AddWheel(98, wwEndless);
  Press();
  // 0 to 100 are 101 values, so 98 + 5 = 103 wraps to 2.
  Drag(0, 5);
  EXPECT_EQ(wheel->Value(), 2);
  Drag(0, -5);
  EXPECT_EQ(wheel->Value(), 98);
  Release();
  wheel->SetRange(0, 9);
  wheel->SetValue(9);
  // An endless wheel divides by the number of values, 10, and not by the highest one, because one
  // more step leads from 9 back to 0.
  EXPECT_DOUBLE_EQ(wheel->TargetPos(), 0.9);
  wheel->StepBy(1);
  EXPECT_EQ(wheel->Value(), 0);
  wheel->StepBy(-1);
  EXPECT_EQ(wheel->Value(), 9);
  wheel->JumpToPause(1);
  EXPECT_EQ(wheel->Value(), 9) << "there is no pause";
}

TEST_F(Wheel, TheMouseWheelChangesTheValue) {
  struct Case {
    TShiftState Shift;
    int Delta, Result;
  };
  auto* wheel = AddWheel();
  // At this speed, a notch of 120 is 16 steps, and Ctrl halves it. -240 would lead to 8 but stops
  // at the pause at 20. A delta of 40 is less than a notch and causes neither a step nor a
  // release.
  wheel->MoveSpeed = 32;
  wheel->SetPauses({20, 70});
  for (const auto& [shift, delta, result] :
       {Case{0, 120, 56}, Case{0, -120, 24}, Case{0, -240, 20}, Case{ssCtrl, 120, 48}, Case{ssShift, 120, 70},
        Case{ssAlt, 120, 70}, Case{ssAlt, -120, 20}, Case{0, 40, 40}}) {
    wheel->SetValue(40);
    const int before = Releases;
    EXPECT_TRUE(wheel->DoMouseWheel(shift, delta, {}));
    EXPECT_EQ(wheel->Value(), result) << shift << " " << delta;
    EXPECT_EQ(Releases, before + (delta != 40));
  }
  wheel->JumpToPause(1);
  wheel->JumpToPause(1);
  EXPECT_EQ(wheel->Value(), 100);
  SetCaptureControl(Host);
  wheel->DoMouseWheel(0, -120, {});
  EXPECT_EQ(wheel->Value(), 100) << "something is being dragged";
  SetCaptureControl(nullptr);
}

TEST_F(Wheel, ResetsToTheDefaultValue) {
  auto* wheel = AddWheel(30);
  wheel->SetDefaultValue(50);
  Press(0, 2);
  Release(2);
  EXPECT_EQ(wheel->Value(), 50);
  EXPECT_FALSE(wheel->Pressed());
  wheel->SetValue(30);
  // A left click with Option resets the value like the middle button. Both resets count as a
  // release although nothing was dragged.
  Press(MouseFlag::Option);
  Release();
  EXPECT_EQ(wheel->Value(), 50);
  EXPECT_EQ(Releases, 2);
  wheel->SetOptions(wwPause);
  EXPECT_THAT(wheel->Pauses(), ElementsAre(50));
}

TEST_F(Wheel, TheDisplayedPositionGlides) {
  auto* wheel = AddWheel(0, wwSmoothing);
  wheel->StepBy(80);
  EXPECT_EQ(wheel->Value(), 80);
  EXPECT_EQ(wheel->DisplayPos(), 0);
  double last = 0;
  // The value has jumped at once, and the displayed position follows without going back. It has to
  // end at exactly 0.8, or the wait would fail.
  EXPECT_TRUE(RunUntil([&] {
    EXPECT_GE(wheel->DisplayPos(), last);
    last = wheel->DisplayPos();
    return last == 0.8;
  }));
  Press();
  Drag(0, -10);
  EXPECT_DOUBLE_EQ(wheel->DisplayPos(), 0.7) << "drags are displayed immediately";
  Release();
  {
    const During off(SmoothingFactor, 0);
    wheel->StepBy(10);
    EXPECT_DOUBLE_EQ(wheel->DisplayPos(), 0.8);
  }
  wheel->Hide();
  wheel->StepBy(-10);
  EXPECT_DOUBLE_EQ(wheel->DisplayPos(), 0.7) << "hidden wheels are not animated";
}

TEST_F(Wheel, HoldingTheUpperOrLowerThirdRepeatsSteps) {
  auto* wheel = AddWheel(50, wwIncMode);
  wheel->SetRange(0, 30);
  wheel->SetValue(10);
  // The wheel is 60 pixels high, so y = 6 is in the upper third and y = 53 in the lower one, which
  // begins at 40. The first step comes with the press, the others while the button is held.
  const auto hold = [&](int y) {
    Mouse(Form, MouseAction::Move, 30, y);
    Mouse(Form, MouseAction::Down, 30, y, 0, MouseFlag::Left);
  };
  hold(6);
  EXPECT_EQ(wheel->Value(), 11);
  EXPECT_TRUE(RunUntil([&] { return wheel->Value() >= 13; }));
  Mouse(Form, MouseAction::Up, 30, 6);
  const int reached = wheel->Value();
  RunFor(milliseconds(150));
  EXPECT_EQ(wheel->Value(), reached);
  EXPECT_EQ(Releases, 1);
  hold(53);
  EXPECT_EQ(wheel->Value(), reached - 1);
  Mouse(Form, MouseAction::Up, 30, 53);
  hold(30);
  EXPECT_EQ(wheel->Value(), reached - 1) << "the middle is for dragging";
  Mouse(Form, MouseAction::Up, 30, 30);
}

TEST_F(Wheel, SideButtonsStepAndReturnThePointer) {
  auto* wheel = AddWheel(50);
  Press(0, 4);
  EXPECT_EQ(wheel->Value(), 51);
  Drag(40, 10, MouseFlag::Forward);
  Release(4);
  EXPECT_EQ(GetCursorPos(), Form->ClientToScreen({30, 30}));
}

TEST_F(Wheel, EachClickOnAnArrowMakesAStep) {
  auto* wheel = AddWheel<TVectorDigiWheel>(50);
  wheel->Loaded();
  // Sends no move, so the wheel has to tell the arrow from the position of the press and not from
  // where the pointer was before.
  const auto click = [&](int y) {
    Mouse(Form, MouseAction::Down, 53, y, 0, MouseFlag::Left);
    Mouse(Form, MouseAction::Up, 53, y);
  };
  Mouse(Form, MouseAction::Move, 53, 20);
  EXPECT_EQ(wheel->Cursor(), 202) << "the cursor with an upward arrow";
  for (int i = 0; i < 3; ++i) click(20);
  EXPECT_EQ(wheel->Value(), 53);
  click(40);
  EXPECT_EQ(wheel->Value(), 52) << "without a mouse move before";
}

TEST_F(Wheel, LosingTheMouseCaptureEndsTheDrag) {
  for (const int button : {0, 1}) {
    auto* wheel = AddWheel(50);
    Press(0, button);
    Drag(0, 5, Held(button));
    EXPECT_NE(CursorDragReturn(), nullptr);
    if (button == 0) {
      wheel->SetEnabled(false);
    } else {
      MouseOwner::Cancel();
    }
    EXPECT_EQ(CursorDragReturn(), nullptr) << "the pointer has been restored";
    EXPECT_FALSE(wheel->Pressed());
    EXPECT_EQ(Releases, 1);
    wheel->Free();
    Release(button);
  }
}

TEST_F(Wheel, HandlersOfALeftClickCanEndADragWithTheRightButton) {
  for (const TNotifyEvent& handler :
       std::array<TNotifyEvent, 2>{On<&Wheel::ReleaseRightButtonOutside>(this), On<&Wheel::Disable>(this)}) {
    auto* wheel = AddWheel(50);
    wheel->OnClick = handler;
    Press(0, 1);
    // The left click happens while the right button drags. Its handler ends that drag, and the
    // rest of the click must not leave the wheel pressed or holding the capture.
    Mouse(Form, MouseAction::Down, 30, 30);
    Release();
    EXPECT_FALSE(wheel->Pressed());
    EXPECT_EQ(GetCaptureControl(), nullptr);
    wheel->Free();
    Release(1);
  }
}

TEST_F(Wheel, HandlersCanCancelAPress) {
  struct Owner {
    void Take(TObject* sender, TMouseButton, TShiftState, int, int) {
      static_cast<TCustomWheel*>(sender)->CancelPress();
    }
  } owner;
  auto* wheel = AddWheel(50);
  wheel->OnMouseDown = On<&Owner::Take>(&owner);
  Press();
  EXPECT_FALSE(wheel->Pressed());
  Drag(0, 5);
  Release();
  EXPECT_EQ(wheel->Value(), 50);
}

TEST_F(Wheel, ReportsWhenADragRests) {
  auto* wheel = AddWheel(50, wwDelayedChange);
  Press();
  Drag(0, 5);
  EXPECT_EQ(Releases, 0);
  // The button is still down: resting alone reports the change, and just once. The real release
  // reports again, which makes two.
  EXPECT_TRUE(RunUntil([&] { return Releases == 1; }));
  RunFor(milliseconds(150));
  EXPECT_EQ(Releases, 1);
  Release();
  EXPECT_EQ(Releases, 2);
  EXPECT_EQ(wheel->Value(), 55);
}

TEST_F(Wheel, GesturesChangeTheValue) {
  auto* wheel = AddWheel(50);
  const auto gesture = [&](std::int16_t id, std::uint8_t flags, int distance, double angle = 0) {
    TGestureEventInfo info;
    info.GestureID = id;
    info.Flags = flags;
    info.Distance = distance;
    info.Angle = angle;
    bool handled = false;
    wheel->DoGesture(info, handled);
    return handled;
  };
  // The distance at the beginning is the reference. It grows from 100 to 120, and these 20 make 10
  // steps.
  EXPECT_TRUE(gesture(GestureZoom, gfBegin, 100));
  EXPECT_TRUE(wheel->Pressed());
  gesture(GestureZoom, 0, 120);
  EXPECT_EQ(wheel->Value(), 60);
  gesture(GestureZoom, gfEnd, 120);
  EXPECT_FALSE(wheel->Pressed());
  EXPECT_EQ(Releases, 1);
  gesture(GestureRotate, gfBegin, 0);
  // A negative angle raises the value: -0.125 makes 8 steps, 60 + 8.
  gesture(GestureRotate, gfEnd, 0, -0.125);
  EXPECT_EQ(wheel->Value(), 68);
  EXPECT_FALSE(gesture(GesturePressAndTap, 0, 0));
}

TEST_F(Wheel, CanBeFreedByItsOwnHandlers) {
  struct Freer {
    void Free(TObject* wheel) { wheel->Free(); }
  } freer;
  for (const bool onChange : {false, true}) {
    for (const TWheelOptions options : {0, int{wwIncMode}, int{wwUpdateOnSmooth}, int{wwDelayedChange}}) {
      // Depending on the options, the wheel can be freed during the press, the move or the
      // release. The remaining events must then find neither the wheel nor its capture, and the
      // pointer must not wait to be returned.
      auto* wheel = AddWheel<TVectorDigiWheel>(50, options);
      (onChange ? wheel->OnChange : wheel->OnRelease) = On<&Freer::Free>(&freer);
      Mouse(Form, MouseAction::Move, 30, 10);
      Mouse(Form, MouseAction::Down, 30, 10, 0, MouseFlag::Left);
      Mouse(Form, MouseAction::Move, 30, 5, 0, MouseFlag::Left);
      Mouse(Form, MouseAction::Up, 30, 5);
      EXPECT_EQ(Host->ControlCount(), 0) << onChange << " " << options;
      EXPECT_EQ(CursorDragReturn(), nullptr);
      EXPECT_EQ(GetCaptureControl(), nullptr);
      while (Host->ControlCount() > 0) Host->GetControl(0)->Free();
    }
  }
  for (TCustomWheel* wheel :
       std::initializer_list<TCustomWheel*>{AddWheel<TVectorWheel>(), AddWheel<TVectorSlider>()}) {
    // Scaling changes the size and calls OnResize, so the wheel is gone before ChangeScale
    // returns. ChangeScale must not touch it after the handler.
    wheel->OnResize = On<&Freer::Free>(&freer);
    wheel->ChangeScale(2, 1);
  }
  EXPECT_EQ(Host->ControlCount(), 0);
}

// --- The ruler

TEST_F(Wheel, PausesAreAtTheMarksOfTheRuler) {
  auto* wheel = AddWheel<TVectorSlider>(0, wwRulerPauses);
  wheel->SetRange(0, 64);
  wheel->SetRulerSteps(8, 4);
  // 8 by 4 steps are 32 intervals and so 33 marks. Mark 4 is at 4 / 32 = 0.125; as a main mark it
  // has a negative length, unlike mark 5.
  EXPECT_EQ(wheel->RulerMarks().size(), 33u);
  EXPECT_EQ(wheel->RulerMarks()[4].Position, 0.125f);
  EXPECT_LT(wheel->RulerMarks()[4].Length, 0);
  EXPECT_GT(wheel->RulerMarks()[5].Length, 0);
  // Pauses are at the main marks without the two ends, at multiples of 64 / 8.
  EXPECT_THAT(wheel->Pauses(), ElementsAre(8, 16, 24, 32, 40, 48, 56));
  wheel->SetRange(0, 4);
  // The main marks are half a step apart here, and those between two values yield no pause of
  // their own.
  EXPECT_THAT(wheel->Pauses(), ElementsAre(1, 2, 3));
  wheel->SetRange(0, 640);
  EXPECT_THAT(wheel->Pauses(), ElementsAre(80, 160, 240, 320, 400, 480, 560));
}

// --- Digit wheels

TEST_F(Wheel, AcceptsDigitsWhileItIsHeld) {
  auto* wheel = AddWheel<TVectorDigiWheel>(7);
  EXPECT_EQ(wheel->Caption(), u"7");
  const auto type = [&](StringView digits) {
    for (const char16_t digit : digits) Form->Perform(CM_DIALOGKEY, digit);
  };
  type(u"5");
  EXPECT_EQ(wheel->Value(), 7);
  Press();
  // The first digit replaces the 7, the letter is skipped, and further digits are appended: 4,
  // then 4 * 10 + 2.
  type(u"0a42");
  EXPECT_THAT(Changes, ElementsAre(0, 4, 42));
  Drag(0, 1);
  EXPECT_EQ(wheel->Value(), 43) << "the drag continues from the typed value";
  // Eleven digits exceed 32 bits, so the typed number has to be limited while it grows. The result
  // is the end of the range.
  type(u"99999999999");
  EXPECT_EQ(wheel->Value(), 100);
  Release();
  // A new press starts a new number; appended to the old one, the 5 would give 100 again.
  Press();
  type(u"5");
  EXPECT_EQ(wheel->Value(), 5);
  Release();
}

TEST_F(Wheel, DigitWheelsStepByOne) {
  auto* wheel = AddWheel<TVectorDigiWheel>(50, wwEndless);
  wheel->Loaded();
  wheel->DoMouseWheel(0, 120, {});
  EXPECT_EQ(wheel->Value(), 51);
  wheel->DoMouseWheel(ssShift, 120, {});
  EXPECT_EQ(wheel->Value(), 53);
  Click(Form, 53, 20);
  EXPECT_EQ(wheel->Value(), 54) << "the upper arrow";
  Click(Form, 53, 40);
  EXPECT_EQ(wheel->Value(), 53);
  Click(Form, 20, 40);
  EXPECT_EQ(wheel->Value(), 53) << "the number is for dragging";
  // The value itself stays at 53; the caption shows a sign instead of the number while the value
  // equals the null value.
  wheel->SetNullValue(53);
  EXPECT_EQ(wheel->Caption(), u"\u22EF");
}
