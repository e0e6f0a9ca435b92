/*
 * Provides real transforms of 2^order values and complex transforms of any length, computed by
 * FFTW. A caller first asks for the sizes, then lets an Init function fill a spec in its own
 * memory, and then runs transforms with that spec and a work buffer. Init copies pointers to plans
 * from tables that the whole process shares, and creates missing plans under a lock. Running a
 * transform takes no lock and writes only to the destination and the work buffer, so threads can
 * share a spec if each has its own work buffer.
 */
#include <fftw3.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <cstring>
#include <map>
#include <mutex>
#include <numbers>

#include "bundle/signal/Entries.h"

// Real transforms of 2^order values. The spectrum is packed into the same number of values:
// Re 0, Re 1, Im 1, Re 2, Im 2, ..., Re of the last bin.
//
// Short transforms treat each pair of values as a complex number, because FFTW is faster with these. Disentangle then
// computes the spectrum of the real values and writes it in packed form. Long transforms use FFTW's real transforms in
// place.

namespace meshlo {

namespace {

// For the real transforms, this keeps the work size within an int: order 27 in double precision
// needs slightly more than 2^30 bytes, and order 28 would exceed 2^31.
constexpr int MaxOrder = 27;
// Must be a power of two, because Aligned rounds addresses with a mask.
constexpr std::size_t Alignment = 64;

/// Returns whether transforms of this order treat pairs of values as complex numbers.
template <class Value>
constexpr bool UsesPairs(int order) {
  constexpr std::size_t max = 1 << 16;
  // The limit is in bytes, so it admits orders up to 14 for float (4 << 14 = 65536) and up to 13
  // for double. Order 0 is excluded because a single value forms no pair.
  return order > 0 && sizeof(Value) << order <= max;
}

// Maps a value type to FFTW's types and functions of the same precision, so that the templates
// below are written once for both.
template <class Value>
struct Fftw;

template <>
struct Fftw<float> {
  using Plan = fftwf_plan;
  using Complex = fftwf_complex;
  using Spec = IppsFFTSpec_R_32f;
  static constexpr auto PlanPairs = fftwf_plan_dft_1d;
  static constexpr auto PlanForward = fftwf_plan_dft_r2c_1d;
  static constexpr auto PlanInverse = fftwf_plan_dft_c2r_1d;
  static constexpr auto RunPairs = fftwf_execute_dft;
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
  static constexpr auto PlanPairs = fftw_plan_dft_1d;
  static constexpr auto PlanForward = fftw_plan_dft_r2c_1d;
  static constexpr auto PlanInverse = fftw_plan_dft_c2r_1d;
  static constexpr auto RunPairs = fftw_execute_dft;
  static constexpr auto RunForward = fftw_execute_dft_r2c;
  static constexpr auto RunInverse = fftw_execute_dft_c2r;
  static constexpr auto AlignmentOf = fftw_alignment_of;
  static constexpr auto Allocate = fftw_malloc;
  static constexpr auto Free = fftw_free;
};

template <class Value>
struct Plans {
  // Inverse is assigned last, so callers test it alone to learn whether the plans are complete.
  typename Fftw<Value>::Plan Forward = nullptr, Inverse = nullptr;
  std::complex<Value>* Twiddles = nullptr;  // only for transforms of pairs
};

/// Protects the plans, and FFTW's planner, which only one thread may use at a time. All transforms of a size share
/// their plans. These are never freed, because callers free the memory that refers to them without notice.
std::mutex planner;

/// Returns the number of values to reserve for the bins of a transform or for its values, so that the next buffer is
/// aligned, too.
template <class Value>
constexpr std::size_t RoomFor(int size) {
  // The 2 extra values are for the additional bin: size / 2 + 1 complex bins take size + 2 values.
  // The sum is then rounded up to whole steps. For 16 floats, the step is 16 and the room is (16 +
  // 2 + 15) / 16 * 16 = 32.
  constexpr std::size_t step = Alignment / sizeof(Value);
  return (static_cast<std::size_t>(size) + 2 + step - 1) / step * step;
}

template <class Value>
typename Fftw<Value>::Complex* AsComplex(Value* values) {
  return reinterpret_cast<typename Fftw<Value>::Complex*>(values);
}

/// Returns the factors for Disentangle.
template <class Value>
std::complex<Value>* MakeTwiddles(int size) {
  // Disentangle handles two bins with each factor, so a quarter of the size is enough. Size 2 has
  // no bins to convert but still gets an entry, because a pointer that is not null selects the
  // path for pairs.
  const int count = std::max(size / 4, 1);
  auto* twiddles = new std::complex<Value>[static_cast<std::size_t>(count)];
  for (int i = 0; i < count; ++i) {
    // Entry i belongs to bin i + 1, because bin 0 is handled separately. The factor is -i * e^(-i
    // * angle), stored as real and imaginary part. For size 8, the first angle is pi / 4 and both
    // parts are about -0.707.
    const double angle = 2 * std::numbers::pi * (i + 1) / size;
    twiddles[i] = {static_cast<Value>(-std::sin(angle)), static_cast<Value>(-std::cos(angle))};
  }
  return twiddles;
}

template <class Value>
Plans<Value> PlansOf(int order) {
  // Each value type has a table of its own, with one entry per order.
  static std::array<Plans<Value>, MaxOrder + 1> all;
  const std::scoped_lock lock(planner);
  Plans<Value>& plans = all[static_cast<std::size_t>(order)];
  // Null means that this order has not been planned yet or that planning failed, in which case the
  // next call tries again.
  if (!plans.Inverse) {
    const int size = 1 << order;
    const std::size_t room = RoomFor<Value>(size);
    auto* values = static_cast<Value*>(Fftw<Value>::Allocate(2 * room * sizeof(Value)));
    if (!values) return {};
    if (UsesPairs<Value>(order)) {
      // The two buffers differ, so these plans work only from one buffer to another. The callers
      // must keep to that when they run the plans.
      auto *source = AsComplex(values), *dest = AsComplex(values + room);
      plans.Twiddles = MakeTwiddles<Value>(size);
      // There are half as many complex numbers as real values. FFTW's complex plans preserve their
      // input by default, and ForwardInPairs relies on this when it passes the caller's source
      // directly.
      plans.Forward = Fftw<Value>::PlanPairs(size / 2, source, dest, FFTW_FORWARD, FFTW_ESTIMATE);
      plans.Inverse = Fftw<Value>::PlanPairs(size / 2, source, dest, FFTW_BACKWARD, FFTW_ESTIMATE);
    } else {
      // Both real plans work in place, so Forward and Inverse must pass the same buffer as input
      // and output.
      plans.Forward = Fftw<Value>::PlanForward(size, values, AsComplex(values), FFTW_ESTIMATE);
      plans.Inverse = Fftw<Value>::PlanInverse(size, AsComplex(values), values, FFTW_ESTIMATE);
    }
    // The buffer served only for planning. Transforms pass their own buffers to FFTW, which must
    // be aligned like this one.
    Fftw<Value>::Free(values);
  }
  return plans;
}

// The content of a spec. It refers to shared plans and owns nothing, so the caller can free the
// memory without further steps.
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

/// Returns whether a transform can use a caller's buffer directly. It must be aligned like the buffers for which the
/// transform was planned.
template <class Value>
bool IsAligned(const Value* buffer) {
  // FFTW returns 0 for addresses that are aligned like those from its own allocator. The cast only
  // satisfies the function's signature.
  return Fftw<Value>::AlignmentOf(const_cast<Value*>(buffer)) == 0;
}

template <class Pointer>
Pointer Aligned(Pointer memory) {
  // Rounds up to a multiple of 64: 0x1010 becomes 0x1040, and 0x1040 stays. The result can lie up
  // to 63 bytes further on, which is why the sizes reported to callers include another 64 bytes.
  return reinterpret_cast<Pointer>((reinterpret_cast<std::uintptr_t>(memory) + Alignment - 1) & ~(Alignment - 1));
}

template <class Value>
IppStatus GetSize(int order, int flag, int* specSize, int* initSize, int* workSize) {
  // The order must be checked before it is used as a shift and, in PlansOf, as an index.
  if (order < 0 || order > MaxOrder) return ippStsBadArgErr;
  if (flag != IPP_FFT_DIV_FWD_BY_N && flag != IPP_FFT_DIV_INV_BY_N && flag != IPP_FFT_DIV_BY_SQRTN &&
      flag != IPP_FFT_NODIV_BY_ANY) {
    return ippStsBadArgErr;
  }
  *specSize = static_cast<int>(sizeof(Transform<Value>) + Alignment);
  *initSize = 0;
  // Transforms of pairs need one buffer for the bins and another for values that the caller has
  // not aligned. The others work in a single buffer.
  const std::size_t buffers = UsesPairs<Value>(order) ? 2 : 1;
  *workSize = static_cast<int>(buffers * RoomFor<Value>(1 << order) * sizeof(Value) + Alignment);
  return ippStsNoErr;
}

template <class Value>
IppStatus Init(typename Fftw<Value>::Spec** spec, int order, int flag, std::uint8_t* memory) {
  int unused;
  if (!spec || !memory) return ippStsNullPtrErr;
  // Called only to check the order and the flag. The sizes are discarded.
  if (const IppStatus status = GetSize<Value>(order, flag, &unused, &unused, &unused)) return status;
  const Plans<Value> plans = PlansOf<Value>(order);
  if (!plans.Inverse) return ippStsErr;
  const int size = 1 << order;
  const auto whole = static_cast<Value>(1.0 / size), root = static_cast<Value>(1.0 / std::sqrt(size));
  // FFTW does not scale, so a transform and its inverse multiply the values by the size. For size
  // 8, the flags put 1/8 on one of the directions or about 0.354 on both, which restores the
  // values. Without division, both factors stay 1 and the result is 8 times the input.
  const Value common = flag == IPP_FFT_DIV_BY_SQRTN ? root : Value(1);
  *spec = reinterpret_cast<typename Fftw<Value>::Spec*>(Aligned(memory));
  TransformIn<Value>(*spec) = {plans, size, flag == IPP_FFT_DIV_FWD_BY_N ? whole : common,
                               flag == IPP_FFT_DIV_INV_BY_N ? whole : common};
  return ippStsNoErr;
}

template <class Value>
MESHLO_INLINE void CopyScaled(const Value* source, Value* dest, int count, Value scale) {
  // The copy needs buffers that do not overlap. The callers ensure this, because the source is
  // always in the work buffer.
  if (scale == 1) {
    std::memcpy(dest, source, static_cast<std::size_t>(count) * sizeof(Value));
  } else {
    Each(count, [=](int i) { dest[i] = source[i] * scale; });
  }
}

/// The indices of the values in a vector. A complex number takes two: its real and its imaginary part.
template <class Value>
using Places = std::make_integer_sequence<int, 32 / sizeof(Value)>;

/// Converts the spectrum of complex values to that of the real values in them (direction 1), or back (-1). Both spectra
/// have `count` bins after the first one. Each bin depends on two: the one at its own place and the one at the same
/// distance from the other end.
template <class Value, int... Place>
MESHLO_VECTORIZED void Disentangle(std::integer_sequence<int, Place...>, const Value* source, Value* dest, int count,
                                   const std::complex<Value>* twiddles, Value scale, Value direction) {
  using Vector [[gnu::vector_size(32)]] = Value;
  // The signs 1, -1, 1, -1, ...: multiplying by them negates the imaginary parts.
  constexpr Vector conjugate = {(Place % 2 ? Value(-1) : Value(1))...};
  // For double, the mask is 2 and the places 0 1 2 3 become 2 3 0 1. For float, it is 6 and they
  // become 6 7 4 5 2 3 0 1. The real part stays before the imaginary part.
  constexpr int reverse = sizeof...(Place) - 2;  // `Place ^ reverse` reverses the order of the complex numbers
  constexpr int atOnce = sizeof(Vector) / sizeof(std::complex<Value>);
  // Rounded up so that the middle bin of an odd count, which is its own mirror image, is included.
  // For size 16, the count is 7 and half is 4.
  const int half = (count + 1) / 2;
  int i = 0;
  for (; i + atOnce <= half; i += atOnce) {
    // With floats and a count of 7, the first round reads bins 0 to 3 and, as their mirror images,
    // bins 3 to 6. Bin 3 is then written twice, with the same result up to rounding.
    const int mirror = count - i - atOnce;
    Vector a, b, twiddle;
    std::memcpy(&a, source + 2 * i, sizeof a);
    std::memcpy(&b, source + 2 * mirror, sizeof b);
    std::memcpy(&twiddle, twiddles + i, sizeof twiddle);
    // Now each place of b holds the conjugate of the bin that mirrors the one in the same place of
    // a.
    b = __builtin_shufflevector(b, b, (Place ^ reverse)...) * conjugate;
    const Vector sum = a + b, difference = a - b;
    // A complex product, written with real operations: the real parts of the factors times the
    // difference, minus their imaginary parts times the difference with its parts swapped. The
    // signs at the end turn this into a subtraction for real parts and an addition for imaginary
    // ones. Direction -1 conjugates the factors, which reverses the conversion.
    const Vector rotated = __builtin_shufflevector(twiddle, twiddle, (Place & ~1)...) * difference -
                           __builtin_shufflevector(twiddle, twiddle, (Place | 1)...) *
                               __builtin_shufflevector(difference, difference, (Place ^ 1)...) *
                               (conjugate * direction);
    const Vector first = (sum + rotated) * scale;
    // The mirrored bin follows from the same sum and product, so each pair needs only one
    // multiplication by a factor. It is conjugated and then put back into its original order.
    Vector last = (sum - rotated) * (conjugate * scale);
    last = __builtin_shufflevector(last, last, (Place ^ reverse)...);
    std::memcpy(dest + 2 * i, &first, sizeof first);
    std::memcpy(dest + 2 * mirror, &last, sizeof last);
  }
  for (; i < half; ++i) {  // only in very short transforms
    using Complex = std::complex<Value>;
    const int mirror = count - i - 1;
    // The same calculation for one pair of bins, with b conjugated as it is loaded.
    const Complex a(source[2 * i], source[2 * i + 1]), b(source[2 * mirror], -source[2 * mirror + 1]);
    const Complex rotated = Complex(twiddles[i].real(), twiddles[i].imag() * direction) * (a - b);
    const Complex first = (a + b + rotated) * scale, last = std::conj(a + b - rotated) * scale;
    std::memcpy(dest + 2 * i, &first, sizeof first);
    std::memcpy(dest + 2 * mirror, &last, sizeof last);
  }
}

template <class Value>
void ForwardInPairs(const Transform<Value>& transform, const Value* source, Value* dest, Value* bins) {
  const int size = transform.Size;
  Value* values = const_cast<Value*>(source);  // only read
  // A plan may use instructions that need aligned memory, so other sources are copied to the
  // second part of the work buffer first.
  if (!IsAligned(source)) {
    values = bins + RoomFor<Value>(size);
    std::memcpy(values, source, static_cast<std::size_t>(size) * sizeof(Value));
  }
  Fftw<Value>::RunPairs(transform.Plan.Forward, AsComplex(values), AsComplex(bins));
  // Bin 0 of the pairs holds the sum of the values with even indices and, as imaginary part, that
  // of the odd ones. Their sum is the first bin and their difference the last. The values 1, 2, 3,
  // 4 give 4 and 6, hence 10 and -2.
  dest[0] = (bins[0] + bins[1]) * transform.ForwardScale;
  dest[size - 1] = (bins[0] - bins[1]) * transform.ForwardScale;
  // The scale is halved because Disentangle adds two bins without taking their mean.
  Disentangle(Places<Value>(), bins + 2, dest + 1, size / 2 - 1, transform.Plan.Twiddles, transform.ForwardScale / 2,
              Value(1));
}

template <class Value>
void InverseInPairs(const Transform<Value>& transform, const Value* source, Value* dest, Value* bins) {
  const int size = transform.Size;
  // Undoes the sum and difference of ForwardInPairs, but yields twice the original parts.
  bins[0] = (source[0] + source[size - 1]) * transform.InverseScale;
  bins[1] = (source[0] - source[size - 1]) * transform.InverseScale;
  // The scale is not halved here. The doubled bins and the inverse over size / 2 pairs together
  // multiply by the size, just as FFTW's real inverse does for long transforms.
  Disentangle(Places<Value>(), source + 1, bins + 2, size / 2 - 1, transform.Plan.Twiddles, transform.InverseScale,
              Value(-1));
  // The source has been read completely by now, so the result may go straight to dest even if both
  // are the same buffer.
  Value* values = IsAligned(dest) ? dest : bins + RoomFor<Value>(size);
  Fftw<Value>::RunPairs(transform.Plan.Inverse, AsComplex(bins), AsComplex(values));
  if (values != dest) std::memcpy(dest, values, static_cast<std::size_t>(size) * sizeof(Value));
}

template <class Value>
IppStatus Forward(const Value* source, Value* dest, const typename Fftw<Value>::Spec* spec, std::uint8_t* work) {
  if (!source || !dest || !spec || !work) return ippStsNullPtrErr;
  const auto& transform = *reinterpret_cast<const Transform<Value>*>(spec);
  const int size = transform.Size;
  auto* bins = reinterpret_cast<Value*>(Aligned(work));
  if (transform.Plan.Twiddles) {
    ForwardInPairs(transform, source, dest, bins);
    return ippStsNoErr;
  }
  // The plan overwrites its buffer, so it runs on a copy. This also preserves the source and
  // allows dest to be the same buffer.
  std::memcpy(bins, source, static_cast<std::size_t>(size) * sizeof(Value));
  Fftw<Value>::RunForward(transform.Plan.Forward, bins, AsComplex(bins));
  dest[0] = bins[0] * transform.ForwardScale;
  // Skips bins[1], the imaginary part of bin 0, which is zero for real input. For size 8, bins[2]
  // to bins[8] go to dest[1] to dest[7], and the last imaginary part, also zero, is left out.
  CopyScaled(bins + 2, dest + 1, size - 1, transform.ForwardScale);
  return ippStsNoErr;
}

template <class Value>
IppStatus Inverse(const Value* source, Value* dest, const typename Fftw<Value>::Spec* spec, std::uint8_t* work) {
  if (!source || !dest || !spec || !work) return ippStsNullPtrErr;
  const auto& transform = *reinterpret_cast<const Transform<Value>*>(spec);
  const int size = transform.Size;
  auto* bins = reinterpret_cast<Value*>(Aligned(work));
  if (transform.Plan.Twiddles) {
    InverseInPairs(transform, source, dest, bins);
    return ippStsNoErr;
  }
  bins[0] = source[0];
  // The packed form omits the imaginary parts of the first and the last bin. FFTW expects them in
  // place, so both are filled in with zeros.
  bins[1] = 0;
  std::memcpy(bins + 2, source + 1, static_cast<std::size_t>(size - 1) * sizeof(Value));
  bins[size + 1] = 0;
  Fftw<Value>::RunInverse(transform.Plan.Inverse, AsComplex(bins), bins);
  CopyScaled(bins, dest, size, transform.InverseScale);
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
  AnyLength& plans = all[length];
  if (!plans.Inverse) {
    // Twice the length, because each complex number takes two floats.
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

// The member pointer selects the direction. Source and dest must be the same buffer or must not
// overlap.
IppStatus Run(fftwf_plan AnyLength::*plan, const Ipp32fc* source, Ipp32fc* dest, const IppsDFTSpec_C_32fc* spec,
              std::uint8_t* work) {
  if (!source || !dest || !spec || !work) return ippStsNullPtrErr;
  const auto& plans = *reinterpret_cast<const AnyLength*>(spec);
  const std::size_t size = static_cast<std::size_t>(plans.Length) * sizeof(Ipp32fc);
  const auto aligned = [](const Ipp32fc* buffer) { return fftwf_alignment_of(const_cast<float*>(&buffer->re)) == 0; };
  auto* input = reinterpret_cast<fftwf_complex*>(const_cast<Ipp32fc*>(source));  // only read
  auto* output = reinterpret_cast<fftwf_complex*>(dest);
  auto* const spare = reinterpret_cast<float*>(Aligned(work));
  // The plans work only between different buffers, so a transform in place needs a copy of its
  // source even if that is aligned.
  if (source == dest || !aligned(source)) {
    input = reinterpret_cast<fftwf_complex*>(spare);
    std::memcpy(input, source, size);
  }
  // The output uses the second half of the work buffer, because the first may hold the copied
  // input at the same time.
  if (!aligned(dest)) output = reinterpret_cast<fftwf_complex*>(spare + RoomFor<float>(2 * plans.Length));
  fftwf_execute_dft(plans.*plan, input, output);
  if (!aligned(dest)) std::memcpy(dest, output, size);
  return ippStsNoErr;
}

}  // namespace

IppStatus ippsDFTGetSize_C_32fc(int length, int flag, IppHintAlgorithm, int* specSize, int* initSize, int* workSize) {
  // Run does not scale, so only the flag without division is accepted. A transform and its inverse
  // multiply the values by the length.
  if (length < 1 || length > 1 << MaxOrder || flag != IPP_FFT_NODIV_BY_ANY) return ippStsBadArgErr;
  *specSize = sizeof(AnyLength);
  *initSize = 0;
  *workSize = static_cast<int>(2 * RoomFor<float>(2 * length) * sizeof(float) + Alignment);
  return ippStsNoErr;
}
// The length must be one that ippsDFTGetSize_C_32fc accepts, since it is not checked again. The
// plans are stored at the given address itself, without rounding it up.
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
// The last argument is ignored, in keeping with the initialization size of 0 that GetSize reports.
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
// Works in place because Forward moves everything it needs into the work buffer before it writes
// to dest.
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

/// Multiplies packed spectra. If `count` is even, the last bin has no imaginary part.
MESHLO_VECTORIZED IppStatus ippsMulPack_32f(const float* a, const float* b, float* dest, int count) {
  if (count < 1) return ippStsSizeErr;
  dest[0] = a[0] * b[0];
  if (count % 2 == 0) dest[count - 1] = a[count - 1] * b[count - 1];
  // Counts the bins with two parts. For a count of 8, these are at 1 and 2, 3 and 4, 5 and 6, and
  // index 7 was handled above. For a count of 5, they are at 1 and 2, 3 and 4.
  return Each((count - 1) / 2, [=](int i) {
    const int re = 2 * i + 1, im = re + 1;
    // Both parts are computed before either is stored, so dest may be the same buffer as a or b.
    const float real = a[re] * b[re] - a[im] * b[im], imaginary = a[re] * b[im] + a[im] * b[re];
    dest[re] = real;
    dest[im] = imaginary;
  });
}

}  // namespace meshlo
