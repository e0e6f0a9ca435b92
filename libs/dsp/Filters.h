#pragma once

namespace meshlo {

// Recursive filters for mono or interleaved stereo. The caller computes the coefficients and keeps the state of each
// filter, which starts at zero. Source and destination may be the same buffer. A step is added to its coefficient after
// every frame, but the coefficients in the caller's record keep their values. No filter allocates or locks.

// --- Second order, direct form

struct TBiquadCoefs {
  double b0 = 1, b1 = 0, b2 = 0;  // factors of the latest three inputs
  double a1 = 0, a2 = 0;          // factors of the last two outputs, which are subtracted
};
struct TBiquadState {
  double x1[2] = {}, x2[2] = {}, y1[2] = {}, y2[2] = {};  // the last (1) and the second last (2) values of each channel
};
void BiquadMono(const TBiquadCoefs& coefs, TBiquadState& state, const float* source, float* dest, int samples);
void BiquadStereo(const TBiquadCoefs& coefs, TBiquadState& state, const float* source, float* dest, int frames);
void BiquadStereoDouble(const TBiquadCoefs& coefs, TBiquadState& state, const double* source, double* dest, int frames);

// --- Resonators: a mass that follows the input on a damped spring

/// The coefficients and the state of a filter.
struct TTwoPoleFilter {
  float Stiffness;
  float Damping;
  double LeftPosition, RightPosition, LeftVelocity, RightVelocity;
};
void ResetTwoPoleState(TTwoPoleFilter& filter);
// Mono uses the left state.
void TwoPoleLowpassMono(TTwoPoleFilter& filter, const float* source, float* dest, int samples, float stiffnessStep = 0,
                        float dampingStep = 0);
void TwoPoleHighpassMono(TTwoPoleFilter& filter, const float* source, float* dest, int samples, float stiffnessStep = 0,
                         float dampingStep = 0);
void TwoPoleLowpassStereo(TTwoPoleFilter& filter, const float* source, float* dest, int frames, float stiffnessStep = 0,
                          float dampingStep = 0);
void TwoPoleHighpassStereo(TTwoPoleFilter& filter, const float* source, float* dest, int frames,
                           float stiffnessStep = 0, float dampingStep = 0);
/// Filters frame i with the stiffness `stiffness + i * step` instead of the filter's own.
void TwoPoleLowpassStereoSweep(TTwoPoleFilter& filter, const float* source, float* dest, int frames, float stiffness,
                               float step);

// --- State-variable filters

struct TSvfCoefs {
  float Frequency, Damping;
};
struct TSvfState {
  double Lowpass[2] = {}, Bandpass[2] = {};
};
struct TSvfOutputs {
  float *Lowpass, *Bandpass, *Highpass;
};
void SvfMono(const TSvfCoefs& coefs, TSvfState& state, const float* source, const TSvfOutputs& dest, int samples,
             float frequencyStep = 0, float dampingStep = 0);
void SvfStereo(const TSvfCoefs& coefs, TSvfState& state, const float* source, const TSvfOutputs& dest, int frames,
               float frequencyStep = 0, float dampingStep = 0);

// --- Ladder filters: four low-passes in a row with feedback. The "Sat" functions saturate in every stage.

struct TLadderCoefs {
  float Gain;      // factor of the output, which is the sum of the last stage's latest two values
  float Feedback;  // factor with which that sum is added to the input
  double Pole;     // how far a stage moves towards its input in one sample, 0 to 1
  double Drive = 1;
};
struct TLadderState {
  double Stages[4][2] = {}, Feedback[2] = {};
};
void LadderMono(const TLadderCoefs& coefs, TLadderState& state, const float* source, float* dest, int samples);
void LadderMonoSat(const TLadderCoefs& coefs, TLadderState& state, const float* source, float* dest, int samples);
void LadderStereo(const TLadderCoefs& coefs, TLadderState& state, const float* source, float* dest, int frames);
void LadderStereoSat(const TLadderCoefs& coefs, TLadderState& state, const float* source, float* dest, int frames);

}  // namespace meshlo
