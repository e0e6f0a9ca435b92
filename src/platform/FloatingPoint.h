#pragma once

#include <cstdint>

// Foreign code may leave the floating-point unit in any state. The program loads fixed values before and after each
// call of it, per thread, and never restores what it found: ResetFPUState(); ResetSSEState();

namespace meshlo {

/// All exceptions masked, 64-bit precision.
enum FpuControlWord : std::uint16_t {
  FpuRoundNearest = 0x033F,
  FpuRoundDown = 0x073F,
  FpuTruncate = 0x0F3F,
};

/// Clears pending x87 exceptions and loads FpuRoundNearest.
void ResetFPUState();
void SetFPURoundNearest();
void SetFPURoundDown();
void LoadFPUControl(FpuControlWord control);

/// Loads flush-to-zero, all exceptions masked, round to nearest, and denormals-are-zero where the processor has it.
void ResetSSEState();
std::uint32_t SSEControlValue();

/// Masks all exceptions of this thread and keeps the other settings.
void MaskFloatingPointExceptions();

/// Chooses the SSE control value by the processor facts, which must have been detected.
bool StartFloatingPoint();

/// A value of the 80-bit extended format, ten bytes with the lowest first.
double ExtendedToDouble(const std::uint8_t (&value)[10]);

}  // namespace meshlo
