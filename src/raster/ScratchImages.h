#pragma once

#include "raster/DIB.h"

// Images for a moment's work, kept for the next one. Main thread only.

namespace meshlo {

/// A 32-bit image of at least this size, with the clip rectangle set to the size and pixels left from earlier work.
/// Draw only inside the clip. It stays the pool's: give it back with ReleaseScratchDIB.
TDIB* AcquireScratchDIB(std::int32_t width, std::int32_t height, bool memoryImage = false);
void ReleaseScratchDIB(TDIB* image);
/// Frees the images that are not in use.
void FreeAllScratchDIBs();

}  // namespace meshlo
