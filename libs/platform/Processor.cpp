/*
 * Finds out what the processor supports and how many processors this process may use. ReadLeaves
 * collects the raw CPUID registers, ReadProcessorFacts derives vendor, family, model and features
 * from them without querying the hardware, and DetectProcessor stores the result in a shared
 * object. Processor returns that object, which holds its defaults until DetectProcessor has run.
 * No lock protects it, so detection must be complete before other threads read it.
 */
#include "platform/Processor.h"

#ifdef __x86_64__
#include <cpuid.h>
#endif
#include <sched.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string_view>
#include <thread>

#include "platform/Numbers.h"

namespace meshlo {
namespace {

ProcessorFacts facts;

// The position of a name is converted to a CpuVendor, so the order must match that enumeration.
constexpr std::string_view Vendors[] = {"",
                                        "AuthenticAMD",
                                        "CentaurHauls",
                                        "CyrixInstead",
                                        "GenuineIntel",
                                        "GenuineTMx86",
                                        "NexGenDriven",
                                        "RiseRiseRise",
                                        "UMC UMC UMC ",
                                        "Geode by NSC"};

struct FeatureBit {
  std::uint32_t CpuidLeaves::*Register;
  std::uint32_t Mask;  // all of these bits must be set
  std::uint32_t Features;
};

// SSE4 needs the bits of both SSE4.1 and SSE4.2. AVX is not listed, because it also depends on the
// state that the system has enabled.
constexpr FeatureBit FeatureBits[] = {
    {&CpuidLeaves::Edx1, 1u << 0, CpuX87},
    {&CpuidLeaves::Edx1, 1u << 4, CpuTimeStamp},
    {&CpuidLeaves::Edx1, 1u << 8, CpuCompareExchange8},
    {&CpuidLeaves::Edx1, 1u << 11, CpuSysEnter},
    {&CpuidLeaves::Edx1, 1u << 15, CpuConditionalMove},
    {&CpuidLeaves::Edx1, 1u << 23, CpuMmx},
    {&CpuidLeaves::Edx1, 1u << 24, CpuFxSave | CpuDenormalsAreZero},
    {&CpuidLeaves::Edx1, 1u << 25, CpuSse},
    {&CpuidLeaves::Edx1, 1u << 26, CpuSse2},
    {&CpuidLeaves::Ecx1, 1u << 0, CpuSse3},
    {&CpuidLeaves::Ecx1, 1u << 19 | 1u << 20, CpuSse4},
    {&CpuidLeaves::Ecx1, 1u << 3, CpuMonitor},
    {&CpuidLeaves::Ecx1, 1u << 13, CpuCompareExchange16},
    {&CpuidLeaves::Ecx1, 1u << 9, CpuSsse3},
    {&CpuidLeaves::EdxExtended, 1u << 29, Cpu64Bit},
    {&CpuidLeaves::EdxExtended, 1u << 22, CpuAmdMmx},
    {&CpuidLeaves::EdxExtended, 1u << 30, Cpu3DNowExtensions},
    {&CpuidLeaves::EdxExtended, 1u << 31, Cpu3DNow},
};

constexpr std::uint32_t OsSavesState = 1u << 27, AvxReported = 1u << 28;
constexpr std::uint64_t SseAndAvxState = 6;

CpuidLeaves ReadLeaves() {
  CpuidLeaves leaves;
#ifdef __x86_64__
  std::uint32_t eax = 0, ebx = 0, ecx = 0, edx = 0;
  if (!__get_cpuid(0, &eax, &ebx, &ecx, &edx)) return leaves;
  leaves.HighestLeaf = eax;
  // CPUID returns the name in the order EBX, EDX, ECX, for example "Genu", "ineI" and "ntel".
  std::memcpy(leaves.Vendor, &ebx, 4);
  std::memcpy(leaves.Vendor + 4, &edx, 4);
  std::memcpy(leaves.Vendor + 8, &ecx, 4);
  if (__get_cpuid(1, &eax, &ebx, &ecx, &edx)) {
    leaves.Signature = eax;
    leaves.Ecx1 = ecx;
    leaves.Edx1 = edx;
  }
  if (__get_cpuid(0x80000001, &eax, &ebx, &ecx, &edx)) leaves.EdxExtended = edx;
  // Without this bit, xgetbv would raise an invalid instruction fault.
  if (leaves.Ecx1 & OsSavesState) {
    std::uint32_t low = 0, high = 0;
    asm("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
    leaves.EnabledState = std::uint64_t(high) << 32 | low;
  }
#endif
  return leaves;
}

}  // namespace

const ProcessorFacts& Processor() { return facts; }

ProcessorFacts ReadProcessorFacts(const CpuidLeaves& leaves) {
  ProcessorFacts result;
  const auto vendor = std::ranges::find(Vendors, std::string_view(leaves.Vendor, sizeof leaves.Vendor));
  if (vendor != std::end(Vendors)) result.Vendor = static_cast<CpuVendor>(vendor - Vendors);

  for (const FeatureBit& bit : FeatureBits) {
    // HighestLeaf covers only the basic leaves, so it does not decide whether the extended
    // features are valid.
    const bool extended = bit.Register == &CpuidLeaves::EdxExtended;
    if ((extended || leaves.HighestLeaf >= 1) && (leaves.*bit.Register & bit.Mask) == bit.Mask)
      result.Features |= bit.Features;
  }
  if (leaves.HighestLeaf < 1) return result;

  result.Signature = leaves.Signature;
  const std::uint32_t family = leaves.Signature >> 8 & 15, model = leaves.Signature >> 4 & 15;
  const bool extended = family == 15;
  // The extended fields count only for family 15: signature 0x00870F10 gives family 15 + 8 = 23
  // and model 1 + 7 * 16 = 113.
  result.Family = static_cast<std::uint8_t>(family + (extended ? leaves.Signature >> 20 & 255 : 0));
  result.Model = static_cast<std::uint8_t>(model + (extended ? (leaves.Signature >> 16 & 15) << 4 : 0));

  // Early Pentium Pro processors report SYSENTER, but do not support it.
  const bool intel = result.Vendor == CpuVendor::Intel;
  // Without the masked bits, signatures compare in the order of family, model and stepping. 0x619
  // is below the limit, which is family 6, model 3, stepping 3.
  if (intel && (leaves.Signature & 0x0FFF3FFF) < 0x633) result.Features &= ~CpuSysEnter;
  if (!intel) result.Features &= ~CpuMonitor;
  constexpr std::uint32_t avx = OsSavesState | AvxReported;
  // The system must save the AVX registers too, or they would be lost when it switches threads.
  if ((leaves.Ecx1 & avx) == avx && (leaves.EnabledState & SseAndAvxState) == SseAndAvxState) result.Features |= CpuAvx;
  return result;
}

bool DetectProcessor() {
  facts = ReadProcessorFacts(ReadLeaves());
  return true;
}

int ProcessorCount() {
  // Count only the processors that this process may use, which a container or the user can limit.
  cpu_set_t set;
  if (::sched_getaffinity(0, sizeof set, &set) == 0) return std::max(1, CPU_COUNT(&set));
  // hardware_concurrency may return 0 if the number is unknown, so the result is at least 1 here
  // as well.
  return std::max(1u, std::thread::hardware_concurrency());
}

int GetRefreshInterval(int refreshes) {
  constexpr double refresh = 1000.0 / 60;
  // The result is negative, so rounding up moves it toward zero: 0 refreshes give -16.67 and thus
  // -16, and 1 gives -33.33 and thus -33.
  return RoundUpToInt(-(refreshes + 1) * refresh);
}

}  // namespace meshlo
