#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

#include "platform/Vectorized.h"

namespace meshlo {

// The loops of the kernels. They process blocks of a fixed length, which the compiler vectorizes, and then the
// remaining values one by one. Source and destination are the same buffer or do not overlap, so no value depends on an
// earlier one.
constexpr int BlockValues = 32;
constexpr int BlockFrames = BlockValues / 2;
/// 64 bits, because twice the largest count does not fit into 32.
using Index = std::ptrdiff_t;

/// Calls op(index) for 0 to count - 1.
template <class Count, class Op>
MESHLO_INLINE void ForEach(Count count, Op op) {
#pragma GCC ivdep
#pragma GCC unroll 4
  for (Count i = 0; i < count; ++i) op(i);
}

/// Calls op(index, weight) for the values of interleaved frames. The weight is the gain of the channel + frame * its
/// step.
template <class Op>
MESHLO_INLINE void ForEachWeighted(int frames, float gainL, float gainR, float stepL, float stepR, Op op) {
  float gain[BlockValues], step[BlockValues], frame[BlockValues];
  for (int k = 0; k < BlockValues; ++k) {
    gain[k] = k & 1 ? gainR : gainL;
    step[k] = k & 1 ? stepR : stepL;
    frame[k] = static_cast<float>(k / 2);
  }
  int done = 0;
  for (; done + BlockFrames <= frames; done += BlockFrames) {
    const Index first = 2 * Index{done};
#pragma GCC ivdep
    for (int k = 0; k < BlockValues; ++k) {
      op(first + k, gain[k] + frame[k] * step[k]);
      frame[k] += BlockFrames;
    }
  }
  for (int k = 0; k < 2 * (frames - done); ++k) op(2 * Index{done} + k, gain[k] + frame[k] * step[k]);
}

MESHLO_INLINE float Weight(float gain, float step, int i) { return gain + static_cast<float>(i) * step; }

/// Returns the bits of a number without its sign. As integers, they have the order of the magnitudes, with NaNs at the
/// top.
MESHLO_INLINE std::uint32_t Magnitude(float value) { return std::bit_cast<std::uint32_t>(value) & 0x7FFFFFFF; }

/// Rounds to the nearest integer, ties to even. Only for magnitudes below 2^22. Unlike the standard functions, this can
/// be vectorized for every processor.
MESHLO_INLINE std::int32_t RoundSmall(float value) {
  constexpr float shift = 0x1.8p23f;
  return std::bit_cast<std::int32_t>(value + shift) - std::bit_cast<std::int32_t>(shift);
}

}  // namespace meshlo
