/*
 * Converts text between UTF-8 and UTF-16, and compares, searches, splits, parses and formats it.
 * Both conversions copy the ASCII prefix directly, then decode one code point at a time and pass
 * it to the Append overload for the target encoding. Comparisons go through ToUpper, so they do
 * not depend on the locale. The number parsers work on the ASCII copy from Narrow and leave the
 * caller's value untouched when they fail.
 */
#include "runtime/Text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

namespace meshlo {
namespace {

constexpr char32_t Replacement = 0xFFFD;
constexpr char16_t FirstCombining = 0x300;

String (*composeText)(StringView) = nullptr;

bool IsContinuation(char c) { return (static_cast<unsigned char>(c) & 0xC0) == 0x80; }

void Append(String& text, char32_t c) {
  if (c < 0x10000) {
    text += static_cast<char16_t>(c);
  } else {
    // U+1F600 minus 0x10000 is 0xF600. Its upper ten bits are 0x3D and its lower ten 0x200, which
    // gives D83D DE00.
    text += static_cast<char16_t>(0xD800 + ((c - 0x10000) >> 10));
    text += static_cast<char16_t>(0xDC00 + ((c - 0x10000) & 0x3FF));
  }
}

void Append(std::string& text, char32_t c) {
  if (c < 0x80) {
    text += static_cast<char>(c);
  } else if (c < 0x800) {
    text += {static_cast<char>(0xC0 | c >> 6), static_cast<char>(0x80 | (c & 0x3F))};
  } else if (c < 0x10000) {
    text += {static_cast<char>(0xE0 | c >> 12), static_cast<char>(0x80 | (c >> 6 & 0x3F)),
             static_cast<char>(0x80 | (c & 0x3F))};
  } else {
    text += {static_cast<char>(0xF0 | c >> 18), static_cast<char>(0x80 | (c >> 12 & 0x3F)),
             static_cast<char>(0x80 | (c >> 6 & 0x3F)), static_cast<char>(0x80 | (c & 0x3F))};
  }
}

/// Returns the number of ASCII characters at the start of a string. Usually that is the whole string, and ASCII is the
/// same in both encodings.
template <class View>
std::size_t AsciiPrefixLength(View text) {
  // Where char is signed, bytes from 0x80 on are negative. The second test covers unsigned
  // characters and UTF-16.
  const auto other = std::ranges::find_if(text, [](auto c) { return c < 0 || c >= 0x80; });
  return static_cast<std::size_t>(other - text.begin());
}

// The result points into the caller's text and is valid only as long as that is.
StringView TrimView(StringView text) {
  while (!text.empty() && text.front() <= u' ') text.remove_prefix(1);
  while (!text.empty() && text.back() <= u' ') text.remove_suffix(1);
  return text;
}

/// Returns the text of a number as ASCII, without blanks around it. Any other character becomes "?", which the parsers
/// reject.
std::string Narrow(StringView text) {
  std::string narrow;
  narrow.reserve(text.size());
  for (char16_t c : TrimView(text)) narrow += c < 0x80 ? static_cast<char>(c) : '?';
  return narrow;
}

template <class Change>
String Map(StringView text, Change change) {
  String result(text);
  std::ranges::transform(result, result.begin(), change);
  return result;
}

}  // namespace

String ToUtf16(std::string_view utf8) {
  std::size_t i = AsciiPrefixLength(utf8);
  String text(utf8.begin(), utf8.begin() + static_cast<std::ptrdiff_t>(i));
  // The byte count is an upper limit for the code units: four bytes give at most two units, and an
  // invalid byte gives one.
  text.reserve(utf8.size());
  while (i < utf8.size()) {
    const auto first = static_cast<unsigned char>(utf8[i]);
    // C0 and C1 could only start overlong forms, and F5 and above would exceed U+10FFFF. These and
    // stray continuation bytes get length 0, which makes them invalid.
    const std::size_t length = first < 0x80                    ? 1
                               : first >= 0xC2 && first < 0xE0 ? 2
                               : (first & 0xF0) == 0xE0        ? 3
                               : first >= 0xF0 && first < 0xF5 ? 4
                                                               : 0;
    char32_t c = length == 1 ? first : first & (0x7F >> length);
    std::size_t used = 1;
    // Stops at the first byte that does not continue the sequence, so that a broken character does
    // not swallow the next one: E2 82 41 becomes U+FFFD and "A".
    while (used < length && i + used < utf8.size() && IsContinuation(utf8[i + used])) {
      c = c << 6 | (static_cast<unsigned char>(utf8[i + used++]) & 0x3F);
    }
    // The smallest code point for each length. It rejects overlong forms such as E0 80 80, which
    // decodes to 0 although three bytes start at 0x800.
    constexpr char32_t smallest[] = {0, 0, 0x80, 0x800, 0x10000};
    const bool valid =
        length && used == length && c >= smallest[length] && c <= 0x10FFFF && (c < 0xD800 || c >= 0xE000);
    Append(text, valid ? c : Replacement);
    i += used;
  }
  return text;
}

std::string ToUtf8(StringView text) {
  std::size_t i = AsciiPrefixLength(text);
  std::string utf8(text.begin(), text.begin() + static_cast<std::ptrdiff_t>(i));
  utf8.reserve(text.size());
  for (; i < text.size(); ++i) {
    char32_t c = text[i];
    if (c >= 0xD800 && c < 0xE000) {
      // Only a high surrogate followed by a low one is a pair, and ++i then skips the second half.
      // D83D DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600. A lone surrogate is replaced.
      const bool pair = c < 0xDC00 && i + 1 < text.size() && text[i + 1] >= 0xDC00 && text[i + 1] < 0xE000;
      c = pair ? 0x10000 + ((c - 0xD800) << 10) + (text[++i] - 0xDC00) : Replacement;
    }
    Append(utf8, c);
  }
  return utf8;
}

String LowerCase(StringView text) { return Map(text, ToLower); }
String UpperCase(StringView text) { return Map(text, ToUpper); }

// Orders by code unit after conversion to upper case, so "_" (0x5F) comes after "z", which counts
// as 0x5A. Folding to lower case instead would change the order. If one text is the start of the
// other, the shorter one comes first.
int CompareText(StringView a, StringView b) {
  const std::size_t common = std::min(a.size(), b.size());
  for (std::size_t i = 0; i < common; ++i) {
    if (const int difference = ToUpper(a[i]) - ToUpper(b[i])) return difference;
  }
  return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

bool StartsWithText(StringView text, StringView start) {
  return text.size() >= start.size() && SameText(text.substr(0, start.size()), start);
}

bool EndsWithText(StringView text, StringView end) {
  return text.size() >= end.size() && SameText(text.substr(text.size() - end.size()), end);
}

std::size_t FindText(StringView text, StringView part, std::size_t from) {
  const auto same = [](char16_t a, char16_t b) { return ToUpper(a) == ToUpper(b); };
  if (from > text.size()) return StringView::npos;
  const auto found =
      std::search(text.begin() + static_cast<std::ptrdiff_t>(from), text.end(), part.begin(), part.end(), same);
  // An empty part matches at `from`, which can be the end of the text, so reaching the end is a
  // failure only for other parts.
  return found == text.end() && !part.empty() ? StringView::npos : static_cast<std::size_t>(found - text.begin());
}

String Trim(StringView text) { return String(TrimView(text)); }

String ReplaceAll(StringView text, StringView what, StringView with) {
  // An empty match would never advance `from`, and the loop would not end.
  if (what.empty()) return String(text);
  String result;
  std::size_t from = 0;
  // Inserted text is not searched again: replacing "aa" with "a" in "aaa" gives "aa".
  for (std::size_t at; (at = text.find(what, from)) != StringView::npos; from = at + what.size()) {
    result.append(text.substr(from, at - from)).append(with);
  }
  return result.append(text.substr(from));
}

String FormatText(StringView text, std::initializer_list<StringView> values) {
  String result;
  for (const StringView value : values) {
    // npos is the largest value, so the minimum is the placeholder that comes first. Inserted
    // values are not searched for placeholders. Surplus values are dropped, and surplus
    // placeholders stay in the text.
    const std::size_t next = std::min(text.find(u"%s"), text.find(u"%d"));
    if (next == StringView::npos) break;
    result.append(text.substr(0, next)).append(value);
    text.remove_prefix(next + 2);
  }
  return result.append(text);
}

std::vector<String> Split(StringView text, char16_t separator) {
  std::vector<String> pieces;
  for (std::size_t at; (at = text.find(separator)) != StringView::npos; text.remove_prefix(at + 1)) {
    pieces.emplace_back(text.substr(0, at));
  }
  pieces.emplace_back(text);
  return pieces;
}

String NormalizeStringNFC(StringView text) {
  // All combining characters have codes from FirstCombining on. A string without any is already composed.
  const bool composed = std::ranges::all_of(text, [](char16_t c) { return c < FirstCombining; });
  return composed || !composeText ? String(text) : composeText(text);
}

void SetTextComposer(String (*compose)(StringView)) { composeText = compose; }

String IntToText(std::int64_t value) { return ToUtf16(std::to_string(value)); }

String IntToHex(std::uint64_t value, int digits) {
  String text;
  // Digits are produced from the lowest up and reversed afterwards. `digits` is a minimum: 0x1A
  // with 4 gives "001A", but a longer value is not cut. Zero with 0 digits gives an empty string.
  for (; value || digits > 0; value >>= 4, --digits) text += u"0123456789ABCDEF"[value & 15];
  std::ranges::reverse(text);
  return text;
}

bool ParseInt(StringView text, std::int64_t& value) {
  const std::string narrow = Narrow(text);
  std::string_view digits = narrow;
  const bool negative = digits.starts_with('-');
  // Removes one sign only. Parsing into an unsigned number accepts no further sign, so "--5"
  // fails.
  if (negative || digits.starts_with('+')) digits.remove_prefix(1);
  int base = 10;
  if (digits.starts_with('$')) {
    base = 16;
    digits.remove_prefix(1);
  } else if (digits.starts_with("0x") || digits.starts_with("0X")) {
    base = 16;
    digits.remove_prefix(2);
  }
  std::uint64_t magnitude = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), magnitude, base);
  if (digits.empty() || error != std::errc() || end != digits.data() + digits.size()) return false;
  // Decimal numbers must fit the signed range, where the negative side reaches one further.
  // Hexadecimal ones may use all 64 bits, so "$FFFFFFFFFFFFFFFF" gives -1.
  if (base == 10 && magnitude > std::uint64_t(INT64_MAX) + (negative ? 1 : 0)) return false;
  // Negating the unsigned number avoids signed overflow for the smallest value.
  value = static_cast<std::int64_t>(negative ? 0 - magnitude : magnitude);
  return true;
}

std::int64_t TextToInt(StringView text, std::int64_t fallback) {
  std::int64_t value = 0;
  return ParseInt(text, value) ? value : fallback;
}

bool ParseFloat(StringView text, double& value) {
  const std::string narrow = Narrow(text);
  // std::from_chars does not accept a plus sign, so it is skipped here. In "+-5" it is kept to
  // make parsing fail, because the rest alone would be read as -5.
  const char* first = narrow.data() + (narrow.starts_with('+') && !narrow.starts_with("+-") ? 1 : 0);
  const char* last = narrow.data() + narrow.size();
  double parsed = 0;
  const auto [end, error] = std::from_chars(first, last, parsed);
  if (first == last || error != std::errc() || end != last || !std::isfinite(parsed)) return false;
  value = parsed;
  return true;
}

String FloatToText(double value, int digits) {
  char buffer[64];
  const auto result = std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::general, digits);
  return ToUtf16({buffer, static_cast<std::size_t>(result.ptr - buffer)});
}

std::string_view CutUtf8(std::string_view text, std::size_t bytes) {
  // The byte at `bytes` is the first one to be dropped. If it continues a character, the cut moves
  // back to the start of that character: "é" (C3 A9) cut to one byte becomes empty.
  if (text.size() <= bytes) return text;
  while (bytes > 0 && IsContinuation(text[bytes])) --bytes;
  return text.substr(0, bytes);
}

void CopyUtf8(char* buffer, std::size_t capacity, std::string_view text) {
  if (!buffer || capacity == 0) return;
  // Text after an embedded zero is dropped, and one byte of the capacity is reserved for the
  // terminator.
  const std::string_view cut = CutUtf8(text.substr(0, text.find('\0')), capacity - 1);
  std::memcpy(buffer, cut.data(), cut.size());
  buffer[cut.size()] = 0;
}

}  // namespace meshlo
