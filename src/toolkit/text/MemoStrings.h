#pragma once

#include <utility>

#include "runtime/Text.h"

namespace meshlo {

/// A text with its caret and selection, as an editor keeps it. Places are counted in code units; the caret never stands
/// inside a character that takes several of them, as a pair of surrogates or a letter with accents of their own. Lines
/// end in CR.
struct TQuickMemoStrings {
  /// From one place up to another one.
  struct TSpan {
    int Start = 0, End = 0;
    bool Empty() const { return Start >= End; }
    bool operator==(const TSpan&) const = default;
  };

  String Text;
  int Caret = 0;
  TSpan Selection;
  int Anchor = 0;  // the end of the selection that stays while the other follows the caret

  int Length() const { return static_cast<int>(Text.size()); }
  StringView SelectedText() const { return Part(Selection); }

  // The nearest place before or after one at which there is something to stop
  int NextCharacter(int place) const;
  int PreviousCharacter(int place) const;
  /// The beginning of a word, or the end of the line.
  int NextWord(int place) const;
  int PreviousWord(int place) const;
  int LineStart(int place) const;
  int LineEnd(int place) const;
  /// The word at the place, or what stands between two of them.
  TSpan WordAt(int place) const;
  /// With the break at its end.
  TSpan LineAt(int place) const;

  /// Moves the caret there and selects what lies between it and the anchor, or nothing.
  void MoveCaret(int place, bool selecting);
  void Select(TSpan span) { Selection = span, Anchor = span.Start, Caret = span.End; }
  void Delete(TSpan span);
  /// In place of the selection.
  void Insert(StringView text);

 private:
  StringView Part(TSpan span) const {
    return StringView(Text).substr(static_cast<std::size_t>(span.Start),
                                   static_cast<std::size_t>(span.End - span.Start));
  }
  char16_t At(int place) const { return Text[static_cast<std::size_t>(place)]; }
  bool IsInsideCharacter(int place) const;
  /// After a change, which can have put an accent on the letter before the caret.
  void PutCaret(int place);
};

}  // namespace meshlo
