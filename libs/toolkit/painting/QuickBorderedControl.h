#pragma once

#include "toolkit/look/BtnFrames.h"
#include "toolkit/painting/QuickWinControl.h"

namespace meshlo {

/// The base of self-drawn containers that have a border inside their bounds.
class TQuickBorderedControl : public TExtraQuickCustomControl {
  MESHLO_CLASS(TQuickBorderedControl, TExtraQuickCustomControl)
 public:
  TQuickBorderStyle BorderStyle() const { return borderStyle_; }
  void SetBorderStyle(TQuickBorderStyle value);
  /// How much the shades of the border differ from the color around the control.
  int BevelDepth() const { return bevelDepth_; }
  void SetBevelDepth(int value);

  void PaintBackground() override;

 private:
  TQuickBorderStyle borderStyle_ = TQuickBorderStyle::bsNone;
  int bevelDepth_ = 86;
};

}  // namespace meshlo
