/*
 * Fills six tables with one period of a waveform each, in the range from -1 to 1. They hold zeros
 * until InitWaveTables has run, so it must come before the first use.
 */
#include "dsp/WaveTables.h"

#include <cmath>
#include <cstdint>
#include <numbers>
#include <random>

namespace meshlo {

float SineTable[WaveTableSize];
float TriangleTable[WaveTableSize];
float SquareTable[WaveTableSize];
float SawTable[WaveTableSize];
float DecayTable[WaveTableSize];
float NoiseTable[WaveTableSize];

namespace {

constexpr int Half = WaveTableSize / 2;
constexpr int Quarter = WaveTableSize / 4;

/// Rises from -1 towards 1 in 16-bit steps, stays at 1, and drops to -1 for the last sixth.
void FillDecayTable() {
  constexpr int riseEnd = 7600, fall = 13653;
  float rest = 32767;
  for (int i = 0; i < WaveTableSize; ++i) {
    if (i < riseEnd) {
      // The first entry is 32767 - 65534 = -32767, hence -1. The cast to 16 bits cuts off the
      // fraction, which makes the steps.
      DecayTable[i] = static_cast<float>(static_cast<std::int16_t>(32767.0f - 2 * rest) / 32767.0);
      rest = static_cast<float>(rest * 0.997);
    } else {
      DecayTable[i] = i < fall ? 1.0f : -1.0f;
    }
  }
}

}  // namespace

void InitWaveTables() {
  // The fixed seed gives the same noise in every run.
  std::mt19937 noise(19650218);
  for (int i = 0; i < WaveTableSize; ++i) {
    SineTable[i] = static_cast<float>(std::sin(2.0 * i * std::numbers::pi / WaveTableSize));
    const double quarters = static_cast<double>(i) / Quarter;
    // Rises to 1 at the first quarter, falls through 0 at the half to -1 at the third, and returns
    // towards 0.
    TriangleTable[i] = static_cast<float>(quarters <= 1 ? quarters : quarters <= 3 ? 2 - quarters : quarters - 4);
    SquareTable[i] = i < Half ? 1.0f : -1.0f;
    SawTable[i] = static_cast<float>(static_cast<double>(i) / Half - 1);
    // The factor maps the largest 32-bit number to 1, so the result spans -1 to 1.
    NoiseTable[i] = static_cast<float>(static_cast<double>(noise()) * 2.3283064370807974e-10 * 2 - 1);
  }
  FillDecayTable();
}

}  // namespace meshlo
