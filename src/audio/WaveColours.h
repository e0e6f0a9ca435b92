#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "bindings/WaveformColouring.h"

namespace meshlo {

class TWAVSample;

/// The colours along a waveform: where the sound of each channel lies, from 0 for bass to 255 for treble. All are 0
/// without the host's library.
class TWaveColours {
 public:
  TWaveColours() : analyser_(CreateWaveformColouring()) {}

  /// Analyses what the sample has more than the last time.
  void Cover(const TWAVSample& sample);
  /// At a part of the sample's length, 0 to 1; of one channel, or (-1) of all.
  std::uint8_t At(double part, int channel) const;

 private:
  struct Release {
    void operator()(IWaveformColouring* analyser) const { analyser->Release(); }
  };
  using Colour = std::array<std::uint8_t, 2>;

  std::unique_ptr<IWaveformColouring, Release> analyser_;
  std::vector<Colour> colours_;
  std::int64_t coveredLength_ = 0;
  int channels_ = 1;
};

}  // namespace meshlo
