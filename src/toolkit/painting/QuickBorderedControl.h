#pragma once

#include "toolkit/look/BtnFrames.h"
#include "toolkit/painting/QuickWinControl.h"

namespace meshlo {

/// The base of self-drawn containers that have a border. It lies inside their bounds.
class TQuickBorderedControl : public TQuickCustomControl {
  MESHLO_CLASS(TQuickBorderedControl, TQuickCustomControl)
 public:
  TQuickBorderStyle BorderStyle() const { return borderStyle_; }
  void SetBorderStyle(TQuickBorderStyle value);

  void PaintBackground() override;

 private:
  TQuickBorderStyle borderStyle_ = TQuickBorderStyle::bsNone;
};

}  // namespace meshlo
