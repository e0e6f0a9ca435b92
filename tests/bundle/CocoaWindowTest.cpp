/*
 * Tests windows through the bridge: frames, painting and scrolling, mouse, key and gesture input,
 * key and modal windows, and windows embedded in a view of another window. Many tests attach an
 * EventLog, set a property or send input, and check the result right after the call, without
 * running the loop, because the effect must be immediate. Where something arrives later, RunUntil
 * waits for it. Locals are destroyed in reverse order, so a log declared after its window lets go
 * of it before the window is disposed.
 */
#include <malloc.h>

#include <QGuiApplication>
#include <QNativeGestureEvent>
#include <QPointingDevice>
#include <QWindow>
#include <random>
#include <span>

#include "bundle/CocoaFixture.h"

using namespace meshlo;
using namespace meshlo::testing;

class CocoaWindow : public CocoaTest {};

TEST_F(CocoaWindow, SendsFrameChangedBeforeTheSetterReturns) {
  TestWindow window(app_, {10, 20, 210, 120});
  const BridgeHandle view = Cocoa.QNControlCreate(app_, {0, 0, 10, 10});
  Cocoa.QNControlSetParent(view, window.Root, nullptr);
  EventLog windowEvents(window.Window), viewEvents(view);
  TRect seen;
  // Reading the frame inside the event shows that the new value is in place before the handler is
  // called.
  viewEvents.Then = [&](TEventData&) { seen = ObjectGetPropRect(view, ViewProp::Frame); };

  ObjectSetPropRect(view, ViewProp::Frame, {3, 4, 53, 64});
  EXPECT_EQ(viewEvents.Kinds, std::vector{ViewEvent::FrameChanged});
  EXPECT_EQ(seen, (TRect{3, 4, 53, 64}));
  // Position moves the view by (2, 2) and keeps the size of 50 by 60, which counts as a frame
  // change too.
  ObjectSetPropRect(view, ViewProp::Position, {5, 6, 55, 66});
  EXPECT_EQ(viewEvents.Count(ViewEvent::FrameChanged), 2);
  ObjectSetPropRect(view, ViewProp::Frame, {5, 6, 55, 66});
  EXPECT_EQ(viewEvents.Count(ViewEvent::FrameChanged), 2) << "nothing changed";

  ObjectSetPropRect(window.Window, WindowProp::Frame, {30, 40, 330, 240});
  EXPECT_EQ(windowEvents.Kinds, std::vector{WindowEvent::FrameChanged});
  EXPECT_EQ(ObjectGetPropRect(window.Window, WindowProp::Frame), (TRect{30, 40, 330, 240}));
  // The root follows the size of its window, 330 - 30 = 300 by 240 - 40 = 200, but stays at the
  // origin.
  EXPECT_EQ(ObjectGetPropRect(window.Root, ViewProp::Frame), (TRect{0, 0, 300, 200}));
}

TEST_F(CocoaWindow, PaintsOnlyWhatIsVisibleAndDirty) {
  TestWindow window(app_, {0, 0, 100, 100});
  ColorView back(app_, window.Root, {10, 10, 60, 60}, 0xFF0000FF);
  ColorView front(app_, window.Root, {40, 10, 90, 60}, 0xFF00FF00);
  window.Show();
  ASSERT_TRUE(RunUntil([&] { return back.Draws > 0 && front.Draws > 0; }));
  // The back view spans the columns 10 to 60 of the window and the front view begins at 40, so 30
  // of its 50 columns are visible.
  EXPECT_EQ(back.LastDirty, (TRect{0, 0, 30, 50})) << "the front view covers the rest";

  back.Draws = front.Draws = 0;
  // In coordinates of the back view. The first area begins at column 35, beyond the 30 visible
  // ones, so nothing may be painted. The second reaches from 20 to 50 and is cut off at 30.
  const BridgeRect covered{35, 0, 10, 10}, partly{20, 5, 30, 10};
  Cocoa.QNControlInvalidate(back.View, &covered);
  Cocoa.QNControlUpdate(back.View);
  EXPECT_EQ(back.Draws, 0);
  Cocoa.QNControlInvalidate(back.View, &partly);
  Cocoa.QNControlUpdate(back.View);
  EXPECT_EQ(back.Draws, 1);
  EXPECT_EQ(back.LastDirty, (TRect{20, 5, 30, 15}));
  EXPECT_EQ(front.Draws, 0);

  // This brings the back view to the front. Its whole area is then painted, not just the 20
  // columns that were covered.
  Cocoa.QNControlSetZOrder(back.View, -1);
  Cocoa.QNControlUpdate(back.View);
  EXPECT_EQ(back.LastDirty, (TRect{0, 0, 50, 50}));
}

TEST_F(CocoaWindow, ScrollsPaintedAndDirtyAreas) {
  constexpr int Width = 60, Height = 40;
  std::mt19937 random(1);
  const auto any = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
  // The model of the view: what each pixel must show after the next update. It is changed before
  // the bridge is told, since painting copies from it.
  std::uint32_t content[Height][Width];
  const auto renew = [&](const TRect& rect) {
    for (int y = rect.Top; y < rect.Bottom; ++y) {
      for (int x = rect.Left; x < rect.Right; ++x) content[y][x] = random() | 0xFF000000;
    }
  };
  renew({0, 0, Width, Height});

  TestWindow window(app_, {0, 0, 100, 100});
  const BridgeHandle view = Cocoa.QNControlCreate(app_, {10, 10, Width, Height});
  Cocoa.QNControlSetParent(view, window.Root, nullptr);
  EventLog events(view);
  TPaintContext shown;
  const auto row = [&](int y) {
    return reinterpret_cast<std::uint32_t*>(static_cast<std::byte*>(shown.Pixels) + std::ptrdiff_t{y} * shown.Stride);
  };
  events.Then = [&](TEventData& event) {
    if (event.Kind != ViewEvent::Draw) return;
    // The context is copied, because the rows are compared after the event has ended.
    shown = *static_cast<TPaintContext*>(ObjectGetPropPointer(view, ViewProp::PaintContext));
    RegionRect parts[199];
    std::int64_t count = std::size(parts);
    Cocoa.CRegionGetRectangles(static_cast<RegionHandle>(shown.UpdateRegion), parts, &count);
    for (const RegionRect& part : std::span(parts, static_cast<std::size_t>(count))) {
      // Painting is limited to the update region, so pixels that were wrongly left out of it keep
      // their old value and fail the comparison.
      for (int y = part.Y; y < part.Y + part.Height; ++y) std::copy_n(&content[y][part.X], part.Width, row(y) + part.X);
    }
  };
  window.Show();
  // The first update fills the context that the loop reads, and paints the whole content once.
  Cocoa.QNControlUpdate(view);

  for (int step = 0; step < 1000; ++step) {
    // Left is at most 29 and right at least 31, top at most 19 and bottom at least 21, so the
    // rectangle is never smaller than 2 by 2.
    const TRect rect{any(Width / 2), any(Height / 2), Width - any(Width / 2), Height - any(Height / 2)};
    if (any(3) == 0) {
      renew(rect);
      const BridgeRect area = RectToNSRect(rect);
      Cocoa.QNControlInvalidate(view, &area);
    } else {
      const int dx = any(21) - 10, dy = any(21) - 10;
      const std::int32_t edges[] = {rect.Left, rect.Top, rect.Right, rect.Bottom};
      const BridgeScroll scroll{dx, dy, edges, nullptr, BridgeScroll::Invalidate};
      std::uint32_t before[Height][Width];
      std::memcpy(before, content, sizeof content);
      // All of the rectangle gets new content first, then the part whose source also lies inside
      // it gets its old pixels back, moved. With columns 0 to 10 and a shift of 3, columns 3 to 10
      // are copied from 0 to 7, and 0 to 3 stay new and have to be painted.
      renew(rect);
      const TRect target = Intersection(rect, rect.Moved(dx, dy));
      for (int y = target.Top; y < target.Bottom; ++y) {
        // A small rectangle may be shifted past itself, for instance 2 columns by 10. The count is
        // then kept at zero.
        std::copy_n(&before[y - dy][target.Left - dx], std::max(target.Width(), 0), &content[y][target.Left]);
      }
      ObjectSetPropPointer(view, ViewProp::Scroll, &scroll);
    }
    // Two of three steps are left unpainted on average, so that later scrolls also move areas that
    // are still dirty.
    if (any(3) != 0) continue;
    Cocoa.QNControlUpdate(view);
    for (int y = 0; y < Height; ++y) {
      // All rows are compared, not just the painted ones, because moved pixels must be right as
      // well.
      ASSERT_TRUE(std::equal(content[y], content[y] + Width, row(y))) << "row " << y << " after step " << step;
    }
  }
  Cocoa.QNObjectDispose(view);
}

TEST_F(CocoaWindow, MovesWithTheMouseUntilTheButtonIsReleased) {
  TestWindow window(app_, {100, 100, 300, 300});
  window.Show();
  EventLog events(window.Window);
  // Sends one mouse input in window coordinates and returns where the window is afterwards.
  const auto send = [&](std::int64_t action, double x, double y) {
    BridgeInput input;
    input.Kind = static_cast<std::int32_t>(action);
    input.X = x;
    input.Y = y;
    Cocoa.QNSendInput(window.Window, &input);
    const TRect frame = ObjectGetPropRect(window.Window, WindowProp::Frame);
    return TPoint{frame.Left, frame.Top};
  };
  send(MouseAction::Down, 20, 30);
  Cocoa.QNWindowDrag(window.Window);
  // The button went down at (20, 30), so the window follows by (5, 2).
  EXPECT_EQ(send(MouseAction::Move, 25, 32), (TPoint{105, 102}));
  // The input is relative to the window that has already moved: 19 - 20 = -1, so it goes from 105
  // back to 104 and keeps its height.
  EXPECT_EQ(send(MouseAction::Move, 19, 30), (TPoint{104, 102}));
  EXPECT_EQ(events.Count(WindowEvent::DragBegan), 1);
  EXPECT_EQ(events.Count(WindowEvent::DragEnded), 0);
  send(MouseAction::Up, 20, 30);
  // After the release a move has no effect, even one that is far from the place of the press.
  EXPECT_EQ(send(MouseAction::Move, 60, 60), (TPoint{104, 102}));
  EXPECT_EQ(events.Count(WindowEvent::DragEnded), 1);
}

TEST_F(CocoaWindow, ReportsOnlyTheFirstDeliberateZoomOrRotation) {
  TestWindow window(app_, {100, 100, 300, 300});
  window.Show();
  EventLog events(window.Window);
  std::vector<BridgeGesture> gestures;
  events.Then = [&](TEventData& event) {
    if (event.Kind == WindowEvent::Gesture) gestures.push_back(event.As<BridgeGesture>());
  };
  const auto send = [&](Qt::NativeGestureType type, double value = 0) {
    const QPointF at(20, 30);
    QNativeGestureEvent event(type, QPointingDevice::primaryPointingDevice(), 2, at, at, at, value, {});
    for (QWindow* surface : QGuiApplication::topLevelWindows()) {
      // The event is delivered before sendEvent returns, so the gestures can be checked without
      // running the loop.
      if (surface->isVisible()) QCoreApplication::sendEvent(surface, &event);
    }
  };
  const auto expect = [&](std::int64_t kind, std::initializer_list<double> values) {
    ASSERT_EQ(gestures.size(), values.size());
    for (std::size_t i = 0; i < gestures.size(); ++i) {
      EXPECT_EQ(gestures[i].Kind, kind);
      EXPECT_NEAR(gestures[i].Value, values.begin()[i], 1e-6);
      // The first gesture must be marked as begun and the last as ended, with the others as
      // changes between them.
      EXPECT_EQ(gestures[i].Phase, i == 0                     ? EventPhase::Began
                                   : i + 1 == gestures.size() ? EventPhase::Ended
                                                              : EventPhase::Changed);
    }
    gestures.clear();
  };
  send(Qt::BeginNativeGesture);
  // Zoom steps add up and are reported as 1000 times one plus the sum. The first 0.03 is too
  // little to report, 0.07 gives 1070, 0.50 gives 1500, and the end repeats the last value. The
  // rotation has reached just 8 when the zoom is recognized, and is ignored from then on, although
  // it grows to 12.
  for (const double step : {0.03, 0.04, 0.43}) {
    send(Qt::RotateNativeGesture, 4);
    send(Qt::ZoomNativeGesture, step);
  }
  send(Qt::EndNativeGesture);
  expect(BridgeGesture::Zoom, {1070, 1500, 1500});

  send(Qt::BeginNativeGesture);
  // Rotation is reported step by step with the sign reversed, not as a sum. The first 8 is not
  // enough, the second makes 16 and begins the gesture with -8, then -5 follows, and the end
  // reports 0. The zoom is at -0.02 when the rotation is recognized, so it is never reported.
  for (const double step : {8, 8, 5}) {
    send(Qt::RotateNativeGesture, step);
    send(Qt::ZoomNativeGesture, -0.02);
  }
  send(Qt::EndNativeGesture);
  expect(BridgeGesture::Rotation, {-8, -5, 0});
}

TEST_F(CocoaWindow, ClearsTranslucentContentBeforePainting) {
  TestWindow window(app_, {0, 0, 100, 100});
  window.Show();
  // Neither an opaque pixel nor a cleared one, so a draw that does not happen fails the checks.
  std::uint32_t found = 1;
  EventLog events(window.Root);
  events.Then = [&](TEventData& event) {
    if (event.Kind != ViewEvent::Draw) return;
    const auto* context = static_cast<TPaintContext*>(ObjectGetPropPointer(window.Root, ViewProp::PaintContext));
    // Takes the first pixel as it was handed over and leaves a half transparent one, which the
    // next draw finds again unless the content is cleared.
    found = std::exchange(*static_cast<std::uint32_t*>(context->Pixels), 0x80004000);
  };
  Cocoa.QNControlUpdate(window.Root);
  EXPECT_EQ(found >> 24, 0xFFu) << "a window has a background";
  Cocoa.QNControlMakeTransparent(window.Root);
  // The second round makes sure that a pixel painted while the view was already transparent is
  // cleared too.
  for (int i = 0; i < 2; ++i) {
    Cocoa.QNControlInvalidate(window.Root, nullptr);
    Cocoa.QNControlUpdate(window.Root);
    EXPECT_EQ(found, 0u);
  }
}

TEST_F(CocoaWindow, ChangesKeyWindowAndFocusImmediately) {
  TestWindow first(app_, {0, 0, 100, 100}), second(app_, {50, 0, 150, 100});
  EventLog firstEvents(first.Window), secondEvents(second.Window);
  first.Show();
  EXPECT_TRUE(ObjectGetPropBool(first.Window, WindowProp::Key));
  ObjectSetPropBool(second.Window, WindowProp::BecomesKey, false);
  second.Show();
  EXPECT_TRUE(ObjectGetPropBool(first.Window, WindowProp::Key)) << "shown without becoming key";

  firstEvents.Kinds.clear();
  // Setting the property makes the window key although BecomesKey is false, which just concerns
  // showing it. Each window gets a single event: the first for losing the key state, the second
  // for gaining it.
  ObjectSetPropBool(second.Window, WindowProp::Key, true);
  EXPECT_EQ(firstEvents.Kinds, std::vector{WindowEvent::KeyChanged});
  EXPECT_EQ(secondEvents.Count(WindowEvent::KeyChanged), 1);
  ObjectSetPropHandle(second.Window, WindowProp::FocusedView, second.Root);
  // The focus event arrives within the setter, like the key events before it.
  EXPECT_EQ(secondEvents.Count(WindowEvent::FocusChanged), 1);
  EXPECT_EQ(ObjectGetPropHandle(second.Window, WindowProp::FocusedView), second.Root);
  BridgeInput key;
  key.Kind = BridgeInput::KeyDown;
  Cocoa.QNSendInput(first.Window, &key);  // as for a menu: its keys arrive at the window that opened it
  EXPECT_EQ(secondEvents.Count(WindowEvent::KeyDown), 1);
  EXPECT_EQ(firstEvents.Count(WindowEvent::KeyDown), 0) << "even if the key window does not use the key";

  second.Show(false);
  EXPECT_TRUE(ObjectGetPropBool(first.Window, WindowProp::Key)) << "the previous key window is key again";
}

TEST_F(CocoaWindow, ReceivesTheMouseWhileAButtonIsPressed) {
  TestWindow window(app_, {100, 100, 300, 300});
  window.Show();
  EventLog events(window.Window);
  BridgeMouse last;
  events.Then = [&](TEventData& event) {
    if (event.Kind != WindowEvent::Mouse) return;
    last = event.As<BridgeMouse>();
    // The result of the handler is what QNSendInput returns below.
    event.Result = 1;
  };
  BridgeInput input;
  input.Kind = MouseAction::Down;
  input.X = 20;
  input.Y = 30;
  input.Flags = MouseFlag::Shift;
  EXPECT_EQ(Cocoa.QNSendInput(window.Window, &input), 1);
  // The input carried Shift alone. The flag of the left button is added by the press and is gone
  // again after the release.
  EXPECT_EQ(last.Flags, MouseFlag::Shift | MouseFlag::Left);
  EXPECT_EQ(last.X, 20);
  BridgePoint cursor;
  Cocoa.QNScreenGetCursorPos(&cursor);
  // The window begins at (100, 100), so the point (20, 30) inside it is (120, 130) on the screen.
  EXPECT_EQ(cursor.X, 120);
  EXPECT_EQ(cursor.Y, 130);

  input.Kind = MouseAction::Move;
  input.X = -50;
  Cocoa.QNSendInput(window.Window, &input);
  EXPECT_EQ(last.X, -50) << "the window receives the mouse while the button is pressed";
  input.Kind = MouseAction::Up;
  Cocoa.QNSendInput(window.Window, &input);
  EXPECT_EQ(last.Action, MouseAction::Up);
  EXPECT_EQ(last.Flags, MouseFlag::Shift);
  EXPECT_EQ(Cocoa.QNWindowNumberAtPoint(120, 130, 0), Cocoa.QNWindowGetNumber(window.Window));
  // With its own number as the last argument the window is passed over, and nothing else is found
  // at this point.
  EXPECT_EQ(Cocoa.QNWindowNumberAtPoint(120, 130, Cocoa.QNWindowGetNumber(window.Window)), 0);
}

TEST_F(CocoaWindow, SendsTheReleaseInCoordinatesOfThePressedWindow) {
  TestWindow pressed(app_, {100, 100, 200, 200}), other(app_, {300, 150, 400, 250});
  BridgeMouse last;
  EventLog events(pressed.Window);
  events.Then = [&](TEventData& event) {
    if (event.Kind == WindowEvent::Mouse) last = event.As<BridgeMouse>();
  };
  pressed.Show();
  other.Show();
  BridgeInput input;
  input.Kind = MouseAction::Down;
  Cocoa.QNSendInput(pressed.Window, &input);
  input.Kind = MouseAction::Up;
  input.X = 5;
  Cocoa.QNSendInput(other.Window, &input);
  EXPECT_EQ(last.Action, MouseAction::Up);
  // The point (5, 0) of the other window is (305, 150) on the screen, and from there (205, 50) in
  // the pressed window, which begins at (100, 100).
  EXPECT_EQ(last.X, 205);
  EXPECT_EQ(last.Y, 50);
}

TEST_F(CocoaWindow, DeactivatesTheProgramBeforeItExits) {
  TestWindow window(app_, {100, 100, 300, 200});
  window.Show();
  // Becoming active may take some turns of the loop, whereas the check after the termination does
  // not wait: the change must have happened when the call returns.
  EXPECT_TRUE(RunUntil([&] { return ObjectGetPropBool(app_, ApplicationProp::Active); }));
  Cocoa.QNApplicationTerminate(app_);
  EXPECT_FALSE(ObjectGetPropBool(app_, ApplicationProp::Active)) << "menus close only if the program is inactive";
}

TEST_F(CocoaWindow, BlocksOtherWindowsWhileOneIsModal) {
  TestWindow behind(app_, {0, 0, 100, 100}), modal(app_, {200, 0, 300, 100}), menu(app_, {400, 0, 500, 100});
  TestWindow floating(app_, {250, 0, 350, 100});
  ObjectSetPropInt(floating.Window, WindowProp::Level, 0);
  floating.Show();
  behind.Show();
  EventLog behindEvents(behind.Window), modalEvents(modal.Window), menuEvents(menu.Window), drops(behind.Root);
  const BridgeHandle timer = Cocoa.QNTimerCreate(1);
  EventLog ticks(timer);
  // QNWindowShowModal returns after the modal window is closed, so everything in between has to be
  // done from a timer tick inside its loop.
  ticks.Then = [&](TEventData&) {
    // Disposed first, so that the steps below run once.
    Cocoa.QNObjectDispose(timer);
    menu.Show();
    BridgeInput click;
    click.Kind = MouseAction::Down;
    for (TestWindow* window : {&behind, &modal, &menu}) Cocoa.QNSendInput(window->Window, &click);
    click.Kind = MouseAction::Up;
    Cocoa.QNSendInput(menu.Window, &click);
    BridgeDrag drag;
    Cocoa.QNSendDrag(behind.Window, &drag);
    // Column 270 lies both in the modal window, from 200 to 300, and in the floating one, from 250
    // to 350. Column 50 lies just in the blocked window, which must not be found.
    EXPECT_EQ(Cocoa.QNWindowNumberAtPoint(270, 50, 0), Cocoa.QNWindowGetNumber(modal.Window))
        << "in front of the floating window";
    EXPECT_EQ(Cocoa.QNWindowNumberAtPoint(50, 50, 0), 0) << "blocked";
    EXPECT_EQ(behindEvents.Count(WindowEvent::Mouse), 0);  // it may receive a mouse move once the modal one closes
    // Ends the modal loop. Without it the call below would not return.
    Cocoa.QNWindowClose(modal.Window);
  };
  Cocoa.QNWindowShowModal(modal.Window, 0);
  EXPECT_EQ(ticks.Count(FiredEvent), 1);
  // The drag was sent to the blocked window and must not have reached its view.
  EXPECT_EQ(drops.Count(ViewEvent::DragAndDrop), 0);
  EXPECT_GT(modalEvents.Count(WindowEvent::Mouse), 0);
  EXPECT_EQ(modalEvents.Count(WindowEvent::Closed), 1);
}

TEST_F(CocoaWindow, KeepsEventsAndPropertiesInsideAnotherWindow) {
  TestWindow host(app_, {100, 100, 400, 300}, WindowStyle::Titled), editor(app_, {0, 0, 80, 60});
  const BridgeHandle place = Cocoa.QNControlCreateEmptyNSView(app_, {20, 30, 200, 150});
  Cocoa.QNControlSetParent(place, host.Root, nullptr);
  EXPECT_TRUE(IsQNControlView(host.Root));
  EXPECT_FALSE(IsQNControlView(place));
  host.Show();
  ColorView content(app_, editor.Root, {0, 0, 80, 60}, 0xFF123456);
  // Giving the root of the editor a parent in another window embeds the editor there, while its
  // own handle keeps its events and properties.
  Cocoa.QNControlSetParent(editor.Root, place, nullptr);
  editor.Show();
  // Reported in screen coordinates: the host at (100, 100) plus the place at (20, 30), with the
  // size of 80 by 60 unchanged.
  EXPECT_EQ(ObjectGetPropRect(editor.Window, WindowProp::Frame), (TRect{120, 130, 200, 190}));
  EXPECT_EQ(Cocoa.QNViewGetWindow(content.View), host.Window);
  ASSERT_TRUE(RunUntil([&] { return content.Draws > 0; }));

  EventLog editorEvents(editor.Window), hostEvents(host.Window);
  double x = 0;
  editorEvents.Then = [&](TEventData& event) {
    if (event.Kind == WindowEvent::Mouse) x = event.As<BridgeMouse>().X;
  };
  BridgeInput click;
  click.Kind = MouseAction::Down;
  click.X = 25;
  click.Y = 35;
  Cocoa.QNSendInput(host.Window, &click);
  EXPECT_EQ(editorEvents.Count(WindowEvent::Mouse), 1);
  EXPECT_EQ(hostEvents.Count(WindowEvent::Mouse), 0);
  // The click at (25, 35) of the host is 25 - 20 = 5 columns into the editor, which gets the mouse
  // instead of the host and becomes key.
  EXPECT_EQ(x, 5);
  EXPECT_TRUE(ObjectGetPropBool(editor.Window, WindowProp::Key));

  BridgeInput key;
  key.Kind = BridgeInput::KeyDown;
  Cocoa.QNSendInput(host.Window, &key);
  EXPECT_EQ(editorEvents.Count(WindowEvent::KeyDown), 1);
  // The log of the editor leaves the result of the event alone, so the key is passed on to the
  // host.
  EXPECT_EQ(hostEvents.Count(WindowEvent::KeyDown), 1) << "the embedded window did not use the key";
  TestWindow closing(app_, {300, 0, 400, 100});
  ObjectSetPropBool(closing.Window, WindowProp::BecomesKey, false);
  closing.Show();
  // This window did not become key when it was shown, so the key goes the same way as before, and
  // the host counts its second one.
  Cocoa.QNSendInput(closing.Window, &key);
  EXPECT_EQ(hostEvents.Count(WindowEvent::KeyDown), 2) << "the key arrived at a window that is just closing";

  ObjectSetPropRect(editor.Window, WindowProp::Frame, {0, 0, 100, 90});
  // The position asked for is ignored and the size of 100 by 90 is used: 120 + 100 = 220 and 130 +
  // 90 = 220.
  EXPECT_EQ(ObjectGetPropRect(editor.Window, WindowProp::Frame), (TRect{120, 130, 220, 220}))
      << "only the size changes";
  ObjectSetPropRect(host.Window, WindowProp::Frame, {0, 0, 300, 200});
  // The host has moved to (0, 0), and the embedded window follows to (20, 30) with its new size.
  EXPECT_EQ(ObjectGetPropRect(editor.Window, WindowProp::Frame), (TRect{20, 30, 120, 120}));

  std::uint32_t found = 0;
  EventLog rootEvents(editor.Root);
  rootEvents.Then = [&](TEventData& event) {
    if (event.Kind != ViewEvent::Draw) return;
    const auto* context = static_cast<TPaintContext*>(ObjectGetPropPointer(editor.Root, ViewProp::PaintContext));
    // The content view is still 80 wide and the editor now 100, so the last pixel of the first row
    // shows the background.
    found = static_cast<std::uint32_t*>(context->Pixels)[context->Width - 1];
  };
  ObjectSetPropInt(editor.Window, WindowProp::BackgroundColor, 0x102030);
  Cocoa.QNControlUpdate(host.Root);
  // The property and the pixels order the color bytes differently: 0x102030 arrives as 0x302010
  // with an opaque alpha byte.
  EXPECT_EQ(found, 0xFF302010) << "the embedded window keeps its background";
}

TEST_F(CocoaWindow, BecomesVisibleOnceItsHostViewHasAWindow) {
  TestWindow host(app_, {100, 100, 400, 300}), editor(app_, {0, 0, 80, 60});
  // This view has no parent yet, so the editor inside it has no window to appear in.
  const BridgeHandle place = Cocoa.QNControlCreateEmptyNSView(app_, {20, 30, 200, 150});
  Cocoa.QNControlSetParent(editor.Root, place, nullptr);
  ColorView content(app_, editor.Root, {0, 0, 80, 60}, 0xFF123456);
  editor.Show();
  EXPECT_FALSE(ObjectGetPropBool(editor.Window, WindowProp::Key)) << "the window around it may open without focus";
  ObjectSetPropBool(editor.Window, WindowProp::Key, true);
  // Asking for the key state does not make the editor visible either.
  EXPECT_FALSE(ObjectGetPropBool(editor.Window, WindowProp::Visible));
  host.Show();
  // The editor was shown before, so attaching its host view is enough to make it visible; it is
  // not shown a second time.
  Cocoa.QNControlSetParent(place, host.Root, nullptr);
  EXPECT_TRUE(ObjectGetPropBool(editor.Window, WindowProp::Visible));
  EXPECT_TRUE(RunUntil([&] { return content.Draws > 0; }));
  // No TestWindow owns this view. It is disposed while the root of the editor is still inside, and
  // the editor is disposed after it at the end of the test.
  Cocoa.QNObjectDispose(place);
}

TEST_F(CocoaWindow, StaysHiddenAfterItsHostIsDeleted) {
  // Held by a pointer, so that the host can be deleted in the middle of the test.
  auto host = std::make_unique<TestWindow>(app_, TRect{100, 100, 400, 300});
  TestWindow editor(app_, {0, 0, 80, 60}), other(app_, {0, 0, 80, 60});
  host->Show();
  Cocoa.QNControlSetParent(editor.Root, host->Root, nullptr);
  editor.Show();
  ObjectSetPropBool(editor.Window, WindowProp::Key, true);
  const auto visible = [&] { return ObjectGetPropBool(editor.Window, WindowProp::Visible); };
  EXPECT_TRUE(visible());
  // The editor is still embedded here. Its window handle must stay usable, as the checks below
  // read its properties.
  host.reset();
  EXPECT_FALSE(visible());
  EXPECT_FALSE(ObjectGetPropBool(editor.Window, WindowProp::Key));
  other.Show();
  // The editor is not shown again: that it was shown is remembered while it has no host, and takes
  // effect in the new one.
  Cocoa.QNControlSetParent(editor.Root, other.Root, nullptr);
  EXPECT_TRUE(visible()) << "visible again in another host";
  Cocoa.QNControlSetParent(editor.Root, nullptr, nullptr);
  EXPECT_TRUE(visible()) << "a separate window after it was taken out";
}

TEST_F(CocoaWindow, FreesAllMemoryOfClosedWindows) {
  const auto openAndCloseThousand = [&] {
    for (int i = 0; i < 1000; ++i) {
      TestWindow window(app_, {0, 0, 300, 200});
      ColorView view(app_, window.Root, {10, 10, 60, 60}, 0xFF0000FF);
      window.Show();
      Cocoa.QNControlUpdate(window.Root);
      // The update paints at once, so each window has really been drawn before it is closed.
      EXPECT_EQ(view.Draws, 1);
    }
    // Lets the loop finish what closing the windows has left over, before the memory is measured.
    Cocoa.QNApplicationProcessMessages(app_);
  };
  for (int i = 0; i < 20; ++i) openAndCloseThousand();  // Qt's tables grow to their final size
  const auto before = mallinfo2().uordblks;
  openAndCloseThousand();
  // Less than 10 bytes for each of the thousand windows, so even one small block leaked per window
  // fails the test.
  EXPECT_LT(mallinfo2().uordblks, before + 10'000);
}
