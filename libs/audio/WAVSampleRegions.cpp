/*
 * Keeps the loop and the regions of a sample consistent with its frames. Functions that delete,
 * scale or move regions first change or mark them, where a Start of -1 means removal, and then
 * call Validate to erase, sort and limit them. Validate uses the current Length(), so the frames
 * must have their new length by then. AddRegion and RegionEnd rely on the sorted order for their
 * binary searches.
 */
#include <cmath>
#include <set>
#include <tuple>

#include "audio/WAVSample.h"

namespace meshlo {
namespace {

bool StartsBefore(const TWAVRegion& a, const TWAVRegion& b) { return a.Start < b.Start; }

/// Marks duplicates for removal. The last of several equal regions stays.
void DropDuplicates(TWAVRegions& regions) {
  using Key = std::tuple<std::int64_t, std::int64_t, std::int32_t, int, StringView, StringView>;
  std::set<Key> seen;
  for (auto region = regions.rbegin(); region != regions.rend(); ++region) {
    // `beat` and `cue` are not compared, so regions that differ only in these count as duplicates.
    const auto& [start, end, name, text, beat, note, kind, cue] = *region;
    if (!seen.emplace(start, end, note, kind, name, text).second) region->Start = -1;
  }
}

}  // namespace

void TWAVSample::Validate(unsigned options) {
  if (HasLoop() && !(options & vaKeepLoop)) {
    // The end comes first because it limits the start. In an empty sample both become -1, which
    // removes the loop.
    Loop.End = std::min(Loop.End, Length() - 1);
    Loop.Start = std::min(Loop.Start, Loop.End);
  }
  if (options & vaNoDuplicates) DropDuplicates(Regions);
  std::erase_if(Regions, [this](const TWAVRegion& region) {
    return region.Start < 0 || region.Start >= region.End || region.Start >= Length();
  });
  // Must precede the loop below, where RegionEnd searches by Start. Regions with equal starts keep
  // their order.
  std::ranges::stable_sort(Regions, StartsBefore);
  for (std::size_t i = 0; i < Regions.size(); ++i) {
    TWAVRegion& region = Regions[i];
    if (!region.IsMarker()) {
      region.End = std::min(region.End, Length() - 1);
    } else if (options & vaEndMarkers) {
      region.End = RegionEnd(i);
    }
  }
}

void TWAVSample::SetLoop(std::int64_t start, std::int64_t end) {
  Loop.Start = start;
  Loop.End = end;
}

std::size_t TWAVSample::AddRegion(StringView name, std::int64_t start, std::int64_t end) {
  TWAVRegion region;
  region.Name = name;
  region.End = end == TWAVRegion::Marker ? end : std::min(end, Length() - 1);
  region.Start = std::min(start, region.End);
  // Inserts behind regions with the same start. The indices of later regions grow by one.
  const auto place = Regions.insert(std::ranges::upper_bound(Regions, region, StartsBefore), region);
  return static_cast<std::size_t>(place - Regions.begin());
}

std::int64_t TWAVSample::RegionEnd(std::size_t index) const {
  const TWAVRegion& region = Regions[index];
  if (!region.IsMarker()) return region.End;
  // Skips regions that share this start, as their part would otherwise end before it begins. With
  // markers at 0 and 100 in 300 frames, the parts end at 99 and 299.
  const auto next = std::ranges::upper_bound(Regions, region, StartsBefore);
  return next == Regions.end() ? Length() - 1 : next->Start - 1;
}

void TWAVSample::DeleteRegions(std::int64_t first, std::int64_t last, unsigned kinds) {
  const auto inside = [=](std::int64_t frame) { return frame >= first && frame <= last; };
  const auto deletes = [&](const TWAVRegion& region) {
    // A region that surrounds the range without beginning or ending in it stays.
    return (kinds >> region.Kind & 1) != 0 && (inside(region.Start) || (!region.IsMarker() && inside(region.End)));
  };
  if (HasLoop() && deletes(Loop)) Loop = {.Kind = rkLoop};
  std::erase_if(Regions, deletes);
  Validate();
}

void TWAVSample::ScaleRegions(double ratio) {
  const auto scaled = [ratio](std::int64_t frame) { return std::llrint(static_cast<double>(frame) * ratio); };
  const auto scale = [&](TWAVRegion& region) {
    if (region.Start < 0) return;
    region.Start = scaled(region.Start);
    // Scales the frame after the end, so that adjacent regions stay adjacent: at ratio 2, 0 to 99
    // becomes 0 to 199, and a region from 100 on starts at 200.
    if (!region.IsMarker()) region.End = scaled(region.End + 1) - 1;
  };
  scale(Loop);
  for (TWAVRegion& region : Regions) scale(region);
  Validate();
}

/// Adjusts loop and regions after `count` frames were inserted at `at`, or -`count` frames were deleted there.
void TWAVSample::MoveRegions(std::int64_t at, std::int64_t count) {
  // When frames are inserted, this lies before `at`, so the tests for deleted frames below cannot
  // be true.
  const std::int64_t deletedEnd = at - count;
  const double beats = BeatsOf(static_cast<double>(count), Tempo);
  const auto move = [=](TWAVRegion& region) {
    if (region.Start < 0) return;
    if (region.Start >= at) {
      // If 10 frames are deleted at 50, a start at 55 is marked for removal and one at 70 moves to
      // 60.
      region.Start = region.Start < deletedEnd ? -1 : region.Start + count;
      if (region.BeatPosition >= 0) region.BeatPosition = std::max(region.BeatPosition + beats, 0.0);
    }
    if (!region.IsMarker() && region.End >= at) region.End = region.End < deletedEnd ? at : region.End + count;
  };
  if (!RegionsLocked) {
    move(Loop);
    for (TWAVRegion& region : Regions) move(region);
  }
  Validate();
}

}  // namespace meshlo
