/*
 * Measures a power spectrum with a row of transforms, each half as long as the one before, and
 * merges the results into the bins of the longest. TFFTBankFFT windows and transforms one frame
 * and can derive exact frequencies from the phases of two frames. TFFTBank::Analyse goes from the
 * finest level in use to the longest transform and stretches the result so far at each step. Init
 * comes first, then Setup for the windows; the cutoffs and the selected level decide which
 * transforms contribute where. Intermediate results live in the caller's scratch buffer.
 */
#include <algorithm>
#include <cmath>
#include <numbers>

#include "bindings/SignalLibrary.h"
#include "dsp/FFT.h"
#include "dsp/Kernels.h"

namespace meshlo {
namespace {

/// Returns the bins 1 to N/2 - 1, which have a real and an imaginary part.
const Ipp32fc* InnerBins(const float* spectrum) { return reinterpret_cast<const Ipp32fc*>(spectrum + 1); }

// Splits the bins into two arrays for the arctangent, so scratch must hold 2 * count floats.
void StorePhases(const float* spectrum, float* phases, float* scratch, int count) {
  float* const real = scratch;
  float* const imaginary = scratch + count;
  ippsCplxToReal_32fc(InnerBins(spectrum), real, imaginary, count);
  ippsAtan2_32f_A21(imaginary, real, phases, count);
}

}  // namespace

void TFFTBankFFT::SetWindow(int length, TWindowKind kind, double parameter) {
  // The window must not be longer than the transform, because TransformFrame fills the rest of the
  // frame with zeros.
  window_.resize(static_cast<std::size_t>(std::clamp(length, 0, Size())));
  const double sum = MakeWindow(window_.data(), WindowLength(), kind, parameter);
  // An empty window, or one that adds up to 0, gets the scale 0 and so yields zero power instead
  // of a division by zero.
  windowScale_ = sum != 0 ? 1 / (sum * sum) : 0;
}

void TFFTBankFFT::TransformFrame(const float* source, float* spectrum, float* frame, float* work) {
  const int length = WindowLength();
  ippsMul_32f(window_.data(), source, frame, length);
  std::fill(frame + length, frame + Size(), 0.f);
  Forward(frame, spectrum, reinterpret_cast<std::uint8_t*>(work));
}

void TFFTBankFFT::Analyse(const float* source, float* power, float* frequencies, float* scratch) {
  const int size = Size(), half = size / 2, inner = half - 1;
  float* const spectrum = scratch;
  float* const frame = scratch + size;
  float* const work = scratch + 2 * size;
  TransformFrame(source, spectrum, frame, work);
  // The first and the last bin are real and sit alone at the two ends of the packed spectrum, so
  // they are squared separately.
  power[0] = spectrum[0] * spectrum[0];
  power[half] = spectrum[size - 1] * spectrum[size - 1];
  if (inner > 0) ippsPowerSpectr_32fc(InnerBins(spectrum), power + 1, inner);
  // Dividing by the squared sum cancels the shape of the window, and the factor WindowLength()
  // leaves the power of a sine proportional to the length. Analyse of the bank relies on this when
  // it compares two levels.
  ippsMulC_32f_I(static_cast<float>(WindowLength() * windowScale_), power, half + 1);
  if (!frequencies) return;

  frequencies[0] = 0;
  frequencies[half] = static_cast<float>(half);
  if (inner <= 0) return;
  // The frame has been transformed and is free, so it serves as scratch here. Below it is
  // refilled, transformed again and finally receives the second set of phases.
  StorePhases(spectrum, frequencies + 1, frame, inner);
  TransformFrame(source + FrequencyOffset, spectrum, frame, work);
  StorePhases(spectrum, frame + 1, work, inner);
  // A sound in the middle of a bin advances the phase by the bin's own frequency. The difference from that shows how
  // far the sound is from the middle.
  const double turnsPerBin = static_cast<double>(FrequencyOffset) / size;
  // Phases are known only up to whole turns, so the nearest whole number is removed. With size
  // 1024 and offset 1, a sound at bin 10.25 advances by 10.25 / 1024 turns. At k = 10 this leaves
  // 0.25 / 1024, which gives 10 + 0.25. The offset must not be 0.
  for (int k = 1; k < half; ++k) {
    const double turns = (static_cast<double>(frame[k]) - frequencies[k]) / (2 * std::numbers::pi) - k * turnsPerBin;
    frequencies[k] = static_cast<float>(k + (turns - std::nearbyint(turns)) / turnsPerBin);
  }
}

bool TFFTBank::Init(int maxOrder, int minOrder, IppHintAlgorithm hint, int flags) {
  ffts_.clear();
  finestLevel_ = 0;
  // Orders 12 and 9 create sizes 4096, 2048, 1024 and 512. If minOrder exceeds maxOrder, the
  // longest transform is still created.
  for (int order = maxOrder; order >= 1 && order >= std::min(minOrder, maxOrder); --order) {
    auto fft = std::make_unique<TFFTBankFFT>();
    if (!fft->Init(order, hint, flags)) {
      ffts_.clear();
      return false;
    }
    ffts_.push_back(std::move(fft));
  }
  if (!ffts_.empty()) finestLevel_ = ffts_.size() - 1;
  ResetCutoffs();
  // New transforms start with an offset of 0, so the setting has to be applied again.
  SetWithFrequencies(withFrequencies_);
  return true;
}

void TFFTBank::Setup(int windowLength, TWindowKind kind, double parameter) {
  // Compares the length alone. To apply another kind or parameter at the same length, call
  // ClearWindows first.
  if (windowLength == WindowLength()) return;
  for (const auto& fft : ffts_) {
    fft->SetWindow(windowLength, kind, parameter);
    windowLength /= 2;
  }
}

void TFFTBank::ClearWindows() {
  for (const auto& fft : ffts_) fft->SetWindow(0, wkHann, 0);
}

void TFFTBank::SelectLevel(int samples) {
  const auto fits = [&](const auto& fft) { return fft->WindowLength() <= samples; };
  const auto found = std::ranges::find_if(ffts_, fits);
  // With windows of 4096, 2048, 1024 and 512 samples, a limit of 1500 selects level 2, the one
  // with 1024. If no window is short enough, the shortest is used.
  finestLevel_ = static_cast<std::size_t>(found - ffts_.begin());
  if (found == ffts_.end() && finestLevel_ > 0) --finestLevel_;
}

void TFFTBank::ResetCutoffs() {
  for (const auto& fft : ffts_) fft->BinsInUse = fft->Size() / 2 + 1;
}

void TFFTBank::SetCutoffs(int bin, double width) {
  constexpr double wide = 3.5;  // bins; a shorter transform is precise enough for such a line
  for (const auto& fft : ffts_) {
    const int all = fft->Size() / 2 + 1;
    // A cutoff that has been set stays until ResetCutoffs. When lines arrive from low to high, the
    // first wide one therefore determines it.
    if (fft->BinsInUse == all && width > wide) fft->BinsInUse = std::clamp(bin, 0, all);
    // Rounds half the bin up, which matches the way Analyse stretches a spectrum: bin 5 becomes 3,
    // and 4 becomes 2. For bin 100 and width 8, the two longest transforms are cut at 100 and 50,
    // and the third, with width 2, is not.
    if (bin > 0) bin = (bin - 1) / 2 + 1;
    width /= 2;
  }
}

void TFFTBank::SetWithFrequencies(bool value) {
  withFrequencies_ = value;
  // The offset becomes 1 or 0. The longest transform alone measures frequencies, since its bins
  // are those of the output.
  if (!ffts_.empty()) ffts_.front()->FrequencyOffset = value;
}

std::size_t TFFTBank::WorkSize() const {
  const std::size_t buffer = static_cast<std::size_t>(Size()) * sizeof(float);
  std::size_t work = buffer;
  for (const auto& fft : ffts_) work = std::max(work, (fft->WorkBufferSize() + 3) / 4 * 4);
  // Two buffers for the powers of the bank, two for the spectrum and the frame of a transform, and
  // the work area, which must suit the most demanding transform.
  return 4 * buffer + work;
}

bool TFFTBank::Analyse(const float* source, float* output, float* scratch) const {
  if (ffts_.empty()) return true;
  const int size = Size(), length = WindowLength();
  constexpr float silence = 1e-6f;
  if (IsSilent(source, length, silence)) {
    std::fill_n(output, size / 2 + 1, 0.f);
    return true;
  }
  float* const ownPower = scratch;
  float* const carried = scratch + size;  // the result so far, stretched to the next transform's bins
  float* const work = scratch + 2 * size;
  for (std::size_t i = finestLevel_ + 1; i-- > 0;) {
    TFFTBankFFT& fft = *ffts_[i];
    const int half = fft.Size() / 2;
    float* const power = i == 0 ? output : ownPower;
    float* const frequencies = i == 0 && withFrequencies_ ? output + half + 1 : nullptr;
    // Centres all windows on the same moment: a window of 1024 samples within 4096 starts at 2048
    // - 512 = 1536.
    fft.Analyse(source + length / 2 - fft.WindowLength() / 2, power, frequencies, work);
    if (i != finestLevel_) {
      const int shared = fft.BinsInUse;
      ippsMulC_32f_I(2, carried, shared);  // a window of half the length measures half the power
      MinBuffer(carried, power, shared);
      std::copy(carried + shared, carried + half + 1, power + shared);
    }
    if (i == 0) break;
    carried[0] = power[0];
    // Passing the same values as real and imaginary parts writes each one twice: power[1] goes to
    // carried[1] and carried[2], power[2] to carried[3] and carried[4]. Bin 0 has no partner and
    // is copied alone. This fills exactly the bins of the next transform, which has twice the
    // size.
    ippsRealToCplx_32f(power + 1, power + 1, reinterpret_cast<Ipp32fc*>(carried + 1), half);
  }
  return false;
}

}  // namespace meshlo
