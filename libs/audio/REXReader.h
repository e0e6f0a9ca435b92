#pragma once

#include "audio/LoadResult.h"
#include "runtime/Text.h"

namespace meshlo {

class TWAVSample;

/// Loads the slices of a REX loop into the sample, one after the other. The previous content of the sample is lost
/// except for the requests. Each slice has a marker with its position in beats. Returns lrRefused if the library for
/// such files is missing.
TLoadResult LoadREXFile(TWAVSample& sample, StringView fileName);

}  // namespace meshlo
