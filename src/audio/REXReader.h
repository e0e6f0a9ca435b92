#pragma once

#include "audio/LoadResult.h"
#include "runtime/Text.h"

namespace meshlo {

class TWAVSample;

/// Clears the sample, but for its requests, and fills it with the slices of a REX loop, one behind the other. Each has
/// a marker that knows its beat. lrRefused without the library for such files.
TLoadResult LoadREXFile(TWAVSample& sample, StringView fileName);

}  // namespace meshlo
