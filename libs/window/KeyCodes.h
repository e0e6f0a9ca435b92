#pragma once

#include <cstdint>

#include "window/ControlTypes.h"

namespace meshlo {

/// Returns the PC scan code of a Mac key code, or 0 for keys without one.
int MacKeyCodeToScanCode(std::int64_t code);
/// Returns the Windows-style key code of a key event, or 255 if there is none. Some keys, such as arrows and digits,
/// have a fixed code. For the others, the code follows from the character, or from the place on a US keyboard if the
/// character is not a Latin one.
int MacKeyCodeToVK(std::int64_t code, std::uint32_t character);

/// Convert between a shift state and the modifiers in the data of a key message.
std::int32_t ShiftStateToKeyData(TShiftState shift);
TShiftState KeyDataToShiftState(std::int64_t keyData);

}  // namespace meshlo
