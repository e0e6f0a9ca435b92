#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "runtime/Exceptions.h"

namespace meshlo {

MESHLO_EXCEPTION(EDivByZero, Exception);

/// Converts between little-endian and big-endian numbers.
constexpr std::uint32_t SwapBytes32(std::uint32_t value) { return __builtin_bswap32(value); }

/// Rounds to the nearest integer, and halves to the even one. Values below -1e9 or above 1e9 are limited to that range.
inline std::int32_t RoundToInt(double value) {
  return static_cast<std::int32_t>(std::lrint(std::clamp(value, -1e9, 1e9)));
}
/// The same for 64 bits, but returns 0 for NaN and for values that do not fit.
inline std::int64_t RoundToInt64(double value) { return std::abs(value) < 0x1p63 ? std::llrint(value) : 0; }
/// Rounds up to an integer. A value that is above an integer only because of a rounding error gives that integer.
inline std::int32_t RoundUpToInt(double value) { return RoundToInt(value + 0.49999999999999983); }

/// Returns a * b / c, truncated toward zero. The product cannot overflow. Throws EDivByZero if c is 0 or the result
/// does not fit.
inline std::int64_t MulDiv64(std::int64_t a, std::int64_t b, std::int64_t c) {
  using Wide = __int128;
  const Wide result = c ? Wide(a) * b / c : 0;
  if (!c || result < std::numeric_limits<std::int64_t>::min() || result > std::numeric_limits<std::int64_t>::max())
    throw EDivByZero("Division by zero");
  return static_cast<std::int64_t>(result);
}

/// Multiplies in single precision. Rounds to the nearest integer, and halves to the even one.
inline std::int64_t ScaleInt(std::int32_t value, float factor) {
  return static_cast<std::int64_t>(std::nearbyint(static_cast<float>(value) * factor));
}

inline void SinCosDouble(double angle, double& sine, double& cosine) {
  sine = std::sin(angle);
  cosine = std::cos(angle);
}
inline double ArcTan2Double(double y, double x) { return std::atan2(y, x); }
/// Returns NaN if x is below -1 or above 1.
inline double ArcSinDouble(double x) { return ArcTan2Double(x, std::sqrt(1 - x * x)); }

// Results in single precision, computed in double precision.

inline void SinCosSingle(float angle, float& sine, float& cosine) {
  sine = static_cast<float>(std::sin(double{angle}));
  cosine = static_cast<float>(std::cos(double{angle}));
}
inline float TanSingle(float x) { return static_cast<float>(std::tan(double{x})); }
inline float ArcTan2Single(float y, float x) { return static_cast<float>(ArcTan2Double(double{y}, double{x})); }
/// Truncates x + 0.5 toward zero. For negative numbers this is not the nearest integer: -1.7 gives -1.
inline float RoundHalfUpSingle(float x) { return static_cast<float>(std::trunc(double{x} + 0.5)); }

/// Returns `base` to the power of `exponent` by repeated squaring. Anything to the power of 0 is 1.
float IntPowerSingle(std::int32_t exponent, float base);
/// Positive integer exponents work for any base. With negative or fractional exponents, a negative base gives NaN.
float PowerSingle(float base, float exponent);

}  // namespace meshlo
