#pragma once

#include "platform/Geometry.h"

namespace meshlo {

/// Snaps a rectangle to the edges of a neighbor if they are closer than the distances. `current` is the rectangle
/// before any snapping, `moved` the result. Each snap reduces the distances, so that with one call per neighbor the
/// nearest edge wins.
void SnapRectToRect(TRect& moved, const TRect& current, const TRect& target, std::int32_t& distanceX,
                    std::int32_t& distanceY);

}  // namespace meshlo
