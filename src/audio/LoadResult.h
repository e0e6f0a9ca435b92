#pragma once

namespace meshlo {

/// What became of an audio file that was to be loaded. Without lrLoaded the sample has no frames.
enum TLoadResult : int {
  lrLoaded = 0,
  lrNoFile = 1,  // or it cannot be opened
  lrOtherFormat = 2,
  lrUnsupported = 3,  // the right format, but audio of a kind that is not read
  lrDamaged = 4,
  lrOutOfMemory = 9,
  lrNoDecoder = 10,  // the host's library is missing
};

}  // namespace meshlo
