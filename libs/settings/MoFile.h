#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "runtime/Exceptions.h"

namespace meshlo {

MESHLO_EXCEPTION(ETranslation, Exception);
MESHLO_EXCEPTION(ETranslationIO, ETranslation);

/// A message catalogue in the format of GNU gettext, in either byte order. Strings are UTF-8. May be used on any
/// thread.
class TMoFile {
 public:
  /// Throws ETranslationIO if the bytes are not a complete catalogue.
  explicit TMoFile(std::vector<std::byte> image);

  /// Returns the translation of a key, or nothing. The text is valid as long as this object exists. Plural forms are
  /// separated by zero characters, both in the key and in the translation.
  std::optional<std::string_view> Find(std::string_view key) const;
  /// Returns the value from a line "Name: value" in the header, or an empty string. The letter case of the name is
  /// ignored.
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
  std::uint32_t originals_ = 0;  // offsets of the two tables
  std::uint32_t translations_ = 0;
};

}  // namespace meshlo
