/*
 * Paints the slider's handle: a flat block, a round knob or a fader cap, chosen by handle style.
 * PaintHandle must run first, because it stores the handle's rectangle in control coordinates in
 * handle_, from which the shape methods take their geometry. A body is built in layers, with the
 * shadow first and the pointer last, and later shapes cover the edges of earlier ones. A gradient
 * consists of colors and a position, set by separate calls and shared by the shapes that follow.
 * Sizes, colors and the press level fx_ come from the constructor, and the reflection relies on
 * what FillCapsule stored about the rail.
 */
#include <algorithm>
#include <cmath>

#include "controls/SliderPainter.h"
#include "platform/Numbers.h"
#include "raster/SystemColors.h"

namespace meshlo {

namespace {

// Black at an alpha of 0x48, which is 72 of 255 or about 28 percent.
constexpr TColor32 ShadowColor = 0x48000000;

}  // namespace

// --- Colors

TColor32 TSliderPainter::HandleLevels(double levels) const {
  return ColorAddBrightness(handleColor_, RoundToInt(levels));
}

// Sets the colors of the fill gradient but not its position. The two can come in either order: the
// pointed cap calls DownRamp before this, the round knob places its radial gradient after it.
void TSliderPainter::Shade(double from, double to, double curve) {
  image_.SetVectorAlphaGradient(handleColor_, float(from), float(to), float(curve), 0, VectorFillPaint);
}

// Takes two complete colors, each with its own alpha, so a ramp can also fade out to transparent.
void TSliderPainter::Ramp(TColor32 from, TColor32 to, double curve, int flags) {
  image_.SetVectorGradient(from, to, float(curve), flags, VectorFillPaint);
}

void TSliderPainter::PaintHandle() {
  // The rectangle is found in the upright frame that the rail is laid out in and then converted.
  // On a horizontal slider, Left and Right of handle_ are therefore the real sides of the control.
  const TRectD frame = slider_.GetHandleRect(layout_, slider_.DisplayPos());
  handle_ = slider_.FrameToControl(frame);
  switch (slider_.HandleStyle()) {
    case VSH_None:
      return;
    case VSH_Classic:
    case VSH_ClassicAlt:
    case VSH_ClassicChromed:
      return PaintFaderCap();
    case VSH_Mixer:
    case VSH_Flat:
    case VSH_PointUp:
      return PaintFlatCap();
    // Styles not listed above end up here, so a new flat style needs its own case.
    default:
      return PaintRoundKnob();
  }
}

// --- Flat caps: a block with bevelled sides

void TSliderPainter::PaintFlatCap() {
  const TVectorSliderHandleStyle style = slider_.HandleStyle();
  const TRectD& h = handle_;
  const double width = h.Right - h.Left, height = h.Bottom - h.Top, k = metrics_.ScaleFloor(1);
  // Width of each side panel. Pressing widens the panels of an upright slider: with a width of 40,
  // a HandlePinch of 0.1 and fx_ at 1, this gives 4 + 2 = 6.
  const double in = std::nearbyint(width * slider_.HandlePinch) + (upright_ ? std::nearbyint(width * 0.05) * fx_ : 0);
  // Height of the upper and of the lower bevel, hence the division by 2. A height of 20 with a
  // HandleMiddle of 0.6 gives 6 each and leaves 8 for the middle. Here it is the horizontal slider
  // that adds the press effect.
  const double down =
      std::nearbyint(height * slider_.HandleMiddle / 2) + (upright_ ? 0 : std::nearbyint(height * 0.05) * fx_);

  // The shadow gets narrower towards the bottom.
  const double end = std::min(0.2 * width + in, 0.5 * width), curve = end - 0.1 * width, bottom = h.Bottom + shadow_;
  v_->SetFillColor(ShadowColor);
  v_->BeginPath();
  // With a width of 40 and in at 6, end is 14 and curve is 10, so the lower edge is 12 wide.
  // Limiting end to half the width stops the two lower corners from crossing.
  v_->MoveTo(h.Left, h.Bottom);
  v_->LineTo(h.Right, h.Bottom);
  v_->CubicTo(h.Right - curve, bottom, h.Right - curve, bottom, h.Right - end, bottom);
  v_->LineTo(h.Left + end, bottom);
  v_->CubicTo(h.Left + curve, bottom, h.Left + curve, bottom, h.Left, h.Bottom);
  v_->ClosePath();
  v_->DrawPath(VectorFillPath);

  const TRectD inner{h.Left + in, h.Top + down, h.Right - in, h.Bottom - down};
  const double middle = (h.Left + h.Right) / 2;
  // The pointed cap is a single outlined shape without bevels or side panels, so it returns early.
  // Passing 0 as the last argument keeps its pointer from reaching beyond the given rectangle.
  if (style == VSH_PointUp) {
    const double shoulder = h.Top + 0.4 * height;
    v_->SetLineColor(HandleLevels(-16));
    v_->SetLineWidth(line_);
    v_->BeginPath();
    v_->MoveTo(h.Left + 2 * k, h.Bottom - 2 * k);
    v_->LineTo(h.Left + 2 * k, shoulder);
    v_->LineTo(middle, h.Top + 1);
    v_->LineTo(h.Right - 2 * k, shoulder);
    v_->LineTo(h.Right - 2 * k, h.Bottom - 2 * k);
    v_->ClosePath();
    DownRamp(h.Top, h.Bottom);
    Shade(-4, -52);
    v_->DrawPath(VectorFillAndStrokePath);
    // The outline has to be switched off again, or the pointer's rectangles would get one too.
    v_->NoLine();
    return PaintFlatPointer({h.Left + 2 * k, inner.Top, h.Right - 2 * k, inner.Bottom}, 0);
  }

  const bool flat = style == VSH_Flat;
  DownRamp(h.Top, inner.Top);
  flat ? LumShade(8, 104) : LumShade(8, 96, -0.4);
  // Both bevels reach one pixel into the middle, which is painted after them and covers the
  // overlap, so no seam shows.
  v_->FillRectangle(h.Left, h.Top, h.Right, inner.Top + 1);
  DownRamp(inner.Bottom, h.Bottom);
  LumShade(-24, -80, 0.25);
  v_->FillRectangle(h.Left, inner.Bottom - 1, h.Right, h.Bottom);
  if (flat) {
    // One extra pixel on both sides goes under the side panels. The limits keep it within the
    // handle when the panels are narrower than a pixel.
    FillRect(std::max(inner.Left - 1, h.Left), inner.Top, std::min(inner.Right + 1, h.Right), inner.Bottom,
             HandleLevels(48 * lum_));
  } else {
    DownRamp(inner.Top, inner.Bottom);
    LumShade(-16, 48, 0.8);
    v_->FillRectangle(h.Left, inner.Top, h.Right, inner.Bottom);
  }
  // Has to come after the bevels it lies on. It combines filled_, in frame coordinates, with
  // handle_, in control coordinates, and these agree only on an upright slider.
  if (fillBulge_ >= 0 && HasLook(vwReflection) && upright_) PaintReflection(inner);
  const double bulge = flat ? 0 : in * slider_.HandleBorder;
  PaintSidePanels(inner, bulge);
  PaintFlatPointer({inner.Left - bulge, inner.Top, inner.Right + bulge, inner.Bottom}, in);
}

/// Draws a faint reflection of the filled rail at the ends of the handle where the rail continues behind it.
void TSliderPainter::PaintReflection(const TRectD& inner) {
  const TRectD& h = handle_;
  const double middle = (rail_.Left + rail_.Right) / 2;
  const auto image = [&](double edge, double fade, double length) {
    // The lower end passes a negated length, so "nothing to show" may arrive as -0.0, which also
    // compares equal to 0.
    if (length == 0) return;
    const double end = edge + length;
    DownRamp(edge, fade);
    Ramp((fill_ & NoAlpha) | 0x40000000, fill_ & NoAlpha, -0.5);
    v_->BeginPath();
    v_->MoveTo(filled_.Left, edge);
    v_->LineTo(filled_.Right, edge);
    v_->LineTo(filled_.Right, end);
    // The bulge takes the sign of the length, so the curved end points into the handle at both
    // ends.
    v_->QuadTo(middle, end + std::copysign(fillBulge_, length), filled_.Left, end);
    v_->ClosePath();
    v_->DrawPath(VectorFillPath);
  };
  // The reflection is as long as the visible fill, but no longer than the bevel. With a bevel of
  // 6, a fill that starts 3 above the handle gives 3, one that starts 60 above gives 6, and one
  // that starts below the handle's top gives 0.
  image(h.Top, inner.Top, std::max(0.0, std::min(inner.Top - h.Top, h.Top - filled_.Top)));
  image(h.Bottom, inner.Bottom, -std::max(0.0, std::min(h.Bottom - inner.Bottom, filled_.Bottom - h.Bottom)));
}

void TSliderPainter::PaintSidePanels(const TRectD& inner, double bulge) {
  const TRectD& h = handle_;
  const bool flat = slider_.HandleStyle() == VSH_Flat;
  const double middle = (inner.Top + inner.Bottom) / 2;
  flat ? LumShade(-32, 8) : LumShade(-24, 24);
  const auto panel = [&](double outer, double side, double bend) {
    // Only the position of the gradient changes from panel to panel; the colors set above serve
    // both.
    Linear(outer, h.Bottom, side, h.Top);
    v_->BeginPath();
    v_->MoveTo(outer, h.Top);
    v_->LineTo(side, inner.Top);
    // A quadratic curve gets halfway to its control point, so callers pass twice the bulge. With a
    // bulge of 3 the control point is 6 away and the edge bends by 3, exactly where the widened
    // pointer rectangle of PaintFlatCap ends.
    v_->QuadTo(side + bend, middle, side, inner.Bottom);
    v_->LineTo(outer, h.Bottom);
    v_->ClosePath();
    v_->DrawPath(VectorFillPath);
  };
  panel(h.Left, inner.Left, -2 * bulge);
  panel(h.Right, inner.Right, 2 * bulge);

  // Light on the upper edge.
  v_->SetFillColor(0x1AFFFFFF);
  v_->BeginPath();
  v_->MoveTo(h.Left, h.Top);
  // The strip is line_ high along the middle part and tapers to a point at both upper corners of
  // the handle.
  v_->LineTo(inner.Left + line_, inner.Top - line_);
  v_->LineTo(inner.Right - line_, inner.Top - line_);
  v_->LineTo(h.Right, h.Top);
  v_->LineTo(inner.Right, inner.Top);
  v_->LineTo(inner.Left, inner.Top);
  v_->ClosePath();
  v_->DrawPath(VectorFillPath);
  if (!flat) FillRect(inner.Left, inner.Bottom - 1, inner.Right, inner.Bottom, 0x10FFFFFF);
}

/// Sets a gradient for a carved line, two lines high: from dark to less dark.
void TSliderPainter::LineRamp(double y, double lightest) {
  // The ramp runs between the centers of the first and last pixel rows. With thin_ at 1 the line
  // covers two rows, and each gets one of the two colors unmixed.
  DownRamp(y - thin_ + 0.5, y + thin_ - 0.5);
  // The lightest value is an alpha from 0 to 255. It must become an integer before it can be
  // shifted into the top byte.
  Ramp(0xB0000000, static_cast<TColor32>(lightest) << 24);
}

/// Draws a carved line in shades of the pixels below it.
void TSliderPainter::PaintEtchedLine(double y, double left, double right, double darkest) {
  DownRamp(y - thin_ + 0.5, y + thin_ - 0.5);
  image_.SetVectorAlphaGradient(0xFF808080, float(darkest * lum_), float(48 * lum_), 0, 0, VectorFillPaint);
  v_->SetBlendMode(VectorBlendOverlay);
  v_->FillRectangle(left, y - thin_, right, y + thin_);
  // The blend mode stays set in the engine, so it must go back to normal before anything else is
  // painted.
  v_->SetBlendMode(VectorBlendNormal);
}

/// Draws a line in the color of the fill, in a dark groove that extends beyond it on both sides.
void TSliderPainter::PaintColorLine(double y, double left, double right, double out) {
  v_->SetBlendMode(VectorBlendHardLight);
  DownRamp(y - thin_ + 0.5, y + 1.5 * thin_ - 0.5);
  Ramp(0xFF303030, 0xFF606060);
  // The groove reaches thin_ above the colored line and half of thin_ below it. The line is
  // painted last, in normal mode, so that it keeps its exact color.
  v_->FillRectangle(left - out, y - thin_, right + out, y + 1.5 * thin_);
  v_->SetBlendMode(VectorBlendNormal);
  FillRect(left, y, right, y + thin_, fill_);
}

void TSliderPainter::PaintFlatPointer(const TRectD& p, double in) {
  const TRectD& h = handle_;
  const TVectorSliderPointerStyle style = slider_.PointerStyle();
  // On a horizontal slider the pointer is a vertical line, and combinations not listed here draw
  // nothing.
  if (!upright_) {
    const TVectorSliderHandleStyle handle = slider_.HandleStyle();
    const double middle = (p.Left + p.Right) / 2, k = metrics_.ScaleFloor(1);
    if (style == VSP_FullCarvedLine) {
      const double x = h.Left + (RoundToInt(h.Right - h.Left - thin_) >> 1), more = 0.1 * thin_;
      FillRect(x - more, p.Top - 2 * thin_, x + thin_ + more, p.Bottom + 2 * thin_, HandleLevels(-48));
    } else if (style == VSP_ColorLine && handle == VSH_PointUp) {
      FillRect(middle - thin_, p.Top - 2 * k, middle + thin_, p.Bottom + 2 * k, 0xFF000000);
    } else if (style == VSP_ColorLine && handle == VSH_Mixer) {
      FillRect(middle - thin_ / 2, p.Top + k, middle + thin_ / 2, p.Bottom - k, fill_);
    }
    return;
  }
  // Halving as an integer keeps the line a whole number of pixels from the top. With a height of
  // 21 and thin_ at 1, y is 10 and mid is 11 below the top, so a carved line covers the rows from
  // 10 to 12.
  const double y = h.Top + (RoundToInt(h.Bottom - h.Top - thin_) >> 1), mid = y + (RoundToInt(thin_ + 0.5) >> 1);
  // How far a line runs onto the side panels, at most twice its thickness.
  const double out = std::min(in, 2 * thin_);
  switch (style) {
    case VSP_CarvedLine:
      LineRamp(mid, 0x30);
      return v_->FillRectangle(p.Left - out, mid - thin_, p.Right + out, mid + thin_);
    case VSP_FullCarvedLine:
      // A dark row above, then the line at half strength across the panels, then the opaque line
      // over the middle part.
      FillRect(h.Left + out / 2, y - 1, h.Right - out / 2, y, 0x80000000);
      FillRect(h.Left + out / 2, y, h.Right - out / 2, y + thin_, (fill_ & NoAlpha) | 0x80000000);
      return FillRect(p.Left, y, p.Right, y + thin_, fill_);
    case VSP_CarvedLine2:
      return PaintEtchedLine(mid, p.Left - out, p.Right + out, -128);
    case VSP_SideDots: {
      const double size = (p.Right - p.Left) * 0.1;
      LineRamp(mid, 0x30);
      v_->FillRectangle(p.Left - out, mid - thin_, p.Left + size, mid + thin_);
      return v_->FillRectangle(p.Right - size, mid - thin_, p.Right + out, mid + thin_);
    }
    case VSP_ColorLine:
      return FillRect(p.Left, y, p.Right, y + thin_, fill_);
    default:
      return;
  }
}

// --- Round knobs

void TSliderPainter::PaintRoundKnob() {
  const TVectorSliderHandleStyle style = slider_.HandleStyle();
  const TRectD& h = handle_;
  const double width = h.Right - h.Left, cx = h.Left + width / 2, cy = h.Top + width / 2;
  // Pressing shrinks the knob: a width of 40 gives a radius of 20 at rest and 18 with fx_ at 1, on
  // an upright slider.
  const double r = width / 2 + std::nearbyint(-0.05 * width) * fx_ - (upright_ ? 0 : 0.5 - half_);
  const double ring = std::max(0.8 * line_, 1.4), inside = r - ring / 2 - line_;
  // A handle too small to hold its ring is not painted at all.
  if (inside <= ring) return;
  if (style == VSH_SimpleEqKnob) {
    const int size = metrics_.ScaleFloor(2);
    image_.FrameRoundRect(Rounded(h), size, size, PixelOf(slider_.HandleColor()), 256);
    return PaintKnobPointer(cx, cy, r - ring);
  }

  const double side = r - line_;
  v_->SetFillColor(ShadowColor);
  v_->BeginPath();
  v_->MoveTo(cx - side, cy);
  // Both arcs join the same two points but differ in height, so the fill is a crescent and not a
  // full ellipse under the knob.
  v_->ArcTo(side, r + shadow_, 0, false, false, cx + side, cy);
  v_->ArcTo(side, inside, 0, false, true, cx - side, cy);
  v_->ClosePath();
  v_->DrawPath(VectorFillPath);

  // The raster calls measure from pixel centers and the vector calls from pixel edges, hence the
  // half pixel.
  const auto x = float(cx - 0.5), y = float(cy - 0.5);
  image_.FillCircleAA(SwapRedBlueOpaque(ColorMatchLuminance(handleColor_, railShade_, 80, 60)), x, y, float(inside),
                      float(r + 0.5), 1);
  const bool soft = style == VSH_SoftBumpKnob;
  const double disc = inside - ring / 2;
  soft ? Shade(24, -28, 0.05) : Shade(20, -32);
  // Centered on the knob's top with twice its radius, so the shading runs over the whole knob down
  // to its bottom.
  v_->SetRadialGradient(cx, cy - r, 2 * r, VectorFillPaint);
  image_.SetVectorAlphaGradient(handleColor_, soft ? 60 : 56, soft ? -8 : -12, 0, 0, VectorLinePaint);
  v_->SetLinearGradient(cx, cy - r, cx, cy, VectorLinePaint);
  image_.VectorDiscWithRing(cx, cy, disc, ring);
  if (!soft) {
    const bool turns = style == VSH_ChromeKnob2;
    // The shine is added to the pixels already there, so the disc must be painted first and the
    // mode set back afterwards.
    image_.SetDrawMode(TDIBPixelMode::pmAdd);
    image_.DrawRadialShapeAA(0xFFFFFFFF, 2, RadialDarkCenter | (turns ? RadialBumped : RadialSquared), x, y, 0,
                             float(disc + 0.5 + ring), float(0.25 + 0.05 * fx_), turns ? float(fx_ * 1.5707963) : 0, 1,
                             0.2f, turns ? 0 : float(-0.2 * fx_));
    image_.SetDrawMode(TDIBPixelMode::pmNormal);
  }
  PaintKnobPointer(cx, cy, r - ring);
}

void TSliderPainter::PaintKnobPointer(double cx, double cy, double r) {
  const TRectD& h = handle_;
  const TVectorSliderPointerStyle style = slider_.PointerStyle();
  // PaintRoundKnob leaves a line gradient set for the ring, which must not outline the pointer.
  v_->NoLine();
  if (!upright_) {
    const double x = h.Left + (RoundToInt(h.Right - h.Left - thin_) >> 1);
    if (style == VSP_ColorLine) FillRect(x, cy - 0.6 * r, x + thin_, cy + 0.6 * r, fill_);
    return;
  }
  const double left = cx - r, right = cx + r, in = 0.2 * r;
  const double y = h.Top + (RoundToInt(h.Bottom - h.Top - thin_) >> 1), mid = y + (RoundToInt(thin_ + 0.5) >> 1);
  const auto line = [&](double from, double to) { v_->FillRectangle(from, mid - thin_, to, mid + thin_); };
  switch (style) {
    case VSP_CarvedLine:
      LineRamp(mid, 0x40);
      return line(left + in, right - in);
    case VSP_FullCarvedLine:
      LineRamp(mid, 0x40);
      return line(left, right);
    case VSP_CarvedLine2:
      return PaintEtchedLine(mid, left + in, right - in);
    case VSP_Band:
    case VSP_FullBand: {
      const double half = 2 * thin_, end = (right - left) * 0.12;
      DownRamp(y - half + thin_ + 0.5, y + half - 0.5);
      Ramp(0xA0000000, 0x30000000);
      // The band is three times thin_ high, from y - thin_ to y + 2 * thin_, and so is centered on
      // the thin line at y.
      return v_->FillRectangle(left + end, y - half + thin_, right - end, y + half);
    }
    case VSP_SideDots: {
      const double size = (right - left) * 0.15;
      LineRamp(mid, 0x40);
      line(left, left + size);
      return line(right - size, right);
    }
    case VSP_ColorLine:
      // The line is shortened by the amount the groove extends, so the groove ends where the
      // carved line of the other styles does.
      return PaintColorLine(y, left + in + thin_ / 2, right - in - thin_ / 2, thin_ / 2);
    case VSP_ColorDots: {
      const double size = (right - left) * 0.15, at = y - 0.5 + thin_ / 2;
      for (const double x : {left + size, right - size})
        image_.FillCircleAA(ExchangeRedBlue(fill_), float(x - 0.5), float(at), 0, float(1.5 * thin_ + 0.5), 1);
      return;
    }
    default:
      return;
  }
}

}  // namespace meshlo
