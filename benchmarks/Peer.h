#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <vector>

/// Lets the program and another library do the same work in turns, so that a busy machine slows both. The time is the
/// program's; the counter "ratio" is the median of its times over the other's.
template <class Ours, class Theirs>
void CompareWithPeer(benchmark::State& state, Ours ours, Theirs theirs) {
  const auto seconds = [](auto& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  const auto median = [](std::vector<double>& times) {
    const auto middle = times.begin() + static_cast<std::ptrdiff_t>(times.size() / 2);
    std::ranges::nth_element(times, middle);
    return *middle;
  };
  std::vector<double> ourTimes, theirTimes;
  for (auto _ : state) {
    ourTimes.push_back(seconds(ours));
    theirTimes.push_back(seconds(theirs));
    state.SetIterationTime(ourTimes.back());
  }
  if (!ourTimes.empty()) state.counters["ratio"] = median(ourTimes) / median(theirTimes);
}
