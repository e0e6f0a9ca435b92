/*
 * Draws contact sheets of switches, labels and bevels at three scales, with one cell for each
 * case. Each test makes a Sheet for its scale and then passes Cell a function that sets up one
 * control. The number of cells is given to the Sheet up front, so it has to agree with the loops
 * that follow.
 */
#include "support/ControlPictures.h"
#include "toolkit/buttons/CellSelector.h"
#include "toolkit/painting/VectorBevel.h"
#include "toolkit/text/QuickLabel.h"

using namespace meshlo;
using namespace meshlo::testing;

using SmallControlPictures = ControlPictures;

TEST_P(SmallControlPictures, Switches) {
  struct Case {
    const char16_t* Name;
    int Cols, Rows, Value, Width, Height;
    TCaptionAlign Align;
    TSelectorOptions Options = 0;
  };
  constexpr Case cases[] = {
      {u"vertical", 1, 2, 0, 90, 34, tlaRight},
      {u"second", 1, 2, 1, 90, 34, tlaRight},
      {u"captions left", 1, 3, 1, 90, 51, tlaLeft},
      {u"five", 1, 5, 3, 90, 65, tlaRight},
      {u"horizontal off", 2, 1, 0, 60, 17, tlaRight},
      {u"horizontal on", 2, 1, 1, 60, 17, tlaRight},
      {u"disabled", 2, 1, 1, 60, 17, tlaRight, seShowDisabled},
      {u"odd height", 1, 2, 1, 90, 35, tlaRight},
  };
  Sheet sheet("switches", GetParam(), 4, 110, 90, std::size(cases));
  for (const Case& c : cases) {
    Cell<TSwitchSelector>(sheet, c.Name, {c.Width, c.Height}, [&](TSwitchSelector& s) {
      s.SetColor(0x5A4C40);
      s.CaptionAlign = c.Align;
      s.SetBorderColor(0xA09080);
      s.SetOptions(c.Options);
      s.SetGrid(c.Cols, c.Rows);
      // Each selector gets all five captions, even where the grid has only 2 or 3 cells; only the
      // grid of 1 by 5 has a cell for each.
      for (const StringView text : {u"Off", u"On", u"Auto", u"Side", u"Mid"}) s.Captions.Add(text);
      s.SetValue(c.Value);
    });
  }
}

TEST_P(SmallControlPictures, LabelsAndBevels) {
  struct Case {
    const char16_t* Name;
    TQuickLabelOptions Options;
    TQuickLabelStyle Style = QL_Square;
    TAlignment Alignment = taLeftJustify;
  };
  const Case labels[] = {
      {u"auto size", loAutoSize},
      {u"rounded", loVCenterUpper | loHCenter, QL_Rounded},
      {u"rounded top", loVCenter | loHCenter, QL_RoundedTop},
      {u"rounded bottom", loVCenter, QL_RoundedBottom, taRightJustify},
      {u"subtle", loVCenterUpper, QL_RoundedSubtle, taCenter},
      {u"transparent", loTransparent},
      {u"engraved", loVCenterUpper | loShowDisabled},
      {u"word wrap", loWordWrap},
      {u"end ellipsis", loEndEllipsis | loVCenterUpper},
      {u"path ellipsis", loPathEllipsis | loVCenterUpper},
  };
  // The number of the last bevel style serves as the count of bevels, which relies on styles
  // numbered from 1 without gaps. 10 labels and 11 bevels give 21 cells.
  Sheet sheet("labels", GetParam(), 6, 110, 60, std::size(labels) + VB_PlainRoundedGradient);
  for (const Case& c : labels) {
    Cell<TQuickLabel>(sheet, c.Name, {90, 30}, [&](TQuickLabel& label) {
      label.SetColor(0x5A4C40);
      label.SetStyle(c.Style);
      label.SetOptions(c.Options);
      // A fixed size would defeat automatic sizing, so only the other labels get one.
      if (!(c.Options & loAutoSize)) label.SetBounds(0, 0, sheet.S(90), sheet.S(30));
      label.SetAlignment(c.Alignment);
      // Wrapping and ellipses show only when the text is too wide for the label.
      const bool isLong = (c.Options & (loWordWrap | loEndEllipsis | loPathEllipsis)) != 0;
      label.SetCaption(isLong ? u"A label with a long text" : u"Gain level");
    });
  }
  // Indexed by the style's number minus 1, so the names have to follow the order of the
  // enumeration.
  constexpr const char16_t* bevels[] = {u"single",      u"plain",          u"split up",       u"split down",
                                        u"rounded",     u"double",         u"double rounded", u"single rounded",
                                        u"rounded top", u"rounded bottom", u"gradient"};
  for (int style = VB_OpaqueSingle; style <= VB_PlainRoundedGradient; ++style) {
    Cell<TVectorBevel>(sheet, bevels[style - 1], {90, 30}, [&](TVectorBevel& bevel) {
      bevel.SetColor(0x907860);
      bevel.SetStyle(static_cast<TVectorBevelStyle>(style));
    });
  }
}

INSTANTIATE_TEST_SUITE_P(Scales, SmallControlPictures, ::testing::Values(1.f, 1.5f, 2.f));
