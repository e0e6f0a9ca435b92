#include <benchmark/benchmark.h>

#include "audio/WAVReader.h"
#include "audio/WAVSample.h"
#include "audio/WAVWriter.h"
#include "bindings/SignalLibrary.h"
#include "runtime/Streams.h"

using namespace meshlo;

namespace {

constexpr std::int64_t Minute = 60 * 44100;

TWAVSample Noise(TSampleFormat format) {
  TWAVSample sample(2, sfFloat, Minute);
  std::uint32_t random = 1;
  for (float& value : sample.EditFloats())
    value = static_cast<float>((random = random * 1664525 + 1013904223) * 0x1p-32);
  sample.ChangeFormat(2, format);
  return sample;
}

/// What a waveform needs before it can be drawn for the first time.
void Peaks(benchmark::State& state) {
  TWAVSample sample = Noise(TSampleFormat(state.range(0)));
  for (auto _ : state) {
    sample.EditFrames();
    benchmark::DoNotOptimize(sample.GetMipMap(256, -1).Mins.back());
  }
}
BENCHMARK(Peaks)->ArgName("float")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

void Load(benchmark::State& state) {
  StartSignalLibrary();
  TMemoryStream file;
  WriteWAV(Noise(sfInt16), file, 0, Minute, state.range(0) == 24 ? wo24Bit : 0u);
  TWAVSample sample;
  for (auto _ : state) {
    file.SetPosition(0);
    LoadWAVStream(sample, file);
  }
}
BENCHMARK(Load)->ArgName("bits")->Arg(16)->Arg(24)->Unit(benchmark::kMillisecond);

void ChangeFormat(benchmark::State& state) {
  const TWAVSample sample = Noise(sfFloat);
  for (auto _ : state) {
    TWAVSample changed = sample;
    changed.ChangeFormat(static_cast<int>(state.range(0)), sfInt16);
  }
}
BENCHMARK(ChangeFormat)->ArgName("channels")->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

}  // namespace
