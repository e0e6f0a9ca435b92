#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "bindings/abi/SignalTypes.h"
#include "dsp/AnalysisWindow.h"

namespace meshlo {

/// Returns the smallest order, at least 1, for which 2^order >= `size`.
int FFTOrder(std::int64_t size);

enum TFFTPrecision : int { fpSingle = 1, fpDouble = 2 };

/// Transforms 2^order real values. A spectrum has the same number of values: Re(0), Re(1), Im(1), Re(2), Im(2) …
/// Re(N/2). Used by one thread at a time.
class TFFT {
 public:
  /// `flags`: an IppFftFlag, which selects the direction that divides by N.
  bool Init(int order, IppHintAlgorithm hint, int flags, TFFTPrecision precision = fpSingle);
  int Order() const { return order_; }
  int Size() const { return 1 << order_; }

  /// The type of the values must match the precision passed to Init. Source and destination may be the same. `work`
  /// replaces the object's own work buffer and must have WorkBufferSize() bytes.
  IppStatus Forward(const float* source, float* dest, std::uint8_t* work = nullptr);
  IppStatus Inverse(const float* source, float* dest, std::uint8_t* work = nullptr);
  IppStatus Forward(const double* source, double* dest, std::uint8_t* work = nullptr);
  IppStatus Inverse(const double* source, double* dest, std::uint8_t* work = nullptr);
  std::size_t WorkBufferSize() const { return work_.size(); }

 private:
  int order_ = 0;
  // Only one of the two is set. It points into specMemory_.
  IppsFFTSpec_R_32f* spec_ = nullptr;
  IppsFFTSpec_R_64f* doubleSpec_ = nullptr;
  std::vector<std::uint8_t> specMemory_, work_;
};

/// One transform of a bank, with its window.
class TFFTBankFFT : public TFFT {
 public:
  int BinsInUse = 0;        // number of bins, from 0 up, that enter the combined spectrum
  int FrequencyOffset = 0;  // samples between the two frames whose phases are compared to measure frequencies

  int WindowLength() const { return static_cast<int>(window_.size()); }
  void SetWindow(int length, TWindowKind kind, double parameter);
  /// Writes N/2 + 1 power values and, unless `frequencies` is null, as many frequencies in bins. The power of a sine
  /// does not depend on the kind of window. `scratch` holds three buffers of N floats. The last one is also the
  /// transform's work buffer, so it needs at least WorkBufferSize() bytes.
  void Analyse(const float* source, float* power, float* frequencies, float* scratch);

 private:
  void TransformFrame(const float* source, float* spectrum, float* frame, float* work);

  std::vector<float> window_;
  double windowScale_ = 0;  // 1 / (sum of the window)^2
};

/// Measures the power spectrum of a stretch of sound at several resolutions: short windows locate high frequencies in
/// time, and long windows separate low frequencies. Several threads may call Analyse at the same time, each with its
/// own scratch buffer. Everything else needs exclusive access.
class TFFTBank {
 public:
  /// Creates transforms of 2^maxOrder down to 2^minOrder values.
  bool Init(int maxOrder, int minOrder, IppHintAlgorithm hint, int flags);
  /// Sets the window of the longest transform. Each further one has half the length of the one before.
  void Setup(int windowLength, TWindowKind kind, double parameter);
  void ClearWindows();
  /// Leaves out all transforms after the longest one whose window has at most this number of samples.
  void SelectLevel(int samples);
  void ResetCutoffs();
  /// Prepares for a line of an image that begins at `bin` of the longest transform and covers `width` of its bins.
  /// Above `bin`, a long transform is not used if a shorter one is precise enough.
  void SetCutoffs(int bin, double width);
  void SetWithFrequencies(bool value);

  int Size() const { return ffts_.empty() ? 0 : ffts_.front()->Size(); }
  int WindowLength() const { return ffts_.empty() ? 0 : ffts_.front()->WindowLength(); }
  const std::vector<std::unique_ptr<TFFTBankFFT>>& FFTs() const { return ffts_; }

  /// Returns the size of the scratch buffer for Analyse, in bytes.
  std::size_t WorkSize() const;
  /// Reads WindowLength() samples, and one more if frequencies are requested. Writes Size() / 2 + 1 power values to
  /// `output`, followed by as many frequencies. Returns whether the source was silent: the power is then 0, and no
  /// frequencies are written.
  bool Analyse(const float* source, float* output, float* scratch) const;

 private:
  std::vector<std::unique_ptr<TFFTBankFFT>> ffts_;  // the longest first
  std::size_t finestLevel_ = 0;
  bool withFrequencies_ = false;
};

}  // namespace meshlo
