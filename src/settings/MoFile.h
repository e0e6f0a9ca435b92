#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "runtime/Exceptions.h"

namespace meshlo {

MESHLO_EXCEPTION(ETranslation, Exception);
MESHLO_EXCEPTION(ETranslationIO, ETranslation);

/// A message catalogue as the GNU gettext tools write it, in either byte order. Texts are UTF-8. Any thread.
class TMoFile {
 public:
  /// Raises ETranslationIO when these bytes are no catalogue, or not all of one.
  explicit TMoFile(std::vector<std::byte> image);

  /// The text that belongs to the key, valid as long as this object; nothing when there is none. The forms of a plural
  /// are parted by zeros, in both.
  std::optional<std::string_view> Find(std::string_view key) const;
  /// From the header's lines of "Name: value", in any letter case; empty when there is none.
  String HeaderField(StringView name) const;

 private:
  struct Entry {
    std::uint32_t Length, Offset;
  };

  std::uint32_t Number(std::size_t offset) const;
  Entry EntryOf(std::uint32_t table, std::uint32_t index) const;
  std::string_view Text(std::uint32_t table, std::uint32_t index) const;

  std::vector<std::byte> image_;
  bool swapped_ = false;
  std::uint32_t count_ = 0;
  std::uint32_t originals_ = 0;  // where the tables begin
  std::uint32_t translations_ = 0;
};

}  // namespace meshlo
