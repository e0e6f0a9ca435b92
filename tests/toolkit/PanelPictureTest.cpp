/*
 * Paints one picture of vector panels in many styles and states, once for each scale. A table
 * describes the panels; the loop lays them out in a grid, gives each a button as content and
 * applies the settings of its case. Then the event loop runs for a while before the whole grid is
 * saved.
 */
#include "support/ScaledHost.h"
#include "toolkit/buttons/QuickBtn.h"
#include "toolkit/scrolling/VectorPanel.h"

using namespace meshlo;
using namespace meshlo::testing;

class PanelPictures : public ScaledHostTest {};

TEST_P(PanelPictures, StylesAndStates) {
  using enum TQuickBorderStyle;
  constexpr TQuickScrollBoxOptions folds = sbScrollChildren | sbCollapsible;
  struct Case {
    const char16_t *Caption, *Badge;
    TVectorPanelStyle Style;
    TQuickBorderStyle Border;
    TQuickScrollBoxOptions Options;
    // Alpha runs up to 256, which is opaque, and a maximum of -1 means that the axis has no scroll
    // bar.
    int Alpha = 256, HMax = -1, VMax = -1;
    bool Collapsed = false, Lit = false;
    TBtnFrameStyle Buttons = FS_VectorTransparent;
    TQuickScrollerStyle Bars = ssSimple;
  };
  const Case cases[] = {
      {u"Default", u"", psDefault, bsSingle, 0},
      {u"Sober", u"", psSober, bsSingle, 0},
      {u"Full caption", u"", psSober, bsSingle, sbFullCaption},
      {u"Opaque", u"12", psSober, bsOpaqueSingle, 0},
      {u"Double", u"", psSober, bsDouble, 0},
      {u"No border", u"", psSober, bsNone, 0},
      {u"Focused", u"", psSoberFocus, bsSingle, 0, 256, -1, -1, false, true},
      {u"Translucent", u"", psSober, bsSingle, 0, 128},
      {u"Parent's colour", u"", psSober, bsSingle, sbCaptionParentCol},
      {u"Folds", u"", psSober, bsSingle, folds},
      {u"Folded", u"", psSober, bsSingle, folds, 256, -1, -1, true},
      {u"", u"", psSober, bsSingle, sbScrollChildren, 256, 300, 200},
      {u"Scrolls", u"", psSober, bsSingle, sbScrollChildren, 256, -1, 200},
      {u"Buttons", u"", psSober, bsSingle, sbScrollChildren, 256, 300, 200, false, false, FS_Sober, ssSober},
      {u"Classic", u"", psSober, bsSingle, sbScrollChildren, 256, 300, 200, false, false, FS_QueskFlat2, ssDefault},
      {u"Left and top", u"", psSober, bsSingle, sbReversedPosition, 256, 300, 200, false, false, FS_SoberLight,
       ssSoberOpaque},
  };
  int count = 0;
  for (const Case& c : cases) {
    // Four panels of 140 by 90 share a row, with gaps of 12. The case with index 5 therefore
    // starts at x = 12 + 1 * 152 = 164 and y = 12 + 1 * 102 = 114.
    const int x = 12 + count % 4 * 152, y = 12 + count / 4 * 102;
    ++count;
    auto* panel = Add<TVectorPanel>(S({x, y, x + 140, y + 90}));
    panel->QuickFont()->SetName("P_Normal");
    panel->QuickFont()->SetHeight(metrics_.ScaleFloat(12));
    panel->QuickFont()->SetColor(0xE0E0E0);
    panel->SetColor(0x706458);
    panel->SetScrollerColor(0x605448);
    panel->SetTextLeft(S(6));
    panel->SetCaption(c.Caption);
    panel->SetBadge(c.Badge);
    panel->SetStyle(c.Style);
    panel->SetBorderStyle(c.Border);
    panel->SetAlpha(c.Alpha);
    panel->SetScrollOptions(c.Options);
    for (const TScrollAxis axis : {HorizontalAxis, VerticalAxis}) panel->SetScrollerSize(axis, S(17));
    panel->SetScrollerBtnStyle(c.Buttons);
    panel->SetScrollerStyle(c.Bars);
    auto* button = Add<TQuickBtn>(S({16, 36, 100, 60}), panel);
    button->SetStyle(FS_Sober);
    button->SetColor(0x807468);
    // The marker -1 must reach the panel unscaled, or it would no longer mean "no bar".
    panel->SetScrollMax(HorizontalAxis, c.HMax < 0 ? -1 : S(c.HMax));
    panel->SetScrollMax(VerticalAxis, c.VMax < 0 ? -1 : S(c.VMax));
    panel->SetKeepFocusLook(c.Lit);
    // Folding comes last, when the panel already has its child and its scroll ranges.
    panel->SetCollapsed(c.Collapsed);
  }
  // Gives pending animations time to end, so that the picture does not depend on their progress.
  RunFor(std::chrono::milliseconds(700));
  // Sixteen cases fill four rows of four, which makes the picture 620 by 420 before scaling. A
  // fifth row needs a larger height here.
  Save("panels", 12 + 4 * 152, 12 + 4 * 102);
}

INSTANTIATE_TEST_SUITE_P(Scales, PanelPictures, ::testing::Values(1.f, 1.5f, 2.f));
