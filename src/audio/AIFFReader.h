#pragma once

#include "audio/LoadResult.h"
#include "runtime/Text.h"

namespace meshlo {

class TStream;
class TWAVSample;

/// Clears the sample, but for its requests, and fills it from an AIFF file, or one of the kind AIFC that is not packed
/// and has its low bytes first.
TLoadResult LoadAIFFFile(TWAVSample& sample, StringView fileName);
TLoadResult LoadAIFFStream(TWAVSample& sample, TStream& stream);

}  // namespace meshlo
