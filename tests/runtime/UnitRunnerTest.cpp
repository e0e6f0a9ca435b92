#include "runtime/UnitRunner.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <thread>

#include "runtime/Exceptions.h"
#include "runtime/MainQueue.h"

using namespace meshlo;

namespace {
std::string log;
}

TEST(Units, EndsStartedUnitsInReverseOrder) {
  static constexpr Unit units[] = {
      {"a", [] { return !(log += 'a').empty(); }, [] { log += 'A'; }},
      {"b", nullptr, [] { throw Exception(log += 'B'); }},
      {"c", [] { return false; }, [] { log += 'C'; }},
  };
  log.clear();
  UnitRunner runner(units);
  EXPECT_FALSE(runner.StartAll());
  EXPECT_FALSE(runner.Running());
  runner.EndAll();
  runner.EndAll();
  EXPECT_EQ(log, "aBA");
}

TEST(MainQueue, SynchronizeRunsOnTheMainThreadAndPassesExceptionsOn) {
  MainQueue::SetMainThread();
  bool raised = false, done = false;
  std::thread worker([&] {
    try {
      MainQueue::Synchronize([] { throw Exception(MainQueue::OnMainThread() ? "main" : "other"); });
    } catch (const Exception& e) {
      raised = e.Message() == u"main";
    }
    MainQueue::Queue([&] { done = true; });
  });
  while (!done) MainQueue::RunQueued();
  worker.join();
  EXPECT_TRUE(raised);
}

TEST(MainQueue, DropsTheWorkOfAnOwner) {
  int owner = 0, calls = 0;
  MainQueue::Queue([&] { MainQueue::Remove(&owner); });
  // Dropped work may hold an object whose destructor calls Remove itself.
  std::shared_ptr<int> held(&owner, [](int* other) { MainQueue::Remove(other + 1); });
  MainQueue::Queue([&calls, held = std::move(held)] { ++calls; }, &owner);
  MainQueue::RunQueued();
  MainQueue::RunQueued();
  EXPECT_EQ(calls, 0);
}
