/*
 * Wraps the signal library's real transforms. Init() must succeed before Forward() or Inverse(),
 * which use the spec and work buffer it prepared.
 */
#include "dsp/FFT.h"

#include <bit>

#include "bindings/SignalLibrary.h"

namespace meshlo {

// The bit width of size - 1 rounds up: 1000 and 1024 give 10, 1025 gives 11.
int FFTOrder(std::int64_t size) { return size <= 2 ? 1 : std::bit_width(static_cast<std::uint64_t>(size - 1)); }

bool TFFT::Init(int order, IppHintAlgorithm hint, int flags) {
  spec_ = nullptr;
  int specSize = 0, initSize = 0, workSize = 0;
  if (ippsFFTGetSize_R_32f(order, flags, hint, &specSize, &initSize, &workSize) != ippStsNoErr) return false;
  // The spec lives inside this memory, so it must last as long as spec_ is used.
  specMemory_.assign(static_cast<std::size_t>(specSize), 0);
  work_.assign(static_cast<std::size_t>(workSize), 0);
  // Needed only during initialisation, hence local.
  std::vector<std::uint8_t> initMemory(static_cast<std::size_t>(initSize));
  if (ippsFFTInit_R_32f(&spec_, order, flags, hint, specMemory_.data(), initMemory.data()) != ippStsNoErr) {
    spec_ = nullptr;
    return false;
  }
  order_ = order;
  return true;
}

IppStatus TFFT::Forward(const float* source, float* dest, std::uint8_t* work) {
  if (!work) work = work_.data();
  // The library has a separate function for transforms in place.
  return source == dest ? ippsFFTFwd_RToPack_32f_I(dest, spec_, work)
                        : ippsFFTFwd_RToPack_32f(source, dest, spec_, work);
}

IppStatus TFFT::Inverse(const float* source, float* dest, std::uint8_t* work) {
  if (!work) work = work_.data();
  return source == dest ? ippsFFTInv_PackToR_32f_I(dest, spec_, work)
                        : ippsFFTInv_PackToR_32f(source, dest, spec_, work);
}

}  // namespace meshlo
