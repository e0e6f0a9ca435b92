/*
 * Hands work from other threads to the main thread through a queue, and drops queued work by its
 * owner.
 */
#include "runtime/MainQueue.h"

#include <gtest/gtest.h>

#include <memory>
#include <thread>

#include "runtime/Exceptions.h"

using namespace meshlo;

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
  // Joining before the loop would hang: Synchronize keeps the worker waiting until RunQueued has
  // run its work here.
  worker.join();
  EXPECT_TRUE(raised);
}

TEST(MainQueue, DropsTheWorkOfAnOwner) {
  int owner = 0, calls = 0;
  MainQueue::Queue([&] { MainQueue::Remove(&owner); });
  // Dropped work may hold an object whose destructor calls Remove itself.
  std::shared_ptr<int> held(&owner, [](int* other) { MainQueue::Remove(other + 1); });
  // Moving held into the work leaves no reference in the test, so the deleter runs when the queue
  // drops the work.
  MainQueue::Queue([&calls, held = std::move(held)] { ++calls; }, &owner);
  MainQueue::RunQueued();
  MainQueue::RunQueued();
  EXPECT_EQ(calls, 0);
}
