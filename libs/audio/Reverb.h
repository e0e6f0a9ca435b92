#pragma once

namespace meshlo {

class TWAVSample;

// Reverberation of a whole sample, which becomes 22050 frames longer for the tail. `decayTime`: the time in seconds in
// which the sound falls by 60 dB, at 44100 Hz.

/// Dense from the start, with a soft treble.
void ReverbFourComb(TWAVSample& sample, double decayTime);
/// Larger, darker and quieter, and different on the left and on the right.
void ReverbSixComb(TWAVSample& sample, double decayTime);

/// Indexed by the number that settings store.
constexpr void (*ReverbAlgorithms[])(TWAVSample& sample, double decayTime) = {ReverbFourComb, ReverbSixComb};

}  // namespace meshlo
