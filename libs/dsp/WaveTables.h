#pragma once

namespace meshlo {

/// The length of one cycle, at which readers wrap their index.
constexpr int WaveTableSize = 16384;

extern float SineTable[WaveTableSize];
extern float TriangleTable[WaveTableSize];  // in phase with the sine
extern float SquareTable[WaveTableSize];
extern float SawTable[WaveTableSize];  // rising
extern float DecayTable[WaveTableSize];
extern float NoiseTable[WaveTableSize];  // the same on every run

/// Fills the tables. Called once, before any plug-in instance is created.
void InitWaveTables();

}  // namespace meshlo
