#include "bindings/abi/ThreadBank.h"

#include <linux/futex.h>
#include <sched.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <climits>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "bundle/Export.h"
#include "platform/Processor.h"

using namespace meshlo;

namespace {

using Word = std::atomic<std::uint32_t>;

/// Threads that sleep on the same word are distinguished by bits. This value selects all of them.
constexpr std::uint32_t AllThreads = FUTEX_BITSET_MATCH_ANY;

void SleepWhile(Word& word, std::uint32_t value, std::uint32_t sleeper = AllThreads) {
  ::syscall(SYS_futex, &word, FUTEX_WAIT_BITSET_PRIVATE, value, nullptr, nullptr, sleeper);
}

void Wake(Word& word, int threads, std::uint32_t sleepers = AllThreads) {
  ::syscall(SYS_futex, &word, FUTEX_WAKE_BITSET_PRIVATE, threads, nullptr, nullptr, sleepers);
}

/// The processors that the process may use.
struct Processors {
  cpu_set_t All{};
  std::vector<int> Numbers;

  Processors() {
    if (::sched_getaffinity(0, sizeof All, &All) != 0) CPU_SET(0, &All);
    for (int i = 0; i < CPU_SETSIZE; ++i) {
      if (CPU_ISSET(i, &All)) Numbers.push_back(i);
    }
  }
};

constexpr std::uint32_t BitOf(int processor) { return std::uint32_t(1) << (processor % 32); }

/// Polls `test` for a short time, because the next layer of a graph usually follows immediately. Returns whether the
/// test succeeded.
template <class Test>
bool SpinUntil(Test test) {
  constexpr auto duration = std::chrono::microseconds(30);
  constexpr int testsPerClock = 32;
  const auto end = std::chrono::steady_clock::now() + duration;
  do {
    for (int i = 0; i < testsPerClock; ++i) {
      if (test()) return true;
      PauseInLoop();
    }
  } while (std::chrono::steady_clock::now() < end);
  return false;
}

/// A running batch. Its jobs are handed out from the last to the first.
struct alignas(64) Batch {
  std::atomic<std::uint64_t> Ticket{0};  // serial number << 32 | jobs not handed out yet
  std::atomic<ThreadBlock*> Block{nullptr};
  Word Running{0};  // jobs that have not returned
  std::atomic<bool> InUse{false};

  /// Returns the number of the next job, or -1 if none is left. The block stays valid until all its jobs have returned.
  int TakeJob(ThreadBlock*& block) {
    std::uint64_t ticket = Ticket.load(std::memory_order_acquire);
    while (static_cast<std::uint32_t>(ticket) > 0) {
      block = Block.load(std::memory_order_acquire);
      if (Ticket.compare_exchange_weak(ticket, ticket - 1, std::memory_order_acq_rel, std::memory_order_acquire))
        return static_cast<int>(static_cast<std::uint32_t>(ticket)) - 1;
    }
    return -1;
  }

  bool RunJob() {
    ThreadBlock* block = nullptr;
    const int job = TakeJob(block);
    if (job < 0) return false;
    block->Callback(block->UserData, block->Slots() + job);
    if (Running.fetch_sub(1, std::memory_order_acq_rel) == 1) Wake(Running, 1);
    return true;
  }
};

/// Workers take over the real-time priority of the audio thread that waits for them.
class Priority {
 public:
  static int OfThisThread() {
    sched_param parameters{};
    const int policy = ::sched_getscheduler(0) & ~SCHED_RESET_ON_FORK;
    const bool realTime = policy == SCHED_FIFO || policy == SCHED_RR;
    return realTime && ::sched_getparam(0, &parameters) == 0 ? parameters.sched_priority : 0;
  }
  static void Adopt(int priority) {
    sched_param parameters{};
    parameters.sched_priority = priority;
    ::sched_setscheduler(0, priority ? SCHED_RR : SCHED_OTHER, &parameters);
  }
};

/// Threads that are started while this object exists block all signals except those of their own faults. The host's
/// threads handle the rest.
class OnlyFaultSignals {
 public:
  OnlyFaultSignals() {
    sigset_t others;
    ::sigfillset(&others);
    for (const int fault : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP}) ::sigdelset(&others, fault);
    ::pthread_sigmask(SIG_SETMASK, &others, &old_);
  }
  ~OnlyFaultSignals() { ::pthread_sigmask(SIG_SETMASK, &old_, nullptr); }
  OnlyFaultSignals(const OnlyFaultSignals&) = delete;
  OnlyFaultSignals& operator=(const OnlyFaultSignals&) = delete;

 private:
  sigset_t old_;
};

/// Worker threads, which sleep until a batch starts, and the running batches. Start and Wait take no lock.
class ThreadBank : public IThreadBank {
 public:
  /// Returns false if the system cannot start any thread.
  bool Acquire() {
    const std::scoped_lock lock(clientsMutex_);
    if (clients_ == 0) {
      stop_ = false;
      const OnlyFaultSignals signals;
      try {
        for (const int home : processors_.Numbers) workers_.emplace_back([this, home] { Work(home); });
      } catch (const std::system_error&) {
        if (workers_.empty()) return false;
      }
    }
    ++clients_;
    return true;
  }

  void Release() override {
    const std::scoped_lock lock(clientsMutex_);
    if (--clients_ > 0) return;
    stop_ = true;
    WakeWorkers(INT_MAX, AllThreads);
    for (std::thread& worker : workers_) worker.join();
    workers_.clear();
  }

  std::int32_t ThreadCount() override { return static_cast<std::int32_t>(workers_.size()); }

  void Start(ThreadBlock* block) override {
    block->Batch = 0;
    if (block->JobCount <= 0) return;
    for (Batch& batch : batches_) {
      if (batch.InUse.load(std::memory_order_relaxed) || batch.InUse.exchange(true, std::memory_order_acquire))
        continue;
      const auto jobs = static_cast<std::uint32_t>(block->JobCount);
      batch.Block.store(block, std::memory_order_relaxed);
      batch.Running.store(jobs, std::memory_order_relaxed);
      const std::uint64_t serial = (batch.Ticket.load(std::memory_order_relaxed) >> 32) + 1;
      batch.Ticket.store(serial << 32 | jobs, std::memory_order_release);
      block->Batch = reinterpret_cast<std::uintptr_t>(&batch);
      priority_.store(Priority::OfThisThread(), std::memory_order_relaxed);
      // The worker of this thread's processor stays asleep, because this thread takes part itself.
      WakeWorkers(block->JobCount, ~BitOf(::sched_getcpu()));
      return;
    }
  }

  void Wait(ThreadBlock* block) override {
    if (!block->Batch) {
      // All batches were in use, so this thread runs the jobs alone.
      for (int job = block->JobCount; job-- > 0;) block->Callback(block->UserData, block->Slots() + job);
      return;
    }
    Batch& batch = *reinterpret_cast<Batch*>(block->Batch);
    // This thread would have to wait anyway. Also, a job that starts a batch of its own would deadlock if it only
    // waited.
    while (batch.RunJob()) {
    }
    const auto done = [&batch] { return batch.Running.load(std::memory_order_acquire) == 0; };
    while (!done()) {
      if (SpinUntil(done)) break;
      if (const std::uint32_t running = batch.Running.load(std::memory_order_acquire))
        SleepWhile(batch.Running, running);
    }
    block->Batch = 0;
    batch.InUse.store(false, std::memory_order_release);
  }

 private:
  /// Wakes workers to look for jobs.
  void WakeWorkers(int threads, std::uint32_t sleepers) {
    wakeUps_.fetch_add(1, std::memory_order_seq_cst);
    if (sleepers_.load(std::memory_order_seq_cst) > 0) Wake(wakeUps_, threads, sleepers);
  }

  bool RunAnyJob() {
    bool any = false;
    for (Batch& batch : batches_) {
      while (batch.RunJob()) any = true;
    }
    return any;
  }

  void Work(int home) {
    cpu_set_t own;
    CPU_ZERO(&own);
    CPU_SET(home, &own);
    int priority = 0;
    for (;;) {
      // Read the number before looking for work. If a wake-up follows, the number changes and the thread does not fall
      // asleep.
      const std::uint32_t wakeUp = wakeUps_.load(std::memory_order_seq_cst);
      if (stop_.load(std::memory_order_acquire)) return;
      if (const int wanted = priority_.load(std::memory_order_relaxed); wanted != priority)
        Priority::Adopt(priority = wanted);
      if (RunAnyJob() || SpinUntil([&] { return wakeUps_.load(std::memory_order_acquire) != wakeUp; })) continue;
      sleepers_.fetch_add(1, std::memory_order_seq_cst);
      // Threads that wake up together can end up on the same processor and wait for each other. So each wakes up on a
      // processor of its own, and may move to another as soon as it runs.
      ::sched_setaffinity(0, sizeof own, &own);
      SleepWhile(wakeUps_, wakeUp, BitOf(home));
      ::sched_setaffinity(0, sizeof processors_.All, &processors_.All);
      sleepers_.fetch_sub(1, std::memory_order_relaxed);
    }
  }

  const Processors processors_;
  static constexpr int MaxBatches = 32;
  Batch batches_[MaxBatches];
  Word wakeUps_{0};
  std::atomic<int> sleepers_{0};
  std::atomic<int> priority_{0};
  std::atomic<bool> stop_{false};

  std::mutex clientsMutex_;
  int clients_ = 0;
  std::vector<std::thread> workers_;
};

}  // namespace

/// Audio and drawing have separate threads, so that an audio block never waits for drawing.
MESHLO_EXPORT IThreadBank* AcquireSharedThreadBank(std::uint32_t flag, ThreadBlock**, std::int32_t, std::int32_t,
                                                   ThreadCallback, void*) {
  static ThreadBank* const banks = new ThreadBank[2];
  ThreadBank& bank = banks[flag == 0 ? 0 : 1];
  return bank.Acquire() ? &bank : nullptr;
}
