#pragma once

#include "platform/Geometry.h"

namespace meshlo {

/// Lets a rectangle that is moved from `current` to `moved` snap to the edges of a neighbour. Each snap narrows the
/// distances, so that with one call per neighbour the nearest edge wins.
void SnapRectToRect(TRect& moved, const TRect& current, const TRect& target, std::int32_t& distanceX,
                    std::int32_t& distanceY);

}  // namespace meshlo
