#pragma once

#include "raster/Types.h"

namespace meshlo {

/// Returns the platform's RGB value of a system colour, which is negative. Other colours are returned unchanged.
TColor ColorToRGB(TColor color);

/// Sets the function that looks up the platform's system colours. Without one they are black.
void SetSystemColorSource(TColor (*source)(TColor));

}  // namespace meshlo
