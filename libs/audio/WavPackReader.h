#pragma once

#include "audio/LoadResult.h"
#include "runtime/Text.h"

namespace meshlo {

class TStream;
class TWAVSample;

/// Loads a WavPack file into the sample, whose previous content is lost except for the requests. Markers, loop and
/// text of the original WAV file are restored.
TLoadResult LoadWavPackFile(TWAVSample& sample, StringView fileName);
TLoadResult LoadWavPackStream(TWAVSample& sample, TStream& stream);

}  // namespace meshlo
