#pragma once

#include "runtime/Text.h"
#include "window/ControlTypes.h"

namespace meshlo {

/// A key code in the low byte, with the modifiers above it.
using TShortCut = std::uint16_t;
constexpr TShortCut scShift = 0x2000, scCtrl = 0x4000, scAlt = 0x8000;

/// 0 for key codes above 255.
TShortCut ShortCut(std::uint16_t key, TShiftState shift);
void ShortCutToKey(TShortCut shortCut, std::uint16_t& key, TShiftState& shift);
/// As menus and hints show it: "Shift+Cmd+Opt+F1". Empty for keys without a name.
String ShortCutToText(TShortCut shortCut);
/// Takes texts in the Windows style: "Ctrl+S", "^S", "Shift+Alt+Del". 0 when it is none.
TShortCut TextToShortCut(StringView text);

/// A caption without its hotkey marks; "&&" stands for "&".
String StripHotkeys(StringView caption);
/// The caption that shows a text as it is.
String EscapeHotkeys(StringView text);
/// The character after the last mark; 0 for none.
char16_t GetHotkey(StringView caption);
/// Whether the key is the caption's hotkey.
bool IsAccel(std::uint16_t key, StringView caption);

}  // namespace meshlo
