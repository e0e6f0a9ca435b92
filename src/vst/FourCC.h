#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/Text.h"

namespace meshlo {

/// Packs four characters into a number, with the first one in the highest byte. Missing characters become 0, and
/// further ones are ignored.
constexpr std::uint32_t FourCCToInt(std::string_view text) {
  std::uint32_t code = 0;
  for (std::size_t i = 0; i < 4; ++i) code = code << 8 | (i < text.size() ? static_cast<unsigned char>(text[i]) : 0);
  return code;
}

inline String IntToFourCC(std::uint32_t code) {
  String text;
  for (int shift = 24; shift >= 0; shift -= 8) text += static_cast<char16_t>(code >> shift & 0xFF);
  return text;
}

}  // namespace meshlo
