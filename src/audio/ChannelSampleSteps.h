#pragma once

#include <cstdint>

#include "audio/ChannelSampleParams.h"
#include "dsp/AudioRenderer.h"

// The steps from a loaded sample to the one that a module plays, in their order.

namespace meshlo {

class TWAVSample;

/// How time runs in the host's project. It changes with the audio, also while a sample is worked on.
struct TProjectTime {
  const TAudioRenderer* Renderer = nullptr;  // borrowed; 44100 Hz without one
  Relaxed<float> ProjectTempo = 0;           // beats per minute
  Relaxed<std::int32_t> TicksPerStep = 1;
  Relaxed<std::int32_t> TicksPerBar = 16;
  Relaxed<std::int32_t> PPQ = 96;
  Relaxed<float> SamplesPerTick = 1;

  double HostRate() const { return Renderer ? double(Renderer->SampleRate) : 44100; }
};

/// Drops quiet frames, below `threshold` / 32768, at both ends, but nothing of a loop.
void TrimSilence(TWAVSample& sample, int threshold);
/// Keeps the part from `start` on, and of that the part `length`, but always some frames.
void CropFraction(TWAVSample& sample, double start, double length);
/// Gives a sample without a tempo the one at which it fills whole bars of the project.
void EstimateSampleTempo(TWAVSample& sample, const TProjectTime& time);
/// Samples below 8000 Hz get the host's rate, and so do those whose rate cannot be true.
void ResampleLowRate(TWAVSample& sample, double hostRate);
/// False when the host has no time-stretch engine.
bool StretchSample(TWAVSample& sample, const TSave_ChannelSampleParams& params, const TProjectTime& time);
/// Writes the way back of a loop that goes to and fro into the sample. Without a loop, smoothing needs one: the whole.
void UnfoldPingPongLoop(TWAVSample& sample, bool smoothLoop);
/// `delay`: by how many frames at 44100 Hz the right side is late; below 0 it is the left one.
void ApplyStereoDelay(TWAVSample& sample, int delay);
void ReverseWithRegions(TWAVSample& sample);
/// See ChannelSampleEffects.cpp.
void ApplySampleEffects(TWAVSample& sample, const TSave_ChannelSampleParams& params);
/// The end of the loop fades into what comes after its start, which moves on by as much. `part`: of the loop's length,
/// in 1/2048. A sound that is all loop (`isAllLoop`) loses what was faded in: it is heard at the end.
void CrossfadeLoop(TWAVSample& sample, int part, bool isAllLoop);
/// `amount`: the decay time in 1/256 s.
void ApplyReverb(TWAVSample& sample, int type, int amount);
/// One cycle of sound: 16384 mono frames that go round without a step in their middle.
void MakeWaveTable(TWAVSample& sample);

}  // namespace meshlo
