#pragma once

#include "audio/LoadResult.h"
#include "runtime/Text.h"

namespace meshlo {

class TWAVSample;

/// Clears the sample, but for its requests, and fills it in stereo with the sound of any file that the host's video
/// library knows.
TLoadResult DecodeWithVideoLibrary(TWAVSample& sample, StringView fileName);

}  // namespace meshlo
