#pragma once

#include "audio/LoadResult.h"
#include "runtime/Text.h"

namespace meshlo {

class TWAVSample;

/// Loads the sound of any file that the host's video library can decode into the sample, in stereo. The previous
/// content of the sample is lost except for the requests.
TLoadResult DecodeWithVideoLibrary(TWAVSample& sample, StringView fileName);

}  // namespace meshlo
