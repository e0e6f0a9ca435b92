/*
 * Paints the vector-style frames and works out the room inside them for a caption or a glyph.
 * PaintVectorFrame draws a cached frame where it can and otherwise paints directly; a FramePainter
 * does the painting both ways, for the cache through PaintLayers. The painter lays out one path
 * for the face, strokes the border around it, and paints the face last, over the border's inner
 * rim. `info.Rect` is input and output: it starts as the frame, serves as scratch space while
 * shapes are built, and ends as the content rectangle, so `outer_` keeps the original.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "bindings/abi/VectorRenderer.h"
#include "platform/Numbers.h"
#include "raster/DIB.h"
#include "toolkit/look/BtnFrameCache.h"
#include "toolkit/look/BtnFrameLook.h"

namespace meshlo {

namespace {

float Single(double value) { return static_cast<float>(value); }
int AlphaOf(TColor32 color) { return static_cast<int>(color >> 24); }

void Shrink(TRectF& rect, float by) { rect = {rect.Left + by, rect.Top + by, rect.Right - by, rect.Bottom - by}; }

/// Paints a frame from the outside in, as its look describes.
class FramePainter {
 public:
  // Both info and its Metrics are used without a null check or a copy, so they must outlive the
  // painter. `layerDone`, if given, is called after each drawing operation.
  FramePainter(TBtnFrameInfo& info, TDIB& image, VectorRenderer& engine,
               const CachedFrame::LayerDone* layerDone = nullptr)
      : info_(info),
        image_(image),
        engine_(engine),
        layerDone_(layerDone),
        outer_(info.Rect),
        down_(info.DownAmount),
        line_(info.Metrics->LineWidthF),
        look_(info) {}

  void Paint() {
    if (look_.Extent == BtnFrameLook::Nothing) return;
    if (look_.Extent == BtnFrameLook::OnlyContent) return SetContentRect(line_);
    if (look_.BlackFill) FillBlack();
    LayOutFace();
    if (look_.Border) PaintBorder();
    PaintFace();
    // PaintBorder and the face routines switch to miter joins but not back, so this leaves bevel
    // joins for the next frame, whose border counts on them unless it has bsxMiter.
    engine_.SetLineJoin(VectorJoinBevel);
  }

  /// Sets info.Rect as Paint does, without painting anything.
  void Measure() {
    if (look_.Extent == BtnFrameLook::Nothing) return;
    // The margins must stay the same as in Paint and LayOutFace, or a cached frame would report a
    // different content rectangle than a directly painted one.
    SetContentRect(look_.Extent == BtnFrameLook::OnlyContent ? line_ : static_cast<float>(look_.Room) + line_);
  }

 private:
  TBtnFrameStyle Style() const { return info_.Style; }
  bool Has(TQuickBorderStyleEx flags) const { return (info_.BorderEx & flags) != 0; }
  bool Pressed() const { return down_ > 0; }

  // Geometry

  void LayOutFace() {
    faceRect_ = outer_;
    Shrink(faceRect_, look_.Inset + static_cast<float>(look_.Room));
    // AddFrameShapePath takes its rectangle from info, so the face's rectangle is lent to it for
    // that call. The content rectangle is then measured from the whole frame again.
    info_.Rect = faceRect_;
    AddFrameShapePath(info_, image_);
    info_.Rect = outer_;
    SetContentRect(static_cast<float>(look_.Room) + line_);
  }

  /// Sets info.Rect to the room that the corners leave inside the margin, enlarged by the width of a line on each side.
  void SetContentRect(float margin) {
    // The corners are measured inside the border line, then that line's width is given back. With
    // a margin of 2 and a line of 1, square corners that take no room leave a rectangle 1 pixel
    // inside the frame.
    Shrink(info_.Rect, margin);
    ShrinkToFrameContent(info_);
    Shrink(info_.Rect, -line_);
  }

  void FillBlack() {
    image_.FillRectAlpha(
        {RoundToInt(outer_.Left), RoundToInt(outer_.Top), RoundToInt(outer_.Right), RoundToInt(outer_.Bottom)},
        0xFF000000);
  }

  // Painting

  void Draw(int mode) {
    // Split in two so that the fill and the stroke are reported as separate layers.
    if (layerDone_ && mode == VectorFillThenStrokePath) {
      Draw(VectorFillPath);
      mode = VectorStrokePath;
    }
    engine_.DrawPath(mode);
    if (layerDone_) (*layerDone_)();
  }

  void Stroke(double outside, double width) {
    engine_.SetStrokeWidths(outside, width);
    Draw(VectorStrokePath);
  }

  void FillAndStroke() {
    engine_.SetLineJoin(VectorJoinMiter);
    Draw(VectorFillThenStrokePath);
  }

  /// Sets a gradient from the top of a rectangle to its bottom, extended by `beyond` at both ends.
  void SetVertical(VectorPaint paint, const TRectF& rect, double beyond = 0) {
    engine_.SetLinearGradient(rect.Left, rect.Top - beyond, rect.Left, rect.Bottom + beyond, paint);
  }

  /// Sets a gradient from the middle of the frame to its corners, like light on a pad.
  void SetRadial(VectorPaint paint) {
    const TRectF& r = info_.Rect;
    const double halfWidth = (r.Right - r.Left) / 2, halfHeight = (r.Bottom - r.Top) / 2;
    SetRadial(paint, r.Left + halfWidth, r.Top + halfHeight, halfWidth, halfHeight);
  }
  void SetRadial(VectorPaint paint, double x, double y, double reachX, double reachY, double stretch = 1) {
    const double height = reachY - look_.Inset / 2;
    // The factor sqrt(2) makes the ellipse pass through the corners: with half axes of 39 *
    // sqrt(2) and 9 * sqrt(2), the point (39, 9) gives 1/2 + 1/2 = 1. `height` is a divisor, so
    // reachY must exceed half the inset.
    engine_.SetRadialGradientFocus(x, y, height * std::numbers::sqrt2, 0, stretch * (reachX - look_.Inset / 2) / height,
                                   paint);
  }

  void Ramp(VectorPaint paint, TColor32 color, double from, double to, float curve, int flags = 0) {
    image_.SetVectorAlphaGradient(color, Single(from), Single(to), curve, flags, paint);
  }

  void PaintBorder() {
    const bool isDouble = Has(AnyDoubleBorder), miter = Has(bsxMiter);
    const float reach = look_.BorderDrop + look_.BorderWidth;
    if (Has(bsxDoubleOutline)) {
      // Brightens the background in proportion to its luma, so a light background gets a stronger
      // outline: a luma of 128 adds 60, a luma of 0 adds nothing.
      engine_.SetLineColor(Opaque(ColorAddBrightness(look_.Back, ColorLuma(look_.Back) * 120 / 256)));
      Stroke(look_.BorderWidth + look_.Inset, reach + SeamOverlap + 4);
    } else {
      // The ring of a double border keeps its bevel joins; miter joins are then set below for the
      // inner line only.
      if (miter && !isDouble) engine_.SetLineJoin(VectorJoinMiter);
      if (look_.BorderDrop > 0) {
        // Must come before the line's own color is used below, because this call may also make
        // *look_.Border fainter.
        const TColor32 ring = TakeRingColor(*look_.Border);
        if (look_.BorderTop) {
          image_.SetVectorGradient(TakeRingColor(*look_.BorderTop), ring, 0, 0, VectorLinePaint);
          SetVertical(VectorLinePaint, outer_);
        } else {
          engine_.SetLineColor(ring);
        }
        engine_.Translate(0, look_.BorderDrop);
        // The width includes the drop so that no gap opens at the bottom. With an inset of 1, a
        // border width of 2 and a drop of 1, the moved ring spans 4 down to 1 pixels beyond the
        // path there, plus the overlap, and so meets the edge of the face.
        Stroke(look_.BorderWidth + look_.Inset, reach + SeamOverlap);
        image_.ResetVectorPath();
      }
      if (miter) engine_.SetLineJoin(VectorJoinMiter);
    }

    if (Pressed() && (Style() == FS_SoberCombo || Style() == FS_DistinctArrow)) {
      image_.SetVectorGradient(*look_.Border, look_.Shaded(-48 * look_.Light), 1, 2, VectorLinePaint);
      SetVertical(VectorLinePaint, outer_);
    } else if (look_.BorderTop) {
      image_.SetVectorGradient(*look_.BorderTop, *look_.Border, 0, 0, VectorLinePaint);
      SetVertical(VectorLinePaint, outer_);
    } else {
      engine_.SetLineColor(*look_.Border);
    }
    // The line starts where the edge of the face ends, `Inset` beyond the path, and SeamOverlap
    // extends it inwards under that edge, so that the background does not show through the seam.
    Stroke(line_ + look_.Inset, line_ + SeamOverlap);
  }

  /// Returns the color for the outer ring of a double border, which is fainter than the border's line. If the line is
  /// translucent, it becomes fainter, too.
  static TColor32 TakeRingColor(TColor32& line) {
    // The ring gets 3/8 of the alpha, and a translucent line keeps 3/4 of its own: 128 gives a
    // ring of 48 and a line of 96. An opaque line stays at 255 and gives a ring of 95.
    const int alpha = AlphaOf(line);
    const TColor32 ring = WithAlpha(line, alpha * 3 >> 3);
    if (alpha < 255) line = WithAlpha(line, alpha * 3 >> 2);
    return ring;
  }

  void PaintFace() {
    if (look_.Inset == 0) {
      if (Style() == FS_TitleBar) {
        SetRadial(VectorFillPaint);
        // Unpressed, both ends are -24, so the bar is flat. Fully pressed, they are 40 in the
        // middle and 0 at the corners, each times Light.
        Ramp(VectorFillPaint, look_.Face, (down_ * 64 - 24) * look_.Light, (down_ - 1) * 24 * look_.Light, 0.4f);
      } else {
        engine_.SetFillColor(look_.Face);
      }
      return Draw(VectorFillPath);
    }
    // These widths also hold for the pads, which do not set their own. PaintOutline and PaintSplit
    // replace them.
    engine_.SetStrokeWidths(look_.Inset, look_.Inset + SeamOverlap);
    switch (Style()) {
      case FS_SoberCombo:
      case FS_DistinctArrow:
        PaintVertical(0, look_.Highlight + 9, look_.Highlight - 9, 0);
        if (Style() == FS_DistinctArrow) PaintTextArea();
        break;
      case FS_SoberFlat:
      case FS_SoberLight:
      case FS_ColorBtn:
        PaintFlat(look_.Face, look_.BottomShade);
        break;
      case FS_SoberGlass:
        PaintFlat(WithAlpha(look_.Face, 0xC0), (down_ * 0.5f + 1.0f / 3) * look_.BottomShade);
        break;
      case FS_Pad:
        PaintPad(look_.Face, look_.Light, down_);
        break;
      case FS_PadSplit:
        PaintPad(look_.Face, look_.Light, down_);
        PaintSplit();
        break;
      case FS_DigiWheel:
        PaintWheel();
        break;
      case FS_SoberSunken: {
        // Unpressed, the face goes from 6 in the middle to 0 outside; fully pressed, from 2 to -4,
        // each times Light.
        const float depth = -4 * down_ * look_.Light;
        SetRadial(VectorFillPaint);
        Ramp(VectorFillPaint, look_.Face, 6 * look_.Light + depth, depth, 0, 1);
        engine_.SetLineColor(look_.Shaded(depth + look_.BottomShade));
        FillAndStroke();
        break;
      }
      case FS_SoberOutline:
      case FS_SoberOutlineColor:
      case FS_SoberOutlineTransparent:
      case FS_SoberOutlineSwitch:
      case FS_SoberOutlineFill:
        PaintOutline();
        break;
      case FS_Channel:
      case FS_ChannelPulse:
        // Replaces the face color itself, so that both gradients below start from the changed
        // shade. The change is against the sign of BottomShade and grows to 5/6 of it when fully
        // pressed.
        if (Pressed() && Style() == FS_ChannelPulse)
          look_.Face = look_.Shaded(-(down_ * 0.5f + 1.0f / 3) * look_.BottomShade);
        Pressed() ? PaintVertical(-0.1f, -6.4f, -13.6f, 0.2f)
                  : PaintVertical(0, look_.Highlight + 5.4f, look_.Highlight - 5.4f, 0);
        break;
      case FS_Pad2Color:
        PaintVertical(-0.2f, look_.Highlight + 9, look_.Highlight - 9, 0.1f);
        PaintTwoPads();
        break;
      default:
        Pressed() ? PaintVertical(-0.1f, -4, -16, 0.2f)
                  : PaintVertical(-0.2f, look_.Highlight + 9, look_.Highlight - 9, 0.1f);
    }
  }

  void PaintVertical(float edgeCurve, float top, float bottom, float curve) {
    SetVertical(VectorLinePaint, faceRect_, look_.Inset / 2);
    SetVertical(VectorFillPaint, faceRect_, look_.Inset / 2);
    Ramp(VectorLinePaint, look_.Face, look_.TopShade, look_.BottomShade, edgeCurve);
    Ramp(VectorFillPaint, look_.Face, top * look_.Light, bottom * look_.Light, curve);
    FillAndStroke();
  }

  void PaintFlat(TColor32 face, float edge) {
    engine_.SetFillColor(face);
    engine_.SetLineColor(look_.Shaded(edge));
    FillAndStroke();
  }

  void PaintOutline() {
    engine_.SetLineJoin(VectorJoinMiter);
    const double drawnIn = down_ * line_;  // the line grows inwards
    if (Style() == FS_SoberOutlineFill) {
      // Takes the alpha of the face, so that both strokes are equally translucent.
      engine_.SetLineColor(WithAlpha(info_.BackColor, AlphaOf(look_.Face)));
      Stroke(-drawnIn, -1);
    }
    engine_.SetLineColor(look_.Face);
    Stroke(look_.Inset - drawnIn, look_.Inset + SeamOverlap);
  }

  void PaintWheel() {
    const TRectF& r = info_.Rect;
    const double halfWidth = (r.Right - r.Left) / 2, halfHeight = (r.Bottom - r.Top) / 2;
    // The light is centered on the left side. The stretch of 2 makes up for a reach of only half
    // the width, so the gradient extends across the whole wheel.
    SetRadial(VectorFillPaint, r.Left, r.Top + halfHeight, halfWidth, halfHeight, 2);
    Ramp(VectorFillPaint, look_.Face, info_.Glow * 12 + 18, 0, 0);
    if (info_.Glow == 0) {
      engine_.SetLineColor(look_.Shaded(look_.BottomShade));
    } else {
      constexpr int split = 179;  // the light begins near the edge
      // Goes from BottomShade to 16, or 32 when fully pressed, with the square of the glow: at a
      // glow of 0.5, it has covered a quarter of the way.
      const float glow = info_.Glow, lit = (down_ * 16 + 16 - look_.BottomShade) * glow * glow + look_.BottomShade;
      SetRadial(VectorLinePaint);
      image_.SetVectorAlphaGradientFrom(look_.Face, lit, look_.BottomShade, split, -1.5f * glow, VectorLinePaint);
    }
    engine_.SetLineJoin(VectorJoinMiter);
    // The stroke comes first, unlike in FillAndStroke, so the fill covers the part of the edge
    // that lies inside the path.
    Draw(VectorStrokePath);
    Draw(VectorFillPath);
  }

  /// Paints a darker area for the text, beside the arrow.
  void PaintTextArea() {
    const TDispMetrics& metrics = *info_.Metrics;
    Shrink(info_.Rect, static_cast<float>(metrics.ScaleInt));
    // The right side leaves a scaled 13 pixels for the arrow. The shrunken info_.Rect stays in
    // place for the caller and still includes the arrow's part.
    const TRect area{RoundToInt(info_.Rect.Left), RoundToInt(info_.Rect.Top),
                     RoundToInt(info_.Rect.Right - static_cast<float>(metrics.ScaleFloor(13))),
                     RoundToInt(info_.Rect.Bottom)};
    const TPixel color = SwapRedBlueOpaque(ColorAddBrightness(info_.Color, -16));
    image_.FillRoundRectGradient(area, metrics.ScaleFloor(2), color, color, 256);
  }

  // Pads are brighter in the middle.

  /// `down` applies to the edge, `down_` to the face.
  void PaintPad(TColor32 color, float light, float down) {
    SetRadial(VectorFillPaint);
    SetRadial(VectorLinePaint);
    Ramp(VectorFillPaint, color, (down_ * 24 + 24) * light, -6 * light, 1.0f / 3);
    if (Has(bsxDouble)) {
      Ramp(VectorLinePaint, color, (down * 132 + 56) * light, (down - 1) * -26 * light, 0, 1);
    } else {
      // Fully pressed, the middle value of the edge gradient rises from 32 to 204 with a single
      // border, but otherwise only to 64, each times `light`.
      const float lit = Has(bsxSingle) ? 172 : 32;
      Ramp(VectorLinePaint, color, (lit * down + 32) * light, (down * 11 - 14) * light, 0, 1);
    }
    Draw(VectorFillThenStrokePath);
  }

  float Middle() const { return (outer_.Top + outer_.Bottom) / 2; }

  /// Paints the upper half again, in the second color.
  void PaintSplit() {
    const TColor32 second = info_.Color2;
    // The second color shows at an alpha of 51 when the button is up and is opaque once it is at
    // least 0.8 down.
    const TColor32 color = WithAlpha(second, RoundToInt(std::clamp(down_ + 0.2f, 0.2f, 1.0f) * 255));
    const float light = BtnFrameLook::LightOf(second);
    TRectF& r = info_.Rect;
    r = outer_;
    r.Bottom = Middle();
    Shrink(r, line_ * 2 + static_cast<float>(look_.Room));
    r = {r.Left - line_ / 2, r.Top, r.Right + line_ / 2, r.Bottom + line_ / 2};
    ShrinkToFrameContent(info_);
    // Comes after the rectangle is set, because the caller needs the upper half as content even
    // without a second color.
    if (second == 0) return;
    TCornerGeometry shape;
    GetCornerGeometry(info_, shape);
    for (const std::size_t lower : {2, 3}) shape.RadiusX[lower] = shape.RadiusY[lower] = shape.Mode[lower] = 0;
    image_.AddRoundedShapePath(shape);
    const double halfWidth = (r.Right - r.Left) / 2, height = r.Bottom - r.Top;
    for (const VectorPaint paint : {VectorFillPaint, VectorLinePaint}) {
      // Centered on the lower edge of the upper half, which is about the middle of the whole pad.
      SetRadial(paint, r.Left + halfWidth, r.Top + height, halfWidth, height);
      Ramp(paint, color, (down_ * 24 + 24) * light, -6 * light, paint == VectorFillPaint ? 0 : 1.0f / 3);
    }
    engine_.SetStrokeWidths(line_, line_ + SeamOverlap);  // the band of a double border would extend beyond the frame
    FillAndStroke();
  }

  /// Paints two pads, one above the other. The upper one is lit while the button is down, the lower one while it is up.
  void PaintTwoPads() {
    // A copy, because PaintHalfPad overwrites info_.Rect. The caller finds the half that was
    // painted last there: the lower one, unless the button is fully down.
    const TRectF content = info_.Rect;
    const TDispMetrics& metrics = *info_.Metrics;
    const int left = RoundToInt(content.Left + static_cast<float>(metrics.ScaleInt)),
              right = RoundToInt(content.Right - 2 * static_cast<float>(metrics.ScaleInt)),
              row = RoundToInt((outer_.Top + content.Bottom) / 2);
    const TPixel groove = SwapRedBlueOpaque(look_.Face);
    image_.FillRectAlpha({left, row, right, row + 1}, ColorAddBrightness(groove, -8));
    image_.FillRectAlpha({left, row + 1, right, row + 2}, groove);
    // During the change both pads are painted. At a `down_` of 0.25, the edge of the upper one
    // gets 0.75 and that of the lower one 0.25; each is back at 0 when its pad is the only one
    // left.
    if (Pressed()) PaintHalfPad(outer_.Top, Middle(), {0, 1}, line_ * 1.5f, Opaque(info_.Color), 1 - down_);
    if (down_ < 1) PaintHalfPad(Middle() - 1 - line_, outer_.Bottom, {2, 3}, line_ * 0.5f, Opaque(info_.Color2), down_);
  }

  /// The outer corners are rounder than those of the frame, the inner ones are square.
  void PaintHalfPad(float top, float bottom, std::array<std::size_t, 2> outside, float below, TColor32 color,
                    float down) {
    TRectF& r = info_.Rect;
    r = {outer_.Left, top, outer_.Right, bottom};
    Shrink(r, line_ * 2 + static_cast<float>(look_.Room));
    r = {r.Left - line_ / 2, r.Top, r.Right + line_ / 2, r.Bottom + below};
    ShrinkToFrameContent(info_);
    TCornerGeometry shape;
    GetCornerGeometry(info_, shape);
    for (std::size_t i = 0; i < 4; ++i) {
      const bool rounder = i == outside[0] || i == outside[1];
      shape.RadiusX[i] *= rounder ? 2 : 0;
      shape.RadiusY[i] *= rounder ? 2 : 0;
      if (!rounder) shape.Mode[i] = 0;
    }
    image_.AddRoundedShapePath(shape);
    PaintPad(color, BtnFrameLook::LightOf(color), down);
  }

  TBtnFrameInfo& info_;
  TDIB& image_;
  VectorRenderer& engine_;
  const CachedFrame::LayerDone* const layerDone_;
  const TRectF outer_;
  TRectF faceRect_;
  const float down_, line_;
  BtnFrameLook look_;
};

/// Returns whether the frame can be cached: the vector renderer paints all of it, and Measure finds its content
/// rectangle.
bool IsCacheable(const TBtnFrameInfo& info) {
  // The black fill, the text area of FS_DistinctArrow and the groove of FS_Pad2Color are drawn
  // into the image without the vector renderer. These two styles and FS_PadSplit also change
  // info.Rect while they paint the face, which Measure does not repeat. A new style that does
  // either belongs here.
  return !(info.BorderEx & bsxBlackFill) && info.Style != FS_DistinctArrow && info.Style != FS_Pad2Color &&
         info.Style != FS_PadSplit;
}

void PaintLayers(TBtnFrameInfo& info, TDIB& image, const CachedFrame::LayerDone& done) {
  if (VectorRenderer* engine = image.GetVectorEngine()) FramePainter(info, image, *engine, &done).Paint();
}

}  // namespace

void PaintVectorFrame(TBtnFrameInfo& info, TDIB& image) {
  VectorRenderer* engine = image.GetVectorEngine();
  if (!engine) return;
  const auto paint = [&] { FramePainter(info, image, *engine).Paint(); };
  if (!IsCacheable(info) || image.BitDepth() != 32) return paint();
  // Frames whose positions differ by whole pixels share one cached frame.
  const float left = std::floor(info.Rect.Left), top = std::floor(info.Rect.Top);
  TBtnFrameInfo nearOrigin = info;
  // Keeps only the fraction of the position: a left of 10.25 becomes 0.25 and is drawn at 10.
  // Because of the floor, -0.25 becomes 0.75, drawn at -1, so the fraction is not negative.
  nearOrigin.Rect = {info.Rect.Left - left, info.Rect.Top - top, info.Rect.Right - left, info.Rect.Bottom - top};
  const CachedFrame* cached = FindCachedFrame(nearOrigin, PaintLayers);
  if (!cached) return paint();
  cached->Draw(image, {static_cast<int>(left), static_cast<int>(top)});
  // The cache worked on a copy, so info.Rect still holds the frame and has to be turned into the
  // content rectangle here.
  FramePainter(info, image, *engine).Measure();
}

}  // namespace meshlo
