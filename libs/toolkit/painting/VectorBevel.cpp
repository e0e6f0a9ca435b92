/*
 * Draws a decoration in one of several styles, using the control's color. Most styles need a
 * single call for a frame or a plate, while the shadow styles draw an ellipse in two clipped
 * parts. The style also decides whether the control counts as transparent.
 */
#include "toolkit/painting/VectorBevel.h"

#include <utility>

#include "raster/SystemColors.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TVectorBevel)

void TVectorBevel::Create(TComponent* owner) {
  Super::Create(owner);
  SetTransparent(true);
  SetSolid(false);
}

void TVectorBevel::SetStyle(TVectorBevelStyle value) {
  if (std::exchange(style_, value) == value) return;
  // Only VB_Plain fills the whole rectangle. With the other styles, what is behind the control
  // shows through.
  SetTransparent(value != VB_Plain);
  Invalidate();
}

void TVectorBevel::PaintBackground() {
  TDIB& image = *QuickCanvas().DIB;
  const TRect rect = GetLocalRect(this);
  const TPixel color = PixelOf(Color());
  const int line = DispMetrics().LineWidth, radius = 4 * line;
  switch (style_) {
    case VB_Single:
      return;
    case VB_OpaqueSingle:
      return image.FrameRectAlpha(rect, color, 256, line);
    case VB_OpaqueDouble:
      return image.FrameRectAlpha(rect, color, 256, 2 * line);
    case VB_Plain:
      return image.FillRectAlpha(rect, color);
    case VB_ShadowSplit_Up:
    case VB_ShadowSplit_Down:
      return PaintShadowSplit(image, color);
    case VB_OpaqueDoubleRounded:
      return image.FrameRoundRect(rect, 5 * line, 3 * line, color, 256);
    case VB_OpaqueSingleRounded:
      return image.FrameRoundRect(rect, 3 * line, line, color, 256);
    case VB_PlainRounded:
      return image.FillRoundRect(rect, radius, color, 256);
    case VB_PlainRoundedTop:
      return image.FillRoundRect(rect, radius, color, 256, true, true, false, false);
    case VB_PlainRoundedBottom:
      return image.FillRoundRect(rect, radius, color, 256, false, false, true, true);
    case VB_PlainRoundedGradient:
      return image.FillRoundRectGradient(rect, radius, color, ColorAddBrightness(color, -16), 256);
  }
}

void TVectorBevel::PaintShadowSplit(TDIB& image, TPixel color) {
  const bool up = style_ == VB_ShadowSplit_Up;
  const int row = up ? Height() - 1 : 0;
  // The minimum of 1 prevents a division by zero below when the width is 0.
  const float radius = std::max(1.0f, float(Width()) / 2);
  const auto draw = [&](const TRect& part, float curve) {
    // The old clip rectangle must be restored after each part. The two parts don't overlap, so the
    // second would otherwise be clipped to nothing.
    const TRect clip = image.ClipRect();
    if (image.IntersectClipRect(part))
      image.FillEllipseAA(color, radius, float(row), radius, float(Height()) / radius, 1 / 3.0f, curve);
    image.SetClipRect(clip);
  };
  // Both parts belong to the same ellipse, centered on the line's row, and differ only in the
  // curve. For an upward shadow with height 11, the line is row 10 and the shadow covers rows 0 to
  // 9.
  draw({0, row, Width(), row + 1}, 1);
  draw(up ? TRect{0, 0, Width(), row} : TRect{0, 1, Width(), Height()}, 5);
}

}  // namespace meshlo
