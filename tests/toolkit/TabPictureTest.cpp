/*
 * Builds pairs of tab rows in a host window and saves the window of each test as one image. AddRow
 * makes a selector with the look that all rows share and gives it a sheet for each caption; the
 * tests then override styles and options of the selector it returns. AddRow takes unscaled
 * coordinates and scales them itself.
 */
#include "support/ScaledHost.h"
#include "toolkit/buttons/SheetSelector.h"

// Writes images of rows of tabs, at three scales, for visual inspection.

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class TabPictures : public ScaledHostTest {
 protected:
  /// Adds a row of tabs with a page below it.
  TQuickSheetSelector* AddRow(int left, int top, std::initializer_list<const char16_t*> captions, int active) {
    auto* selector = Add<TQuickSheetSelector>(S(TRect{left, top, left + 10, top + 24}));
    selector->SetBtnStyle(FS_Sober);
    selector->SetColor(0x6E665E);
    selector->QuickFont()->SetName("P_Normal");
    selector->QuickFont()->SetHeight(metrics_.ScaleFloat(13));
    selector->QuickFont()->SetColor(RGB(211, 218, 224));
    selector->SetTextSpacing(S(16));
    for (const char16_t* caption : captions) {
      auto* sheet = Add<TVectorSheet>(S(TRect{left, top + 25, left + 250, top + 33}));
      sheet->SetColor(0x6E665E);
      sheet->SetCaption(caption);
      // The index is the count of tabs so far, which puts the sheet at the end. It is set before
      // the selector, so that the sheet joins at its place.
      sheet->SetSheetIndex(selector->TabCount());
      sheet->SetSelector(selector);
    }
    // Follows the loop, because the index refers to a tab that has to exist.
    selector->SetActiveIndex(active);
    return selector;
  }
};

}  // namespace

TEST_P(TabPictures, Shapes) {
  // Styles are numbered from 0 and tsArrowEndless is taken as the last, so a style added after it
  // needs a change here.
  constexpr int rows = tsArrowEndless + 1;
  Host->SetBounds(0, 0, S(560), S(44 * rows));
  for (int i = 0; i < rows; ++i) {
    for (const bool bottomUp : {false, true}) {
      // A row takes 5 units of margin, 24 of tabs, 1 of gap and 8 of page, which is 38 of the 44.
      // The active tab moves on with each row, so row 4 shows tab 1.
      auto* selector = AddRow(bottomUp ? 290 : 10, 44 * i + 5, {u"Map", u"Drums", u"Reverb"}, i % 3);
      selector->SetStyle(static_cast<TTabSelectorStyle>(i));
      selector->SetBtnBorderStyle(TQuickBorderStyle::bsOpaqueSingle);
      if (bottomUp) selector->SetOptions(selector->Options() | tsBottomUp);
    }
  }
  Save("tab-shapes", 560, 44 * rows);
}

TEST_P(TabPictures, Looks) {
  struct {
    TBtnFrameStyle Frame;
    TTabSelectorStyle Style;
    TTabSelectorOptions Options;
  } constexpr rows[] = {
      {FS_QueskFlat2, tsNormal, 0},
      {FS_Plain, tsNormal, tsFixedWidth},
      {FS_VectorTransparent, tsNormal, 0},
      {FS_SoberPlain, tsRoundEnds, tsFixedWidth},
      {FS_PanelTab, tsClassic, tsConnectToPanel},
      {FS_SoberLight, tsHybridLeft, tsEnlargeActive},
      {FS_SoberFlat, tsArrow, tsActiveNoBorder},
      {FS_SoberOutline, tsItalic, tsInactiveNoBorder | tsAltZOrder},
      {FS_Sober, tsNormal, tsActiveUp | tsFixedWidth | tsLeftAlign},
  };
  const int count = std::size(rows);
  Host->SetBounds(0, 0, S(560), S(44 * count));
  for (int i = 0; i < count; ++i) {
    for (const bool second : {false, true}) {
      // The column also picks the active tab: false gives 0 on the left, true gives 1 on the
      // right.
      auto* selector = AddRow(second ? 290 : 10, 44 * i + 5, {u"Map", u"Drums", u"Reverb"}, second);
      selector->SetStyle(rows[i].Style);
      selector->SetBtnStyle(rows[i].Frame);
      selector->SetBtnBorderStyle(TQuickBorderStyle::bsOpaqueSingle);
      selector->SetOptions(selector->Options() | rows[i].Options);
    }
  }
  Save("tab-looks", 560, 44 * count);
}

INSTANTIATE_TEST_SUITE_P(AtScales, TabPictures, ::testing::Values(1.f, 1.5f, 2.f));
