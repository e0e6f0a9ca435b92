#pragma once

namespace meshlo {

class TWAVSample;

/// How a sample is stretched. Settings store the number; below 1, the sample is not stretched.
enum TStretchMode : int {
  smGeneric = 1,
  smMono = 2,
  smSlices = 3,      // stretches each part between two markers separately, which preserves attacks
  smSliceMap = 4,    // moves the slices without stretching them
  smAuto = 5,        // like smSlices, but slices keep their speed where possible; smGeneric for samples without slices
  smOldGeneric = 6,  // this and the following use the host's older engine
  smOldTransient = 7,
  smOldMono = 8,
  smOldSpeech = 9,
};

/// Returns the mode that smAuto stands for with this sample. Other modes are returned unchanged.
int EffectiveStretchMode(const TWAVSample& sample, int mode);

/// Changes the length of the sample, to between a tenth and ten times its own, and its pitch (1 keeps it, 2 is an
/// octave up). Modes that use slices cut a sample without slices at its beats. If a slice has a position in beats, it
/// is moved to that beat of the result, where a beat has `framesPerBeat` frames. Returns false, and changes nothing, if
/// the host has no time-stretch engine.
bool TimeStretchSample(TWAVSample& sample, double frames, int mode, double pitch, double framesPerBeat);

}  // namespace meshlo
