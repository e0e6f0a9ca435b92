#pragma once

#include <span>

#include "runtime/Text.h"

// Reads and writes small pieces of text: lines with "name=value", versions, padded numbers, codes in captions.

namespace meshlo {

/// Returns whether a line is "NAME=value", with the name in any letter case, and stores the value. Lines that begin
/// with an apostrophe are comments. Blanks are significant.
bool MatchNameValueLine(StringView line, StringView name, String& value);
/// Splits "name=value". Both parts become empty if there is no value.
void SplitNameValue(StringView line, String& name, String& value);
/// Returns the text before the first delimiter, and removes it from `text` together with the delimiter.
String ExtractUntilDelimiter(String& text, char16_t delimiter = u',');
/// Returns the index of a string, or -1. Letter case matters.
int IndexOfStr(StringView text, std::span<const String> texts);

/// Pads a number to at least `width` digits. A minus sign is added in front and does not count.
String IntToStrPad(std::int64_t value, int width, char16_t pad);

/// Converts a part of a version before it is added to `accumulated`, which contains the parts before it.
using VersionPartConverter = std::int64_t (*)(int index, std::int64_t value, std::int64_t accumulated);
/// "1.2.3" gives 1002003.
std::int64_t ParseVersionTriple(StringView text, VersionPartConverter convert = nullptr);
/// Converts the parts of a version in a state file, for ParseVersionTriple. The build numbers of version 20.99 do not
/// follow the order of its releases, and are replaced by numbers that do.
std::int64_t MapStateVersionPart(int index, std::int64_t value, std::int64_t accumulated);

/// The meaning of the codes in a caption. Flags can be combined.
enum CaptionFlags : unsigned { CaptionHidden = 1, CaptionMarked = 2 };
/// Returns a caption without the codes at its start, and their meaning in `flags`. A code is "^" and a character. Some
/// codes continue until the next "^".
String ParseCaptionCodes(StringView source, unsigned& flags);
String StripCaptionCodes(StringView source);

/// Returns the kind of inline markup code that a character in displayed text is: 1 for U+E4xx, 2 for U+E5xx (opacity),
/// 0 for other characters. Only the low 16 bits matter.
constexpr int ClassifyMarkupCodePoint(char32_t code) {
  const auto page = (code & 0xFFFF) >> 8;
  return page == 0xE4 ? 1 : page == 0xE5 ? 2 : 0;
}

/// Encodes text for the query of a URL. Blanks become "+". Letters, digits, ".", "/" and "\" are kept, and all other
/// characters are written as the "%xx" of their UTF-8 bytes.
String UrlEncode(StringView text);

}  // namespace meshlo
