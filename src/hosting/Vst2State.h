#pragma once

#include <optional>
#include <vector>

#include "runtime/Streams.h"

namespace meshlo {

/// The saved state of a VST 2 plug-in. Projects hold it in ten versions, which only ReadVst2State tells apart.
struct TVst2State {
  static constexpr std::int32_t Version = -9;  // that is written
  static constexpr std::int32_t LongSizeFollows = -2;
  static constexpr std::size_t NameSize = 25;  // of a program's stored name, with the zero at its end
  static constexpr std::size_t ChunkRoom = 4;  // behind a chunk, for what RestoreChunk adds
  enum Flag : std::uint8_t { AllProgramsFlag = 1, NoCyclePositionsFlag = 2, TracksProgramsFlag = 4, HasChunksFlag = 8 };

  bool IsEmpty = false;             // it says that it holds nothing
  std::optional<bool> AllPrograms;  // the state of all programs was saved; old versions do not say it
  bool CyclePositions = true;
  std::optional<std::int32_t> Program;  // the current one
  std::vector<std::byte> Chunk;         // the plug-in's own, of its bank
  bool IsProgramChunk = false;          // of the current program instead
  std::vector<float> Values;            // of the parameters, of one program or of each
  std::vector<String> Names;            // of the programs
};

/// `hasChunks`: the plug-in has chunks of its own. Raises EReadError when the state is damaged or of a later version.
TVst2State ReadVst2State(TStream& stream, bool hasChunks);

}  // namespace meshlo
