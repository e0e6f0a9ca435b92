#pragma once

#include "audio/LoadResult.h"
#include "runtime/Text.h"

namespace meshlo {

class TWAVSample;

/// The files that LoadSampleFile reads, for a dialog that opens one. The last entry stands for all of them.
extern const StringView SampleFileFilter;

/// Clears the sample, but for its requests, and fills it from an audio file of any kind that its name's ending tells. A
/// file of slices beside it gives a sample without regions its markers. May answer further errors of the host's
/// libraries.
TLoadResult LoadSampleFile(TWAVSample& sample, StringView fileName);

}  // namespace meshlo
