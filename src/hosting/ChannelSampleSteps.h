#pragma once

#include <cstdint>

#include "dsp/RenderRate.h"
#include "hosting/ChannelSampleParams.h"

// The steps that turn a loaded sample into the one that a module plays, in this order.

namespace meshlo {

class TWAVSample;

/// Tempo and time units of the host's project. They may change while a sample is processed.
struct TProjectTime {
  const TRenderRate* RenderRate = nullptr;  // borrowed; 44100 Hz without one
  Relaxed<float> ProjectTempo = 0;          // beats per minute
  Relaxed<std::int32_t> TicksPerStep = 1;
  Relaxed<std::int32_t> TicksPerBar = 16;
  Relaxed<std::int32_t> PPQ = 96;
  Relaxed<float> SamplesPerTick = 1;

  double HostRate() const { return RenderRate ? double(RenderRate->SampleRate) : 44100; }
};

/// Removes quiet frames, below `threshold` / 32768, from both ends, but never a part of the loop.
void TrimSilence(TWAVSample& sample, int threshold);
/// Removes the fraction `start` of the sample and keeps the fraction `length` of the rest, but always some frames.
void CropFraction(TWAVSample& sample, double start, double length);
/// Estimates the tempo of a sample that has none, so that the sample fills whole bars of the project.
void EstimateSampleTempo(TWAVSample& sample, const TProjectTime& time);
/// Converts samples below 8000 Hz to the host's rate. A rate that cannot be true is replaced without converting the
/// frames.
void ResampleLowRate(TWAVSample& sample, double hostRate);
/// Returns false if the host has no time-stretch engine.
bool StretchSample(TWAVSample& sample, const TSave_ChannelSampleParams& params, const TProjectTime& time);
/// Turns an alternating loop into a forward one by inserting its way back as frames. With `smoothLoop`, a sample
/// without a loop gets one over its whole length.
void UnfoldPingPongLoop(TWAVSample& sample, bool smoothLoop);
/// `delay`: the delay of the right channel in frames at 44100 Hz. If it is negative, the left channel is delayed.
void ApplyStereoDelay(TWAVSample& sample, int delay);
void ReverseWithRegions(TWAVSample& sample);
/// See ChannelSampleEffects.cpp.
void ApplySampleEffects(TWAVSample& sample, const TSave_ChannelSampleParams& params);
/// Fades the end of the loop into its beginning, and moves the start of the loop behind the part that was used. `part`:
/// the length of the fade, in 1/2048 of the loop. If the loop is the whole sound (`isAllLoop`), the frames before its
/// new start are deleted, because they are now part of the end.
void CrossfadeLoop(TWAVSample& sample, int part, bool isAllLoop);
/// `amount`: the decay time in 1/256 s.
void ApplyReverb(TWAVSample& sample, int type, int amount);
/// Converts the sample to 16384 mono frames that form one cycle: the end continues at the start.
void MakeWaveTable(TWAVSample& sample);

}  // namespace meshlo
