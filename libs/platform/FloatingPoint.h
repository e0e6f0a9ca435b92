#pragma once

#include <cstdint>

// Foreign code may leave the floating-point unit in any state. The program therefore sets its own state before and
// after each call of foreign code, with ResetFPUState() and ResetSSEState() on the calling thread. It never restores
// the previous state.
//
// ARM processors have a single unit. There, the functions for SSE set that unit, and those for the x87 unit do nothing.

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

/// Sets flush-to-zero, rounding to nearest and, if the processor supports it, denormals-are-zero. Masks all exceptions.
void ResetSSEState();
std::uint32_t SSEControlValue();

/// Masks all exceptions of this thread and keeps the other settings.
void MaskFloatingPointExceptions();

/// Chooses the SSE control value for this processor. DetectProcessor must have been called.
bool StartFloatingPoint();

/// Converts a number in the 80-bit extended format. The lowest byte comes first.
double ExtendedToDouble(const std::uint8_t (&value)[10]);

}  // namespace meshlo
