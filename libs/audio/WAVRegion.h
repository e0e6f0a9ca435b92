#pragma once

#include <cstdint>
#include <limits>
#include <vector>

#include "runtime/Text.h"

namespace meshlo {

/// The purpose of a region, which WAV files store.
enum TRegionKind : std::uint8_t { rkLoop, rkRegion, rkBeat, rkDownbeat, rkTrack, rkIndex, rkSlice, rkNone };

/// A part of a sample, or a marker: a single position, whose part ends where the next region starts.
struct TWAVRegion {
  static constexpr std::int64_t Marker = std::numeric_limits<std::int64_t>::max();

  std::int64_t Start = -1;  // -1: there is no such region
  std::int64_t End = Marker;
  String Name{}, Text{};
  double BeatPosition = -1;       // in beats from the start of the sample, -1 if unknown
  std::int32_t TriggerNote = -1;  // MIDI note, -1 for none
  TRegionKind Kind = rkBeat;
  std::int32_t CueID = std::numeric_limits<std::int32_t>::max();  // identifies the region in a file

  bool IsMarker() const { return End == Marker; }
};
using TWAVRegions = std::vector<TWAVRegion>;

}  // namespace meshlo
