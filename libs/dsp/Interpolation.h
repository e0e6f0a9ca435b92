#pragma once

namespace meshlo {

/// Returns the quality for TInterpolator that corresponds to a level from 1 (fastest) to 10 (best).
int ResampleQuality(int level);
/// The quality that is used unless another one is set.
extern int DefaultResampleQuality;
void SetDefaultResampleQuality(int level);

/// A low-pass filter, a windowed sinc, for positions between frames. The angles of the sinc and of its window grow by
/// constant steps from frame to frame, so their sines are computed from those of the position and a table with those of
/// the frames.
class TSincKernel {
 public:
  static constexpr int MaxTaps = 512;

  /// `taps`: the number of frames on each side of the position. `cutoff`: in radians per frame; pi lets everything
  /// pass.
  void Set(int taps, double cutoff);
  /// Returns the number of taps, rounded up to whole vectors.
  int Reach() const { return (taps_ + 3) / 4 * 4; }
  /// See TInterpolator.
  void Render(const float* const* frames, int channels, double position, double speed, float* dest, int count) const;

 private:
  template <int Channels>
  void RenderChannels(const float* const* frames, double position, double speed, float* dest, int count) const;

  int taps_ = 0;
  double windowStep_ = 0, cutoff_ = 0;
  double scale_ = 0;  // normalizes the kernel, so that a constant signal keeps its level
  // Values for each frame. The two frames next to the position need more precision and are computed separately: here
  // their distance is infinite, which makes their weight 0.
  float distance_[2 * MaxTaps];
  float sine_[2 * MaxTaps], cosine_[2 * MaxTaps];
  float windowSine_[2 * MaxTaps], windowCosine_[2 * MaxTaps];
};

/// Computes the values between the frames of a sound. Does not allocate. Used by one thread at a time.
class TInterpolator {
 public:
  /// Up to 2: linear interpolation. 3: a polynomial through six frames. From 4 on: a sinc over this number of frames on
  /// each side, at most TSincKernel::MaxTaps.
  void SetQuality(int quality);
  /// Sets the distance from one value to the next, in frames (0 or more). Above 1, a sinc removes the frequencies that
  /// would alias in the result, unless `antiAlias` is false.
  void SetSpeed(double speed, bool antiAlias = true);
  double Speed() const { return speed_; }

  /// A value is computed from the frames -(Reach() - 1) to Reach(), counted from the frame before its position.
  int Reach() const { return quality_ < 3 ? 1 : quality_ == 3 ? 3 : sinc_.Reach(); }
  /// Writes `count` interleaved frames, the first of them at `position`. `frames` has a buffer for each of the one or
  /// two channels.
  void Render(const float* const* frames, int channels, double position, float* dest, int count) const;

 private:
  int quality_ = 1;
  double speed_ = 1;
  bool antiAlias_ = true;
  TSincKernel sinc_;
};

}  // namespace meshlo
