#pragma once

#include <cstdint>

namespace meshlo {

// Definitions that the reader and the writer of WAV files share.

/// Returns the number for the name of a chunk. The first character is in the lowest byte, as in the file.
constexpr std::uint32_t ChunkId(const char (&text)[5]) {
  std::uint32_t id = 0;
  for (int i = 3; i >= 0; --i) id = id << 8 | static_cast<unsigned char>(text[i]);
  return id;
}

constexpr std::uint16_t WaveInteger = 1, WaveFloat = 3, WaveExtensible = 0xFFFE;
/// Stands in for a size that is too large for its field. The chunk "ds64" has the real size.
constexpr std::uint32_t SizeElsewhere = 0xFFFFFFFF;

/// Indexed by TRegionKind.
constexpr std::uint32_t RegionPurposes[] = {ChunkId("loop"), ChunkId("rgn "), ChunkId("beat"), ChunkId("dwnb"),
                                            ChunkId("trak"), ChunkId("indx"), ChunkId("wtsc"), ChunkId("none")};

// Flags of the chunk "acid".
constexpr std::uint32_t AcidOneShot = 1, AcidStretch = 4, AcidOther = 16;

// A list of slices ("strc") has a header of seven numbers, then its entries.
constexpr std::uint32_t SliceHeaderSize = 28, SliceEntrySize = 32;
constexpr std::uint32_t UserSlice = 0, DetectedSlice = 2;

constexpr std::uint32_t TriggerEntrySize = 24;
constexpr std::uint8_t MidiNoteOn = 0x90;

}  // namespace meshlo
