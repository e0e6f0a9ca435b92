/*
 * Runs batches of jobs on a thread bank and checks how often each slot runs, also with clients on
 * several threads and clients inside jobs. Client acquires a bank together with its block and
 * releases both when it goes out of scope. A test may lower the block's JobCount before
 * ThreadBankRunAndWait, whose return means that the batch is complete, so the counters can be read
 * directly afterwards.
 */
#include "bindings/ThreadBank.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

using namespace meshlo;

namespace {

struct Client {
  explicit Client(ThreadCallback callback, void* data) {
    Bank = AcquireThreadBank(AudioThreadBank, Block, -1, 0, callback, data);
  }
  ~Client() { ReleaseThreadBank(Bank, Block); }

  ThreadBlock* Block = nullptr;
  IThreadBank* Bank = nullptr;
};

}  // namespace

TEST(ThreadBank, RunsEachJobOnceInItsOwnSlot) {
  std::vector<std::atomic<int>> runs(256);
  Client client(
      [](void* data, ThreadSlot* slot) { ++(*static_cast<std::vector<std::atomic<int>>*>(data))[slot->Index]; }, &runs);
  ASSERT_TRUE(client.Bank);
  EXPECT_EQ(client.Block->JobCount, client.Bank->ThreadCount());
  const int jobs = client.Block->JobCount;
  for (int i = 0; i < jobs; ++i) EXPECT_EQ(client.Block->Slots()[i].Block, client.Block);
  constexpr int batches = 2000;
  for (int i = 0; i < batches; ++i) {
    // With 4 jobs, the batch sizes are 1, 2, 3, 4, 1 and so on. Slot 0 belongs to every batch and
    // must run 2000 times.
    client.Block->JobCount = 1 + i % jobs;
    ThreadBankRunAndWait(client.Bank, client.Block);
  }
  EXPECT_EQ(runs[0], batches);
  int sum = 0, expected = 0;
  for (int i = 0; i < jobs; ++i) sum += runs[i];
  for (int i = 0; i < batches; ++i) expected += 1 + i % jobs;
  EXPECT_EQ(sum, expected);
}

TEST(ThreadBank, SupportsParallelAndNestedClients) {
  static std::atomic<int> inner;
  inner = 0;
  const auto outer = [](void*, ThreadSlot*) {
    Client client([](void*, ThreadSlot*) { ++inner; }, nullptr);
    // One job per batch makes each outer job add exactly 50 to the counter.
    client.Block->JobCount = 1;
    for (int i = 0; i < 50; ++i) ThreadBankRunAndWait(client.Bank, client.Block);
  };
  std::vector<std::thread> threads;
  std::atomic<int> jobs{0};
  for (int i = 0; i < 6; ++i) {
    threads.emplace_back([&] {
      Client client(outer, nullptr);
      for (int batch = 0; batch < 20; ++batch) ThreadBankRunAndWait(client.Bank, client.Block);
      jobs += 20 * client.Block->JobCount;
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(inner, jobs * 50);
}

TEST(ThreadBank, CanBeReleasedWhileItsThreadsStart) {
  // The temporary client is destroyed at the end of the statement, before any batch runs.
  for (int i = 0; i < 200; ++i) Client([](void*, ThreadSlot*) {}, nullptr);
}

TEST(ThreadBank, AcceptsNullOnRelease) {
  ThreadBlock* block = nullptr;
  IThreadBank* bank = nullptr;
  ReleaseThreadBank(bank, block);
  EXPECT_EQ(bank, nullptr);
}
