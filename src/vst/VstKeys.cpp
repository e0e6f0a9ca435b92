#include "vst/VstKeys.h"

namespace meshlo {

using namespace vst2;

namespace {

enum ShiftBits : std::uint16_t { Shift = 1, Alt = 2, Control = 4 };

struct KeyRange {
  std::uint16_t First, Last;  // Windows virtual keys
  std::uint8_t Virtual;       // code of the first key; the others follow
};

constexpr KeyRange Keys[] = {
    {8, 9, VKEY_BACK},        {12, 13, VKEY_CLEAR},    {16, 18, VKEY_SHIFT},      {19, 19, VKEY_PAUSE},
    {27, 27, VKEY_ESCAPE},    {32, 32, VKEY_SPACE},    {33, 34, VKEY_PAGEUP},     {35, 40, VKEY_END},
    {41, 47, VKEY_SELECT},    {96, 105, VKEY_NUMPAD0}, {106, 111, VKEY_MULTIPLY}, {112, 123, VKEY_F1},
    {144, 145, VKEY_NUMLOCK},
};

}  // namespace

VstKeyCode MakeVstKeyCode(const TPluginKeyEvent& event) {
  VstKeyCode code{};
  const std::uint16_t key = event.Key;
  for (const KeyRange& range : Keys) {
    if (key >= range.First && key <= range.Last)
      code.virt = static_cast<std::uint8_t>(range.Virtual + key - range.First);
  }
  // The key codes of punctuation marks differ from the typed characters, and so do those of digits with Shift and those
  // of the number pad.
  const bool isLetter = key >= 'A' && key <= 'Z', isOnNumberPad = key >= 96 && key <= 111;
  const bool usesCharacter = isOnNumberPad || (code.virt == 0 && event.Character >= ' ');
  code.character = isLetter ? key + 32 : usesCharacter ? event.Character : key;
  if (event.Shift & Shift) code.modifier |= MODIFIER_SHIFT;
  if (event.Shift & Alt) code.modifier |= MODIFIER_ALTERNATE;
  if (event.Shift & Control) code.modifier |= MODIFIER_CONTROL;
  return code;
}

}  // namespace meshlo
