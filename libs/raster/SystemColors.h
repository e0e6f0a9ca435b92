#pragma once

#include "raster/Color.h"
#include "raster/Pixels.h"
#include "raster/Types.h"

namespace meshlo {

/// Returns the platform's RGB value of a system color, which is negative. Other colors are returned unchanged.
TColor ColorToRGB(TColor color);
/// Like ColorToRGB, but returns the type that the functions in Color.h use.
inline TColor32 RGBOf(TColor color) { return static_cast<TColor32>(ColorToRGB(color)); }
/// Returns the opaque pixel of a color.
inline TPixel PixelOf(TColor color) { return SwapRedBlueOpaque(RGBOf(color)); }

/// Sets the function that looks up the platform's system colors. Without one they are black.
void SetSystemColorSource(TColor (*source)(TColor));

}  // namespace meshlo
