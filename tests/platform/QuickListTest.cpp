/*
 * Tests for containers of pointers and records and for the queues that pass messages between
 * threads. The list tests compare the exact order left behind, because deleting and releasing may
 * move other items. The queue tests cover the node limit, the refusal of messages that are still
 * waiting, and the order kept for each of two writers that post while the test's own thread
 * drains.
 */
#include "platform/QuickList.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "platform/LockFreeQueue.h"

using namespace meshlo;
using testing::ElementsAre;

TEST(QuickList, KeepsTheOrderOnDemand) {
  int a = 0, b = 0, c = 0, d = 0;
  for (const bool keepOrder : {false, true}) {
    TQuickList<int> list(keepOrder);
    for (int* item : {&a, &b, &c, &d}) list.Add(item);
    // Without keepOrder the last item fills the gap, so a, b, c, d becomes a, d, c and nothing
    // else moves.
    list.Delete(1);
    if (keepOrder)
      EXPECT_THAT(list, ElementsAre(&a, &c, &d));
    else
      EXPECT_THAT(list, ElementsAre(&a, &d, &c));
    EXPECT_EQ(list.IndexOf(&b), -1);
  }
}

TEST(QuickList, GrowsBySixteenThenByAQuarter) {
  TQuickList<int> list;
  std::vector<int> capacities;
  for (int i = 0; i < 8; ++i) {
    list.Grow();
    capacities.push_back(list.Capacity());
  }
  // Steps are 16 up to 64 and a quarter of the capacity from there, rounded down: 125 + 31 = 156.
  EXPECT_THAT(capacities, ElementsAre(16, 32, 48, 64, 80, 100, 125, 156));
}

TEST(ObjectPool, ReusesReleasedItems) {
  int a = 0, b = 0, c = 0;
  TObjectPool<int> list;
  EXPECT_EQ(list.Reuse(), nullptr);
  for (int* item : {&a, &b, &c}) list.AddActive(item);
  // Release swaps the item with the last active one and returns its old index: a, b, c becomes c,
  // b, a with two active. Releasing it again finds it at index 2, behind the active items, and
  // changes nothing.
  EXPECT_EQ(list.Release(&a), 0);
  EXPECT_THAT(list, ElementsAre(&c, &b, &a));
  EXPECT_EQ(list.ActiveCount, 2);
  EXPECT_EQ(list.Release(&a), 2);
  EXPECT_EQ(list.ActiveCount, 2);
  EXPECT_EQ(list.Reuse(), &a);
}

TEST(RecordList, ReusesRecordsWithTheirContents) {
  for (const bool keepOrder : {false, true}) {
    TRecordList<int> list(keepOrder);
    for (const int value : {1, 2, 3}) list.Add() = value;
    list.Delete(0);
    EXPECT_EQ(list[0], keepOrder ? 2 : 3);
    // The deleted record 1 was kept behind the counted ones and comes back unchanged. The Add
    // below finds no spare record left and gets a new one, which is 0.
    EXPECT_EQ(list.Insert(0), 1);
    EXPECT_EQ(list.Count(), 3);
    EXPECT_EQ(list.Add(), 0);
  }
}

TEST(LockFreeQueue, GrowsUpToItsLimit) {
  TLockFreeQueue<int> queue(4, 4);
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(queue.Post(i));
  EXPECT_EQ(queue.NodeCount(), 3);
  EXPECT_TRUE(queue.Post(3));
  EXPECT_EQ(queue.NodeCount(), 4);
  EXPECT_FALSE(queue.Post(4));
  std::vector<int> read;
  EXPECT_TRUE(queue.Drain([&](int value) { read.push_back(value); }));
  EXPECT_FALSE(queue.Drain([](int) {}));
  EXPECT_THAT(read, ElementsAre(0, 1, 2, 3));
}

TEST(LockFreeQueue, RejectsDuplicateMessages) {
  TMessageQueue queue(4);
  EXPECT_TRUE(queue.PostUnique(7, 1));
  EXPECT_FALSE(queue.PostUnique(7, 1));
  EXPECT_TRUE(queue.PostUnique(7, 2));
  // A message that the reader has taken is no longer in the queue, even while it is being handled.
  int handled = 0;
  queue.Drain([&](const TQueuedMessage& message) {
    ++handled;
    EXPECT_TRUE(queue.PostUnique(message.Id, message.Param));
  });
  // Messages posted by the handler wait for the next Drain, otherwise this loop would not end at
  // 2.
  EXPECT_EQ(handled, 2);
  EXPECT_FALSE(queue.PostUnique(7, 1));
}

TEST(LockFreeQueue, KeepsAllMessagesOfTwoWritersInOrder) {
  constexpr int count = 200'000;
  TMultiWriterQueue<std::pair<int, int>> queue(4, 64);
  std::vector<std::thread> writers;
  for (int id : {0, 1}) {
    writers.emplace_back([&queue, id] {
      for (int i = 0; i < count; ++i) {
        while (!queue.Post({id, i})) std::this_thread::yield();
      }
    });
  }
  int next[2] = {0, 0};
  bool ordered = true;
  // Reading must go on until both counts are complete and before the joins, since a writer facing
  // a full queue retries until there is room.
  while (next[0] + next[1] < 2 * count) {
    queue.Drain([&](const std::pair<int, int>& message) { ordered &= next[message.first]++ == message.second; });
  }
  for (std::thread& writer : writers) writer.join();
  EXPECT_TRUE(ordered);
}
