/*
 * Checks on a real screen how windows, views, embedded plug-in editors, drags and keys behave when
 * they are driven through the bridge functions. A typical test builds a TestWindow, shows it, and
 * polls with RunUntil until a screen pixel or an EventLog proves the effect, because the display
 * answers asynchronously. The Then handlers of the logs run while events are dispatched and write
 * to locals of the test, so those locals must outlive the logs. Colors come in two byte orders:
 * BackgroundColor has red in the low byte, ScreenPixel has it in the high byte.
 */
#include <QAbstractEventDispatcher>
#include <QGuiApplication>
#include <QMouseEvent>
#include <QPointingDevice>
#include <QWheelEvent>
#include <QWindow>
#include <random>

#include "bindings/DragDrop.h"
#include "bundle/CocoaFixture.h"

using namespace meshlo;
using namespace meshlo::testing;

/// A plug-in's window in the corner of one of ours.
class ForeignEditor {
 public:
  // Compared directly with ScreenPixel, so red is in the high byte here.
  static constexpr std::uint32_t Color = 0xC0FFEE;

  // The container must exist first, because the foreign window is opened inside it by its id. In a
  // window at (100, 100) the editor covers 100 to 149 in both directions, so the tests probe (120,
  // 120) for the editor and (200, 150) for the window around it.
  explicit ForeignEditor(const TestWindow& window) : editor_(CreateVstWindow(window.Root, true, 50, 50)) {
    OpenForeignWindow(reinterpret_cast<std::uintptr_t>(editor_), 50, 50, Color);
  }
  // An editor declared after its TestWindow is closed before that window is destroyed.
  ~ForeignEditor() { CloseVstWindow(editor_); }
  // A copy would close the same editor a second time.
  ForeignEditor(const ForeignEditor&) = delete;
  ForeignEditor& operator=(const ForeignEditor&) = delete;

 private:
  const VstWindow editor_;
};

TEST_F(CocoaDisplay, ShowsWhatTheViewsPaint) {
  TestWindow window(app_, {100, 80, 300, 230});
  // The view starts at 100 + 10 and 80 + 10, that is at (110, 90) on the screen. So (120, 100)
  // lies inside it, while (105, 85) shows the window's background.
  ColorView view(app_, window.Root, {10, 10, 60, 60}, 0xFF12AB34);
  ObjectSetPropInt(window.Window, WindowProp::BackgroundColor, 0x0000FF);
  window.Show();
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(120, 100) == 0x12AB34; }));
  EXPECT_EQ(ScreenPixel(105, 85), 0xFF0000u) << "the background, red in the low byte";
  EXPECT_EQ(ObjectGetPropRect(window.Window, WindowProp::Frame), (TRect{100, 80, 300, 230}));

  // The view now starts at (310, 210), so (320, 220) is the same spot of the view as (120, 100)
  // was before the move.
  ObjectSetPropRect(window.Window, WindowProp::Frame, {300, 200, 500, 400});
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(320, 220) == 0x12AB34; }));
  EXPECT_EQ(ObjectGetPropRect(window.Window, WindowProp::Frame), (TRect{300, 200, 500, 400}));
}

/// A screen with the parameter's number of bits per pixel.
class CocoaScreen : public CocoaDisplay, public ::testing::WithParamInterface<int> {
 protected:
  // Replaces the fixture's depth, so each test of this class runs once for every value listed in
  // INSTANTIATE_TEST_SUITE_P.
  int BitsPerPixel() const override { return GetParam(); }
};

TEST_P(CocoaScreen, ShowsWhatTheViewsPaint) {
  // Channels that are fully on or off keep their value at 16 bits per pixel, where five or six
  // bits per channel would round others.
  constexpr std::uint32_t red = 0xFF0000, green = 0x00FF00, blue = 0x0000FF;
  TestWindow window(app_, {100, 100, 300, 200});
  ColorView view(app_, window.Root, {0, 0, 100, 100}, red);
  ObjectSetPropInt(window.Window, WindowProp::BackgroundColor, 0xFF0000);  // blue
  window.Show();
  // The view covers 100 to 199, so these two pixels are its last column and the first one of the
  // background beside it.
  EXPECT_TRUE(RunUntil([&] { return ScreenPixel(199, 199) == red && ScreenPixel(200, 199) == blue; }));
  for (const std::uint32_t color : {green, blue}) {
    view.Color = color;
    // Moves the picture 30 pixels to the right and leaves a strip of 30 to repaint in the current
    // color. After green and then blue, the view shows blue at 100 to 129, green at 130 to 159 and
    // red from 160 on. The checks at 129, 130 and 160 thus prove that old pixels were moved and
    // not painted again.
    const BridgeScroll scroll{30, 0, nullptr, nullptr, BridgeScroll::Invalidate};
    ObjectSetPropPointer(view.View, ViewProp::Scroll, &scroll);
    EXPECT_TRUE(RunUntil([&] { return ScreenPixel(129, 199) == color; }));
  }
  EXPECT_EQ(ScreenPixel(130, 199), green);
  EXPECT_EQ(ScreenPixel(160, 199), red);
  // The window grows from 200 x 100 to 400 x 300, and (499, 399) is the last pixel of the area
  // that has been added.
  ObjectSetPropRect(window.Window, WindowProp::Frame, {100, 100, 500, 400});
  EXPECT_TRUE(RunUntil([&] { return ScreenPixel(499, 399) == blue; }));
}

TEST_P(CocoaScreen, AllowsAViewToMakeTheWindowTranslucentWhileItPaints) {
  TestWindow window(app_, {100, 100, 300, 200});
  const ColorView view(app_, window.Root, {0, 0, 100, 100}, 0xFFFFFFFF);
  EventLog behind(window.Root);  // paints first
  // Runs at each draw of the root, not just the first, so the call must also work on a window that
  // is translucent already.
  behind.Then = [&](TEventData& event) {
    if (event.Kind == ViewEvent::Draw) Cocoa.QNControlMakeTransparent(window.Root);
  };
  window.Show();
  // Waiting for a second draw ensures that the view is also painted after the pass in which the
  // window changed.
  EXPECT_TRUE(RunUntil([&] { return view.Draws > 1 && ScreenPixel(199, 199) == 0xFFFFFF; }));
  EXPECT_EQ(ScreenPixel(200, 199), 0u) << "the desktop";
}
INSTANTIATE_TEST_SUITE_P(Bits, CocoaScreen, ::testing::Values(16, 24, 30));

TEST_F(CocoaDisplay, KeepsFloatingWindowsInFrontOfTheMainWindow) {
  TestWindow main(app_, {100, 100, 400, 300}), floating(app_, {150, 150, 250, 250});
  ObjectSetPropInt(main.Window, WindowProp::BackgroundColor, 0x0000FF);
  ObjectSetPropInt(floating.Window, WindowProp::BackgroundColor, 0x00FF00);
  // The main window keeps the level it was created with, so this assignment is what sets the two
  // apart.
  ObjectSetPropInt(floating.Window, WindowProp::Level, 0);
  // Shown first on purpose: if the order of showing decided, the main window would cover this one.
  floating.Show();
  main.Show();
  // The point (200, 200) lies in both windows and (120, 120) only in the main one, so the pair
  // proves the stacking and that both are visible.
  const auto onlyThere = [] { return ScreenPixel(200, 200) == 0x00FF00 && ScreenPixel(120, 120) == 0xFF0000; };
  EXPECT_TRUE(RunUntil(onlyThere));
  Cocoa.QNWindowSetZOrder(main.Window, -1);
  // The condition held before the change of order, so the request is processed first. Otherwise
  // the old picture could satisfy the next check.
  Cocoa.QNApplicationProcessMessages(app_);
  EXPECT_TRUE(RunUntil(onlyThere));
  EXPECT_FALSE(IsUtilityWindow(200, 200))
      << "some window managers hide utility windows while another program is active";
}

/// The program may be busy with the chosen command, such as loading a plug-in, before it handles further events.
TEST_F(CocoaDisplay, ShowsTheWindowUnderAClosedMenuImmediately) {
  TestWindow window(app_, {100, 100, 300, 200}), menu(app_, {150, 120, 250, 180});
  ObjectSetPropInt(window.Window, WindowProp::BackgroundColor, 0x0000FF);
  ObjectSetPropInt(menu.Window, WindowProp::BackgroundColor, 0x00FF00);
  ObjectSetPropInt(menu.Window, WindowProp::Level, WindowLevel::Menu);
  window.Show();
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(200, 150) == 0xFF0000; }));
  menu.Show();
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(200, 150) == 0x00FF00; }));
  menu.Show(false);
  // Sleeps instead of calling RunUntil, so this thread handles no events while it waits, for at
  // most 300 * 10 ms = 3 s. The window below must reappear through what Show(false) did before it
  // returned.
  for (int i = 0; i < 300 && ScreenPixel(200, 150) != 0xFF0000; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(ScreenPixel(200, 150), 0xFF0000u);
}

TEST_F(CocoaDisplay, RecognizesDoubleClicksByTimeAndPosition) {
  TestWindow window(app_, {100, 100, 300, 200});
  ObjectSetPropInt(window.Window, WindowProp::BackgroundColor, 0x0000FF);
  EventLog events(window.Window);
  std::vector<bool> presses;
  // Handling a press takes 600 ms, so the second press is handled long after the first although
  // both clicks were sent back to back. The double click is recognized only if the times of the
  // clicks count, not those of their handling.
  events.Then = [&](TEventData& event) {
    if (event.Kind != WindowEvent::Mouse || event.As<BridgeMouse>().Action != MouseAction::Down) return;
    presses.push_back(event.As<BridgeMouse>().Flags & MouseFlag::Double);
    std::this_thread::sleep_for(std::chrono::milliseconds(600));
  };
  window.Show();
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(200, 150) == 0xFF0000; }));
  ClickWithMouse(200, 150);
  ClickWithMouse(200, 150);
  ASSERT_TRUE(RunUntil([&] { return presses.size() == 2; }));
  EXPECT_EQ(presses, (std::vector<bool>{false, true})) << "even if the first press was handled slowly";
  // This press becomes the third entry, which is not checked. The click after it is the fourth: it
  // is at the same place as the press, but the release 20 pixels below made that one a drag.
  UseMouse(PointerEvent::Press, 200, 150);
  UseMouse(PointerEvent::Release, 200, 170);
  ClickWithMouse(200, 150);
  ASSERT_TRUE(RunUntil([&] { return presses.size() == 4; }));
  EXPECT_FALSE(presses.back()) << "after a drag";
}

TEST_F(CocoaDisplay, PassesMouseEventsThroughAnImageThatFollowsTheMouse) {
  TestWindow window(app_, {100, 100, 300, 200}), picture(app_, {150, 120, 250, 180});
  ObjectSetPropInt(window.Window, WindowProp::BackgroundColor, 0x0000FF);
  ObjectSetPropInt(picture.Window, WindowProp::BackgroundColor, 0x00FF00);
  ObjectSetPropInt(picture.Window, WindowProp::Level, 0);
  Cocoa.QNWindowIgnoreMouseEvents(picture.Window, true);
  EventLog events(window.Window);
  window.Show();
  picture.Show();
  // Green proves that the picture lies over the window at the point of the click, so the click can
  // reach the window only through the picture.
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(200, 150) == 0x00FF00; }));
  ClickWithMouse(200, 150);
  EXPECT_TRUE(RunUntil([&] { return events.Count(WindowEvent::Mouse) > 0; }));
}

TEST_F(CocoaDisplay, RequestsPermissionFromTheSourceBeforeEachDrop) {
  TestWindow window(app_, {100, 100, 300, 200});
  ObjectSetPropInt(window.Window, WindowProp::BackgroundColor, 0x0000FF);
  EventLog mouse(window.Window), drags(window.Root);
  int asked = 0, dropped = 0, offers = 0;
  // The drag runs inside the handler of the press that starts it. DoDragDrop has to handle events
  // itself meanwhile, since the handler below supplies the mouse movements that keep the drag
  // going.
  mouse.Then = [&](TEventData& event) {
    if (event.Kind != WindowEvent::Mouse || event.As<BridgeMouse>().Action != MouseAction::Down) return;
    const auto feedback = [](void* context, std::int32_t, bool dropping) {
      *static_cast<int*>(context) += dropping;
      return true;
    };
    const BridgeDragData nothing;
    std::int32_t effect = DropEffect::None;
    // Without the reset the second drag would find more than five offers and never release the
    // button.
    offers = 0;
    DragDrop().DoDragDrop(&nothing, feedback, &asked, DropEffect::Copy, &effect);
    dropped += effect == DropEffect::Copy;
  };
  // Each drag event triggers the next mouse input: offers 1 to 4 move the pointer to x = 201 to
  // 204, and offer 5 releases the button at 205. The effect is set first, because the drop must be
  // accepted at every stage, including those that return early.
  drags.Then = [&](TEventData& event) {
    if (event.Kind != ViewEvent::DragAndDrop) return;
    auto& drag = event.As<BridgeDrag>();
    drag.Effect = DropEffect::Copy;
    if (drag.Action == BridgeDrag::Dropped || drag.Phase == DragPhase::End) return;
    if (++offers > 5) return;  // the button has been released
    UseMouse(offers < 5 ? PointerEvent::Move : PointerEvent::Release, 200 + offers, 150);
  };
  window.Show();
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(200, 150) == 0xFF0000; }));
  for (const int drag : {1, 2}) {
    // A press immediately after a drag is lost, so wait until the window receives mouse events again.
    mouse.Kinds.clear();
    UseMouse(PointerEvent::Move, 200, 150);
    ASSERT_TRUE(RunUntil([&] { return mouse.Count(WindowEvent::Mouse) > 0; }));
    UseMouse(PointerEvent::Press, 200, 150);
    ASSERT_TRUE(RunUntil([&] { return dropped == drag; }));
    // Exactly one question per drop: 1 after the first drag and 2 after the second.
    EXPECT_EQ(asked, drag);
  }
}

TEST_F(CocoaDisplay, NeitherGrabsThePointerNorStartsADragAfterATapWithAFinger) {
  TestWindow window(app_, {100, 100, 300, 200}), menu(app_, {150, 120, 250, 180});
  ObjectSetPropInt(window.Window, WindowProp::BackgroundColor, 0x0000FF);
  ObjectSetPropInt(menu.Window, WindowProp::Level, WindowLevel::Menu);
  window.Show();
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(200, 150) == 0xFF0000; }));
  const QPointingDevice screen("touch screen", 1, QInputDevice::DeviceType::TouchScreen,
                               QPointingDevice::PointerType::Finger, QInputDevice::Capability::Position, 1, 1);
  // A release that comes from a finger, with no button held afterwards. The local point (10, 10)
  // matches (110, 110) on the screen because the window starts at (100, 100).
  QMouseEvent lifted(QEvent::MouseButtonRelease, {10, 10}, {110, 110}, Qt::LeftButton, Qt::NoButton, {}, &screen);
  QCoreApplication::sendEvent(QGuiApplication::topLevelAt({110, 110}), &lifted);

  menu.Show();
  EventLog windowEvents(window.Window), menuEvents(menu.Window);
  // A menu that had grabbed the pointer would receive this click although it is outside of the
  // menu.
  ClickWithMouse(600, 400);  // outside of both windows
  ClickWithMouse(110, 110);  // would end a drag
  // The assignment is also the returned value, so a single call both permits the drag and records
  // that it took place.
  const auto feedback = [](void* context, std::int32_t, bool) { return *static_cast<bool*>(context) = true; };
  const BridgeDragData nothing;
  bool dragged = false;
  std::int32_t effect = DropEffect::None;
  DragDrop().DoDragDrop(&nothing, feedback, &dragged, DropEffect::Copy, &effect);
  EXPECT_FALSE(dragged);
  // The click at (110, 110) was sent last. Once the window has a mouse event, an earlier click
  // that went to the menu would have been counted too.
  EXPECT_TRUE(RunUntil([&] { return windowEvents.Count(WindowEvent::Mouse) > 0; }));
  EXPECT_EQ(menuEvents.Count(WindowEvent::Mouse), 0);
}

/// The X server names the pointer when it ends a gesture itself, for example because a menu opens. Qt would crash.
TEST_F(CocoaDisplay, RestoresTheTouchpadWhenTheServerEndsAGesture) {
  constexpr std::uint16_t GenericEvent = 35, PinchBegin = 27, SwipeBegin = 30, Pointer = 2, Touchpad = 12;
  // Builds a raw event in 16-bit units, sends it through the installed native event filters and
  // returns the source that it names afterwards.
  const auto sourceOf = [](std::uint16_t kind, std::uint16_t source) {
    std::uint16_t event[64] = {GenericEvent};
    event[4] = kind;
    event[5] = Pointer;
    // Pinch events, with kinds below SwipeBegin, store the source at another index than swipes.
    // The reference is kept so that a change made by the filter is visible in the result.
    std::uint16_t& found = event[kind < SwipeBegin ? 38 : 34] = source;
    qintptr result = 0;
    QAbstractEventDispatcher::instance()->filterNativeEvent("xcb_generic_event_t", event, &result);
    return found;
  };
  for (const std::uint16_t begin : {PinchBegin, SwipeBegin}) {
    // The two gestures use different ids, 12 + 27 = 39 and 12 + 30 = 42, so an id remembered from
    // the pinch cannot pass for that of the swipe.
    const std::uint16_t touchpad = Touchpad + begin, end = begin + 2;
    EXPECT_EQ(sourceOf(begin, touchpad), touchpad);
    // The end names the pointer, but the filter must put back the touchpad that began the gesture.
    EXPECT_EQ(sourceOf(end, Pointer), touchpad);
  }
}

TEST_F(CocoaDisplay, KeepsTheDirectionOfScrollingWhileAltIsHeld) {
  TestWindow window(app_, {100, 100, 300, 200});
  window.Show();
  EventLog events(window.Window);
  double x = 0, y = 0;
  events.Then = [&](TEventData& event) {
    if (event.Kind != WindowEvent::Mouse) return;
    x = event.As<BridgeMouse>().DeltaX;
    y = event.As<BridgeMouse>().DeltaY;
  };
  const QPointF at(20, 30);
  // Qt exchanges the two axes on X11 while Alt is held. This event has them exchanged already, x =
  // 120 and y = 240, so the handler must report x = 240 and y = 120.
  QWheelEvent swapped(at, at, {}, {120, 240}, Qt::NoButton, Qt::AltModifier, Qt::NoScrollPhase, false);
  for (QWindow* surface : QGuiApplication::topLevelWindows()) QCoreApplication::sendEvent(surface, &swapped);
  EXPECT_EQ(x, 240);
  EXPECT_EQ(y, 120);
}

TEST_F(CocoaDisplay, ExcludesPanelsFromTheWorkArea) {
  const TBridgeList monitors(Cocoa.QNMonitorCreateAll());
  const BridgeHandle monitor = monitors->HandleAt(0);
  const TRect all = ObjectGetPropRect(monitor, MonitorProp::Bounds);
  const auto workArea = [&] { return ObjectGetPropRect(monitor, MonitorProp::WorkArea); };
  EXPECT_EQ(workArea(), all);
  OpenPanel(40);
  // The panel reserves 40 pixels at the bottom edge, so only Bottom changes.
  EXPECT_TRUE(RunUntil([&] { return workArea() == TRect{all.Left, all.Top, all.Right, all.Bottom - 40}; }));
  // Reserves more than the height of the monitor. Subtracting that would leave a negative area, so
  // such a panel must not count here.
  OpenPanel(all.Height() + 40);
  EXPECT_TRUE(RunUntil([&] { return workArea() == all; })) << "the panel is on a monitor above this one";
  Cocoa.QNObjectDispose(monitor);
}

TEST_F(CocoaDisplay, EmbedsAForeignWindowThatFollowsItsView) {
  TestWindow window(app_, {100, 100, 500, 400});
  window.Show();
  // The view starts at (120, 130) on the screen and has the size of the editor, 200 x 100, so
  // (125, 135) is five pixels inside of its corner.
  const BridgeHandle place = Cocoa.QNControlCreateEmptyNSView(app_, {20, 30, 220, 130});
  Cocoa.QNControlSetParent(place, window.Root, nullptr);
  const VstWindow editor = CreateVstWindow(place, true, 200, 100);
  ASSERT_NE(editor, nullptr);

  OpenForeignWindow(reinterpret_cast<std::uintptr_t>(editor), 200, 100, 0xC0FFEE);
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(125, 135) == 0xC0FFEE; }));

  // The view alone moves, now to (200, 130). The editor has to follow without a call of its own,
  // and its old place must be cleared.
  ObjectSetPropRect(place, ViewProp::Frame, {100, 30, 300, 130});
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(205, 135) == 0xC0FFEE && ScreenPixel(125, 135) != 0xC0FFEE; }));
  // These bounds are screen coordinates: x = 250 is 50 to the right of the view's corner, so (255,
  // 135) shows the editor and (205, 135) no longer does.
  SetVstWindowBounds(editor, 250, 130, 200, 100);
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(255, 135) == 0xC0FFEE && ScreenPixel(205, 135) != 0xC0FFEE; }));
  ObjectSetPropBool(place, ViewProp::Shown, false);
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(255, 135) != 0xC0FFEE; }));
  CloseVstWindow(editor);
  // Gives a deletion that was merely postponed the chance to happen before the check.
  Cocoa.QNApplicationProcessMessages(app_);
  EXPECT_TRUE(WindowExists(reinterpret_cast<std::uintptr_t>(editor))) << "a thread may still draw into it";
  EXPECT_EQ(CreateVstWindow(nullptr, true, 10, 10), nullptr);
}

TEST_F(CocoaDisplay, ShowsForeignWindowsThatWaitForTheirParent) {
  TestWindow window(app_, {100, 100, 300, 200});
  window.Show();
  const VstWindow editor = CreateVstWindow(window.Root, true, 50, 50);
  OpenWaitingForeignWindow(reinterpret_cast<std::uintptr_t>(editor), 50, 50, 0xC0FFEE);
  SetVstWindowSize(editor, 50, 50);
  // Asks again in each round, since the foreign window may be created after any single call.
  EXPECT_TRUE(RunUntil([&] {
    ShowEmbeddedWindows();
    return ScreenPixel(120, 120) == 0xC0FFEE;
  }));
  CloseVstWindow(editor);
}

TEST_F(CocoaDisplay, ReportsAnUnchangedSizeOnceToForeignWindows) {
  TestWindow window(app_, {100, 100, 300, 200});
  window.Show();
  const VstWindow editor = CreateVstWindow(window.Root, true, 50, 50);
  // Takes what has been reported so far, so that the final comparison covers the whole life of the
  // editor.
  std::vector<int> widths = TakeReportedWidths(reinterpret_cast<std::uintptr_t>(editor));
  // Three of the four calls repeat the width the editor was created with. Together they may cause
  // no more than the two reports of 50.
  for (const int width : {50, 50, 50, 60}) SetVstWindowSize(editor, width, 50);
  EXPECT_TRUE(RunUntil([&] {
    // Each call returns only widths that were not returned before, so they are collected across
    // the rounds.
    for (const int width : TakeReportedWidths(reinterpret_cast<std::uintptr_t>(editor))) widths.push_back(width);
    return !widths.empty() && widths.back() == 60;
  }));
  EXPECT_EQ(widths, (std::vector{50, 50, 60})) << "a move, the way back, and the new size";
  CloseVstWindow(editor);
}

TEST_F(CocoaDisplay, TranslatesKeysToThoseOfAMacKeyboard) {
  TestWindow window(app_, {100, 100, 300, 200});
  EventLog events(window.Window);
  std::vector<BridgeKey> keys;
  events.Then = [&](TEventData& event) {
    if (event.Kind == WindowEvent::KeyDown) keys.push_back(event.As<BridgeKey>());
  };
  window.Show();
  constexpr int A = 30, Up = 103;
  ASSERT_TRUE(RunUntil([&] {
    if (keys.empty()) PressKey(A);  // the window receives keys only once it is on the screen
    return !keys.empty();
  }));
  EXPECT_EQ(keys[0].KeyCode, 0);
  EXPECT_EQ(keys[0].Character, U'a');
  EXPECT_EQ(keys[0].TypedCharacter, 'a');

  keys.clear();
  PressKey(Up);
  PressKey(A, true);
  // More than one A may have been sent above, and late ones can still arrive after the clear. So
  // the test waits for a key with a modifier and counts from the end of the list.
  ASSERT_TRUE(RunUntil([&] { return !keys.empty() && keys.back().Modifiers != 0; }));
  // Refers into the vector, so no events may be handled while it is in use: another key could
  // reallocate the list.
  const BridgeKey& command = keys.back();
  EXPECT_EQ(keys[keys.size() - 2].KeyCode, 126);
  EXPECT_EQ(command.Modifiers, MouseFlag::Command);
  EXPECT_EQ(command.Character, U'a');
  EXPECT_LT(command.TypedCharacter, 32) << "a command types no letter";
}

/// Remote desktops and layouts can have keys at other places than a PC keyboard.
TEST_F(CocoaDisplay, RecognizesKeysAtUnusualPlaces) {
  constexpr int Digit1 = 2, Backspace = 14, A = 30, CapsLock = 58, AltGr = 100, Left = 105, End = 107, NoCode = 127;
  struct Case {
    int Place;
    const char* Symbol;
    int KeyCode;
  };
  // The symbol decides, not the place: Escape on the Caps Lock key gives 53. A letter at a place
  // that belongs to another key, such as d on the key of 1, has no code of its own and gives 127.
  constexpr Case cases[] = {{CapsLock, "Escape", 53},
                            {AltGr, "F8", 100},
                            {End, "KP_Enter", 76},
                            {Digit1, "d", NoCode},
                            {Backspace, "e", NoCode}};
  for (const Case& moved : cases) ChangeKey(moved.Place, moved.Symbol);
  ChangeKey(Left, "ISO_Level3_Shift");
  TestWindow window(app_, {100, 100, 300, 200});
  EventLog events(window.Window);
  std::vector<int> codes;
  std::u32string released;
  events.Then = [&](TEventData& event) {
    if (event.Kind == WindowEvent::KeyDown) codes.push_back(static_cast<int>(event.As<BridgeKey>().KeyCode));
    if (event.Kind == WindowEvent::KeyUp) released += event.As<BridgeKey>().Character;
  };
  window.Show();
  ASSERT_TRUE(RunUntil([&] {
    if (codes.empty()) PressKey(A);
    return !codes.empty();
  }));
  // Serves as a marker. Keys arrive in order, so once 53 is the last code, no A is left that could
  // slip into the list after the clear.
  PressKey(CapsLock);  // arrives after any further A
  ASSERT_TRUE(RunUntil([&] { return codes.back() == 53; }));
  codes.clear();
  std::vector<int> expected;
  for (const Case& moved : cases) {
    PressKey(moved.Place);
    expected.push_back(moved.KeyCode);
  }
  PressKey(Left);  // The window receives no modifier keys.
  PressKey(A);
  expected.push_back(0);
  // Also stops at too many codes, so that the comparison below reports them instead of a timeout.
  // The expected list is 53, 100, 76, 127, 127, 0.
  ASSERT_TRUE(RunUntil([&] { return codes.size() >= expected.size(); }));
  EXPECT_EQ(codes, expected);

  released.clear();
  // Presses both keys before releasing either. Both have the code 127, so a release can be given
  // its letter only if held keys are not told apart by that code alone.
  for (const bool held : {true, false}) {
    for (const int place : {Digit1, Backspace}) HoldKey(place, held);
  }
  // Compares only the end, since releases of keys pressed earlier may still arrive after the
  // clear.
  EXPECT_TRUE(RunUntil([&] { return released.ends_with(U"de"); })) << "although these keys have the same code";
}

TEST_F(CocoaDisplay, FocusesTheWindowThatWasActivatedLast) {
  constexpr int A = 30;
  TestWindow first(app_, {100, 100, 300, 200}), second(app_, {100, 300, 300, 400});
  EventLog events(second.Window);
  first.Show();
  second.Show();
  // Presses the key again in each round, because a key sent before the window has the focus is
  // lost to it.
  const auto arrives = [&] {
    events.Kinds.clear();
    return RunUntil([&] {
      PressKey(A);
      return events.Count(WindowEvent::KeyDown) > 0;
    });
  };
  ASSERT_TRUE(arrives());
  BridgeInput click;
  // Activates the first window and then the second without handling events in between, so two
  // requests for the focus are under way at once.
  for (const TestWindow* window : {&first, &second}) {
    for (const int kind : {MouseAction::Down, MouseAction::Up}) {
      click.Kind = kind;
      Cocoa.QNSendInput(window->Window, &click);
    }
  }
  // Lets a late answer to the first request do its harm before the keys are tested.
  RunFor(std::chrono::milliseconds(400));
  EXPECT_TRUE(arrives());
}

TEST_F(CocoaDisplay, PassesUnusedKeysToTheForeignWindow) {
  constexpr int A = 30;
  TestWindow window(app_, {100, 100, 300, 200});
  EventLog events(window.Window);
  window.Show();
  const ForeignEditor editor(window);
  // No handler sets a result yet, so the key counts as unused and is passed on.
  EXPECT_TRUE(RunUntil([&] {
    PressKey(A);  // the window receives keys only once it is on the screen
    return CountForeignKeys() > 0;
  }));
  // From here on the window claims each event, including the keys.
  events.Then = [](TEventData& event) { event.Result = 1; };
  const auto press = [&] {
    const int before = events.Count(WindowEvent::KeyDown);
    PressKey(A);
    return RunUntil([&] { return events.Count(WindowEvent::KeyDown) > before; });
  };
  EXPECT_TRUE(press());
  // Reading the count also resets it, which drops keys passed on before the handler was set. The
  // press after it is then the only one that could be counted.
  CountForeignKeys();
  EXPECT_TRUE(press());
  EXPECT_EQ(CountForeignKeys(), 0);
}

TEST_F(CocoaDisplay, ReceivesKeysAfterAClickThatTheForeignWindowIgnores) {
  constexpr int A = 30;
  TestWindow window(app_, {100, 100, 300, 200});
  EventLog events(window.Window);
  window.Show();
  const ForeignEditor editor(window);
  // Also waits for Qt to have a focused window, as the click is meant to disturb a focus that
  // exists.
  ASSERT_TRUE(
      RunUntil([&] { return ScreenPixel(120, 120) == ForeignEditor::Color && QGuiApplication::focusWindow(); }));
  ClickWithMouse(120, 120);
  RunFor(std::chrono::milliseconds(400));
  // Leaves the editor but stays in our window, so the pointer is no longer over the foreign window
  // when the key is typed.
  UseMouse(PointerEvent::Move, 250, 150);
  // Typed once and not in the polling loop, so the first key after the click must already arrive.
  TypeKey(A);
  EXPECT_TRUE(RunUntil([&] { return events.Count(WindowEvent::KeyDown) > 0; }));
}

TEST_F(CocoaDisplay, ReceivesEscapeAndCtrlSWhileAForeignWindowHasTheFocus) {
  constexpr int Escape = 1, A = 30, S = 31, CapsLock = 58, NumLock = 69;
  SupportUserTimeWindows();
  TestWindow window(app_, {100, 100, 300, 200});
  EventLog events(window.Window);
  window.Show();
  const ForeignEditor editor(window);
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(120, 120) == ForeignEditor::Color; }));
  ClickWithMouse(120, 120);  // the foreign window receives keys only while the mouse is over it
  FocusWindowAt(120, 120);
  EXPECT_TRUE(RunUntil([&] {
    TypeKey(A);
    return CountForeignKeys() > 0;
  }));
  // Ordinary keys belong to the foreign window while it has the focus; Escape and Ctrl+S below are
  // the exceptions.
  EXPECT_EQ(events.Count(WindowEvent::KeyDown), 0);
  TypeKey(Escape);
  EXPECT_TRUE(RunUntil([&] { return events.Count(WindowEvent::KeyDown) > 0; }));
  // X matches a grabbed key only with its exact modifiers, and the locks count as such. The rounds
  // run with no lock, Caps Lock, both, and Num Lock; the last toggle leaves both off for the steps
  // below.
  for (const int lock : {CapsLock, NumLock, CapsLock, NumLock}) {  // with neither, one or both of the locks
    events.Kinds.clear();
    TypeKey(S, true);
    EXPECT_TRUE(RunUntil([&] { return events.Count(WindowEvent::KeyDown) > 0; }));
    TypeKey(lock);
  }
  events.Kinds.clear();
  OpenForeignPopup(120, 160, false);
  TypeKey(Escape);
  EXPECT_TRUE(RunUntil([&] { return events.Count(WindowEvent::KeyDown) > 0; })) << "tool tips do not need the key";
  {
    TestWindow menu(app_, {120, 200, 140, 220});
    ObjectSetPropInt(menu.Window, WindowProp::Level, WindowLevel::Menu);
    menu.Show();
    EventLog menuEvents(menu.Window);
    ASSERT_TRUE(RunUntil([&] { return ObjectGetPropBool(menu.Window, WindowProp::Key); }));
    TypeKey(Escape);
    EXPECT_TRUE(RunUntil([&] { return menuEvents.Count(WindowEvent::KeyDown) > 0; })) << "closes our own menu";
  }
  events.Kinds.clear();
  CountForeignKeys();
  OpenForeignPopup(120, 180, true);
  TypeKey(Escape);
  EXPECT_TRUE(RunUntil([&] { return CountForeignKeys() > 0; })) << "closes the menu";
  EXPECT_EQ(events.Count(WindowEvent::KeyDown), 0);
  // Claims only the request to close, so that the window survives it and can be asked a second
  // time.
  events.Then = [](TEventData& event) { event.Result = event.Kind == WindowEvent::CloseButton; };
  // The first request reaches the handler and makes the count 1. During the grab the second must
  // be held back, so the count is still 1.
  for (const bool isGrabbed : {false, true}) {
    if (isGrabbed) GrabForeignPointer();
    QCloseEvent request;
    QCoreApplication::sendEvent(QGuiApplication::topLevelAt({200, 150}), &request);
    EXPECT_EQ(events.Count(WindowEvent::CloseButton), 1) << "a menu would never release the mouse";
  }
}

TEST_F(CocoaDisplay, RequestsTheFocusAgainIfTheWindowManagerMovesIt) {
  TestWindow outer(app_, {100, 100, 300, 200}), inner(app_, {100, 300, 300, 400}), closed(app_, {400, 100, 500, 200});
  // Waits the full 700 ms and looks only then, so a focus that is held briefly and lost again does
  // not pass.
  const auto isKeyLater = [&](const TestWindow& window) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(700);
    RunUntil([&] { return std::chrono::steady_clock::now() > end; });
    return ObjectGetPropBool(window.Window, WindowProp::Key);
  };
  for (TestWindow* window : {&outer, &inner, &closed}) {
    window->Show();
    ASSERT_TRUE(isKeyLater(*window));
  }
  // Hiding the window with the focus should pass it to inner, the one focused before. The next
  // line plays a window manager that gives it to outer instead.
  closed.Show(false);
  FocusWindowAt(150, 150);
  constexpr int A = 30;
  TypeKey(A);  // the server accepts a request for the focus only if it is newer than the last change of focus
  EXPECT_TRUE(isKeyLater(inner));
}

TEST_F(CocoaDisplay, OwnsTheDialogsOfForeignWindows) {
  TestWindow window(app_, {100, 100, 300, 200});
  window.Show();
  const ForeignEditor editor(window);
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(120, 120) == ForeignEditor::Color; }));
  OpenForeignDialog(1200, 900, 120, 120);
  // No events have been handled since the dialog opened, so it has no owner yet. This shows that
  // the ownership found below is the work of our event handling.
  EXPECT_FALSE(WindowBelongsTo(1210, 910, 120, 120));
  EXPECT_TRUE(RunUntil([&] { return WindowBelongsTo(1210, 910, 120, 120); }));
}

TEST_F(CocoaDisplay, FindsNoWindowBehindThatOfAnotherProgram) {
  TestWindow window(app_, {100, 100, 300, 200});
  window.Show();
  const std::int64_t number = Cocoa.QNWindowGetNumber(window.Window);
  OpenForeignDialog(120, 120, 900, 700);
  FocusWindowAt(130, 130);
  // Our window lies at (130, 130) too, but the other program's dialog is in front, so the answer
  // must be 0 and not the window behind it. At (200, 150) nothing covers ours.
  EXPECT_TRUE(RunUntil([] { return Cocoa.QNWindowNumberAtPoint(130, 130, 0) == 0; }));
  EXPECT_EQ(Cocoa.QNWindowNumberAtPoint(200, 150, 0), number);
}

TEST_F(CocoaDisplay, KnowsTheKeysThatAreHeldWhileAnotherProgramDropsFiles) {
  TestWindow window(app_, {100, 100, 300, 200});
  ObjectSetPropInt(window.Window, WindowProp::BackgroundColor, 0x0000FF);
  EventLog drags(window.Root);
  std::uint64_t held = 0;
  drags.Then = [&](TEventData& event) {
    if (event.Kind != ViewEvent::DragAndDrop) return;
    auto& drag = event.As<BridgeDrag>();
    drag.Effect = DropEffect::Copy;
    // Asks for the keys during the drop itself, the moment at which a program decides what to do
    // with the files.
    if (drag.Action == BridgeDrag::Dropped) Cocoa.QNCurrentEventFlags(&held);
  };
  window.Show();
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(200, 150) == 0xFF0000; }));
  // Takes the focus away from our window, so the press of Alt below is not delivered to it as a
  // key event.
  OpenForeignDialog(400, 100, 900, 700);
  FocusWindowAt(410, 110);
  constexpr int Alt = 56;
  HoldKey(Alt, true);
  // The source runs on its own thread because this one must handle events to answer it. Its
  // destructor joins before the log and the variable that the handler writes are gone.
  const std::jthread drag = DropFile("file:///tmp/a.wav", 200, 150);
  EXPECT_TRUE(RunUntil([&] { return (held & EventFlag::Option) != 0; }));
  HoldKey(Alt, false);
}

TEST_F(CocoaDisplay, PassesUnclaimedFilesToTheForeignWindow) {
  TestWindow window(app_, {100, 100, 300, 200});
  window.Show();
  const ForeignEditor editor(window);
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(120, 120) == ForeignEditor::Color; }));
  const std::jthread drag = DropFile("file:///tmp/a%20b.wav", 120, 120);
  std::string taken;
  // Keeps the text from the round that succeeded, so that it need not be taken again.
  EXPECT_TRUE(RunUntil([&] { return !(taken = TakeDroppedFiles()).empty(); }));
  // The list must arrive as it was sent: %20 stays encoded, and the line ends with a carriage
  // return and a line feed as in any text/uri-list.
  EXPECT_EQ(taken, "file:///tmp/a%20b.wav\r\n");
}

TEST_F(CocoaDisplay, LetsTheForeignWindowComposeCharacters) {
  constexpr int Accent = 41;
  ChangeKey(Accent, "dead_acute");
  TestWindow window(app_, {100, 100, 300, 200});
  window.Show();
  const ForeignEditor editor(window);
  // A dead key yields no character by itself, yet the foreign window must see it to combine it
  // with the next one.
  EXPECT_TRUE(RunUntil([&] {
    PressKey(Accent);
    return CountForeignKeys() > 0;
  }));
}

TEST_F(CocoaDisplay, SendsKeysToAMenuThatOpensBeforeTheWindowHasTheFocus) {
  // The outcome depends on when the focus arrives, so the race is run three times.
  for (int i = 0; i < 3; ++i) {
    TestWindow window(app_, {100, 100, 300, 200}), menu(app_, {150, 150, 200, 200});
    ObjectSetPropInt(menu.Window, WindowProp::Level, 1);
    window.Show();
    menu.Show();
    EventLog events(menu.Window);
    // Lets 600 ms pass instead of waiting for the menu to become key, so that a focus that reaches
    // the window late has time to take the keys away.
    const BridgeHandle timer = Cocoa.QNTimerCreate(600);
    EventLog later(timer);
    EXPECT_TRUE(RunUntil([&] { return later.Count(FiredEvent) > 0; }));
    EXPECT_TRUE(ObjectGetPropBool(menu.Window, WindowProp::Key));
    constexpr int A = 30;
    PressKey(A);
    EXPECT_TRUE(RunUntil([&] { return events.Count(WindowEvent::KeyDown) > 0; }));
    Cocoa.QNObjectDispose(timer);
  }
}

TEST_F(CocoaDisplay, SurvivesDeletingAWindowWhoseEventHandlerRunsADialog) {
  // Held by pointer so that the handler can delete the window while one of its own events is still
  // being dispatched.
  auto window = std::make_unique<TestWindow>(app_, TRect{100, 100, 300, 200});
  const BridgeHandle handle = window->Window;
  bool handled = false;
  // Owned by the test and not by the window, so the handler and its captures stay valid after the
  // window is gone.
  auto events = std::make_unique<EventLog>(handle);
  events->Then = [&](TEventData& event) {
    if (event.Kind != WindowEvent::KeyDown || handled) return;
    TestWindow dialog(app_, {400, 100, 500, 200});
    const BridgeHandle timer = Cocoa.QNTimerCreate(20);
    EventLog ticks(timer);
    ticks.Then = [&](TEventData&) {
      // The first tick deletes the window and later ones find the pointer empty. The dialog keeps
      // running until three ticks are logged, so events are still handled without the window.
      window.reset();
      if (ticks.Kinds.size() == 3) Cocoa.QNWindowClose(dialog.Window);
    };
    Cocoa.QNWindowShowModal(dialog.Window, 0);
    Cocoa.QNObjectDispose(timer);
    // Set after the modal loop has returned, so the test ends only once the handler has run to its
    // end.
    handled = true;
  };
  window->Show();
  constexpr int A = 30;
  EXPECT_TRUE(RunUntil([&] {
    if (window) PressKey(A);
    return handled;
  }));
}

TEST_F(CocoaDisplay, EditorsFollowTheirViewsThroughRandomChanges) {
  // The fixed seed repeats the same changes in each run of a build, so a failure can be
  // reproduced.
  std::mt19937 random(7);
  // Returns 0 to limit - 1. The limit must not be 0, so a list has to be checked for entries
  // before one is picked.
  const auto below = [&](std::size_t limit) { return random() % limit; };
  std::vector<BridgeHandle> windows, views;
  std::vector<VstWindow> editors;
  // Removes the entry it returns, so a handle that is disposed of cannot be picked again.
  const auto take = [&](auto& list) {
    const auto at = list.begin() + static_cast<std::ptrdiff_t>(below(list.size()));
    const auto taken = *at;
    list.erase(at);
    return taken;
  };
  const auto rect = [&] {
    // Width and height can be 0, so empty rectangles are part of the test.
    const int left = static_cast<int>(below(300)), top = static_cast<int>(below(300));
    return TRect{left, top, left + static_cast<int>(below(300)), top + static_cast<int>(below(300))};
  };
  const auto anyView = [&] { return views[below(views.size())]; };
  for (int step = 0; step < 1500; ++step) {
    // Guarantees a window for the picks below and lets their number grow to four at most.
    if (windows.empty() || (windows.size() < 4 && below(10) == 0)) {
      windows.push_back(Cocoa.QNWindowCreate(app_, below(2) ? WindowStyle::Titled : 0, RectToNSRect(rect())));
      views.push_back(Cocoa.QNControlCreateEmptyNSView(app_, RectToNSRect(rect())));
      ObjectSetPropBool(windows.back(), WindowProp::Shown, true);
    }
    // Needed before the switch, since anyView must not be called on an empty list and case 1 may
    // have taken the last view.
    if (views.empty()) views.push_back(Cocoa.QNControlCreate(app_, RectToNSRect(rect())));
    const BridgeHandle window = windows[below(windows.size())];
    // Fetched anew in each step because windows come and go. Case 0 may dispose of this very
    // window, so the root must not be used after the switch.
    const BridgeHandle root = Cocoa.QNControlCreateFromWindowRoot(app_, window);
    switch (below(14)) {
      case 0:
        Cocoa.QNObjectDispose(take(windows));
        break;
      case 1:
        Cocoa.QNObjectDispose(take(views));
        break;
      case 2:
        if (!editors.empty()) CloseVstWindow(take(editors));
        break;
      case 3:
      case 4:
        // Keeps at most nine editors open.
        if (editors.size() > 8) break;
        editors.push_back(CreateVstWindow(anyView(), true, 100, 80));
        OpenForeignWindow(reinterpret_cast<std::uintptr_t>(editors.back()), 100, 80, 0xC0FFEE);
        break;
      case 5:
        // Attaches the view in two of three cases and detaches it, along with the editors inside,
        // in the third.
        Cocoa.QNControlSetParent(anyView(), below(3) ? root : nullptr, nullptr);
        break;
      case 6:
        // Both picks can be the same view, or the new parent can lie inside the child, so the call
        // must cope with cycles.
        Cocoa.QNControlSetParent(anyView(), anyView(), nullptr);
        break;
      case 7:
        ObjectSetPropBool(window, WindowProp::Shown, below(2) != 0);
        break;
      case 8:
        below(2) ? ObjectSetPropRect(window, WindowProp::Frame, rect())
                 : ObjectSetPropRect(anyView(), ViewProp::Frame, rect());
        break;
      case 9:
        if (!editors.empty()) SetVstWindowSize(editors[below(editors.size())], static_cast<int>(below(200)), 50);
        break;
      case 10:
        if (!editors.empty()) SetVstWindowBounds(editors[below(editors.size())], 10, 20, 90, 70);
        break;
      case 11:
        ObjectSetPropBool(anyView(), ViewProp::Shown, below(2) != 0);
        break;
      case 12:
        // Happens in about one of 14 * 5 = 70 steps, so that many windows stay opaque for a while.
        if (below(5) == 0) Cocoa.QNControlMakeTransparent(root);
        break;
      default:
        // Reached for 13 alone. Events are thus pumped explicitly in one of 14 steps, and changes
        // pile up in between.
        Cocoa.QNApplicationProcessMessages(app_);
    }
  }
  for (const BridgeHandle window : windows) Cocoa.QNObjectDispose(window);
  TestWindow last(app_, {100, 100, 300, 300});
  last.Show();
  // Gathers the surviving views at one place in the new window, so that their editors have to be
  // embedded again.
  for (std::size_t i = 0; i < views.size(); ++i) {
    ObjectSetPropRect(views[i], ViewProp::Frame, {0, 0, 200, 200});
    ObjectSetPropBool(views[i], ViewProp::Shown, true);
    Cocoa.QNControlSetParent(views[i], last.Root, nullptr);
  }
  // Created last, so it must appear in front of the older editors that share its place.
  const VstWindow editor = CreateVstWindow(last.Root, true, 200, 200);
  OpenForeignWindow(reinterpret_cast<std::uintptr_t>(editor), 200, 200, 0x123456);
  EXPECT_TRUE(RunUntil([&] { return ScreenPixel(150, 150) == 0x123456; })) << "a new editor still works";
  CloseVstWindow(editor);
  // Some of these editors may have lost their view or window on the way, but their ids must stay
  // valid until they are closed here.
  for (const VstWindow left : editors) {
    EXPECT_GT(GetVstWindowSize(left).Y, 0) << "the editor is still found by its id";
    CloseVstWindow(left);
  }
  for (const BridgeHandle view : views) Cocoa.QNObjectDispose(view);
}
