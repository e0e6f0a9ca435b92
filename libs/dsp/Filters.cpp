/*
 * Runs biquads, resonators, state-variable filters and ladders over blocks of interleaved samples.
 * One template per family holds the algorithm, and the public functions choose the number of
 * channels and the variant at compile time. Each call continues from the state that the previous
 * one left, so consecutive blocks of a signal must be filtered in order with the same state
 * object. The calculation is in double precision, and samples are converted on output.
 */
#include "dsp/Filters.h"

#include <cmath>
#include <type_traits>

#include "dsp/Kernels.h"
#include "platform/Vectorized.h"

namespace meshlo {
namespace {

// After the input falls silent, a recursive state decays towards 0 and can reach denormal numbers,
// which many processors handle very slowly.
double Flushed(double value) { return std::fabs(value) <= DenormalLimit ? 0 : value; }

template <class T>
void FlushState(T& state) {
  // The state is treated as a plain array of doubles, so a state type must contain nothing but
  // doubles.
  static_assert(std::is_trivially_copyable_v<T>);
  FlushDenormalsDouble(reinterpret_cast<double*>(&state), sizeof state / sizeof(double));
}

// All loops work on a copy of the state, so that it stays in registers and the two channels form one vector.

template <int Channels, class Sample>
MESHLO_INLINE void Biquad(const TBiquadCoefs& coefs, TBiquadState& state, const Sample* source, Sample* dest,
                          int frames) {
  const TBiquadCoefs k = coefs;
  TBiquadState s = state;
  for (int i = 0; i < frames; ++i) {
    for (int c = 0; c < Channels; ++c) {
      // The input is read before the output is written, which allows both to be the same buffer.
      const double x = *source++;
      const double y = k.b0 * x + k.b1 * s.x1[c] + k.b2 * s.x2[c] - k.a1 * s.y1[c] - k.a2 * s.y2[c];
      // The older value must be moved before the newer one is replaced. The outputs are kept as
      // doubles, so the rounding to the sample type does not feed back. With b0 = 1, a1 = -0.5 and
      // the rest 0, an impulse of 1 gives 1, 0.5, 0.25.
      s.x2[c] = s.x1[c];
      s.x1[c] = x;
      s.y2[c] = s.y1[c];
      s.y1[c] = y;
      *dest++ = static_cast<Sample>(y);
    }
  }
  state = s;
}

template <int Channels, bool Highpass>
MESHLO_INLINE void TwoPole(TTwoPoleFilter& filter, const float* source, float* dest, int frames, double stiffness,
                           double stiffnessStep, double dampingStep) {
  // A factor for the velocity, so a larger value means less damping: 1 would lose nothing, and 0
  // stops the mass after every step.
  const double damping = filter.Damping;
  double position[] = {filter.LeftPosition, filter.RightPosition};
  double velocity[] = {filter.LeftVelocity, filter.RightVelocity};
  for (int i = 0; i < frames; ++i) {
    for (int c = 0; c < Channels; ++c) {
      const double x = *source++;
      // The spring pulls first, then the mass moves with its new velocity, and damping acts last.
      // With stiffness and damping 0.5, a constant input of 1 moves the position from rest to 0.5,
      // 1 and 1.25, so it overshoots. The coefficients are computed from i rather than
      // accumulated, and frame 0 uses them without a step.
      velocity[c] += (stiffness + i * stiffnessStep) * (x - position[c]);
      position[c] += velocity[c];
      *dest++ = static_cast<float>(Highpass ? x - position[c] : position[c]);
      velocity[c] *= damping + i * dampingStep;
    }
  }
  filter.LeftPosition = Flushed(position[0]);
  filter.LeftVelocity = Flushed(velocity[0]);
  // Mono leaves the right channel's state as it was.
  if (Channels == 1) return;
  filter.RightPosition = Flushed(position[1]);
  filter.RightVelocity = Flushed(velocity[1]);
}

template <int Channels>
MESHLO_INLINE void Svf(const TSvfCoefs& coefs, TSvfState& state, const float* source, TSvfOutputs dest, int frames,
                       double frequencyStep, double dampingStep) {
  TSvfState s = state;
  for (int i = 0; i < frames; ++i) {
    const double frequency = coefs.Frequency + i * frequencyStep, damping = coefs.Damping + i * dampingStep;
    for (int c = 0; c < Channels; ++c) {
      // The order matters: the low-pass uses the previous band-pass value, the high-pass the new
      // low-pass and the old band-pass, and the band-pass the new high-pass. With frequency 0.5,
      // damping 1 and a constant input of 1, the first frame gives low 0, high 1, band 0.5, and
      // the second low 0.25, high 0.25, band 0.625. All three outputs are written, so each needs a
      // buffer.
      s.Lowpass[c] += frequency * s.Bandpass[c];
      const double highpass = *source++ - s.Lowpass[c] - damping * s.Bandpass[c];
      s.Bandpass[c] += frequency * highpass;
      *dest.Lowpass++ = static_cast<float>(s.Lowpass[c]);
      *dest.Bandpass++ = static_cast<float>(s.Bandpass[c]);
      *dest.Highpass++ = static_cast<float>(highpass);
    }
  }
  FlushState(s);
  state = s;
}

/// Approximates tanh(x / 2).
MESHLO_INLINE double Saturate(double x) {
  // Near 0 the result is 6x / 12 = x / 2, and for large values it approaches 1 or -1. For x = 2 it
  // is 32 / 44 = 0.727, where tanh(1) is 0.762. The magnitude keeps the curve symmetric and the
  // denominator at 12 or more.
  const double magnitude = std::fabs(x), curve = x * x + 3 * magnitude + 6;
  return x * curve / (magnitude * curve + 12);
}

template <int Channels, bool Saturates>
MESHLO_INLINE void Ladder(const TLadderCoefs& coefs, TLadderState& state, const float* source, float* dest,
                          int frames) {
  const TLadderCoefs k = coefs;
  TLadderState s = state;
  // Drive has an effect only in the saturating variants.
  const auto shaped = [&](double value) { return Saturates ? Saturate(k.Drive * value) : value; };
  for (int i = 0; i < frames; ++i) {
    for (int c = 0; c < Channels; ++c) {
      // The last stage's value from the previous sample, needed for the sum below.
      const double before = s.Stages[3][c];
      // The feedback comes from the previous sample and is added, so a negative coefficient is
      // needed to subtract it.
      double input = shaped(*source++ + k.Feedback * s.Feedback[c]);
      for (auto& stage : s.Stages) {
        // Each stage moves towards the output of the one before, already updated in this sample.
        // With Pole 0.5, no feedback and no saturation, an input of 1 from rest sets the stages to
        // 0.5, 0.25, 0.125 and 0.0625.
        stage[c] += k.Pole * (input - shaped(stage[c]));
        input = shaped(stage[c]);
      }
      // For a constant input this sum settles at twice the last stage, so without feedback and
      // saturation a Gain of 0.5 restores the input level.
      s.Feedback[c] = before + s.Stages[3][c];
      *dest++ = static_cast<float>(k.Gain * s.Feedback[c]);
    }
  }
  FlushState(s);
  state = s;
}

}  // namespace

void BiquadMono(const TBiquadCoefs& coefs, TBiquadState& state, const float* source, float* dest, int samples) {
  Biquad<1>(coefs, state, source, dest, samples);
  // Flushing once per block is enough to keep a decayed state from carrying denormals into the
  // next call.
  FlushState(state);
}
void BiquadStereo(const TBiquadCoefs& coefs, TBiquadState& state, const float* source, float* dest, int frames) {
  Biquad<2>(coefs, state, source, dest, frames);
  FlushState(state);
}
void BiquadStereoDouble(const TBiquadCoefs& coefs, TBiquadState& state, const double* source, double* dest,
                        int frames) {
  Biquad<2>(coefs, state, source, dest, frames);
}

// Clears the motion but keeps Stiffness and Damping. The record has no default values, so call
// this before the first block.
void ResetTwoPoleState(TTwoPoleFilter& filter) {
  filter.LeftPosition = filter.RightPosition = filter.LeftVelocity = filter.RightVelocity = 0;
}
void TwoPoleLowpassMono(TTwoPoleFilter& filter, const float* source, float* dest, int samples, float stiffnessStep,
                        float dampingStep) {
  TwoPole<1, false>(filter, source, dest, samples, filter.Stiffness, stiffnessStep, dampingStep);
}
void TwoPoleLowpassStereo(TTwoPoleFilter& filter, const float* source, float* dest, int frames, float stiffnessStep,
                          float dampingStep) {
  TwoPole<2, false>(filter, source, dest, frames, filter.Stiffness, stiffnessStep, dampingStep);
}
void TwoPoleHighpassMono(TTwoPoleFilter& filter, const float* source, float* dest, int samples, float stiffnessStep,
                         float dampingStep) {
  TwoPole<1, true>(filter, source, dest, samples, filter.Stiffness, stiffnessStep, dampingStep);
}
void TwoPoleHighpassStereo(TTwoPoleFilter& filter, const float* source, float* dest, int frames, float stiffnessStep,
                           float dampingStep) {
  TwoPole<2, true>(filter, source, dest, frames, filter.Stiffness, stiffnessStep, dampingStep);
}
void TwoPoleLowpassStereoSweep(TTwoPoleFilter& filter, const float* source, float* dest, int frames, float stiffness,
                               float step) {
  // The stiffness passed in replaces the filter's own for this call and is not stored. To continue
  // a sweep smoothly, the next block should start at stiffness + frames * step.
  TwoPole<2, false>(filter, source, dest, frames, stiffness, step, 0);
}

void SvfMono(const TSvfCoefs& coefs, TSvfState& state, const float* source, const TSvfOutputs& dest, int samples,
             float frequencyStep, float dampingStep) {
  // The outputs are passed on by value, so the caller's pointers do not advance.
  Svf<1>(coefs, state, source, dest, samples, frequencyStep, dampingStep);
}
void SvfStereo(const TSvfCoefs& coefs, TSvfState& state, const float* source, const TSvfOutputs& dest, int frames,
               float frequencyStep, float dampingStep) {
  Svf<2>(coefs, state, source, dest, frames, frequencyStep, dampingStep);
}

void LadderMono(const TLadderCoefs& coefs, TLadderState& state, const float* source, float* dest, int samples) {
  Ladder<1, false>(coefs, state, source, dest, samples);
}
void LadderMonoSat(const TLadderCoefs& coefs, TLadderState& state, const float* source, float* dest, int samples) {
  // Shares the state type with the linear variant, so both can continue from the same record.
  Ladder<1, true>(coefs, state, source, dest, samples);
}
void LadderStereo(const TLadderCoefs& coefs, TLadderState& state, const float* source, float* dest, int frames) {
  Ladder<2, false>(coefs, state, source, dest, frames);
}
void LadderStereoSat(const TLadderCoefs& coefs, TLadderState& state, const float* source, float* dest, int frames) {
  Ladder<2, true>(coefs, state, source, dest, frames);
}

}  // namespace meshlo
