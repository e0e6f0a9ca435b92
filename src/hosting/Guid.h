#pragma once

#include <array>
#include <cstdint>

#include "runtime/Text.h"

namespace meshlo {

/// A 16-byte identifier: a 32-bit and two 16-bit numbers, little-endian, then eight bytes.
using TGuid = std::array<std::uint8_t, 16>;

inline bool IsEmptyGuid(const TGuid& guid) { return guid == TGuid{}; }
/// "{01234567-89AB-CDEF-0123-456789ABCDEF}"
String GuidToText(const TGuid& guid);
/// Accepts the text with or without braces. For any other text, returns false and an empty identifier.
bool TextToGuid(StringView text, TGuid& guid);

}  // namespace meshlo
