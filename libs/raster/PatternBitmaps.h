#pragma once

#include "raster/Types.h"

namespace meshlo {

class TBitmap;

/// Returns a checkerboard of 8 x 8 pixels, alternately foreground and transparent. There is one bitmap for each pair of
/// colors, which belongs to the cache.
TBitmap* AllocPatternBitmap(TColor background, TColor foreground);
void FreePatternBitmaps();

}  // namespace meshlo
