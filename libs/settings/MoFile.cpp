#include "settings/MoFile.h"

#include <cstring>

namespace meshlo {
namespace {

constexpr std::uint32_t Magic = 0x950412DE;
constexpr std::size_t HeaderSize = 20;  // magic, revision, count, both tables
constexpr std::size_t EntrySize = 8;    // length and offset of a string

}  // namespace

TMoFile::TMoFile(std::vector<std::byte> image) : image_(std::move(image)) {
  if (image_.size() < HeaderSize) throw ETranslationIO("It is too short");
  swapped_ = Number(0) == __builtin_bswap32(Magic);
  if (Number(0) != Magic) throw ETranslationIO("Its header is wrong");
  count_ = Number(8);
  originals_ = Number(12);
  translations_ = Number(16);
  for (const std::uint32_t table : {originals_, translations_}) {
    if (table + std::uint64_t{count_} * EntrySize > image_.size()) throw ETranslationIO("Its tables are incomplete");
    // Each string must be followed by a zero byte. If that is missing, the file was cut off, and the last bytes of an
    // encrypted catalogue may not have been decrypted.
    for (std::uint32_t i = 0; i < count_; ++i) {
      const Entry text = EntryOf(table, i);
      if (std::uint64_t{text.Offset} + text.Length >= image_.size()) throw ETranslationIO("Its texts are incomplete");
    }
  }
}

std::uint32_t TMoFile::Number(std::size_t offset) const {
  std::uint32_t number;
  std::memcpy(&number, image_.data() + offset, sizeof number);
  return swapped_ ? __builtin_bswap32(number) : number;
}

TMoFile::Entry TMoFile::EntryOf(std::uint32_t table, std::uint32_t index) const {
  const std::size_t entry = table + std::size_t{index} * EntrySize;
  return {Number(entry), Number(entry + 4)};
}

std::string_view TMoFile::Text(std::uint32_t table, std::uint32_t index) const {
  const Entry text = EntryOf(table, index);
  return {reinterpret_cast<const char*>(image_.data()) + text.Offset, text.Length};
}

std::optional<std::string_view> TMoFile::Find(std::string_view key) const {
  std::uint32_t first = 0, last = count_;
  while (first < last) {
    const std::uint32_t middle = first + (last - first) / 2;
    const int order = key.compare(Text(originals_, middle));
    if (order == 0) return Text(translations_, middle);
    if (order < 0) {
      last = middle;
    } else {
      first = middle + 1;
    }
  }
  return {};
}

String TMoFile::HeaderField(StringView name) const {
  const String start = String(name) + u": ";
  for (const String& line : Split(ToUtf16(Find({}).value_or("")), u'\n')) {
    if (StartsWithText(line, start)) return Trim(StringView(line).substr(start.size()));
  }
  return {};
}

}  // namespace meshlo
