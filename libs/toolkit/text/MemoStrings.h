#pragma once

#include "runtime/Text.h"

namespace meshlo {

/// The text of an editor, with caret and selection. Indices count UTF-16 code units. The caret is never inside a
/// character of several units, such as a surrogate pair or a letter with combining accents. Lines end in CR.
struct TQuickMemoStrings {
  /// A part of the text, from Start up to but not including End.
  struct TSpan {
    int Start = 0, End = 0;
    bool Empty() const { return Start >= End; }
    bool operator==(const TSpan&) const = default;
  };

  String Text;
  int Caret = 0;
  TSpan Selection;
  int Anchor = 0;  // the fixed end of the selection; the other end follows the caret

  int Length() const { return static_cast<int>(Text.size()); }
  StringView SelectedText() const { return Part(Selection); }

  // These return the nearest index for the caret after or before the given one.
  int NextCharacter(int index) const;
  int PreviousCharacter(int index) const;
  /// Stops at the beginnings of words and the ends of lines.
  int NextWord(int index) const;
  int PreviousWord(int index) const;
  int LineStart(int index) const;
  int LineEnd(int index) const;
  /// Returns the word at the index, or the spaces or punctuation between two words.
  TSpan WordAt(int index) const;
  /// Returns the line including its break.
  TSpan LineAt(int index) const;

  /// Moves the caret. With `selecting`, selects the text between the anchor and the caret, otherwise clears the
  /// selection.
  void MoveCaret(int index, bool selecting);
  void Select(TSpan span) { Selection = span, Anchor = span.Start, Caret = span.End; }
  void Delete(TSpan span);
  /// Replaces the selection.
  void Insert(StringView text);

 private:
  StringView Part(TSpan span) const {
    return StringView(Text).substr(static_cast<std::size_t>(span.Start),
                                   static_cast<std::size_t>(span.End - span.Start));
  }
  char16_t At(int index) const { return Text[static_cast<std::size_t>(index)]; }
  bool IsInsideCharacter(int index) const;
  /// Sets the caret after a change of the text. If the index is now inside a character because the change has put an
  /// accent after a letter, the caret goes behind the character.
  void PutCaret(int index);
};

}  // namespace meshlo
