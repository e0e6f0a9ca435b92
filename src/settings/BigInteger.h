#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace meshlo {

/// A whole number of any size that is not negative. Plain schoolbook arithmetic: fast enough for some thousand bits,
/// and its times tell about the numbers, so it is for public keys only.
class TBigInteger {
 public:
  TBigInteger(std::uint32_t value = 0);
  /// The most significant byte or digit comes first. Digits in either case; anything else raises EConvertError.
  static TBigInteger FromBytes(std::span<const std::byte> bytes);
  static TBigInteger FromHex(std::string_view digits);
  /// In groups of four bytes, so there may be zeros in front. Zero gives one group.
  std::vector<std::byte> ToBytes() const;

  bool IsZero() const { return limbs_.empty(); }
  bool TestBit(std::size_t bit) const;
  /// How many bits it takes, 0 for zero.
  std::size_t BitCount() const;

  std::strong_ordering operator<=>(const TBigInteger& other) const;
  bool operator==(const TBigInteger&) const = default;

  TBigInteger& operator+=(const TBigInteger& other);
  /// Raises EInvalidOperation when the other is the larger one.
  TBigInteger& operator-=(const TBigInteger& other);
  friend TBigInteger operator*(const TBigInteger& a, const TBigInteger& b);

  struct Division;
  /// Raises EInvalidOperation when the divisor is zero.
  Division DivMod(const TBigInteger& divisor) const;
  TBigInteger PowMod(const TBigInteger& exponent, const TBigInteger& modulus) const;

 private:
  void Normalize();
  void AppendBit(bool bit);

  std::vector<std::uint32_t> limbs_;  // the least significant first; the last one is not zero
};

struct TBigInteger::Division {
  TBigInteger Quotient, Remainder;
};
inline TBigInteger operator%(const TBigInteger& a, const TBigInteger& b) { return a.DivMod(b).Remainder; }

}  // namespace meshlo
