/*
 * Times an almost empty function, called directly and through GuardedCall, so that the difference
 * between the two results is the cost of the guard.
 */
#include "platform/GuardedCall.h"

#include <benchmark/benchmark.h>

namespace meshlo {
namespace {

void Render(int& frames) { benchmark::DoNotOptimize(frames); }

void DirectCall(benchmark::State& state) {
  int frames = 64;
  for (auto step : state) Render(frames);
}
BENCHMARK(DirectCall);

void CallThroughTheGuard(benchmark::State& state) {
  int frames = 64;
  for (auto step : state) GuardedCall([&] { Render(frames); });
}
BENCHMARK(CallThroughTheGuard);

}  // namespace
}  // namespace meshlo
