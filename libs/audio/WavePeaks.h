#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

namespace meshlo {

/// The lowest and the highest value of some frames at half scale: full scale is 16384, which leaves room for floats up
/// to 2. The defaults are those of no frames.
struct TWAVPeak {
  std::int16_t Min = 32767;
  std::int16_t Max = -32768;

  void Merge(TWAVPeak other) {
    Min = std::min(Min, other.Min);
    Max = std::max(Max, other.Max);
  }
  bool operator==(const TWAVPeak&) const = default;
};

/// The peaks of a sample, block by block.
struct TWAVMipMap {
  std::int32_t BlockFrames;
  int Channel;  // -1 for all of them
  std::vector<std::int16_t> Mins, Maxs;
  std::int64_t CoveredLength = 0;  // the sample's length when the peaks were measured
};

/// The peaks of the values with even and with odd indices, which are the two channels of stereo frames.
struct TPeakPair {
  TWAVPeak Even, Odd;
};
TPeakPair MinMaxInt16(const std::int16_t* values, int count);
TPeakPair MinMaxFloat(const float* values, int count);

}  // namespace meshlo
