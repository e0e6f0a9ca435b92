/*
 * Moves, fills and converts arrays of samples and reports a status. The copy, zero and
 * interleaving entry points forward to templates that are shared between sample types, while
 * fills, byte swaps and sample conversions describe the work for one element and leave the loop to
 * Each. Conversions from float to integers go through ToInteger, so samples that are too large are
 * limited and do not wrap around.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "bundle/signal/Entries.h"

// Copies, fills, interleaving and sample formats.

namespace meshlo {

namespace {

template <class Value>
IppStatus Move(const Value* source, Value* dest, int count) {
  // A count of zero succeeds without touching the pointers. memmove allows overlapping ranges, for
  // the ippsCopy functions as well as for ippsMove.
  if (count < 0) return ippStsSizeErr;
  if (count > 0) std::memmove(dest, source, static_cast<std::size_t>(count) * sizeof(Value));
  return ippStsNoErr;
}

template <class Value>
IppStatus Zero(Value* dest, int count) {
  if (count < 0) return ippStsSizeErr;
  // All bits zero is 0 for the integers and +0.0 for IEEE floats.
  if (count > 0) std::memset(dest, 0, static_cast<std::size_t>(count) * sizeof(Value));
  return ippStsNoErr;
}

template <class Value>
IppStatus Interleave(const Value** source, int channels, int count, Value* dest) {
  // Writes one channel at a time into every `channels`-th slot: a0 a1 and b0 b1 become a0 b0 a1
  // b1. A count of zero or less copies nothing and returns ippStsNoErr.
  for (int c = 0; c < channels; ++c) {
    const Value* from = source[c];
    Value* to = dest + c;
    for (int i = 0; i < count; ++i, to += channels) *to = from[i];
  }
  return ippStsNoErr;
}

template <class Value>
IppStatus Deinterleave(const Value* source, int channels, int count, Value** dest) {
  // Channel c is read from positions c, c + channels and so on, which undoes Interleave. Each
  // `dest[c]` needs room for `count` values.
  for (int c = 0; c < channels; ++c) {
    const Value* from = source + c;
    Value* to = dest[c];
    for (int i = 0; i < count; ++i, from += channels) to[i] = *from;
  }
  return ippStsNoErr;
}

/// Scales by 2^-scale, rounds to nearest and limits the result to the integer range of Value.
template <class Value, int Bits = std::numeric_limits<Value>::digits>
MESHLO_INLINE std::int32_t ToInteger(double value, double factor) {
  constexpr double top = static_cast<double>((std::int64_t{1} << Bits) - 1);
  // In the default rounding mode ties go to the even number: 5 with a factor of 0.5 is 2.5 and
  // becomes 2.
  const double scaled = std::nearbyint(value * factor);
  // The limits come before the cast, since converting an out-of-range double to an integer is
  // undefined. For 16 bits, 40000 becomes 32767 and -40000 becomes -32768. NaN fails the first
  // comparison and becomes the upper limit.
  return static_cast<std::int32_t>(scaled < top ? (scaled > -top - 1 ? scaled : -top - 1) : top);
}

}  // namespace

IppStatus ippsCopy_8u(const std::uint8_t* source, std::uint8_t* dest, int count) { return Move(source, dest, count); }
IppStatus ippsCopy_32f(const float* source, float* dest, int count) { return Move(source, dest, count); }
IppStatus ippsCopy_64f(const double* source, double* dest, int count) { return Move(source, dest, count); }
IppStatus ippsCopy_32s(const std::int32_t* source, std::int32_t* dest, int count) { return Move(source, dest, count); }
IppStatus ippsMove_8u(const std::uint8_t* source, std::uint8_t* dest, int count) { return Move(source, dest, count); }
IppStatus ippsMove_32f(const float* source, float* dest, int count) { return Move(source, dest, count); }

IppStatus ippsZero_8u(std::uint8_t* dest, int count) { return Zero(dest, count); }
IppStatus ippsZero_32f(float* dest, int count) { return Zero(dest, count); }
IppStatus ippsZero_64f(double* dest, int count) { return Zero(dest, count); }
IppStatus ippsZero_32s(std::int32_t* dest, int count) { return Zero(dest, count); }

MESHLO_VECTORIZED IppStatus ippsSet_8u(std::uint8_t value, std::uint8_t* dest, int count) {
  return Each(count, [=](int i) { dest[i] = value; });
}
MESHLO_VECTORIZED IppStatus ippsSet_32s(std::int32_t value, std::int32_t* dest, int count) {
  return Each(count, [=](int i) { dest[i] = value; });
}
MESHLO_VECTORIZED IppStatus ippsSet_32f(float value, float* dest, int count) {
  return Each(count, [=](int i) { dest[i] = value; });
}
MESHLO_VECTORIZED IppStatus ippsSet_64s(std::int64_t value, std::int64_t* dest, int count) {
  return Each(count, [=](int i) { dest[i] = value; });
}

IppStatus ippsInterleave_16s(const std::int16_t** source, int channels, int count, std::int16_t* dest) {
  return Interleave(source, channels, count, dest);
}
IppStatus ippsInterleave_32f(const float** source, int channels, int count, float* dest) {
  return Interleave(source, channels, count, dest);
}
IppStatus ippsDeinterleave_16s(const std::int16_t* source, int channels, int count, std::int16_t** dest) {
  return Deinterleave(source, channels, count, dest);
}
IppStatus ippsDeinterleave_32f(const float* source, int channels, int count, float** dest) {
  return Deinterleave(source, channels, count, dest);
}
MESHLO_VECTORIZED IppStatus ippsCplxToReal_32fc(const Ipp32fc* source, float* real, float* imaginary, int count) {
  return Each(count, [=](int i) {
    real[i] = source[i].re;
    imaginary[i] = source[i].im;
  });
}
MESHLO_VECTORIZED IppStatus ippsRealToCplx_32f(const float* real, const float* imaginary, Ipp32fc* dest, int count) {
  return Each(count, [=](int i) {
    dest[i].re = real[i];
    dest[i].im = imaginary[i];
  });
}

MESHLO_VECTORIZED IppStatus ippsSwapBytes_16u_I(std::uint16_t* values, int count) {
  return Each(count, [=](int i) { values[i] = __builtin_bswap16(values[i]); });
}
MESHLO_VECTORIZED IppStatus ippsSwapBytes_32u_I(std::uint32_t* values, int count) {
  return Each(count, [=](int i) { values[i] = __builtin_bswap32(values[i]); });
}

MESHLO_VECTORIZED IppStatus ippsConvert_16s32f_Sfs(const std::int16_t* source, float* dest, int count, int scale) {
  // A positive scale divides: with 15, -32768 becomes -1 and 16384 becomes 0.5. A negative one
  // multiplies.
  const float factor = std::ldexp(1.0f, -scale);
  return Each(count, [=](int i) { dest[i] = static_cast<float>(source[i]) * factor; });
}
IppStatus ippsConvert_16s32f(const std::int16_t* source, float* dest, int count) {
  return ippsConvert_16s32f_Sfs(source, dest, count, 0);
}
MESHLO_VECTORIZED IppStatus ippsConvert_32s32f_Sfs(const std::int32_t* source, float* dest, int count, int scale) {
  const float factor = std::ldexp(1.0f, -scale);
  // A float has 24 significant bits, so large values are rounded: 16777217 becomes 16777216 at
  // scale 0.
  return Each(count, [=](int i) { dest[i] = static_cast<float>(source[i]) * factor; });
}
MESHLO_VECTORIZED IppStatus ippsConvert_32f32s_Sfs(const float* source, std::int32_t* dest, int count,
                                                   IppRoundMode mode, int scale) {
  const double factor = std::ldexp(1.0, -scale);
  // Truncation happens after scaling; ToInteger then gets a whole number and a factor of 1, and
  // just limits it. At scale 0, 2.7 becomes 2 and -2.7 becomes -2. Other modes round to nearest.
  if (mode == ippRndZero) {
    return Each(count, [=](int i) { dest[i] = ToInteger<std::int32_t>(std::trunc(source[i] * factor), 1); });
  }
  return Each(count, [=](int i) { dest[i] = ToInteger<std::int32_t>(source[i], factor); });
}
MESHLO_VECTORIZED IppStatus ippsConvert_32s16s_Sfs(const std::int32_t* source, std::int16_t* dest, int count,
                                                   int scale) {
  const double factor = std::ldexp(1.0, -scale);
  return Each(count, [=](int i) { dest[i] = static_cast<std::int16_t>(ToInteger<std::int16_t>(source[i], factor)); });
}
IppStatus ippsConvert_24s32f(const std::uint8_t* source, float* dest, int count) {
  return Each(count, [=](int i) {
    const std::uint8_t* bytes = source + 3 * static_cast<std::ptrdiff_t>(i);
    // The little-endian bytes go into the upper 24 bits, so that shifting down by 8 extends the
    // sign: FF FF FF becomes 0xFFFFFF00 and then -1. The result is not scaled, and a float holds
    // it exactly.
    const std::uint32_t top = bytes[0] << 8 | bytes[1] << 16 | static_cast<std::uint32_t>(bytes[2]) << 24;
    dest[i] = static_cast<float>(static_cast<std::int32_t>(top) >> 8);
  });
}
MESHLO_VECTORIZED IppStatus ippsConvert_32f24s_Sfs(const float* source, std::uint8_t* dest, int count, int scale) {
  constexpr int blockValues = 256;
  const double factor = std::ldexp(1.0, -scale);
  std::int32_t block[blockValues];
  for (int done = 0; done < count; done += blockValues) {
    const int size = std::min(blockValues, count - done);
    // Limits to -8388608 to 8388607, so the low three bytes hold the whole value; on a
    // little-endian processor they come first in memory. `block` is captured by reference, as
    // results written to a copy would be lost.
    Each(size, [=, &block](int i) { block[i] = ToInteger<std::int32_t, 23>(source[done + i], factor); });
    // The fourth byte of each value is overwritten by the next one.
    std::uint8_t* bytes = dest + 3 * static_cast<std::ptrdiff_t>(done);
    for (int i = 0; i < size - 1; ++i, bytes += 3) std::memcpy(bytes, &block[i], 4);
    // Four bytes here would write past the end of `dest` after the final value. `size` is at least
    // 1, because the outer loop runs only while values remain: 300 values make blocks of 256 and
    // 44.
    std::memcpy(bytes, &block[size - 1], 3);
  }
  return count >= 0 ? ippStsNoErr : ippStsSizeErr;
}

}  // namespace meshlo
