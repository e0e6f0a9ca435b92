#pragma once

#include <array>
#include <cstdint>

#include "runtime/Text.h"

namespace meshlo {

/// Major, minor, release, build.
using VersionNumber = std::array<std::uint16_t, 4>;

/// Missing parts and those that are no number are 0.
VersionNumber ParseVersionNumber(StringView text);
/// Two numbers at least: "5.2.0.0" gives "5.2", "5.2.0.7" stays.
String NormalizeVersionText(StringView text);

/// The version that a library or a bundle says it has; empty when it says none. A file says it by the text
/// "ProductVersion=1.2.3" and a zero, anywhere in it.
String GetFileProductVersion(StringView path);
enum VersionTextFlags : unsigned { NormalizedVersion = 1, PlainSeparators = 2 };
String GetFileVersionText(StringView path, unsigned flags);
/// The program's own.
String GetOwnProductVersion();

}  // namespace meshlo
