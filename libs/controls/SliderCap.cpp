/*
 * Draws a fader cap from back to front: shadow, body, groove, the two raised halves and then the
 * mark for the pointer style. PaintFaderCap works out the geometry and leaves the body, waist and
 * groove edges in members, so these must be set before the helpers that read them run. The fills
 * depend on the state of v_: one call sets the course of a gradient, another its colors, and the
 * next shape uses both. fx_ drives the lighting up; at 0 the cap is at rest.
 */
#include <algorithm>
#include <cmath>

#include "controls/SliderPainter.h"
#include "platform/Numbers.h"
#include "raster/Kernels.h"

namespace meshlo {

// Fader caps: a rounded body with a groove across its middle, and a raised half above and below the groove. The inner
// edges of the halves are curved. On a horizontal slider the same cap is rotated.

void TSliderPainter::PaintFaderCap() {
  const TVectorSliderPointerStyle pointer = slider_.PointerStyle();
  const bool opens = pointer == VSP_Opening || pointer == VSP_Opening2;
  // handle_ is replaced by the rectangle of the upright cap in the next line, but the shadow of a
  // horizontal slider still needs the one on the screen.
  const TRectD shown = handle_;
  handle_ = slider_.GetHandleRect(layout_, slider_.DisplayPos());
  const double width = handle_.Right - handle_.Left, height = handle_.Bottom - handle_.Top;
  // Whole pixels less a half. Without a pinch this would be -0.5, hence the lower limit.
  waistIn_ = std::max(std::nearbyint(width * slider_.HandlePinch) - 0.5, 0.0);
  double border = std::nearbyint(width * slider_.HandleBorder) - 0.1;
  double groove = std::nearbyint(height * slider_.HandleMiddle / 2);
  if (slider_.HandleStyle() != VSH_ClassicChromed) {
    border += std::nearbyint(width * 0.05) * fx_;
    // groove is measured from both ends of the cap, so a larger value narrows the gap between the
    // halves. At full effect the gap loses 2 pixels.
    groove += fx_;
  }
  if (opens) groove -= 2 * fx_ * line_;
  const double rim = std::max(thin_, 1.2), half = rim / 2;
  const double top = handle_.Top + groove, bottom = handle_.Bottom - groove;

  TRectD h = handle_;
  // Both ends move inwards as the cap lights up: with a height of 40 and fx_ at 1 by 2 pixels
  // each. Opening styles take line_ off that.
  const double press = std::nearbyint(0.05 * height) * fx_ - (opens ? fx_ * line_ : 0);
  h.Top += press;
  h.Bottom -= press;
  const TRectD inner{h.Left + half + border + line_, h.Top + half + line_, h.Right - half - border - line_,
                     h.Bottom - half - line_};
  const double cornerY = std::min(width, height) * slider_.HandleCornerSize;
  // Two corners side by side may not take more than the inner width, or their curves would cross.
  const double cornerX = std::min(cornerY * slider_.HandleCornerAspect, (inner.Right - inner.Left) / 2);

  // The shadow is always below the cap on the screen, whatever the orientation of the slider.
  const double soft = metrics_.ScaleFloat(2) + border, in = metrics_.ScaleFloat(1 / 3.0f);
  v_->SetFillColor(0x48000000);
  if (upright_) {
    RoundedShape({h.Left + in, h.Top, h.Right - in, h.Bottom + shadow_ - 0.3}, cornerX * 1.25 + soft,
                 cornerY * 1.25 + soft);
  } else {
    RoundedShape({shown.Left + press, shown.Top + in, shown.Right - press, shown.Bottom + shadow_ - 0.3},
                 cornerY * 1.25 + soft, cornerX * 1.25 + soft);
    // Has to come after the shadow, which is placed in screen coordinates. The rest is drawn as if
    // the cap were upright.
    TurnFrame();
  }

  const double out = metrics_.ScaleFloat(0.5f), edge = std::min(border, 0.5);
  body_ = {h.Left + line_ + edge, h.Top + line_ - out, h.Right - line_ - edge, h.Bottom - line_ + out};
  DownRamp(body_.Top, body_.Bottom);
  LumShade(0, -48, -0.5);
  RoundedShape(body_, border + out + cornerX * 1.2, border + out + cornerY * 1.2);

  waistLeft_ = inner.Left + waistIn_ - half;
  waistRight_ = inner.Right - waistIn_ + half;
  DownRamp(top, bottom);
  slider_.HandleStyle() == VSH_ClassicChromed ? LumShade(60, 24) : LumShade(56, -8);
  // Reaches one pixel under each half. The halves are painted later and cover it, so no seam shows
  // at their edges.
  v_->FillRectangle(waistLeft_, top - 1, waistRight_, bottom + 1);

  // SetCapGradient and the marks read these two, so they are set before the halves are painted.
  grooveTop_ = top - half;
  grooveBottom_ = bottom + half;
  const double ax = cornerX + half, ay = cornerY + half, waist = waistIn_ + half;
  PaintCapHalf({inner.Left - half, inner.Right + half, inner.Top - half, top, waist, ax, ay, half, 1}, rim);
  // The lower half is a mirror image: its End is the bottom edge, and Down = -1 reverses the
  // vertical offsets.
  PaintCapHalf({inner.Left - half, inner.Right + half, inner.Bottom + half, bottom, waist, ax, ay, rim, -1}, rim);
  PaintCapPointer();
  image_.ResetVectorPath();
}

void TSliderPainter::RoundedShape(const TRectD& r, double ax, double ay) {
  // At most half of each side, so a radius of 8 on a width of 10 becomes 5 and the curves meet in
  // the middle.
  ax = std::min(ax, (r.Right - r.Left) / 2);
  ay = std::min(ay, (r.Bottom - r.Top) / 2);
  v_->BeginPath();
  v_->MoveTo(r.Left, r.Top + ay);
  v_->QuadTo(r.Left, r.Top, r.Left + ax, r.Top);
  v_->LineTo(r.Right - ax, r.Top);
  v_->QuadTo(r.Right, r.Top, r.Right, r.Top + ay);
  v_->LineTo(r.Right, r.Bottom - ay);
  v_->QuadTo(r.Right, r.Bottom, r.Right - ax, r.Bottom);
  v_->LineTo(r.Left + ax, r.Bottom);
  v_->QuadTo(r.Left, r.Bottom, r.Left, r.Bottom - ay);
  v_->ClosePath();
  v_->DrawPath(VectorFillPath);
}

void TSliderPainter::PaintCapHalf(TCapHalf c, double rim) {
  // The first pass fills the whole shape and the second a smaller one on top, which leaves a rim
  // around the face. With a rim of 1.2, an upper half from 10 to 20 gets a face from 11.2 to 18.8.
  for (const bool face : {false, true}) {
    if (face) {
      c.Left += rim;
      c.Right -= rim;
      c.End += c.Down * rim;
      c.Groove -= c.Down * rim;
      c.Waist = std::max(0.0, c.Waist - rim);
      c.CornerX = std::max(0.0, c.CornerX - rim);
      c.CornerY = std::max(0.0, c.CornerY - rim);
      c.Bend = 0;
    }
    SetCapGradient(c, face);
    const double shoulder = c.End + c.Down * c.CornerY;
    v_->BeginPath();
    v_->MoveTo(c.Left, shoulder);
    v_->QuadTo(c.Left, c.End, c.Left + c.CornerX, c.End);
    v_->LineTo(c.Right - c.CornerX, c.End);
    v_->QuadTo(c.Right, c.End, c.Right, shoulder);
    v_->QuadTo(c.Right - c.Bend, c.Groove, c.Right - c.Waist, c.Groove);
    v_->LineTo(c.Left + c.Waist, c.Groove);
    v_->QuadTo(c.Left + c.Bend, c.Groove, c.Left, shoulder);
    v_->ClosePath();
    v_->DrawPath(VectorFillPath);
  }
}

void TSliderPainter::SetCapGradient(const TCapHalf& c, bool face) {
  const bool upper = c.Down > 0;
  const TVectorSliderHandleStyle style = slider_.HandleStyle();
  if (style == VSH_ClassicChromed) {
    // Both ramps start at the outer end of the half. For the lower half that is the larger y, so
    // its colors run upwards.
    upper ? DownRamp(c.End, grooveTop_) : DownRamp(c.End - 0.5, c.Groove + 0.5);
    if (!face) return upper ? LumShade(60, 80) : LumShade(96, -20, -1);
    const auto levels = [&](double n) { return HandleLevels(n * lum_); };
    return upper ? image_.SetVectorGradient3(levels(-16), levels(88), levels(8), 128, -0.1f, 0.1f, RampEased,
                                             VectorFillPaint)
                 : image_.SetVectorGradient3(levels(64), levels(-16), levels(-96), 128, 0.2f, -0.4f, RampEased,
                                             VectorFillPaint);
  }
  const bool alt = style == VSH_ClassicAlt;
  // The gradient ends this far before the groove: with a waist of 6, by 4.8 for the alternative
  // style and by 2 otherwise.
  const double before = c.Waist * (alt ? 0.8 : 1.0 / 3);
  if (alt && face) {
    // At least 1, because the width is divided by it below.
    const double length = std::max(1.0, std::abs(c.End - (c.Groove - c.Down * before)));
    v_->SetRadialGradientFocus((c.Left + c.Right) / 2, c.End, length, 0, (c.Right - c.Left) / length, VectorFillPaint);
    return upper ? Shade(16, 80 * lum_, 0.5) : LumShade(24, -96, 0.5);
  }
  upper ? DownRamp(c.End, grooveTop_ - before) : DownRamp(c.End - 0.5, c.Groove + before + 0.5);
  if (alt) return upper ? LumShade(60, 84, 1) : LumShade(24, -64);
  if (face) return upper ? LumShade(5, 80) : LumShade(-5, -89);
  upper ? LumShade(48, 92) : LumShade(22, -64);
}

// --- The mark on the cap

void TSliderPainter::PaintCapPointer() {
  // Halving a rounded number keeps the mark a whole number of pixels from the top: a height of 31
  // with thin_ = 1 gives 30 >> 1 = 15.
  const double y = handle_.Top + (RoundToInt(handle_.Bottom - handle_.Top - thin_) >> 1);
  const double mid = y + (RoundToInt(thin_ + 0.5) >> 1), out = waistIn_ / 2;
  const double left = waistLeft_, right = waistRight_, width = right - left;
  const auto line = [&](double from, double to) { v_->FillRectangle(from, mid - thin_, to, mid + thin_); };
  switch (slider_.PointerStyle()) {
    case VSP_CarvedLine:
      LineRamp(mid, 0x40);
      return line(left - out, right + out);
    case VSP_FullCarvedLine:
      LineRamp(mid, 0x40);
      return line(body_.Left, body_.Right);
    case VSP_CarvedLine2:
      return PaintEtchedLine(mid, left - out, right + out);
    case VSP_Band:
    case VSP_FullBand: {
      const bool full = slider_.PointerStyle() == VSP_FullBand;
      const double more = std::min(std::nearbyint((grooveBottom_ - grooveTop_) * 0.1), double(metrics_.ScaleFloor(1)));
      DownRamp(y - more + 0.5, y + more + thin_ - 0.5);
      Ramp(0xE0000000, 0x78000000);
      return v_->FillRectangle(full ? body_.Left : left + width * 0.12, y - more,
                               full ? body_.Right : right - width * 0.12, y + more + thin_);
    }
    case VSP_Opening:
    case VSP_Opening2:
      return PaintOpening(y + thin_ / 2);
    case VSP_SideDots:
      // Draws two short pieces, each from just outside the waist to a tenth of its width, and
      // leaves the middle free.
      LineRamp(mid, 0x40);
      line(left - out / 2, left + width * 0.1);
      return line(right - width * 0.1, right + out / 2);
    case VSP_Grid:
      return PaintGrid(y + thin_);
    case VSP_Holes: {
      // A width of 50 gives a pitch of 14 and a radius of 4.9, so the outer holes end 18.9 from
      // the center and stay inside the waist.
      const double pitch = width * 0.28, radius = 0.35 * pitch, middle = y + thin_ / 2;
      LumShade(-48, 80, 0.4);
      for (const int i : {-1, 0, 1}) {
        const double x = (left + right) / 2 + i * pitch;
        v_->SetRadialGradient(x, middle - radius / 2, 1.5 * radius, VectorFillPaint);
        v_->DrawEllipse(x, middle, radius, radius);
      }
      return;
    }
    case VSP_ColorLine:
      return PaintColorLine(y, left, right, out);
    default:
      return;
  }
}

/// Draws a slit that opens and glows while the slider lights up.
void TSliderPainter::PaintOpening(double y) {
  // With a groove of 30 and thin_ = 1 this is 2, so half grows from 0.75 at rest to 2.75 at full
  // effect.
  const double opening = std::max((grooveBottom_ - grooveTop_) * 0.1 - thin_, thin_),
               middle = (body_.Left + body_.Right) / 2;
  const double half = opening * fx_ + 0.75 * thin_, side = (body_.Right - body_.Left) / 2;
  DownRamp(y - half + 0.5, y + half - 0.5);
  Ramp(0xA0000000, 0x80000000);
  v_->FillRectangle(body_.Left, y - half, body_.Right, y + half);
  if (fx_ <= 0) return;

  // Both ends of the glow have the same color and differ only in alpha, so it fades out without a
  // change of tint.
  const TColor32 none = fill_ & NoAlpha, glow = none | static_cast<TColor32>(RoundToInt(fx_ * 255)) << 24;
  const auto light = [&](double at, double size, double curve, int mode) {
    v_->SetBlendMode(mode);
    v_->SetRadialGradientFocus(middle, at, size, 0, side / size, VectorFillPaint);
    Ramp(glow, none, curve, RampEased);
    v_->FillRectangle(body_.Left, std::max(body_.Top, y - size), body_.Right, std::min(body_.Bottom, y + size));
  };
  if (slider_.PointerStyle() == VSP_Opening2) light(y + thin_ / 2, 4.2 * half, -0.4, VectorBlendHardLight);
  light(y, 0.7 * half, 0, VectorBlendScreen);
  // The blend mode stays set in v_, so later drawing would be blended too without this.
  v_->SetBlendMode(VectorBlendNormal);
}

/// Draws ridges as alternating dark and light rows.
void TSliderPainter::PaintGrid(double y) {
  const double end = (waistRight_ - waistLeft_) * 0.1, step = 2 * thin_;
  // Except on chromed caps, lighting up narrows the groove by 2 * fx_. Adding that back keeps the
  // number of ridges constant meanwhile. A height of 32 with thin_ = 1 gives 32.25 / 4, or 8
  // ridges.
  const int count = RoundToInt((2 * fx_ + grooveBottom_ - grooveTop_ + 0.25) / (2 * step));
  const TColor32 dark = ColorAddBrightness(Opaque, RoundToInt(48 * lum_)),
                 light = ColorAddBrightness(Opaque, RoundToInt(16 * lum_));
  // A ridge is 2 * thin_ high, so count * thin_ is half of the total, and the ridges are centered
  // on y.
  double top = y - std::nearbyint(count * thin_);
  for (int i = 0; i < count; ++i, top += step) {
    image_.SetDrawMode(TDIBPixelMode::pmSubtract);
    Mark({waistLeft_ + end, top, waistRight_ - end, top + thin_}, dark & NoAlpha);
    image_.SetDrawMode(TDIBPixelMode::pmAdd);
    Mark({waistLeft_ + end, top + thin_, waistRight_ - end, top + step}, light & NoAlpha);
  }
  image_.SetDrawMode(TDIBPixelMode::pmNormal);
}

}  // namespace meshlo
