/*
 * Finds the lowest and highest values of sample frames at half scale, either by scanning the
 * frames or from cached maps that hold one peak per block. A scan keeps separate limits for even
 * and odd indices, so one pass serves both channels of stereo data. GetMipMap creates or extends a
 * map by calling BlockPeak for each block that is not yet covered. GetRangePeak takes what it can
 * from such a map and scans the rest. A map counts as current only while its covered length equals
 * the length of the sample.
 */
#include "audio/WavePeaks.h"

#include <cmath>
#include <cstddef>

#include "audio/WAVSample.h"
#include "dsp/KernelLoops.h"

namespace meshlo {
namespace {

/// Start value of the search. Larger floats exceed the 16-bit range anyway.
constexpr float LargestFloat = 16;

template <class T>
struct TLimits {
  T Min[2], Max[2];  // for the values with even and odd indices
};

// Keeps BlockValues independent limits, one for each position in a group, and folds them into two
// at the end. The folding by `k & 1` needs an even BlockValues, so that each position sees indices
// of one parity only.
template <class T>
MESHLO_INLINE TLimits<T> FindLimits(const T* values, int count, T highest, T lowest) {
  T min[BlockValues], max[BlockValues];
  for (int k = 0; k < BlockValues; ++k) min[k] = highest, max[k] = lowest;
  const auto widen = [&](T value, int k) {
    min[k] = value < min[k] ? value : min[k];  // ignores NaNs
    max[k] = value > max[k] ? value : max[k];
  };
  int done = 0;
  for (; done + BlockValues <= count; done += BlockValues) {
    for (int k = 0; k < BlockValues; ++k) widen(values[done + k], k);
  }
  for (int k = 0; done + k < count; ++k) widen(values[done + k], k);
  // Positions 0 and 1 already hold the results for their parity, so the folding starts at 2.
  for (int k = 2; k < BlockValues; ++k) {
    min[k & 1] = std::min(min[k & 1], min[k]);
    max[k & 1] = std::max(max[k & 1], max[k]);
  }
  return {{min[0], min[1]}, {max[0], max[1]}};
}

std::int16_t HalfScale(std::int16_t value) { return static_cast<std::int16_t>(value >> 1); }
std::int16_t HalfScale(float value) {
  // 1.0 becomes 16384 and -2.0 becomes -32768, but 2.0 would become 32768 and is limited to 32767.
  return static_cast<std::int16_t>(std::clamp(std::nearbyint(value * 16384), -32768.0f, 32767.0f));
}

// A side without values keeps the defaults of TWAVPeak. Without the checks, the start value 32767
// of an integer search would be halved to 16383 and look like a measured value.
template <class T>
TPeakPair ToPeaks(const TLimits<T>& limits, int count) {
  TPeakPair peaks;
  if (count > 0) peaks.Even = {HalfScale(limits.Min[0]), HalfScale(limits.Max[0])};
  if (count > 1) peaks.Odd = {HalfScale(limits.Min[1]), HalfScale(limits.Max[1])};
  return peaks;
}

}  // namespace

MESHLO_VECTORIZED TPeakPair MinMaxInt16(const std::int16_t* values, int count) {
  return ToPeaks(FindLimits<std::int16_t>(values, count, 32767, -32768), count);
}

MESHLO_VECTORIZED TPeakPair MinMaxFloat(const float* values, int count) {
  return ToPeaks(FindLimits(values, count, LargestFloat, -LargestFloat), count);
}

// Merges the peaks of all parts that Visit passes to `scan`. Parity is counted from the start of
// each part, so a part of stereo data must begin with a whole frame. If Visit returns false, the
// result is silence, not the empty peak.
TWAVPeak TWAVSample::BlockPeak(std::int64_t first, std::int64_t count, int channel) const {
  TPeakPair peaks;
  const auto scan = [&](const auto* values, int valueCount) {
    TPeakPair block;
    if constexpr (std::is_same_v<decltype(values), const float*>) {
      block = MinMaxFloat(values, valueCount);
    } else {
      block = MinMaxInt16(values, valueCount);
    }
    peaks.Even.Merge(block.Even);
    peaks.Odd.Merge(block.Odd);
  };
  if (!Visit(first, first + count - 1, scan)) return {0, 0};
  if (Channels() == 2 && channel >= 0) return channel == 1 ? peaks.Odd : peaks.Even;
  // For mono data, even and odd indices belong to the same channel, so both sides are needed.
  peaks.Even.Merge(peaks.Odd);
  return peaks.Even;
}

bool TWAVSample::HasMipMap(std::int32_t blockFrames, int channel) const {
  return std::ranges::any_of(caches_.MipMaps, [=, this](const TWAVMipMap& map) {
    return map.BlockFrames == blockFrames && map.Channel == channel && map.CoveredLength == Length();
  });
}

// The maps are in a list, so adding another one does not invalidate references returned earlier.
// `blockFrames` must be positive, because it is a divisor.
const TWAVMipMap& TWAVSample::GetMipMap(std::int32_t blockFrames, int channel) {
  std::list<TWAVMipMap>& maps = caches_.MipMaps;
  auto map = std::ranges::find_if(
      maps, [=](const TWAVMipMap& other) { return other.BlockFrames == blockFrames && other.Channel == channel; });
  if (map == maps.end()) map = maps.insert(map, TWAVMipMap{blockFrames, channel, {}, {}});
  if (map->CoveredLength == Length()) return *map;

  // The last block may have grown.
  std::size_t block = static_cast<std::size_t>(map->CoveredLength / blockFrames);
  // Rounds up, so that a partial block at the end counts. With 256 frames per block, growth from
  // 600 to 1000 frames gives 4 blocks, of which 2 and 3 are measured.
  const auto blocks = static_cast<std::size_t>((Length() + blockFrames - 1) / blockFrames);
  map->Mins.resize(blocks);
  map->Maxs.resize(blocks);
  for (; block < blocks; ++block) {
    const TWAVPeak peak = BlockPeak(static_cast<std::int64_t>(block) * blockFrames, blockFrames, channel);
    map->Mins[block] = peak.Min;
    map->Maxs[block] = peak.Max;
  }
  map->CoveredLength = Length();
  return *map;
}

// Widens `peak` instead of replacing it, so a caller can collect several ranges. A range outside
// the sample leaves it unchanged.
void TWAVSample::GetRangePeak(std::int64_t first, std::int64_t count, int channel, TWAVPeak& peak,
                              const TWAVMipMap* map, bool wholeBlocks) const {
  std::int64_t last = first + count - 1;
  if (!ClampRange(first, last)) return;
  const std::int64_t end = last + 1;
  std::int64_t block = 0, endBlock = 0;  // the blocks to take from the map
  if (map) {
    const std::int64_t size = map->BlockFrames;
    const std::int64_t touched = (end + size - 1) / size;
    // With blocks of 100 frames and the range from 150 up to 420, `wholeBlocks` selects blocks 1
    // to 4, which cover more than the range. Otherwise only blocks 2 and 3 are selected, and
    // frames 150 to 199 and 400 to 419 are scanned below.
    block = wholeBlocks ? first / size : (first + size - 1) / size;
    endBlock = std::min<std::int64_t>(wholeBlocks ? touched : end / size, static_cast<std::int64_t>(map->Mins.size()));
  }
  // Without a map, or if no block of it fits, the whole range is scanned.
  if (block >= endBlock) {
    peak.Merge(BlockPeak(first, end - first, channel));
    return;
  }
  peak.Merge({*std::min_element(map->Mins.begin() + block, map->Mins.begin() + endBlock),
              *std::max_element(map->Maxs.begin() + block, map->Maxs.begin() + endBlock)});
  if (wholeBlocks) return;
  const std::int64_t from = block * map->BlockFrames, to = endBlock * map->BlockFrames;
  if (first < from) peak.Merge(BlockPeak(first, from - first, channel));
  if (to < end) peak.Merge(BlockPeak(to, end - to, channel));
}

}  // namespace meshlo
