/*
 * Implements arithmetic on whole arrays: elementwise operations, limits, ramps, reversal, a window
 * and reductions to a single value. The elementwise entries pass a lambda to Each, which runs it
 * for the indices from 0 and returns a size error if the count is negative. Several in-place
 * entries forward to the form with two buffers and pass the same pointer twice, which Each permits
 * because the buffers are then identical. The reductions go through Reduce and refuse a count
 * below 1, in which case they leave their results unwritten.
 */
#include <algorithm>
#include <cmath>

#include "bundle/signal/Entries.h"

#ifdef __x86_64__
// The system's mathematics library has vector versions of these functions, accurate to a few units in the last place.
extern "C" {
// Tells the compiler that a vector version exists for calls without a mask. Loops can use it only
// if they call the function for each element unconditionally, as the lambdas below do.
#define MESHLO_VECTOR_FORM __attribute__((simd("notinbranch")))
MESHLO_VECTOR_FORM double sin(double) noexcept;
MESHLO_VECTOR_FORM float expf(float) noexcept;
MESHLO_VECTOR_FORM float logf(float) noexcept;
MESHLO_VECTOR_FORM float log10f(float) noexcept;
MESHLO_VECTOR_FORM float atanf(float) noexcept;
MESHLO_VECTOR_FORM float atan2f(float, float) noexcept;
}
#endif

namespace meshlo {

MESHLO_VECTORIZED IppStatus ippsAdd_32f_I(const float* source, float* values, int count) {
  return Each(count, [=](int i) { values[i] += source[i]; });
}
MESHLO_VECTORIZED IppStatus ippsSub_32f_I(const float* source, float* values, int count) {
  return Each(count, [=](int i) { values[i] -= source[i]; });
}
MESHLO_VECTORIZED IppStatus ippsMul_32f(const float* a, const float* b, float* dest, int count) {
  return Each(count, [=](int i) { dest[i] = a[i] * b[i]; });
}
MESHLO_VECTORIZED IppStatus ippsMul_32f_I(const float* source, float* values, int count) {
  return Each(count, [=](int i) { values[i] *= source[i]; });
}
MESHLO_VECTORIZED IppStatus ippsAddC_32f(const float* source, float value, float* dest, int count) {
  return Each(count, [=](int i) { dest[i] = source[i] + value; });
}
// The constant is the minuend: with a value of 1, an element of 0.25 becomes 0.75.
MESHLO_VECTORIZED IppStatus ippsSubCRev_32f(const float* source, float value, float* dest, int count) {
  return Each(count, [=](int i) { dest[i] = value - source[i]; });
}
MESHLO_VECTORIZED IppStatus ippsMulC_32f(const float* source, float value, float* dest, int count) {
  return Each(count, [=](int i) { dest[i] = source[i] * value; });
}
// Adds to what dest already holds, so the caller must have filled it. With a value of 0.5, a
// source of 4 raises a dest of 1 to 3.
MESHLO_VECTORIZED IppStatus ippsAddProductC_32f(const float* source, float value, float* dest, int count) {
  return Each(count, [=](int i) { dest[i] += source[i] * value; });
}
IppStatus ippsAddC_32f_I(float value, float* values, int count) { return ippsAddC_32f(values, value, values, count); }
IppStatus ippsSubCRev_32f_I(float value, float* values, int count) {
  return ippsSubCRev_32f(values, value, values, count);
}
IppStatus ippsMulC_32f_I(float value, float* values, int count) { return ippsMulC_32f(values, value, values, count); }

MESHLO_VECTORIZED IppStatus ippsSqr_32f(const float* source, float* dest, int count) {
  return Each(count, [=](int i) { dest[i] = source[i] * source[i]; });
}
IppStatus ippsSqr_32f_I(float* values, int count) { return ippsSqr_32f(values, values, count); }
MESHLO_VECTORIZED IppStatus ippsOrC_32u_I(std::uint32_t value, std::uint32_t* values, int count) {
  return Each(count, [=](int i) { values[i] |= value; });
}
/// Rounds halves away from zero.
MESHLO_VECTORIZED IppStatus ippsRound_32f(const float* source, float* dest, int count) {
  return Each(count, [=](int i) {
    // For -2.5, the whole part is -2 and the distance 0.5, so the result is -2 - 1 = -3, while 2.4
    // stays at 2. Adding 0.5 before truncating would be wrong for the largest float below 0.5,
    // because that sum rounds up to 1.
    const float whole = std::trunc(source[i]);
    dest[i] = std::fabs(source[i] - whole) < 0.5f ? whole : whole + std::copysign(1.0f, source[i]);
  });
}

MESHLO_VECTORIZED IppStatus ippsExp_32f_A11(const float* source, float* dest, int count) {
  return Each(count, [=](int i) { dest[i] = ::expf(source[i]); });
}
IppStatus ippsExp_32f_I(float* values, int count) { return ippsExp_32f_A11(values, values, count); }
MESHLO_VECTORIZED IppStatus ippsLn_32f_A11(const float* source, float* dest, int count) {
  return Each(count, [=](int i) { dest[i] = ::logf(source[i]); });
}
MESHLO_VECTORIZED IppStatus ippsLog10_32f_A11(const float* source, float* dest, int count) {
  return Each(count, [=](int i) { dest[i] = ::log10f(source[i]); });
}
MESHLO_VECTORIZED IppStatus ippsSin_64f_A50(const double* source, double* dest, int count) {
  return Each(count, [=](int i) { dest[i] = ::sin(source[i]); });
}
MESHLO_VECTORIZED IppStatus ippsAtan_32f_A11(const float* source, float* dest, int count) {
  return Each(count, [=](int i) { dest[i] = ::atanf(source[i]); });
}
// The order of the arguments is y before x: y = 1 and x = 0 give a quarter turn, about 1.571.
MESHLO_VECTORIZED IppStatus ippsAtan2_32f_A21(const float* y, const float* x, float* dest, int count) {
  return Each(count, [=](int i) { dest[i] = ::atan2f(y[i], x[i]); });
}
MESHLO_VECTORIZED IppStatus ippsSqrt_32f_A21(const float* source, float* dest, int count) {
  return Each(count, [=](int i) { dest[i] = std::sqrt(source[i]); });
}
IppStatus ippsSqrt_32f_A11(const float* source, float* dest, int count) {
  return ippsSqrt_32f_A21(source, dest, count);
}

MESHLO_VECTORIZED IppStatus ippsPowerSpectr_32fc(const Ipp32fc* source, float* dest, int count) {
  return Each(count, [=](int i) { dest[i] = source[i].re * source[i].re + source[i].im * source[i].im; });
}
IppStatus ippsMagnitude_32fc(const Ipp32fc* source, float* dest, int count) {
  const IppStatus status = ippsPowerSpectr_32fc(source, dest, count);
  // The squares are kept in dest and replaced by their roots, so no other buffer is needed: 3 + 4i
  // gives 25 and then 5. An error of the first step is passed on and the roots are skipped.
  return status == ippStsNoErr ? ippsSqrt_32f_A21(dest, dest, count) : status;
}

MESHLO_VECTORIZED IppStatus ippsVectorSlope_32f(float* dest, int count, float offset, float slope) {
  // Each value comes from its index and not from its predecessor, so rounding errors do not add up
  // and the elements can be computed in parallel. An offset of 1 and a slope of 0.5 give 1, 1.5,
  // 2. A float represents each index exactly up to 16777216.
  return Each(count, [=](int i) { dest[i] = offset + slope * static_cast<float>(i); });
}
MESHLO_VECTORIZED IppStatus ippsVectorSlope_64f(double* dest, int count, double offset, double slope) {
  return Each(count, [=](int i) { dest[i] = offset + slope * i; });
}

// The level is a lower limit: with a level of 0, the values -3 and 2 become 0 and 2.
MESHLO_VECTORIZED IppStatus ippsThreshold_LT_32f_I(float* values, int count, float level) {
  return Each(count, [=](int i) { values[i] = values[i] < level ? level : values[i]; });
}
MESHLO_VECTORIZED IppStatus ippsThreshold_LT_64f_I(double* values, int count, double level) {
  return Each(count, [=](int i) { values[i] = values[i] < level ? level : values[i]; });
}
MESHLO_VECTORIZED IppStatus ippsThreshold_LT_32s_I(std::int32_t* values, int count, std::int32_t level) {
  return Each(count, [=](int i) { values[i] = values[i] < level ? level : values[i]; });
}
// The level is an upper limit: with a level of 1, the values 0.5 and 3 become 0.5 and 1.
MESHLO_VECTORIZED IppStatus ippsThreshold_GT_32f(const float* source, float* dest, int count, float level) {
  return Each(count, [=](int i) { dest[i] = source[i] > level ? level : source[i]; });
}
IppStatus ippsThreshold_GT_32f_I(float* values, int count, float level) {
  return ippsThreshold_GT_32f(values, values, count, level);
}
MESHLO_VECTORIZED IppStatus ippsThreshold_GT_32s_I(std::int32_t* values, int count, std::int32_t level) {
  return Each(count, [=](int i) { values[i] = values[i] > level ? level : values[i]; });
}

// The count must not be negative, because std::reverse needs a valid range. Zero leaves the array
// alone.
IppStatus ippsFlip_32f_I(float* values, int count) {
  std::reverse(values, values + count);
  return ippStsNoErr;
}
// Swaps whole complex numbers, so each keeps its real part before its imaginary part.
IppStatus ippsFlip_32fc_I(Ipp32fc* values, int count) {
  std::reverse(values, values + count);
  return ippStsNoErr;
}
IppStatus ippsFlip_16u_I(std::uint16_t* values, int count) {
  std::reverse(values, values + count);
  return ippStsNoErr;
}

IppStatus ippsWinKaiser_32f_I(float* values, int count, float alpha) {
  // Zero must be refused here, too, although Each accepts it: the middle would be -0.5, and the
  // Bessel function takes no negative argument.
  if (count < 1) return ippStsSizeErr;
  const double middle = (count - 1) / 2.0, top = std::cyl_bessel_i(0, std::fabs(alpha) * middle);
  return Each(count, [=](int i) {
    const double fromMiddle = i - middle;
    // The distance from the middle is at most `middle`, so the root's argument is not negative.
    // With 5 values, the middle is 2: the reach is 0 at both ends, where the factor is 1 / top,
    // and 2 at index 2, where the factor is 1. A single value is multiplied by 1.
    const double reach = std::sqrt(middle * middle - fromMiddle * fromMiddle);
    values[i] *= static_cast<float>(std::cyl_bessel_i(0, std::fabs(alpha) * reach) / top);
  });
}

namespace {

// A reduction computes several results in parallel and combines them at the end. A single chain of operations would not
// use the processor fully.
constexpr int Lanes = 16;

// Every lane begins with `start`, which therefore enters the result 16 times and must not change
// it. The operation must also allow the elements to be regrouped and reordered. Of 35 values, the
// first loop takes 32 in two rounds, the second adds the other 3 to lane 0, and the last one
// merges the lanes.
template <class Value, class Wide, class Op>
MESHLO_INLINE Wide Reduce(const Value* source, int count, Wide start, Op op) {
  Wide lanes[Lanes];
  std::fill_n(lanes, Lanes, start);
  int i = 0;
  for (; i + Lanes <= count; i += Lanes) {
    for (int k = 0; k < Lanes; ++k) lanes[k] = op(lanes[k], static_cast<Wide>(source[i + k]));
  }
  for (; i < count; ++i) lanes[0] = op(lanes[0], static_cast<Wide>(source[i]));
  for (int k = 1; k < Lanes; ++k) lanes[0] = op(lanes[0], lanes[k]);
  return lanes[0];
}

template <class Value>
MESHLO_INLINE Value Min(const Value* source, int count) {
  // The first element is a harmless start, because it is a candidate anyway. Reading it requires
  // at least one value.
  return Reduce(source, count, source[0], [](Value a, Value b) { return b < a ? b : a; });
}

template <class Value>
MESHLO_INLINE Value Max(const Value* source, int count) {
  return Reduce(source, count, source[0], [](Value a, Value b) { return b > a ? b : a; });
}

}  // namespace

MESHLO_VECTORIZED IppStatus ippsMax_16s(const std::int16_t* source, int count, std::int16_t* maximum) {
  if (count < 1) return ippStsSizeErr;
  *maximum = Max(source, count);
  return ippStsNoErr;
}
MESHLO_VECTORIZED IppStatus ippsMin_16s(const std::int16_t* source, int count, std::int16_t* minimum) {
  if (count < 1) return ippStsSizeErr;
  *minimum = Min(source, count);
  return ippStsNoErr;
}
MESHLO_VECTORIZED IppStatus ippsMinMax_16s(const std::int16_t* source, int count, std::int16_t* minimum,
                                           std::int16_t* maximum) {
  if (count < 1) return ippStsSizeErr;
  *minimum = Min(source, count);
  *maximum = Max(source, count);
  return ippStsNoErr;
}
MESHLO_VECTORIZED IppStatus ippsMinMax_32f(const float* source, int count, float* minimum, float* maximum) {
  if (count < 1) return ippStsSizeErr;
  *minimum = Min(source, count);
  *maximum = Max(source, count);
  return ippStsNoErr;
}
// Adds in double precision, because a float would lose small terms in a large sum: 16777216 + 1 is
// still 16777216 in a float. The result is rounded to a float only once, at the end.
MESHLO_VECTORIZED IppStatus ippsSum_32f(const float* source, int count, float* sum, IppHintAlgorithm) {
  if (count < 1) return ippStsSizeErr;
  *sum = static_cast<float>(Reduce(source, count, 0.0, [](double a, double b) { return a + b; }));
  return ippStsNoErr;
}

}  // namespace meshlo
