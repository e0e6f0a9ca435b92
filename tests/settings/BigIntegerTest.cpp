/*
 * Checks arithmetic on large non-negative integers: conversion from and to hex and bytes, carries,
 * division and modular powers. Hex turns digits into operands for these tests. The larger cases
 * rest on identities, so that long results need not be written down.
 */
#include "settings/BigInteger.h"

#include <gtest/gtest.h>

#include "runtime/Exceptions.h"
#include "support/Hex.h"

using namespace meshlo;

namespace {

TBigInteger Hex(std::string_view digits) { return TBigInteger::FromHex(digits); }

}  // namespace

TEST(BigInteger, ConvertsToGroupsOfFourBytes) {
  EXPECT_EQ(ToHex(TBigInteger().ToBytes()), "00000000");
  // The twelve input bytes shrink to eight, since a leading group of four zero bytes is dropped;
  // zero itself keeps one group.
  EXPECT_EQ(ToHex(Hex("000000008000000000000001").ToBytes()), "8000000000000001");
  EXPECT_EQ(TBigInteger::FromBytes(FromHex("0102030405")), Hex("102030405"));
  EXPECT_EQ(Hex("ffFF"), TBigInteger(65535));
  EXPECT_THROW(Hex("12x4"), EConvertError);
}

TEST(BigInteger, CarriesBetweenLimbs) {
  TBigInteger sum = Hex("FFFFFFFFFFFFFFFF");
  sum += 1;
  EXPECT_EQ(sum, Hex("10000000000000000"));
  EXPECT_EQ(sum.BitCount(), 65u);
  sum -= 1;
  EXPECT_EQ(sum, Hex("FFFFFFFFFFFFFFFF"));
  EXPECT_GT(Hex("100000000"), Hex("FFFFFFFF"));
  EXPECT_THROW(TBigInteger(1) -= 2, EInvalidOperation);

  // Dividing a * b + r by b gives the quotient a and the remainder r.
  const TBigInteger b = Hex("FEDCBA98765432100123456789ABCDEF");
  for (const TBigInteger& a : {Hex("0"), Hex("1"), Hex("FFFFFFFFFFFFFFFFFFFFFFFF"), Hex("80000000000000000")}) {
    // The largest remainder tried is b - 1, the last value for which the quotient is still a.
    for (const TBigInteger& r : {Hex("0"), Hex("1"), Hex("FEDCBA98765432100123456789ABCDEE")}) {
      TBigInteger number = a * b;
      number += r;
      const auto [quotient, remainder] = number.DivMod(b);
      EXPECT_EQ(quotient, a);
      EXPECT_EQ(remainder, r);
    }
  }
  EXPECT_THROW(b.DivMod(0), EInvalidOperation);
}

TEST(BigInteger, RaisesToPowers) {
  EXPECT_EQ(TBigInteger(5).PowMod(0, 7), TBigInteger(1));
  EXPECT_EQ(TBigInteger(9).PowMod(1, 7), TBigInteger(2));
  EXPECT_EQ(TBigInteger(3).PowMod(200, 1000007), TBigInteger(959082));
  // Fermat's little theorem for the prime 2^127 - 1.
  const TBigInteger prime = Hex("7FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFF");
  EXPECT_EQ(Hex("123456789ABCDEF").PowMod(Hex("7FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFE"), prime), TBigInteger(1));
}
