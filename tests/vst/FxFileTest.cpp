/*
 * Writes program and bank records to memory and checks the bytes and what is read back. Numbers
 * are stored highest byte first, and a record starts with a mark and a size that leaves out those
 * 8 bytes. In the list of records the programs follow their bank, although they lie inside it in
 * the stream.
 */
#include "vst/FxFile.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/Numbers.h"
#include "support/Hex.h"

using namespace meshlo;

namespace {

std::vector<std::byte> Bytes(std::string_view text) {
  std::vector<std::byte> bytes;
  for (char c : text) bytes.push_back(static_cast<std::byte>(c));
  return bytes;
}

FxRecord Program(StringView name, std::vector<float> values) {
  FxRecord record;
  record.Count = static_cast<std::int32_t>(values.size());
  record.FxID = 7;
  record.Values = std::move(values);
  record.SetProgramName(name);
  return record;
}

}  // namespace

TEST(FxFile, BuildsAChunkProgram) {
  const auto record = BuildChunkProgram(1, static_cast<std::int32_t>(FourCCToInt("abcd")), 7, Bytes("XYZ"));
  // 28 bytes of fields, 28 of empty name, 4 of length and 3 of data make 63. Less the first 8,
  // this gives the size 55, or 37 in hexadecimal.
  EXPECT_EQ(ToHex(record),
            "43636E4B000000374650436800000001616263640000000700000001" + std::string(56, '0') + "0000000358595A");
}

TEST(FxFile, WritesAndReadsABank) {
  FxRecord bank;
  bank.Kind = FxKind::Bank;
  bank.Count = 2;
  const FxRecord records[] = {bank, Program(u"Soft", {0.25f, 1}), Program(u"Loud", {0.5f, 0})};
  TMemoryStream stream;
  WriteFxChunks(stream, records);
  stream.SetPosition(4);
  EXPECT_EQ(SwapBytes32(stream.Get<std::uint32_t>()), stream.Size() - 8) << "a bank contains its programs";
  stream.SetPosition(0);
  std::vector<FxRecord> read;
  ReadFxChunks(stream, read);
  ASSERT_EQ(read.size(), 3u);
  EXPECT_EQ(read[0].Kind, FxKind::Bank);
  EXPECT_EQ(read[2].ProgramName(), u"Loud");
  EXPECT_EQ(read[1].Values, (std::vector<float>{0.25f, 1}));
  TMemoryStream again;
  WriteFxChunks(again, read);
  // Writing what was read has to give the same bytes, which also covers the fields not compared
  // above.
  EXPECT_EQ(ToHex(again.Bytes()), ToHex(stream.Bytes()));
}

TEST(FxFile, ReadsTheRestForProgramChunksWithoutASize) {
  for (const FxKind kind : {FxKind::ChunkProgram, FxKind::ChunkBank}) {
    FxRecord record;
    record.Kind = kind;
    TMemoryStream stream;
    WriteFxChunks(stream, {&record, 1});
    // Four bytes follow a record whose chunk is empty. The reader takes them as the chunk of a
    // program, but not of a bank.
    stream.Put(Bytes("tail"));
    stream.SetPosition(0);
    std::vector<FxRecord> read;
    ReadFxChunks(stream, read);
    ASSERT_EQ(read.size(), 1u);
    EXPECT_EQ(read[0].Chunk, kind == FxKind::ChunkProgram ? Bytes("tail") : Bytes(""));
  }
}

TEST(FxFile, RejectsCountsBeyondTheFile) {
  TMemoryStream stream;
  const FxRecord record = Program(u"x", {1});
  WriteFxChunks(stream, {&record, 1});
  // Six fields of 4 bytes come before the count. On a little-endian machine the bytes written are
  // 7F FF FF FF, read as 2147483647, far more values than the stream holds.
  stream.SetPosition(24);
  stream.Put<std::uint32_t>(0xFFFFFF7F);
  stream.SetPosition(0);
  std::vector<FxRecord> read;
  ReadFxChunks(stream, read);
  EXPECT_TRUE(read.empty());
}
