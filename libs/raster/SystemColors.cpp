/*
 * Resolves negative colors through one replaceable lookup function; setting it to null makes them
 * black again.
 */
#include "raster/SystemColors.h"

namespace meshlo {

namespace {
TColor (*systemColors)(TColor) = nullptr;
}

void SetSystemColorSource(TColor (*source)(TColor)) { systemColors = source; }

TColor ColorToRGB(TColor color) {
  if (color >= 0) return color;
  return systemColors ? systemColors(color) : 0;
}

}  // namespace meshlo
