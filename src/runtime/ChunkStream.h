#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "runtime/Streams.h"

// The framing of saved states: chunks of a 32-bit identifier, a 64-bit size and that many bytes, little-endian. A block
// is a chunk with identifier 0 that wraps a sequence of chunks; its reader is given the first one and finds the others
// with RestOfBlock:
//
//   while (ref.More()) {
//     const TChunkInfo chunk = ReadChunkHeader(ref);
//     switch (chunk.ID) { ... }
//     SkipChunk(ref, chunk);
//   }

namespace meshlo {

/// How string chunks are written. The size of the chunk is the length of the text.
enum class ChunkText : std::uint8_t {
  Ansi = 0,  // the program's 8-bit code page, which is UTF-8
  Utf16 = 1,
  Utf8 = 2,
};

/// A stream as a sequence of chunks. Reading ends at End, whatever the chunks say of their sizes.
struct TChunkStreamRef {
  TStream& Stream;
  ChunkText Text;
  std::int64_t End;

  bool More() const { return Stream.Position() < End; }
};

/// From the stream's position to its end.
TChunkStreamRef MakeChunkStreamRef(TStream& stream, ChunkText text);

struct TChunkInfo {
  std::uint32_t ID = 0;  // 0 when there is no chunk
  std::int64_t DataPos = 0;
  std::int64_t DataEnd = 0;
  std::int64_t OuterEnd = 0;  // of the block around it, if any: where the next chunk starts
  bool IsWhole = true;        // false: the sequence ends before the chunk does
};

/// Returns the position of the header.
std::int64_t WriteChunk(const TChunkStreamRef& ref, std::uint32_t id, std::span<const std::byte> data = {});
void WriteStringChunk(const TChunkStreamRef& ref, std::uint32_t id, StringView text);
/// What is written until EndChunkBlock becomes the chunk's data.
std::int64_t BeginChunkBlock(const TChunkStreamRef& ref, std::uint32_t id);
void EndChunkBlock(const TChunkStreamRef& ref, std::int64_t headerPosition);

/// Sizes are cut at the end of the sequence; a negative one ends it.
TChunkInfo ReadChunkHeader(const TChunkStreamRef& ref);
void SkipChunk(const TChunkStreamRef& ref, const TChunkInfo& chunk);
/// The chunks after this one in its block.
TChunkStreamRef RestOfBlock(const TChunkStreamRef& ref, const TChunkInfo& chunk);
/// At most `limit` bytes. Moves to the end of the data.
std::vector<std::byte> ReadChunkData(const TChunkStreamRef& ref, const TChunkInfo& chunk,
                                     std::int64_t limit = INT64_MAX);
String ReadStringChunk(const TChunkStreamRef& ref, const TChunkInfo& chunk);
/// One length byte, then that many UTF-8 bytes.
String ReadShortString(TStream& stream);

}  // namespace meshlo
