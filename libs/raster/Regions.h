#pragma once

#include <memory>
#include <vector>

#include "bindings/abi/CocoaBridge.h"
#include "platform/Geometry.h"

// Regions of pixels for painting. Main thread only. Callers delete the regions that they create. Deleted regions are
// kept for reuse.

namespace meshlo {

using HRGN = RegionHandle;

enum RegionKind : int { NULLREGION = 1, SIMPLEREGION = 2, COMPLEXREGION = 3 };
enum RegionMode : int { RGN_AND = 1, RGN_OR = 2, RGN_DIFF = 4, RGN_COPY = 5 };

HRGN CreateRectRgn(int left, int top, int right, int bottom);
inline HRGN CreateRectRgnIndirect(const TRect& r) { return CreateRectRgn(r.Left, r.Top, r.Right, r.Bottom); }
void DeleteRgn(HRGN region);
void SetRectRgn(HRGN region, const TRect& rect);
/// `dest` may be one of the two sources. RGN_COPY ignores the second source.
RegionKind CombineRgn(HRGN dest, HRGN source1, HRGN source2, RegionMode mode);
void OffsetRgn(HRGN region, int dx, int dy);
/// Returns the smallest rectangle around the region.
TRect GetRgnBox(HRGN region);
bool EqualRgn(HRGN a, HRGN b);
/// Returns whether the rectangle overlaps the smallest rectangle around the region.
bool RectInRegion(HRGN region, const TRect& rect);
/// Reduces the rectangle to the bounds of its intersection with the region. Returns whether they intersect.
bool ClipRectToRegion(HRGN region, TRect& rect);
/// Returns the rectangles that make up the region.
std::vector<TRect> GetRegionRects(HRGN region);

struct RegionDeleter {
  void operator()(HRGN region) const { DeleteRgn(region); }
};
using TOwnedRegion = std::unique_ptr<std::remove_pointer_t<HRGN>, RegionDeleter>;

/// Returns the number of regions that have not been deleted yet.
int LiveRegionCount();
/// Frees the regions that were kept for reuse. Regions that were never deleted are reported on standard output.
void EndRegions();

}  // namespace meshlo
