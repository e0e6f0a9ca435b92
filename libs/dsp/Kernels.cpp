/*
 * Weights blocks of samples and either writes them over a destination or adds them to it, with
 * gains that are constant, ramped, or taken from an envelope or a stereo matrix. Most kernels pass
 * a small lambda to the loops of KernelLoops.h, which call it for each index. The functions at the
 * end produce such gains: the pan functions split a volume between two channels, and
 * InitLimitedRamp turns a target into the start and step of a ramped kernel. The pan law is the
 * only state kept here; the current gain of a ramp belongs to the caller.
 */
#include "dsp/Kernels.h"

#include <bit>
#include <cmath>
#include <cstdint>
#include <numbers>

#include "dsp/KernelLoops.h"
#include "platform/Numbers.h"

namespace meshlo {

MESHLO_VECTORIZED void AddStereoLR(const float* source, float* dest, int frames, float gainL, float gainR) {
  // The index is widened to 64 bits before it is doubled, so a large frame count cannot overflow.
  ForEach(frames, [=](Index i) {
    dest[2 * i] += source[2 * i] * gainL;
    dest[2 * i + 1] += source[2 * i + 1] * gainR;
  });
}

MESHLO_VECTORIZED void AddStereoLRRamp(const float* source, float* dest, int frames, float gainL, float gainR,
                                       float stepL, float stepR) {
  // k counts single values: with gainL 0.5 and stepL 0.25, value 4 is the left one of frame 2 and
  // gets the weight 1.0.
  ForEachWeighted(frames, gainL, gainR, stepL, stepR, [=](Index k, float weight) { dest[k] += source[k] * weight; });
}

MESHLO_VECTORIZED void AddMonoToStereoLR(const float* source, float* dest, int frames, float gainL, float gainR) {
  ForEach(frames, [=](Index i) {
    dest[2 * i] += source[i] * gainL;
    dest[2 * i + 1] += source[i] * gainR;
  });
}

MESHLO_VECTORIZED void AddMonoToStereoLRRamp(const float* source, float* dest, int frames, float gainL, float gainR,
                                             float stepL, float stepR) {
  // Each gain is computed from the index and not from the previous gain, so the iterations stay
  // independent and rounding errors do not add up.
  ForEach(frames, [=](int i) {
    const Index k = 2 * Index{i};
    dest[k] += source[i] * Weight(gainL, stepL, i);
    dest[k + 1] += source[i] * Weight(gainR, stepR, i);
  });
}

MESHLO_VECTORIZED void AddMonoGain(const float* source, float* dest, int samples, float gain) {
  ForEach(samples, [=](Index i) { dest[i] += source[i] * gain; });
}

MESHLO_VECTORIZED void AddMonoGainRamp(const float* source, float* dest, int samples, float gain, float step) {
  ForEach(samples, [=](int i) { dest[i] += source[i] * Weight(gain, step, i); });
}

MESHLO_VECTORIZED void CopyMonoGain(const float* source, float* dest, int samples, float gain) {
  ForEach(samples, [=](Index i) { dest[i] = source[i] * gain; });
}

MESHLO_VECTORIZED void CopyMonoGainRamp(const float* source, float* dest, int samples, float gain, float step) {
  ForEach(samples, [=](int i) { dest[i] = source[i] * Weight(gain, step, i); });
}

MESHLO_VECTORIZED void CopyStereoGain(const float* source, float* dest, int frames, float gain) {
  ForEach(2 * Index{frames}, [=](Index i) { dest[i] = source[i] * gain; });
}

MESHLO_VECTORIZED void CopyStereoGainRamp(const float* source, float* dest, int frames, float gain, float step) {
  ForEachWeighted(frames, gain, gain, step, step, [=](Index k, float weight) { dest[k] = source[k] * weight; });
}

void AddStereoGainRamp(const float* source, float* dest, int frames, float gain, float step) {
  AddStereoLRRamp(source, dest, frames, gain, gain, step, step);
}

MESHLO_VECTORIZED void AddStereo(const float* source, float* dest, int frames) {
  ForEach(2 * Index{frames}, [=](Index i) { dest[i] += source[i]; });
}

MESHLO_VECTORIZED void AddMonoToStereo(const float* source, float* dest, int frames) {
  ForEach(frames, [=](Index i) {
    dest[2 * i] += source[i];
    dest[2 * i + 1] += source[i];
  });
}

void AddChannelOfStereo(const float* source, float* dest, int frames) {
  // Skips the odd values. With both buffers moved on by one, the last access is therefore still
  // the last value of the block.
  ForEach(frames, [=](Index i) { dest[2 * i] += source[2 * i]; });
}

MESHLO_VECTORIZED void MixStereoLR(const float* first, const float* second, float* dest, int frames, float gainL,
                                   float gainR) {
  ForEach(frames, [=](Index i) {
    dest[2 * i] = first[2 * i] * gainL + second[2 * i];
    dest[2 * i + 1] = first[2 * i + 1] * gainR + second[2 * i + 1];
  });
}

MESHLO_VECTORIZED void AddMonoEnvelope(const float* source, float* dest, int samples, const float* envelope) {
  ForEach(samples, [=](Index i) { dest[i] += source[i] * envelope[i]; });
}

MESHLO_VECTORIZED void CopyMonoEnvelope(const float* source, float* dest, const float* envelope, int samples) {
  ForEach(samples, [=](Index i) { dest[i] = source[i] * envelope[i]; });
}

MESHLO_VECTORIZED void CopyStereoEnvelope(const float* source, float* dest, const float* envelope, int frames) {
  ForEach(frames, [=](Index i) {
    dest[2 * i] = source[2 * i] * envelope[i];
    dest[2 * i + 1] = source[2 * i + 1] * envelope[i];
  });
}

namespace {

// The matrix is tested by the bits of its numbers, so -0.0 counts as a step or gain that is set.
bool AnyBits(float a, float b) { return std::bit_cast<std::uint32_t>(a) || std::bit_cast<std::uint32_t>(b); }

// Chooses between three loops: ramped gains, constant gains with a mix of both channels, and two
// separate channels. Only the first returns true, which tells the caller to advance its gains.
template <bool Add>
MESHLO_INLINE bool ApplyMatrix(const float* source, float* dest, int frames, const TStereoMatrix& matrix) {
  const TStereoMatrix m = matrix;
  auto store = [=](Index k, float value) { dest[k] = Add ? dest[k] + value : value; };
  if (AnyBits(m.LeftToLeftStep, m.RightToRightStep) || AnyBits(m.RightToLeftStep, m.LeftToRightStep)) {
    ForEach(frames, [=](int frame) {
      const Index i = frame;
      // Both values are read before the first store, because dest may be source and the right
      // result still needs the old left value.
      const float left = source[2 * i], right = source[2 * i + 1];
      store(2 * i, left * Weight(m.LeftToLeft, m.LeftToLeftStep, frame) +
                       right * Weight(m.RightToLeft, m.RightToLeftStep, frame));
      store(2 * i + 1, right * Weight(m.RightToRight, m.RightToRightStep, frame) +
                           left * Weight(m.LeftToRight, m.LeftToRightStep, frame));
    });
    return true;
  }
  if (AnyBits(m.RightToLeft, m.LeftToRight)) {
    ForEach(frames, [=](Index i) {
      const float left = source[2 * i], right = source[2 * i + 1];
      store(2 * i, left * m.LeftToLeft + right * m.RightToLeft);
      store(2 * i + 1, right * m.RightToRight + left * m.LeftToRight);
    });
    return false;
  }
  // Adding with two gains of +0 is skipped, and so is copying a buffer onto itself with gains of
  // 1. Copying with gains of 0 still has to run, because it must overwrite the destination.
  const bool nothingToDo =
      Add ? !AnyBits(m.LeftToLeft, m.RightToRight) : m.LeftToLeft == 1 && m.RightToRight == 1 && source == dest;
  if (nothingToDo) return false;
  ForEach(frames, [=](Index i) {
    store(2 * i, source[2 * i] * m.LeftToLeft);
    store(2 * i + 1, source[2 * i + 1] * m.RightToRight);
  });
  return false;
}

}  // namespace

MESHLO_VECTORIZED bool CopyStereoMatrix(const float* source, float* dest, int frames, const TStereoMatrix& matrix) {
  return ApplyMatrix<false>(source, dest, frames, matrix);
}

MESHLO_VECTORIZED bool AddStereoMatrix(const float* source, float* dest, int frames, const TStereoMatrix& matrix) {
  return ApplyMatrix<true>(source, dest, frames, matrix);
}

namespace {
int panLaw = 0;
}

void SetPanLaw(int law) { panLaw = law; }

void ComputePanVolume(float& left, float& right, float pan, float volume) {
  if (pan > 1) pan = 1;
  if (pan < -1) pan = -1;
  if (panLaw == 1) {
    // The factor gives both laws the same middle, 0.707 * volume on each side. At full pan this
    // one stays at 0.707 * volume, while the other reaches the volume.
    PanLinear(left, right, pan, volume * SqrtHalf);
  } else {
    PanSinCos(left, right, pan, volume);
  }
}

void PanSinCos(float& left, float& right, float pan, float volume) {
  // Maps pan -1, 0 and 1 to the angles 0, pi / 4 and pi / 2, so the squares of the two gains add
  // up to the square of the volume.
  const double angle = (1.0 + pan) * (std::numbers::pi / 4);
  double sine, cosine;
  SinCosDouble(angle, sine, cosine);
  left = static_cast<float>(volume * cosine);
  right = static_cast<float>(volume * sine);
}

void PanLinear(float& left, float& right, float pan, float volume) {
  // One side keeps the volume while the other falls: at volume 1, pan 0.25 gives 0.75 and 1, pan
  // -0.25 gives 1 and 0.75. A pan outside -1 to 1 would make a gain negative; ComputePanVolume
  // limits it first.
  left = std::signbit(pan) ? volume : (1 - pan) * volume;
  right = std::signbit(pan) ? (1 + pan) * volume : volume;
}

void InitLimitedRamp(float& step, float& current, float& start, int frames, float target, float maximumStep) {
  const auto length = static_cast<float>(frames);
  start = current;
  step = target - start;
  if (step == 0) return;
  // Takes over the target itself, since start + length * step could miss it by a rounding error
  // and the next block would ramp again.
  current = target;
  step /= length;
  if (std::fabs(step) <= maximumStep) return;
  step = std::copysign(maximumStep, step);
  // From 0 to 1 in 64 frames with a maximum of 0.01, the step of 0.0156 is cut to 0.01 and current
  // becomes 0.64. The next block needs only 0.0056 a frame and arrives.
  current = length * step + start;
  // A limited ramp that ends this close to 0 is made to end on it. The step is then computed
  // again, so that it leads to the new end.
  if (std::fabs(current) < DenormalLimit) {
    current = 0;
    step = -start / length;
  }
}

}  // namespace meshlo
