/*
 * Converts bytes to hexadecimal text and back, high half first, so the byte 0x3A is "3A".
 */
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// Returns two upper-case digits per byte.
inline std::string ToHex(std::span<const std::byte> bytes) {
  std::string digits;
  for (const std::byte byte : bytes) {
    for (const std::byte half : {byte >> 4, byte & std::byte{15}}) digits += "0123456789ABCDEF"[int(half)];
  }
  return digits;
}

inline std::vector<std::byte> FromHex(std::string_view digits) {
  std::vector<std::byte> bytes;
  // A single digit left at the end is ignored: "ABC" gives only 0xAB.
  for (std::size_t i = 0; i + 1 < digits.size(); i += 2) {
    bytes.push_back(std::byte(std::stoi(std::string(digits.substr(i, 2)), nullptr, 16)));
  }
  return bytes;
}
