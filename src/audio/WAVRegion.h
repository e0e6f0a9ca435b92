#pragma once

#include <cstdint>
#include <limits>
#include <vector>

#include "runtime/Text.h"

namespace meshlo {

/// What a region stands for; WAV files store it.
enum TRegionKind : std::uint8_t { rkLoop, rkRegion, rkBeat, rkDownbeat, rkTrack, rkIndex, rkSlice, rkNone };

/// A part of a sample, or a marker: a place whose part reaches to the next one.
struct TWAVRegion {
  static constexpr std::int64_t Marker = std::numeric_limits<std::int64_t>::max();

  std::int64_t Start = -1;  // -1: there is no such region
  std::int64_t End = Marker;
  String Name{}, Text{};
  double BeatPosition = -1;       // in beats from the start of the music, -1 when unknown
  std::int32_t TriggerNote = -1;  // MIDI note, -1 for none
  TRegionKind Kind = rkBeat;
  std::int32_t CueID = std::numeric_limits<std::int32_t>::max();  // how a file, or whoever works on regions, knows it

  bool IsMarker() const { return End == Marker; }
};
using TWAVRegions = std::vector<TWAVRegion>;

}  // namespace meshlo
