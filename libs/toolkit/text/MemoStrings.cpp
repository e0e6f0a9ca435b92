/*
 * Finds character, word and line borders in a text, and moves the caret, selects and edits by
 * them. Positions are indexes of UTF-16 units, and a single carriage return ends a line. The
 * search methods change nothing; MoveCaret, Delete and Insert update Caret, Anchor and Selection
 * and keep the caret out of surrogate pairs and off the place between a letter and its accent.
 */
#include "toolkit/text/MemoStrings.h"

#include <algorithm>

namespace meshlo {
namespace {

enum class CharacterKind { Blank, Break, Word, Other };

constexpr bool IsIn(char16_t c, char16_t first, char16_t last) { return c >= first && c <= last; }

CharacterKind KindOf(char16_t c) {
  // This test must come first, since a carriage return would also pass as a blank. A line feed
  // does count as one.
  if (c == u'\r') return CharacterKind::Break;
  if (c <= u' ' || c == 0xA0 || IsIn(c, 0x2000, 0x200B) || c == 0x3000) return CharacterKind::Blank;
  if (c < 0x80) {
    const char16_t upper = ToUpper(c);
    return IsIn(upper, u'A', u'Z') || IsIn(c, u'0', u'9') ? CharacterKind::Word : CharacterKind::Other;
  }
  // Everything else is a letter of some script, except for the ranges of symbols and punctuation.
  const bool sign = c < 0xC0 || c == 0xD7 || c == 0xF7 || IsIn(c, 0x2010, 0x2BFF) || IsIn(c, 0x3001, 0x3020) ||
                    IsIn(c, 0xD800, 0xF8FF) || IsIn(c, 0xFE30, 0xFE6F) || IsIn(c, 0xFF00, 0xFF0F);
  return sign ? CharacterKind::Other : CharacterKind::Word;
}

/// Returns whether the character is an accent or another mark that is drawn over the previous character.
bool IsMark(char16_t c) {
  return IsIn(c, 0x300, 0x36F) || IsIn(c, 0x1AB0, 0x1AFF) || IsIn(c, 0x1DC0, 0x1DFF) || IsIn(c, 0x20D0, 0x20FF) ||
         IsIn(c, 0xFE00, 0xFE0F) || IsIn(c, 0xFE20, 0xFE2F);
}

}  // namespace

bool TQuickMemoStrings::IsInsideCharacter(int index) const {
  if (index <= 0 || index >= Length()) return false;
  const char16_t before = At(index - 1), after = At(index);
  if (IsIn(after, 0xDC00, 0xDFFF)) return IsIn(before, 0xD800, 0xDBFF);
  // A mark after a blank or a line break has no letter to sit on, so it counts as a character of
  // its own.
  return IsMark(after) && before > u' ';
}

int TQuickMemoStrings::NextCharacter(int index) const {
  // Goes at least one step, then on to the next border: before a letter with one accent, index 0
  // becomes 2. Called with index - 1, it returns index itself if that is a border.
  do {
    ++index;
  } while (IsInsideCharacter(index));
  return std::min(index, Length());
}

int TQuickMemoStrings::PreviousCharacter(int index) const {
  do {
    --index;
  } while (IsInsideCharacter(index));
  return std::max(index, 0);
}

int TQuickMemoStrings::NextWord(int index) const {
  if (index >= Length()) return Length();
  // A line break is a step of its own, and the loops below stop in front of it. In "ab, cd" index
  // 0 leads to 4, past the comma and the blank.
  if (KindOf(At(index)) == CharacterKind::Break) return index + 1;
  while (index < Length() && KindOf(At(index)) == CharacterKind::Word) ++index;
  while (index < Length() && KindOf(At(index)) != CharacterKind::Word && At(index) != u'\r') ++index;
  return index;
}

int TQuickMemoStrings::PreviousWord(int index) const {
  // Mirrors NextWord, but skips the separators first: in "ab, cd" index 6 leads to 4, and 4 to 0.
  if (index > 0 && At(index - 1) == u'\r') return index - 1;
  while (index > 0 && KindOf(At(index - 1)) != CharacterKind::Word && At(index - 1) != u'\r') --index;
  while (index > 0 && KindOf(At(index - 1)) == CharacterKind::Word) --index;
  return index;
}

int TQuickMemoStrings::LineStart(int index) const {
  while (index > 0 && At(index - 1) != u'\r') --index;
  return index;
}

int TQuickMemoStrings::LineEnd(int index) const {
  while (index < Length() && At(index) != u'\r') ++index;
  return index;
}

TQuickMemoStrings::TSpan TQuickMemoStrings::WordAt(int index) const {
  // Positions outside the text count as breaks, so the loops below stop at both ends without a
  // test of their own.
  const auto kind = [this](int i) { return i < 0 || i >= Length() ? CharacterKind::Break : KindOf(At(i)); };
  CharacterKind wanted = kind(index);
  // The index after the last letter still belongs to the word.
  if (wanted != CharacterKind::Word && kind(index - 1) != CharacterKind::Break) wanted = kind(index - 1);
  if (wanted == CharacterKind::Break) return {index, index};
  TSpan span{index, index};
  while (kind(span.Start - 1) == wanted) --span.Start;
  while (kind(span.End) == wanted) ++span.End;
  return span;
}

TQuickMemoStrings::TSpan TQuickMemoStrings::LineAt(int index) const {
  // The span includes the line break, which the last line does not have.
  return {LineStart(index), std::min(LineEnd(index) + 1, Length())};
}

void TQuickMemoStrings::MoveCaret(int index, bool selecting) {
  index = std::clamp(index, 0, Length());
  if (IsInsideCharacter(index)) index = PreviousCharacter(index);
  // The anchor is the caret's old place, so it must be taken before Caret changes. It stays put
  // while the selection is extended, and the caret may cross it: anchor 5 and caret 2 select from
  // 2 to 5.
  if (selecting && Selection.Empty()) Anchor = Caret;
  Caret = index;
  if (selecting) {
    Selection = {std::min(Anchor, Caret), std::max(Anchor, Caret)};
  } else {
    Selection = {index, index};
  }
}

void TQuickMemoStrings::Delete(TSpan span) {
  if (!span.Empty()) Text.erase(static_cast<std::size_t>(span.Start), static_cast<std::size_t>(span.End - span.Start));
  // The caret goes to the start even if the span is empty.
  PutCaret(span.Start);
}

void TQuickMemoStrings::Insert(StringView text) {
  // Deleting puts the caret at the start of the old selection, where the new text then goes.
  if (!Selection.Empty()) Delete(Selection);
  Text.insert(static_cast<std::size_t>(Caret), text);
  PutCaret(Caret + static_cast<int>(text.size()));
}

void TQuickMemoStrings::PutCaret(int index) {
  // Rounds up to a border. A letter typed in front of a lone accent joins with it, and the caret
  // lands behind both.
  Caret = NextCharacter(index - 1);
  Selection = {Caret, Caret};
}

}  // namespace meshlo
