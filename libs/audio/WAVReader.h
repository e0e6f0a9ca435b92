#pragma once

#include "audio/LoadResult.h"
#include "runtime/Text.h"

namespace meshlo {

class TStream;
class TWAVSample;

/// Load a WAV or RF64 file into the sample, whose previous content is lost except for the requests. For other kinds of
/// audio, LoadWAVFile tries LoadOggSample.
TLoadResult LoadWAVFile(TWAVSample& sample, StringView fileName);
/// `file`: the descriptor of the stream, for samples that stay in their file; -1 if there is none.
TLoadResult LoadWAVStream(TWAVSample& sample, TStream& stream, int file = -1);

/// Reads only loop, regions, notes, tempo and text, for a sample whose frames come from elsewhere. `withoutFrames`:
/// the stream is a WAV file without its frames, as compressed files keep it.
TLoadResult ReadWAVInfo(TWAVSample& sample, TStream& stream, bool withoutFrames = false);

}  // namespace meshlo
