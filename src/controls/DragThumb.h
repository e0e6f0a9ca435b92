#pragma once

#include "dsp/Smoothing.h"
#include "toolkit/forms/LayeredControls.h"

namespace meshlo {

/// A picture of what the user drags. It trails the pointer until the drag ends, and then frees itself.
class TDragThumbForm : public TThreadedLayeredControlEx {
  MESHLO_CLASS(TDragThumbForm, TThreadedLayeredControlEx)
 public:
  bool NoDrop = false;  // a drop would do nothing here: the picture dims

  /// Takes a copy of the picture; its top left corner begins at a point of the screen. `asItIs` shows it at once and in
  /// its own size, else it comes softly and shrinks to that of a thumbnail.
  void ShowDIB(TDIB& picture, TPoint at, bool asItIs);
  /// The drag has ended: the picture flies off after a drop, and falls without one.
  void HideThumb(bool dropped);

 protected:
  void RenderFrame() override;
  void Paint() override;

 private:
  void Follow();
  void Place();

  Owned<TDIB> image_;  // at `detail_` of its size, for finer would be lost
  float detail_ = 1;
  double width_ = 0, height_ = 0;
  TSmoothingCoefs glide_;
  TSmoothingState glideX_, glideY_;
  TPointD center_, target_;  // on the screen
  TQuad corners_{};          // in the layer
  float opacity_ = 204;
  float scale_ = 1, targetScale_ = 1;
  float angle_ = 0;  // anticlockwise
};

}  // namespace meshlo
