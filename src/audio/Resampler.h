#pragma once

#include <cstdint>
#include <vector>

#include "dsp/Interpolation.h"

namespace meshlo {

class TWAVSample;

/// Reads a sample at any speed, without delay. The speed may change between any two calls. One thread at a time, also
/// the audio thread.
class TResampler {
 public:
  TResampler();
  /// See TInterpolator.
  void SetQuality(int quality) { interpolator_.SetQuality(quality); }

  /// Begins at frame `first` with speed 1. Ranges name their last frame; without them, the whole sample is read, and
  /// with `loop` the loop that it has, or else the whole range. The sample stays the caller's.
  void SetSource(const TWAVSample& sample, bool loop = false, std::int64_t first = -1, std::int64_t last = -1,
                 std::int64_t loopFirst = -1, std::int64_t loopLast = -1);
  /// Frames of the sample for each one that is rendered; for `antiAlias` see TInterpolator.
  void SetSpeed(double speed, bool antiAlias = true) { interpolator_.SetSpeed(speed, antiAlias); }
  /// Skips so many frames of the result, or goes back.
  void Advance(double frames) { Move(frames * interpolator_.Speed()); }

  /// Renders up to `count` frames, channels in turn, and answers how many: fewer at the end of a range without a loop.
  /// With `expandMono` they have two channels in any case.
  int Process(float* dest, int count, bool expandMono = false);
  /// The frames as they are, as if the loop were written out behind the range again and again. Without one, the first
  /// frame and the last one go on at the ends.
  void ReadFrames(std::int64_t first, int count, float* dest) const;

 private:
  void Move(double sourceFrames);
  int RenderSome(float* dest, int count);
  std::int64_t SampleFrame(std::int64_t frame) const;

  const TWAVSample* sample_ = nullptr;
  bool looping_ = false;
  std::int64_t rangeStart_ = 0, rangeEnd_ = 0, loopStart_ = 0, loopEnd_ = 0;  // the ends are those of a half-open range
  double position_ = 0;  // frames of the sample, as if its loop were written out behind it again and again
  TInterpolator interpolator_;
  std::vector<float> window_;  // the frames around those that are rendered
};

}  // namespace meshlo
