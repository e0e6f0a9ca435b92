/*
 * Shapes, clips, measures and repairs blocks of samples, keeping nothing between calls. The table
 * shapers turn each sample into a position in a table and read it there; four of the five also mix
 * in the dry sample. The stereo peaks compare the bits of magnitudes as integers: FindHighest
 * covers whole vectors, FoldSides reduces them to left and right, and PeakSides adds the rest.
 * PeakFiniteStereo learns from the same pass whether the buffer needs ZeroNonFinite.
 */
#include <algorithm>
#include <bit>
#include <cmath>

#include "dsp/KernelLoops.h"
#include "dsp/Kernels.h"

namespace meshlo {

namespace {

constexpr float Int16Scale = 1.0f / 32768;

/// Reads a table between entries `index` and the next.
template <class Entry>
MESHLO_INLINE float Interpolate(const Entry* table, int index, float fraction) {
  // Callers let the index reach last, so a table needs a readable entry at last + 1. Entries 10
  // and 20 with a fraction of 0.25 give 12.5.
  const auto entry = static_cast<float>(table[index]);
  return entry + (static_cast<float>(table[index + 1]) - entry) * fraction;
}

/// The entry of an odd-symmetric table at `position`, 0 where the position has no 32-bit index.
template <class Entry>
MESHLO_INLINE float LookUpOdd(const Entry* table, int last, double position) {
  // The comparison is negated so that a NaN fails it too; converting that, or a value beyond the
  // range of int, would be undefined.
  if (!(std::fabs(position) < 0x1p31)) return 0;
  // The cast cuts towards zero: -2.25 gives index -2 and fraction -0.25, and both are negated for
  // the table, as is the result. Between -1 and 0 the first branch runs with a negative fraction,
  // which is odd-symmetric as long as the table begins with 0.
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
    // A NaN fails the comparison and takes limit, so RoundSmall gets a value from 0 to limit
    // whatever comes in. The sign lost here returns by copysign below.
    const auto entry = static_cast<float>(table[RoundSmall(distance < limit ? distance : limit)]);
    dest[i] = source[i] * dry + std::copysign(1.0f, position) * entry * gain;
  });
}

void ShapeInt16BipolarInterp(const float* source, float* dest, int samples, const std::int16_t* table, int last,
                             float dry, float wet, float drive) {
  // Silence reads the middle of the table: with last = 256 and a drive of 1, -1 reads entry 0, 0
  // reads entry 128 and 0.5 reads entry 192.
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
    // Bits of non-negative floats rise in the same order as their values. Those of a NaN are above
    // every number, so it gets past this test, is counted as shaped and stays a NaN.
    if (Magnitude(buffer[i]) <= threshold) continue;
    const float over = std::fabs(buffer[i]) - params.Threshold;
    // At the threshold the exponential is 1, so the curve meets the untouched part without a step.
    // With Threshold 0.5, Range 0.5 and Rate 2, an input of 1 gives 0.5 + 0.5 * (1 - exp(-1)),
    // about 0.816.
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

/// The bits of a magnitude, 0 for a NaN. Unlike numbers, whole vectors of them have a largest one.
MESHLO_INLINE std::int32_t Level(float value) {
  const std::uint32_t bits = Magnitude(value);
  return static_cast<std::int32_t>(bits > Infinity ? 0 : bits);
}

}  // namespace

/// Values of a buffer as they lie there: their bits.
using Lanes [[gnu::vector_size(64)]] = std::int32_t;
using FewLanes [[gnu::vector_size(32)]] = std::int32_t;
using TwoLanes [[gnu::vector_size(8)]] = std::int32_t;
using TwoAnywhere [[gnu::aligned(4), gnu::may_alias]] = TwoLanes;

/// The largest magnitude that each lane meets, where NaNs are larger than all. Returns the first value that is left:
/// less than four whole vectors are not looked at.
template <class Vector>
MESHLO_INLINE Index FindHighest(const float* buffer, Index samples, Vector& peak) {
  using Anywhere [[gnu::aligned(4), gnu::may_alias]] = Vector;  // a template's argument comes without its attributes
  constexpr Index width = sizeof(Vector) / sizeof(float);
  const auto raise = [=](Vector& highest, Index i) {
    const Vector one = *reinterpret_cast<const Anywhere*>(buffer + i) & 0x7FFFFFFF;
    const Vector other = *reinterpret_cast<const Anywhere*>(buffer + i + width) & 0x7FFFFFFF;
    const Vector higher = one > other ? one : other;
    highest = higher > highest ? higher : highest;
  };
  Vector a = {}, b = {};  // so that neither waits for the other
  Index i = 0;
  // Each step is a multiple of an even width, so in a stereo buffer even lanes meet left samples
  // and odd lanes right ones. Of 100 samples, 16 lanes cover 64 in one round and leave 36 to the
  // caller.
  for (; i + 4 * width <= samples; i += 4 * width) {
    raise(a, i);
    raise(b, i + 2 * width);
  }
  peak = a > b ? a : b;
  return i;
}

MESHLO_VECTORIZED_WIDE void ZeroNonFinite(float* buffer, int samples) {
  Lanes peak;
  Index i = FindHighest(buffer, samples, peak);
  std::int32_t highest = 0;
  for (int lane = 0; lane < 16; ++lane) highest = std::max(highest, peak[lane]);
  // Magnitude and not Level, because a NaN has to show up here as a high value.
  for (; i < samples; ++i) highest = std::max(highest, static_cast<std::int32_t>(Magnitude(buffer[i])));
  // Hardly any buffer needs it, and looking is quicker than writing.
  if (highest < static_cast<std::int32_t>(Infinity)) return;
  ForEach(samples, [=](Index k) { buffer[k] = Magnitude(buffer[k]) < Infinity ? buffer[k] : 0; });
}

/// The highest values of the left and of the right lanes.
MESHLO_INLINE TwoLanes FoldSides(const FewLanes& peak) {
  // Lanes 4 apart belong to the same side, and so do lanes 2 apart, so each fold compares left
  // with left and right with right.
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

/// Reads whole vectors of that type.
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

/// Apart, so that the usual way has nothing to save and to restore.
[[gnu::noinline]] static TStereoPeak CleanAndPeakStereo(float* buffer, int frames) {
  // After this the second look finds nothing at or above Infinity, so the two functions do not
  // call each other again.
  ZeroNonFinite(buffer, 2 * frames);
  return PeakFiniteStereo(buffer, frames);
}

MESHLO_VECTORIZED_WIDE TStereoPeak PeakFiniteStereo(float* buffer, int frames) {
  // What was written a moment ago is still on its way to the cache, and a read that is wider than the writes waits for
  // it. That pays only in long blocks.
  constexpr int justWritten = 128;
  const Index samples = 2 * Index{frames};
  TwoLanes sides;
  if (frames <= justWritten) {
    sides = PeakSides<FewLanes>(buffer, samples);
  } else {
    sides = PeakSides<Lanes>(buffer, samples);
  }
  const bool finite = std::max(sides[0], sides[1]) < static_cast<std::int32_t>(Infinity);
  return finite ? std::bit_cast<TStereoPeak>(sides) : CleanAndPeakStereo(buffer, frames);
}

// Leaves the buffer as it is, so a NaN in it comes out as the peak of its side.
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
  constexpr int step = 1024;  // so that sound is found out early
  for (; samples > 0; buffer += step, samples -= step) {
    float peak;
    PeakMono(buffer, std::min(samples, step), peak);
    // A peak equal to the threshold is still silence, and so are NaNs, which PeakMono counts as 0.
    // An empty buffer is silent as well.
    if (peak > std::fabs(threshold)) return false;
  }
  return true;
}

MESHLO_VECTORIZED void MinBuffer(const float* source, float* dest, int samples) {
  ForEach(samples, [=](Index i) { dest[i] = source[i] < dest[i] ? source[i] : dest[i]; });
}

MESHLO_VECTORIZED void BufferTriangleWave(const float* source, float* dest, int samples, float k, float amplitude) {
  ForEach(samples, [=](Index i) {
    // Whole turns fall away: 0 gives the full amplitude, 0.25 half of it, 0.5 zero and 0.75 half
    // again. This holds from 0 up, as truncation leaves negative turns a negative fraction.
    const float turns = k * source[i];
    dest[i] = amplitude * std::fabs(2 * (turns - std::trunc(turns)) - 1);
  });
}

MESHLO_VECTORIZED void BufferBumpCurve(const float* source, float* dest, int samples) {
  ForEach(samples, [=](Index i) {
    const float x = source[i];
    // Touches 0 at x = 0 and x = 2 and reaches 1 between them at x = 1; 0.5 gives 2.25 * 0.25 =
    // 0.5625.
    dest[i] = (x - 2) * (x - 2) * (x * x);
  });
}

void BufferRiseCurve(float* buffer, int samples, float a, float b) {
  // The distance to 1 shrinks by the factor b with each sample: a = 1 and b = 0.5 give 0, 0.5,
  // 0.75. The caller's a stays unchanged, so it has to work out where a next block begins.
  for (int i = 0; i < samples; ++i, a *= b) buffer[i] = 1 - a;
}

}  // namespace meshlo
