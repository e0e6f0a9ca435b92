#pragma once

#include "audio/LoadResult.h"
#include "runtime/Text.h"

namespace meshlo {

class TStream;
class TWAVSample;

/// Loads an AIFF file into the sample, whose previous content is lost except for the requests. AIFC files are supported
/// if they are uncompressed and little-endian.
TLoadResult LoadAIFFFile(TWAVSample& sample, StringView fileName);
TLoadResult LoadAIFFStream(TWAVSample& sample, TStream& stream);

}  // namespace meshlo
