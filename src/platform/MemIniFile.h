#pragma once

#include "platform/StringList.h"

namespace meshlo {

/// An INI file that is read once and written as a whole. Sections and names are found in any letter case.
class TMemIniFile {
 public:
  /// A missing or unreadable file gives an empty one.
  explicit TMemIniFile(StringView path);

  bool SectionExists(StringView section) const { return Find(section) != nullptr; }
  bool ValueExists(StringView section, StringView name) const;
  /// The fallback holds when there is no such value or when it is not of the kind.
  String ReadString(StringView section, StringView name, StringView fallback) const;
  std::int32_t ReadInteger(StringView section, StringView name, std::int32_t fallback) const;
  bool ReadBool(StringView section, StringView name, bool fallback) const;
  double ReadFloat(StringView section, StringView name, double fallback) const;

  void WriteString(StringView section, StringView name, StringView value);
  void WriteInteger(StringView section, StringView name, std::int32_t value);
  void WriteBool(StringView section, StringView name, bool value);
  void WriteFloat(StringView section, StringView name, double value);

  std::vector<String> ReadSections() const { return sections_.ToStringArray(); }
  void DeleteKey(StringView section, StringView name);
  void EraseSection(StringView section);
  void Clear() { sections_.Clear(); }

  /// Raises the stream's errors; the old file then stands.
  void UpdateFile() const;

 private:
  TStringList* Find(StringView section) const;
  TStringList& Make(StringView section);

  const String path_;
  TStringList sections_;  // each with a TStringList of "name=value"
};

}  // namespace meshlo
