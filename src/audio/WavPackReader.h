#pragma once

#include "audio/LoadResult.h"
#include "runtime/Text.h"

namespace meshlo {

class TStream;
class TWAVSample;

/// Clears the sample, but for its requests, and fills it from a WavPack file, with what the packed WAV file knew of it.
TLoadResult LoadWavPackFile(TWAVSample& sample, StringView fileName);
TLoadResult LoadWavPackStream(TWAVSample& sample, TStream& stream);

}  // namespace meshlo
