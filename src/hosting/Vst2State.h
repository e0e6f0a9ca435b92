#pragma once

#include <optional>
#include <vector>

#include "runtime/Streams.h"

namespace meshlo {

/// The saved state of a VST 2 plug-in. Projects contain ten versions of it, all of which ReadVst2State can read.
struct TVst2State {
  static constexpr std::int32_t Version = -9;  // the version that is written
  static constexpr std::int32_t LongSizeFollows = -2;
  static constexpr std::size_t NameSize = 25;  // bytes of a stored program name, with its terminating zero
  static constexpr std::size_t ChunkRoom = 4;  // spare capacity for the bytes that RestoreChunk appends
  enum Flag : std::uint8_t { AllProgramsFlag = 1, NoCyclePositionsFlag = 2, TracksProgramsFlag = 4, HasChunksFlag = 8 };

  bool IsEmpty = false;             // the state is marked as empty
  std::optional<bool> AllPrograms;  // all programs were saved, not only the current one; missing in old versions
  bool CyclePositions = true;
  std::optional<std::int32_t> Program;  // index of the current program
  std::vector<std::byte> Chunk;         // the plug-in's own data for all programs
  bool IsProgramChunk = false;          // Chunk contains only the current program
  std::vector<float> Values;            // parameter values of one program, or of each in turn
  std::vector<String> Names;            // program names
};

/// hasChunks: the plug-in can save its state as a chunk. Throws EReadError if the state is damaged or its version is
/// newer.
TVst2State ReadVst2State(TStream& stream, bool hasChunks);

}  // namespace meshlo
