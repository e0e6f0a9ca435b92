#pragma once

#include <cstddef>
#include <span>

#include "runtime/Text.h"

namespace meshlo {

class TWAVSample;

/// Gives a sample without regions the markers and the tempo of the file of slices beside `fileName`, if there is one:
/// the same name with the ending ".ZGR".
void ApplySliceGridFile(TWAVSample& sample, StringView fileName);
/// The same for what such a file holds. A damaged one, or one of an older kind, changes nothing.
void ApplySliceGrid(TWAVSample& sample, std::span<const std::byte> grid);

}  // namespace meshlo
