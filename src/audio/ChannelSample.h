#pragma once

#include <functional>

#include "audio/ChannelSampleSteps.h"
#include "audio/WAVSample.h"

namespace meshlo {

/// The sample that a module may have of its own: a file, and how it is turned into the one that plays. Each change
/// makes that anew from the file's sound, which takes as long as the stretching needs. Main thread only.
class TChannelSample : public TProjectTime {
 public:
  /// Called with each new result, for AssignOutput. Without it, the sample assigns the result itself.
  std::function<void(TWAVSample& processed)> OnProcessed;
  /// Called with a text for the user.
  std::function<void(StringView message)> OnError;

  /// False when the file cannot be loaded; the sample then stays as it is. When there was none, the name is kept, for a
  /// project that is saved again.
  bool LoadSample(StringView fileName);
  bool RemoveSample();
  const String& GetFileName() const { return source_.FileName; }
  /// As it was loaded.
  const TWAVSample& Source() const { return source_; }
  bool IsEmpty() const { return output_.IsEmpty(); }
  /// The result: 16384 mono floats, or none.
  TWAVSample& Output() { return output_; }
  /// Leaves the old result in `processed`. Call it under the lock of whoever plays the sample.
  void AssignOutput(TWAVSample& processed) { std::swap(output_, processed); }

  const TSave_ChannelSampleParams& SaveToRecord() const { return params_; }
  /// False when there is not enough memory: the old result stays. As for all changes below.
  bool LoadFromRecord(const TSave_ChannelSampleParams& params);
  bool SetStretchTime(std::int32_t value);
  bool StretchActive() const;
  /// The stretch time that leaves the sample its length in beats, at its own tempo or at the project's.
  std::int32_t StretchTimeAt(bool projectTempo) const;

 private:
  bool Apply();
  TWAVSample CutSource(const TSave_ChannelSampleParams& params) const;
  TWAVSample Process() const;

  TWAVSample source_, output_;
  TSave_ChannelSampleParams params_;
};

}  // namespace meshlo
