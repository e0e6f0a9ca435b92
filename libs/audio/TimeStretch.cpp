#include "audio/TimeStretch.h"

#include <array>
#include <cmath>

#include "audio/BeatDetection.h"
#include "audio/WAVSample.h"
#include "bindings/ElasticLibrary.h"
#include "bindings/SignalLibrary.h"
#include "platform/Progress.h"

namespace meshlo {
namespace {

constexpr int BlockFrames = 256;

struct TRatios {
  double Length, Pitch;
};
/// Limits the ratios to what the engines support.
TRatios ClampStretchRatios(double length, double pitch) {
  length = std::clamp(length, 0.1, 10.0);
  return {length, std::clamp(std::clamp(pitch, 0.1 / length, 10 / length), 0.25, 4.0)};
}

/// One of the host's stretching engines, which process sound in blocks.
class TStretcher {
 public:
  TStretcher(int channels, double rate, int mode) : channels_(channels) {
    constexpr std::array engineModes{emDefault, emGeneric, emMonoV3,    emGeneric, emDefault,
                                     emDefault, emGeneric, emTransient, emMono,    emSpeech};
    constexpr float detail = 0.1f;
    // The rate only determines the resolution at which the engine analyzes the sound.
    const auto engineRate = static_cast<float>(std::clamp(rate, 8000.0, 192000.0));
    const std::int32_t engineMode = engineModes[static_cast<std::size_t>(mode)];
    engine_ = mode >= smOldGeneric ? CreateElPro(BlockFrames, channels, engineMode, engineRate)
                                   : CreateElProV3(BlockFrames, channels, engineMode, engineRate, detail);
  }
  ~TStretcher() {
    if (engine_) TryGuardedCall([this] { engine_->Destroy(); });
  }
  TStretcher(const TStretcher&) = delete;
  TStretcher& operator=(const TStretcher&) = delete;
  explicit operator bool() const { return engine_ != nullptr; }

  /// Returns `frames` frames of the source, stretched by these ratios. `done` and `total` are for the progress. If the
  /// engine fails, the rest of the result is silent.
  TWAVSample Stretch(const TWAVSample& source, std::int64_t frames, const TRatios& ratios, std::int64_t done,
                     std::int64_t total) {
    TWAVSample result(channels_, sfFloat, frames);
    result.SetSampleRate(source.SampleRate());
    float* const dest = result.EditFloats().data();
    TryGuardedCall([&] {
      Start(ratios);
      std::int64_t taken = 0, given = 0;
      while (given < frames) {
        const bool feeds = taken < source.Length();
        const int block = feeds ? Feed(source, taken) : engine_->Flush(Buffers(BlockFrames));
        if (block < 1) break;
        const auto count = static_cast<int>(std::min<std::int64_t>(block, frames - given));
        const float* channels[] = {buffers_[0].data(), buffers_[1].data()};
        ippsInterleave_32f(channels, channels_, count, dest + given * channels_);
        given += count;
        Report(done + given, total);
      }
    });
    return result;
  }

 private:
  void Start(const TRatios& wanted) {
    if (started_) engine_->Reset();
    started_ = true;
    const TRatios ratios = ClampStretchRatios(wanted.Length, wanted.Pitch);
    engine_->SetRatio(static_cast<float>(ratios.Length), static_cast<float>(ratios.Pitch));
  }

  /// After the end of the source, the engine gets silence.
  int Feed(const TWAVSample& source, std::int64_t& taken) {
    const int needed = std::max(engine_->FramesNeeded(), 0);
    float* const* const buffers = Buffers(std::max(needed, BlockFrames));
    for (int channel = 0; channel < channels_; ++channel) source.ReadChannel(channel, taken, needed, buffers[channel]);
    taken += needed;
    engine_->Process(buffers, needed);
    return BlockFrames;
  }

  float* const* Buffers(int frames) {
    for (std::size_t channel = 0; channel < buffers_.size(); ++channel) {
      if (buffers_[channel].size() < static_cast<std::size_t>(frames)) {
        buffers_[channel].resize(static_cast<std::size_t>(frames));
      }
      pointers_[channel] = buffers_[channel].data();
    }
    return pointers_.data();
  }

  void Report(std::int64_t position, std::int64_t total) {
    constexpr std::int64_t step = 8192;
    if (position / step == reported_) return;
    reported_ = position / step;
    ReportProgressValue(this, static_cast<std::int32_t>(reported_), static_cast<std::int32_t>(total / step));
  }

  IElasticEngine* engine_;
  const int channels_;
  bool started_ = false;
  std::int64_t reported_ = -1;
  std::array<std::vector<float>, 2> buffers_;
  std::array<float*, 2> pointers_{};
};

/// A part of the sample, and where it begins in the result.
struct TSlice {
  std::int64_t Start = 0, End = 0;  // the end is exclusive
  std::int64_t NewStart = 0;
  bool HasAttack = true;  // begins louder than the sound before it
};

bool HasAttack(const TWAVSample& sample, std::int64_t start) {
  const std::int64_t around = std::llrint(sample.MsToFrames(10));
  return sample.GetRMSLevel(start, start + around) > 2 * sample.GetRMSLevel(start - around, start - 1);
}

/// Cuts the whole sample at its regions, or at its beats if it has no regions. Returns the slices in the order of the
/// result.
std::vector<TSlice> CutSlices(const TWAVSample& sample, double ratio, double framesPerBeat, bool onlyAtAttacks) {
  constexpr double furthest = 0x1p60;
  const std::int64_t shortest = std::llrint(sample.MsToFrames(20));
  std::vector<TSlice> slices{{}};  // what comes before the first cut
  const auto cut = [&](std::int64_t start, double beat) {
    if (start > 0 && start < slices.back().Start + shortest) return;
    const bool hasAttack = HasAttack(sample, start);
    if (onlyAtAttacks && !hasAttack && beat < 0) return;
    if (start > 0) slices.push_back({.Start = start, .HasAttack = hasAttack});
    const double newStart = beat < 0 ? static_cast<double>(start) * ratio : beat * framesPerBeat;
    slices.back().NewStart = std::llrint(std::min(newStart, furthest));
  };
  if (sample.Regions.size() > 1) {
    for (const TWAVRegion& region : sample.Regions) cut(region.Start, region.BeatPosition);
  } else {
    for (const TBeat& beat : DetectBeats(sample)) cut(beat.Position, -1);
  }
  for (std::size_t i = 0; i < slices.size(); ++i) {
    slices[i].End = i + 1 < slices.size() ? slices[i + 1].Start : sample.Length();
  }
  std::ranges::stable_sort(slices, {}, &TSlice::NewStart);
  return slices;
}

/// Moves the slices of a sample to their new places. A slice that begins with an attack starts at full level. Where the
/// sound only continues, the slices are crossfaded.
class TSliceStretch {
 public:
  /// `squeezes`: slices that are too long for their places are shortened instead of cut off. `fillsGaps`: slices that
  /// are too short are lengthened.
  TSliceStretch(TStretcher& stretcher, const TWAVSample& sample, double pitch, bool squeezes, bool fillsGaps)
      : stretcher_(stretcher),
        sample_(sample),
        pitch_(pitch),
        squeezes_(squeezes),
        fillsGaps_(fillsGaps),
        overlap_(std::llrint(sample.MsToFrames(5))),
        context_(std::llrint(sample.MsToFrames(100))) {}

  TWAVSample Run(std::vector<TSlice> slices, std::int64_t frames) {
    TWAVSample result(sample_.Channels(), sfFloat, frames);
    std::erase_if(slices, [=](const TSlice& slice) { return slice.NewStart >= frames; });
    if (slices.empty()) return result;
    const TSlice first = slices.front(), last = slices.back(), end{.Start = sample_.Length(), .NewStart = frames};
    const std::int64_t room = frames - last.NewStart;
    // If the end of the result cuts off the last slice, the last frames of a loop are kept, because they lead back to
    // its start. They would not match at another pitch, or if the result begins with silence or with another slice.
    const bool isCut = last.End - last.Start > room + 1 && !squeezes_;
    if (isCut && pitch_ == 1 && first.Start == 0 && std::ranges::count(slices, 0, &TSlice::NewStart) == 1 && IsLoop()) {
      const std::int64_t kept = std::min(overlap_, room / 2);  // a short slice keeps its start
      slices.push_back({.Start = end.Start - kept, .End = end.Start, .NewStart = frames - kept, .HasAttack = false});
    }
    slices.push_back(end);
    for (std::size_t i = 0; i + 1 < slices.size(); ++i) Place(slices[i], slices[i + 1], result);
    return result;
  }

 private:
  /// Returns whether the end of the sound leads back to its start more smoothly than silence would.
  bool IsLoop() const {
    float start[2], end;
    sample_.ReadFloats(0, 2, 1, start);
    sample_.ReadFloats(sample_.Length() - 1, 1, 1, &end);
    const float bend = start[1] - 2 * start[0];
    return std::abs(end + bend) <= std::abs(bend);
  }

  void Place(const TSlice& slice, const TSlice& next, TWAVSample& result) {
    const std::int64_t room = next.NewStart - slice.NewStart, length = slice.End - slice.Start;
    if (room < 1) return;
    const std::int64_t roomWithEnd = std::min(room + overlap_, result.Length() - slice.NewStart);
    const bool stretches = length > room ? squeezes_ : length < room && fillsGaps_;
    // The slice is stretched together with the sound around it. An attack next to it is left out, because it would be
    // heard twice.
    const bool continues = !next.HasAttack && next.Start == slice.End;
    const std::int64_t start = slice.HasAttack ? slice.Start : std::max<std::int64_t>(slice.Start - context_, 0);
    const std::int64_t end = continues ? std::min(slice.End + context_, sample_.Length()) : slice.End;
    TWAVSample part(sample_.Channels(), sfFloat, end - start);
    part.SetSampleRate(sample_.SampleRate());
    sample_.ReadFloats(start, end - start, sample_.Channels(), part.EditFloats().data());

    const double ratio = stretches ? static_cast<double>(roomWithEnd) / static_cast<double>(length) : 1;
    const std::int64_t newLength = stretches ? roomWithEnd : std::min(length + (continues ? overlap_ : 0), roomWithEnd);
    const std::int64_t before = std::llrint(static_cast<double>(slice.Start - start) * ratio);
    if (ratio != 1 || pitch_ != 1) {
      if (!continues && end < sample_.Length()) part.Declick(0, end - start - 1, true, 0.5f);
      part = stretcher_.Stretch(part, before + newLength, {ratio, pitch_}, slice.NewStart, result.Length());
    }
    part.Crop(before, before + newLength - 1);
    const std::int64_t last = part.Length() - 1;
    if (last >= room) part.Fade(room, last, fcCosine, 1, 0);
    // A slice is faded out if it leaves a gap, or if the end of the result cuts it off. Rounding may cut off one frame,
    // which needs no fade: the loop stays seamless.
    const bool fits = stretches || length == room || length == room + 1;
    if (last < room && !fits) part.Declick(0, last, true, 0.5f);
    if (!slice.HasAttack) part.Fade(0, std::min(overlap_ - 1, last), fcCosine, 0, 1);

    const std::span<const float> values = part.EditFloats();
    const std::span<float> dest = result.EditFloats(slice.NewStart, slice.NewStart + last);
    for (std::size_t i = 0; i < values.size(); ++i) dest[i] += values[i];
  }

  TStretcher& stretcher_;
  const TWAVSample& sample_;
  const double pitch_;
  const bool squeezes_, fillsGaps_;
  const std::int64_t overlap_;
  const std::int64_t context_;  // frames around a slice that are stretched with it
};

void PlaceRegionsOnBeats(TWAVSample& sample, double framesPerBeat) {
  for (TWAVRegion& region : sample.Regions) {
    if (region.BeatPosition < 0) continue;
    region.Start = std::llrint(std::min(region.BeatPosition * framesPerBeat, static_cast<double>(sample.Length())));
  }
}

}  // namespace

int EffectiveStretchMode(const TWAVSample& sample, int mode) {
  if (mode != smAuto) return mode;
  return sample.Regions.size() > 1 ? smSlices : smGeneric;
}

bool TimeStretchSample(TWAVSample& sample, double frames, int mode, double pitch, double framesPerBeat) {
  const int effective = EffectiveStretchMode(sample, mode);
  if (sample.IsEmpty() || effective < smGeneric || effective > smOldSpeech) return true;
  const bool bySlices = effective == smSlices || effective == smSliceMap;
  const auto length = static_cast<double>(sample.Length());
  TRatios ratios = ClampStretchRatios(frames / length, pitch);
  if (effective == smSliceMap) {
    // Slices that keep their speed may be further apart, with silence between them.
    constexpr double longest = 1 << 26;
    ratios.Length = std::min(frames, std::max(longest, 10 * length)) / length;
  }
  const std::int64_t newLength = std::max<std::int64_t>(std::llrint(length * ratios.Length), 1);
  if (newLength == sample.Length() && ratios.Pitch == 1 && !bySlices) return true;

  TStretcher stretcher(sample.Channels(), sample.SampleRate(), effective);
  if (!stretcher) return false;
  TWAVSample result;
  if (bySlices) {
    // smAuto fills gaps like smSlices, but it cuts off slices that are too long, so that they keep their speed.
    const bool squeezes = mode == smSlices, fillsGaps = effective == smSlices;
    const bool onlyAtAttacks = ratios.Length < 1 ? squeezes : fillsGaps;
    result = TSliceStretch(stretcher, sample, ratios.Pitch, squeezes, fillsGaps)
                 .Run(CutSlices(sample, ratios.Length, framesPerBeat, onlyAtAttacks), newLength);
  } else {
    result = stretcher.Stretch(sample, newLength, ratios, 0, newLength);
  }
  sample.TakeFrames(result);
  if (bySlices) {
    // The slices were moved and cut separately, so a region no longer ends where it did.
    for (TWAVRegion& region : sample.Regions) region.End = TWAVRegion::Marker;
  }
  sample.ScaleRegions(ratios.Length);
  if (bySlices) PlaceRegionsOnBeats(sample, framesPerBeat);
  sample.Validate(TWAVSample::vaNoDuplicates);
  sample.Tempo /= ratios.Length;
  return true;
}

}  // namespace meshlo
