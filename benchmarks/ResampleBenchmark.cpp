#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>
#include <string>
#include <vector>

#include "audio/Resampler.h"
#include "audio/Reverb.h"
#include "audio/WAVSample.h"
#include "bindings/SignalLibrary.h"

using namespace meshlo;

// Frames of stereo sound that are read between those of a sample: the resampler at its levels, beside plain loops.

namespace {

constexpr int Block = 512;
constexpr double Speed = 44100.0 / 48000;

TWAVSample Noise(std::int64_t frames) {
  TWAVSample sample(2, sfFloat, frames);
  std::uint32_t random = 1;
  for (float& value : sample.EditFloats()) {
    random = random * 1664525 + 1013904223;
    value = static_cast<float>(random) * 0x1p-32f - 0.5f;
  }
  return sample;
}

void Resample(benchmark::State& state, int level, double speed) {
  if (!StartSignalLibrary()) return state.SkipWithError("no signal library");
  const TWAVSample sample = Noise(1 << 16);
  TResampler resampler;
  resampler.SetQuality(ResampleQuality(level));
  resampler.SetSource(sample, true);
  resampler.SetSpeed(speed);
  float dest[2 * Block];
  for (auto _ : state) benchmark::DoNotOptimize(resampler.Process(dest, Block));
  state.SetItemsProcessed(state.iterations() * Block);
}

template <class Value>
void PlainLoop(benchmark::State& state, Value value) {
  const TWAVSample sample = Noise(1 << 16);
  const auto* const values = reinterpret_cast<const float*>(sample.FrameAddress(0));
  float dest[2 * Block];
  double position = 1000;
  for (auto _ : state) {
    for (int i = 0; i < Block; ++i, position += Speed) {
      const int frame = static_cast<int>(position);
      for (int c = 0; c < 2; ++c) dest[2 * i + c] = value(values + 2 * frame + c, position - frame);
    }
    if (position > 60000) position = 1000;
    benchmark::DoNotOptimize(dest);
  }
  state.SetItemsProcessed(state.iterations() * Block);
}

float Line(const float* y, double part) { return static_cast<float>(y[0] + (y[2] - y[0]) * part); }

template <int Taps>
float Sinc(const float* y, double part) {
  constexpr double pi = std::numbers::pi;
  double sum = 0;
  for (int j = 1 - Taps; j <= Taps; ++j) {
    const double u = j - part, x = pi * u / Taps;
    const double weight = 0.34 + 0.5 * std::cos(x) + 0.16 * std::cos(2 * x);
    sum += y[2 * j] * weight * (u == 0 ? 1 : std::sin(pi * u) / (pi * u));
  }
  return static_cast<float>(sum);
}

void Reverb(benchmark::State& state, int algorithm) {
  const TWAVSample sample = Noise(44100);
  for (auto _ : state) {
    TWAVSample copy(sample);
    ReverbAlgorithms[algorithm](copy, 1);
  }
  state.SetItemsProcessed(state.iterations() * (44100 + 22050));
}

const int Registered = [] {
  for (int level = 1; level <= 9; ++level) {
    benchmark::RegisterBenchmark(("level " + std::to_string(level)).c_str(), Resample, level, Speed);
  }
  benchmark::RegisterBenchmark("level 4, copying", Resample, 4, 1.0);
  benchmark::RegisterBenchmark("level 4, four times as fast", Resample, 4, 4.0);
  benchmark::RegisterBenchmark("plain line, as level 1", PlainLoop<decltype(&Line)>, &Line);
  benchmark::RegisterBenchmark("plain sinc, as level 4", PlainLoop<decltype(&Sinc<12>)>, &Sinc<12>);
  benchmark::RegisterBenchmark("plain sinc, as level 7", PlainLoop<decltype(&Sinc<64>)>, &Sinc<64>);
  benchmark::RegisterBenchmark("reverb of four combs", Reverb, 0);
  benchmark::RegisterBenchmark("reverb of six combs", Reverb, 1);
  return 0;
}();

}  // namespace
