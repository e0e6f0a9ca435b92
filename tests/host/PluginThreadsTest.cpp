#include "host/PluginThreads.h"

#include <gtest/gtest.h>
#include <sched.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

void WorkFor(Clock::duration time) {
  for (const auto end = Clock::now() + time; Clock::now() < end;) {
  }
}

/// Lets the calling thread run on this processor only.
void StayOn(int processor) {
  cpu_set_t processors;
  CPU_ZERO(&processors);
  CPU_SET(processor, &processors);
  ::sched_setaffinity(0, sizeof processors, &processors);
}

}  // namespace

TEST(PluginThreads, DoesNotWaitForThreadsThatOnlyLookForWork) {
  meshlo::host::PluginThreads watched;
  const int processor = ::sched_getcpu();
  std::vector<std::jthread> threads;
  for (int i = 0; i < 40; ++i) {  // Together, they need most of one processor, so one of them is usually awake.
    threads.emplace_back([processor](std::stop_token stop) {
      StayOn(processor);
      while (!stop.stop_requested()) {
        std::this_thread::sleep_for(5ms);
        WorkFor(100us);
      }
    });
  }
  const auto start = Clock::now();
  watched.HaveLoaded();
  EXPECT_LT(Clock::now() - start, 30s);
}

TEST(PluginThreads, WaitsForAThreadWithoutAFreeProcessor) {
  const int processor = ::sched_getcpu();
  const std::jthread other([processor] {
    StayOn(processor);
    WorkFor(500ms);
  });
  meshlo::host::PluginThreads watched;
  std::atomic<bool> hasLoaded = false;
  const std::jthread loader([&] {
    StayOn(processor);
    const sched_param priority{};
    ::sched_setscheduler(0, SCHED_IDLE, &priority);  // The other thread runs first.
    std::this_thread::yield();
    hasLoaded = true;
  });
  watched.HaveLoaded();
  EXPECT_TRUE(hasLoaded);
}
