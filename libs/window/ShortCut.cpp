/*
 * Converts key combinations between a packed 16-bit code, separate key and modifier values, and
 * menu text, and reads the & marks in captions. KeyName is the one table of key names:
 * ShortCutToText prints from it, and TextToShortCut searches it in reverse, so a key added there
 * works in both directions. The caption functions share one rule: & marks the next character, and
 * && stands for a plain &.
 */
#include "window/ShortCut.h"

#include <algorithm>
#include <iterator>

namespace meshlo {
namespace {

// The 13 bits below scShift. For example, 0x6053 splits into key 0x53 ("S") and the modifiers
// Shift and Ctrl.
constexpr std::uint16_t KeyMask = 0x1FFF;

String KeyName(int key) {
  static constexpr StringView navigation[] = {u"Space", u"PgUp", u"PgDn",  u"End", u"Home",
                                              u"Left",  u"Up",   u"Right", u"Down"};
  if (key >= 32 && key <= 40) return String(navigation[key - 32]);
  if ((key >= '0' && key <= '9') || (key >= 'A' && key <= 'Z')) return String(1, static_cast<char16_t>(key));
  if (key >= 96 && key <= 105) return String(1, static_cast<char16_t>(u'0' + key - 96));
  if (key >= 112 && key <= 135) return String(1, u'F').append(IntToText(key - 111));
  switch (key) {
    case 8:
      return u"BkSp";
    case 9:
      return u"Tab";
    case 13:
      return u"Enter";
    case 27:
      return u"Esc";
    case 45:
      return u"Ins";
    case 46:
      return u"Del";
    default:
      return {};
  }
}

}  // namespace

TShortCut ShortCut(std::uint16_t key, TShiftState shift) {
  if (key > 255) return 0;
  return static_cast<TShortCut>(key | (shift & ssShift ? scShift : 0) | (shift & ssCtrl ? scCtrl : 0) |
                                (shift & ssAlt ? scAlt : 0));
}

void ShortCutToKey(TShortCut shortCut, std::uint16_t& key, TShiftState& shift) {
  key = shortCut & KeyMask;
  shift = (shortCut & scShift ? ssShift : 0) | (shortCut & scCtrl ? ssCtrl : 0) | (shortCut & scAlt ? ssAlt : 0);
}

String ShortCutToText(TShortCut shortCut) {
  const String name = KeyName(shortCut & 0xFF);
  if (name.empty()) return {};
  String text;
  if (shortCut & scShift) text += u"Shift+";
  if (shortCut & scCtrl) text += u"Ctrl+";
  if (shortCut & scAlt) text += u"Alt+";
  return text += name;
}

TShortCut TextToShortCut(StringView text) {
  struct Prefix {
    StringView Text;
    TShortCut Bit;
  };
  static constexpr Prefix prefixes[] = {{u"Shift+", scShift}, {u"^", scCtrl}, {u"Ctrl+", scCtrl}, {u"Alt+", scAlt}};
  TShortCut modifiers = 0;
  // Takes off one prefix per round, so modifiers may come in any order or repeat: "Alt+^S" gives
  // scAlt | scCtrl | 0x53, which is 0xC053.
  for (;;) {
    const auto found = std::ranges::find_if(prefixes, [&](const Prefix& p) { return StartsWithText(text, p.Text); });
    if (found == std::end(prefixes)) break;
    modifiers |= found->Bit;
    text.remove_prefix(found->Text.size());
  }
  // Needed because KeyName returns an empty string for unnamed keys, which a bare "Ctrl+" would
  // otherwise match.
  if (text.empty()) return 0;
  // The lowest code wins where two keys share a name: "5" gives 53, not 101, so a shortcut with
  // key 101 does not survive a round trip through text.
  for (int key = 8; key <= 255; ++key) {
    if (SameText(KeyName(key), text)) return static_cast<TShortCut>(modifiers | key);
  }
  return 0;
}

String StripHotkeys(StringView caption) {
  String text;
  for (std::size_t i = 0; i < caption.size(); ++i) {
    // Skips the mark and copies the character after it, which may itself be &. A mark at the very
    // end is dropped.
    if (caption[i] == u'&' && ++i == caption.size()) break;
    text += caption[i];
  }
  return text;
}

String EscapeHotkeys(StringView text) { return ReplaceAll(text, u"&", u"&&"); }

char16_t GetHotkey(StringView caption) {
  char16_t hotkey = 0;
  for (std::size_t i = 0; i + 1 < caption.size(); ++i) {
    // The inner increment consumes both characters of a pair, so the second & of && is not taken
    // for a new mark: "A && &B" gives B.
    if (caption[i] == u'&' && caption[++i] != u'&') hotkey = caption[i];
  }
  return hotkey;
}

bool IsAccel(std::uint16_t key, StringView caption) {
  const char16_t hotkey = GetHotkey(caption);
  // Without the test for 0, key 0 would match a caption that has no hotkey.
  return hotkey != 0 && ToUpper(hotkey) == ToUpper(key);
}

}  // namespace meshlo
