/*
 * Paints the background and the frame of a vector form into the image of its canvas.
 * PaintBackground fills the area inside the border, may add a light along its top, calls
 * PaintFrame if the border needs painting, and runs OnPaint last so that handlers draw on top.
 * PaintFrame draws a plain rectangle while the form is at rest, and needs the vector engine only
 * for the hover glow and the sweep of light.
 */
#include <algorithm>

#include "bindings/abi/VectorRenderer.h"
#include "platform/Numbers.h"
#include "toolkit/forms/VectorForm.h"

namespace meshlo {

void TVectorForm::PaintBackground() {
  TDIB& image = *QuickCanvas().DIB;
  const TRect all = GetLocalRect(this);
  const TRect& margins = FrameMargins();
  const bool bare = margins.Top == 0 && (Options & wpNoMaximizedBorder);
  const int border = bare ? 0 : DispMetrics().ThinLineWidth;
  const TRect inner = Grown(all, -border);
  const TPixel background = SwapRedBlueOpaque(static_cast<TColor32>(GetBackgroundColor()));
  image.FillRectAlpha(inner, background);
  if (style_ == fsSober && border > 0 && (margins.Top > 0 || Parent())) {
    // A soft light along the upper edge.
    const TRect clip = image.ClipRect();
    // The light is confined to a strip as high as the border. Both the clip and the additive mode
    // have to be undone, because the frame and OnPaint draw into the same image.
    if (image.IntersectClipRect({inner.Left, inner.Top, inner.Right, inner.Top + border})) {
      const auto width = static_cast<float>(inner.Width());
      image.SetDrawMode(TDIBPixelMode::pmAdd);
      image.FillEllipseAA(0x0C0C0C, static_cast<float>(inner.Left) + width / 2, static_cast<float>(inner.Top), width,
                          static_cast<float>(DispMetrics().LineWidth) / width, 1, 0);
      image.SetDrawMode(TDIBPixelMode::pmNormal);
    }
    image.SetClipRect(clip);
  }
  // If the intersection leaves the clip unchanged, the repaint lies wholly inside the border and
  // can't touch the frame.
  const bool frameHidden = Intersection(image.ClipRect(), inner) == image.ClipRect();
  if (border > 0 && !frameHidden) PaintFrame(image, background, border);
  OnPaint(this);
}

void TVectorForm::PaintFrame(TDIB& image, TPixel background, int border) {
  const TRect all = GetLocalRect(this);
  const TPixel plain = ColorAddLuma(background, -76) | 0xFF000000;
  const TPixel hot = BlendColors(frameLightColor_, plain, RoundToInt(hoverLevel_ * 256)) | 0xFF000000;
  VectorRenderer* engine = hoverLevel_ > 0 || sweep_ < 1 ? image.GetVectorEngine() : nullptr;
  if (!engine) return image.FrameRectAlpha(all, plain, 256, border);

  const double width = all.Right, height = all.Bottom, b = border;
  image.ResetVectorPath();
  engine->BeginPath();
  engine->MoveTo(0, 0);
  engine->HorLineTo(width);
  engine->LineTo(width, height);
  engine->HorLineTo(0);
  engine->ClosePath();
  // This contour runs against the direction of the outer one, so the inside stays unfilled.
  engine->MoveTo(b, b);
  engine->LineTo(b, height - b);
  engine->HorLineTo(width - b);
  engine->LineTo(width - b, b);
  engine->ClosePath();
  if (IsSizeable() && FrameMargins() != TRect()) {
    double grip = std::min(FrameMargins().Right, FrameMargins().Bottom) - b;
    if (HoverZone() == TFormEdge::BottomRight) grip *= 1 + 0.5 * hoverLevel_;
    if (grip > 0) {
      engine->MoveTo(width - b, height - b);
      engine->HorLineTo(width - b - grip);
      engine->LineTo(width - b, height - b - grip);
      engine->ClosePath();
    }
  }
  const TColor32 hotColor = SwapRedBlueOpaque(hot), plainColor = SwapRedBlueOpaque(plain);
  if (hoverLevel_ > 0) {
    const int edge = static_cast<int>(HoverZone());
    // The remainder gives the column and the range gives the row: BottomRight is 8, so 8 % 3 = 2
    // selects the right side and 8 >= 6 the bottom.
    const double x = edge % 3 == 1 ? 0 : edge % 3 == 2 ? width : width / 2;
    const double y = edge >= 6 ? height : edge >= 3 ? 0 : height / 2;
    const bool corner = edge % 3 != 0 && edge >= 3;
    image.SetVectorGradient(hotColor, plainColor, -0.5f, 1, VectorFillPaint);
    engine->SetRadialGradientFocus(x, y, height * (2 / 3.0 + (corner ? 0.5 : 0)), 0, width / height, VectorFillPaint);
  } else {
    engine->SetFillColor(plainColor);
  }
  engine->DrawPath(VectorFillPath);
  if (sweep_ >= 1) return;
  // The shift runs from -1 to 1, so the light enters from the top left and leaves at the bottom
  // right. At 0.5 it spans the form exactly.
  const double shift = 2 * sweep_ - 1;
  const TColor32 light = ColorScaleRGB(frameAccentColor_, RoundToInt((1 - 0.5 * sweep_) * 256)) | 0xFF000000;
  image.SetVectorGradient3(light & 0xFFFFFF, light, light & 0xFFFFFF, 128, 0, 0, 0, VectorFillPaint);
  engine->SetLinearGradient(shift * width, shift * height, width + shift * width, height + shift * height,
                            VectorFillPaint);
  // Fills the same path again, over the frame just drawn.
  engine->DrawPath(VectorFillPath);
}

}  // namespace meshlo
