/*
 * Paints scroll bars in many combinations and saves them as pictures at three scales. One test
 * crosses button frame styles with bar styles. The other walks a table of options, mouse positions
 * and presses, first with horizontal bars and then with vertical ones. Sizes, ranges and positions
 * pass through the same scaling, so the bars keep their proportions at each scale.
 */
#include "support/ScaledHost.h"
#include "toolkit/scrolling/QuickScroller.h"

using namespace meshlo;
using namespace meshlo::testing;

class ScrollerPictures : public ScaledHostTest {};

TEST_P(ScrollerPictures, StylesAndStates) {
  constexpr TBtnFrameStyle buttons[] = {FS_VectorTransparent, FS_QueskFlat2, FS_Sober,
                                        FS_SoberLight,        FS_SoberGlass, FS_SoberFlat};
  int y = 8;
  for (int style = ssDefault; style <= ssRoundedEnds; ++style) {
    int x = 8;
    for (const TBtnFrameStyle button : buttons) {
      auto* bar = Add<TQuickScroller>(S(TRect{x, y, x + 140, y + 17}));
      bar->SetColor(0x706458);
      bar->QuickFont()->SetColor(0xE0E0E0);
      // Keeps the other default options and only makes sure that the arrows are shown.
      bar->SetOptions((bar->Options() & ~nbHideArrows) | nb1To1KnobWidth);
      bar->SetArrowsWidth(S(17));
      // With one unit per pixel, the knob gets what the arrows and the range leave: 140 - 2 * 17 -
      // 50 = 56 pixels before scaling. At position 15 it begins at 17 + 15 = 32.
      bar->SetMinMax(0, S(50));
      bar->SetPosition(S(15));
      bar->SetStyle(static_cast<TQuickScrollerStyle>(style));
      bar->SetBtnStyle(button);
      x += 148;
    }
    y += 25;
  }
  Save("scrollbars", 8 + 148 * 6, y);
}

TEST_P(ScrollerPictures, Kinds) {
  struct Case {
    TNumBarOptions Options;
    double Position;
    TBtnFrameStyle Buttons;
    TQuickScrollerStyle Style;
    int Mouse;  // position along the bar; -1 if the mouse is elsewhere
    bool Pressed;
  };
  // With `one` and position 20, the knob covers 37 to 93. The mouse is then on it at 60 or 70, and
  // on an arrow at 5 or 135.
  constexpr TNumBarOptions plain = nbSlideKnob, one = nbSlideKnob | nb1To1KnobWidth;
  constexpr Case cases[] = {
      {one, 0, FS_VectorTransparent, ssSimple, -1, false},
      {one, 50, FS_VectorTransparent, ssSimple, 70, false},
      {one, 20, FS_VectorTransparent, ssSimple, 5, true},
      {one, 20, FS_Sober, ssSober, 70, false},
      {one, 20, FS_Sober, ssSober, 60, true},
      {one, 20, FS_Sober, ssSober, 5, true},
      {one, 20, FS_QueskFlat2, ssDefault, 60, true},
      {one, 20, FS_QueskFlat2, ssDefault, 135, true},
      {plain, 20, FS_SoberLight, ssSoberOpaque, 40, false},
      {plain | nbShowNumber, 20, FS_Sober, ssSober, -1, false},
      {plain | nbCanSelect, 20, FS_Sober, ssSober, 50, false},
      {plain | nbPages, 20, FS_VectorTransparent, ssSimple, -1, false},
      {plain | nbArrowsOnly, 20, FS_Sober, ssSober, 20, false},
      {plain | nbHideArrows, 30, FS_VectorTransparent, ssSimple, -1, false},
  };
  std::vector<TQuickScroller*> bars;
  for (const bool vertical : {false, true}) {
    int at = 8;
    for (const Case& c : cases) {
      const TRect rect = vertical ? TRect{160 + at, 8, 177 + at, 148} : TRect{8, at, 148, at + 17};
      auto* bar = Add<TQuickScroller>(S(rect));
      bars.push_back(bar);
      bar->SetColor(0x706458);
      bar->QuickFont()->SetColor(0xE0E0E0);
      bar->QuickFont()->SetHeight(metrics_.ScaleFloat(11));
      bar->SetOptions(c.Options);
      bar->SetOrientation(vertical ? trVertical : trHorizontal);
      bar->SetArrowsWidth(S(17));
      bar->PageSize = S(25);
      bar->SetMinMax(0, S(50));
      bar->SetSelLength(S(20));
      bar->SetPosition(S(c.Position));
      bar->SetStyle(c.Style);
      bar->SetBtnStyle(c.Buttons);
      at += 25;
      if (c.Mouse < 0) continue;
      const TPoint mouse = vertical ? TPoint{S(8), S(c.Mouse)} : TPoint{S(c.Mouse), S(8)};
      bar->MouseMove(0, mouse.X, mouse.Y);
      // No release follows, so the bar is still held when the picture is saved.
      if (c.Pressed) bar->MouseDown(mbLeft, ssLeft, mouse.X, mouse.Y);
    }
  }
  RunFor(std::chrono::milliseconds(230));
  // 14 cases need 8 + 25 * 14 = 358 pixels, and the vertical bars start 160 pixels further right.
  Save("scrollbar-kinds", 160 + 8 + 25 * static_cast<int>(std::size(cases)),
       8 + 25 * static_cast<int>(std::size(cases)));
}

INSTANTIATE_TEST_SUITE_P(Scales, ScrollerPictures, ::testing::Values(1.f, 1.5f, 2.f));
