#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "runtime/Streams.h"
#include "vst/FourCC.h"

namespace meshlo {

/// The contents of a record in a VST 2 program file (.fxp) or bank file (.fxb).
enum class FxKind : std::uint32_t {
  Program = FourCCToInt("FxCk"),       // parameter values
  ChunkProgram = FourCCToInt("FPCh"),  // the plug-in's own program chunk
  Bank = FourCCToInt("FxBk"),          // only a header; Count program records follow
  ChunkBank = FourCCToInt("FBCh"),     // the plug-in's own bank chunk
};

struct FxRecord {
  FxKind Kind = FxKind::Program;
  std::int32_t Version = 1;
  std::int32_t FxID = 0;
  std::int32_t FxVersion = 0;
  std::int32_t Count = 0;            // parameters of a Program, otherwise programs
  std::array<char, 28> Name{};       // only for programs; zero-padded
  std::array<char, 128> Reserved{};  // only for banks
  std::vector<float> Values;         // only for Program
  std::vector<std::byte> Chunk;      // only for ChunkProgram and ChunkBank

  String ProgramName() const;
  /// Keeps at most 27 bytes of the name.
  void SetProgramName(StringView name);
};

/// Reads all records from the stream's position on, and appends them to `records`. Stops at an incomplete record.
void ReadFxChunks(TStream& stream, std::vector<FxRecord>& records);
void WriteFxChunks(TStream& stream, std::span<const FxRecord> records);
/// Returns a complete ChunkProgram record in the byte order of files.
std::vector<std::byte> BuildChunkProgram(std::int32_t version, std::int32_t fxID, std::int32_t fxVersion,
                                         std::span<const std::byte> data);

}  // namespace meshlo
