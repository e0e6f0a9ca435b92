/*
 * Writes chunks to a memory stream and reads them back, checking positions, text encodings, nested
 * blocks and damaged input. A chunk is a header of 12 bytes, a 32-bit ID and a 64-bit size,
 * followed by its data. Writing and reading share one stream position, so a test rewinds before it
 * reads.
 */
#include "runtime/ChunkStream.h"

#include <gtest/gtest.h>

#include "support/ChunkIds.h"

using namespace meshlo;

namespace {

std::span<const std::byte> Bytes(std::string_view text) { return std::as_bytes(std::span(text)); }

}  // namespace

TEST(ChunkStream, StoresTheSizeOfAFinishedBlock) {
  TMemoryStream stream;
  const auto ref = MakeChunkStreamRef(stream, ChunkText::Utf16);
  const std::int64_t block = BeginChunkBlock(ref, 7);
  WriteChunk(ref, 1, Bytes("four"));
  WriteChunk(ref, 2, Bytes("sixteen bytes..."));
  EndChunkBlock(ref, block);
  // 12 for the block's header, 12 + 4 for the first chunk and 12 + 16 for the second make 56. The
  // stored size, which follows the 4-byte ID, leaves out the block's own header: 56 - 12 = 44.
  EXPECT_EQ(stream.Position(), 56);
  stream.SetPosition(4);
  EXPECT_EQ(stream.Get<std::int64_t>(), 44);
}

TEST(ChunkStream, EncodesText) {
  for (const auto& [text, size] : {std::pair{ChunkText::Utf16, 6}, {ChunkText::Utf8, 4}, {ChunkText::Ansi, 4}}) {
    TMemoryStream stream;
    WriteStringChunk(MakeChunkStreamRef(stream, text), 9, u"ab\u00E9");
    WriteStringChunk(MakeChunkStreamRef(stream, text), 10, u"");
    EXPECT_EQ(stream.Size(), 24 + size);
    stream.SetPosition(0);
    const auto ref = MakeChunkStreamRef(stream, text);
    EXPECT_EQ(ReadStringChunk(ref, ReadChunkHeader(ref)), u"ab\u00E9");
    EXPECT_EQ(ReadStringChunk(ref, ReadChunkHeader(ref)), u"");
    EXPECT_FALSE(ref.More());
  }
}

TEST(ChunkStream, ReadsLengthPrefixedText) {
  TMemoryStream stream;
  stream.WriteBuffer("\4ab\xC3\xA9next", 9);
  stream.SetPosition(0);
  EXPECT_EQ(ReadShortString(stream), u"ab\u00E9");
  EXPECT_EQ(stream.Position(), 5);
  // The next length byte is 'n', 110, with only three bytes left.
  EXPECT_THROW(ReadShortString(stream), EReadError);
}

TEST(ChunkStream, ReadsTheChunksOfABlock) {
  TMemoryStream stream;
  const auto writer = MakeChunkStreamRef(stream, ChunkText::Ansi);
  const std::int64_t block = BeginChunkBlock(writer, 0);
  WriteChunk(writer, 50, Bytes("data"));
  WriteStringChunk(writer, 51, u"name");
  WriteChunk(writer, 52);
  EndChunkBlock(writer, block);
  WriteChunk(writer, 60);

  stream.SetPosition(0);
  const auto ref = MakeChunkStreamRef(stream, ChunkText::Ansi);
  // The block has ID 0, yet the ID returned is that of its first chunk, 50. SkipChunk still passes
  // the whole block and lands on 60.
  const TChunkInfo chunk = ReadChunkHeader(ref);
  EXPECT_EQ(chunk.ID, 50u);
  EXPECT_EQ(ReadChunkData(ref, chunk, 2).size(), 2u);
  const auto rest = RestOfBlock(ref, chunk);
  EXPECT_EQ(ReadStringChunk(rest, ReadChunkHeader(rest)), u"name");
  EXPECT_EQ(ReadChunkHeader(rest).ID, 52u);
  EXPECT_FALSE(rest.More());
  SkipChunk(ref, chunk);
  EXPECT_EQ(ReadChunkHeader(ref).ID, 60u);
}

TEST(ChunkStream, LimitsDamagedSizes) {
  const auto withSize = [](std::int64_t size) {
    TMemoryStream stream;
    const auto ref = MakeChunkStreamRef(stream, ChunkText::Utf16);
    WriteChunk(ref, 1);
    stream.Put(std::uint32_t{2});
    stream.Put(size);
    stream.Put(Bytes("12345"));
    return stream;
  };
  // From position 24, a step of -12 would lead back to the header at 12 and repeat the same chunk
  // forever. INT64_MAX would overflow when added to a position.
  for (const std::int64_t size : {std::int64_t{-12}, INT64_MIN, INT64_MAX, std::int64_t{1} << 40}) {
    TMemoryStream stream = withSize(size);
    stream.SetPosition(0);
    EXPECT_EQ(ChunkIds(stream), (std::vector<std::uint32_t>{1, 2})) << size;
    stream.SetPosition(12);
    const auto ref = MakeChunkStreamRef(stream, ChunkText::Utf16);
    EXPECT_LE(ReadStringChunk(ref, ReadChunkHeader(ref)).size(), 2u);
  }
  TMemoryStream odd = withSize(5);
  odd.SetPosition(12);
  const auto ref = MakeChunkStreamRef(odd, ChunkText::Utf16);
  // Five bytes hold two UTF-16 units; the odd byte is dropped.
  EXPECT_EQ(ReadStringChunk(ref, ReadChunkHeader(ref)).size(), 2u);

  TMemoryStream cut(Bytes("short"));
  EXPECT_EQ(ChunkIds(cut), std::vector<std::uint32_t>{0});
}
