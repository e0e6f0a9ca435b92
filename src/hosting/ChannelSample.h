#pragma once

#include <functional>

#include "audio/WAVSample.h"
#include "hosting/ChannelSampleSteps.h"

namespace meshlo {

/// The sample of a module: a sound file, and the settings that turn it into the sample that plays. Every change
/// processes the sound of the file again, which can take long because of the stretching. Main thread only.
class TChannelSample : public TProjectTime {
 public:
  /// Called with each new result, which has to be passed to AssignOutput. If not set, the result is assigned directly.
  std::function<void(TWAVSample& processed)> OnProcessed;
  /// Called with an error message for the user.
  std::function<void(StringView message)> OnError;

  /// Returns false if the file cannot be loaded; the sample then stays as it is. If there was no sample, the name of
  /// the first such file is kept nevertheless, so that it is not lost when the project is saved again.
  bool LoadSample(StringView fileName);
  bool RemoveSample();
  const String& GetFileName() const { return source_.FileName; }
  /// The sample as it was loaded.
  const TWAVSample& Source() const { return source_; }
  bool IsEmpty() const { return output_.IsEmpty(); }
  /// The processed sample: 16384 mono floats, or none.
  TWAVSample& Output() { return output_; }
  /// Makes `processed` the current result and returns the old one in its place. The caller must hold the lock under
  /// which the sample is played.
  void AssignOutput(TWAVSample& processed) { std::swap(output_, processed); }

  const TSave_ChannelSampleParams& Settings() const { return params_; }
  /// This and all changes below return false if there is not enough memory. The old result then stays.
  bool SetSettings(const TSave_ChannelSampleParams& params);
  bool SetStretchTime(std::int32_t value);
  bool StretchActive() const;
  /// Returns the stretch time that keeps the sample's length in beats, at its own tempo or at the project's.
  std::int32_t StretchTimeAt(bool projectTempo) const;
  /// Returns how long the last processing took, in seconds.
  double ProcessingSeconds() const { return processingSeconds_; }

 private:
  bool Apply();
  TWAVSample CutSource(const TSave_ChannelSampleParams& params) const;
  TWAVSample Process() const;

  TWAVSample source_, output_;
  TSave_ChannelSampleParams params_;
  double processingSeconds_ = 0;
};

}  // namespace meshlo
