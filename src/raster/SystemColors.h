#pragma once

#include "raster/Types.h"

namespace meshlo {

/// Returns the platform's RGB value of a system color, which is negative. Other colors are returned unchanged.
TColor ColorToRGB(TColor color);

/// Sets the function that looks up the platform's system colors. Without one they are black.
void SetSystemColorSource(TColor (*source)(TColor));

}  // namespace meshlo
