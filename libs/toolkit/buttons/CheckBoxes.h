#pragma once

#include "toolkit/buttons/QuickBtn.h"

namespace meshlo {

/// A button that each click toggles, with a caption beside its mark.
class TQuickCheckBox : public TQuickBtn {
  MESHLO_CLASS(TQuickCheckBox, TQuickBtn)
 public:
  using Super::Create;
  void Create(TComponent* owner) override;

  bool Checked() const { return Down(); }
  void SetChecked(bool value) { SetDown(value); }
};

enum TVectorCheckBoxCheckStyle : std::uint8_t {
  VCS_RoundLed,
  VCS_RoundLed2,
  VCS_Flat,
  VCS_FlatRound,
  VCS_RectangleLed,
  VCS_RectangleLedVert,
  VCS_Brellow,
  VCS_RoundLed3,
  VCS_Zint,
};

/// A check box that draws its mark itself. The mark fades if an FXType is set.
class TVectorCheckBox : public TQuickCheckBox {
  MESHLO_CLASS(TVectorCheckBox, TQuickCheckBox)
 public:
  // Changes show at the next repaint. With an ExtraColor other than clNone, VCS_RoundLed and VCS_RoundLed3 have a plain
  // rim in that color.
  int CheckSize = 0;  // in pixels; 0 derives the size from the height and the font
  TVectorCheckBoxCheckStyle CheckStyle = VCS_RoundLed;
  TColor CheckOffColor = RGB(65, 72, 75);
  TColor CheckOnColor = RGB(232, 80, 40);
  TColor CheckGlossColor = RGB(255, 255, 224);

  using Super::Create;
  void Create(TComponent* owner) override;
  void ChangeScale(int m, int d) override;

 protected:
  TPoint GlyphSize() override;
  void PaintFace(const TRect& rect) override;
};

}  // namespace meshlo
