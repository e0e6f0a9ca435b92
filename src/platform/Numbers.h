#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "runtime/Exceptions.h"

namespace meshlo {

MESHLO_EXCEPTION(EDivByZero, Exception);

/// Between the byte order of the machine and the other one.
constexpr std::uint32_t SwapBytes32(std::uint32_t value) { return __builtin_bswap32(value); }

/// Halves go to the even neighbour. What is out of range stays a large number.
inline std::int32_t RoundToInt(double value) {
  return static_cast<std::int32_t>(std::lrint(std::clamp(value, -1e9, 1e9)));
}
/// 0 for what is no number or out of range.
inline std::int64_t RoundToInt64(double value) { return std::abs(value) < 0x1p63 ? std::llrint(value) : 0; }
/// Up to the next whole number. What an error in the last digits puts above a whole number stays with it.
inline std::int32_t RoundUpToInt(double value) { return RoundToInt(value + 0.49999999999999983); }

/// a * b / c without an overflow in between, cut toward zero. Raises EDivByZero when c is 0 or the result does not fit.
inline std::int64_t MulDiv64(std::int64_t a, std::int64_t b, std::int64_t c) {
  using Wide = __int128;
  const Wide result = c ? Wide(a) * b / c : 0;
  if (!c || result < std::numeric_limits<std::int64_t>::min() || result > std::numeric_limits<std::int64_t>::max())
    throw EDivByZero("Division by zero");
  return static_cast<std::int64_t>(result);
}

/// Computed in single precision, halves to the even neighbour.
inline std::int64_t ScaleInt(std::int32_t value, float factor) {
  return static_cast<std::int64_t>(std::nearbyint(static_cast<float>(value) * factor));
}

inline void SinCosDouble(double angle, double& sine, double& cosine) {
  sine = std::sin(angle);
  cosine = std::cos(angle);
}
inline double ArcTan2Double(double y, double x) { return std::atan2(y, x); }
/// NaN beyond -1 and 1.
inline double ArcSinDouble(double x) { return ArcTan2Double(x, std::sqrt(1 - x * x)); }

// Single precision over the library's double precision.

inline void SinCosSingle(float angle, float& sine, float& cosine) {
  sine = static_cast<float>(std::sin(double{angle}));
  cosine = static_cast<float>(std::cos(double{angle}));
}
inline float TanSingle(float x) { return static_cast<float>(std::tan(double{x})); }
inline float ArcTan2Single(float y, float x) { return static_cast<float>(ArcTan2Double(double{y}, double{x})); }
/// Cuts x + 0.5 toward zero, so that negative halves go up, too.
inline float RoundHalfUpSingle(float x) { return std::trunc(x + 0.5f); }

/// By repeated squaring; anything to the power of 0 is 1.
float IntPowerSingle(std::int32_t exponent, float base);
/// Whole positive exponents are exact for any base. A negative base gives NaN with all others.
float PowerSingle(float base, float exponent);

}  // namespace meshlo
