/*
 * Sets the rounding, exception masks and denormal handling of the calling thread's floating-point
 * units, and converts 80-bit numbers to double with integer operations alone. StartFloatingPoint
 * completes `sseControl`, which ResetSSEState later loads on whichever thread calls it. That
 * variable is not synchronized, so StartFloatingPoint must run before other threads use it.
 */
#include "platform/FloatingPoint.h"

#ifdef __x86_64__
#include <xmmintrin.h>
#else
#include <fenv.h>
#endif

#include <bit>
#include <cstring>

#include "platform/Processor.h"

namespace meshlo {
namespace {

constexpr std::uint32_t FlushToZero = 0x8000, MaskAllSse = 0x1F80, DenormalsAreZero = 0x0040;

// The rounding bits stay 0, which means to nearest. The value is 0x9F80, or 0x9FC0 once
// StartFloatingPoint has added DenormalsAreZero.
std::uint32_t sseControl = FlushToZero | MaskAllSse;

}  // namespace

#ifdef __x86_64__

void LoadFPUControl(FpuControlWord control) {
  const std::uint16_t word = control;
  asm volatile("fldcw %0" : : "m"(word));
}

void ResetFPUState() {
  // Check the state first, because clearing exceptions is much slower and rarely needed. This function runs before and
  // after each call of foreign code.
  constexpr std::uint16_t pendingExceptions = 0x80FF;
  std::uint16_t status = 0, control = 0;
  asm volatile("fnstsw %0" : "=a"(status));
  asm volatile("fnstcw %0" : "=m"(control));
  if (status & pendingExceptions) asm volatile("fnclex");
  // Loading the control word is skipped if it is already right, for the same reason as above.
  if (control != FpuRoundNearest) LoadFPUControl(FpuRoundNearest);
}

void SetFPURoundNearest() { LoadFPUControl(FpuRoundNearest); }
void SetFPURoundDown() { LoadFPUControl(FpuRoundDown); }

void ResetSSEState() { _mm_setcsr(sseControl); }
std::uint32_t SSEControlValue() { return sseControl; }

void MaskFloatingPointExceptions() {
  constexpr std::uint16_t maskAllFpu = 0x003F;
  std::uint16_t word = 0;
  asm volatile("fnstcw %0" : "=m"(word));
  word |= maskAllFpu;
  asm volatile("fldcw %0" : : "m"(word));
  _mm_setcsr(_mm_getcsr() | MaskAllSse);
}

#else

void LoadFPUControl(FpuControlWord) {}
void ResetFPUState() {}
void SetFPURoundNearest() {}
void SetFPURoundDown() {}

void ResetSSEState() { asm volatile("msr fpcr, %0" : : "r"(std::uint64_t{SSEControlValue()})); }
std::uint32_t SSEControlValue() { return 1 << 24; }  // flush to zero

void MaskFloatingPointExceptions() { ::fedisableexcept(FE_ALL_EXCEPT); }

#endif

bool StartFloatingPoint() {
  // The feature must be checked, because loading an unsupported bit into this register raises a
  // processor fault.
  if (HasCpuFeature(CpuSse) && HasCpuFeature(CpuDenormalsAreZero)) sseControl |= DenormalsAreZero;
  ResetSSEState();
  MaskFloatingPointExceptions();
  return true;
}

double ExtendedToDouble(const std::uint8_t (&value)[10]) {
  std::uint64_t significand = 0;
  std::uint16_t signAndExponent = 0;
  std::memcpy(&significand, value, sizeof significand);
  std::memcpy(&signAndExponent, value + sizeof significand, sizeof signAndExponent);
  const std::uint64_t sign = std::uint64_t(signAndExponent >> 15) << 63;
  int exponent = signAndExponent & 0x7FFF;

  constexpr std::uint64_t infinity = 0x7FF0000000000000, quiet = 0x0008000000000000, fraction = 0x000FFFFFFFFFFFFF;
  if (exponent == 0x7FFF) {
    // The shift drops the explicit integer bit. If nothing remains, the value is infinity;
    // otherwise it is NaN, which keeps its upper fraction bits and is made quiet.
    const bool number = significand << 1 == 0;
    return std::bit_cast<double>(sign | infinity | (number ? 0 : quiet | (significand >> 11 & fraction)));
  }
  if (significand == 0) return std::bit_cast<double>(sign);

  // Shift the number into the form 1.f * 2^exponent. Then round it once, to the 53 bits of a normal number, or to the
  // fewer bits of a subnormal one. If rounding overflows, the carry increments the exponent.
  const int shift = std::countl_zero(significand);
  significand <<= shift;
  // Exponent 0 has the same scale as 1. The rest replaces the bias 0x3FFF by 0x3FF.
  exponent = (exponent ? exponent : 1) - shift - 0x3FFF + 0x3FF;
  if (exponent >= 0x7FF) return std::bit_cast<double>(sign | infinity);
  // A normal number loses 11 of its 64 bits, a subnormal one more. Beyond 64, the value is less
  // than half of the smallest subnormal and becomes zero. At exactly 64, `kept` is set separately,
  // because shifting by the full width is undefined.
  const int drop = 11 + (exponent > 0 ? 0 : 1 - exponent);
  if (drop > 64) return std::bit_cast<double>(sign);
  const std::uint64_t kept = drop == 64 ? 0 : significand >> drop;
  const std::uint64_t rest = significand << (64 - drop), half = std::uint64_t(1) << 63;
  // Rounds to nearest, and a tie to the even neighbour.
  const std::uint64_t rounded = kept + (rest > half || (rest == half && (kept & 1)) ? 1 : 0);
  // The leading bit of `kept` adds 1 to the exponent, so one less is stored here. For 1.0, 0x3FE
  // plus that bit gives 0x3FF. A subnormal number lacks the bit and starts from 0.
  const std::uint64_t biased = exponent > 0 ? std::uint64_t(exponent - 1) << 52 : 0;
  return std::bit_cast<double>(sign | (biased + rounded));
}

}  // namespace meshlo
