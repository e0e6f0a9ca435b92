#pragma once

#include <functional>

#include "audio/ChannelSampleParams.h"
#include "dsp/AudioRenderer.h"
#include "runtime/Text.h"

namespace meshlo {

/// The sample that a module may have of its own, and how it is turned into the one that plays. Main thread only.
class TChannelSample {
 public:
  std::function<void()> OnProcessed;         // after every change
  const TAudioRenderer* Renderer = nullptr;  // borrowed
  float ProjectTempo = 0;                    // beats per minute

  /// Keeps the sample that is there when the file cannot be read.
  bool LoadSample(StringView fileName);
  bool RemoveSample();
  const String& GetFileName() const { return fileName_; }
  bool IsEmpty() const { return fileName_.empty(); }

  void SetTimeInfo(std::int32_t ticksPerStep, std::int32_t ticksPerBar, std::int32_t ppq, float samplesPerTick);
  const TSave_ChannelSampleParams& SaveToRecord() const { return params_; }
  void LoadFromRecord(const TSave_ChannelSampleParams& params);

 private:
  bool Apply();

  String fileName_;
  TSave_ChannelSampleParams params_;
  std::int32_t ticksPerStep_ = 1;
  std::int32_t ticksPerBar_ = 16;
  std::int32_t ppq_ = 96;
  float samplesPerTick_ = 1;
};

}  // namespace meshlo
