#include "toolkit/painting/QuickBorderedControl.h"

#include <utility>

#include "raster/SystemColors.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickBorderedControl)

void TQuickBorderedControl::SetBorderStyle(TQuickBorderStyle value) {
  if (std::exchange(borderStyle_, value) != value) Invalidate();
}

void TQuickBorderedControl::SetBevelDepth(int value) {
  if (std::exchange(bevelDepth_, value) != value) Invalidate();
}

void TQuickBorderedControl::PaintBackground() {
  if (borderStyle_ == TQuickBorderStyle::bsNone) return;
  ShadeBase shade;
  ShadeBaseInit(shade, RGBOf(GetParentBackgroundColor(this)), float(bevelDepth_));
  DrawQuickBorder(borderStyle_, *QuickCanvas().DIB, GetLocalRect(this), shade);
}

}  // namespace meshlo
