#pragma once

#include <cstdint>

#include "window/ControlTypes.h"

namespace meshlo {

/// The PC scan code of a Mac key code, 0 for keys without one.
int MacKeyCodeToScanCode(std::int64_t code);
/// The Windows-style key code of a key event: of the key itself, else of the character it has on the user's layout,
/// else of the key's place on a US keyboard; 255 for none.
int MacKeyCodeToVK(std::int64_t code, std::uint32_t character);

/// The modifiers in the data of a key message.
std::int32_t ShiftStateToKeyData(TShiftState shift);
TShiftState KeyDataToShiftState(std::int64_t keyData);

}  // namespace meshlo
