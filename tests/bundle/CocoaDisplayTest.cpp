#include "bundle/CocoaFixture.h"
#include "support/VirtualDisplay.h"

using namespace meshlo;
using namespace meshlo::testing;

/// On a real X server.
class CocoaDisplay : public CocoaTest {
 protected:
  void SetUp() override {
    static const bool running = StartVirtualDisplay();
    ASSERT_TRUE(running);
    CocoaTest::SetUp();
  }
};

TEST_F(CocoaDisplay, ShowsWhatTheViewsPaint) {
  TestWindow window(app_, {100, 80, 300, 230});
  ColorView view(app_, window.Root, {10, 10, 60, 60}, 0xFF12AB34);
  ObjectSetPropInt(window.Window, WindowProp::BackgroundColor, 0x0000FF);
  window.Show();
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(120, 100) == 0x12AB34; }));
  EXPECT_EQ(ScreenPixel(105, 85), 0xFF0000u) << "the background, red in the low byte";
  EXPECT_EQ(ObjectGetPropRect(window.Window, WindowProp::Frame), (TRect{100, 80, 300, 230}));

  ObjectSetPropRect(window.Window, WindowProp::Frame, {300, 200, 500, 400});
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(320, 220) == 0x12AB34; }));
  EXPECT_EQ(ObjectGetPropRect(window.Window, WindowProp::Frame), (TRect{300, 200, 500, 400}));
}

TEST_F(CocoaDisplay, EmbedsAForeignWindowThatFollowsItsView) {
  TestWindow window(app_, {100, 100, 500, 400});
  window.Show();
  const BridgeHandle place = Cocoa.QNControlCreateEmptyNSView(app_, {20, 30, 220, 130});
  Cocoa.QNControlSetParent(place, window.Root, nullptr);
  const VstWindow editor = CreateVstWindow(place, true, 200, 100);
  ASSERT_NE(editor, nullptr);

  OpenForeignWindow(reinterpret_cast<std::uintptr_t>(editor), 200, 100, 0xC0FFEE);
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(125, 135) == 0xC0FFEE; }));

  ObjectSetPropRect(place, ViewProp::Frame, {100, 30, 300, 130});
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(205, 135) == 0xC0FFEE && ScreenPixel(125, 135) != 0xC0FFEE; }));
  SetVstWindowBounds(editor, 250, 130, 200, 100);
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(255, 135) == 0xC0FFEE && ScreenPixel(205, 135) != 0xC0FFEE; }));
  ObjectSetPropBool(place, ViewProp::Shown, false);
  ASSERT_TRUE(RunUntil([&] { return ScreenPixel(255, 135) != 0xC0FFEE; }));
  CloseVstWindow(editor);
  EXPECT_EQ(CreateVstWindow(nullptr, true, 10, 10), nullptr);
}

TEST_F(CocoaDisplay, SendsKeysAsAMacKeyboardDoes) {
  TestWindow window(app_, {100, 100, 300, 200});
  EventLog events(window.Window);
  std::vector<BridgeKey> keys;
  events.Then = [&](TEventData& event) {
    if (event.Kind == WindowEvent::KeyDown) keys.push_back(event.As<BridgeKey>());
  };
  window.Show();
  constexpr int A = 30, Up = 103;
  ASSERT_TRUE(RunUntil([&] {
    if (keys.empty()) PressKey(A);  // the keyboard arrives once the window is on the screen
    return !keys.empty();
  }));
  EXPECT_EQ(keys[0].KeyCode, 0);
  EXPECT_EQ(keys[0].Character, U'a');
  EXPECT_EQ(keys[0].TypedCharacter, 'a');

  keys.clear();
  PressKey(Up);
  PressKey(A, true);
  ASSERT_TRUE(RunUntil([&] { return !keys.empty() && keys.back().Modifiers != 0; }));
  const BridgeKey& command = keys.back();
  EXPECT_EQ(keys[keys.size() - 2].KeyCode, 126);
  EXPECT_EQ(command.Modifiers, MouseFlag::Command);
  EXPECT_EQ(command.Character, U'a');
  EXPECT_LT(command.TypedCharacter, 32) << "a command types no letter";
}

TEST_F(CocoaDisplay, ForgetsAWindowThatIsDisposedOfWhileItsEventWaitsForADialog) {
  auto window = std::make_unique<TestWindow>(app_, TRect{100, 100, 300, 200});
  const BridgeHandle handle = window->Window;
  bool handled = false;
  auto events = std::make_unique<EventLog>(handle);
  events->Then = [&](TEventData& event) {
    if (event.Kind != WindowEvent::KeyDown || handled) return;
    TestWindow dialog(app_, {400, 100, 500, 200});
    const BridgeHandle timer = Cocoa.QNTimerCreate(20);
    EventLog ticks(timer);
    ticks.Then = [&](TEventData&) {
      window.reset();
      if (ticks.Kinds.size() == 3) Cocoa.QNWindowClose(dialog.Window);
    };
    Cocoa.QNWindowShowModal(dialog.Window, 0);
    Cocoa.QNObjectDispose(timer);
    handled = true;
  };
  window->Show();
  constexpr int A = 30;
  EXPECT_TRUE(RunUntil([&] {
    if (window) PressKey(A);
    return handled;
  }));
}
