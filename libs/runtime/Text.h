#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace meshlo {

/// All text inside the program is UTF-16, and its length is counted in code units. Files, system calls and interfaces
/// to other libraries use UTF-8.
using String = std::u16string;
using StringView = std::u16string_view;

/// Invalid sequences become U+FFFD, so that any input gives valid text.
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
/// Returns the index of the first match, or npos.
std::size_t FindText(StringView text, StringView part, std::size_t from = 0);

/// Removes blanks and control characters from both ends.
String Trim(StringView text);
String ReplaceAll(StringView text, StringView what, StringView with);
/// Converts text to Unicode's normalization form C, in which a letter with an accent is a single character. In file
/// names from a Mac, letters and accents are separate.
String NormalizeStringNFC(StringView text);
/// Sets the function that does the work of NormalizeStringNFC, which returns strings unchanged until then. The function
/// belongs to a library that already has the large Unicode tables. It is called on any thread.
void SetTextComposer(String (*compose)(StringView text));
/// Replaces each "%s" or "%d" in the text with the next value.
String FormatText(StringView text, std::initializer_list<StringView> values);
/// Splits text at each separator: n separators give n + 1 pieces, and an empty string gives one empty piece.
std::vector<String> Split(StringView text, char16_t separator);

String IntToText(std::int64_t value);
String IntToHex(std::uint64_t value, int digits);
/// Returns the value of a hexadecimal digit in upper or lower case, or -1 for other characters.
constexpr int HexDigitValue(char16_t c) {
  if (c >= u'0' && c <= u'9') return c - u'0';
  c = ToLower(c);
  return c >= u'a' && c <= u'f' ? c - u'a' + 10 : -1;
}
/// Parses a decimal number, or a hexadecimal one after "$" or "0x". Blanks around the number are ignored. Returns the
/// fallback if the text contains anything else.
std::int64_t TextToInt(StringView text, std::int64_t fallback);
bool ParseInt(StringView text, std::int64_t& value);
/// Parses a number with a decimal point, whatever the locale is. Rejects "inf" and "nan".
bool ParseFloat(StringView text, double& value);
/// Formats a number as %g does, with at most `digits` significant digits.
String FloatToText(double value, int digits = 15);

/// Cuts UTF-8 text to at most `bytes` bytes without splitting a character.
std::string_view CutUtf8(std::string_view text, std::size_t bytes);
/// Copies text and a terminating zero into a foreign buffer of `capacity` bytes. A string that is too long is cut
/// between two characters.
void CopyUtf8(char* buffer, std::size_t capacity, std::string_view text);
inline void CopyUtf8(char* buffer, std::size_t capacity, StringView text) { CopyUtf8(buffer, capacity, ToUtf8(text)); }

}  // namespace meshlo
