/*
 * Computes powers in double precision and narrows only the result, by repeated squaring or through
 * logarithms.
 */
#include "platform/Numbers.h"

#include <cstdlib>

namespace meshlo {

float IntPowerSingle(std::int32_t exponent, float base) {
  double result = 1, factor = base;
  // Widened first, because the absolute value of the lowest 32-bit exponent does not fit into 32
  // bits.
  for (std::uint32_t left = static_cast<std::uint32_t>(std::abs(static_cast<std::int64_t>(exponent))); left;
       left >>= 1) {
    if (left & 1) result *= factor;
    factor *= factor;
  }
  return static_cast<float>(exponent < 0 ? 1 / result : result);
}

float PowerSingle(float base, float exponent) {
  if (exponent == 0) return 1;
  if (base == 0 && exponent > 0) return 0;
  constexpr float maxIntegerExponent = 1 << 30;
  // Negative integers such as -2, which rounds to -1 here, fail this test and use logarithms.
  if (exponent == RoundHalfUpSingle(exponent) && exponent <= maxIntegerExponent)
    return IntPowerSingle(static_cast<std::int32_t>(exponent), base);
  return static_cast<float>(std::exp(std::log(static_cast<double>(base)) * exponent));
}

}  // namespace meshlo
