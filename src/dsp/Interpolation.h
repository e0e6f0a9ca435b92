#pragma once

namespace meshlo {

/// The quality, for TInterpolator, of a level from 1 (fastest) to 10 (best).
int ResampleQuality(int level);
/// The quality used where none is chosen.
extern int DefaultResampleQuality;
void SetDefaultResampleQuality(int level);

/// A low-pass at positions between frames: a sine divided by the distance, under a window. The angles of both grow by
/// the same steps from frame to frame, so their sines follow from those of the position and a table of the frames.
class TSincKernel {
 public:
  static constexpr int MaxTaps = 512;

  /// `taps`: how many frames it reaches to each side. `cutoff`: the angle from frame to frame; pi lets all pass.
  void Set(int taps, double cutoff);
  /// The taps, and some more that make whole vectors of them.
  int Reach() const { return (taps_ + 3) / 4 * 4; }
  /// See TInterpolator.
  void Render(const float* const* frames, int channels, double position, double speed, float* dest, int count) const;

 private:
  template <int Channels>
  void RenderChannels(const float* const* frames, double position, double speed, float* dest, int count) const;

  int taps_ = 0;
  double windowStep_ = 0, cutoff_ = 0;
  double scale_ = 0;  // keeps constants as they are
  // For each frame. The two next to the position take more digits: here they are infinitely far away.
  float distance_[2 * MaxTaps];
  float sine_[2 * MaxTaps], cosine_[2 * MaxTaps];
  float windowSine_[2 * MaxTaps], windowCosine_[2 * MaxTaps];
};

/// Finds the values between the frames of a sound. Allocates nothing. One thread at a time.
class TInterpolator {
 public:
  /// Up to 2: a line between two frames. 3: a polynomial through six. From 4 on: a sinc over so many frames on each
  /// side, at most TSincKernel::MaxTaps.
  void SetQuality(int quality);
  /// The frames from one value to the next, from 0 up. When they are more than one, a sinc holds back what has no place
  /// in the result and would fold into it, unless `antiAlias` is false.
  void SetSpeed(double speed, bool antiAlias = true);
  double Speed() const { return speed_; }

  /// A value takes the frames from -(Reach() - 1) to Reach() around its position.
  int Reach() const { return quality_ < 3 ? 1 : quality_ == 3 ? 3 : sinc_.Reach(); }
  /// Values from `position` on, the one or two channels in turn. `frames` has a buffer for each channel.
  void Render(const float* const* frames, int channels, double position, float* dest, int count) const;

 private:
  int quality_ = 1;
  double speed_ = 1;
  bool antiAlias_ = true;
  TSincKernel sinc_;
};

}  // namespace meshlo
