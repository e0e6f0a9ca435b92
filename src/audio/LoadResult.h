#pragma once

#include <algorithm>
#include <cstdint>

namespace meshlo {

/// What became of an audio file that was to be loaded. Without lrLoaded the sample has no frames.
enum TLoadResult : int {
  lrUnknown = -1,  // nobody knows such files
  lrLoaded = 0,
  lrNoFile = 1,  // or it cannot be opened
  lrOtherFormat = 2,
  lrUnsupported = 3,  // the right format, but audio of a kind that is not read
  lrDamaged = 4,
  lrRefused = 5,  // by the library for such files, or there is no such library
  lrNoFrames = 6,
  lrOutOfMemory = 9,
  lrNoDecoder = 10,  // the host's library is missing
};

/// Packed files of a few bytes may hold years of silence. Whoever unpacks one ends here.
constexpr std::int64_t MostUnpackedFrames(std::int64_t fileSize) {
  return std::min((1 << 26) + 16 * fileSize, (1 << 22) + 512 * fileSize);
}

}  // namespace meshlo
