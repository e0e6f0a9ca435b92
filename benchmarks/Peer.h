#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <vector>

template <class Work>
double SecondsOf(Work&& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline double Median(std::vector<double>& values) {
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::ranges::nth_element(values, middle);
  return *middle;
}

/// Lets the program and another library do the same work in turns, so that a busy machine slows both. The time is the
/// program's; the counter "ratio" is the median of its times over the other's. Returns the former, in seconds.
template <class Ours, class Theirs>
double CompareWithPeer(benchmark::State& state, Ours ours, Theirs theirs) {
  std::vector<double> ourTimes, theirTimes;
  for (auto _ : state) {
    ourTimes.push_back(SecondsOf(ours));
    theirTimes.push_back(SecondsOf(theirs));
    state.SetIterationTime(ourTimes.back());
  }
  if (ourTimes.empty()) return 0;
  const double median = Median(ourTimes);
  state.counters["ratio"] = median / Median(theirTimes);
  return median;
}
