#include "host/PluginThreads.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>
#include <vector>

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

TEST(PluginThreads, DoesNotWaitForThreadsThatOnlyLookForWork) {
  meshlo::host::PluginThreads watched;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 40; ++i) {  // At almost any time, one of them is awake.
    threads.emplace_back([](std::stop_token stop) {
      while (!stop.stop_requested()) {
        std::this_thread::sleep_for(1ms);
        for (const auto end = Clock::now() + 100us; Clock::now() < end;) {
        }
      }
    });
  }
  const auto start = Clock::now();
  watched.HaveLoaded();
  EXPECT_LT(Clock::now() - start, 30s);
}
