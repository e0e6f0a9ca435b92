#include "runtime/MainQueue.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <future>
#include <iterator>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

namespace meshlo {
namespace {

struct Entry {
  MainQueue::Work Work;
  const void* Owner;
};

struct State {
  std::mutex Mutex;
  std::deque<Entry> Entries;
  std::function<void()> Wake;
  std::atomic<std::thread::id> MainThread{std::this_thread::get_id()};
};

State& Shared() {
  static State& state = *new State;  // never deleted, because it is still used while the process exits
  return state;
}

}  // namespace

void MainQueue::SetMainThread() { Shared().MainThread = std::this_thread::get_id(); }

bool MainQueue::OnMainThread() { return Shared().MainThread.load() == std::this_thread::get_id(); }

void MainQueue::Queue(Work work, const void* owner) {
  std::function<void()> wake;
  {
    const std::scoped_lock lock(Shared().Mutex);
    Shared().Entries.push_back({std::move(work), owner});
    wake = Shared().Wake;
  }
  if (wake) wake();
}

void MainQueue::Synchronize(Work work) {
  if (OnMainThread()) return work();
  auto task = std::make_shared<std::packaged_task<void()>>(std::move(work));
  Queue([task] { (*task)(); });
  task->get_future().get();
}

bool MainQueue::RunQueued() {
  // Take one entry at a time, so that work which calls Remove can still drop the entries behind it.
  std::size_t count;
  {
    const std::scoped_lock lock(Shared().Mutex);
    count = Shared().Entries.size();
  }
  bool ran = false;
  for (; count > 0; --count) {
    Work work;
    {
      const std::scoped_lock lock(Shared().Mutex);
      auto& entries = Shared().Entries;
      if (entries.empty()) break;
      work = std::move(entries.front().Work);
      entries.pop_front();
    }
    work();
    ran = true;
  }
  return ran;
}

void MainQueue::Remove(const void* owner) {
  std::deque<Entry> dropped;  // deleted after the lock is released, because their destructors may queue or remove work
  const std::scoped_lock lock(Shared().Mutex);
  auto& entries = Shared().Entries;
  const auto first =
      std::stable_partition(entries.begin(), entries.end(), [owner](const Entry& e) { return e.Owner != owner; });
  dropped.assign(std::move_iterator(first), std::move_iterator(entries.end()));
  entries.erase(first, entries.end());
}

void MainQueue::SetWake(std::function<void()> wake) {
  const std::scoped_lock lock(Shared().Mutex);
  Shared().Wake = std::move(wake);
}

}  // namespace meshlo
