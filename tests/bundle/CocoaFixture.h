/*
 * Shared support for the bundle tests: a fixture that binds the bridge functions and holds an
 * application reference for the length of a test, and helpers that record events, own a window or
 * paint a view. The helpers register handlers with their own address, so they must stay in place
 * while events can arrive. RunUntil processes messages on the calling thread, which is how tests
 * let timers, posted messages and pending draws arrive.
 */
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <vector>

#include "bindings/BridgeObjects.h"
#include "bindings/abi/PaintContext.h"
#include "support/DisplayFixture.h"

namespace meshlo::testing {

class CocoaTest : public ::testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(BindQuenloCocoa());
    app_ = Cocoa.QNApplicationCreate();
  }
  void TearDown() override { Cocoa.QNApplicationRelease(app_); }

  /// Runs the run loop until the condition is true. Returns false after twenty seconds.
  bool RunUntil(const std::function<bool()>& condition) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (!condition()) {
      // The time is checked between two calls, so a call that blocks also delays the timeout.
      if (std::chrono::steady_clock::now() > end) return false;
      Cocoa.QNApplicationProcessMessages(app_);
    }
    return true;
  }
  void RunFor(std::chrono::milliseconds time) {
    const auto end = std::chrono::steady_clock::now() + time;
    // Messages are processed while waiting; a time above twenty seconds is cut off by RunUntil.
    RunUntil([&] { return std::chrono::steady_clock::now() > end; });
  }

  BridgeHandle app_ = nullptr;
};

/// Tests with real windows, dialogs and keys.
using CocoaDisplay = Displayed<CocoaTest>;

/// Records the events of a bridge object and calls `Then` for each of them.
class EventLog {
 public:
  explicit EventLog(BridgeHandle object) : object_(object) {
    ObjectSetEventHandler(object, On<&EventLog::Handle>(this));
  }
  // Several tests dispose the object before its log ends, so this call must accept a disposed
  // handle.
  ~EventLog() { ObjectSetEventHandler(object_, {}); }

  std::vector<int> Kinds;
  std::function<void(TEventData&)> Then;

  int Count(int kind) const { return static_cast<int>(std::ranges::count(Kinds, kind)); }

 private:
  void Handle(TEventData& event) {
    // Stored before Then runs, so that Then can already count the current event.
    Kinds.push_back(event.Kind);
    if (Then) Then(event);
    // The receiver owns a posted payload, which must come from malloc or calloc. Then may read it
    // but not keep it.
    if (event.Kind == ObjectEvent::Posted) std::free(event.Payload);
  }

  BridgeHandle object_;
};

/// A window with its content view.
struct TestWindow {
  TestWindow(BridgeHandle app, const TRect& frame, std::int64_t style = 0)
      : Window(Cocoa.QNWindowCreate(app, style, RectToNSRect(frame))),
        Root(Cocoa.QNControlCreateFromWindowRoot(app, Window)) {}
  ~TestWindow() { Cocoa.QNObjectDispose(Window); }
  TestWindow(const TestWindow&) = delete;
  TestWindow& operator=(const TestWindow&) = delete;

  void Show(bool shown = true) { ObjectSetPropBool(Window, WindowProp::Shown, shown); }

  BridgeHandle Window;
  BridgeHandle Root;
};

/// A view that fills itself with one color.
class ColorView {
 public:
  ColorView(BridgeHandle app, BridgeHandle parent, const TRect& frame, std::uint32_t color)
      : View(Cocoa.QNControlCreate(app, RectToNSRect(frame))), Color(color) {
    // Set before the view joins its parent, so that no draw is missed.
    ObjectSetEventHandler(View, On<&ColorView::Handle>(this));
    Cocoa.QNControlSetParent(View, parent, nullptr);
  }
  ~ColorView() { Cocoa.QNObjectDispose(View); }

  BridgeHandle View;
  std::uint32_t Color;
  TRect LastDirty;
  int Draws = 0;

 private:
  void Handle(TEventData& event) {
    if (event.Kind != ViewEvent::Draw) return;
    ++Draws;
    LastDirty = ObjectGetPropRect(View, ViewProp::DirtyRect);
    const auto& context = *static_cast<TPaintContext*>(ObjectGetPropPointer(View, ViewProp::PaintContext));
    auto* pixels = static_cast<std::uint8_t*>(context.Pixels);
    // Pixels points at the view's top left corner and Stride counts bytes, hence the cast after
    // the row is found.
    for (int y = LastDirty.Top; y < LastDirty.Bottom; ++y) {
      std::fill_n(reinterpret_cast<std::uint32_t*>(pixels + std::ptrdiff_t{y} * context.Stride) + LastDirty.Left,
                  LastDirty.Width(), Color);
    }
  }
};

}  // namespace meshlo::testing
