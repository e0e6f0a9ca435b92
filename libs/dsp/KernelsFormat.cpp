/*
 * Converts blocks of samples between mono and stereo, interleaved and split channels, 16-bit
 * integers and floats, and to half or twice the rate. A conversion works on one block and keeps
 * nothing for the next. The work buffers for split channels are allocated and freed here too, as a
 * pair with a single owner.
 */
#include <cmath>
#include <cstddef>

#include "dsp/KernelLoops.h"
#include "dsp/Kernels.h"

namespace meshlo {

void AllocStereoWorkBuffer(TStereoBufferPair& buffers, int frames) {
  buffers.Left = new float[2 * static_cast<std::size_t>(frames)]();
  // Points into the same allocation, so Left alone owns the memory and must keep its value until
  // the pair is freed.
  buffers.Right = buffers.Left + frames;
}

void FreeStereoWorkBuffer(TStereoBufferPair& buffers) {
  delete[] buffers.Left;
  // Both pointers become null, so freeing the pair again does nothing.
  buffers = {};
}

MESHLO_VECTORIZED void StereoToMonoSum(const float* source, float* dest, int frames) {
  ForEach(frames, [=](Index i) { dest[i] = source[2 * i] + source[2 * i + 1]; });
}

MESHLO_VECTORIZED void StereoToMonoGain(const float* source, float* dest, int frames, float gain) {
  ForEach(frames, [=](Index i) { dest[i] = (source[2 * i] + source[2 * i + 1]) * gain; });
}

void StereoToMonoAverage(const float* source, float* dest, int frames) { StereoToMonoGain(source, dest, frames, 0.5f); }

namespace {

template <class Value>
MESHLO_INLINE void Decimate(const Value* source, Value* dest, int frames) {
  ForEach(frames, [=](Index i) {
    // Output frame i averages the source frames 2 * i and 2 * i + 1. Their left values lie two
    // apart: 0.2 and 0.6 give 0.4.
    dest[2 * i] = (source[4 * i] + source[4 * i + 2]) * Value(0.5);
    dest[2 * i + 1] = (source[4 * i + 1] + source[4 * i + 3]) * Value(0.5);
  });
}

}  // namespace

MESHLO_VECTORIZED void DecimateStereo(const float* source, float* dest, int outputFrames) {
  Decimate(source, dest, outputFrames);
}

MESHLO_VECTORIZED void DecimateStereoDouble(const double* source, double* dest, int outputFrames) {
  Decimate(source, dest, outputFrames);
}

MESHLO_VECTORIZED void RepeatStereoFrames(const float* source, float* dest, int sourceFrames) {
  ForEach(sourceFrames, [=](Index i) {
    dest[4 * i] = dest[4 * i + 2] = source[2 * i];
    dest[4 * i + 1] = dest[4 * i + 3] = source[2 * i + 1];
  });
}

void MonoToStereoInPlace(float* buffer, int frames) {
  // Runs backwards, because each pair lands at or behind its source value. Forwards, frame 0 would
  // overwrite buffer[1] before frame 1 is read.
  for (Index i = Index{frames} - 1; i >= 0; --i) buffer[2 * i] = buffer[2 * i + 1] = buffer[i];
}

MESHLO_VECTORIZED void InterleaveStereo(float* dest, const TStereoBufferPair& source, int frames) {
  ForEach(frames, [=, left = source.Left, right = source.Right](Index i) {
    dest[2 * i] = left[i];
    dest[2 * i + 1] = right[i];
  });
}

MESHLO_VECTORIZED void Int16StereoToSplitFloat(const std::int16_t* source, const TStereoBufferPair& dest, int frames,
                                               float scale) {
  ForEach(frames, [=, left = dest.Left, right = dest.Right](Index i) {
    left[i] = static_cast<float>(source[2 * i]) * scale;
    right[i] = static_cast<float>(source[2 * i + 1]) * scale;
  });
}

MESHLO_VECTORIZED void Int16ToFloat(const std::int16_t* source, float* dest, int samples, float scale) {
  ForEach(samples, [=](Index i) { dest[i] = static_cast<float>(source[i]) * scale; });
}

MESHLO_VECTORIZED void FloatToInt16(const float* source, std::int16_t* dest, int samples, float scale) {
  ForEach(samples, [=](Index i) {
    const float value = source[i] * scale;
    // 32767.5 is excluded, as the tie would round to 32768, while -32768.5 rounds to -32768. A NaN
    // fails both comparisons. With a scale of 32768, an input of 1.0 no longer fits.
    const bool fits = value >= -32768.5f && value < 32767.5f;
    dest[i] = static_cast<std::int16_t>(RoundSmall(fits ? value : -32768.0f));
  });
}

void FloatToInt16Stereo(const float* source, std::int16_t* dest, int frames, float scale) {
  FloatToInt16(source, dest, 2 * frames, scale);
}

void DoubleToFixed32(double value, std::int32_t& high, std::uint32_t& low) {
  const long long fixed = std::llrint(value * 0x1p32);
  // The shift rounds down, so the fraction in low counts upwards for negative values too: -0.25
  // gives high -1 and low 0xC0000000. The rounded-down value must fit into 32 signed bits.
  high = static_cast<std::int32_t>(fixed >> 32);
  low = static_cast<std::uint32_t>(fixed);
}

}  // namespace meshlo
