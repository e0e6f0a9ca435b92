#pragma once

#include "audio/LoadResult.h"
#include "runtime/Text.h"

namespace meshlo {

class TWAVSample;

/// Clears the sample, but for its requests, and fills it from an Ogg or FLAC file. May answer further errors of the
/// host's library.
TLoadResult LoadOggSample(TWAVSample& sample, StringView fileName);

}  // namespace meshlo
