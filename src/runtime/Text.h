#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace meshlo {

/// All text inside the program: UTF-16, counted in code units. UTF-8 is used at files, entries and other boundaries.
using String = std::u16string;
using StringView = std::u16string_view;

/// Damaged sequences become U+FFFD, so that any outside bytes give valid text.
String ToUtf16(std::string_view utf8);
std::string ToUtf8(StringView text);

/// Letter case is changed for A to Z only.
constexpr char16_t ToLower(char16_t c) { return c >= u'A' && c <= u'Z' ? char16_t(c + 32) : c; }
constexpr char16_t ToUpper(char16_t c) { return c >= u'a' && c <= u'z' ? char16_t(c - 32) : c; }
String LowerCase(StringView text);
String UpperCase(StringView text);

/// Comparisons that ignore the case of A to Z.
int CompareText(StringView a, StringView b);
inline bool SameText(StringView a, StringView b) { return a.size() == b.size() && CompareText(a, b) == 0; }
bool StartsWithText(StringView text, StringView start);
bool EndsWithText(StringView text, StringView end);
/// The index of the first match, npos when there is none.
std::size_t FindText(StringView text, StringView part, std::size_t from = 0);

/// Cuts blanks and control characters from both ends.
String Trim(StringView text);
String ReplaceAll(StringView text, StringView what, StringView with);
/// With each accent and its letter as one character (Unicode's form C): files from a Mac have them apart in their
/// names.
String NormalizeStringNFC(StringView text);
/// The tables for that are large, so whoever has them does it; until then texts stay as they are. Called on any thread.
void SetTextComposer(String (*compose)(StringView text));
/// Puts the values in turn where the text has "%s" or "%d".
String FormatText(StringView text, std::initializer_list<StringView> values);
/// n separators give n + 1 pieces; an empty text gives one empty piece.
std::vector<String> Split(StringView text, char16_t separator);

String IntToText(std::int64_t value);
String IntToHex(std::uint64_t value, int digits);
/// The value of a hexadecimal digit in either case, -1 for another character.
constexpr int HexDigitValue(char16_t c) {
  if (c >= u'0' && c <= u'9') return c - u'0';
  c = ToLower(c);
  return c >= u'a' && c <= u'f' ? c - u'a' + 10 : -1;
}
/// Decimal, or hexadecimal after "$" or "0x", with blanks around it allowed; the fallback when anything else is there.
std::int64_t TextToInt(StringView text, std::int64_t fallback);
bool ParseInt(StringView text, std::int64_t& value);
/// A decimal point always, whatever the locale. "inf" and "nan" are no numbers.
bool ParseFloat(StringView text, double& value);
/// The shortest form with up to `digits` significant digits, as %g writes it.
String FloatToText(double value, int digits = 15);

/// Cuts UTF-8 text to at most `bytes` bytes without splitting a character.
std::string_view CutUtf8(std::string_view text, std::size_t bytes);
/// Copies text and its terminating zero into a foreign buffer of `capacity` bytes, cut at a character's start.
void CopyUtf8(char* buffer, std::size_t capacity, std::string_view text);
inline void CopyUtf8(char* buffer, std::size_t capacity, StringView text) { CopyUtf8(buffer, capacity, ToUtf8(text)); }

}  // namespace meshlo
