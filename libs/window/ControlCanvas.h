#pragma once

#include "raster/Canvas.h"

namespace meshlo {

class TControl;

/// Draws on a control's view while the view is being painted.
class TControlCanvas : public TCanvas {
  MESHLO_CLASS(TControlCanvas, TCanvas)
 public:
  TControl* Control = nullptr;

  void SetHandle(TPaintContext* value) override;
};

}  // namespace meshlo
