#include "platform/TextFormats.h"

#include <algorithm>

namespace meshlo {
namespace {

/// Returns the position of the "=", or npos for comments and lines without one.
std::size_t Separator(StringView line) { return line.starts_with(u'\'') ? StringView::npos : line.find(u'='); }

}  // namespace

bool MatchNameValueLine(StringView line, StringView name, String& value) {
  const std::size_t at = Separator(line);
  const bool found = at != StringView::npos && SameText(line.substr(0, at), name);
  value = found ? line.substr(at + 1) : StringView();
  return found;
}

void SplitNameValue(StringView line, String& name, String& value) {
  const std::size_t at = Separator(line);
  const bool whole = at != StringView::npos && at + 1 < line.size();
  const String copy(line);
  name = whole ? copy.substr(0, at) : String();
  value = whole ? copy.substr(at + 1) : String();
}

String ExtractUntilDelimiter(String& text, char16_t delimiter) {
  const std::size_t at = text.find(delimiter);
  String part = text.substr(0, at);
  text.erase(0, at == String::npos ? at : at + 1);
  return part;
}

int IndexOfStr(StringView text, std::span<const String> texts) {
  const auto found = std::ranges::find(texts, text);
  return found == texts.end() ? -1 : static_cast<int>(found - texts.begin());
}

String IntToStrPad(std::int64_t value, int width, char16_t pad) {
  String digits = IntToText(value);
  const bool negative = digits.starts_with(u'-');
  if (negative) digits.erase(0, 1);
  if (const int missing = width - static_cast<int>(digits.size()); missing > 0)
    digits.insert(0, static_cast<std::size_t>(missing), pad);
  return negative ? u"-" + digits : digits;
}

std::int64_t ParseVersionTriple(StringView text, VersionPartConverter convert) {
  const std::vector<String> parts = Split(text, u'.');
  std::int64_t version = 0;
  for (int i = 0; i < 3; ++i) {
    const auto index = static_cast<std::size_t>(i);
    const auto value = index < parts.size() ? static_cast<std::int32_t>(TextToInt(parts[index], 0)) : 0;
    version *= 1000;
    version += convert ? convert(i, value, version) : value;
  }
  return version;
}

std::int64_t MapStateVersionPart(int index, std::int64_t value, std::int64_t accumulated) {
  if (index != 2 || accumulated != 20'099'000) return value;
  if (value > 3000) return value - 3000;
  return value == 3000 || (value >= 422 && value <= 999) ? 1 : 0;
}

String ParseCaptionCodes(StringView source, unsigned& flags) {
  flags = 0;
  while (source.size() >= 2 && source[0] == u'^') {
    const char16_t code = source[1];
    source.remove_prefix(2);
    if (code == u'.') {
      source.remove_prefix(std::min<std::size_t>(source.size(), 1));
      flags |= CaptionMarked;
    } else if (code == u'?' || code == u'^' || code == u'_' || code == u'`') {
      if (const std::size_t end = source.find(u'^'); end != StringView::npos) source.remove_prefix(end + 1);
      if (code == u'_' || code == u'`') flags |= CaptionHidden;
    }
  }
  return String(source);
}

String StripCaptionCodes(StringView source) {
  unsigned ignored = 0;
  return ParseCaptionCodes(source, ignored);
}

String UrlEncode(StringView text) {
  String encoded;
  for (const char byte : ToUtf8(text)) {
    const auto c = static_cast<unsigned char>(byte);
    const bool plain =
        (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '.' || c == '/' || c == '\\';
    if (c == ' ')
      encoded += u'+';
    else if (plain)
      encoded += static_cast<char16_t>(c);
    else
      encoded += u"%" + IntToHex(c, 2);
  }
  return encoded;
}

}  // namespace meshlo
