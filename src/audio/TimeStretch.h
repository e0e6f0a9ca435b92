#pragma once

#include <cstdint>

namespace meshlo {

class TWAVSample;

/// How a sample is stretched, by the number that settings store. Below 1 it is not.
enum TStretchMode : int {
  smGeneric = 1,
  smMono = 2,
  smSlices = 3,      // each part between two markers by itself, so that attacks stay as they are
  smSliceMap = 4,    // moves the slices without stretching them
  smAuto = 5,        // slices that keep their speed where they may, for a sample that has any
  smOldGeneric = 6,  // from here on with the host's older engine
  smOldTransient = 7,
  smOldMono = 8,
  smOldSpeech = 9,
};

/// What smAuto means for this sample; other modes stay.
int EffectiveStretchMode(const TWAVSample& sample, int mode);

/// Gives the sample another length, a tenth to ten times its own, and another pitch (1 leaves it, 2 is an octave up).
/// Slices with a position in beats go there; `framesPerBeat` is that of the result. A sample without slices is cut at
/// its beats. False, with all as it was, when the host has no time-stretch engine.
bool TimeStretchSample(TWAVSample& sample, double frames, int mode, double pitch, double framesPerBeat);

}  // namespace meshlo
