#pragma once

#include "runtime/FunctionRef.h"
#include "runtime/Text.h"

namespace meshlo {

/// Binds the host's Ogg library, unless it is already bound, and returns whether that succeeded. If an entry is
/// missing, the library is closed again.
bool LoadVorbixLibrary();
void UnloadVorbixLibrary();

/// The results of LoadOggFile. Other values are errors of the library.
enum OggResult : std::int32_t { OggLoaded = 0, OggWrongChannels = 3, OggFailed = 4, OggNoLibrary = 10 };

struct OggSound {
  std::int32_t SampleRate = 0;
  std::int32_t Channels = 0;
  std::int64_t Frames = 0;
  const float* const* Samples = nullptr;  // one array per channel
  String Title, Comment;
};

/// Loads an Ogg or FLAC file, but at most `maxSeconds` of it (0: all). Passes the sound to `take`, and returns the
/// result of `take`. The sound is deleted after that. Reports the progress on the calling thread.
std::int32_t LoadOggFile(StringView fileName, float maxSeconds, FunctionRef<std::int32_t(const OggSound&)> take);

}  // namespace meshlo
