#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "bindings/abi/SignalTypes.h"

namespace meshlo {

/// Gives a sound another rate by way of its spectrum, block by block: what has no place at the new rate is left out,
/// and as many frames as needed are made of the rest. Two real sounds go through at once, one in each part of the
/// complex values: the channels of a stereo sound as it stands. One thread at a time.
class TRateConverter {
 public:
  /// `from` frames become `to`. `reach`: how many frames at the lower rate each result hears on both sides; the more,
  /// the less is lost below half of that rate. False when the host's library cannot do it, or nobody should: the blocks
  /// would be too long.
  bool Init(std::int64_t from, std::int64_t to, int reach);

  /// Of each block. The first result stands at frame Margin() of its source.
  int SourceFrames() const { return source_.Length(); }
  int Margin() const { return sourceMargin_; }
  /// How many frames of the source the blocks are apart, and how many results each of them gives.
  int Step() const { return SourceFrames() - 2 * sourceMargin_; }
  int Results() const { return result_.Length() - 2 * resultMargin_; }

  /// Returns the buffer for the frames of the next block. Convert overwrites it.
  Ipp32fc* Source() { return frames_.data(); }
  /// The results, valid until the next call.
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
  std::vector<float> response_;    // of the bins from 0 up
  std::vector<Ipp32fc> frames_;    // of the source block; later the spectrum of the result
  std::vector<Ipp32fc> spectrum_;  // of the source block; later the frames of the result
};

}  // namespace meshlo
