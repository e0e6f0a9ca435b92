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

}  // namespace

TEST(PluginThreads, DoesNotWaitForThreadsThatOnlyLookForWork) {
  meshlo::host::PluginThreads watched;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 40; ++i) {  // At almost any time, one of them is awake.
    threads.emplace_back([](std::stop_token stop) {
      while (!stop.stop_requested()) {
        std::this_thread::sleep_for(1ms);
        WorkFor(100us);
      }
    });
  }
  const auto start = Clock::now();
  watched.HaveLoaded();
  EXPECT_LT(Clock::now() - start, 30s);
}

TEST(PluginThreads, WaitsForAThreadWithoutAFreeProcessor) {
  cpu_set_t processor;
  CPU_ZERO(&processor);
  CPU_SET(::sched_getcpu(), &processor);
  const std::jthread other([&] {
    ::sched_setaffinity(0, sizeof processor, &processor);
    WorkFor(500ms);
  });
  meshlo::host::PluginThreads watched;
  std::atomic<bool> hasLoaded = false;
  const std::jthread loader([&] {
    ::sched_setaffinity(0, sizeof processor, &processor);
    const sched_param priority{};
    ::sched_setscheduler(0, SCHED_IDLE, &priority);  // The other thread runs first.
    std::this_thread::yield();
    hasLoaded = true;
  });
  watched.HaveLoaded();
  EXPECT_TRUE(hasLoaded);
}
