/*
 * Prepares a loaded sample for playing by cutting, stretching, delaying and resampling it in
 * place, so each step works on what the one before left. FindLevel finds the audible ends for
 * TrimSilence and ApplyReverb, and both keep the loop whole. TrimSilence, CropFraction,
 * UnfoldPingPongLoop and ReverseWithRegions switch RegionsLocked off just while they move frames.
 * MakeWaveTable has to come last, because it gives up stereo and the sample's own loop.
 */
#include "hosting/ChannelSampleSteps.h"

#include <cmath>
#include <utility>

#include "audio/Reverb.h"
#include "audio/TimeStretch.h"
#include "audio/WAVSample.h"
#include "dsp/Kernels.h"
#include "platform/FileNames.h"
#include "platform/Progress.h"
#include "runtime/Scope.h"
#include "settings/Translation.h"

namespace meshlo {
namespace {

void ReportStage(const TWAVSample& sample, StringView format) {
  ReportProgressText(&sample, FormatText(TranslateText(format), {ExtractFileName(sample.FileName)}), 0, 0);
}

/// Returns the first frame from `from` towards `to` that reaches the level, or `to` if there is none.
std::int64_t FindLevel(const TWAVSample& sample, std::int64_t from, std::int64_t to, float level) {
  // `to` itself is not tested. Going back from 5000 to 0, the blocks are 5000 to 3977, then 3976
  // to 2953, and so on.
  constexpr std::int64_t blockFrames = 1024;
  const std::int64_t step = to < from ? -1 : 1;
  while (from != to) {
    // Test whole blocks, and the single frames only of the first loud block.
    const std::int64_t count = std::min(blockFrames, std::abs(to - from)), last = from + step * (count - 1);
    // The range is passed with its lower frame first, whatever the direction. As the block reaches
    // the level, the search inside must stop within it.
    if (sample.GetPeakLevel(std::min(from, last), std::max(from, last)) >= level) {
      while (sample.GetPeakLevel(from, from) < level) from += step;
      return from;
    }
    from += step * count;
  }
  return to;
}

}  // namespace

void TrimSilence(TWAVSample& sample, int threshold) {
  if (threshold <= 0 || sample.IsEmpty()) return;
  const float level = static_cast<float>(threshold) / 32768;
  const std::int64_t end = sample.Length() - 1;
  const std::int64_t first = FindLevel(sample, 0, sample.HasLoop() ? sample.Loop.Start : end, level);
  // In a silent sample without a loop, both searches return the last frame, so one frame is left
  // rather than none.
  const std::int64_t last = FindLevel(sample, end, sample.HasLoop() ? sample.Loop.End : first, level);
  const During unlocked(sample.RegionsLocked, false);
  sample.Crop(first, last);
}

void CropFraction(TWAVSample& sample, double start, double length) {
  if (start == 0 && length == 1) return;
  constexpr std::int64_t shortest = 41;
  constexpr float softness = 0.1f;
  const auto last = static_cast<double>(sample.Length() - 1);
  // With 1001 frames, a start of 0.25 and a length of 0.5 keep the frames 250 to 625.
  std::int64_t from = std::llrint(last * start), to = from + std::llrint(last * (1 - start) * length);
  if (to - from < shortest) {
    if (from < sample.Length() - shortest - 1) {
      to += shortest;
    } else {
      from -= shortest;
    }
  }
  const During unlocked(sample.RegionsLocked, false);
  sample.Crop(from, to);
  if (start > 0) sample.Declick(0, sample.Length() - 1, false, softness);
  if (length < 1) sample.Declick(0, sample.Length() - 1, true, softness);
}

void EstimateSampleTempo(TWAVSample& sample, const TProjectTime& time) {
  // An earlier estimate is replaced, because the project's tempo may have changed; a tempo from
  // another source is kept.
  if (sample.IsEmpty() || (sample.Tempo > 0 && !sample.TempoEstimated)) return;
  const double hostFrames = static_cast<double>(sample.Length()) * time.HostRate() / sample.SampleRate();
  const double bars = hostFrames / (static_cast<double>(time.TicksPerBar) * time.SamplesPerTick);
  // 2.2 bars round to 2, which makes 8 beats. Below 0.75 bars, the sample counts as half a bar.
  sample.SetBeats(bars < 0.75 ? 2 : std::min(std::nearbyint(bars) * 4, 256.0));
  sample.TempoEstimated = true;
}

void ResampleLowRate(TWAVSample& sample, double hostRate) {
  constexpr double slowest = 1000, lowest = 8000, highest = 768000, longest = 1 << 26;
  if (sample.SampleRate() >= lowest && sample.SampleRate() <= highest) return;
  const double frames = static_cast<double>(sample.Length()) * hostRate / sample.SampleRate();
  // A result of more than 2^26 frames counts as a false rate too. The frames then stay, and just
  // the rate given for them changes.
  if (sample.SampleRate() < slowest || sample.SampleRate() > highest || frames > longest) {
    // No real sound has such a rate, whatever its file claims.
    sample.SetSampleRate(hostRate);
    return;
  }
  ReportStage(sample, u"Resampling: %s");
  sample.AdaptToHostRate(hostRate);
}

bool StretchSample(TWAVSample& sample, const TSave_ChannelSampleParams& params, const TProjectTime& time) {
  ReportStage(sample, u"Stretching: %s");
  double frames = static_cast<double>(sample.Length());
  // Taken before `frames` changes, since the sample's tempo belongs to its old length.
  const double beats = sample.BeatsOf(frames, sample.Tempo);
  if (params.StretchTime > 0) {
    // StretchTime 768 is 16 steps. With 24 ticks per step and 200 host frames per tick, that is
    // 384 ticks or 76800 host frames, and 38400 frames if the sample has half the host's rate.
    const double ticks = static_cast<double>(params.StretchTime) * time.TicksPerStep / 48;
    frames = ticks * time.SamplesPerTick * sample.SampleRate() / time.HostRate();
  }
  frames = std::nearbyint(frames * std::exp2(params.TimeMul / 10000.0));
  return TimeStretchSample(sample, frames, params.StretchMode, std::exp2(params.PitchShift / 1200.0),
                           beats > 0 ? frames / beats : 0);
}

void UnfoldPingPongLoop(TWAVSample& sample, bool smoothLoop) {
  if (smoothLoop && !sample.HasLoop()) sample.SetLoop(0, sample.Length() - 1);
  // The mode becomes forward even if the function returns here.
  if (std::exchange(sample.LoopMode, lmForward) != lmAlternating || !sample.HasLoop()) return;
  // A loop from 10 to 14 has 3 inner frames. Copies of 13, 12 and 11 follow frame 14, and the loop
  // then ends at 17. The turning points 10 and 14 are not doubled.
  const std::int64_t start = sample.Loop.Start, end = sample.Loop.End, inside = end - start - 1;
  if (inside < 1) return;
  {
    const During unlocked(sample.RegionsLocked, false);
    sample.ResizeAt(end + 1, inside);
  }
  const std::span<std::byte> frames = sample.EditFrames();
  const auto size = static_cast<std::size_t>(sample.FrameSize());
  for (std::int64_t i = 0; i < inside; ++i) {
    std::copy_n(&frames[static_cast<std::size_t>(end - 1 - i) * size], size,
                &frames[static_cast<std::size_t>(end + 1 + i) * size]);
  }
  sample.SetLoop(start, end + inside);
}

void ApplyStereoDelay(TWAVSample& sample, int delay) {
  if (delay == 0) return;
  const std::int64_t frames = std::llrint(std::abs(delay) * sample.SampleRate() / 44100), length = sample.Length();
  sample.ChangeFormat(2, sample.Format());
  sample.ResizeAt(length, frames);
  const int late = delay > 0 ? 1 : 0;
  std::vector<float> channel(static_cast<std::size_t>(sample.Length()));
  // Reading from a negative position puts silence in front and so shifts the channel back by
  // `frames`. The frames added at the end hold its tail.
  sample.ReadChannel(late, -frames, sample.Length(), channel.data());
  sample.WriteChannel(late, 0, sample.Length(), channel.data());
}

void ReverseWithRegions(TWAVSample& sample) {
  const During unlocked(sample.RegionsLocked, false);
  sample.Reverse(0, sample.Length() - 1);
}

void ApplyReverb(TWAVSample& sample, int type, int amount) {
  constexpr float silence = 1.0f / 512;
  sample.ChangeFormat(2, sfFloat);
  // `type` is used as an index without a check, so the caller has to pass a valid one.
  ReverbAlgorithms[type](sample, amount / 256.0);
  const std::int64_t shortest = sample.HasLoop() ? sample.Loop.End : 0;
  sample.Crop(0, FindLevel(sample, sample.Length() - 1, shortest, silence));
}

void MakeWaveTable(TWAVSample& sample) {
  constexpr int frames = 16384, level = 6;
  if (sample.IsEmpty()) return;
  sample.ChangeFormat(1, sfFloat);
  // The loop has to span the whole sample before resampling, so that the interpolation reads
  // across the seam and the cycle closes.
  sample.SetLoop(0, sample.Length() - 1);
  sample.LoopToEnd = true;
  sample.Resample(frames / static_cast<double>(sample.Length()), level, rcAt);
  ZeroNonFinite(sample.EditFloats().data(), frames);  // infinities and NaNs from damaged files
}

}  // namespace meshlo
