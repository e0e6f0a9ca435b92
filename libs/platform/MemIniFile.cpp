/*
 * Keeps an INI file in memory as a list of sections, each with its own list of "name=value" lines.
 * The constructor parses the file, the typed readers and writers convert to and from the text that
 * ReadString and WriteString handle, and only UpdateFile goes back to the disk. Comments, blank
 * lines and lines before the first section are dropped while parsing, so an update removes them
 * from the file.
 */
#include "platform/MemIniFile.h"

#include <limits>

namespace meshlo {
namespace {

bool IsBlankOrComment(StringView line) { return line.empty() || line.starts_with(u';'); }

/// Replaces line breaks, because an INI file has only one line for each value.
String OneLine(StringView text) { return ReplaceAll(ReplaceAll(text, u"\r", u" "), u"\n", u" "); }

}  // namespace

TMemIniFile::TMemIniFile(StringView path) : path_(path) {
  sections_.OwnObjects<TStringList>();
  TStringList lines;
  try {
    lines.LoadFromFile(path);
  } catch (const EStreamError&) {
    return;
  }
  TStringList* section = nullptr;
  for (const auto& item : lines) {
    const String line = Trim(item.Text);
    if (IsBlankOrComment(line)) continue;
    if (line.starts_with(u'[') && line.ends_with(u']')) {
      // A section that occurs twice in the file gets one list, which collects the lines of both
      // parts.
      section = &Make(Trim(StringView(line).substr(1, line.size() - 2)));
    } else if (section) {
      // Only the first equals sign separates name and value: "size = 4=x" is stored as "size=4=x".
      const std::size_t at = line.find(u'=');
      if (at != String::npos) section->Add(Trim(line.substr(0, at)) + u"=" + Trim(line.substr(at + 1)));
    }
  }
}

TStringList* TMemIniFile::Find(StringView section) const {
  const int index = sections_.IndexOf(section);
  return index < 0 ? nullptr : sections_.ObjectAs<TStringList>(index);
}

TStringList& TMemIniFile::Make(StringView section) {
  if (TStringList* found = Find(section)) return *found;
  auto lines = std::make_unique<TStringList>();
  // The new list is released only after AddObject has returned, so it is freed if adding it
  // throws.
  sections_.AddObject(OneLine(section), lines.get());
  return *lines.release();
}

bool TMemIniFile::ValueExists(StringView section, StringView name) const {
  const TStringList* lines = Find(section);
  return lines && lines->IndexOfName(name) >= 0;
}

String TMemIniFile::ReadString(StringView section, StringView name, StringView fallback) const {
  return ValueExists(section, name) ? Find(section)->Value(name) : String(fallback);
}

std::int32_t TMemIniFile::ReadInteger(StringView section, StringView name, std::int32_t fallback) const {
  std::int64_t value = 0;
  // Parsing in 64 bits makes it possible to detect a number that does not fit into 32, such as
  // 3000000000, and to return the fallback instead of a truncated value.
  const bool valid = ParseInt(ReadString(section, name, {}), value) &&
                     value >= std::numeric_limits<std::int32_t>::min() &&
                     value <= std::numeric_limits<std::int32_t>::max();
  return valid ? static_cast<std::int32_t>(value) : fallback;
}

bool TMemIniFile::ReadBool(StringView section, StringView name, bool fallback) const {
  // The fallback passes through as 0 or 1. Numbers other than 0 count as true.
  return ReadInteger(section, name, fallback) != 0;
}

double TMemIniFile::ReadFloat(StringView section, StringView name, double fallback) const {
  double value = fallback;
  // The result of ParseFloat is ignored, so this relies on it leaving the value unchanged when the
  // text is not a number.
  ParseFloat(ReadString(section, name, {}), value);
  return value;
}

void TMemIniFile::WriteString(StringView section, StringView name, StringView value) {
  TStringList& lines = Make(section);
  const String line = OneLine(name) + u"=" + OneLine(value);
  if (const int index = lines.IndexOfName(name); index >= 0)
    lines.Put(index, line);
  else
    lines.Add(line);
}

void TMemIniFile::WriteInteger(StringView section, StringView name, std::int32_t value) {
  WriteString(section, name, IntToText(value));
}

void TMemIniFile::WriteBool(StringView section, StringView name, bool value) { WriteInteger(section, name, value); }

void TMemIniFile::WriteFloat(StringView section, StringView name, double value) {
  WriteString(section, name, FloatToText(value));
}

void TMemIniFile::DeleteKey(StringView section, StringView name) {
  // Uses Find instead of Make, so that deleting from an unknown section does not create it.
  if (TStringList* lines = Find(section)) lines->SetValue(name, {});
}

void TMemIniFile::EraseSection(StringView section) {
  if (const int index = sections_.IndexOf(section); index >= 0) sections_.Delete(index);
}

void TMemIniFile::UpdateFile() const {
  TStringList lines;
  for (const auto& section : sections_) {
    lines.Add(u"[" + section.Text + u"]");
    lines.AddStrings(*static_cast<const TStringList*>(section.Object));
    // The constructor skips this blank line, so blank lines do not pile up when a file is loaded
    // and saved repeatedly.
    lines.Add({});
  }
  lines.SaveToFile(path_);
}

}  // namespace meshlo
