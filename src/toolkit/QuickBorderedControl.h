#pragma once

#include "raster/BtnFrames.h"
#include "toolkit/QuickWinControl.h"

namespace meshlo {

/// The base of self-drawn containers that have a border style.
class TQuickBorderedControl : public TExtraQuickCustomControl {
  MESHLO_CLASS(TQuickBorderedControl, TExtraQuickCustomControl)
 public:
  TQuickBorderStyle BorderStyle() const { return borderStyle_; }
  void SetBorderStyle(TQuickBorderStyle value);

 private:
  TQuickBorderStyle borderStyle_ = TQuickBorderStyle::bsNone;
};

}  // namespace meshlo
