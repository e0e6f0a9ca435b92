#pragma once

#include "runtime/FunctionRef.h"
#include "runtime/Text.h"

namespace meshlo {

/// Binds the host's Ogg library by the first call that finds it whole. It is closed again when an entry is missing.
bool LoadVorbixLibrary();
void UnloadVorbixLibrary();

/// What loading a sound can come to. Other values are the library's own errors.
enum OggResult : std::int32_t { OggLoaded = 0, OggWrongChannels = 3, OggFailed = 4, OggNoLibrary = 10 };

struct OggSound {
  std::int32_t SampleRate = 0;
  std::int32_t Channels = 0;
  std::int64_t Frames = 0;
  const float* const* Samples = nullptr;  // an array for each channel
  String Title, Comment;
};

/// Loads an Ogg or FLAC file, `mostSeconds` of it at most (0: all), and hands it to `take`, whose answer is the result.
/// What it is given is gone afterwards. Reports the progress of the calling thread.
std::int32_t LoadOggFile(StringView fileName, float mostSeconds, FunctionRef<std::int32_t(const OggSound&)> take);

}  // namespace meshlo
