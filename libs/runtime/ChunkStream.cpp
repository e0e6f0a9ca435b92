/*
 * Writes and reads sequences of chunks, and keeps a reader inside its sequence even if stored
 * sizes are wrong. ReadHeader limits each chunk to the end it is given, and the other chunk
 * readers move the stream by the positions in the resulting TChunkInfo, not by the stored size.
 * References share one stream and its position, so the rest of a block has to be read before
 * SkipChunk leaves that block.
 */
#include "runtime/ChunkStream.h"

#include <algorithm>
#include <cstring>

namespace meshlo {
namespace {

constexpr std::int64_t HeaderSize = 12;

std::span<const std::byte> Bytes(const auto& text) { return std::as_bytes(std::span(text.data(), text.size())); }

/// Reads a header, and limits the chunk's data to `end`.
TChunkInfo ReadHeader(TStream& stream, std::int64_t end) {
  if (end - stream.Position() < HeaderSize) {
    // With no room for a header, every position is `end`, so that SkipChunk ends the caller's
    // loop.
    return {.DataPos = end, .DataEnd = end, .OuterEnd = end, .IsWhole = false};
  }
  TChunkInfo chunk{.ID = stream.Get<std::uint32_t>()};
  const auto size = stream.Get<std::int64_t>();
  chunk.DataPos = stream.Position();
  // Limiting the size before adding it avoids overflow. Size 100 with 40 bytes left gives DataPos
  // + 40, and IsWhole becomes false.
  chunk.DataEnd = size < 0 ? chunk.DataPos : chunk.DataPos + std::min(size, end - chunk.DataPos);
  chunk.OuterEnd = size < 0 ? end : chunk.DataEnd;
  chunk.IsWhole = size == chunk.DataEnd - chunk.DataPos;
  return chunk;
}

}  // namespace

TChunkStreamRef MakeChunkStreamRef(TStream& stream, ChunkText text) { return {stream, text, stream.Size()}; }

std::int64_t WriteChunk(const TChunkStreamRef& ref, std::uint32_t id, std::span<const std::byte> data) {
  const std::int64_t position = ref.Stream.Position();
  ref.Stream.Put(id);
  ref.Stream.Put(static_cast<std::int64_t>(data.size()));
  ref.Stream.Put(data);
  return position;
}

void WriteStringChunk(const TChunkStreamRef& ref, std::uint32_t id, StringView text) {
  if (ref.Text == ChunkText::Utf16) {
    WriteChunk(ref, id, Bytes(text));
  } else {
    WriteChunk(ref, id, Bytes(ToUtf8(text)));
  }
}

std::int64_t BeginChunkBlock(const TChunkStreamRef& ref, std::uint32_t id) { return WriteChunk(ref, id); }

void EndChunkBlock(const TChunkStreamRef& ref, std::int64_t headerPosition) {
  const std::int64_t end = ref.Stream.Position();
  // Fills in the size behind the 4-byte identifier: a header at 100 and an end at 150 give 150 -
  // 100 - 12 = 38.
  ref.Stream.SetPosition(headerPosition + 4);
  ref.Stream.Put(end - headerPosition - HeaderSize);
  ref.Stream.SetPosition(end);
}

TChunkInfo ReadChunkHeader(const TChunkStreamRef& ref) {
  const TChunkInfo outer = ReadHeader(ref.Stream, ref.End);
  if (outer.ID != 0) return outer;
  // Goes down one level only: a block directly inside a block is returned with ID 0.
  TChunkInfo inner = ReadHeader(ref.Stream, outer.DataEnd);
  inner.OuterEnd = outer.OuterEnd;
  inner.IsWhole = inner.IsWhole && outer.IsWhole;
  return inner;
}

void SkipChunk(const TChunkStreamRef& ref, const TChunkInfo& chunk) { ref.Stream.SetPosition(chunk.OuterEnd); }

TChunkStreamRef RestOfBlock(const TChunkStreamRef& ref, const TChunkInfo& chunk) {
  ref.Stream.SetPosition(chunk.DataEnd);
  return {ref.Stream, ref.Text, chunk.OuterEnd};
}

std::vector<std::byte> ReadChunkData(const TChunkStreamRef& ref, const TChunkInfo& chunk, std::int64_t limit) {
  ref.Stream.SetPosition(chunk.DataPos);
  std::vector<std::byte> data = ref.Stream.ReadRest(std::min(chunk.DataEnd - chunk.DataPos, limit));
  ref.Stream.SetPosition(chunk.DataEnd);
  return data;
}

String ReadStringChunk(const TChunkStreamRef& ref, const TChunkInfo& chunk) {
  const std::vector<std::byte> data = ReadChunkData(ref, chunk);
  if (ref.Text != ChunkText::Utf16) return ToUtf16({reinterpret_cast<const char*>(data.data()), data.size()});
  // An odd last byte is dropped: 7 bytes give 3 characters.
  String text(data.size() / 2, u'\0');
  if (!text.empty()) std::memcpy(text.data(), data.data(), 2 * text.size());
  return text;
}

String ReadShortString(TStream& stream) {
  std::string text(stream.Get<std::uint8_t>(), '\0');
  stream.ReadBuffer(text.data(), static_cast<std::int64_t>(text.size()));
  return ToUtf16(text);
}

}  // namespace meshlo
