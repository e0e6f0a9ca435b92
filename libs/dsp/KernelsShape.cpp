#include <algorithm>
#include <bit>
#include <cmath>

#include "dsp/KernelLoops.h"
#include "dsp/Kernels.h"

namespace meshlo {

namespace {

constexpr float Int16Scale = 1.0f / 32768;

/// Interpolates between the entries `index` and `index + 1`.
template <class Entry>
MESHLO_INLINE float Interpolate(const Entry* table, int index, float fraction) {
  const auto entry = static_cast<float>(table[index]);
  return entry + (static_cast<float>(table[index + 1]) - entry) * fraction;
}

/// Returns the value of an odd-symmetric table at `position`, or 0 if the position does not fit into 32 bits.
template <class Entry>
MESHLO_INLINE float LookUpOdd(const Entry* table, int last, double position) {
  if (!(std::fabs(position) < 0x1p31)) return 0;
  const int index = static_cast<int>(position);
  const auto fraction = static_cast<float>(position - index);
  return index >= 0 ? Interpolate(table, std::min(index, last), fraction)
                    : -Interpolate(table, std::min(-index, last), -fraction);
}

}  // namespace

void ShapeInt16TableInterp(const float* source, float* dest, int samples, const std::int16_t* table, int last,
                           float dry, float wet, float drive) {
  const double scale = static_cast<double>(drive) * last;
  const float gain = wet * Int16Scale;
  ForEach(samples, [=](Index i) { dest[i] = source[i] * dry + LookUpOdd(table, last, source[i] * scale) * gain; });
}

void ShapeFloatTableInterp(const float* source, float* dest, int samples, const float* table, int last, float gain,
                           float drive) {
  const double scale = static_cast<double>(drive) * last;
  ForEach(samples, [=](Index i) { dest[i] = LookUpOdd(table, last, source[i] * scale) * gain; });
}

MESHLO_VECTORIZED void ShapeInt16Table(const float* source, float* dest, int samples, const std::int16_t* table,
                                       int last, float dry, float wet, float drive) {
  const auto limit = static_cast<float>(last);
  const float scale = drive * limit, gain = wet * Int16Scale;
  ForEach(samples, [=](Index i) {
    const float position = source[i] * scale, distance = std::fabs(position);
    const auto entry = static_cast<float>(table[RoundSmall(distance < limit ? distance : limit)]);
    dest[i] = source[i] * dry + std::copysign(1.0f, position) * entry * gain;
  });
}

void ShapeInt16BipolarInterp(const float* source, float* dest, int samples, const std::int16_t* table, int last,
                             float dry, float wet, float drive) {
  const double half = 0.5 * last, scale = drive * half;
  const float gain = wet * Int16Scale;
  ForEach(samples, [=](Index i) {
    const double position = source[i] * scale + half;
    const auto fraction = static_cast<float>(position - std::trunc(position));
    const int index = position > 0 ? static_cast<int>(position < last ? position : last) : 0;
    dest[i] = source[i] * dry + Interpolate(table, index, fraction) * gain;
  });
}

MESHLO_VECTORIZED void ShapeInt16Bipolar(const float* source, float* dest, int samples, const std::int16_t* table,
                                         int last, float dry, float wet, float drive) {
  const auto limit = static_cast<float>(last);
  const float half = 0.5f * limit, scale = drive * half, gain = wet * Int16Scale;
  ForEach(samples, [=](Index i) {
    const float position = source[i] * scale + half;
    const int index = RoundSmall(position > 0 ? (position < limit ? position : limit) : 0.0f);
    dest[i] = source[i] * dry + static_cast<float>(table[index]) * gain;
  });
}

int SoftClip(float* buffer, int samples, const TSoftClipParams& params) {
  const std::uint32_t threshold = Magnitude(params.Threshold);
  int shaped = 0;
  for (int i = 0; i < samples; ++i) {
    if (Magnitude(buffer[i]) <= threshold) continue;
    const float over = std::fabs(buffer[i]) - params.Threshold;
    buffer[i] = std::copysign(params.Threshold + params.Range * (1 - std::exp(-params.Rate * over)), buffer[i]);
    ++shaped;
  }
  return shaped;
}

MESHLO_VECTORIZED void ClipMagnitude(float* buffer, int samples, float limit) {
  ForEach(samples, [=](Index i) {
    buffer[i] = std::copysign(std::fabs(buffer[i]) <= limit ? std::fabs(buffer[i]) : limit, buffer[i]);
  });
}

MESHLO_VECTORIZED void FlushDenormalsFloat(float* buffer, int count) {
  ForEach(count, [=](Index i) { buffer[i] = std::fabs(buffer[i]) < DenormalLimit ? 0 : buffer[i]; });
}

MESHLO_VECTORIZED void FlushDenormalsDouble(double* buffer, int count) {
  ForEach(count, [=](Index i) { buffer[i] = std::fabs(buffer[i]) < DenormalLimit ? 0 : buffer[i]; });
}

namespace {

constexpr std::uint32_t Infinity = 0x7F800000;

/// Returns the bits of a magnitude, or 0 for a NaN. Unlike that of floats, the maximum of these integers can be
/// vectorized.
MESHLO_INLINE std::int32_t Level(float value) {
  const std::uint32_t bits = Magnitude(value);
  return static_cast<std::int32_t>(bits > Infinity ? 0 : bits);
}

}  // namespace

/// Vectors of the bits of consecutive values in a buffer.
using Lanes [[gnu::vector_size(64)]] = std::int32_t;
using FewLanes [[gnu::vector_size(32)]] = std::int32_t;
using TwoLanes [[gnu::vector_size(8)]] = std::int32_t;
using TwoAnywhere [[gnu::aligned(4), gnu::may_alias]] = TwoLanes;

/// Finds the largest magnitude in each lane, with NaNs above all numbers. Returns the index of the first value that was
/// not read: what remains is shorter than four vectors.
template <class Vector>
MESHLO_INLINE Index FindHighest(const float* buffer, Index samples, Vector& peak) {
  using Anywhere [[gnu::aligned(4), gnu::may_alias]] = Vector;  // template arguments lose their attributes
  constexpr Index width = sizeof(Vector) / sizeof(float);
  const auto raise = [=](Vector& highest, Index i) {
    const Vector one = *reinterpret_cast<const Anywhere*>(buffer + i) & 0x7FFFFFFF;
    const Vector other = *reinterpret_cast<const Anywhere*>(buffer + i + width) & 0x7FFFFFFF;
    const Vector higher = one > other ? one : other;
    highest = higher > highest ? higher : highest;
  };
  Vector a = {}, b = {};  // two of them, so that neither has to wait for the other
  Index i = 0;
  for (; i + 4 * width <= samples; i += 4 * width) {
    raise(a, i);
    raise(b, i + 2 * width);
  }
  peak = a > b ? a : b;
  return i;
}

MESHLO_VECTORIZED_WIDE void ZeroNonFinite(float* buffer, std::int64_t samples) {
  Lanes peak;
  Index i = FindHighest(buffer, samples, peak);
  std::int32_t highest = 0;
  for (int lane = 0; lane < 16; ++lane) highest = std::max(highest, peak[lane]);
  for (; i < samples; ++i) highest = std::max(highest, static_cast<std::int32_t>(Magnitude(buffer[i])));
  // Hardly any buffer needs a change, and reading is quicker than writing.
  if (highest < static_cast<std::int32_t>(Infinity)) return;
  ForEach(samples, [=](Index k) { buffer[k] = Magnitude(buffer[k]) < Infinity ? buffer[k] : 0; });
}

/// Returns the highest values of the even (left) and of the odd (right) lanes.
MESHLO_INLINE TwoLanes FoldSides(const FewLanes& peak) {
  const auto low = __builtin_shufflevector(peak, peak, 0, 1, 2, 3),
             high = __builtin_shufflevector(peak, peak, 4, 5, 6, 7);
  const auto four = low > high ? low : high;
  const auto left = __builtin_shufflevector(four, four, 0, 1), right = __builtin_shufflevector(four, four, 2, 3);
  return left > right ? left : right;
}

MESHLO_INLINE TwoLanes FoldSides(const Lanes& peak) {
  const FewLanes low = __builtin_shufflevector(peak, peak, 0, 1, 2, 3, 4, 5, 6, 7);
  const FewLanes high = __builtin_shufflevector(peak, peak, 8, 9, 10, 11, 12, 13, 14, 15);
  return FoldSides(low > high ? low : high);
}

/// Returns the bits of the largest magnitudes of both channels. `Vector`: the type in which the buffer is read.
template <class Vector>
MESHLO_INLINE TwoLanes PeakSides(const float* buffer, Index samples) {
  Vector peak;
  Index i = FindHighest(buffer, samples, peak);
  TwoLanes sides = FoldSides(peak);
  for (; i < samples; i += 2) {
    const TwoLanes frame = *reinterpret_cast<const TwoAnywhere*>(buffer + i) & 0x7FFFFFFF;
    sides = frame > sides ? frame : sides;
  }
  return sides;
}

/// A separate function, so that the usual path has no registers to save and restore.
[[gnu::noinline]] static TStereoPeak CleanAndPeakStereo(float* buffer, int frames) {
  ZeroNonFinite(buffer, 2 * frames);
  return PeakFiniteStereo(buffer, frames);
}

MESHLO_VECTORIZED_WIDE TStereoPeak PeakFiniteStereo(float* buffer, int frames) {
  // Values that were written a moment ago may not have reached the cache yet, and a read that is wider than these
  // writes has to wait for them. Wide reads are therefore worth it only in long blocks.
  constexpr int shortBlock = 128;
  const Index samples = 2 * Index{frames};
  TwoLanes sides;
  if (frames <= shortBlock) {
    sides = PeakSides<FewLanes>(buffer, samples);
  } else {
    sides = PeakSides<Lanes>(buffer, samples);
  }
  const bool finite = std::max(sides[0], sides[1]) < static_cast<std::int32_t>(Infinity);
  return finite ? std::bit_cast<TStereoPeak>(sides) : CleanAndPeakStereo(buffer, frames);
}

MESHLO_VECTORIZED void PeakStereo(const float* buffer, int frames, float& left, float& right) {
  const auto peak = std::bit_cast<TStereoPeak>(PeakSides<FewLanes>(buffer, 2 * Index{frames}));
  left = peak.Left;
  right = peak.Right;
}

MESHLO_VECTORIZED void PeakMono(const float* buffer, int samples, float& peak) {
  std::int32_t bits = 0;
  for (int i = 0; i < samples; ++i) bits = std::max(bits, Level(buffer[i]));
  peak = std::bit_cast<float>(bits);
}

bool IsSilent(const float* buffer, int samples, float threshold) {
  constexpr int step = 1024;  // small enough to stop soon after the first sound
  for (; samples > 0; buffer += step, samples -= step) {
    float peak;
    PeakMono(buffer, std::min(samples, step), peak);
    if (peak > std::fabs(threshold)) return false;
  }
  return true;
}

MESHLO_VECTORIZED void MinBuffer(const float* source, float* dest, int samples) {
  ForEach(samples, [=](Index i) { dest[i] = source[i] < dest[i] ? source[i] : dest[i]; });
}

MESHLO_VECTORIZED void BufferTriangleWave(const float* source, float* dest, int samples, float k, float amplitude) {
  ForEach(samples, [=](Index i) {
    const float turns = k * source[i];
    dest[i] = amplitude * std::fabs(2 * (turns - std::trunc(turns)) - 1);
  });
}

MESHLO_VECTORIZED void BufferBumpCurve(const float* source, float* dest, int samples) {
  ForEach(samples, [=](Index i) {
    const float x = source[i];
    dest[i] = (x - 2) * (x - 2) * (x * x);
  });
}

void BufferRiseCurve(float* buffer, int samples, float a, float b) {
  for (int i = 0; i < samples; ++i, a *= b) buffer[i] = 1 - a;
}

}  // namespace meshlo
