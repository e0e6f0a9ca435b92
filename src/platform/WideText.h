#pragma once

#include "runtime/Text.h"

namespace meshlo {

/// Upper case by character, for all alphabets and independent of the process's locale. Plain texts keep to UpperCase.
String WideUpperCase(StringView text);
/// The order of the characters' code points, with or without regard to the case of any alphabet: -1, 0 or 1.
int CompareWide(StringView a, StringView b, bool ignoreCase);
/// As people sort names: case ignored, and runs of digits compared by their value. -1, 0 or 1.
int CompareNatural(StringView a, StringView b);

/// An empty affix is no affix: both answer false for it.
bool WideStartsWith(StringView text, StringView prefix, bool ignoreCase = false);
bool WideEndsWith(StringView text, StringView suffix, bool ignoreCase = false);

enum ReplaceFlags : unsigned { ReplaceFirst = 0, ReplaceEvery = 1, ReplaceAnyCase = 2 };
String WideStringReplace(StringView text, StringView old, StringView replacement, unsigned flags);

/// The text of a fixed field that may fill it to the last byte: up to its first zero, decoded from UTF-8.
String AnsiBufToString(const char* field, std::size_t size);
/// Two upper-case digits for each byte.
String BinToHex(const void* bytes, std::size_t count);

}  // namespace meshlo
