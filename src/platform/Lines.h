#pragma once

#include <span>

#include "runtime/Text.h"

// Small text forms: lines of "name=value", versions, padded numbers, codes in front of captions.

namespace meshlo {

/// True, with the rest of the line, when the line is NAME=... in any letter case. Lines that begin with an apostrophe
/// are remarks. Blanks count.
bool MatchNameValueLine(StringView line, StringView name, String& value);
/// Both stay empty unless the line has a name and a value.
void SplitNameValue(StringView line, String& name, String& value);
/// Cuts the text before the first delimiter off, and the delimiter with it.
String ExtractUntilDelimiter(String& text, char16_t delimiter = u',');
/// -1 when it is not among them. Letter case counts.
int IndexOfStr(StringView text, std::span<const String> texts);

/// `width` digits at least; a minus sign stands in front of them.
String IntToStrPad(std::int64_t value, int width, char16_t pad);

/// Changes one part of a version before it is added to what was read so far.
using VersionPartConverter = std::int64_t (*)(int index, std::int64_t value, std::int64_t accumulated);
/// "1.2.3" gives 1002003.
std::int64_t ParseVersionTriple(StringView text, VersionPartConverter convert = nullptr);
/// For the versions in state files: brings the build numbers of version 20.99 into the order of their releases.
std::int64_t MapStateValue(int index, std::int64_t value, std::int64_t accumulated);

/// What a caption's codes say, as bits.
enum CaptionFlags : unsigned { CaptionHidden = 1, CaptionMarked = 2 };
/// Captions can begin with codes: a "^" and a character, some with more text up to the next "^".
String ParseCaptionCodes(StringView source, unsigned& flags);
String StripCaptionCodes(StringView source);

/// Inline codes in displayed text, by the low 16 bits of a character: 1 for U+E4xx, 2 for U+E5xx (opacity), else 0.
constexpr int ClassifyMarkupCodePoint(char32_t code) {
  const auto page = (code & 0xFFFF) >> 8;
  return page == 0xE4 ? 1 : page == 0xE5 ? 2 : 0;
}

/// For the query of an address: a blank becomes "+", all but letters, digits, ".", "/" and "\" the "%xx" of its UTF-8.
String UrlEncode(StringView text);

}  // namespace meshlo
