#pragma once

#include <cstdint>

namespace meshlo {

enum CpuFeature : std::uint32_t {
  CpuX87 = 0x00001,
  CpuTimeStamp = 0x00002,
  CpuCompareExchange8 = 0x00004,
  CpuSysEnter = 0x00008,
  CpuConditionalMove = 0x00010,
  CpuMmx = 0x00020,
  CpuFxSave = 0x00040,
  CpuSse = 0x00080,
  CpuSse2 = 0x00100,
  CpuSse3 = 0x00200,
  CpuSse4 = 0x00400,  // both 4.1 and 4.2
  CpuMonitor = 0x00800,
  CpuCompareExchange16 = 0x01000,
  Cpu64Bit = 0x02000,
  CpuAmdMmx = 0x04000,
  Cpu3DNowExtensions = 0x08000,
  Cpu3DNow = 0x10000,
  CpuDenormalsAreZero = 0x20000,
  CpuAvx = 0x40000,  // set only if the system saves the AVX registers, too
  CpuSsse3 = 0x80000,
};

enum class CpuVendor : std::uint8_t { Unknown, Amd, Centaur, Cyrix, Intel, Transmeta, NexGen, Rise, Umc, Geode };

struct ProcessorFacts {
  CpuVendor Vendor = CpuVendor::Unknown;
  std::uint32_t Signature = 0;
  std::uint8_t Family = 0;
  std::uint8_t Model = 0;
  std::uint32_t Features = 0;  // CpuFeature
  bool Translated = false;     // the code is translated, and runs on a processor of another architecture
};

/// Returns the facts that DetectProcessor found when the library was loaded.
const ProcessorFacts& Processor();
inline bool HasCpuFeature(CpuFeature feature) { return Processor().Features & feature; }
bool DetectProcessor();

/// The results of the CPUID instruction. All are 0 on ARM, which does not have it.
struct CpuidLeaves {
  std::uint32_t HighestLeaf = 0;
  char Vendor[12] = {};
  std::uint32_t Signature = 0, Ecx1 = 0, Edx1 = 0;  // leaf 1
  std::uint32_t EdxExtended = 0;                    // leaf 0x80000001, 0 when it is missing
  std::uint64_t EnabledState = 0;                   // XCR0: the registers that the system saves
};
ProcessorFacts ReadProcessorFacts(const CpuidLeaves& leaves);

int ProcessorCount();

/// Tells the processor that this thread is polling. This saves power, and leaves more of the core to its other thread.
inline void PauseInLoop() {
#ifdef __x86_64__
  __builtin_ia32_pause();
#else
  asm volatile("yield");
#endif
}

/// Returns the duration of `refreshes` + 1 display refreshes in milliseconds. The display is unknown, so 60 Hz are
/// assumed. A negative result marks the value as an estimate.
int GetRefreshInterval(int refreshes);

}  // namespace meshlo
