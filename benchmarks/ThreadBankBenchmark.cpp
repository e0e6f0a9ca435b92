#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <ctime>
#include <thread>
#include <vector>

#include "bindings/ThreadBank.h"
#include "platform/Processor.h"

using namespace meshlo;

namespace {

/// Lets no job end before all jobs have begun, so that a round lasts until every core is working.
struct StartBarrier {
  std::atomic<int> Missing{0};

  static void Join(void* self, ThreadSlot*) {
    auto& missing = static_cast<StartBarrier*>(self)->Missing;
    missing.fetch_sub(1);
    while (missing.load(std::memory_order_acquire) > 0) PauseInLoop();
  }
};

/// Starts and joins a job on all cores after a pause, as between two blocks of audio.
void StartAndJoin(benchmark::State& state) {
  StartBarrier barrier;
  ThreadBlock* block = nullptr;
  IThreadBank* bank = AcquireThreadBank(AudioThreadBank, block, -1, 0, StartBarrier::Join, &barrier);
  if (!bank) return state.SkipWithError("the host's font-cache library is missing");
  std::vector<double> rounds;
  for (auto _ : state) {
    std::this_thread::sleep_for(std::chrono::microseconds(state.range(0)));
    barrier.Missing = block->JobCount;
    const auto start = std::chrono::steady_clock::now();
    ThreadBankRunAndWait(bank, block);
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    state.SetIterationTime(time.count());
    rounds.push_back(time.count() * 1e6);
  }
  std::ranges::sort(rounds);
  state.counters["jobs"] = block->JobCount;
  state.counters["median_us"] = rounds[rounds.size() / 2];
  state.counters["p99_us"] = rounds[rounds.size() * 99 / 100];
  ReleaseThreadBank(bank, block);
}
BENCHMARK(StartAndJoin)
    ->ArgName("pause_us")
    ->Arg(0)
    ->Arg(5000)
    ->Iterations(1000)
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);

/// Measures the processor time of an idle thread bank, in thousandths of one core.
void Idle(benchmark::State& state) {
  ThreadBlock* block = nullptr;
  IThreadBank* bank = AcquireThreadBank(
      AudioThreadBank, block, -1, 0, [](void*, ThreadSlot*) {}, nullptr);
  if (!bank) return state.SkipWithError("the host's font-cache library is missing");
  ThreadBankRunAndWait(bank, block);
  std::this_thread::sleep_for(std::chrono::milliseconds(10));
  const std::clock_t before = std::clock();
  for (auto _ : state) std::this_thread::sleep_for(std::chrono::milliseconds(500));
  state.counters["load_permille"] = double(std::clock() - before) / CLOCKS_PER_SEC / 0.5 * 1000;
  ReleaseThreadBank(bank, block);
}
BENCHMARK(Idle)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
