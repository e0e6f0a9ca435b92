/*
 * Draws memos with different options, alignments and selections on one form and saves them as one
 * picture for each scale. AddMemo gives every memo the same font, colors and margins; the test
 * then changes some of them, lets the form settle and saves it. Positions are written for scale 1
 * and pass through S, so the layout grows with the scale.
 */
#include "support/ScaledHost.h"
#include "toolkit/text/QuickMemo.h"

using namespace meshlo;
using namespace meshlo::testing;

class MemoPictures : public ScaledHostTest {
 protected:
  TQuickCustomMemo* AddMemo(const TRect& bounds, TQuickMemoOptions options, StringView text) {
    auto* memo = Add<TQuickCustomMemo>(S(bounds));
    memo->QuickFont()->SetName("P_Normal");
    memo->QuickFont()->SetHeight(metrics_.ScaleFloat(14));
    memo->QuickFont()->SetColor(0xE8E4E0);
    memo->SetColor(0x302820);
    memo->SetStyle(psSoberFocus);
    memo->SetTextMargins(S(4), S(3));
    memo->SetScrollerColor(0x605448);
    // Single-line memos get scrollers of size zero, so no bar takes room from their text.
    const int bar = options & qmSingleLine ? 0 : S(12);
    for (const TScrollAxis axis : {HorizontalAxis, VerticalAxis}) memo->SetScrollerSize(axis, bar);
    memo->SetOptions(options);
    memo->SetText(String(text));
    return memo;
  }
};

TEST_P(MemoPictures, TextsAndSelections) {
  constexpr StringView prose =
      u"The delay comes before the filter: \u00E9chos fade into \u00FCber-soft tails, \u0142\u00F3d\u017A after "
      u"\u0141\u00F3d\u017A.\r\rThen the compressor, whose threshold follows the level at its side chain, holds all of "
      u"it "
      u"together until the last note has gone.";
  Form->SetBounds(0, 0, S(660), S(260));
  Host->SetBounds(0, 0, S(660), S(260));
  AddMemo({10, 10, 210, 32}, qmSingleLine, u"A single line");
  AddMemo({10, 42, 210, 64}, qmSingleLine | qmPassword, u"secret words")->SelectAll();
  AddMemo({10, 74, 210, 96}, qmSingleLine | qmNumerical, u"1234.5678")->SetAlignment(taRightJustify);
  AddMemo({10, 106, 210, 128}, qmSingleLine, u"Centred")->SetAlignment(taCenter);
  auto* scrolled = AddMemo({10, 138, 210, 160}, qmSingleLine, u"A line that is too long for its field, and scrolls");
  // Selects "nd scrolls", which ends at index 50, the end of a text that is longer than its field.
  scrolled->Select(40, 50);
  // The line breaks are at 84 and 85, so this selection runs across the empty line between the
  // paragraphs.
  AddMemo({220, 10, 430, 120}, qmWordBreak, prose)->Select(60, 150);
  auto* fades = AddMemo({220, 130, 430, 240}, qmWordBreak | qmVFadeOut, prose);
  fades->SetTextMargins(S(4), S(10));
  fades->SetScrollPos(VerticalAxis, S(30));
  auto* filled = AddMemo({440, 10, 650, 120}, qmWordBreak | qmFillWidth, prose);
  filled->SetAccessMode(qmReadOnly);
  filled->Select(10, 80);
  AddMemo({440, 130, 650, 240}, 0, prose);
  auto* focused = AddMemo({10, 170, 210, 240}, qmWordBreak, u"With the keys\r\rand a caret");
  focused->SetFocus();
  // The first index is the greater one: the selection runs back from "caret" at 21 over the empty
  // line to "the" at 5.
  focused->Select(21, 5);
  RunFor(std::chrono::milliseconds(1000));
  focused->Select(21, 5);
  Settle();
  Save("memos", 660, 250);
}

INSTANTIATE_TEST_SUITE_P(Scales, MemoPictures, ::testing::Values(1.f, 1.5f, 2.f));
