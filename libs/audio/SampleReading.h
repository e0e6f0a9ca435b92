#pragma once

#include <bit>
#include <new>

#include "audio/LoadResult.h"
#include "audio/WAVSample.h"
#include "dsp/KernelLoops.h"
#include "runtime/Streams.h"

// Functions that the readers of sound files share.

namespace meshlo {

/// Larger chunks are skipped, unless they hold the frames: no real file has that many regions.
constexpr std::int64_t LargestInfo = 16 << 20;

/// Clears the sample except for its requests, and runs read(), whose exceptions become results. Unless the result is
/// lrLoaded, the sample is empty afterwards.
template <class Read>
TLoadResult ReadSample(TWAVSample& sample, Read read) {
  sample.Clear();
  TLoadResult result;
  try {
    result = read();
  } catch (const EFileOpenError&) {
    result = lrNoFile;
  } catch (const std::bad_alloc&) {
    result = lrOutOfMemory;
  } catch (const std::exception&) {
    result = lrDamaged;
  }
  if (result != lrLoaded) sample.Clear();
  return result;
}

/// Fills `memory` with values of type T, each converted from an integer of `Width` bytes in the stream. `convert` gets
/// the integer in the upper bytes of 32 bits.
template <int Width, class T, std::endian Order = std::endian::little, class Convert>
void ReadValues(TStream& stream, std::span<std::byte> memory, Convert convert) {
  constexpr std::size_t blockValues = 16384;
  std::uint8_t block[blockValues * Width];
  T* dest = reinterpret_cast<T*>(memory.data());
  for (std::size_t left = memory.size() / sizeof(T); left > 0;) {
    const std::size_t count = std::min(left, blockValues);
    stream.ReadBuffer(block, static_cast<std::int64_t>(count * Width));
    ForEach(count, [&](std::size_t i) {
      std::uint32_t raw = 0;
      for (int k = 0; k < Width; ++k) {
        const int place = Order == std::endian::little ? 4 - Width + k : 3 - k;
        raw |= std::uint32_t{block[i * Width + k]} << 8 * place;
      }
      dest[i] = convert(raw);
    });
    dest += count;
    left -= count;
  }
}

/// A conversion for ReadValues.
constexpr auto IntegerToFloat = [](std::uint32_t raw) {
  return static_cast<float>(static_cast<std::int32_t>(raw)) * 0x1p-31f;
};

}  // namespace meshlo
