/*
 * Paints button and pad frames as vector paths and narrows info.Rect to the room left for their
 * content. PaintVectorFrame makes one FramePainter per frame, whose Paint first settles colours,
 * shades and widths in members, then lays the path of the face, and finally paints the border and
 * the face from them. The order matters, since later steps read what earlier ones have set.
 * info.Rect doubles as input for the helpers that build shapes, so it is overwritten on the way,
 * while outer_ keeps the original.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>

#include "platform/Numbers.h"
#include "platform/abi/VectorRenderer.h"
#include "raster/BtnFrames.h"
#include "raster/DIB.h"

namespace meshlo {

namespace {

constexpr double Overlap = 0.70710678118;  // of neighbouring bands, hides the seam between them
constexpr TQuickBorderStyleEx AnyDouble = bsxDouble | bsxDoubleAlt | bsxDoubleOutline;

float Single(double value) { return static_cast<float>(value); }

// alpha must lie within 0 to 255, as higher bits are shifted out. The old alpha is dropped.
TColor32 WithAlpha(TColor32 color, int alpha) { return (color & 0xFFFFFF) | static_cast<TColor32>(alpha) << 24; }
TColor32 Opaque(TColor32 color) { return color | 0xFF000000; }
int AlphaOf(TColor32 color) { return static_cast<int>(color >> 24); }

/// How much a shade changes a colour: 0 for black, 3.835 for white.
float LightOf(TColor32 color) {
  const auto byte = [color](int i) { return static_cast<double>(color >> 8 * i & 0xFF); };
  // The weights add up to 1/256, so white gives 255 / 256 * 3.85 = 3.835. Shades multiplied by
  // this get weaker on dark faces and vanish on black.
  return Single((0.00116796875 * byte(0) + 0.00229296875 * byte(1) + 0.0004453125 * byte(2)) * 3.85);
}

// A negative amount makes the rectangle larger, which is how margins are given back after the
// corners have been measured.
void Shrink(TRectF& rect, float by) { rect = {rect.Left + by, rect.Top + by, rect.Right - by, rect.Bottom - by}; }

/// One frame from the outside in: the border's lines, a band of light along the edge of the face, the face.
class FramePainter {
 public:
  // Holds references to info, image and engine, which must outlive the painter. outer_ is a copy,
  // because info.Rect changes while painting.
  FramePainter(TBtnFrameInfo& info, TDIB& image, VectorRenderer& engine)
      : info_(info),
        image_(image),
        engine_(engine),
        outer_(info.Rect),
        down_(info.DownAmount),
        line_(info.Metrics->LineWidthF) {}

  void Paint() {
    ChooseColors();
    // Without painting, info.Rect is either narrowed by LeaveOnlyContent or, for an outline
    // without border flags, left as it was.
    if (!ChooseStyle()) return;
    TakeContentRect();
    if (border_) PaintBorder();
    PaintFace();
    // The steps switch between joins, so the engine is left with a known one.
    engine_.SetLineJoin(VectorJoinBevel);
  }

 private:
  TBtnFrameStyle Style() const { return info_.Style; }
  bool Has(TQuickBorderStyleEx flags) const { return (info_.BorderEx & flags) != 0; }
  bool Pressed() const { return down_ > 0; }
  // Starts from the current face_, so changes to face_ have to come before the shades derived from
  // it.
  TColor32 Shaded(double amount) const { return ColorAddBrightness(face_, RoundToInt(amount)); }

  // What the style looks like

  void ChooseColors() {
    back_ = Opaque(info_.BackColor);
    face_ = Opaque(info_.Color);
    if (Style() == FS_Pad && info_.Color2 != 0) {
      face_ = 0;
      for (int shift = 0; shift < 24; shift += 8) {
        const auto byte = [shift](TColor32 color) { return static_cast<float>(color >> shift & 0xFF); };
        // Fades from Color2 at rest to Color when fully down: with down_ at 0.25, bytes of 200 and
        // 100 mix to 0.75 * 200 + 0.25 * 100 = 175.
        const float mixed = (1 - down_) * byte(info_.Color2) + down_ * byte(info_.Color);
        face_ |= static_cast<TColor32>(RoundToInt(mixed)) << shift;
      }
      // A brightness replaces the mix and starts again from Color2, so down_ no longer affects the
      // face colour. 0.5 adds 48.
      if (info_.Brightness > 0) face_ = ColorAddBrightness(info_.Color2, RoundToInt(info_.Brightness * 96));
      face_ = Opaque(face_);
    } else if (Style() == FS_Pad2Color) {
      // The frame has a fixed colour here, as the two colours of info go to the pads inside it.
      face_ = 0xFF47423A;
    }
    // Needs the final colour from above. Later changes to face_ do not update it.
    light_ = LightOf(face_);
  }

  /// False when nothing is to be painted.
  bool ChooseStyle() {
    inset_ = line_;
    room_ = info_.Metrics->LineWidth;
    switch (Style()) {
      case FS_TitleBar:
        inset_ = 0;
        room_ = 0;
        return true;
      case FS_Pad:
      case FS_PadSplit:
        ChoosePad();
        return true;
      case FS_SoberOutline:
      case FS_SoberOutlineColor:
      case FS_SoberOutlineTransparent:
      case FS_SoberOutlineSwitch:
      case FS_SoberOutlineFill:
        return ChooseOutline();
      case FS_SoberPlainFadeIn:
        // At rest this style paints nothing, but the content still needs its rectangle.
        if (!Pressed()) return LeaveOnlyContent();
        face_ = WithAlpha(face_, RoundToInt(down_ * 255));
        inset_ = 0;
        break;
      default:
        ChooseShades();
    }
    ChooseBorder();
    return true;
  }

  void ChooseShades() {
    // top and bottom are scaled by light_ at the time of the call, while highlight is stored
    // unscaled and PaintVertical scales it later.
    const auto shades = [this](double highlight, double top, double bottom) {
      highlight_ = Single(highlight);
      topShade_ = Single(top * light_);
      bottomShade_ = Single(bottom * light_);
    };
    const int softContrast = Has(bsxGradient) ? 85 : 35;
    switch (Style()) {
      case FS_SoberCombo:
      case FS_DistinctArrow:
        shades(down_ * 16, down_ * 16 + 43.44, down_ * 16 + 19.7);
        faceContrast_ = backContrast_ = 50;
        break;
      case FS_SoberDarkBottom:
        faceContrast_ = softContrast;
        if (Pressed()) {
          shades(0, -18, -26);
          // The band gets a fifth of a line wider while pressed.
          inset_ = Single(inset_ + line_ * 0.2);
        } else {
          shades(-5, 18.4, -22);
          inset_ = std::max(inset_, 1.1f);
        }
        break;
      case FS_SoberFlat:
        if (Pressed()) {
          face_ = Shaded(-5 * light_);
          faceContrast_ = 35;
        }
        shades(0, 0, Pressed() ? -14 : 14.4);
        break;
      case FS_SoberLight:
        face_ = Shaded(10 * light_ * down_);
        // Has to come before shades, which reads light_. Fully down, the edge shade is 14.4 * 1.5
        // = 21.6 times the original light.
        light_ *= down_ * 0.5f + 1;
        shades(0, 0, 14.4);
        break;
      case FS_SoberLightFill:
        face_ = ColorScaleARGB(face_, RoundToInt(down_ * 128) + 256);
        inset_ = 0;
        break;
      case FS_SoberGlass:
        inset_ = Single(line_ - 0.60710678118);
        face_ = Shaded(down_ * 20);
        shades(0, 0, 14.4);
        break;
      case FS_SoberPlain:
        face_ = Shaded(-8 * down_ * light_);
        inset_ = 0;
        break;
      case FS_DigiWheel:
      case FS_SoberSunken:
        shades(0, 0, -20);
        break;
      case FS_Channel:
      case FS_ChannelPulse:
        backContrast_ = 70;
        if (Pressed()) {
          shades(0, -20.4, -23.6);
          inset_ = Single(inset_ + line_ * 0.2);
        } else {
          shades(-5, 11.2, -19.4);
        }
        break;
      case FS_PanelTab:
        inset_ = 0;
        if (!Pressed()) faceContrast_ = 43;
        break;
      case FS_ColorBtn:
        shades(0, 0, 14.4);
        break;
      case FS_Pad2Color:
        faceContrast_ = softContrast;
        shades(-5, 18.4, -22);
        inset_ = std::max(inset_, 1.1f);
        break;
      default:
        if (Pressed()) {
          shades(0, -18, -22);
          faceContrast_ = 35;
          inset_ = Single(inset_ + line_ * 0.1);
        } else {
          shades(-5, 18.4, -6);
        }
    }
  }

  void ChoosePad() {
    // Rounded to whole pixels: a line of 2 gives 1.6 and thus 2. Pads skip ChooseBorder, so they
    // get this border whatever BorderEx holds.
    borderWidth_ = std::nearbyint(line_ * 0.8f);
    if (Has(AnyDouble)) {
      const float size = std::max(outer_.Right - outer_.Left, outer_.Bottom - outer_.Top);
      // The band grows with the longer side: for a size of 100 and a line of 1 it is 99 * 0.04,
      // rounded to 4, plus 1, which makes 5.
      inset_ = std::nearbyint((size - line_) * 0.04f) + line_;
      border_ = Shaded(-(down_ * 18 + 6) * light_);
    } else {
      // With a line of 3 the border is 2 wide, so the band goes from 3.15 at rest to 4.15 when
      // fully down.
      inset_ = std::nearbyint(line_ - borderWidth_) * down_ + line_ + 0.15f;
      border_ = Shaded(-(down_ * 4 + 20) * light_);
    }
  }

  bool ChooseOutline() {
    if (info_.BorderEx == 0) return false;
    if (Style() == FS_SoberOutline) {
      // Fades from opaque at rest to an alpha of 95 when fully down, whereas the styles below do
      // the reverse and appear with the press.
      face_ = WithAlpha(face_, 255 - RoundToInt(down_ * 160));
    } else if (Style() != FS_SoberOutlineColor) {
      if (!Pressed()) return LeaveOnlyContent();
      face_ = WithAlpha(face_, RoundToInt(down_ * 255));
    }
    inset_ = Single(Has(bsxDouble) ? info_.Metrics->ScaleFloat(1.6f) - Overlap : line_ - 0.40710678118);
    // border_ stays empty for outlines, so PaintBorder is skipped and PaintOutline draws the line
    // as the face.
    room_ = 0;
    return true;
  }

  bool LeaveOnlyContent() {
    // The corners are measured inside the line, then the line's width is given back. The result is
    // false so that ChooseStyle can pass it on.
    Shrink(info_.Rect, line_);
    ShrinkToFrameContent(info_);
    Shrink(info_.Rect, -line_);
    return false;
  }

  void ChooseBorder() {
    if (info_.BorderEx == 0) {
      room_ = 0;
      return;
    }
    if (Has(bsxRoom | bsxBlackFill)) {
      // bsxRoom alone returns with border_ empty: nothing is drawn, but room_ keeps its space
      // free.
      if (!Has(bsxBlackFill)) return;
      const TRect all{RoundToInt(outer_.Left), RoundToInt(outer_.Top), RoundToInt(outer_.Right),
                      RoundToInt(outer_.Bottom)};
      // Filled at once, before the face is painted over it.
      return image_.FillRectAlpha(all, 0xFF000000);
    }
    const auto colorFor = [this](float shade) {
      TColor32 back = back_, face = Shaded(shade);
      if (!Has(bsxOpaque | bsxColor)) {
        // Black with a computed alpha, so that the background shows through. TakeRingColor treats
        // such translucent lines differently from opaque ones.
        return WithAlpha(0, ShadowMatchingLuminance(back, face, backContrast_, faceContrast_));
      }
      if (Has(bsxColor)) std::swap(back, face);
      return ColorMatchLuminance(back, face, backContrast_, faceContrast_);
    };
    border_ = colorFor(bottomShade_);
    if (Has(bsxGradient) && Has(bsxOpaque | bsxColor)) borderTop_ = colorFor(topShade_);
    borderWidth_ = line_;
    if (!Has(AnyDouble)) return;
    // Stays doubled even if the press removes the ring below, so the face keeps its place.
    room_ = 2 * info_.Metrics->LineWidth;
    const bool keepsRing = Style() == FS_SoberCombo || Style() == FS_DistinctArrow || Style() == FS_Pad2Color;
    if (Has(bsxDoubleOutline)) {
      borderWidth_ = line_ * 2;
    } else if (!Pressed() || keepsRing) {
      // Width and drop add up to two lines in both variants, 1.2 + 0.8 and 1.75 + 0.25, which is
      // the room reserved above.
      borderWidth_ = line_ * (Has(bsxDoubleAlt) ? 1.2f : 1.75f);
      borderDrop_ = line_ * (Has(bsxDoubleAlt) ? 0.8f : 0.25f);
    }
  }

  // Where it goes

  void TakeContentRect() {
    // The shape is built from info.Rect, which therefore holds the rectangle of the face for a
    // moment. The path runs along the inner edge of the band, and the stroke widths are measured
    // from there. The content starts again from outer_.
    faceRect_ = outer_;
    Shrink(faceRect_, inset_ + static_cast<float>(room_));
    info_.Rect = faceRect_;
    AddFrameShapePath(info_, image_);
    info_.Rect = outer_;
    SetContentRect(static_cast<float>(room_) + line_, line_);
  }

  /// The room that the corners leave inside `margin`, and `around` it.
  void SetContentRect(float margin, float around) {
    Shrink(info_.Rect, margin);
    ShrinkToFrameContent(info_);
    Shrink(info_.Rect, -around);
  }

  // Painting

  void Stroke(double outside, double width) {
    engine_.SetStrokeWidths(outside, width);
    engine_.DrawPath(VectorStrokePath);
  }

  // Uses the paints and stroke widths set last, so both paints must be chosen before the call.
  void FillAndStroke() {
    engine_.SetLineJoin(VectorJoinMiter);
    engine_.DrawPath(VectorFillThenStrokePath);
  }

  /// From the top of a rectangle to its bottom.
  void SetVertical(VectorPaint paint, const TRectF& rect, double beyond = 0) {
    // beyond extends the ramp on both ends; PaintVertical passes half the band, so the colours run
    // on into it.
    engine_.SetLinearGradient(rect.Left, rect.Top - beyond, rect.Left, rect.Bottom + beyond, paint);
  }

  /// Like light on a pad, from its middle to the corners.
  void SetRadial(VectorPaint paint) {
    // Reads the rectangle as it is now: that of the content, or of one half when a pad is split.
    const TRectF& r = info_.Rect;
    const double halfWidth = (r.Right - r.Left) / 2, halfHeight = (r.Bottom - r.Top) / 2;
    SetRadial(paint, r.Left + halfWidth, r.Top + halfHeight, halfWidth, halfHeight);
  }
  void SetRadial(VectorPaint paint, double x, double y, double reachX, double reachY, double stretch = 1) {
    const double height = reachY - inset_ / 2;
    // Width and height are scaled so that the corners lie on the end of the gradient. With reaches
    // of 40 and 20 and no inset, the radius is 20 * 1.414 = 28.3 and the ratio 2, so a corner
    // counts as (20, 20), at a distance of 28.3. reachY must be greater than inset_ / 2, as the
    // ratio divides by the difference.
    engine_.SetRadialGradientFocus(x, y, height * std::numbers::sqrt2, 0, stretch * (reachX - inset_ / 2) / height,
                                   paint);
  }

  void Ramp(VectorPaint paint, TColor32 color, double from, double to, float curve, int flags = 0) {
    image_.SetVectorAlphaGradient(color, Single(from), Single(to), curve, flags, paint);
  }

  void PaintBorder() {
    const bool isDouble = Has(AnyDouble), miter = Has(bsxMiter);
    const float reach = borderDrop_ + borderWidth_;
    if (Has(bsxDoubleOutline)) {
      // The lighter line depends on the background: a luma of 128 adds 60.
      engine_.SetLineColor(Opaque(ColorAddBrightness(back_, ColorLuma(back_) * 120 / 256)));
      Stroke(borderWidth_ + inset_, reach + Overlap + 4);
    } else {
      if (miter && !isDouble) engine_.SetLineJoin(VectorJoinMiter);
      if (borderDrop_ > 0) {
        // Comes before the line is painted, because it also weakens border_ itself through the
        // reference.
        const TColor32 ring = TakeRingColor(*border_);
        if (borderTop_) {
          image_.SetVectorGradient(TakeRingColor(*borderTop_), ring, 0, 0, VectorLinePaint);
          SetVertical(VectorLinePaint, outer_);
        } else {
          engine_.SetLineColor(ring);
        }
        // The ring moves down by the drop, so at the bottom it reaches borderWidth_ + borderDrop_
        // beyond the band, two lines in total, and correspondingly less at the top.
        engine_.Translate(0, borderDrop_);
        Stroke(borderWidth_ + inset_, reach + Overlap);
        image_.ResetVectorPath();
      }
      if (miter) engine_.SetLineJoin(VectorJoinMiter);
    }

    if (Pressed() && (Style() == FS_SoberCombo || Style() == FS_DistinctArrow)) {
      image_.SetVectorGradient(*border_, Shaded(-48 * light_), 1, 2, VectorLinePaint);
      SetVertical(VectorLinePaint, outer_);
    } else if (borderTop_) {
      image_.SetVectorGradient(*borderTop_, *border_, 0, 0, VectorLinePaint);
      SetVertical(VectorLinePaint, outer_);
    } else {
      engine_.SetLineColor(*border_);
    }
    // With a line and a band of 1, the border runs from 2 outside the path in to 0.29. The band
    // begins at 1, so the two overlap by 0.71.
    Stroke(line_ + inset_, line_ + Overlap);
  }

  /// The ring around a double border is fainter than its line, and a translucent line gives some of its strength.
  static TColor32 TakeRingColor(TColor32& line) {
    // Three eighths for the ring and three quarters for the line: an alpha of 128 becomes 48 and
    // 96. An opaque line stays at 255 and its ring gets 95.
    const int alpha = AlphaOf(line);
    const TColor32 ring = WithAlpha(line, alpha * 3 >> 3);
    if (alpha < 255) line = WithAlpha(line, alpha * 3 >> 2);
    return ring;
  }

  void PaintFace() {
    // Without a band there is nothing to stroke, so the face is filled and the styles below are
    // not reached.
    if (inset_ == 0) {
      if (Style() == FS_TitleBar) {
        SetRadial(VectorFillPaint);
        // At rest both ends are -24, an even, darker face. Fully down, the light falls from 40 to
        // 0, each times light_.
        Ramp(VectorFillPaint, face_, (down_ * 64 - 24) * light_, (down_ - 1) * 24 * light_, 0.4f);
      } else {
        engine_.SetFillColor(face_);
      }
      return engine_.DrawPath(VectorFillPath);
    }
    // The band reaches out to the border and overlaps the face. The cases below rely on these
    // widths unless they set their own.
    engine_.SetStrokeWidths(inset_, inset_ + Overlap);
    switch (Style()) {
      case FS_SoberCombo:
      case FS_DistinctArrow:
        PaintVertical(0, highlight_ + 9, highlight_ - 9, 0);
        if (Style() == FS_DistinctArrow) PaintTextArea();
        break;
      case FS_SoberFlat:
      case FS_SoberLight:
      case FS_ColorBtn:
        PaintFlat(face_, bottomShade_);
        break;
      case FS_SoberGlass:
        // The face lets a quarter of the background through. Its edge has a third of the bottom
        // shade at rest and five sixths when fully down.
        PaintFlat(WithAlpha(face_, 0xC0), (down_ * 0.5f + 1.0f / 3) * bottomShade_);
        break;
      case FS_Pad:
        PaintPad(face_, light_, down_);
        break;
      case FS_PadSplit:
        PaintPad(face_, light_, down_);
        PaintSplit();
        break;
      case FS_DigiWheel:
        PaintWheel();
        break;
      case FS_SoberSunken: {
        const float depth = -4 * down_ * light_;
        SetRadial(VectorFillPaint);
        Ramp(VectorFillPaint, face_, 6 * light_ + depth, depth, 0, 1);
        engine_.SetLineColor(Shaded(depth + bottomShade_));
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
        // bottomShade_ is negative while pressed, so the minus brightens the face: by 0.83 * 23.6,
        // about 19.7 times light_, when fully down.
        if (Pressed() && Style() == FS_ChannelPulse) face_ = Shaded(-(down_ * 0.5f + 1.0f / 3) * bottomShade_);
        Pressed() ? PaintVertical(-0.1f, -6.4f, -13.6f, 0.2f)
                  : PaintVertical(0, highlight_ + 5.4f, highlight_ - 5.4f, 0);
        break;
      case FS_Pad2Color:
        PaintVertical(-0.2f, highlight_ + 9, highlight_ - 9, 0.1f);
        PaintTwoPads();
        break;
      default:
        Pressed() ? PaintVertical(-0.1f, -4, -16, 0.2f) : PaintVertical(-0.2f, highlight_ + 9, highlight_ - 9, 0.1f);
    }
  }

  void PaintVertical(float edgeCurve, float top, float bottom, float curve) {
    SetVertical(VectorLinePaint, faceRect_, inset_ / 2);
    SetVertical(VectorFillPaint, faceRect_, inset_ / 2);
    // The edge shades already contain light_ and must not be scaled again, unlike top and bottom
    // below. At rest the default style passes -5 + 9 = 4 and -5 - 9 = -14.
    Ramp(VectorLinePaint, face_, topShade_, bottomShade_, edgeCurve);
    Ramp(VectorFillPaint, face_, top * light_, bottom * light_, curve);
    FillAndStroke();
  }

  void PaintFlat(TColor32 face, float edge) {
    engine_.SetFillColor(face);
    // Derived from face_, not from the parameter, so the edge of glass does not take on the
    // reduced alpha of its face.
    engine_.SetLineColor(Shaded(edge));
    FillAndStroke();
  }

  void PaintOutline() {
    engine_.SetLineJoin(VectorJoinMiter);
    const double drawnIn = down_ * line_;  // the line grows inwards
    if (Style() == FS_SoberOutlineFill) {
      // Takes the alpha of the line, so the fill fades in together with it. It is painted first,
      // so that the line lies on top.
      engine_.SetLineColor(WithAlpha(info_.BackColor, AlphaOf(face_)));
      Stroke(-drawnIn, -1);
    }
    engine_.SetLineColor(face_);
    Stroke(inset_ - drawnIn, inset_ + Overlap);
  }

  void PaintWheel() {
    const TRectF& r = info_.Rect;
    const double halfWidth = (r.Right - r.Left) / 2, halfHeight = (r.Bottom - r.Top) / 2;
    // The centre is on the left edge, and the stretch of 2 lets the light reach across the whole
    // width instead of half of it.
    SetRadial(VectorFillPaint, r.Left, r.Top + halfHeight, halfWidth, halfHeight, 2);
    Ramp(VectorFillPaint, face_, info_.Glow * 12 + 18, 0, 0);
    if (info_.Glow == 0) {
      engine_.SetLineColor(Shaded(bottomShade_));
    } else {
      constexpr int split = 179;  // the light begins near the edge
      // The square keeps weak glows faint: 0.5 covers a quarter of the way from the bottom shade
      // to the full light of down_ * 16 + 16.
      const float glow = info_.Glow, lit = (down_ * 16 + 16 - bottomShade_) * glow * glow + bottomShade_;
      SetRadial(VectorLinePaint);
      image_.SetVectorAlphaGradientFrom(face_, lit, bottomShade_, split, -1.5f * glow, VectorLinePaint);
    }
    engine_.SetLineJoin(VectorJoinMiter);
    // The band comes first here, so that the face covers its inner overlap.
    engine_.DrawPath(VectorStrokePath);
    engine_.DrawPath(VectorFillPath);
  }

  /// A darker field for the text, beside the arrow.
  void PaintTextArea() {
    const TDispMetrics& metrics = *info_.Metrics;
    // The smaller rectangle stays in info.Rect as the content for the caller. The strip for the
    // arrow is taken off the field alone.
    Shrink(info_.Rect, static_cast<float>(metrics.ScaleInt));
    const TRect area{RoundToInt(info_.Rect.Left), RoundToInt(info_.Rect.Top),
                     RoundToInt(info_.Rect.Right - static_cast<float>(metrics.ScaleFloor(13))),
                     RoundToInt(info_.Rect.Bottom)};
    // Based on the original colour, not face_, so the field does not change with a press.
    const TPixel color = SwapRedBlueOpaque(ColorAddBrightness(info_.Color, -16));
    image_.FillRoundRectGradient(area, metrics.ScaleFloor(2), color, color, 256);
  }

  // Pads glow from within.

  /// `down` is that of the edge.
  void PaintPad(TColor32 color, float light, float down) {
    SetRadial(VectorFillPaint);
    SetRadial(VectorLinePaint);
    // The face follows the frame's own down_, whereas the edge follows the parameter, which
    // PaintTwoPads reverses for the upper pad.
    Ramp(VectorFillPaint, color, (down_ * 24 + 24) * light, -6 * light, 1.0f / 3);
    if (Has(bsxDouble)) {
      // At rest the edge goes from 56 to 26, fully down from 188 to 0, each times light.
      Ramp(VectorLinePaint, color, (down * 132 + 56) * light, (down - 1) * -26 * light, 0, 1);
    } else {
      const float lit = Has(bsxSingle) ? 172 : 32;
      Ramp(VectorLinePaint, color, (lit * down + 32) * light, (down * 11 - 14) * light, 0, 1);
    }
    engine_.DrawPath(VectorFillThenStrokePath);
  }

  float Middle() const { return (outer_.Top + outer_.Bottom) / 2; }

  /// The upper half again, in the second colour.
  void PaintSplit() {
    const TColor32 second = info_.Color2;
    // The colour is faint at rest, with an alpha of 51, and opaque from 0.8 on.
    const TColor32 color = WithAlpha(second, RoundToInt(std::clamp(down_ + 0.2f, 0.2f, 1.0f) * 255));
    const float light = LightOf(second);
    TRectF& r = info_.Rect;
    r = outer_;
    r.Bottom = Middle();
    Shrink(r, line_ * 2 + static_cast<float>(room_));
    r = {r.Left - line_ / 2, r.Top, r.Right + line_ / 2, r.Bottom + line_ / 2};
    ShrinkToFrameContent(info_);
    // Tested this late because info.Rect has to become the upper half even without a second
    // colour.
    if (second == 0) return;
    TCornerGeometry shape;
    GetCornerGeometry(info_, shape);
    // The corners 2 and 3 are the lower ones. They become square, so the half ends in a straight
    // edge at the middle.
    for (const std::size_t lower : {2, 3}) shape.RadiusX[lower] = shape.RadiusY[lower] = shape.Mode[lower] = 0;
    image_.AddRoundedShapePath(shape);
    const double halfWidth = (r.Right - r.Left) / 2, height = r.Bottom - r.Top;
    for (const VectorPaint paint : {VectorFillPaint, VectorLinePaint}) {
      // Centred on the lower edge of this half, near the middle of the whole pad, so the light
      // seems to come from the same place as that below.
      SetRadial(paint, r.Left + halfWidth, r.Top + height, halfWidth, height);
      Ramp(paint, color, (down_ * 24 + 24) * light, -6 * light, paint == VectorFillPaint ? 0 : 1.0f / 3);
    }
    engine_.SetStrokeWidths(line_, line_ + Overlap);  // the band of a double border would reach beyond the frame
    FillAndStroke();
  }

  /// Two pads above each other, of which one goes out while the other lights up.
  void PaintTwoPads() {
    // A copy, as PaintHalfPad overwrites info.Rect, which ends up as the content of the half
    // painted last.
    const TRectF content = info_.Rect;
    const TDispMetrics& metrics = *info_.Metrics;
    const int left = RoundToInt(content.Left + static_cast<float>(metrics.ScaleInt)),
              right = RoundToInt(content.Right - 2 * static_cast<float>(metrics.ScaleInt)),
              row = RoundToInt((outer_.Top + content.Bottom) / 2);
    const TPixel groove = SwapRedBlueOpaque(face_);
    image_.FillRectAlpha({left, row, right, row + 1}, ColorAddBrightness(groove, -8));
    image_.FillRectAlpha({left, row + 1, right, row + 2}, groove);
    // At rest only the lower pad is painted, fully down only the upper one. In between both are,
    // with edges that change in opposite directions: 0.75 above and 0.25 below for a down_ of
    // 0.25.
    if (Pressed()) PaintHalfPad(outer_.Top, Middle(), {0, 1}, line_ * 1.5f, Opaque(info_.Color), 1 - down_);
    if (down_ < 1) PaintHalfPad(Middle() - 1 - line_, outer_.Bottom, {2, 3}, line_ * 0.5f, Opaque(info_.Color2), down_);
  }

  /// The corners on the outside are rounder than those of the frame, the others square.
  void PaintHalfPad(float top, float bottom, std::array<std::size_t, 2> outside, float below, TColor32 color,
                    float down) {
    TRectF& r = info_.Rect;
    r = {outer_.Left, top, outer_.Right, bottom};
    Shrink(r, line_ * 2 + static_cast<float>(room_));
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
    // The light comes from the pad's own colour, since light_ belongs to the dark frame around it.
    PaintPad(color, LightOf(color), down);
  }

  TBtnFrameInfo& info_;
  TDIB& image_;
  VectorRenderer& engine_;
  const TRectF outer_;
  TRectF faceRect_;
  const float down_, line_;

  TColor32 face_ = 0, back_ = 0;
  float light_ = 0;
  float topShade_ = 0, bottomShade_ = 0;       // of the band along the edge
  float highlight_ = 0;                        // of the face
  int faceContrast_ = 60, backContrast_ = 60;  // of the border, at least, in 1/256
  float inset_ = 0;                            // width of the band
  int room_ = 0;                               // for the border
  // An empty border_ means that no border is painted; borderTop_ is set in addition when the
  // border is a gradient.
  std::optional<TColor32> border_, borderTop_;
  float borderWidth_ = 0;
  float borderDrop_ = 0;  // the outer ring of a double border lies lower, like a shadow
};

}  // namespace

void PaintVectorFrame(TBtnFrameInfo& info, TDIB& image) {
  // Without a vector engine nothing is painted, and info keeps its rectangle unchanged.
  if (VectorRenderer* engine = image.GetVectorEngine()) FramePainter(info, image, *engine).Paint();
}

}  // namespace meshlo
