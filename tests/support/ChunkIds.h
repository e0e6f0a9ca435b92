#pragma once

#include "runtime/ChunkStream.h"

/// Returns the IDs of all chunks from the stream's position to its end.
inline std::vector<std::uint32_t> ChunkIds(meshlo::TStream& stream) {
  std::vector<std::uint32_t> ids;
  for (const auto ref = MakeChunkStreamRef(stream, meshlo::ChunkText::Ansi); ref.More();) {
    const meshlo::TChunkInfo chunk = ReadChunkHeader(ref);
    ids.push_back(chunk.ID);
    SkipChunk(ref, chunk);
  }
  return ids;
}
