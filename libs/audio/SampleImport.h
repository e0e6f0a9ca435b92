#pragma once

#include "audio/LoadResult.h"
#include "runtime/Text.h"

namespace meshlo {

class TWAVSample;

/// The file types that LoadSampleFile reads, as the filter of a file dialog. The last entry covers all of them.
extern const StringView SampleFileFilter;

/// Loads an audio file, whose format is known from its extension, into the sample. The previous content of the sample
/// is lost except for the requests. If the file has no regions, the markers come from the slice file beside it. May
/// also return error codes of the host's libraries.
TLoadResult LoadSampleFile(TWAVSample& sample, StringView fileName);

}  // namespace meshlo
