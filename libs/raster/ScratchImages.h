#pragma once

#include "raster/DIB.h"

// A pool of images for temporary use. Main thread only.

namespace meshlo {

/// Returns a 32-bit image of at least this size, which may still contain pixels of its last use. The clip rectangle has
/// exactly the requested size: draw only inside it. The image belongs to the pool; give it back with ReleaseScratchDIB.
TDIB* AcquireScratchDIB(std::int32_t width, std::int32_t height, bool memoryImage = false);
void ReleaseScratchDIB(TDIB* image);
void FreeUnusedScratchDIBs();

}  // namespace meshlo
