#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "runtime/Streams.h"
#include "vst/FourCC.h"

namespace meshlo {

/// What a record of a VST 2 program (fxp) or bank (fxb) file holds.
enum class FxKind : std::uint32_t {
  Program = FourCCToInt("FxCk"),       // parameter values
  ChunkProgram = FourCCToInt("FPCh"),  // the plug-in's own program chunk
  Bank = FourCCToInt("FxBk"),          // a header; Count programs follow as records of their own
  ChunkBank = FourCCToInt("FBCh"),     // the plug-in's own bank chunk
};

struct FxRecord {
  FxKind Kind = FxKind::Program;
  std::uint32_t ByteSize = 0;  // as stored: the bytes of the record after this field
  std::int32_t Version = 1;
  std::int32_t FxID = 0;
  std::int32_t FxVersion = 0;
  std::int32_t Count = 0;            // parameters of a Program, else programs
  std::array<char, 28> Name{};       // programs; zero-padded
  std::array<char, 128> Reserved{};  // banks
  std::vector<float> Values;         // Program
  std::vector<std::byte> Chunk;      // ChunkProgram, ChunkBank

  String ProgramName() const;
  /// At most 27 characters are kept.
  void SetProgramName(StringView name);
};

/// Appends every record that the stream holds from its position on. A record that is cut off ends the reading.
void ReadFxChunks(TStream& stream, std::vector<FxRecord>& records);
void WriteFxChunks(TStream& stream, std::span<const FxRecord> records);
/// A complete ChunkProgram record in file byte order.
std::vector<std::byte> BuildChunkProgram(std::int32_t version, std::int32_t fxID, std::int32_t fxVersion,
                                         std::span<const std::byte> data);

}  // namespace meshlo
