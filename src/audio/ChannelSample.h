#pragma once

#include <functional>

#include "audio/ChannelSampleParams.h"
#include "dsp/AudioRenderer.h"
#include "runtime/Text.h"

namespace meshlo {

/// The sample that a module may have of its own: which file, and how it is turned into the one that plays. Main thread
/// only.
class TChannelSample {
 public:
  std::function<void()> OnProcessed;         // after every change
  const TAudioRenderer* Renderer = nullptr;  // borrowed
  float ProjectTempo = 0;                    // beats per minute
  std::int32_t TicksPerStep = 1;
  std::int32_t TicksPerBar = 16;
  std::int32_t PPQ = 96;
  float SamplesPerTick = 1;

  /// Without a file of that name, the sample stays as it is.
  bool LoadSample(StringView fileName);
  bool RemoveSample();
  const String& GetFileName() const { return fileName_; }
  bool IsEmpty() const { return fileName_.empty(); }

  const TSave_ChannelSampleParams& SaveToRecord() const { return params_; }
  void LoadFromRecord(const TSave_ChannelSampleParams& params);

 private:
  void Changed();

  String fileName_;
  TSave_ChannelSampleParams params_;
};

}  // namespace meshlo
