#pragma once

#include "platform/StringList.h"

namespace meshlo {

/// An INI file that is read once, and written as a whole. The names of sections and values are not case-sensitive.
class TMemIniFile {
 public:
  /// A file that is missing or cannot be read counts as empty.
  explicit TMemIniFile(StringView path);

  bool SectionExists(StringView section) const { return Find(section) != nullptr; }
  bool ValueExists(StringView section, StringView name) const;
  // These return the fallback if there is no such value, or if it has the wrong type.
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

  /// Writes the file. If that fails, throws the exception of the stream and keeps the old file.
  void UpdateFile() const;

 private:
  TStringList* Find(StringView section) const;
  TStringList& Make(StringView section);

  const String path_;
  TStringList sections_;  // names of the sections, each with a TStringList of "name=value"
};

}  // namespace meshlo
