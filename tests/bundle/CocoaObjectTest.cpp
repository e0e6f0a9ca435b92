/*
 * Tests bridge objects apart from painting and window behavior: posted messages, event handlers,
 * timers, watched descriptors, the run loop observer, rectangle conversion and the global state of
 * an application. Many of the tests create an object, attach an EventLog, run the loop and check
 * which events arrived. Objects are disposed by hand, sometimes from inside their own event. The
 * last test leaves its objects to a static variable, whose destructor checks them while the
 * program exits.
 */
#include <atomic>
#include <thread>

#include "bundle/CocoaFixture.h"
#include "runtime/Exceptions.h"

using namespace meshlo;
using namespace meshlo::testing;

class CocoaObject : public CocoaTest {
 protected:
  // The message is freed by the EventLog that receives it, so it must come from calloc, which also
  // zeroes the other fields.
  static BridgeMessage* Message(std::uint32_t number) {
    auto* message = static_cast<BridgeMessage*>(std::calloc(1, sizeof(BridgeMessage)));
    message->Msg = number;
    return message;
  }
};

TEST_F(CocoaObject, DeliversPostedMessagesInOrderAndDropsThoseForDeletedObjects) {
  const BridgeHandle kept = Cocoa.QNObjectCreate(), freed = Cocoa.QNObjectCreate();
  EventLog keptEvents(kept), freedEvents(freed);
  std::vector<std::uint32_t> numbers;
  keptEvents.Then = [&](TEventData& event) { numbers.push_back(event.As<BridgeMessage>().Msg); };
  std::thread([&] {
    for (std::uint32_t i = 0; i < 100; ++i) {
      // Even numbers go to the kept object and odd ones to the freed one, so 50 of the 100
      // messages arrive: 0, 2, 4 and so on up to 98.
      Cocoa.QNObjectPostCustomEvent(app_, i % 2 ? freed : kept, Message(i));
    }
  }).join();
  EXPECT_TRUE(numbers.empty()) << "messages are delivered on the main thread only";
  Cocoa.QNObjectDispose(freed);
  // The odd messages were queued before the disposal and this one is posted after it; both cases
  // must be dropped.
  Cocoa.QNObjectPostCustomEvent(app_, freed, Message(0));
  ASSERT_TRUE(RunUntil([&] { return numbers.size() == 50; }));
  EXPECT_TRUE(std::ranges::is_sorted(numbers));
  EXPECT_TRUE(freedEvents.Kinds.empty());
  Cocoa.QNObjectDispose(kept);
}

TEST_F(CocoaObject, ReleasesEachEventHandlerOnce) {
  // Static, because a lambda converts to a plain callback only without captures; cleared in case
  // the test is repeated in one process.
  static std::vector<std::pair<int, std::int64_t>> calls;
  calls.clear();
  const BridgeCallback callback = [](BridgeHandle, void* data, std::int64_t kind, void*) -> std::int64_t {
    calls.emplace_back(*static_cast<int*>(data), kind);
    return 0;
  };
  int first = 1, second = 2;
  const BridgeHandle view = Cocoa.QNControlCreate(app_, {});
  Cocoa.QNObjectSetEventHandler(view, callback, &first);
  Cocoa.QNObjectSetEventHandler(view, callback, &second);
  Cocoa.QNObjectDispose(view);
  // A second disposal must not release the second handler again, which would add another entry to
  // the calls.
  Cocoa.QNObjectDispose(view);
  EXPECT_EQ(calls, (std::vector<std::pair<int, std::int64_t>>{{1, 0}, {2, 0}}));
}

TEST_F(CocoaObject, CatchesExceptionsOfEventHandlers) {
  static int reported;
  reported = 0;
  SetBridgeExceptionHandler([] { ++reported; });
  const BridgeHandle view = Cocoa.QNControlCreate(app_, {0, 0, 10, 10});
  EventLog events(view);
  events.Then = [](TEventData&) { throw EInvalidOperation(u"no"); };
  // The frame really changes, so the event is sent inside this call and the exception has to be
  // caught before the setter returns.
  ObjectSetPropRect(view, ViewProp::Frame, {0, 0, 20, 20});
  EXPECT_EQ(reported, 1);
  // The handler is tied to no object and would otherwise outlast this test.
  SetBridgeExceptionHandler(nullptr);
  Cocoa.QNObjectDispose(view);
}

TEST_F(CocoaObject, TimersTickUntilTheyAreDisposed) {
  const BridgeHandle timer = Cocoa.QNTimerCreate(5);
  EventLog ticks(timer);
  ticks.Then = [&](TEventData&) {
    // The timer is disposed inside its own third tick. The log has stored that tick already, so
    // the size is 3 here.
    if (ticks.Kinds.size() == 3) Cocoa.QNObjectDispose(timer);
  };
  ASSERT_TRUE(RunUntil([&] { return ticks.Kinds.size() >= 3; }));
  // This interval is six times as long, so by its second tick the first timer would have ticked
  // again if it were still running.
  const BridgeHandle other = Cocoa.QNTimerCreate(30);
  EventLog otherTicks(other);
  ASSERT_TRUE(RunUntil([&] { return otherTicks.Kinds.size() == 2; }));
  EXPECT_EQ(ticks.Count(FiredEvent), 3);
  Cocoa.QNObjectDispose(other);
}

TEST_F(CocoaObject, WatchesSockets) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  const BridgeHandle watch = Cocoa.QNSocketWatchCreate(ends[0]);
  EventLog readable(watch);
  readable.Then = [&](TEventData&) {
    char byte;
    // Taking the byte out empties the pipe, so the descriptor is no longer readable after this
    // event.
    ASSERT_EQ(read(ends[0], &byte, 1), 1);
  };
  ASSERT_EQ(write(ends[1], "x", 1), 1);
  ASSERT_TRUE(RunUntil([&] { return !readable.Kinds.empty(); }));
  Cocoa.QNObjectDispose(watch);
  close(ends[0]);
  close(ends[1]);
}

TEST_F(CocoaObject, WatchesASocketUntilTheLastOfItsWatchesIsDisposed) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  // The byte is never read, so the descriptor stays readable and both watches have something to
  // report.
  ASSERT_EQ(write(ends[1], "x", 1), 1);
  const BridgeHandle watch = Cocoa.QNSocketWatchCreate(ends[0]), other = Cocoa.QNSocketWatchCreate(ends[0]);
  EventLog readable(watch), readableByOther(other);
  EXPECT_TRUE(RunUntil([&] { return !readable.Kinds.empty() && !readableByOther.Kinds.empty(); }));
  Cocoa.QNObjectDispose(other);
  // Cleared after the other watch is gone, so a new entry proves that the remaining watch still
  // works.
  readable.Kinds.clear();
  EXPECT_TRUE(RunUntil([&] { return !readable.Kinds.empty(); }));
  Cocoa.QNObjectDispose(watch);
  close(ends[0]);
  close(ends[1]);
}

TEST_F(CocoaObject, NotifiesTheRunLoopObserverWhenAnotherThreadWakesTheLoop) {
  // The timer is a way out: if the observer stays silent after the wake, the timer ends the loop,
  // and the test fails on late.Kinds instead of hanging.
  const BridgeHandle observer = Cocoa.QNRunLoopObserverCreate(), tooLate = Cocoa.QNTimerCreate(20000);
  EventLog waiting(observer), late(tooLate);
  std::atomic<bool> woken = false;
  waiting.Then = [&](TEventData&) {
    if (woken) Cocoa.QNApplicationTerminate(app_);
  };
  late.Then = waiting.Then;
  std::thread waker([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    // Set before the wake, so that the observer sees it when the woken loop notifies it.
    woken = true;
    Cocoa.QNCallInMainThread(nullptr, nullptr, 0);
  });
  Cocoa.QNApplicationRun(app_);
  waker.join();
  EXPECT_TRUE(late.Kinds.empty());
  Cocoa.QNObjectDispose(observer);
  Cocoa.QNObjectDispose(tooLate);
}

TEST_F(CocoaObject, RoundsRectanglesTowardsZero) {
  // The edges are rounded, not the size: the right edge is 10.9 + 5.5 = 16.4 and becomes 16, the
  // bottom is -0.5 + 1.0 = 0.5 and becomes 0. The top of -0.5 becomes 0, where rounding down would
  // give -1.
  EXPECT_EQ(NSRectToRect({10.9, -0.5, 5.5, 1.0}), (TRect{10, 0, 16, 0}));
  const BridgeRect rect = RectToNSRect({-5, 2, 7, 9});
  EXPECT_EQ(rect.Width, 12);
  EXPECT_EQ(rect.Height, 7);
}

TEST_F(CocoaObject, KeepsOneStateRecordPerApplication) {
  const BridgeHandle other = Cocoa.QNApplicationCreate();
  auto* state = Cocoa.QNApplicationGetGlobalState(app_);
  EXPECT_EQ(state->CaptureControl, nullptr);
  state->KeyCode = 7;
  EXPECT_EQ(Cocoa.QNApplicationGetGlobalState(app_)->KeyCode, 7u);
  EXPECT_EQ(Cocoa.QNApplicationGetGlobalState(other)->KeyCode, 0u);
  // Two references now exist, from creating and from retaining, so the state must last through the
  // first release and vanish with the second.
  Cocoa.QNApplicationRetain(other);
  Cocoa.QNApplicationRelease(other);
  EXPECT_NE(Cocoa.QNApplicationGetGlobalState(other), nullptr)
      << "the state survives a module that releases its reference";
  Cocoa.QNApplicationRelease(other);
  EXPECT_EQ(Cocoa.QNApplicationGetGlobalState(other), nullptr);
}

namespace {

/// Destroyed after everything that was registered while the program ran, like a library that is unloaded at the end.
struct LateModule {
  ~LateModule() {
    // App is null if the test did not run, for instance because of a filter.
    if (!App) return;
    Cocoa.QNObjectDispose(Cursor);
    Cocoa.QNObjectDispose(Window);
    // No assertion can report a failure this late, so the program aborts. The state must still
    // exist, because App is not released yet, but a new window must be refused with null.
    if (!Cocoa.QNApplicationGetGlobalState(App) || Cocoa.QNWindowCreate(App, 0, {0, 0, 10, 10})) std::abort();
    Cocoa.QNApplicationRelease(App);
  }

  BridgeHandle App = nullptr, Window = nullptr, Cursor = nullptr;
} lateModule;

}  // namespace

TEST_F(CocoaObject, SurvivesModulesThatAreUnloadedAtExit) {
  // This reference is separate from app_, so it still holds after TearDown.
  lateModule.App = Cocoa.QNApplicationCreate();
  lateModule.Window = Cocoa.QNWindowCreate(lateModule.App, 0, {0, 0, 10, 10});
  lateModule.Cursor = Cocoa.QNCursorCreateStandard(-2);
  EXPECT_NE(lateModule.Window, nullptr);  // the destructor of LateModule checks the rest
}
