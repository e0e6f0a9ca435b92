/*
 * Gathers controller records from two kinds of state chunk and writes them out as one flat list.
 * ReadController and ReadExtra may come in either order for a key, because Find gives both the
 * same record and makes it when it is new.
 */
#include "plugin/ControllerRecords.h"

#include <algorithm>

namespace meshlo {
namespace {

constexpr std::size_t NameSize = 260;
constexpr std::size_t MaxRecords = 4096;
constexpr std::int32_t RecordListMark = -1;

}  // namespace

TControllerRecords::Record& TControllerRecords::Find(std::uint64_t key) {
  const auto found = std::ranges::find(records_, key, &Record::Key);
  if (found != records_.end()) return *found;
  Record& record = records_.emplace_back();
  record.Key = key;
  return record;
}

void TControllerRecords::ReadController(const TChunkStreamRef& ref, const TChunkInfo& chunk) {
  // With 4096 records the list takes nothing more, not even for a key it already has.
  if (records_.size() >= MaxRecords) return;
  const TStateRecord<24> head(ref, chunk);
  Record& record = Find(head.Get<std::uint64_t>(4));
  record.Kind = head.Get<std::int32_t>(0);
  std::size_t slot = 0;
  ForEachSibling(ref, chunk, StateChunk::ControllerEnd, [&](const TChunkStreamRef& rest, const TChunkInfo& part) {
    if (part.ID == StateChunk::ControllerName) {
      // Leaves one byte for the zero in the 260-byte field of WritePluginState.
      record.Name = CutUtf8(ToUtf8(ReadStringChunk(rest, part)), NameSize - 1);
    } else if (part.ID == StateChunk::ControllerSlot) {
      const TStateRecord<36> entry(rest, part);
      // Slots beyond the record's capacity are read but dropped.
      if (slot < record.Slots.size()) {
        record.Slots[slot++] = {entry.Get<std::uint64_t>(0),
                                {entry.Get<std::int32_t>(8), entry.Get<std::int32_t>(12)},
                                (entry.Get<std::int32_t>(16) & 1) != 0};
      }
    } else {
      return false;
    }
    return true;
  });
}

void TControllerRecords::ReadExtra(const TChunkStreamRef& ref, const TChunkInfo& chunk) {
  if (records_.size() >= MaxRecords) return;
  const TStateRecord<32> extra(ref, chunk);
  Record& record = Find(extra.Get<std::uint64_t>(0));
  // The values follow the 8-byte key: i = 2 reads offset 16.
  for (std::size_t i = 0; i < record.Extra.size(); ++i) record.Extra[i] = extra.Get<std::int32_t>(8 + 4 * i);
}

void TControllerRecords::WritePluginState(TStream& stream) const {
  stream.Put(RecordListMark);
  stream.Put(static_cast<std::int32_t>(records_.size()));
  for (const Record& record : records_) {
    // Zeroed, so that the bytes after a short name are defined when the whole field is written.
    std::array<char, NameSize> name{};
    CopyUtf8(name.data(), name.size(), std::string_view(record.Name));
    stream.WriteBuffer(name.data(), NameSize);
    stream.Put(record.Key);
    stream.Put(record.Kind);
    // No count precedes the slots or the extra values, so a reader has to know how many there are.
    for (const Slot& slot : record.Slots) {
      stream.Put(slot.PortID);
      for (const std::int32_t value : slot.Values) stream.Put(value);
      stream.Put(std::int32_t(slot.Exposed ? -1 : 0));
    }
    for (const std::int32_t value : record.Extra) stream.Put(value);
  }
}

}  // namespace meshlo
