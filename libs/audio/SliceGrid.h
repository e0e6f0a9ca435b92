#pragma once

#include <cstddef>
#include <span>

#include "runtime/Text.h"

namespace meshlo {

class TWAVSample;

/// Gives a sample without regions the markers and the tempo from the slice file beside `fileName`, if there is one. It
/// has the same name with the extension ".ZGR".
void ApplySliceGridFile(TWAVSample& sample, StringView fileName);
/// Applies the content of such a file. A damaged file, or one in an older format, changes nothing.
void ApplySliceGrid(TWAVSample& sample, std::span<const std::byte> grid);

}  // namespace meshlo
