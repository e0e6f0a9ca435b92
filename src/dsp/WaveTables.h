#pragma once

namespace meshlo {

/// One cycle: a reader wraps its index here.
constexpr int WaveTableSize = 16384;

extern float SineTable[WaveTableSize];
extern float TriangleTable[WaveTableSize];  // in phase with the sine
extern float SquareTable[WaveTableSize];
extern float SawTable[WaveTableSize];  // rising
extern float DecayTable[WaveTableSize];
extern float NoiseTable[WaveTableSize];  // the same on every run

/// Fills the tables once, before any plug-in instance is made.
void InitWaveTables();

}  // namespace meshlo
