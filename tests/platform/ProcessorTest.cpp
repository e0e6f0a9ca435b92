/*
 * Checks how raw cpuid values become processor facts, how foreign floating-point settings are
 * replaced, and how 80-bit numbers become doubles. Hand-made cpuid leaves stand in for real
 * processors, so the first test gives the same result on any machine.
 */
#include "platform/Processor.h"

#include <gtest/gtest.h>

#include <cfenv>
#include <cmath>
#include <cstring>
#include <limits>

#include "platform/FloatingPoint.h"

using namespace meshlo;

namespace {

CpuidLeaves Leaves(const char* vendor, std::uint32_t signature) {
  CpuidLeaves leaves;
  leaves.HighestLeaf = 1;
  std::memcpy(leaves.Vendor, vendor, sizeof leaves.Vendor);
  leaves.Signature = signature;
  // Every feature bit is set, so a feature absent from the result was removed by
  // ReadProcessorFacts.
  leaves.Edx1 = leaves.Ecx1 = ~0u;
  leaves.EnabledState = 7;
  return leaves;
}

double FromExtended(std::uint16_t signAndExponent, std::uint64_t significand) {
  std::uint8_t bytes[10];
  std::memcpy(bytes, &significand, 8);
  std::memcpy(bytes + 8, &signAndExponent, 2);
  return ExtendedToDouble(bytes);
}

}  // namespace

TEST(Processor, CorrectsWrongCpuidResults) {
  EXPECT_FALSE(ReadProcessorFacts(Leaves("GenuineIntel", 0x632)).Features & CpuSysEnter);
  EXPECT_TRUE(ReadProcessorFacts(Leaves("GenuineIntel", 0x633)).Features & CpuSysEnter);
  const ProcessorFacts unknown = ReadProcessorFacts(Leaves("SomeoneElse!", 0x632));
  EXPECT_EQ(unknown.Vendor, CpuVendor::Unknown);
  EXPECT_TRUE(unknown.Features & CpuSysEnter);
  EXPECT_FALSE(unknown.Features & CpuMonitor);

  // The base family 15 plus the extended family 1 gives 16. The extended model 1 goes in front of
  // the model 2, giving 0x12.
  CpuidLeaves leaves = Leaves("AuthenticAMD", 0x00110F20);
  // Without bit 2 of the enabled state, AVX must be dropped although its cpuid bit is set.
  leaves.EnabledState = 3;
  const ProcessorFacts amd = ReadProcessorFacts(leaves);
  EXPECT_EQ(amd.Family, 16);
  EXPECT_EQ(amd.Model, 0x12);
  EXPECT_FALSE(amd.Features & CpuAvx);
}

TEST(FloatingPoint, ReplacesForeignSettings) {
  DetectProcessor();
  StartFloatingPoint();
#ifdef __x86_64__
  // This is 0x8000 for flushing results to zero, 0x1F80 for masking all exceptions and 0x40 for
  // reading subnormals as zero.
  EXPECT_EQ(SSEControlValue(), 0x9FC0u);
#endif
  std::fesetround(FE_UPWARD);
  ResetFPUState();
  ResetSSEState();
  EXPECT_EQ(std::fegetround(), FE_TONEAREST);
  // Subnormal results are flushed to zero.
  volatile double tiny = std::numeric_limits<double>::min();
  EXPECT_EQ(tiny / 4, 0);
}

TEST(FloatingPoint, ConvertsExtendedPrecision) {
  const std::uint64_t top = std::uint64_t(1) << 63;
  // The exponent is 0x400E - 0x3FFF = 15, and 0xAC44 is 44100 in the top 16 bits.
  EXPECT_EQ(FromExtended(0x400E, 0xAC44000000000000), 44100.0);
  EXPECT_EQ(FromExtended(0xFFFF, top), -std::numeric_limits<double>::infinity());
  EXPECT_EQ(FromExtended(0x7FFE, top), std::numeric_limits<double>::infinity());
  EXPECT_TRUE(std::isnan(FromExtended(0x7FFF, top | 1)));
  // Compares with the processor's own conversion, including subnormal numbers and exact halves.
  for (int exponent = -1080; exponent <= 1030; exponent += 7) {
    // A double drops the lowest 11 bits of the significand. 0x400 is exactly half and rounds down
    // to even, while 0xC00 rounds up.
    for (const std::uint64_t low : {0x000ull, 0x001ull, 0x400ull, 0x401ull, 0xC00ull, 0x7FFull, ~0ull >> 1}) {
      const long double value = std::ldexp(static_cast<long double>(top | low), exponent - 63);
      const auto signAndExponent = static_cast<std::uint16_t>(0x8000 | (exponent + 0x3FFF));
      const double expected = static_cast<double>(value), result = FromExtended(signAndExponent, top | low);
      // Comparing bytes also tells negative zero from zero.
      EXPECT_EQ(std::memcmp(&(const double&)(-expected), &result, 8), 0) << exponent << " " << low;
    }
  }
}
