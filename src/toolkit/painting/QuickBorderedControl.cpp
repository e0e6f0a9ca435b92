#include "toolkit/painting/QuickBorderedControl.h"

#include <utility>

#include "raster/SystemColors.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickBorderedControl)

void TQuickBorderedControl::SetBorderStyle(TQuickBorderStyle value) {
  if (std::exchange(borderStyle_, value) != value) Invalidate();
}

void TQuickBorderedControl::PaintBackground() {
  if (borderStyle_ == TQuickBorderStyle::bsNone) return;
  constexpr float depth = 86;  // how far the shades are from the colour around the control
  ShadeBase shade;
  ShadeBaseInit(shade, RGBOf(GetParentBackgroundColor(this)), depth);
  DrawQuickBorder(borderStyle_, *QuickCanvas().DIB, GetLocalRect(this), shade);
}

}  // namespace meshlo
