/*
 * Does arithmetic on non-negative integers stored as 32-bit limbs, with 64-bit intermediate values
 * that hold the carries. Operations that can leave zero limbs at the top end with Normalize.
 * Comparison, BitCount and IsZero depend on this, because they judge a number by its limb count or
 * its top limb. PowMod is built on multiplication and DivMod, and DivMod on AppendBit, comparison
 * and subtraction.
 */
#include "settings/BigInteger.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "runtime/Exceptions.h"

namespace meshlo {
namespace {

constexpr std::size_t LimbBits = 32;
constexpr std::size_t LimbBytes = 4;

}  // namespace

TBigInteger::TBigInteger(std::uint32_t value) {
  if (value != 0) limbs_.push_back(value);
}

TBigInteger TBigInteger::FromBytes(std::span<const std::byte> bytes) {
  TBigInteger result;
  result.limbs_.resize((bytes.size() + LimbBytes - 1) / LimbBytes);
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    // Counts from the last byte, which is the least significant. The five bytes 01 02 03 04 05
    // give the limbs 0x02030405 and 0x01.
    result.limbs_[i / LimbBytes] |= std::to_integer<std::uint32_t>(bytes[bytes.size() - 1 - i]) << i % LimbBytes * 8;
  }
  result.Normalize();
  return result;
}

TBigInteger TBigInteger::FromHex(std::string_view digits) {
  constexpr std::size_t limbDigits = LimbBytes * 2;
  TBigInteger result;
  result.limbs_.resize((digits.size() + limbDigits - 1) / limbDigits);
  for (std::size_t i = 0; i < digits.size(); ++i) {
    const int value = HexDigitValue(static_cast<unsigned char>(digits[digits.size() - 1 - i]));
    if (value < 0) throw EConvertError("Not a hexadecimal number: " + std::string(digits));
    result.limbs_[i / limbDigits] |= static_cast<std::uint32_t>(value) << i % limbDigits * 4;
  }
  result.Normalize();
  return result;
}

std::vector<std::byte> TBigInteger::ToBytes() const {
  std::vector<std::byte> bytes(std::max<std::size_t>(limbs_.size(), 1) * LimbBytes);
  for (std::size_t i = 0; i < limbs_.size() * LimbBytes; ++i) {
    bytes[bytes.size() - 1 - i] = static_cast<std::byte>(limbs_[i / LimbBytes] >> i % LimbBytes * 8);
  }
  return bytes;
}

bool TBigInteger::TestBit(std::size_t bit) const {
  // Bits beyond the top limb read as 0, so callers need not check the size.
  return bit / LimbBits < limbs_.size() && limbs_[bit / LimbBits] >> bit % LimbBits & 1;
}

std::size_t TBigInteger::BitCount() const {
  if (IsZero()) return 0;
  // For the limbs {0, 1}, this is 64 - 31 = 33.
  return limbs_.size() * LimbBits - static_cast<std::size_t>(std::countl_zero(limbs_.back()));
}

void TBigInteger::Normalize() {
  while (!limbs_.empty() && limbs_.back() == 0) limbs_.pop_back();
}

std::strong_ordering TBigInteger::operator<=>(const TBigInteger& other) const {
  // More limbs mean a larger number only because the top limb is never zero. With equal counts,
  // the limbs are compared from the top down.
  if (limbs_.size() != other.limbs_.size()) return limbs_.size() <=> other.limbs_.size();
  return std::lexicographical_compare_three_way(limbs_.rbegin(), limbs_.rend(), other.limbs_.rbegin(),
                                                other.limbs_.rend());
}

TBigInteger& TBigInteger::operator+=(const TBigInteger& other) {
  // The extra limb takes the last carry. Normalize removes it if it stays zero.
  limbs_.resize(std::max(limbs_.size(), other.limbs_.size()) + 1);
  std::uint64_t carry = 0;
  for (std::size_t i = 0; i < limbs_.size(); ++i) {
    carry += std::uint64_t{limbs_[i]} + (i < other.limbs_.size() ? other.limbs_[i] : 0);
    limbs_[i] = static_cast<std::uint32_t>(carry);
    carry >>= LimbBits;
  }
  Normalize();
  return *this;
}

TBigInteger& TBigInteger::operator-=(const TBigInteger& other) {
  if (*this < other) throw EInvalidOperation("The difference is negative");
  std::uint64_t borrow = 0;
  for (std::size_t i = 0; i < limbs_.size(); ++i) {
    const std::uint64_t difference =
        std::uint64_t{limbs_[i]} - (i < other.limbs_.size() ? other.limbs_[i] : 0) - borrow;
    limbs_[i] = static_cast<std::uint32_t>(difference);
    // A negative difference wraps around and sets the upper half, so bit 32 is the borrow: 0 - 1
    // leaves 0xFFFFFFFF and borrows 1.
    borrow = difference >> LimbBits & 1;
  }
  Normalize();
  return *this;
}

void TBigInteger::AppendBit(bool bit) {
  std::uint32_t carry = bit;
  // std::exchange returns the old limb, whose top bit moves into the next limb. A zero bit
  // appended to zero adds no limb, so the number stays normalized.
  for (std::uint32_t& limb : limbs_) carry = std::exchange(limb, limb << 1 | carry) >> (LimbBits - 1);
  if (carry != 0) limbs_.push_back(carry);
}

TBigInteger operator*(const TBigInteger& a, const TBigInteger& b) {
  TBigInteger result;
  result.limbs_.resize(a.limbs_.size() + b.limbs_.size());
  for (std::size_t i = 0; i < b.limbs_.size(); ++i) {
    std::uint64_t carry = 0;
    for (std::size_t j = 0; j < a.limbs_.size(); ++j) {
      // This cannot overflow: the largest product plus two full limbs is exactly 2^64 - 1.
      carry += std::uint64_t{a.limbs_[j]} * b.limbs_[i] + result.limbs_[i + j];
      result.limbs_[i + j] = static_cast<std::uint32_t>(carry);
      carry >>= LimbBits;
    }
    // Earlier rows ended one limb below this one, so there is nothing to add to.
    result.limbs_[i + a.limbs_.size()] = static_cast<std::uint32_t>(carry);
  }
  result.Normalize();
  return result;
}

TBigInteger::Division TBigInteger::DivMod(const TBigInteger& divisor) const {
  if (divisor.IsZero()) throw EInvalidOperation("Division by zero");
  Division result;
  result.Quotient.limbs_.resize(limbs_.size());
  result.Remainder.limbs_.reserve(divisor.limbs_.size() + 1);
  // Long division in binary, from the top bit down. The remainder is below the divisor before each
  // step, so after appending a bit one subtraction is enough. For 13 / 5 it goes 1, 3, 6 - 5 = 1,
  // 3, which gives quotient 2 and remainder 3.
  for (std::size_t bit = BitCount(); bit-- > 0;) {
    result.Remainder.AppendBit(TestBit(bit));
    if (result.Remainder < divisor) continue;
    result.Remainder -= divisor;
    result.Quotient.limbs_[bit / LimbBits] |= 1u << bit % LimbBits;
  }
  result.Quotient.Normalize();
  return result;
}

TBigInteger TBigInteger::PowMod(const TBigInteger& exponent, const TBigInteger& modulus) const {
  // Reducing 1 as well gives the correct result 0 for modulus 1, even if the exponent is zero. A
  // zero modulus throws here.
  TBigInteger result = TBigInteger(1) % modulus, power = *this % modulus;
  for (std::size_t bit = 0, count = exponent.BitCount(); bit < count; ++bit) {
    // At each bit, `power` is the base raised to 2^bit. Exponent 5 has bits 0 and 2 set, so the
    // result is the product of the first and fourth powers. Reducing after each multiplication
    // keeps the numbers below the modulus.
    if (bit > 0) power = power * power % modulus;
    if (exponent.TestBit(bit)) result = result * power % modulus;
  }
  return result;
}

}  // namespace meshlo
