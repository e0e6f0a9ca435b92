/*
 * Translates Mac key codes by table lookup, and converts shift states to and from the modifier
 * bits of key messages. For a Windows-style key code, the fixed keys are tried first, then the
 * character, then the key's place on a US keyboard.
 */
#include "window/KeyCodes.h"

#include <algorithm>
#include <iterator>

namespace meshlo {
namespace {

// Indexed by Mac key code; 0 for keys without a scan code.
constexpr std::uint8_t ScanCodes[] = {
    30, 31, 32, 33, 35, 34, 44, 45, 46, 47, 0,  48, 16, 17, 18, 19, 21, 20, 2,  3,   // 0 to 19
    4,  5,  7,  6,  13, 10, 8,  12, 9,  11, 27, 24, 22, 26, 23, 25, 41, 38, 36, 40,  // 20 to 39
    37, 39, 28, 51, 53, 49, 50, 52, 15, 57, 41, 14, 0,  0,  0,  0,  42, 29, 0,  0,   // 40 to 59
    54};

// The keys of a US keyboard by Mac key code, for layouts whose characters have no key code.
constexpr std::uint8_t LetterKeys[] = {65, 83,  68, 70, 72, 71, 90, 88,  67, 86,  0,   66,  81,  87, 69,  82,
                                       89, 84,  0,  0,  0,  0,  0,  0,   0,  0,   0,   0,   0,   0,  221, 79,
                                       85, 219, 73, 80, 13, 76, 74, 222, 75, 186, 220, 188, 191, 78, 77,  190,
                                       9,  0,   0,  0,  0,  0,  0,  0,   16, 20,  0,   0,   16};

// An entry of FixedKeys, which must stay sorted by Mac because MacKeyCodeToVK uses a binary
// search.
struct KeyPair {
  std::uint8_t Mac;
  std::uint8_t Key;
};

// Keys whose code does not depend on the layout.
constexpr KeyPair FixedKeys[] = {
    {18, 49},   {19, 50},   {20, 51},  {21, 52},  {22, 54},  {23, 53},  {25, 57},   {26, 55},   {28, 56},   {29, 48},
    {48, 9},    {51, 8},    {55, 18},  {56, 16},  {58, 18},  {59, 17},  {65, 110},  {67, 106},  {69, 107},  {71, 144},
    {75, 111},  {76, 13},   {78, 109}, {82, 96},  {83, 97},  {84, 98},  {85, 99},   {86, 100},  {87, 101},  {88, 102},
    {89, 103},  {91, 104},  {92, 105}, {96, 116}, {97, 117}, {98, 118}, {99, 114},  {100, 119}, {101, 120}, {103, 122},
    {109, 121}, {111, 123}, {114, 45}, {115, 36}, {116, 33}, {117, 46}, {118, 115}, {119, 35},  {120, 113}, {121, 34},
    {122, 112}, {123, 37},  {124, 39}, {125, 40}, {126, 38}};

template <std::size_t Size>
int At(const std::uint8_t (&table)[Size], std::int64_t code) {
  // A code outside the table, even a negative one, gives 0.
  return code >= 0 && code < static_cast<std::int64_t>(Size) ? table[code] : 0;
}

constexpr std::int32_t ShiftBit = 0x08000000, ControlBit = 0x10000000, AltBit = 0x20000000;

}  // namespace

int MacKeyCodeToScanCode(std::int64_t code) { return At(ScanCodes, code); }

int MacKeyCodeToVK(std::int64_t code, std::uint32_t character) {
  const auto fixed = std::ranges::lower_bound(FixedKeys, code, {}, &KeyPair::Mac);
  // The search returns the first entry that is not below the code, which may be another key: 24
  // lands on the entry for 25.
  if (fixed != std::end(FixedKeys) && fixed->Mac == code) return fixed->Key;
  const auto c = character;
  if (c == 8 || c == 13 || c == 27 || c == 32 || (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z'))
    return static_cast<int>(c);
  // Both cases give the same key: 'a' is 97 and becomes 65, like 'A'.
  if (c >= 'a' && c <= 'z') return static_cast<int>(c - 32);
  // Only characters from 256 up use the US layout: key code 0 with a Cyrillic letter gives 65. A
  // '-' on key 27 matches nothing and ends as 255.
  const int letter = c >= 256 ? At(LetterKeys, code) : 0;
  return letter ? letter : 255;
}

std::int32_t ShiftStateToKeyData(TShiftState shift) {
  return (shift & ssShift ? ShiftBit : 0) | (shift & ssCtrl ? ControlBit : 0) | (shift & ssAlt ? AltBit : 0);
}

TShiftState KeyDataToShiftState(std::int64_t keyData) {
  // Other bits are ignored, so the whole LParam of a key message can be passed.
  return (keyData & ShiftBit ? ssShift : 0) | (keyData & ControlBit ? ssCtrl : 0) | (keyData & AltBit ? ssAlt : 0);
}

}  // namespace meshlo
