/*
 * Turns a loaded sample and its settings into the finished sound. The setters change source_ or
 * params_ and then call Apply, which runs the whole chain again through Process. Process works on
 * a copy of the source, so effects never add up from one change to the next. The result goes to
 * OnProcessed if that is set, otherwise to AssignOutput.
 */
#include "hosting/ChannelSample.h"

#include <chrono>
#include <cmath>
#include <new>

#include "audio/SampleImport.h"
#include "audio/TimeStretch.h"
#include "runtime/Scope.h"
#include "settings/Translation.h"

namespace meshlo {
namespace {

/// Limits settings from a state or a file to valid values.
TSave_ChannelSampleParams WithinLimits(TSave_ChannelSampleParams params) {
  // A NaN becomes the least value.
  const auto limit = [](auto value, auto min, auto max) {
    return static_cast<decltype(value)>(value >= min ? std::min<decltype(value)>(value, max) : min);
  };
  // Only this copy is limited; params_ keeps the values as they were set.
  params.Start = limit(params.Start, 0, 1);
  params.Length = limit(params.Length, 0, 1);
  params.SmoothLoop = limit(params.SmoothLoop, 0, 1024);
  params.StretchTime = limit(params.StretchTime, 0, 1 << 20);  // 45 minutes at 120 beats per minute
  params.TimeMul = limit(params.TimeMul, -20000, 20000);
  params.ReverbType = limit(params.ReverbType, 0, 1);
  params.Tone = limit(params.Tone, 0, 256);
  params.TimeWarp = limit(params.TimeWarp, 0, 512);
  params.Cutoff = limit(params.Cutoff, 0, 1024);
  params.Resonance = limit(params.Resonance, 0, 1024);
  params.StereoDelay = limit(params.StereoDelay, 0, 4096);
  params.RingAmount = limit(params.RingAmount, 0, 256);
  return params;
}

}  // namespace

bool TChannelSample::LoadSample(StringView fileName) {
  if (fileName.empty()) return false;
  TWAVSample loaded;
  if (LoadSampleFile(loaded, fileName) != lrLoaded || loaded.IsEmpty()) {
    // A failed load keeps the current sample. The name is recorded only if there is none yet, so a
    // missing file can still be identified.
    if (source_.FileName.empty()) source_.FileName = fileName;
    return false;
  }
  source_ = std::move(loaded);
  return Apply();
}

bool TChannelSample::RemoveSample() {
  source_.Clear();
  // With an empty source, Process returns early and Apply delivers an empty sample, which replaces
  // the old output.
  return Apply();
}

bool TChannelSample::SetSettings(const TSave_ChannelSampleParams& params) {
  params_ = params;
  std::ranges::fill(params_.Reserved, std::uint8_t{0});
  return Apply();
}

bool TChannelSample::SetStretchTime(std::int32_t value) {
  params_.StretchTime = value;
  params_.SetTimeMul(params_.TimeMul);
  return Apply();
}

bool TChannelSample::StretchActive() const {
  // A stretch mode alone is not enough: with no pitch shift, time factor or target time, the
  // stretcher is skipped.
  return params_.StretchMode >= smGeneric &&
         (params_.PitchShift != 0 || params_.TimeMul != 0 || params_.StretchTime != 0);
}

std::int32_t TChannelSample::StretchTimeAt(bool projectTempo) const {
  const TWAVSample sample = CutSource(WithinLimits(params_));
  const double tempo = projectTempo ? +ProjectTempo : sample.Tempo;
  double beats = sample.BeatsOf(static_cast<double>(sample.Length()), tempo);
  // Written as a negation so that NaN also falls back to 4 beats.
  if (!(beats > 0)) beats = 4;
  // With PPQ 96 and 24 ticks per step, 4 beats give 96 * 4 * 48 / 24 = 768. The cap of 1e9 keeps
  // the result within 32 bits.
  return static_cast<std::int32_t>(std::lrint(std::min(PPQ * beats * 48 / TicksPerStep, 1e9)));
}

/// Returns the part of the source that is used, with its tempo.
TWAVSample TChannelSample::CutSource(const TSave_ChannelSampleParams& params) const {
  TWAVSample sample = source_;
  if (sample.IsEmpty()) return sample;
  // Trimming comes before cropping, so Start and Length are fractions of the trimmed sample, not
  // of the file. The tempo is then estimated from the remaining part only.
  TrimSilence(sample, params.Trim);
  CropFraction(sample, params.Start, params.Length);
  sample.Validate(TWAVSample::vaNoDuplicates);
  EstimateSampleTempo(sample, *this);
  ResampleLowRate(sample, HostRate());
  return sample;
}

TWAVSample TChannelSample::Process() const {
  constexpr int shortest = 4;  // frames; shorter samples get no effects
  const TSave_ChannelSampleParams params = WithinLimits(params_);
  TWAVSample sample = CutSource(params);
  if (sample.IsEmpty()) return sample;
  // A failed stretch is reported if OnError is set, but the remaining steps still run.
  if (StretchActive() && !StretchSample(sample, params, *this) && OnError)
    OnError(TranslateText(u"Error|Elastic DLL couldn't be opened. Please reinstall the application."));
  UnfoldPingPongLoop(sample, params.SmoothLoop > 0);
  // Loop.End is inclusive: in a sample of 100 frames, a loop from 0 to 99 covers everything.
  const bool isAllLoop = sample.Loop.Start == 0 && sample.Loop.End == sample.Length() - 1;
  if (sample.Length() >= shortest) {
    // The setting is centred on 2048, which gives no delay. Its range of 0 to 4096 becomes 2048 to
    // -2048.
    ApplyStereoDelay(sample, 2048 - params.StereoDelay);
    if (params.Flags & SampleFlag::Reverse) ReverseWithRegions(sample);
    ApplySampleEffects(sample, params);
    if (params.SmoothLoop > 0) CrossfadeLoop(sample, params.SmoothLoop, isAllLoop);
    if (params.Flags & SampleFlag::SwapChannels) sample.SwapChannels(0, sample.Length() - 1);
    if (params.ReverbTime > 0) ApplyReverb(sample, params.ReverbType, params.ReverbTime);
  }
  MakeWaveTable(sample);
  return sample;
}

bool TChannelSample::Apply() {
  using Clock = std::chrono::steady_clock;
  const auto start = Clock::now();
  // Declared outside the try block, so the time is also recorded for failed runs. It includes the
  // delivery of the result.
  const AtExit measure([&] { processingSeconds_ = std::chrono::duration<double>(Clock::now() - start).count(); });
  try {
    TWAVSample processed = Process();
    if (OnProcessed) {
      OnProcessed(processed);
    } else {
      AssignOutput(processed);
    }
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

}  // namespace meshlo
