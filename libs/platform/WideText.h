#pragma once

#include "runtime/Text.h"

namespace meshlo {

/// Converts letters of all alphabets to upper case, whatever the locale of the process is. ASCII text gives the same
/// result as with UpperCase.
String WideUpperCase(StringView text);
/// Compares strings by the code points of their characters, and returns -1, 0 or 1. `ignoreCase` applies to all
/// alphabets.
int CompareWide(StringView a, StringView b, bool ignoreCase);
/// Compares names in natural order: case is ignored, and groups of digits are compared as numbers. Returns -1, 0 or 1.
int CompareNatural(StringView a, StringView b);

// These two return false if the prefix or suffix is empty.
bool WideStartsWith(StringView text, StringView prefix, bool ignoreCase = false);
bool WideEndsWith(StringView text, StringView suffix, bool ignoreCase = false);

enum ReplaceFlags : unsigned { ReplaceFirst = 0, ReplaceEvery = 1, ReplaceAnyCase = 2 };
String WideStringReplace(StringView text, StringView old, StringView replacement, unsigned flags);

/// Returns the UTF-8 text in a field of fixed size. It ends at the first zero byte, or at the end of the field.
String AnsiBufToString(const char* field, std::size_t size);
/// Returns two upper-case digits for each byte.
String BinToHex(const void* bytes, std::size_t count);

}  // namespace meshlo
