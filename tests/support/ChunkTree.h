/*
 * Turns a byte sequence into a tree of chunks and back, each chunk being a 32-bit ID, a 64-bit
 * size and that many bytes. ID 0 marks a chunk that holds further chunks, which are read
 * recursively.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "runtime/Streams.h"

// Splits saved states into chunks, and puts chunks together again.

namespace state {

/// A chunk with either data or further chunks.
struct ChunkTree {
  std::uint32_t ID = 0;
  std::vector<std::byte> Data;
  std::vector<ChunkTree> Parts;
};

inline std::vector<ChunkTree> ReadChunks(std::span<const std::byte> bytes) {
  std::vector<ChunkTree> chunks;
  for (meshlo::ByteReader reader(bytes); !reader.AtEnd();) {
    ChunkTree& chunk = chunks.emplace_back();
    chunk.ID = reader.Get<std::uint32_t>();
    const auto data = reader.Take(reader.Get<std::uint64_t>());
    if (chunk.ID == 0) {
      chunk.Parts = ReadChunks(data);
    } else {
      chunk.Data.assign(data.begin(), data.end());
    }
  }
  return chunks;
}

inline void WriteChunks(meshlo::TMemoryStream& stream, const std::vector<ChunkTree>& chunks) {
  for (const ChunkTree& chunk : chunks) {
    // The size precedes the content, so each level is first built in its own stream. Three bytes
    // of data make a chunk of 4 + 8 + 3 = 15 bytes.
    meshlo::TMemoryStream data;
    data.Put(chunk.Data);
    WriteChunks(data, chunk.Parts);
    stream.Put(chunk.ID);
    stream.Put(data.Size());
    stream.Put(data.Bytes());
  }
}

}  // namespace state
