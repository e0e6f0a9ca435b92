#pragma once

#include <cstdint>

namespace meshlo {

// Arithmetic on buffers of samples. Stereo is interleaved: a frame is a left value and a right value. Arguments are not
// checked, but a count of 0 or less does nothing. Source and destination may be the same buffer unless noted otherwise.
// No kernel allocates or locks, so any thread may call them.

constexpr double Ln2 = 0.6931471805599453;
constexpr double Ln2Over1200 = Ln2 / 1200;  // one cent
constexpr float Ln601 = float(6.398594934535208);
constexpr float Ln11 = float(2.3978952727983707);
constexpr float InvLn11 = float(0.4170323914242463);
constexpr float Ln10Over20 = float(0.11512925464970229);
constexpr float SqrtHalf = float(0.7071067811865475);
/// Smaller magnitudes are flushed to 0.
constexpr float DenormalLimit = 0x1p-24f;

// --- Gains. In a ramp, frame i is weighted with gain + i * step.

void AddStereoLR(const float* source, float* dest, int frames, float gainL, float gainR);
void AddStereoLRRamp(const float* source, float* dest, int frames, float gainL, float gainR, float stepL, float stepR);
void AddMonoToStereoLR(const float* source, float* dest, int frames, float gainL, float gainR);
void AddMonoToStereoLRRamp(const float* source, float* dest, int frames, float gainL, float gainR, float stepL,
                           float stepR);
void AddMonoGain(const float* source, float* dest, int samples, float gain);
void AddMonoGainRamp(const float* source, float* dest, int samples, float gain, float step);
void CopyMonoGain(const float* source, float* dest, int samples, float gain);
void CopyMonoGainRamp(const float* source, float* dest, int samples, float gain, float step);
void CopyStereoGain(const float* source, float* dest, int frames, float gain);
void CopyStereoGainRamp(const float* source, float* dest, int frames, float gain, float step);
void AddStereoGainRamp(const float* source, float* dest, int frames, float gain, float step);
void AddStereo(const float* source, float* dest, int frames);
void AddMonoToStereo(const float* source, float* dest, int frames);
/// Adds the left channels of interleaved stereo. To add the right ones, pass both buffers one value further on.
void AddChannelOfStereo(const float* source, float* dest, int frames);
/// dest = first * gain + second
void MixStereoLR(const float* first, const float* second, float* dest, int frames, float gainL, float gainR);

void AddMonoEnvelope(const float* source, float* dest, int samples, const float* envelope);
void CopyMonoEnvelope(const float* source, float* dest, const float* envelope, int samples);
/// One envelope value for each frame.
void CopyStereoEnvelope(const float* source, float* dest, const float* envelope, int frames);

struct TStereoMatrix {
  float LeftToLeft, RightToRight, RightToLeft, LeftToRight;
  // Added after every frame.
  float LeftToLeftStep, RightToRightStep, RightToLeftStep, LeftToRightStep;
};
// Both return whether a step is set. The caller must then advance its gains by the length of the block.
bool CopyStereoMatrix(const float* source, float* dest, int frames, const TStereoMatrix& matrix);
bool AddStereoMatrix(const float* source, float* dest, int frames, const TStereoMatrix& matrix);

// --- Pan and slope-limited gains

/// Selects the linear pan law (1) or the one of constant power (any other value, and the default).
void SetPanLaw(int law);
/// Pan from -1 (left) to 1 (right), limited to that range.
void ComputePanVolume(float& left, float& right, float pan, float volume);
void PanSinCos(float& left, float& right, float pan, float volume);
void PanLinear(float& left, float& right, float pan, float volume);

/// Prepares one block of a ramp towards `target` that moves by at most `maximumStep` a frame: run a ramped kernel with
/// `start` and `step`. `current` becomes the gain with which the next block begins.
void InitLimitedRamp(float& step, float& current, float& start, int frames, float target, float maximumStep);

// --- Channel layout, rate and sample format

struct TStereoBufferPair {
  float* Left;
  float* Right;
};
/// Allocates one zeroed block for both channels.
void AllocStereoWorkBuffer(TStereoBufferPair& buffers, int frames);
void FreeStereoWorkBuffer(TStereoBufferPair& buffers);

void StereoToMonoSum(const float* source, float* dest, int frames);
void StereoToMonoGain(const float* source, float* dest, int frames, float gain);
void StereoToMonoAverage(const float* source, float* dest, int frames);
/// Halves the rate by averaging each pair of frames.
void DecimateStereo(const float* source, float* dest, int outputFrames);
void DecimateStereoDouble(const double* source, double* dest, int outputFrames);
/// Doubles the rate by repeating each frame. The buffers must not overlap.
void RepeatStereoFrames(const float* source, float* dest, int sourceFrames);
/// The buffer must have room for the stereo frames.
void MonoToStereoInPlace(float* buffer, int frames);
void InterleaveStereo(float* dest, const TStereoBufferPair& source, int frames);

void Int16StereoToSplitFloat(const std::int16_t* source, const TStereoBufferPair& dest, int frames, float scale);
void Int16ToFloat(const std::int16_t* source, float* dest, int samples, float scale);
/// Rounds to the nearest value. Values outside the 16-bit range become -32768, so clip them first.
void FloatToInt16(const float* source, std::int16_t* dest, int samples, float scale);
void FloatToInt16Stereo(const float* source, std::int16_t* dest, int frames, float scale);
/// Converts the value to 32.32 fixed point.
void DoubleToFixed32(double value, std::int32_t& high, std::uint32_t& low);

// --- Wave shaping. `table` holds the entries 0 to `last`, and one more for interpolation. Odd-symmetric tables cover
// inputs from 0 to 1 and are mirrored for negative ones; bipolar tables cover -1 to 1. `drive` scales the input for the
// lookup. The result is input * dry + entry * wet / 32768.

void ShapeInt16TableInterp(const float* source, float* dest, int samples, const std::int16_t* table, int last,
                           float dry, float wet, float drive);
void ShapeInt16Table(const float* source, float* dest, int samples, const std::int16_t* table, int last, float dry,
                     float wet, float drive);
void ShapeInt16BipolarInterp(const float* source, float* dest, int samples, const std::int16_t* table, int last,
                             float dry, float wet, float drive);
void ShapeInt16Bipolar(const float* source, float* dest, int samples, const std::int16_t* table, int last, float dry,
                       float wet, float drive);
/// Odd-symmetric; the result is entry * gain.
void ShapeFloatTableInterp(const float* source, float* dest, int samples, const float* table, int last, float gain,
                           float drive);

// --- Dynamics

struct TSoftClipParams {
  float Threshold, Range, Rate;
};
/// Returns how many samples were above the threshold.
int SoftClip(float* buffer, int samples, const TSoftClipParams& params);
/// A NaN becomes the limit as well.
void ClipMagnitude(float* buffer, int samples, float limit);
void FlushDenormalsFloat(float* buffer, int count);
void FlushDenormalsDouble(double* buffer, int count);
/// Infinities and NaNs become 0.
void ZeroNonFinite(float* buffer, std::int64_t samples);

// --- Levels

struct TStereoPeak {
  float Left, Right;
};
/// Replaces infinities and NaNs by 0 and returns the largest magnitudes.
TStereoPeak PeakFiniteStereo(float* buffer, int frames);
void PeakStereo(const float* buffer, int frames, float& left, float& right);
void PeakMono(const float* buffer, int samples, float& peak);
bool IsSilent(const float* buffer, int samples, float threshold);
/// The larger of two values that are not negative.
inline float MaxValue(float a, float b) { return a > b ? a : b; }
/// dest = min(source, dest)
void MinBuffer(const float* source, float* dest, int samples);

// --- Curves for drawing

/// amplitude * |2 * fraction(k * x) - 1|
void BufferTriangleWave(const float* source, float* dest, int samples, float k, float amplitude);
/// (x - 2)^2 * x^2
void BufferBumpCurve(const float* source, float* dest, int samples);
/// 1 - a * b^i
void BufferRiseCurve(float* buffer, int samples, float a, float b);

}  // namespace meshlo
