#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "bindings/abi/SignalTypes.h"
#include "dsp/AnalysisWindow.h"

namespace meshlo {

/// The smallest order from 1 up whose 2^order values hold `size`.
int FFTOrder(std::int64_t size);

enum TFFTPrecision : int { fpSingle = 1, fpDouble = 2 };

/// Transforms of 2^order real values. A spectrum has as many: Re(0), Re(1), Im(1), Re(2), Im(2) … Re(N/2). One thread
/// at a time.
class TFFT {
 public:
  /// `flags`: an IppFftFlag, which says what divides by N.
  bool Init(int order, IppHintAlgorithm hint, int flags, TFFTPrecision precision = fpSingle);
  int Order() const { return order_; }
  int Size() const { return 1 << order_; }

  /// Only for values of the precision chosen. Source and destination may be the same. `work` takes the place of the
  /// object's own buffer: WorkBufferSize bytes.
  IppStatus Forward(const float* source, float* dest, std::uint8_t* work = nullptr);
  IppStatus Inverse(const float* source, float* dest, std::uint8_t* work = nullptr);
  IppStatus Forward(const double* source, double* dest, std::uint8_t* work = nullptr);
  IppStatus Inverse(const double* source, double* dest, std::uint8_t* work = nullptr);
  std::size_t WorkBufferSize() const { return work_.size(); }

 private:
  int order_ = 0;
  // One of them, in specMemory_.
  IppsFFTSpec_R_32f* spec_ = nullptr;
  IppsFFTSpec_R_64f* doubleSpec_ = nullptr;
  std::vector<std::uint8_t> specMemory_, work_;
};

/// One transform of a bank, with its window.
class TFFTBankFFT : public TFFT {
 public:
  int BinsInUse = 0;        // taken into the combined spectrum
  int FrequencyOffset = 0;  // samples between the two frames whose phases tell a frequency

  int WindowLength() const { return static_cast<int>(window_.size()); }
  void SetWindow(int length, TWindowKind kind, double parameter);
  /// N/2 + 1 values of power, and as many frequencies, counted in bins, when asked for. A sine's power does not depend
  /// on the window's kind. `scratch`: three buffers of N floats, the last one also the transform's work buffer.
  void Analyse(const float* source, float* power, float* frequencies, float* scratch);

 private:
  void TransformFrame(const float* source, float* spectrum, float* frame, float* work);

  std::vector<float> window_;
  double windowScale_ = 0;  // one over the squared sum of the window
};

/// The power spectrum of a stretch of sound at several resolutions at once: short windows follow the time of high
/// frequencies, long ones part the low ones. One thread at a time; each analysis has a scratch buffer of its own.
class TFFTBank {
 public:
  /// Transforms of 2^maxOrder down to 2^minOrder values.
  bool Init(int maxOrder, int minOrder, IppHintAlgorithm hint, int flags);
  /// The length of the longest window; the others halve it.
  void Setup(int windowLength, TWindowKind kind, double parameter);
  void ClearWindows();
  /// Leaves out the transforms whose windows are shorter than the first one that fits.
  void SelectLevel(int samples);
  void ResetCutoffs();
  /// For a line of a picture that begins at `bin` of the longest transform and is `width` bins high.
  void SetCutoffs(int bin, double width);
  void SetWithFrequencies(bool value);

  int Size() const { return ffts_.empty() ? 0 : ffts_.front()->Size(); }
  int WindowLength() const { return ffts_.empty() ? 0 : ffts_.front()->WindowLength(); }
  const std::vector<std::unique_ptr<TFFTBankFFT>>& FFTs() const { return ffts_; }

  /// In bytes.
  std::size_t WorkSize() const;
  /// `source`: the longest window, and one sample more when frequencies are asked for. Size()/2 + 1 values of power,
  /// then as many frequencies. True for silence, whose power is 0.
  bool Analyse(const float* source, float* output, float* scratch) const;

 private:
  std::vector<std::unique_ptr<TFFTBankFFT>> ffts_;  // the longest first
  std::size_t finestLevel_ = 0;
  bool withFrequencies_ = false;
};

}  // namespace meshlo
