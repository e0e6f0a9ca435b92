#pragma once

#include <array>
#include <cmath>
#include <cstring>
#include <span>

#include "runtime/ChunkStream.h"

namespace meshlo {

/// A stored record, with values at fixed offsets and zeros elsewhere. Missing bytes are read as zeros, and excess bytes
/// are ignored.
template <std::size_t Size>
class TStateRecord {
 public:
  TStateRecord() = default;
  TStateRecord(const TChunkStreamRef& ref, const TChunkInfo& chunk) {
    const auto data = ReadChunkData(ref, chunk, Size);
    std::ranges::copy(data, bytes_.begin());
  }

  template <StoredValue T>
  T Get(std::size_t offset) const {
    T value;
    std::memcpy(&value, bytes_.data() + offset, sizeof value);
    return value;
  }
  /// Returns the fallback if the stored value is infinite or NaN.
  float GetFinite(std::size_t offset, float fallback) const {
    const auto value = Get<float>(offset);
    return std::isfinite(value) ? value : fallback;
  }
  template <StoredValue T>
  TStateRecord& Put(std::size_t offset, T value) {
    std::memcpy(bytes_.data() + offset, &value, sizeof value);
    return *this;
  }
  std::span<const std::byte> Bytes() const { return bytes_; }

 private:
  std::array<std::byte, Size> bytes_{};
};

template <std::size_t Size>
void WriteRecord(const TChunkStreamRef& ref, std::uint32_t id, const TStateRecord<Size>& record) {
  WriteChunk(ref, id, record.Bytes());
}

/// Puts the chunks that `write` writes into a block, and ends the block with the chunk `end`.
template <class Write>
void WriteBlock(const TChunkStreamRef& ref, std::uint32_t end, Write write) {
  const std::int64_t header = BeginChunkBlock(ref, 0);
  write();
  WriteChunk(ref, end);
  EndChunkBlock(ref, header);
}

/// Calls `use(ref, chunk)` for each chunk that belongs to this one. These are the rest of its block or, in old states
/// without blocks, the chunks that follow. `use` returns false for the first chunk that does not belong to this one.
/// The result is false if a chunk was cut off.
template <class Use>
bool ForEachSibling(const TChunkStreamRef& ref, const TChunkInfo& chunk, std::uint32_t end, Use use) {
  TChunkStreamRef rest = RestOfBlock(ref, chunk);
  if (!rest.More()) rest.End = ref.End;
  bool isWhole = true;
  while (rest.More()) {
    const TChunkInfo sibling = ReadChunkHeader(rest);
    isWhole = isWhole && sibling.IsWhole;
    if (sibling.ID == 0 || sibling.ID == end || !use(rest, sibling)) break;
    SkipChunk(rest, sibling);
  }
  return isWhole;
}

/// The chunk IDs of a saved instance. Each module, host port, connection and position has a block with ID 0.
namespace StateChunk {
enum : std::uint32_t {
  Global = 1000,
  End = 1001,
  Editor = 1002,
  TabSize = 1003,
  Scene = 1004,
  SampleFile = 1010,
  SampleSettings = 1014,
  ParamLink = 1100,
  Controller = 1150,
  ControllerEnd = 1151,
  ControllerName = 1152,
  ControllerSlot = 1153,
  Connection = 1300,
  ConnectionEnd = 1301,
  HostPort = 1400,
  HostPortEnd = 1401,
  HostPortName = 1402,
  View = 1500,
  Position = 1600,
  ControllerExtra = 1701,
  Module = 5000,
  ModuleEnd = 5001,
  PluginName = 5004,
  PluginState = 5005,
  PresetName = 5006,
  ModuleSettings = 5007,
  ModuleName = 5008,
  ModulePort = 5009,
  ModuleCaption = 5010,
  PluginFile = 5011,
};
}  // namespace StateChunk

}  // namespace meshlo
