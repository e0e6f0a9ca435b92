#include "platform/GuardedCall.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <cfenv>
#include <cstdlib>
#include <mutex>
#include <stdexcept>
#include <thread>
#include <vector>

#include "support/Sanitizer.h"

namespace meshlo {
namespace {

[[gnu::noipa, gnu::no_sanitize("thread", "undefined")]] void WriteToNull() {
  volatile int* null = nullptr;
  *null = 1;  // NOLINT
}
[[gnu::noipa, gnu::no_sanitize("undefined")]] void DivideByZero() {
  volatile int zero = 0;
  volatile int result = 100 / zero;
  static_cast<void>(result);
}
int OverflowStack(int depth) {
  volatile int block[512] = {};
  static int (*volatile next)(int) = OverflowStack;
  block[0] = next(depth + 1);
  return block[0];
}

/// Returns whether sums are rounded up. On Intel processors, std::fegetround reports only the state of the x87 unit.
[[gnu::noipa]] bool RoundsUp() {
  volatile float one = 1, little = 1e-20f;
  return one + little > 1;
}

/// The block is too large for the thread's own cache, so the allocator finds the error while the heap is locked.
[[gnu::noipa]] void FreeTwice() {
  void* volatile piece = std::malloc(5000);
  void* volatile next = std::malloc(5000);  // so that the block does not border on the free end of the heap
  std::free(piece);
  std::free(piece);
  std::free(next);
}

std::string FailureOf(void (*body)()) {
  try {
    GuardedCall(body);
  } catch (const EForeignCode& error) {
    return error.what();
  }
  return "none";
}

TEST(GuardedCall, TurnsCrashesIntoExceptions) {
  const struct {
    void (*Body)();
    const char* Message;
  } cases[] = {
      {WriteToNull, "Access violation at 0000000000000000"},
#ifdef __x86_64__
      {DivideByZero, "Division by zero"},
      {[] { __builtin_trap(); }, "Invalid instruction"},
#else
      {DivideByZero, "none"},
      {[] { asm("udf #0"); }, "Invalid instruction"},
#endif
      {[] { OverflowStack(0); }, "Access violation"},
      {[] { std::abort(); }, "Abort"},
      {[] { raise(SIGTRAP); }, "Trap"},
      {[] { throw std::runtime_error("plug-in says no"); }, "plug-in says no"},
      {[] { throw 5; }, "Unknown exception"},
      {[] {}, "none"},
  };
  for (const auto& test : cases) EXPECT_TRUE(FailureOf(test.Body).starts_with(test.Message)) << test.Message;
  // Each case works a second time, because the signals are not left blocked.
  for (const auto& test : cases) EXPECT_TRUE(FailureOf(test.Body).starts_with(test.Message)) << test.Message;
}

TEST(GuardedCall, ReleasesTheCallersLocksInNestedCalls) {
  std::mutex outer, inner;
  bool innerFailed = false;
  GuardedCall([&] {
    const std::scoped_lock lock(outer);
    try {
      const std::scoped_lock nested(inner);
      GuardedCall(WriteToNull);
    } catch (const EForeignCode&) {
      innerFailed = true;
    }
    EXPECT_FALSE(outer.try_lock());
  });
  EXPECT_TRUE(innerFailed);
  EXPECT_TRUE(inner.try_lock());
  EXPECT_TRUE(outer.try_lock());
  inner.unlock();
  outer.unlock();
}

TEST(GuardedCall, WorksOnEveryThread) {
  std::string failures[8];
  {
    std::vector<std::jthread> threads;
    for (std::string& failure : failures) threads.emplace_back([&failure] { failure = FailureOf(WriteToNull); });
  }
  for (const std::string& failure : failures) EXPECT_TRUE(failure.starts_with("Access violation"));
}

TEST(GuardedCall, ResetsTheFloatingPointStateBeforeAndAfter) {
  std::fesetround(FE_UPWARD);
  EXPECT_TRUE(RoundsUp());
  const bool inside = GuardedCall([] {
    const bool up = RoundsUp();
    std::fesetround(FE_UPWARD);
    return up;
  });
  EXPECT_FALSE(inside);
  EXPECT_FALSE(RoundsUp());
}

TEST(GuardedCallDeathTest, PassesOtherSignalsToTheEarlierHandler) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(
      {
        signal(SIGSEGV, [](int) { _exit(7); });
        StartGuardedCalls();
        GuardedCall([] {});
        WriteToNull();
      },
      testing::ExitedWithCode(7), "");
  EXPECT_EXIT(
      {
        signal(SIGSEGV, SIG_DFL);  // a sanitizer has a handler of its own
        StartGuardedCalls();
        WriteToNull();
      },
      testing::KilledBySignal(SIGSEGV), "");
  EXPECT_EXIT(
      {
        GuardedCall([] {});
        std::abort();
      },
      testing::KilledBySignal(SIGABRT), "");
}

TEST(GuardedCallDeathTest, EndsTheProcessIfTheHeapStaysLocked) {
  if (IsSanitized) GTEST_SKIP() << "the sanitizer has a heap of its own";
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto fail = [] {
    std::jthread([] { FailureOf(FreeTwice); });  // with a single thread, the heap would not be locked
    std::exit(0);
  };
  const char* message = "The program's memory is damaged";
  EXPECT_EXIT(fail(), testing::KilledBySignal(SIGABRT), message);
  EXPECT_EXIT(
      {
        signal(SIGABRT, [](int) {});  // an earlier handler that returns
        fail();
      },
      testing::KilledBySignal(SIGABRT), message);
}

}  // namespace
}  // namespace meshlo
