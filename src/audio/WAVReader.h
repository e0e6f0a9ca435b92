#pragma once

#include "audio/LoadResult.h"
#include "runtime/Text.h"

namespace meshlo {

class TStream;
class TWAVSample;

/// Clears the sample, but for its requests, and fills it from a WAV or RF64 file. What the first cannot decode,
/// LoadOggSample may.
TLoadResult LoadWAVFile(TWAVSample& sample, StringView fileName);
/// `file`: the stream's, for samples that are to stay there; -1 when it has none.
TLoadResult LoadWAVStream(TWAVSample& sample, TStream& stream, int file = -1);

/// Only loop, regions, notes, tempo and texts, for a sample whose frames came from elsewhere. `withoutFrames`: the
/// stream holds a file without its frames, as packed files keep it.
TLoadResult ReadWAVInfo(TWAVSample& sample, TStream& stream, bool withoutFrames = false);

}  // namespace meshlo
