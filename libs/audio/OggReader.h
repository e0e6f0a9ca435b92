#pragma once

#include "audio/LoadResult.h"
#include "runtime/Text.h"

namespace meshlo {

class TWAVSample;

/// Loads an Ogg or FLAC file into the sample, whose previous content is lost except for the requests. May also return
/// error codes of the host's library.
TLoadResult LoadOggSample(TWAVSample& sample, StringView fileName);

}  // namespace meshlo
