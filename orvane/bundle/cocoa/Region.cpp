/*
 * Implements the region functions of the bridge on top of `QRegion`. A handle is a pointer to a
 * `RegionObject` that `CRegionCreate` allocates and `CRegionDestroy` frees; the other functions
 * dereference it directly and change or read its `Area`.
 */
#include "bundle/cocoa/Region.h"

#include <algorithm>

namespace meshlo {

namespace {

QRect ToQRect(const RegionRect& rect) { return {rect.X, rect.Y, rect.Width, rect.Height}; }

}  // namespace

RegionHandle CRegionCreate() { return new RegionObject; }
void CRegionDestroy(RegionHandle region) { delete region; }
void CRegionAdd(RegionHandle region, const RegionRect* rect) { region->Area += ToQRect(*rect); }
void CRegionRemove(RegionHandle region, const RegionRect* rect) { region->Area -= ToQRect(*rect); }
void CRegionClip(RegionHandle source, const RegionRect* rect, RegionHandle destination) {
  // The intersection is complete before it is assigned, so `source` and `destination` may be the
  // same region.
  destination->Area = source->Area & ToQRect(*rect);
}
void CRegionClear(RegionHandle region) { region->Area = QRegion(); }
void CRegionOffsetBy(RegionHandle region, std::int64_t dx, std::int64_t dy) {
  region->Area.translate(static_cast<int>(dx), static_cast<int>(dy));
}

void CRegionGetEncompassingRectangle(RegionHandle region, RegionRect* rect) {
  const QRect bounds = region->Area.boundingRect();
  *rect = {bounds.x(), bounds.y(), bounds.width(), bounds.height()};
}

std::uint8_t CRegionIsSameAs(RegionHandle a, RegionHandle b) { return a->Area == b->Area; }

// `count` holds the capacity of `rects` on entry and the number written on return: with 3
// rectangles and a count of 2, the first 2 are written.
void CRegionGetRectangles(RegionHandle region, RegionRect* rects, std::int64_t* count) {
  *count = std::min<std::int64_t>(*count, region->Area.rectCount());
  std::transform(region->Area.begin(), region->Area.begin() + *count, rects, [](const QRect& rect) {
    return RegionRect{rect.x(), rect.y(), rect.width(), rect.height()};
  });
}

void CRegionDoAnd(RegionHandle a, RegionHandle b, RegionHandle destination, RegionHandle) {
  destination->Area = a->Area & b->Area;
}

}  // namespace meshlo
