#pragma once

#include <cstdint>
#include <vector>

#include "dsp/Interpolation.h"

namespace meshlo {

class TWAVSample;

/// Reads a sample at any speed, without delay. The speed may change between calls. Used by one thread at a time, which
/// may be the audio thread.
class TResampler {
 public:
  TResampler();
  /// See TInterpolator.
  void SetQuality(int quality) { interpolator_.SetQuality(quality); }

  /// Starts at frame `first` with speed 1. Ranges include their last frame. By default, the range is the whole
  /// sample, and the loop is that of the sample or, if it has none, the whole range. The sample must stay alive.
  void SetSource(const TWAVSample& sample, bool loop = false, std::int64_t first = -1, std::int64_t last = -1,
                 std::int64_t loopFirst = -1, std::int64_t loopLast = -1);
  /// Sets the number of sample frames for each rendered frame. For `antiAlias` see TInterpolator.
  void SetSpeed(double speed, bool antiAlias = true) { interpolator_.SetSpeed(speed, antiAlias); }
  /// Skips this number of rendered frames, or goes back if it is negative.
  void Advance(double frames) { Move(frames * interpolator_.Speed()); }

  /// Renders up to `count` interleaved frames and returns their number, which is smaller at the end of a range without
  /// a loop. `expandMono` turns mono into stereo.
  int Process(float* dest, int count, bool expandMono = false);
  /// Reads frames unchanged, as if endless repetitions of the loop followed the range. Without a loop, the first and
  /// the last frame are repeated beyond the ends.
  void ReadFrames(std::int64_t first, int count, float* dest) const;

 private:
  void Move(double sourceFrames);
  int RenderSome(float* dest, int count);
  std::int64_t SampleFrame(std::int64_t frame) const;

  const TWAVSample* sample_ = nullptr;
  bool looping_ = false;
  std::int64_t rangeStart_ = 0, rangeEnd_ = 0, loopStart_ = 0, loopEnd_ = 0;  // the ends are exclusive
  double position_ = 0;  // in frames of the sample, as if endless repetitions of its loop followed it
  TInterpolator interpolator_;
  std::vector<float> window_;  // the source frames for those that are rendered
};

}  // namespace meshlo
