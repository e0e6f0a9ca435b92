#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "bindings/abi/SignalTypes.h"

namespace meshlo {

/// Converts the sample rate of a sound through its spectrum, block by block. Frequencies that do not fit the new rate
/// are removed, and the inverse transform has the length of the result. A block carries two signals, one in the real
/// parts and one in the imaginary parts of the complex values, so interleaved stereo can be used as it is. Used by one
/// thread at a time.
class TRateConverter {
 public:
  /// Every `from` frames become `to` frames. `reach`: the length of the filter on each side, in frames at the lower
  /// rate. The longer it is, the more of the highest frequencies remains. Returns false if the host's library has no
  /// such transform, or if this ratio needs blocks that are too long.
  bool Init(std::int64_t from, std::int64_t to, int reach);

  /// The length of a source block. The first result corresponds to frame Margin() of the block.
  int SourceFrames() const { return source_.Length(); }
  int Margin() const { return sourceMargin_; }
  /// The distance between source blocks in frames, and the number of results from each.
  int Step() const { return SourceFrames() - 2 * sourceMargin_; }
  int Results() const { return result_.Length() - 2 * resultMargin_; }

  /// Returns the buffer for the frames of the next block. Convert overwrites it.
  Ipp32fc* Source() { return frames_.data(); }
  /// Converts the frames in Source(). The results stay valid until the next call.
  const Ipp32fc* Convert();

 private:
  class TTransform {
   public:
    bool Init(int length);
    int Length() const { return length_; }
    void Forward(const Ipp32fc* source, Ipp32fc* dest);
    void Inverse(const Ipp32fc* source, Ipp32fc* dest);

   private:
    IppsDFTSpec_C_32fc* Spec() { return reinterpret_cast<IppsDFTSpec_C_32fc*>(spec_.data()); }

    int length_ = 0;
    std::vector<std::uint8_t> spec_;
    std::unique_ptr<std::uint8_t[]> work_;
  };

  void Design(double cutoff, int reach);

  TTransform source_, result_;
  int sourceMargin_ = 0, resultMargin_ = 0;
  std::vector<float> response_;    // gain of each bin, from 0 up
  std::vector<Ipp32fc> frames_;    // the source block, later the spectrum of the result
  std::vector<Ipp32fc> spectrum_;  // spectrum of the source block, later the frames of the result
};

}  // namespace meshlo
