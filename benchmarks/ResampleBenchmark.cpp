/*
 * Sends noise through the resampler, simple interpolation loops, soxr and the reverberation.
 * Resample and PlainLoop make blocks of 512 frames and report frames per second, so their results
 * can be compared directly. Convert changes a whole sample at once and runs alternately with soxr
 * through CompareWithPeer. The initializer of Registered chooses the levels, speeds and rates.
 */
#include <soxr.h>

#include <cmath>
#include <numbers>
#include <string>
#include <vector>

#include "Peer.h"
#include "audio/RateConversion.h"
#include "audio/Resampler.h"
#include "audio/Reverb.h"
#include "audio/WAVSample.h"
#include "bindings/SignalLibrary.h"

using namespace meshlo;

// Compares the resampler at its quality levels with plain loops and with soxr, and measures the reverberation.

namespace {

constexpr int Block = 512;
// Source frames per output frame: 0.91875.
constexpr double Speed = 44100.0 / 48000;

TWAVSample Noise(std::int64_t frames) {
  TWAVSample sample(2, sfFloat, frames);
  std::uint32_t random = 1;
  for (float& value : sample.EditFloats()) {
    // The product wraps around at 32 bits, as unsigned numbers do. The start value is fixed, so
    // each call gives the same noise.
    random = random * 1664525 + 1013904223;
    // Maps the 32-bit range to -0.5 to 0.5: 0x80000000 becomes 0.5 - 0.5 = 0.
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
  // The position stays away from both ends of the 65536 frames. Sinc<64> reads from 63 frames
  // before it to 64 after it, and a block moves it by 512 * 0.91875 = 470.4 frames, so it ends a
  // little above 60470 at most.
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

// The channels are interleaved, so y[2] is the next frame of the same channel. Between 0 and 1, a
// part of 0.25 gives 0.25.
float Line(const float* y, double part) { return static_cast<float>(y[0] + (y[2] - y[0]) * part); }

// Sums 2 * Taps frames around the position, each weighted by a windowed sinc. With 12 taps these
// are the 24 frames from -11 to 12.
template <int Taps>
float Sinc(const float* y, double part) {
  constexpr double pi = std::numbers::pi;
  double sum = 0;
  for (int j = 1 - Taps; j <= Taps; ++j) {
    const double u = j - part, x = pi * u / Taps;
    // The window is 0.34 + 0.5 + 0.16 = 1 in the middle and falls to 0.34 - 0.5 + 0.16 = 0 at a
    // distance of Taps.
    const double weight = 0.34 + 0.5 * std::cos(x) + 0.16 * std::cos(2 * x);
    // The sinc is 1 at its center, where the division would be 0 / 0.
    sum += y[2 * j] * weight * (u == 0 ? 1 : std::sin(pi * u) / (pi * u));
  }
  return static_cast<float>(sum);
}

/// Converts ten seconds of stereo audio, and compares the time with that of soxr at the same passband and stopband
/// attenuation. soxr gets the audio in blocks, because it is slower with one large buffer.
void Convert(benchmark::State& state, int level, double from, double to) {
  if (!StartSignalLibrary()) return state.SkipWithError("no signal library");
  const TWAVSample sample = Noise(static_cast<std::int64_t>(10 * from));
  TWAVSample converted(2, sfFloat, static_cast<std::int64_t>(10 * to));
  std::vector<float> result(static_cast<std::size_t>(2 * converted.Length()));

  // The share of the band that the filter's slope takes up. Doubling ResampleQuality halves it, so
  // soxr's passband then ends closer to 1, where its stopband begins.
  const double lost = 112 / (2.285 * 2 * 4 * ResampleQuality(level) * std::numbers::pi);
  soxr_quality_spec_t quality = soxr_quality_spec(SOXR_HQ, 0);
  quality.precision = 20;  // bits: 120 dB
  quality.passband_end = 1 - lost;
  quality.stopband_begin = 1;
  const soxr_io_spec_t format = soxr_io_spec(SOXR_FLOAT32_I, SOXR_FLOAT32_I);
  const soxr_runtime_spec_t threads = soxr_runtime_spec(1);
  const soxr_t peer = soxr_create(from, to, 2, nullptr, &format, &quality, &threads);
  CompareWithPeer(
      state, [&] { ConvertRate(sample, converted, from / to, false, level, rcBelow); },
      [&] {
        constexpr std::int64_t block = 4096;
        // Makes soxr forget the previous run, so that each measurement converts a new signal.
        soxr_clear(peer);
        std::size_t done = 0, read = 0, written = 0;
        for (std::int64_t frame = 0; frame < sample.Length(); frame += block) {
          // The last block may be shorter: 441000 frames are 107 blocks of 4096 and a rest of
          // 2728.
          const auto count = static_cast<std::size_t>(std::min(block, sample.Length() - frame));
          // A frame is two floats, so output goes on at 2 * done, and the room left is counted in
          // frames.
          soxr_process(peer, sample.FrameAddress(frame), count, &read, result.data() + 2 * done,
                       result.size() / 2 - done, &written);
          done += written;
        }
      });
  soxr_delete(peer);
}

void Reverb(benchmark::State& state, int algorithm) {
  const TWAVSample sample = Noise(44100);
  for (auto _ : state) {
    // Each iteration works on a new object, and the time to make it is included.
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
  // Sinc<12> sums 24 frames per sample and Sinc<64> 128, so the second costs several times as
  // much.
  benchmark::RegisterBenchmark("plain sinc, as level 4", PlainLoop<decltype(&Sinc<12>)>, &Sinc<12>);
  benchmark::RegisterBenchmark("plain sinc, as level 7", PlainLoop<decltype(&Sinc<64>)>, &Sinc<64>);
  for (const auto& [from, to] : {std::pair(44100, 48000), {48000, 44100}, {96000, 44100}}) {
    for (int level = 3; level <= 10; ++level) {
      const std::string name =
          std::to_string(from) + " to " + std::to_string(to) + " Hz, level " + std::to_string(level);
      benchmark::RegisterBenchmark(name.c_str(), Convert, level, from, to)
          ->UseManualTime()
          ->Unit(benchmark::kMillisecond);
    }
  }
  benchmark::RegisterBenchmark("reverb of four combs", Reverb, 0);
  benchmark::RegisterBenchmark("reverb of six combs", Reverb, 1);
  return 0;
}();

}  // namespace
