#include <fftw3.h>

#include <array>
#include <cmath>
#include <cstring>
#include <mutex>

#include "bundle/signal/Entries.h"

// Real transforms of 2^order values. The spectrum is packed into as many numbers as there are values: Re 0, Re 1, Im 1,
// Re 2, Im 2, ..., Re of the last bin.

namespace meshlo {

namespace {

constexpr int MaxOrder = 27;
constexpr std::size_t Alignment = 64;

template <class Value>
struct Fftw;

template <>
struct Fftw<float> {
  using Plan = fftwf_plan;
  using Complex = fftwf_complex;
  using Spec = IppsFFTSpec_R_32f;
  static constexpr auto PlanForward = fftwf_plan_dft_r2c_1d;
  static constexpr auto PlanInverse = fftwf_plan_dft_c2r_1d;
  static constexpr auto RunForward = fftwf_execute_dft_r2c;
  static constexpr auto RunInverse = fftwf_execute_dft_c2r;
  static constexpr auto Allocate = fftwf_malloc;
  static constexpr auto Free = fftwf_free;
};

template <>
struct Fftw<double> {
  using Plan = fftw_plan;
  using Complex = fftw_complex;
  using Spec = IppsFFTSpec_R_64f;
  static constexpr auto PlanForward = fftw_plan_dft_r2c_1d;
  static constexpr auto PlanInverse = fftw_plan_dft_c2r_1d;
  static constexpr auto RunForward = fftw_execute_dft_r2c;
  static constexpr auto RunInverse = fftw_execute_dft_c2r;
  static constexpr auto Allocate = fftw_malloc;
  static constexpr auto Free = fftw_free;
};

template <class Value>
struct Plans {
  typename Fftw<Value>::Plan Forward = nullptr, Inverse = nullptr;
};

/// The planner serves one thread at a time. Plans are shared by all transforms of a size and kept: callers free the
/// memory that refers to them without a word.
std::mutex planner;

template <class Value>
Plans<Value> PlansOf(int order) {
  static std::array<Plans<Value>, MaxOrder + 1> all;
  const std::scoped_lock lock(planner);
  Plans<Value>& plans = all[static_cast<std::size_t>(order)];
  if (!plans.Inverse) {
    const int size = 1 << order;
    void* work = Fftw<Value>::Allocate((static_cast<std::size_t>(size) + 2) * sizeof(Value));
    if (!work) return {};
    auto* values = static_cast<Value*>(work);
    auto* bins = static_cast<typename Fftw<Value>::Complex*>(work);
    plans.Forward = Fftw<Value>::PlanForward(size, values, bins, FFTW_ESTIMATE);
    plans.Inverse = Fftw<Value>::PlanInverse(size, bins, values, FFTW_ESTIMATE);
    Fftw<Value>::Free(work);
  }
  return plans;
}

template <class Value>
struct Transform {
  Plans<Value> Plan;
  int Size;
  Value ForwardScale, InverseScale;
};

template <class Value>
Transform<Value>& TransformIn(typename Fftw<Value>::Spec* spec) {
  return *reinterpret_cast<Transform<Value>*>(spec);
}

template <class Pointer>
Pointer Aligned(Pointer memory) {
  return reinterpret_cast<Pointer>((reinterpret_cast<std::uintptr_t>(memory) + Alignment - 1) & ~(Alignment - 1));
}

template <class Value>
IppStatus GetSize(int order, int flag, int* specSize, int* initSize, int* workSize) {
  if (order < 0 || order > MaxOrder) return ippStsBadArgErr;
  if (flag != IPP_FFT_DIV_FWD_BY_N && flag != IPP_FFT_DIV_INV_BY_N && flag != IPP_FFT_DIV_BY_SQRTN &&
      flag != IPP_FFT_NODIV_BY_ANY) {
    return ippStsBadArgErr;
  }
  *specSize = static_cast<int>(sizeof(Transform<Value>) + Alignment);
  *initSize = 0;
  *workSize = static_cast<int>(((std::size_t{1} << order) + 2) * sizeof(Value) + Alignment);
  return ippStsNoErr;
}

template <class Value>
IppStatus Init(typename Fftw<Value>::Spec** spec, int order, int flag, std::uint8_t* memory) {
  int unused;
  if (!spec || !memory) return ippStsNullPtrErr;
  if (const IppStatus status = GetSize<Value>(order, flag, &unused, &unused, &unused)) return status;
  const Plans<Value> plans = PlansOf<Value>(order);
  if (!plans.Inverse) return ippStsErr;
  const int size = 1 << order;
  const auto whole = static_cast<Value>(1.0 / size), root = static_cast<Value>(1.0 / std::sqrt(size));
  const Value common = flag == IPP_FFT_DIV_BY_SQRTN ? root : Value(1);
  *spec = reinterpret_cast<typename Fftw<Value>::Spec*>(Aligned(memory));
  TransformIn<Value>(*spec) = {plans, size, flag == IPP_FFT_DIV_FWD_BY_N ? whole : common,
                               flag == IPP_FFT_DIV_INV_BY_N ? whole : common};
  return ippStsNoErr;
}

template <class Value>
MESHLO_INLINE void CopyScaled(const Value* source, Value* dest, int count, Value scale) {
  if (scale == 1) {
    std::memcpy(dest, source, static_cast<std::size_t>(count) * sizeof(Value));
  } else {
    Each(count, [=](int i) { dest[i] = source[i] * scale; });
  }
}

template <class Value>
IppStatus Forward(const Value* source, Value* dest, const typename Fftw<Value>::Spec* spec, std::uint8_t* work) {
  if (!source || !dest || !spec || !work) return ippStsNullPtrErr;
  const auto& transform = *reinterpret_cast<const Transform<Value>*>(spec);
  auto* bins = reinterpret_cast<Value*>(Aligned(work));
  const int size = transform.Size;
  std::memcpy(bins, source, static_cast<std::size_t>(size) * sizeof(Value));
  Fftw<Value>::RunForward(transform.Plan.Forward, bins, reinterpret_cast<typename Fftw<Value>::Complex*>(bins));
  dest[0] = bins[0] * transform.ForwardScale;
  CopyScaled(bins + 2, dest + 1, size - 1, transform.ForwardScale);
  return ippStsNoErr;
}

template <class Value>
IppStatus Inverse(const Value* source, Value* dest, const typename Fftw<Value>::Spec* spec, std::uint8_t* work) {
  if (!source || !dest || !spec || !work) return ippStsNullPtrErr;
  const auto& transform = *reinterpret_cast<const Transform<Value>*>(spec);
  auto* bins = reinterpret_cast<Value*>(Aligned(work));
  const int size = transform.Size;
  bins[0] = source[0];
  bins[1] = 0;
  std::memcpy(bins + 2, source + 1, static_cast<std::size_t>(size - 1) * sizeof(Value));
  bins[size + 1] = 0;
  Fftw<Value>::RunInverse(transform.Plan.Inverse, reinterpret_cast<typename Fftw<Value>::Complex*>(bins), bins);
  CopyScaled(bins, dest, size, transform.InverseScale);
  return ippStsNoErr;
}

}  // namespace

IppStatus ippsFFTGetSize_R_32f(int order, int flag, IppHintAlgorithm, int* specSize, int* initSize, int* workSize) {
  return GetSize<float>(order, flag, specSize, initSize, workSize);
}
IppStatus ippsFFTGetSize_R_64f(int order, int flag, IppHintAlgorithm, int* specSize, int* initSize, int* workSize) {
  return GetSize<double>(order, flag, specSize, initSize, workSize);
}
IppStatus ippsFFTInit_R_32f(IppsFFTSpec_R_32f** spec, int order, int flag, IppHintAlgorithm, std::uint8_t* specMemory,
                            std::uint8_t*) {
  return Init<float>(spec, order, flag, specMemory);
}
IppStatus ippsFFTInit_R_64f(IppsFFTSpec_R_64f** spec, int order, int flag, IppHintAlgorithm, std::uint8_t* specMemory,
                            std::uint8_t*) {
  return Init<double>(spec, order, flag, specMemory);
}

IppStatus ippsFFTFwd_RToPack_32f(const float* source, float* dest, const IppsFFTSpec_R_32f* spec, std::uint8_t* work) {
  return Forward(source, dest, spec, work);
}
IppStatus ippsFFTFwd_RToPack_32f_I(float* values, const IppsFFTSpec_R_32f* spec, std::uint8_t* work) {
  return Forward(values, values, spec, work);
}
IppStatus ippsFFTInv_PackToR_32f(const float* source, float* dest, const IppsFFTSpec_R_32f* spec, std::uint8_t* work) {
  return Inverse(source, dest, spec, work);
}
IppStatus ippsFFTInv_PackToR_32f_I(float* values, const IppsFFTSpec_R_32f* spec, std::uint8_t* work) {
  return Inverse(values, values, spec, work);
}
IppStatus ippsFFTFwd_RToPack_64f(const double* source, double* dest, const IppsFFTSpec_R_64f* spec,
                                 std::uint8_t* work) {
  return Forward(source, dest, spec, work);
}
IppStatus ippsFFTFwd_RToPack_64f_I(double* values, const IppsFFTSpec_R_64f* spec, std::uint8_t* work) {
  return Forward(values, values, spec, work);
}
IppStatus ippsFFTInv_PackToR_64f(const double* source, double* dest, const IppsFFTSpec_R_64f* spec,
                                 std::uint8_t* work) {
  return Inverse(source, dest, spec, work);
}
IppStatus ippsFFTInv_PackToR_64f_I(double* values, const IppsFFTSpec_R_64f* spec, std::uint8_t* work) {
  return Inverse(values, values, spec, work);
}

/// Products of packed spectra. An even count has a last bin without imaginary part.
MESHLO_VECTORIZED IppStatus ippsMulPack_32f(const float* a, const float* b, float* dest, int count) {
  if (count < 1) return ippStsSizeErr;
  dest[0] = a[0] * b[0];
  if (count % 2 == 0) dest[count - 1] = a[count - 1] * b[count - 1];
  return Each((count - 1) / 2, [=](int i) {
    const int re = 2 * i + 1, im = re + 1;
    const float real = a[re] * b[re] - a[im] * b[im], imaginary = a[re] * b[im] + a[im] * b[re];
    dest[re] = real;
    dest[im] = imaginary;
  });
}

}  // namespace meshlo
