/*
 * Wraps IPP's FFT of real values in single and double precision. Init asks for the buffer sizes
 * and builds the tables in memory that the object owns. Forward and Inverse then choose between
 * the in-place and the out-of-place function. They need a successful Init with the matching
 * precision, because the spec of the other precision stays null.
 */
#include "dsp/FFT.h"

#include <bit>

#include "bindings/SignalLibrary.h"

namespace meshlo {

// Subtracting 1 keeps exact powers of two: 1024 gives bit_width(1023) = 10, and 1025 gives 11.
// Sizes of 2 or less, including 0 and negative ones, give 1.
int FFTOrder(std::int64_t size) { return size <= 2 ? 1 : std::bit_width(static_cast<std::uint64_t>(size - 1)); }

bool TFFT::Init(int order, IppHintAlgorithm hint, int flags, TFFTPrecision precision) {
  // The old specs point into specMemory_, which is about to be overwritten and perhaps
  // reallocated.
  spec_ = nullptr;
  doubleSpec_ = nullptr;
  const bool isDouble = precision == fpDouble;
  const auto getSize = isDouble ? ippsFFTGetSize_R_64f : ippsFFTGetSize_R_32f;
  int specSize = 0, initSize = 0, workSize = 0;
  if (getSize(order, flags, hint, &specSize, &initSize, &workSize) != ippStsNoErr) return false;
  specMemory_.assign(static_cast<std::size_t>(specSize), 0);
  work_.assign(static_cast<std::size_t>(workSize), 0);
  // Needed during initialization only, whereas specMemory_ must live as long as the spec.
  std::vector<std::uint8_t> initMemory(static_cast<std::size_t>(initSize));
  const IppStatus status =
      isDouble ? ippsFFTInit_R_64f(&doubleSpec_, order, flags, hint, specMemory_.data(), initMemory.data())
               : ippsFFTInit_R_32f(&spec_, order, flags, hint, specMemory_.data(), initMemory.data());
  if (status != ippStsNoErr) {
    spec_ = nullptr;
    doubleSpec_ = nullptr;
    return false;
  }
  order_ = order;
  return true;
}

IppStatus TFFT::Forward(const float* source, float* dest, std::uint8_t* work) {
  // The transform writes to the work buffer but just reads the spec, so calls with separate work
  // buffers do not disturb each other.
  if (!work) work = work_.data();
  return source == dest ? ippsFFTFwd_RToPack_32f_I(dest, spec_, work)
                        : ippsFFTFwd_RToPack_32f(source, dest, spec_, work);
}

IppStatus TFFT::Inverse(const float* source, float* dest, std::uint8_t* work) {
  if (!work) work = work_.data();
  return source == dest ? ippsFFTInv_PackToR_32f_I(dest, spec_, work)
                        : ippsFFTInv_PackToR_32f(source, dest, spec_, work);
}

IppStatus TFFT::Forward(const double* source, double* dest, std::uint8_t* work) {
  if (!work) work = work_.data();
  return source == dest ? ippsFFTFwd_RToPack_64f_I(dest, doubleSpec_, work)
                        : ippsFFTFwd_RToPack_64f(source, dest, doubleSpec_, work);
}

IppStatus TFFT::Inverse(const double* source, double* dest, std::uint8_t* work) {
  if (!work) work = work_.data();
  return source == dest ? ippsFFTInv_PackToR_64f_I(dest, doubleSpec_, work)
                        : ippsFFTInv_PackToR_64f(source, dest, doubleSpec_, work);
}

}  // namespace meshlo
