#pragma once

#include <vector>

#include "platform/Geometry.h"

namespace meshlo {

/// Returns the point nearest to `wish` that is inside none of the taken areas, and neither above nor to the left of
/// `corner`. Horizontal distances are multiplied by `sideways`, so a high value prefers points above and below.
TPoint FindFreePlace(std::vector<TRect> taken, TPoint wish, TPoint corner, float sideways);

}  // namespace meshlo
