/*
 * Registers each kernel twice, with a short block and with very long buffers, and reports the
 * throughput in bytes. Register wraps a kernel into a benchmark, and Run supplies the aligned
 * buffers and the measured loop. The registration takes place while Registered is initialized.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "dsp/Kernels.h"

using namespace meshlo;

namespace {

// Numbers of frames: a block that fits into the L1 cache, and buffers that are larger than all caches.
constexpr int Block = 512;
// 8388608 frames of 8 bytes are 64 MiB per buffer.
constexpr int Long = 8 << 20;

template <class Kernel>
void Run(benchmark::State& state, int frames, Kernel kernel) {
  struct alignas(64) Line {  // a cache line: port buffers have the same alignment
    float Values[16];
  };
  // A line holds 16 floats, or 8 stereo frames: 512 frames need 64 lines. The number of frames
  // must be a multiple of 8, or the fills below would run past the end.
  const std::size_t lines = static_cast<std::size_t>(frames) / 8;
  std::vector<Line> source(lines), dest(lines);
  std::fill_n(source[0].Values, 2 * frames, 0.5f);
  std::fill_n(dest[0].Values, 2 * frames, 0.25f);
  for (auto _ : state) {
    kernel(source[0].Values, dest[0].Values, frames);
    benchmark::ClobberMemory();
  }
  // Counts one buffer, 4096 bytes for a block, even if a kernel reads both or takes a mono source.
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(lines * sizeof(Line)));
}

template <class Kernel>
void Register(const char* name, Kernel kernel) {
  for (int frames : {Block, Long}) {
    // The lambda copies frames and kernel, because it runs after Register has returned.
    benchmark::RegisterBenchmark((std::string(name) + (frames == Block ? "/block" : "/long")).c_str(),
                                 [=](benchmark::State& state) { Run(state, frames, kernel); });
  }
}

const int Registered = [] {
  Register("memcpy", [](const float* s, float* d, int n) { std::memcpy(d, s, static_cast<std::size_t>(n) * 8); });
  Register("AddStereo", [](const float* s, float* d, int n) { AddStereo(s, d, n); });
  Register("AddStereoLR", [](const float* s, float* d, int n) { AddStereoLR(s, d, n, 0.5f, 0.4f); });
  Register("AddStereoLRRamp",
           [](const float* s, float* d, int n) { AddStereoLRRamp(s, d, n, 0.5f, 0.4f, 1e-6f, -1e-6f); });
  Register("AddMonoToStereoLR", [](const float* s, float* d, int n) { AddMonoToStereoLR(s, d, n, 0.5f, 0.4f); });
  Register("AddMonoToStereoLRRamp",
           [](const float* s, float* d, int n) { AddMonoToStereoLRRamp(s, d, n, 0.5f, 0.4f, 1e-6f, -1e-6f); });
  // Twice the number of samples, so that a mono kernel changes as many floats as a stereo one.
  Register("AddMonoGain", [](const float* s, float* d, int n) { AddMonoGain(s, d, 2 * n, 0.5f); });
  Register("AddMonoGainRamp", [](const float* s, float* d, int n) { AddMonoGainRamp(s, d, 2 * n, 0.5f, 1e-6f); });
  Register("CopyStereoGain", [](const float* s, float* d, int n) { CopyStereoGain(s, d, n, 0.5f); });
  Register("CopyStereoMatrix, ramp", [](const float* s, float* d, int n) {
    CopyStereoMatrix(s, d, n, {0.5f, 0.5f, 0.1f, 0.1f, 1e-6f, 1e-6f, 1e-6f, 1e-6f});
  });
  Register("PeakFiniteStereo", [](const float*, float* d, int n) { benchmark::DoNotOptimize(PeakFiniteStereo(d, n)); });
  return 0;
}();

}  // namespace
