#include "toolkit/text/MemoStrings.h"

#include <algorithm>

namespace meshlo {
namespace {

enum class CharacterKind { Blank, Break, Word, Other };

constexpr bool IsIn(char16_t c, char16_t first, char16_t last) { return c >= first && c <= last; }

CharacterKind KindOf(char16_t c) {
  if (c == u'\r') return CharacterKind::Break;
  if (c <= u' ' || c == 0xA0 || IsIn(c, 0x2000, 0x200B) || c == 0x3000) return CharacterKind::Blank;
  if (c < 0x80) {
    const char16_t upper = ToUpper(c);
    return IsIn(upper, u'A', u'Z') || IsIn(c, u'0', u'9') ? CharacterKind::Word : CharacterKind::Other;
  }
  // Letters of all scripts. Signs and punctuation have ranges of their own.
  const bool sign = c < 0xC0 || c == 0xD7 || c == 0xF7 || IsIn(c, 0x2010, 0x2BFF) || IsIn(c, 0x3001, 0x3020) ||
                    IsIn(c, 0xD800, 0xF8FF) || IsIn(c, 0xFE30, 0xFE6F) || IsIn(c, 0xFF00, 0xFF0F);
  return sign ? CharacterKind::Other : CharacterKind::Word;
}

/// Accents and other marks that are drawn over the character before them.
bool IsMark(char16_t c) {
  return IsIn(c, 0x300, 0x36F) || IsIn(c, 0x1AB0, 0x1AFF) || IsIn(c, 0x1DC0, 0x1DFF) || IsIn(c, 0x20D0, 0x20FF) ||
         IsIn(c, 0xFE00, 0xFE0F) || IsIn(c, 0xFE20, 0xFE2F);
}

}  // namespace

bool TQuickMemoStrings::IsInsideCharacter(int place) const {
  if (place <= 0 || place >= Length()) return false;
  const char16_t before = At(place - 1), after = At(place);
  if (IsIn(after, 0xDC00, 0xDFFF)) return IsIn(before, 0xD800, 0xDBFF);
  return IsMark(after) && before > u' ';
}

int TQuickMemoStrings::NextCharacter(int place) const {
  do {
    ++place;
  } while (IsInsideCharacter(place));
  return std::min(place, Length());
}

int TQuickMemoStrings::PreviousCharacter(int place) const {
  do {
    --place;
  } while (IsInsideCharacter(place));
  return std::max(place, 0);
}

int TQuickMemoStrings::NextWord(int place) const {
  if (place >= Length()) return Length();
  if (KindOf(At(place)) == CharacterKind::Break) return place + 1;
  while (place < Length() && KindOf(At(place)) == CharacterKind::Word) ++place;
  while (place < Length() && KindOf(At(place)) != CharacterKind::Word && At(place) != u'\r') ++place;
  return place;
}

int TQuickMemoStrings::PreviousWord(int place) const {
  if (place > 0 && At(place - 1) == u'\r') return place - 1;
  while (place > 0 && KindOf(At(place - 1)) != CharacterKind::Word && At(place - 1) != u'\r') --place;
  while (place > 0 && KindOf(At(place - 1)) == CharacterKind::Word) --place;
  return place;
}

int TQuickMemoStrings::LineStart(int place) const {
  while (place > 0 && At(place - 1) != u'\r') --place;
  return place;
}

int TQuickMemoStrings::LineEnd(int place) const {
  while (place < Length() && At(place) != u'\r') ++place;
  return place;
}

TQuickMemoStrings::TSpan TQuickMemoStrings::WordAt(int place) const {
  const auto kind = [this](int i) { return i < 0 || i >= Length() ? CharacterKind::Break : KindOf(At(i)); };
  CharacterKind wanted = kind(place);
  // Behind the end of a word it is still that word.
  if (wanted != CharacterKind::Word && kind(place - 1) != CharacterKind::Break) wanted = kind(place - 1);
  if (wanted == CharacterKind::Break) return {place, place};
  TSpan span{place, place};
  while (kind(span.Start - 1) == wanted) --span.Start;
  while (kind(span.End) == wanted) ++span.End;
  return span;
}

TQuickMemoStrings::TSpan TQuickMemoStrings::LineAt(int place) const {
  return {LineStart(place), std::min(LineEnd(place) + 1, Length())};
}

void TQuickMemoStrings::MoveCaret(int place, bool selecting) {
  place = std::clamp(place, 0, Length());
  if (IsInsideCharacter(place)) place = PreviousCharacter(place);
  if (selecting && Selection.Empty()) Anchor = Caret;
  Caret = place;
  if (selecting) {
    Selection = {std::min(Anchor, Caret), std::max(Anchor, Caret)};
  } else {
    Selection = {place, place};
  }
}

void TQuickMemoStrings::Delete(TSpan span) {
  if (!span.Empty()) Text.erase(static_cast<std::size_t>(span.Start), static_cast<std::size_t>(span.End - span.Start));
  PutCaret(span.Start);
}

void TQuickMemoStrings::Insert(StringView text) {
  if (!Selection.Empty()) Delete(Selection);
  Text.insert(static_cast<std::size_t>(Caret), text);
  PutCaret(Caret + static_cast<int>(text.size()));
}

void TQuickMemoStrings::PutCaret(int place) {
  Caret = NextCharacter(place - 1);
  Selection = {Caret, Caret};
}

}  // namespace meshlo
