#include "bundle/cocoa/Keys.h"

#include <X11/keysym.h>

#include <algorithm>
#include <array>
#include <span>

#include "bundle/cocoa/X11.h"

namespace meshlo::cocoa {

namespace {

constexpr int None = MacKey::None;

// clang-format off
/// Indexed by evdev code.
constexpr std::array<std::int8_t, 128> MacKeys = {
  None,  53,  18,  19,  20,  21,  23,  22,  26,  28,  25,  29,  27,  24,  51,  48,  // Esc 1234567890 - = Back Tab
    12,  13,  14,  15,  17,  16,  32,  34,  31,  35,  33,  30,  36,  55,   0,   1,  // QWERTYUIOP [ ] Enter Ctrl A S
     2,   3,   5,   4,  38,  40,  37,  41,  39,  50,  56,  42,   6,   7,   8,   9,  // DFGHJKL ; ' ` Shift \ Z X C V
    11,  45,  46,  43,  47,  44,  60,  67,  58,  49,  57, 122, 120,  99, 118,  96,  // B N M , . / Shift * Alt Space Caps F1-F5
    97,  98, 100, 101, 109,  71, 107,  89,  91,  92,  78,  86,  87,  88,  69,  83,  // F6-F10 Num Scroll, keypad 789-456+1
    84,  85,  82,  65, None, None, 10, 103, 111, None, None, None, None, None, None, None,  // keypad 230. 102nd F11 F12
    76,  54,  75, 105,  61, None, 115, 126, 116, 123, 124, 119, 125, 121, 114, 117,  // Enter Ctrl / Print AltGr, cursor block
  None, None, None, None, None, 81, None, 113, None, None, None, None, None, 59, 62, 110,  // keypad =, Pause, Super, Menu
};
// clang-format on

struct NamedKey {
  int Key;
  int MacKey;
};
/// Keys that are identified by their function instead of their place. Remote desktops can have them at other places.
/// The keypad has some of them while Num Lock is off, and a layout can move them, for example Escape to Caps Lock.
constexpr NamedKey MovableKeys[] = {
    {Qt::Key_F1, 122},     {Qt::Key_F2, 120},     {Qt::Key_F3, 99},        {Qt::Key_F4, 118},
    {Qt::Key_F5, 96},      {Qt::Key_F6, 97},      {Qt::Key_F7, 98},        {Qt::Key_F8, 100},
    {Qt::Key_F9, 101},     {Qt::Key_F10, 109},    {Qt::Key_F11, 103},      {Qt::Key_F12, 111},
    {Qt::Key_Home, 115},   {Qt::Key_End, 119},    {Qt::Key_PageUp, 116},   {Qt::Key_PageDown, 121},
    {Qt::Key_Up, 126},     {Qt::Key_Down, 125},   {Qt::Key_Left, 123},     {Qt::Key_Right, 124},
    {Qt::Key_Insert, 114}, {Qt::Key_Delete, 117}, {Qt::Key_Backspace, 51}, {Qt::Key_Escape, 53},
    {Qt::Key_Tab, 48},     {Qt::Key_Backtab, 48}, {Qt::Key_Return, 36},    {Qt::Key_Enter, 76},
};

/// Modifier keys by X11 symbol, because Qt does not distinguish left and right. Alt is Meta while Shift is held.
constexpr NamedKey ModifierKeys[] = {
    {XK_Shift_L, MacKey::Shift},
    {XK_Shift_R, MacKey::RightShift},
    {XK_Control_L, MacKey::Command},
    {XK_Control_R, MacKey::RightCommand},
    {XK_Alt_L, MacKey::Option},
    {XK_Alt_R, MacKey::RightOption},
    {XK_Meta_L, MacKey::Option},
    {XK_Meta_R, MacKey::RightOption},
    {XK_Super_L, MacKey::Control},
    {XK_Super_R, MacKey::RightControl},
    {XK_ISO_Level3_Shift, MacKey::RightOption},
};

constexpr NamedKey ControlCharacters[] = {
    {Qt::Key_Backspace, 8}, {Qt::Key_Tab, 9},    {Qt::Key_Backtab, 9},
    {Qt::Key_Return, 13},   {Qt::Key_Enter, 13}, {Qt::Key_Escape, 27},
};

const NamedKey* FindKey(std::span<const NamedKey> keys, int key) {
  const auto found = std::ranges::find(keys, key, &NamedKey::Key);
  return found == keys.end() ? nullptr : &*found;
}

/// Returns the character on the key in the current layout.
std::uint32_t CharacterOf(const QKeyEvent& event) {
  if (const NamedKey* control = FindKey(ControlCharacters, event.key())) {
    return static_cast<std::uint32_t>(control->MacKey);
  }
  if (event.key() >= Qt::Key_Escape) return 0;  // keys without a character
  const QString text = event.text();
  if (!text.isEmpty() && text[0].isPrint()) return text[0].unicode();
  return QChar::toLower(static_cast<char32_t>(event.key()));
}

}  // namespace

int MacKeyFromEvdev(int code) {
  return code >= 0 && code < static_cast<int>(MacKeys.size()) ? MacKeys[static_cast<std::size_t>(code)] : None;
}

int EvdevFromMacKey(int key) {
  const auto found = std::ranges::find(MacKeys, key);
  return found == MacKeys.end() || key == None ? -1 : static_cast<int>(found - MacKeys.begin());
}

int MacKeyOf(const QKeyEvent& event) {
  if (const NamedKey* key = FindKey(MovableKeys, event.key())) return key->MacKey;
  if (const NamedKey* key = FindKey(ModifierKeys, static_cast<int>(event.nativeVirtualKey()))) return key->MacKey;
  const int place = static_cast<int>(event.nativeScanCode()) - FirstEvdevCode;
  const int macKey = MacKeyFromEvdev(place);
  // Remote desktops can number their keys differently. This may then be the place of another key.
  const int key = event.key();
  const bool isMovable = std::ranges::find(MovableKeys, macKey, &NamedKey::MacKey) != std::end(MovableKeys);
  const bool types = key > 0 && key < Qt::Key_Escape, isLetter = key >= Qt::Key_A && key <= Qt::Key_Z;
  constexpr int digit1 = 2, digit0 = 11;
  const bool isDigit = place >= digit1 && place <= digit0, isKeypad = macKey > MacKey::RightControl;
  const bool fits = !isMovable && !(types && IsModifierKey(macKey)) && !(isLetter && (isDigit || isKeypad));
  return fits ? macKey : None;
}

bool IsModifierKey(int macKey) {
  return macKey >= MacKey::RightCommand && macKey <= MacKey::RightControl;  // Caps Lock is among them
}

bool IsComposingKey(const QKeyEvent& event) {
  return event.key() >= Qt::Key_Multi_key && event.key() <= Qt::Key_Dead_Longsolidusoverlay;
}

std::uint64_t FlagsOf(Qt::KeyboardModifiers modifiers) {
  return (modifiers & Qt::ControlModifier ? MouseFlag::Command : 0) |
         (modifiers & Qt::ShiftModifier ? MouseFlag::Shift : 0) |
         (modifiers & Qt::AltModifier ? MouseFlag::Option : 0) |
         (modifiers & Qt::MetaModifier ? MouseFlag::Control : 0);
}

std::uint64_t FlagsOf(Qt::MouseButtons buttons) {
  return (buttons & Qt::LeftButton ? MouseFlag::Left : 0) | (buttons & Qt::RightButton ? MouseFlag::Right : 0) |
         (buttons & Qt::MiddleButton ? MouseFlag::Middle : 0) | (buttons & Qt::BackButton ? MouseFlag::Back : 0) |
         (buttons & Qt::ForwardButton ? MouseFlag::Forward : 0);
}

BridgeKey ToBridgeKey(const QKeyEvent& event) {
  BridgeKey key;
  key.KeyCode = MacKeyOf(event);
  key.Character = CharacterOf(event);
  key.Modifiers = static_cast<std::uint16_t>(FlagsOf(event.modifiers()));
  key.Repeated = event.isAutoRepeat();
  const QString text = event.text();
  if (text.isEmpty()) return key;
  // With Ctrl or Alt, a key is a command and types at most a control character. The Delete key types nothing.
  constexpr char32_t Blank = 32, DeleteCharacter = 127;
  const char32_t typed = text.toStdU32String()[0];
  const bool command = event.modifiers() & (Qt::ControlModifier | Qt::AltModifier);
  if (typed != DeleteCharacter && (!command || typed < Blank)) key.TypedCharacter = typed;
  return key;
}

}  // namespace meshlo::cocoa
