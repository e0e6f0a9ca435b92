#pragma once

#include <algorithm>
#include <cstdint>

namespace meshlo {

/// The result of loading an audio file. Unless it is lrLoaded, the sample has no frames.
enum TLoadResult : int {
  lrUnknown = -1,  // unknown type of file
  lrLoaded = 0,
  lrNoFile = 1,  // missing, or cannot be opened
  lrOtherFormat = 2,
  lrUnsupported = 3,  // right file format, unsupported kind of audio
  lrDamaged = 4,
  lrRefused = 5,  // the library for this format refused the file, or is missing
  lrNoFrames = 6,
  lrOutOfMemory = 9,
  lrNoDecoder = 10,  // the host's library is missing
};

/// Returns the length at which unpacking must stop: a compressed file of a few bytes may hold years of silence.
constexpr std::int64_t MaxUnpackedFrames(std::int64_t fileSize) {
  return std::min((1 << 26) + 16 * fileSize, (1 << 22) + 512 * fileSize);
}

}  // namespace meshlo
