/*
 * Reads and writes the container of VST 3 presets: a fixed header, the blocks' data end to end,
 * then a list that gives each block's offset and size. Reading loads the whole stream, follows the
 * header's offset to the list and copies out the blocks it knows. Writing needs no seeking back,
 * because the offsets follow from the sizes of the entries.
 */
#include "vst/VstPresetFile.h"

#include <algorithm>

#include "platform/Numbers.h"

namespace meshlo {
namespace {

constexpr std::uint32_t FileMagic = FourCCToInt("VST3");
constexpr std::uint32_t ListMagic = FourCCToInt("List");
constexpr std::int32_t FormatVersion = 1;
constexpr std::int32_t MaxEntries = 128;
constexpr std::size_t IdDigits = 32;
// Two codes or numbers of 4 bytes, 32 digits and an 8-byte list offset make 48. The first block
// starts here.
constexpr std::int64_t HeaderSize = 48;

/// Codes are stored as four characters, in reading order.
std::uint32_t GetCode(ByteReader& reader) { return SwapBytes32(reader.Get<std::uint32_t>()); }
void PutCode(TStream& stream, std::uint32_t code) { stream.Put(SwapBytes32(code)); }

// Compares the size with what is left after the offset, since adding the two could overflow. In a
// file of 100 bytes, offset 90 with size 20 fails because only 10 bytes are left.
std::span<const std::byte> Window(std::span<const std::byte> file, std::int64_t offset, std::int64_t size) {
  const auto length = static_cast<std::int64_t>(file.size());
  if (offset < 0 || size < 0 || offset > length || size > length - offset) return {};
  return file.subspan(static_cast<std::size_t>(offset), static_cast<std::size_t>(size));
}

}  // namespace

std::optional<TVSTPresetFile> TVSTPresetFile::Read(TStream& stream) {
  stream.SetPosition(0);
  const std::vector<std::byte> file = stream.ReadRest();
  ByteReader header(file);
  const bool isPreset = GetCode(header) == FileMagic;
  header.Skip(sizeof FormatVersion);
  const auto digits = header.Take(IdDigits);
  const auto listOffset = header.Get<std::int64_t>();
  // The offset must be checked before the list is cut out below, as a subspan beyond the end is
  // undefined behaviour.
  if (!isPreset || header.Failed() || listOffset < 1 || listOffset > static_cast<std::int64_t>(file.size())) return {};

  TVSTPresetFile preset;
  const String id = ToUtf16({reinterpret_cast<const char*>(digits.data()), digits.size()});
  try {
    // The digits do not tell which layout they use, so both readings are kept for IsFor to
    // compare.
    if (!preset.classIds_[0].FromString(id, IdLayout::Guid) || !preset.classIds_[1].FromString(id, IdLayout::Swapped)) {
      return {};
    }
  } catch (const EConvertError&) {
    return {};
  }

  ByteReader list(std::span<const std::byte>(file).subspan(static_cast<std::size_t>(listOffset)));
  if (GetCode(list) != ListMagic) return {};
  // Only the upper end needs a limit: a negative count skips the loop, and the file is then
  // refused for having no entries.
  const std::int32_t count = std::min(list.Get<std::int32_t>(), MaxEntries);
  for (std::int32_t i = 0; i < count; ++i) {
    const auto block = static_cast<Block>(GetCode(list));
    const auto offset = list.Get<std::int64_t>();
    const auto size = list.Get<std::int64_t>();
    if (list.Failed()) break;
    const auto data = Window(file, offset, size);
    if (data.empty() && size != 0) break;  // points outside the file
    const bool isKnown = block == Block::ComponentState || block == Block::ControllerState || block == Block::MetaInfo;
    // If a block is listed twice, the first one counts.
    if (isKnown && !preset.Has(block)) preset.Add(block, {data.begin(), data.end()});
  }
  if (preset.entries_.empty()) return {};
  return preset;
}

void TVSTPresetFile::Write(TStream& stream) const {
  stream.SetPosition(0);
  // With blocks of 100 and 20 bytes, the list starts at 168 and the blocks at 48 and 148. The loop
  // below must add up the sizes in the same order as the data is written.
  std::int64_t listOffset = HeaderSize;
  for (const Entry& entry : entries_) listOffset += static_cast<std::int64_t>(entry.Data.size());
  PutCode(stream, FileMagic);
  stream.Put(FormatVersion);
  // Nothing pads or cuts this text, so the offsets hold only if it has exactly IdDigits
  // characters.
  const std::string digits = ToUtf8(classIds_[0].ToString());
  stream.WriteBuffer(digits.data(), static_cast<std::int64_t>(digits.size()));
  stream.Put(listOffset);
  for (const Entry& entry : entries_) stream.Put(std::span<const std::byte>(entry.Data));

  PutCode(stream, ListMagic);
  stream.Put(static_cast<std::uint32_t>(entries_.size()));
  std::int64_t offset = HeaderSize;
  for (const Entry& entry : entries_) {
    const auto size = static_cast<std::int64_t>(entry.Data.size());
    PutCode(stream, static_cast<std::uint32_t>(entry.Id));
    stream.Put(offset);
    stream.Put(size);
    offset += size;
  }
}

const TVSTPresetFile::Entry* TVSTPresetFile::Find(Block block) const {
  const auto found = std::ranges::find(entries_, block, &Entry::Id);
  return found == entries_.end() ? nullptr : &*found;
}

std::span<const std::byte> TVSTPresetFile::Data(Block block) const {
  const Entry* entry = Find(block);
  return entry ? std::span<const std::byte>(entry->Data) : std::span<const std::byte>();
}

}  // namespace meshlo
