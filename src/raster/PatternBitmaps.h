#pragma once

#include "raster/Types.h"

namespace meshlo {

class TBitmap;

/// A checkerboard of 8 x 8 pixels, every other one transparent, made once for each pair of colours. It stays the
/// cache's.
TBitmap* AllocPatternBitmap(TColor background, TColor foreground);
void FreePatternBitmaps();

}  // namespace meshlo
