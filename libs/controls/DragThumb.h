#pragma once

#include "dsp/Smoothing.h"
#include "toolkit/forms/LayeredControls.h"

namespace meshlo {

/// A thumbnail of what the user drags. It follows the pointer until the drag ends, and then deletes itself.
class TDragThumbForm : public TThreadedLayeredControlEx {
  MESHLO_CLASS(TDragThumbForm, TThreadedLayeredControlEx)
 public:
  bool NoDrop = false;  // a drop would have no effect here, so the thumbnail is dimmed

  /// Shows a copy of the picture, with its top left corner at this point of the screen. With `keepSize` it appears
  /// immediately and stays as large as it is. Otherwise it fades in and shrinks to the size of a thumbnail.
  void ShowDIB(TDIB& picture, TPoint at, bool keepSize);
  /// Fades the thumbnail out at the end of the drag. It moves up after a drop, and down without one.
  void HideThumb(bool dropped);

 protected:
  void RenderFrame() override;
  void Paint() override;

 private:
  void Follow();
  void Place();

  Owned<TDIB> image_;  // scaled by `detail_`, because finer detail would not be visible
  float detail_ = 1;
  double width_ = 0, height_ = 0;
  TSmoothingCoefs glide_;
  TSmoothingState glideX_, glideY_;
  TPointD center_, target_;  // on the screen
  TQuad corners_{};          // in the layer
  float opacity_ = 204;
  float scale_ = 1, targetScale_ = 1;
  float angle_ = 0;  // counterclockwise
};

}  // namespace meshlo
