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

/// Runs the same work alternately with our code and with another library, so that a busy machine slows both down.
/// Reports our time, and as "ratio" our median time divided by the library's. Returns our median time in seconds.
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
