#include "platform/WideText.h"

#include <wctype.h>

#include <algorithm>

namespace meshlo {
namespace {

/// Converts one code unit to upper case. Uses a fixed locale, because the locale of the process belongs to the host.
char16_t WideUpper(char16_t c) {
  if (c < 0x80) return ToUpper(c);
  static const locale_t locale = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  const wint_t upper = locale ? ::towupper_l(c, locale) : c;
  return upper < 0x10000 ? static_cast<char16_t>(upper) : c;
}

/// Returns a key that sorts UTF-16 code units in the order of code points, with surrogates after all other units.
int Rank(char16_t c) { return c >= 0xE000 ? c - 0x800 : c >= 0xD800 ? c + 0x2000 : c; }

bool IsDigit(char16_t c) { return c >= u'0' && c <= u'9'; }

/// Removes the digits at the start of the text, and returns them without leading zeros.
StringView TakeNumber(StringView& text) {
  const std::size_t length = std::min(text.size(), text.find_first_not_of(u"0123456789"));
  const StringView digits = text.substr(0, length);
  text.remove_prefix(length);
  return digits.substr(std::min(digits.size(), digits.find_first_not_of(u'0')));
}

int Sign(int value) { return (value > 0) - (value < 0); }

}  // namespace

String WideUpperCase(StringView text) {
  String upper(text);
  std::ranges::transform(upper, upper.begin(), WideUpper);
  return upper;
}

int CompareWide(StringView a, StringView b, bool ignoreCase) {
  const std::size_t common = std::min(a.size(), b.size());
  for (std::size_t i = 0; i < common; ++i) {
    if (a[i] == b[i]) continue;
    const char16_t x = ignoreCase ? WideUpper(a[i]) : a[i], y = ignoreCase ? WideUpper(b[i]) : b[i];
    if (x != y) return Sign(Rank(x) - Rank(y));
  }
  return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

int CompareNatural(StringView a, StringView b) {
  while (!a.empty() && !b.empty()) {
    if (IsDigit(a.front()) && IsDigit(b.front())) {
      const StringView x = TakeNumber(a), y = TakeNumber(b);
      if (x.size() != y.size()) return x.size() < y.size() ? -1 : 1;
      if (const int order = x.compare(y)) return Sign(order);
    } else {
      if (const int order = CompareWide(a.substr(0, 1), b.substr(0, 1), true)) return order;
      a.remove_prefix(1);
      b.remove_prefix(1);
    }
  }
  return a.empty() ? (b.empty() ? 0 : -1) : 1;
}

bool WideStartsWith(StringView text, StringView prefix, bool ignoreCase) {
  return !prefix.empty() && (ignoreCase ? StartsWithText(text, prefix) : text.starts_with(prefix));
}

bool WideEndsWith(StringView text, StringView suffix, bool ignoreCase) {
  return !suffix.empty() && (ignoreCase ? EndsWithText(text, suffix) : text.ends_with(suffix));
}

String WideStringReplace(StringView text, StringView old, StringView replacement, unsigned flags) {
  if (old.empty()) return String(text);
  const bool anyCase = flags & ReplaceAnyCase;
  const String searched = anyCase ? WideUpperCase(text) : String(text),
               wanted = anyCase ? WideUpperCase(old) : String(old);
  String result;
  std::size_t from = 0;
  for (std::size_t at; (at = searched.find(wanted, from)) != String::npos;) {
    result.append(text.substr(from, at - from)).append(replacement);
    from = at + wanted.size();
    if (!(flags & ReplaceEvery)) break;
  }
  return result.append(text.substr(from));
}

String AnsiBufToString(const char* field, std::size_t size) {
  return ToUtf16({field, std::find(field, field + size, '\0')});
}

String BinToHex(const void* bytes, std::size_t count) {
  String text;
  text.reserve(count * 2);
  for (std::size_t i = 0; i < count; ++i) text += IntToHex(static_cast<const unsigned char*>(bytes)[i], 2);
  return text;
}

}  // namespace meshlo
