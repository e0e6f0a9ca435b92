/*
 * Computes the values of a sound at fractional positions: on a line between two frames, on a
 * polynomial over six, or with a windowed sinc over many. TInterpolator stores quality and speed
 * and derives from them the taps and cutoff of TSincKernel, which rebuilds its tables only when
 * one of the two changes. Set both before rendering, and ask for Reach() afterwards, since it can
 * change with either. Rendering modifies no member, so the caller advances the position from block
 * to block.
 */
#include "dsp/Interpolation.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "platform/Vectorized.h"

namespace meshlo {
namespace {

constexpr double Pi = std::numbers::pi;

using Eight = float __attribute__((vector_size(32)));
using EightAnywhere [[gnu::aligned(4), gnu::may_alias]] = Eight;
using Angles = double __attribute__((vector_size(32)));

MESHLO_INLINE const EightAnywhere* At(const float* values) { return reinterpret_cast<const EightAnywhere*>(values); }

/// Computes sines and cosines of angles from 0 to pi, precise to twelve digits, with the series for half the angle.
MESHLO_INLINE void GetSineAndCosine(const Angles& angles, Angles& sines, Angles& cosines) {
  const Angles half = angles * 0.5, square = half * half;
  Angles sine = {1, 1, 1, 1}, cosine = sine;
#pragma GCC unroll 8
  // Evaluates both series from the innermost term outwards. The last pass, k = 2, applies square /
  // 6 to the sine and square / 2 to the cosine.
  for (int k = 16; k > 0; k -= 2) {
    sine = 1 - square * (1.0 / (k * (k + 1))) * sine;
    cosine = 1 - square * (1.0 / (k * (k - 1))) * cosine;
  }
  sine *= half;
  sines = 2 * sine * cosine;
  cosines = 1 - 2 * sine * sine;
}

/// 0.34 + 0.5 cos x + 0.16 cos 2x: 1 in the middle, 0 at both ends.
MESHLO_INLINE double Window(double cosine) { return 0.18 + cosine * (0.5 + 0.32 * cosine); }

/// Calls value(frame, part) for all positions: with the frame before the position, and the distance from there to the
/// position as a fraction of a frame.
template <class Value>
MESHLO_INLINE void ForEachPosition(double position, double speed, int count, Value value) {
  for (int i = 0; i < count; ++i) {
    // Multiplying, instead of adding up the speed, keeps rounding errors from growing along the
    // block. Position 2.25 and speed 1.5 give 3.75 for i = 1: frame 3, part 0.75. The cast cuts
    // towards 0, so positions must not be negative.
    const double at = position + i * speed;
    const int frame = static_cast<int>(at);
    value(frame, at - frame);
  }
}

constexpr auto LinearValue = [](const float* y, double part) { return y[0] + (double{y[1]} - y[0]) * part; };

/// A polynomial of fifth order over y[-2] to y[3], centered between the two inner frames.
constexpr auto HermiteValue = [](const float* y, double part) {
  // At part 0, z is -0.5 and the result is y[0]; towards part 1 it approaches y[1], so neighboring
  // pieces join. Sums of mirrored frames feed the even powers of z, differences the odd ones.
  const double z = part - 0.5;
  const double even1 = double{y[-2]} + y[3], odd1 = double{y[-2]} - y[3];
  const double even2 = double{y[-1]} + y[2], odd2 = double{y[-1]} - y[2];
  const double even3 = double{y[0]} + y[1], odd3 = double{y[0]} - y[1];
  const double a5 = -1.0 / 24 * odd1 + 5.0 / 24 * odd2 - 5.0 / 12 * odd3;
  const double a4 = 1.0 / 48 * even1 - 1.0 / 16 * even2 + 1.0 / 24 * even3;
  const double a3 = 5.0 / 48 * odd1 - 11.0 / 16 * odd2 + 37.0 / 24 * odd3;
  const double a2 = -5.0 / 96 * even1 + 13.0 / 32 * even2 - 17.0 / 48 * even3;
  const double a1 = -3.0 / 128 * odd1 + 61.0 / 384 * odd2 - 87.0 / 64 * odd3;
  const double a0 = 3.0 / 256 * even1 - 25.0 / 256 * even2 + 75.0 / 128 * even3;
  return ((((a5 * z + a4) * z + a3) * z + a2) * z + a1) * z + a0;
};

}  // namespace

int ResampleQuality(int level) {
  constexpr int qualities[] = {1, 3, 8, 12, 16, 32, 64, 128, 256, 256};
  return qualities[std::clamp(level, 1, 10) - 1];
}

int DefaultResampleQuality = 12;

void SetDefaultResampleQuality(int level) { DefaultResampleQuality = ResampleQuality(level); }

void TSincKernel::Set(int taps, double cutoff) {
  if (taps == taps_ && cutoff == cutoff_) return;
  taps_ = taps;
  cutoff_ = cutoff;
  windowStep_ = Pi / taps;
  const bool passesAll = cutoff >= Pi;

  // Adds up the kernel at whole distances. The cutoff is the limit of sin(cutoff * d) / d at
  // distance 0, and the factor 2 covers both sides. At a cutoff of pi the sines vanish, which
  // leaves pi.
  double sum = cutoff;
  for (int k = 1; k < taps; ++k) sum += 2 * std::sin(cutoff * k) / k * Window(std::cos(windowStep_ * k));
  scale_ = 1 / (passesAll ? Pi : sum);

  const int reach = Reach();
  for (int i = 0; i < 2 * reach; ++i) {
    const int frame = i - (reach - 1);
    // With 13 taps, Reach() is 16 and the table covers frames -15 to 16, of which -12 to 13 are
    // used. Further out, the angle of the window could pass pi, where the window rises again.
    const bool used = frame > -taps && frame <= taps && frame != 0 && frame != 1;
    distance_[i] = used ? static_cast<float>(frame) : std::numeric_limits<float>::infinity();
    // With an exact 0, a position on a frame returns that frame unchanged.
    sine_[i] = passesAll ? 0 : static_cast<float>(std::sin(cutoff * frame) * scale_);
    cosine_[i] = static_cast<float>(std::cos(cutoff * frame) * scale_);
    windowSine_[i] = static_cast<float>(std::sin(windowStep_ * frame));
    windowCosine_[i] = static_cast<float>(std::cos(windowStep_ * frame));
  }
}

template <int Channels>
MESHLO_INLINE void TSincKernel::RenderChannels(const float* const* frames, double position, double speed, float* dest,
                                               int count) const {
  const int reach = Reach();
  ForEachPosition(position, speed, count, [&](int frame, double part) {
    Angles sines, cosines;
    // Lanes 0 and 1 belong to the distance from the frame before the position, 2 and 3 to that
    // from the frame after it. No angle exceeds pi, as the series requires.
    GetSineAndCosine(Angles{cutoff_, windowStep_, cutoff_, windowStep_} * Angles{part, part, 1 - part, 1 - part}, sines,
                     cosines);
    const auto partF = static_cast<float>(part);
    const auto sine = static_cast<float>(sines[0]), cosine = static_cast<float>(cosines[0]);
    const auto windowSine = static_cast<float>(sines[1]), windowCosine = static_cast<float>(cosines[1]);
    Eight sums[Channels] = {};
    for (int i = 0; i < 2 * reach; i += 8) {
      // Uses cos(a - b) = cos a cos b + sin a sin b, and the matching formula for the sine below,
      // with a from the tables and b from the position. The tables of the wave already contain
      // scale_.
      const Eight window = *At(windowCosine_ + i) * windowCosine + *At(windowSine_ + i) * windowSine;
      const Eight wave = *At(sine_ + i) * cosine - *At(cosine_ + i) * sine;
      const Eight weight = wave * (0.18f + window * (0.5f + 0.32f * window)) / (*At(distance_ + i) - partF);
      // Frames with weight 0 are read as well, so each buffer must cover the whole reach.
      for (int c = 0; c < Channels; ++c) sums[c] += weight * *At(frames[c] + frame - (reach - 1) + i);
    }
    // On a frame the quotient would be 0 / 0, so its limit, the cutoff, replaces it. The other
    // distance, 1 - part, stays above 0.
    const double before = (part > 0 ? sines[0] / part : cutoff_) * Window(cosines[1]) * scale_;
    const double behind = sines[2] / (1 - part) * Window(cosines[3]) * scale_;
    for (int c = 0; c < Channels; ++c) {
      float rest = 0;
      for (int i = 0; i < 4; ++i) rest += sums[c][i] + sums[c][i + 4];
      *dest++ = static_cast<float>(rest + before * frames[c][frame] + behind * frames[c][frame + 1]);
    }
  });
}

MESHLO_VECTORIZED void TSincKernel::Render(const float* const* frames, int channels, double position, double speed,
                                           float* dest, int count) const {
  if (channels == 1) {
    RenderChannels<1>(frames, position, speed, dest, count);
  } else {
    RenderChannels<2>(frames, position, speed, dest, count);
  }
}

void TInterpolator::SetQuality(int quality) {
  quality_ = std::clamp(quality, 1, TSincKernel::MaxTaps);
  SetSpeed(speed_, antiAlias_);
}

void TInterpolator::SetSpeed(double speed, bool antiAlias) {
  constexpr double fastest = 1 << 30;
  speed_ = speed > 0 ? std::min(speed, fastest) : 0;
  antiAlias_ = antiAlias;
  // The other methods need no tables. If the quality rises later, SetQuality builds them from the
  // speed stored here.
  if (quality_ <= 3) return;
  // At a lower cutoff, the same steepness needs more frames.
  const double taps = std::min(quality_ * std::max(speed_, 1.0), double{TSincKernel::MaxTaps});
  // Quality 12 at speed 1.5 gives 18 taps and a cutoff of pi / 1.5; quality 256 at speed 4 stops
  // at 512 taps.
  sinc_.Set(static_cast<int>(std::ceil(taps)), antiAlias && speed_ > 1 ? Pi / speed_ : Pi);
}

void TInterpolator::Render(const float* const* frames, int channels, double position, float* dest, int count) const {
  if (quality_ > 3) return sinc_.Render(frames, channels, position, speed_, dest, count);
  const auto render = [&](auto value) {
    ForEachPosition(position, speed_, count, [&](int frame, double part) {
      for (int c = 0; c < channels; ++c) *dest++ = static_cast<float>(value(frames[c] + frame, part));
    });
  };
  if (quality_ == 3) {
    render(HermiteValue);
  } else {
    render(LinearValue);
  }
}

}  // namespace meshlo
