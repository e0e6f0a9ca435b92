#pragma once

#include <array>
#include <cstdint>

#include "runtime/Text.h"

namespace meshlo {

/// Major, minor, release, build.
using VersionNumber = std::array<std::uint16_t, 4>;

/// Missing parts, and parts that are not numbers, become 0.
VersionNumber ParseVersionNumber(StringView text);
/// Keeps at least two numbers: "5.2.0.0" becomes "5.2", but "5.2.0.7" does not change.
String NormalizeVersionText(StringView text);

/// Returns the version of a library or bundle, or an empty string if it has none. The version is found in the file as
/// the text "ProductVersion=1.2.3", followed by a zero byte.
String GetFileProductVersion(StringView path);
enum VersionTextFlags : unsigned { NormalizedVersion = 1, PlainSeparators = 2 };
String GetFileVersionText(StringView path, unsigned flags);
/// Returns the version of this program.
String GetOwnProductVersion();

}  // namespace meshlo
