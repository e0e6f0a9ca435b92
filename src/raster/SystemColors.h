#pragma once

#include "raster/Types.h"

namespace meshlo {

/// A negative (system) colour becomes the RGB colour that the platform shows; any other comes back unchanged.
TColor ColorToRGB(TColor color);

/// The platform's table of system colours, set when the bridge is bound.
void SetSystemColorSource(TColor (*source)(TColor));

}  // namespace meshlo
