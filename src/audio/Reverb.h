#pragma once

namespace meshlo {

class TWAVSample;

// Reverberation of a whole sample, which becomes 22050 frames longer for the tail. `decayTime`: the seconds in which
// the sound falls by 60 dB at 44100 Hz.

/// Dense from the start, with a soft treble.
void ReverbFourComb(TWAVSample& sample, double decayTime);
/// Larger, darker and quieter, the two sides apart.
void ReverbSixComb(TWAVSample& sample, double decayTime);

/// By the number that settings store.
constexpr void (*ReverbAlgorithms[])(TWAVSample& sample, double decayTime) = {ReverbFourComb, ReverbSixComb};

}  // namespace meshlo
