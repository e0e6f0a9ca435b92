/*
 * Reads and writes the big-endian records of VST 2 program and bank files. Reading loads the rest
 * of the stream, searches it for the magic number, and decodes the header and then the values or
 * the chunk, depending on the kind. Writing computes each record's size first, because the size
 * precedes the contents. A Bank is only a header, and its programs are separate records after it
 * in the same list.
 */
#include "vst/FxFile.h"

#include <algorithm>
#include <bit>

#include "platform/Numbers.h"
#include "platform/WideText.h"

namespace meshlo {
namespace {

constexpr std::uint32_t ChunkMagic = FourCCToInt("CcnK");

/// Numbers and values of these files are big-endian.
class BigEndianReader : public ByteReader {
 public:
  using ByteReader::ByteReader;
  // The bytes 00 00 01 00 are 256. Reading directly on a little-endian machine would give 65536.
  std::uint32_t Number() { return SwapBytes32(Get<std::uint32_t>()); }
  std::int32_t Signed() { return static_cast<std::int32_t>(Number()); }
};

bool IsBank(const FxRecord& record) { return record.Kind == FxKind::Bank || record.Kind == FxKind::ChunkBank; }

template <std::size_t N>
void ReadText(ByteReader& reader, std::array<char, N>& text) {
  const auto bytes = reader.Take(N);
  std::ranges::transform(bytes, text.begin(), [](std::byte b) { return static_cast<char>(b); });
}

bool ReadBody(BigEndianReader& reader, FxRecord& record) {
  record.Version = reader.Signed();
  record.FxID = reader.Signed();
  record.FxVersion = reader.Signed();
  record.Count = reader.Signed();
  if (IsBank(record)) {
    ReadText(reader, record.Reserved);
  } else {
    ReadText(reader, record.Name);
  }
  if (record.Kind == FxKind::Program) {
    // The cast turns a negative count into a very large one: -1 becomes 4294967295.
    const std::size_t count = reader.BoundedCount(static_cast<std::uint32_t>(record.Count), sizeof(float));
    record.Values.resize(count);
    for (float& value : record.Values) value = std::bit_cast<float>(reader.Number());
  } else if (record.Kind != FxKind::Bank) {
    std::uint64_t size = reader.Number();
    // A program chunk of size 0 takes all remaining bytes, so no further record is found after it.
    if (size == 0 && record.Kind == FxKind::ChunkProgram) size = reader.Remaining();
    const auto bytes = reader.Take(size);
    record.Chunk.assign(bytes.begin(), bytes.end());
  }
  return !reader.Failed();
}

void PutNumber(TStream& stream, std::uint32_t value) { stream.Put(SwapBytes32(value)); }

constexpr std::size_t SizeFieldEnd = 8;  // the magic number and the size are not part of the size

/// Returns the size of a record without the programs that follow a Bank.
std::size_t ByteSize(const FxRecord& record) {
  // The five numbers are the kind, version, identifier, plug-in version and count. A Program with
  // 10 values has 20 + 28 + 40 = 88 bytes, and takes 96 in the file with the magic number and
  // size.
  const std::size_t header = 5 * sizeof(std::uint32_t) + (IsBank(record) ? record.Reserved.size() : record.Name.size());
  if (record.Kind == FxKind::Bank) return header;
  if (record.Kind == FxKind::Program) return header + record.Values.size() * sizeof(float);
  return header + sizeof(std::uint32_t) + record.Chunk.size();
}

}  // namespace

String FxRecord::ProgramName() const { return AnsiBufToString(Name.data(), Name.size() - 1); }

void FxRecord::SetProgramName(StringView name) {
  // Clears the whole array first, so that no rest of a longer earlier name is written to the file.
  Name.fill(0);
  CopyUtf8(Name.data(), Name.size(), name);
}

void ReadFxChunks(TStream& stream, std::vector<FxRecord>& records) {
  const std::vector<std::byte> bytes = stream.ReadRest();
  BigEndianReader reader(bytes);
  while (reader.Remaining() >= sizeof ChunkMagic) {
    // The search advances by four bytes at a time.
    if (reader.Number() != ChunkMagic) continue;
    FxRecord record;
    reader.Number();  // the size is not needed
    record.Kind = static_cast<FxKind>(reader.Number());
    switch (record.Kind) {
      case FxKind::Program:
      case FxKind::ChunkProgram:
      case FxKind::Bank:
      case FxKind::ChunkBank:
        if (!ReadBody(reader, record)) return;
        records.push_back(std::move(record));
        break;
      default:  // unknown kind: search for the next record from here
        break;
    }
  }
}

void WriteFxChunks(TStream& stream, std::span<const FxRecord> records) {
  for (std::size_t i = 0; i < records.size(); ++i) {
    const FxRecord& record = records[i];
    std::size_t size = ByteSize(record);
    if (record.Kind == FxKind::Bank) {
      // The size of a Bank covers all records after it, so only its own programs may follow in the
      // span. With two programs of 88 bytes, it is 148 + 2 * (8 + 88) = 340.
      for (const FxRecord& program : records.subspan(i + 1)) size += SizeFieldEnd + ByteSize(program);
    }
    PutNumber(stream, ChunkMagic);
    PutNumber(stream, static_cast<std::uint32_t>(size));
    PutNumber(stream, static_cast<std::uint32_t>(record.Kind));
    // Count is written as it is. For a Program, the caller must keep it equal to the number of
    // Values, because ReadBody derives the number of floats from it.
    for (std::int32_t number : {record.Version, record.FxID, record.FxVersion, record.Count}) {
      PutNumber(stream, static_cast<std::uint32_t>(number));
    }
    if (IsBank(record)) {
      stream.WriteBuffer(record.Reserved.data(), static_cast<std::int64_t>(record.Reserved.size()));
    } else {
      stream.WriteBuffer(record.Name.data(), static_cast<std::int64_t>(record.Name.size()));
    }
    if (record.Kind == FxKind::Program) {
      for (float value : record.Values) PutNumber(stream, std::bit_cast<std::uint32_t>(value));
    } else if (record.Kind != FxKind::Bank) {
      PutNumber(stream, static_cast<std::uint32_t>(record.Chunk.size()));
      stream.Put(std::span<const std::byte>(record.Chunk));
    }
  }
}

std::vector<std::byte> BuildChunkProgram(std::int32_t version, std::int32_t fxID, std::int32_t fxVersion,
                                         std::span<const std::byte> data) {
  FxRecord record;
  record.Kind = FxKind::ChunkProgram;
  record.Version = version;
  record.FxID = fxID;
  record.FxVersion = fxVersion;
  record.Count = 1;
  record.Chunk.assign(data.begin(), data.end());
  TMemoryStream stream;
  WriteFxChunks(stream, {&record, 1});
  return stream.Take();
}

}  // namespace meshlo
