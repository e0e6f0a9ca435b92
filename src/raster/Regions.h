#pragma once

#include <memory>
#include <vector>

#include "bindings/CocoaBridge.h"
#include "raster/Types.h"

// Regions of pixels, as painting uses them. Main thread only. A region is deleted by whoever made it; deleted ones are
// kept for the next that is wanted.

namespace meshlo {

using HRGN = RegionHandle;

enum RegionKind : int { NULLREGION = 1, SIMPLEREGION = 2, COMPLEXREGION = 3 };
enum RegionMode : int { RGN_AND = 1, RGN_OR = 2, RGN_DIFF = 4, RGN_COPY = 5 };

HRGN CreateRectRgn(int left, int top, int right, int bottom);
inline HRGN CreateRectRgnIndirect(const TRect& r) { return CreateRectRgn(r.Left, r.Top, r.Right, r.Bottom); }
void DeleteRgn(HRGN region);
void SetRectRgn(HRGN region, const TRect& rect);
/// `dest` may be one of the two sources. The second source is not looked at in RGN_COPY.
RegionKind CombineRgn(HRGN dest, HRGN source1, HRGN source2, RegionMode mode);
void OffsetRgn(HRGN region, int dx, int dy);
/// The smallest rectangle around the region.
TRect GetRgnBox(HRGN region);
bool EqualRgn(HRGN a, HRGN b);
/// Whether the rectangle overlaps the region's box.
bool RectInRegion(HRGN region, const TRect& rect);
/// Shrinks the rectangle to the box of what it has in common with the region; false when that is nothing.
bool ClipRectToRegion(HRGN region, TRect& rect);
/// The rectangles that make up the region.
std::vector<TRect> GetRegionRects(HRGN region);

struct RegionDeleter {
  void operator()(HRGN region) const { DeleteRgn(region); }
};
using TOwnedRegion = std::unique_ptr<std::remove_pointer_t<HRGN>, RegionDeleter>;

/// Regions that were made and not deleted.
int LiveRegionCount();
/// Frees the kept regions. Says on standard output when some were never deleted.
void EndRegions();

}  // namespace meshlo
