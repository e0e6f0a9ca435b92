#pragma once

#include "runtime/Text.h"
#include "window/ControlTypes.h"

namespace meshlo {

/// A key code in the low byte, with the modifiers above it.
using TShortCut = std::uint16_t;
constexpr TShortCut scShift = 0x2000, scCtrl = 0x4000, scAlt = 0x8000;

/// Returns 0 for key codes above 255.
TShortCut ShortCut(std::uint16_t key, TShiftState shift);
void ShortCutToKey(TShortCut shortCut, std::uint16_t& key, TShiftState& shift);
/// Returns the text that menus and hints show, such as "Shift+Ctrl+Alt+F1". Empty for keys without a name.
String ShortCutToText(TShortCut shortCut);
/// Reads strings in the Windows style, such as "Ctrl+S", "^S" and "Shift+Alt+Del". Returns 0 for other strings.
TShortCut TextToShortCut(StringView text);

/// Returns the caption without its hotkey marks. "&&" becomes "&".
String StripHotkeys(StringView caption);
/// Returns a caption that shows the text unchanged.
String EscapeHotkeys(StringView text);
/// Returns the character after the last hotkey mark, or 0 if there is none.
char16_t GetHotkey(StringView caption);
/// Returns whether the key is the caption's hotkey.
bool IsAccel(std::uint16_t key, StringView caption);

}  // namespace meshlo
