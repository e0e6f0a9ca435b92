#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "runtime/Streams.h"

// Saved states consist of chunks: a 32-bit identifier, a 64-bit size and that many bytes of data, all little-endian. A
// sequence of chunks is read like this:
//
//   while (ref.More()) {
//     const TChunkInfo chunk = ReadChunkHeader(ref);
//     switch (chunk.ID) { ... }
//     SkipChunk(ref, chunk);
//   }
//
// A chunk with identifier 0 is a block: its data is another sequence of chunks. For a block, ReadChunkHeader returns
// the first chunk inside, RestOfBlock returns the others, and SkipChunk skips them all.

namespace meshlo {

/// The encoding of text in string chunks. The text has no terminating zero: its length is the size of the chunk.
enum class ChunkText : std::uint8_t {
  Ansi = 0,  // the program's 8-bit code page, which is UTF-8
  Utf16 = 1,
  Utf8 = 2,
};

/// A sequence of chunks in a stream. Chunks are never read beyond End, whatever size they claim to have.
struct TChunkStreamRef {
  TStream& Stream;
  ChunkText Text;
  std::int64_t End;

  bool More() const { return Stream.Position() < End; }
};

/// Returns the chunks from the stream's position to its end.
TChunkStreamRef MakeChunkStreamRef(TStream& stream, ChunkText text);

struct TChunkInfo {
  std::uint32_t ID = 0;  // 0 if there is no chunk
  std::int64_t DataPos = 0;
  std::int64_t DataEnd = 0;
  std::int64_t OuterEnd = 0;  // start of the next chunk; for the first chunk of a block, the end of that block
  bool IsWhole = true;        // false if the size is negative, or reaches past the end of the sequence
};

/// Returns the position of the header.
std::int64_t WriteChunk(const TChunkStreamRef& ref, std::uint32_t id, std::span<const std::byte> data = {});
void WriteStringChunk(const TChunkStreamRef& ref, std::uint32_t id, StringView text);
/// Begins a chunk whose data is everything written until EndChunkBlock. Returns the position of the header.
std::int64_t BeginChunkBlock(const TChunkStreamRef& ref, std::uint32_t id);
void EndChunkBlock(const TChunkStreamRef& ref, std::int64_t headerPosition);

/// Reads the next header. Data that reaches past the end of the sequence is cut off there. A chunk with a negative size
/// is empty, and the last one of the sequence.
TChunkInfo ReadChunkHeader(const TChunkStreamRef& ref);
void SkipChunk(const TChunkStreamRef& ref, const TChunkInfo& chunk);
/// Returns the chunks of a block that come after `chunk`, the first one.
TChunkStreamRef RestOfBlock(const TChunkStreamRef& ref, const TChunkInfo& chunk);
/// Returns at most `limit` bytes, and moves to the end of the chunk's data.
std::vector<std::byte> ReadChunkData(const TChunkStreamRef& ref, const TChunkInfo& chunk,
                                     std::int64_t limit = INT64_MAX);
String ReadStringChunk(const TChunkStreamRef& ref, const TChunkInfo& chunk);
/// Reads a length byte and that many bytes of UTF-8.
String ReadShortString(TStream& stream);

}  // namespace meshlo
