/*
 * Computes real transforms in single and double precision and complex ones of any length, all with
 * FFTW. A caller asks for the memory sizes, lets Init write a small description into its own
 * memory, and passes that with a work buffer to each transform. Plans are made once per size under
 * a lock, kept in tables and shared; the transforms run them on other buffers without locking.
 * FFTW demands that those buffers are aligned as the planned ones and are likewise the same or
 * apart, which is why data often passes through the work buffer.
 */
#include <fftw3.h>

#include <array>
#include <cmath>
#include <cstring>
#include <map>
#include <mutex>

#include "bundle/signal/Entries.h"

// Real transforms of 2^order values. The spectrum is packed into as many numbers as there are values: Re 0, Re 1, Im 1,
// Re 2, Im 2, ..., Re of the last bin.

namespace meshlo {

namespace {

// The work size of a real transform still fits an int here: 2^27 doubles take 2^30 bytes and a
// little more. One order higher would need 2^31.
constexpr int MaxOrder = 27;
/// Up to here, transforms between two buffers are faster than those in place.
constexpr int MaxSeparateOrder = 14;
// In bytes. Callers' memory may start anywhere, so the sizes they are told include this much more
// for rounding up.
constexpr std::size_t Alignment = 64;

// Maps a value type to its FFTW functions and its spec type, so that one set of templates serves
// both precisions. Only the two specializations exist; another type does not compile.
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
  static constexpr auto AlignmentOf = fftwf_alignment_of;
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
  static constexpr auto AlignmentOf = fftw_alignment_of;
  static constexpr auto Allocate = fftw_malloc;
  static constexpr auto Free = fftw_free;
};

// Copies of these pointers lie in callers' memory, so a plan must not be destroyed while the
// program may still transform. Inverse is made second and is the one tested to see whether
// planning is done.
template <class Value>
struct Plans {
  typename Fftw<Value>::Plan Forward = nullptr, Inverse = nullptr;
};

/// The planner serves one thread at a time. Plans are shared by all transforms of a size and kept: callers free the
/// memory that refers to them without a word.
std::mutex planner;

/// For the bins of a transform or for its values, so that what follows is aligned, too.
template <class Value>
constexpr std::size_t RoomFor(int size) {
  // A transform of n real values has n / 2 + 1 complex bins, which are n + 2 numbers. For 16
  // floats that makes 18, rounded up to 32, as 16 floats fill one step of 64 bytes.
  constexpr std::size_t step = Alignment / sizeof(Value);
  return (static_cast<std::size_t>(size) + 2 + step - 1) / step * step;
}

template <class Value>
Plans<Value> PlansOf(int order) {
  static std::array<Plans<Value>, MaxOrder + 1> all;
  const std::scoped_lock lock(planner);
  // The order must have been checked against MaxOrder before, as Init does through GetSize.
  Plans<Value>& plans = all[static_cast<std::size_t>(order)];
  if (!plans.Inverse) {
    const int size = 1 << order;
    // With a distance of 0, values and bins are the same memory and FFTW plans in place. Such a
    // plan must also be run in place.
    const std::size_t apart = order <= MaxSeparateOrder ? RoomFor<Value>(size) : 0;
    void* work = Fftw<Value>::Allocate((RoomFor<Value>(size) + apart) * sizeof(Value));
    // The table's entry stays empty, so the next call tries again.
    if (!work) return {};
    auto* values = static_cast<Value*>(work);
    auto* bins = reinterpret_cast<typename Fftw<Value>::Complex*>(values + apart);
    plans.Forward = Fftw<Value>::PlanForward(size, values, bins, FFTW_ESTIMATE);
    plans.Inverse = Fftw<Value>::PlanInverse(size, bins, values, FFTW_ESTIMATE);
    // With FFTW_ESTIMATE, planning does not compute on the arrays, and each run brings its own, so
    // this memory is needed only for its alignment and layout.
    Fftw<Value>::Free(work);
  }
  return plans;
}

// What a spec really points to. It owns nothing, so callers can free its memory without a closing
// call.
template <class Value>
struct Transform {
  Plans<Value> Plan;
  int Size;
  Value ForwardScale, InverseScale;
  bool IsSeparate;
};

template <class Value>
Transform<Value>& TransformIn(typename Fftw<Value>::Spec* spec) {
  return *reinterpret_cast<Transform<Value>*>(spec);
}

/// A caller's buffer serves a transform without a copy when it is aligned as those that it was planned for.
template <class Value>
bool Serves(const Transform<Value>& transform, const Value* buffer) {
  // In-place plans cannot take the caller's buffer, since their values and bins must share one
  // address.
  return transform.IsSeparate && Fftw<Value>::AlignmentOf(const_cast<Value*>(buffer)) == 0;
}

template <class Pointer>
Pointer Aligned(Pointer memory) {
  // Rounds up to the next multiple of 64: address 100 becomes 128, and 128 stays.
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
  // Bins and values apart need two buffers, a transform in place needs one. For 1024 floats that
  // is 2 * 1040 * 4 + 64 = 8384 bytes.
  const std::size_t buffers = order <= MaxSeparateOrder ? 2 : 1;
  *workSize = static_cast<int>(buffers * RoomFor<Value>(1 << order) * sizeof(Value) + Alignment);
  return ippStsNoErr;
}

template <class Value>
IppStatus Init(typename Fftw<Value>::Spec** spec, int order, int flag, std::uint8_t* memory) {
  int unused;
  if (!spec || !memory) return ippStsNullPtrErr;
  // Called for its checks alone; the sizes are dropped.
  if (const IppStatus status = GetSize<Value>(order, flag, &unused, &unused, &unused)) return status;
  const Plans<Value> plans = PlansOf<Value>(order);
  if (!plans.Inverse) return ippStsErr;
  const int size = 1 << order;
  const auto whole = static_cast<Value>(1.0 / size), root = static_cast<Value>(1.0 / std::sqrt(size));
  // FFTW scales neither direction, so the flag's factor is applied while copying. For 16 values,
  // dividing by N gives 1/16 in one direction and 1 in the other; dividing by the root gives 1/4
  // in both.
  const Value common = flag == IPP_FFT_DIV_BY_SQRTN ? root : Value(1);
  *spec = reinterpret_cast<typename Fftw<Value>::Spec*>(Aligned(memory));
  // The description lies at the aligned address inside the caller's memory, so that memory must
  // outlive the spec.
  TransformIn<Value>(*spec) = {plans, size, flag == IPP_FFT_DIV_FWD_BY_N ? whole : common,
                               flag == IPP_FFT_DIV_INV_BY_N ? whole : common, order <= MaxSeparateOrder};
  return ippStsNoErr;
}

template <class Value>
MESHLO_INLINE void CopyScaled(const Value* source, Value* dest, int count, Value scale) {
  // memcpy needs buffers that are apart. Inverse calls this on one and the same buffer only with
  // another scale.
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
  const int size = transform.Size;
  auto* bins = reinterpret_cast<Value*>(Aligned(work));
  Value* values = const_cast<Value*>(source);  // which is only read
  if (!Serves(transform, source)) {
    // The copy goes behind the bins when the plan wants two buffers, and into the bins themselves
    // when it works in place.
    values = transform.IsSeparate ? bins + RoomFor<Value>(size) : bins;
    std::memcpy(values, source, static_cast<std::size_t>(size) * sizeof(Value));
  }
  Fftw<Value>::RunForward(transform.Plan.Forward, values, reinterpret_cast<typename Fftw<Value>::Complex*>(bins));
  // The imaginary parts of the first and the last bin are zero for real input and are left out.
  // With 8 values, bins holds 10 numbers: dest gets number 0 and then 2 to 8. As dest is written
  // only after the run, it may be the source.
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
  // Unpacks the spectrum and puts back the two zero imaginary parts. The copy is also needed
  // because FFTW's complex-to-real transform may overwrite its input, and the source must stay as
  // it was.
  bins[0] = source[0];
  bins[1] = 0;
  std::memcpy(bins + 2, source + 1, static_cast<std::size_t>(size - 1) * sizeof(Value));
  bins[size + 1] = 0;
  Value* values = transform.IsSeparate ? bins + RoomFor<Value>(size) : bins;
  // The source has been copied by now, so the result can go straight to dest even when both are
  // the same buffer.
  if (Serves(transform, dest)) values = dest;
  Fftw<Value>::RunInverse(transform.Plan.Inverse, reinterpret_cast<typename Fftw<Value>::Complex*>(bins), values);
  // Nothing is left to do when the result already lies in dest and needs no scaling.
  if (values != dest || transform.InverseScale != 1) CopyScaled(values, dest, size, transform.InverseScale);
  return ippStsNoErr;
}

/// A complex transform of any length, between two buffers.
struct AnyLength {
  fftwf_plan Forward = nullptr, Inverse = nullptr;
  int Length = 0;
};

AnyLength PlansOfLength(int length) {
  static std::map<int, AnyLength> all;
  const std::scoped_lock lock(planner);
  // Creates an empty entry for a new length. If planning fails, the next call for this length
  // tries again.
  AnyLength& plans = all[length];
  if (!plans.Inverse) {
    // A complex value is two floats, hence twice the length. The source takes the first half of
    // the memory and dest the second.
    const std::size_t room = RoomFor<float>(2 * length);
    auto* work = static_cast<float*>(fftwf_malloc(2 * room * sizeof(float)));
    if (!work) return {};
    auto* source = reinterpret_cast<fftwf_complex*>(work);
    auto* dest = reinterpret_cast<fftwf_complex*>(work + room);
    plans.Forward = fftwf_plan_dft_1d(length, source, dest, FFTW_FORWARD, FFTW_ESTIMATE);
    plans.Inverse = fftwf_plan_dft_1d(length, source, dest, FFTW_BACKWARD, FFTW_ESTIMATE);
    plans.Length = length;
    fftwf_free(work);
  }
  return plans;
}

// Serves both directions: the first argument names the member of AnyLength whose plan is run.
IppStatus Run(fftwf_plan AnyLength::*plan, const Ipp32fc* source, Ipp32fc* dest, const IppsDFTSpec_C_32fc* spec,
              std::uint8_t* work) {
  if (!source || !dest || !spec || !work) return ippStsNullPtrErr;
  const auto& plans = *reinterpret_cast<const AnyLength*>(spec);
  const std::size_t size = static_cast<std::size_t>(plans.Length) * sizeof(Ipp32fc);
  const auto aligned = [](const Ipp32fc* buffer) { return fftwf_alignment_of(const_cast<float*>(&buffer->re)) == 0; };
  auto* input = reinterpret_cast<fftwf_complex*>(const_cast<Ipp32fc*>(source));  // which is only read
  auto* output = reinterpret_cast<fftwf_complex*>(dest);
  auto* const spare = reinterpret_cast<float*>(Aligned(work));
  // The plans expect two buffers, so a transform of a buffer into itself reads from a copy.
  if (source == dest || !aligned(source)) {
    input = reinterpret_cast<fftwf_complex*>(spare);
    std::memcpy(input, source, size);
  }
  // The second half of the work buffer takes the result, which is copied to dest after the run.
  if (!aligned(dest)) output = reinterpret_cast<fftwf_complex*>(spare + RoomFor<float>(2 * plans.Length));
  fftwf_execute_dft(plans.*plan, input, output);
  if (!aligned(dest)) std::memcpy(dest, output, size);
  return ippStsNoErr;
}

}  // namespace

IppStatus ippsDFTGetSize_C_32fc(int length, int flag, IppHintAlgorithm, int* specSize, int* initSize, int* workSize) {
  // Only the flag without division is accepted, since Run does not scale. Forward and then inverse
  // over 5 values gives 5 times the input.
  if (length < 1 || length > 1 << MaxOrder || flag != IPP_FFT_NODIV_BY_ANY) return ippStsBadArgErr;
  *specSize = sizeof(AnyLength);
  *initSize = 0;
  *workSize = static_cast<int>(2 * RoomFor<float>(2 * length) * sizeof(float) + Alignment);
  return ippStsNoErr;
}
// Expects a length that the size function has accepted and does not check it again. The spec is
// used at the very address given.
IppStatus ippsDFTInit_C_32fc(int length, int, IppHintAlgorithm, IppsDFTSpec_C_32fc* spec, std::uint8_t*) {
  if (!spec) return ippStsNullPtrErr;
  const AnyLength plans = PlansOfLength(length);
  if (!plans.Inverse) return ippStsErr;
  *reinterpret_cast<AnyLength*>(spec) = plans;
  return ippStsNoErr;
}
IppStatus ippsDFTFwd_CToC_32fc(const Ipp32fc* source, Ipp32fc* dest, const IppsDFTSpec_C_32fc* spec,
                               std::uint8_t* work) {
  return Run(&AnyLength::Forward, source, dest, spec, work);
}
IppStatus ippsDFTInv_CToC_32fc(const Ipp32fc* source, Ipp32fc* dest, const IppsDFTSpec_C_32fc* spec,
                               std::uint8_t* work) {
  return Run(&AnyLength::Inverse, source, dest, spec, work);
}

IppStatus ippsFFTGetSize_R_32f(int order, int flag, IppHintAlgorithm, int* specSize, int* initSize, int* workSize) {
  return GetSize<float>(order, flag, specSize, initSize, workSize);
}
IppStatus ippsFFTGetSize_R_64f(int order, int flag, IppHintAlgorithm, int* specSize, int* initSize, int* workSize) {
  return GetSize<double>(order, flag, specSize, initSize, workSize);
}
// The last parameter goes unused, matching the init size of 0 that GetSize reports.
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
// The same buffer is source and dest, which Forward allows because it finishes the transform in
// the work buffer first.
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
  // The first number is the real part of bin 0 and has no partner.
  dest[0] = a[0] * b[0];
  if (count % 2 == 0) dest[count - 1] = a[count - 1] * b[count - 1];
  // The rest are pairs of real and imaginary parts. A count of 8 has 3 pairs at 1 to 6, and
  // numbers 0 and 7 stand alone; a count of 7 has the same pairs and no lone last one.
  return Each((count - 1) / 2, [=](int i) {
    const int re = 2 * i + 1, im = re + 1;
    // Both parts are computed before either is stored, so dest may be a or b.
    const float real = a[re] * b[re] - a[im] * b[im], imaginary = a[re] * b[im] + a[im] * b[re];
    dest[re] = real;
    dest[im] = imaginary;
  });
}

}  // namespace meshlo
