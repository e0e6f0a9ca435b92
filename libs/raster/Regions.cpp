/*
 * Keeps a free list of native regions and builds the painting operations on top of it through the
 * Cocoa bridge. NewRegion takes a handle from the list or creates one, and DeleteRgn empties it
 * and puts it back, so a reused handle starts empty. Combining goes through the rectangle lists of
 * GetRegionRects, which lets the destination be one of the sources. EndRegions destroys what the
 * list holds and belongs after the last DeleteRgn, because a later call would start a new pool.
 */
#include "raster/Regions.h"

#include <cstdio>
#include <utility>

#include "bindings/CocoaBridge.h"

namespace meshlo {
namespace {

struct RegionPool {
  std::vector<HRGN> Free;
  // Regions handed out and not yet deleted. Those in the free list do not count.
  int Live = 0;
};

/// Freed by EndRegions. A static object would be destroyed while other objects still have regions.
RegionPool* regionPool = nullptr;

RegionPool& Pool() {
  if (!regionPool) regionPool = new RegionPool;
  return *regionPool;
}

RegionRect ToRegionRect(const TRect& r) { return {r.Left, r.Top, r.Width(), r.Height()}; }

HRGN NewRegion() {
  RegionPool& pool = Pool();
  ++pool.Live;
  if (pool.Free.empty()) return Cocoa.CRegionCreate();
  HRGN region = pool.Free.back();
  pool.Free.pop_back();
  return region;
}

void AddAll(HRGN dest, const std::vector<TRect>& rects) {
  for (const TRect& rect : rects) {
    const RegionRect part = ToRegionRect(rect);
    Cocoa.CRegionAdd(dest, &part);
  }
}

RegionKind KindOf(const std::vector<TRect>& rects) {
  return rects.empty() ? NULLREGION : rects.size() == 1 ? SIMPLEREGION : COMPLEXREGION;
}

}  // namespace

HRGN CreateRectRgn(int left, int top, int right, int bottom) {
  HRGN region = NewRegion();
  const RegionRect rect = ToRegionRect({left, top, right, bottom});
  Cocoa.CRegionAdd(region, &rect);
  return region;
}

void DeleteRgn(HRGN region) {
  if (!region) return;
  // Emptied here, because CreateRectRgn only adds its rectangle to whatever NewRegion returns.
  Cocoa.CRegionClear(region);
  Pool().Free.push_back(region);
  --Pool().Live;
}

void SetRectRgn(HRGN region, const TRect& rect) {
  Cocoa.CRegionClear(region);
  const RegionRect part = ToRegionRect(rect);
  Cocoa.CRegionAdd(region, &part);
}

RegionKind CombineRgn(HRGN dest, HRGN source1, HRGN source2, RegionMode mode) {
  if (mode == RGN_AND) {
    HRGN common = NewRegion();
    HRGN scratch = NewRegion();
    Cocoa.CRegionDoAnd(source1, source2, common, scratch);
    const std::vector<TRect> rects = GetRegionRects(common);
    DeleteRgn(scratch);
    DeleteRgn(common);
    // Cleared only after the intersection is computed, because `dest` may be one of the sources.
    Cocoa.CRegionClear(dest);
    AddAll(dest, rects);
    return KindOf(rects);
  }
  // Read the second source first, because it can be the destination.
  const std::vector<TRect> second = mode == RGN_COPY ? std::vector<TRect>() : GetRegionRects(source2);
  // If `dest` is the first source, it already holds the starting content, and only the second
  // source has to be applied.
  if (dest != source1) {
    const std::vector<TRect> first = GetRegionRects(source1);
    Cocoa.CRegionClear(dest);
    AddAll(dest, first);
  }
  if (mode == RGN_OR) AddAll(dest, second);
  if (mode == RGN_DIFF) {
    for (const TRect& rect : second) {
      const RegionRect part = ToRegionRect(rect);
      Cocoa.CRegionRemove(dest, &part);
    }
  }
  return KindOf(GetRegionRects(dest));
}

void OffsetRgn(HRGN region, int dx, int dy) { Cocoa.CRegionOffsetBy(region, dx, dy); }

TRect GetRgnBox(HRGN region) {
  RegionRect box;
  Cocoa.CRegionGetEncompassingRectangle(region, &box);
  return {box.X, box.Y, box.X + box.Width, box.Y + box.Height};
}

bool EqualRgn(HRGN a, HRGN b) { return Cocoa.CRegionIsSameAs(a, b) != 0; }

bool RectInRegion(HRGN region, const TRect& rect) { return !Intersection(GetRgnBox(region), rect).Empty(); }

bool ClipRectToRegion(HRGN region, TRect& rect) {
  HRGN common = NewRegion();
  const RegionRect clip = ToRegionRect(rect);
  Cocoa.CRegionClip(region, &clip, common);
  // Overwrites the rectangle even if there is no overlap.
  rect = GetRgnBox(common);
  DeleteRgn(common);
  return !rect.Empty();
}

std::vector<TRect> GetRegionRects(HRGN region) {
  // Most regions have few rectangles. If the returned count equals the size of the array, there may be more.
  std::vector<RegionRect> parts(64);
  std::int64_t count;
  for (;;) {
    // Set again for each call, which overwrites it with the number returned. With exactly 64
    // rectangles the first call fills the array, so a second one with room for 256 confirms the
    // count.
    count = static_cast<std::int64_t>(parts.size());
    Cocoa.CRegionGetRectangles(region, parts.data(), &count);
    if (count < static_cast<std::int64_t>(parts.size())) break;
    parts.resize(parts.size() * 4);
  }
  std::vector<TRect> rects;
  rects.reserve(static_cast<std::size_t>(count));
  for (std::int64_t i = 0; i < count; ++i) {
    const RegionRect& r = parts[static_cast<std::size_t>(i)];
    rects.push_back({r.X, r.Y, r.X + r.Width, r.Y + r.Height});
  }
  return rects;
}

int LiveRegionCount() { return Pool().Live; }

void EndRegions() {
  RegionPool& pool = Pool();
  if (pool.Live != 0) std::printf("GlobalRgnCount: %d\n", pool.Live);
  for (HRGN region : pool.Free) Cocoa.CRegionDestroy(region);
  delete std::exchange(regionPool, nullptr);
}

}  // namespace meshlo
