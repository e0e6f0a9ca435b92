#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace meshlo {

/// A non-negative integer of any size. The algorithms are simple, but fast enough for a few thousand bits. Their
/// running time reveals something about the numbers, so they are for public keys only.
class TBigInteger {
 public:
  TBigInteger(std::uint32_t value = 0);
  // These two expect the most significant byte or digit first. FromHex accepts digits in upper and lower case, and
  // throws EConvertError for anything else.
  static TBigInteger FromBytes(std::span<const std::byte> bytes);
  static TBigInteger FromHex(std::string_view digits);
  /// Returns the bytes of the number, most significant first. Their count is a multiple of four, so there can be
  /// leading zeros. Zero has four bytes.
  std::vector<std::byte> ToBytes() const;

  bool IsZero() const { return limbs_.empty(); }
  bool TestBit(std::size_t bit) const;
  /// Returns the number of significant bits, which is 0 for zero.
  std::size_t BitCount() const;

  std::strong_ordering operator<=>(const TBigInteger& other) const;
  bool operator==(const TBigInteger&) const = default;

  TBigInteger& operator+=(const TBigInteger& other);
  /// Throws EInvalidOperation if the other number is larger.
  TBigInteger& operator-=(const TBigInteger& other);
  friend TBigInteger operator*(const TBigInteger& a, const TBigInteger& b);

  struct Division;
  /// Throws EInvalidOperation if the divisor is zero.
  Division DivMod(const TBigInteger& divisor) const;
  TBigInteger PowMod(const TBigInteger& exponent, const TBigInteger& modulus) const;

 private:
  void Normalize();
  void AppendBit(bool bit);

  std::vector<std::uint32_t> limbs_;  // least significant first; the last one is never zero
};

struct TBigInteger::Division {
  TBigInteger Quotient, Remainder;
};
inline TBigInteger operator%(const TBigInteger& a, const TBigInteger& b) { return a.DivMod(b).Remainder; }

}  // namespace meshlo
