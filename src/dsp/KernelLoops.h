#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

#include "platform/Vectorized.h"

namespace meshlo {

// The loops of the kernels: they work on blocks of a fixed length, which the compiler turns into whole vectors, and
// finish one value at a time. Buffers are either the same or apart, so no value depends on an earlier one.
constexpr int BlockValues = 32;
constexpr int BlockFrames = BlockValues / 2;
/// Twice the largest count does not fit 32 bits.
using Index = std::ptrdiff_t;

/// Calls op(index) for 0 to count - 1.
template <class Count, class Op>
MESHLO_INLINE void ForEach(Count count, Op op) {
#pragma GCC ivdep
#pragma GCC unroll 4
  for (Count i = 0; i < count; ++i) op(i);
}

/// Calls op(index, weight) for the values of interleaved frames, each weighted with its channel's gain + frame * step.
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

/// The bits of a number without its sign: ordered as magnitudes are, with NaNs at the top.
MESHLO_INLINE std::uint32_t Magnitude(float value) { return std::bit_cast<std::uint32_t>(value) & 0x7FFFFFFF; }

/// Nearest, ties to even, for magnitudes below 2^22. Unlike the library's functions it has a vector form everywhere.
MESHLO_INLINE std::int32_t RoundSmall(float value) {
  constexpr float shift = 0x1.8p23f;
  return std::bit_cast<std::int32_t>(value + shift) - std::bit_cast<std::int32_t>(shift);
}

}  // namespace meshlo
