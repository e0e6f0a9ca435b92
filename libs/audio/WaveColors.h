#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "bindings/WaveformColouring.h"

namespace meshlo {

class TWAVSample;

/// The colors along a waveform. They show the main frequencies of each channel, from 0 for bass to 255 for treble. All
/// are 0 if the host's library is missing.
class TWaveColors {
 public:
  TWaveColors() : analyzer_(CreateWaveformColouring()) {}

  /// Analyzes what was appended to the sample since the last call.
  void Cover(const TWAVSample& sample);
  /// Returns the color at a position from 0 to 1, where 1 is the end of the sample, for one channel or (-1) the
  /// average of all.
  std::uint8_t At(double part, int channel) const;

 private:
  struct Release {
    void operator()(IWaveformColouring* analyzer) const { analyzer->Release(); }
  };
  using Color = std::array<std::uint8_t, 2>;

  std::unique_ptr<IWaveformColouring, Release> analyzer_;
  std::vector<Color> colors_;
  std::int64_t coveredLength_ = 0;
  int channels_ = 1;
};

}  // namespace meshlo
