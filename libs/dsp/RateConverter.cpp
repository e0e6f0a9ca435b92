/*
 * Resamples by multiplying spectra: Convert transforms a block at the source length, applies the
 * filter's response, and transforms the product back at the result length. Init picks the lengths,
 * allocates the buffers and has Design compute the response, so it must succeed before Convert is
 * called. frames_ and spectrum_ swap roles during a conversion, so both have room for the longer
 * of the two lengths. The transform treats a block as periodic, which spoils its ends; the margins
 * cover these.
 */
#include "dsp/RateConverter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "bindings/SignalLibrary.h"
#include "platform/Vectorized.h"

namespace meshlo {
namespace {

constexpr double Pi = std::numbers::pi;
constexpr double Attenuation = 120;  // dB, for frequencies that do not fit the new rate

// The gains are real, so the signals in the real and imaginary parts do not mix.
MESHLO_VECTORIZED void Shape(const Ipp32fc* source, const float* response, Ipp32fc* dest, int count) {
  for (int i = 0; i < count; ++i) dest[i] = {source[i].re * response[i], source[i].im * response[i]};
}
// Negative frequencies lie backwards from the end of a spectrum. Counting starts at 1, as bin 0
// has no mirror image.
MESHLO_VECTORIZED void ShapeMirrored(const Ipp32fc* sourceEnd, const float* response, Ipp32fc* destEnd, int count) {
  for (int i = 1; i < count; ++i) destEnd[-i] = {sourceEnd[-i].re * response[i], sourceEnd[-i].im * response[i]};
}

}  // namespace

bool TRateConverter::TTransform::Init(int length) {
  if (!ippsDFTInit_C_32fc) return false;
  constexpr IppFftFlag flag = IPP_FFT_NODIV_BY_ANY;
  int specSize = 0, initSize = 0, workSize = 0;
  if (ippsDFTGetSize_C_32fc(length, flag, ippAlgHintNone, &specSize, &initSize, &workSize) != ippStsNoErr) return false;
  spec_.resize(static_cast<std::size_t>(specSize));
  work_ = std::make_unique_for_overwrite<std::uint8_t[]>(static_cast<std::size_t>(workSize));
  std::vector<std::uint8_t> initMemory(static_cast<std::size_t>(initSize));
  length_ = length;
  return ippsDFTInit_C_32fc(length, flag, ippAlgHintNone, Spec(), initMemory.data()) == ippStsNoErr;
}

void TRateConverter::TTransform::Forward(const Ipp32fc* source, Ipp32fc* dest) {
  ippsDFTFwd_CToC_32fc(source, dest, Spec(), work_.get());
}

void TRateConverter::TTransform::Inverse(const Ipp32fc* source, Ipp32fc* dest) {
  ippsDFTInv_CToC_32fc(source, dest, Spec(), work_.get());
}

bool TRateConverter::Init(std::int64_t from, std::int64_t to, int reach) {
  constexpr std::int64_t shortest = 4096, longest = 1 << 20;
  const double ratio = static_cast<double>(to) / static_cast<double>(from);
  const double sourceReach = std::ceil(reach / std::min(ratio, 1.0));
  if (from > longest || to > longest || sourceReach > longest) return false;
  // All lengths are multiples of `from` and `to`, so that each block begins on a frame of both rates.
  const std::int64_t margin = (static_cast<std::int64_t>(sourceReach) + from - 1) / from;
  // At least 8 margins per block keep the two discarded ones within a quarter of it. From 160 to
  // 147 with a reach of 64, `margin` is 1 and `units` becomes 32: 5120 frames turn into 4704, of
  // which 4410 are results.
  std::int64_t units = 4;
  while (units < 8 * margin || units * from < shortest) units *= 2;
  if (units * std::max(from, to) > longest) return false;
  if (!source_.Init(static_cast<int>(units * from)) || !result_.Init(static_cast<int>(units * to))) return false;
  sourceMargin_ = static_cast<int>(margin * from);
  resultMargin_ = static_cast<int>(margin * to);

  frames_.assign(static_cast<std::size_t>(std::max(source_.Length(), result_.Length())), {});
  spectrum_ = frames_;
  // With a window of this attenuation, the filter needs this fraction of the band to go from passing to blocking.
  const double transition = (Attenuation - 8) / (2.285 * 2 * reach * Pi);
  // Lowering the cutoff by half the transition lets full blocking begin where the lower band ends.
  // When the rate rises, a reach of 64 gives a transition of about 0.122 and a cutoff of 0.939.
  Design(std::min(ratio, 1.0) * (1 - transition / 2), static_cast<int>(sourceReach));
  return true;
}

/// Computes the response of a sinc under a Kaiser window. `cutoff`: as a fraction of the band.
void TRateConverter::Design(double cutoff, int reach) {
  const double beta = 0.1102 * (Attenuation - 8.7);
  double sum = 0;
  std::vector<double> kernel(static_cast<std::size_t>(reach) + 1);
  for (int i = 0; i <= reach; ++i) {
    const double place = static_cast<double>(i) / reach;
    const double sinc = i == 0 ? cutoff : std::sin(Pi * cutoff * i) / (Pi * i);
    kernel[i] = sinc * std::cyl_bessel_i(0, beta * std::sqrt(1 - place * place));
    sum += i == 0 ? kernel[i] : 2 * kernel[i];
  }
  // Gives frequency 0 a gain of 1, and makes up for transforms that do not divide by their length.
  const double scale = 1 / (sum * source_.Length());
  for (int i = 0; i <= reach; ++i) {
    const auto value = static_cast<float>(kernel[i] * scale);
    frames_[i].re = value;
    // The kernel is centred on index 0, and its left half wraps around to the end. This symmetry
    // makes the spectrum real, so its real parts suffice as the response. The entries in between
    // must still be zero from Init.
    if (i > 0) frames_[source_.Length() - i].re = value;
  }
  source_.Forward(frames_.data(), spectrum_.data());
  response_.resize(static_cast<std::size_t>(std::min(source_.Length(), result_.Length()) / 2));
  for (std::size_t i = 0; i < response_.size(); ++i) response_[i] = spectrum_[i].re;
}

const Ipp32fc* TRateConverter::Convert() {
  source_.Forward(frames_.data(), spectrum_.data());
  const int bins = static_cast<int>(response_.size());
  Ipp32fc* const shaped = frames_.data();
  Shape(spectrum_.data(), response_.data(), shaped, bins);
  // Clears the bins between the two halves, including the middle one, because frames_ still holds
  // source frames there.
  std::fill(shaped + bins, shaped + result_.Length() - bins + 1, Ipp32fc{});
  ShapeMirrored(spectrum_.data() + source_.Length(), response_.data(), shaped + result_.Length(), bins);
  result_.Inverse(shaped, spectrum_.data());
  return spectrum_.data() + resultMargin_;
}

}  // namespace meshlo
