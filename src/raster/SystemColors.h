#pragma once

#include "raster/Color.h"
#include "raster/Pixels.h"
#include "raster/Types.h"

namespace meshlo {

/// A negative (system) colour becomes the RGB colour that the platform shows; any other comes back unchanged.
TColor ColorToRGB(TColor color);
inline TColor32 RGBOf(TColor color) { return static_cast<TColor32>(ColorToRGB(color)); }
inline TPixel PixelOf(TColor color) { return SwapRedBlueOpaque(RGBOf(color)); }

/// The platform's table of system colours, set when the bridge is bound.
void SetSystemColorSource(TColor (*source)(TColor));

}  // namespace meshlo
