/*
 * Paints the cap of a knob in the style that the knob asks for. PaintCap first draws what lies
 * beneath, a shadow and a dark line, and then the cap itself, either directly or through a method
 * for the more complex styles. DiscRamp and RingRamp only choose the fill and line gradients,
 * which a following VectorDiscWithRing or similar call uses. They derive their colors from cap_,
 * so its value at the time of the call matters. Some styles also set pointerFrom_ or pointerTo_ to
 * fit the pointer to the cap, but only while pointerFrom_ is 0. Styles that switch to additive
 * drawing switch back before they finish.
 */
#include <algorithm>
#include <cmath>

#include "controls/KnobPainter.h"
#include "platform/Numbers.h"
#include "raster/Kernels.h"

namespace meshlo {

namespace {

using Flags = TRadialShapeFlags;

// NoAlpha is a mask: a color is reduced to its RGB part with it and then given a new alpha.
constexpr TColor32 ShadowColor = 0x48000000, NoAlpha = 0x00FFFFFF;

/// Returns false for caps that are a part of the gear, or that would not cover the straight edge of the shadow.
bool HasShadow(TVectorWheelCapStyle style) {
  // The ranges depend on the order of the enumeration. A style inserted inside one of them also
  // loses its shadow and the dark line.
  return style >= VWC_SoftBump && !(style >= VWC_GearBumpIn && style <= VWC_GearHole) &&
         !(style >= VWC_GearGlow && style <= VWC_GearOutline);
}

}  // namespace

void TKnobPainter::PaintCap() {
  const TVectorWheelCapStyle style = knob_.CapStyle;
  const bool gear = knob_.GearStyle() != VWG_None;
  const double outside = capRadius_ + (gear ? 0.7916667 : 0.4583333);
  CoverAround(outside + 0.5);
  // The shadow comes first, so that the cap hides its straight upper edge, which runs through the
  // center.
  if (knob_.CapShadowSize > 0 && HasShadow(style)) PaintCapShadow();
  // A dark line around the cap.
  if (HasShadow(style) && (gear ? style != VWC_SoftBumpDbl : style == VWC_BevelledPellix))
    Ring(Opaque, ringRadius_, outside, 0.6);

  // The ring is centered on ringRadius_, so the disc ends at its inner edge: with a ringRadius_ of
  // 20 and a ring width of 4, `disc` is 18 and `face` is 22.5.
  const double r = capRadius_, k = ringWidth_, disc = ringRadius_ - k / 2;
  const double face = ringRadius_ + k / 2 + 0.5;  // radius of discs that are drawn without a separate ring
  // Thicker lines lower this value: a line_ of 2 gives 0.8, while anything up to 1.6 gives 1.
  const double fx = fx_, fine = std::min(1.0, 1.6 / line_);
  const auto levels = [&](int amount) { return ColorAddBrightness(cap_, amount); };
  const auto pointerEnds = [&](double at) {
    // A pointer with a start of its own also keeps its own end.
    if (pointerFrom_ == 0) pointerTo_ = at;
  };
  // Every case returns, so nothing placed after the switch would run.
  switch (style) {
    case VWC_None:
      return Ring(Opaque, r + 0.5 - 1.5 * line_, r + 0.5, 0.5);
    case VWC_Nothing:
    case VWC_GearOutline:
      return pointerEnds(r + 0.8333333 * line_);
    case VWC_SoftBump:
    case VWC_SoftBump2:
      gear ? RingRamp(52, -12) : RingRamp(60, -8);
      if (style == VWC_SoftBump) {
        DiscRamp(24, -28, 0.05);
      } else {
        image_.SetVectorAlphaGradient(cap_, -28, 24, 0.25f, 0, VectorFillPaint);
        // The gradient is centered on the lower edge of the cap, where DiscRamp uses the upper
        // one. The amounts are exchanged to match, so the top is still the lighter side.
        v_->SetRadialGradientFocus(cx_, cy_ + r, 2 * r, 0, 4.0 / 3, VectorFillPaint);
      }
      return image_.VectorDiscWithRing(cx_, cy_, disc, k);
    case VWC_GearBumpIn:
    case VWC_GearBumpOut:
      DiscRamp(24, -28, 0, RampEased, 1.3);
      // The disc is the same for both. The inward bump has a ring darker than the cap throughout,
      // and the outward one a ring that starts much lighter at the top.
      style == VWC_GearBumpIn ? RingRamp(-12, -16, 1) : RingRamp(64, -18, -0.5);
      return image_.VectorDiscWithRing(cx_, cy_, disc + line_, k);
    case VWC_GearHole:
      // Darkest at the top and lighter below, the reverse of the raised caps, which makes the
      // surface look hollow. The ring gradient spans the whole height for the same reason, and not
      // just the upper half as in RingRamp.
      image_.SetVectorAlphaGradient(cap_, -32, -8, 0, 0, VectorFillPaint);
      v_->SetRadialGradientFocus(cx_, cy_ - disc, 2 * disc, 0, 2, VectorFillPaint);
      image_.SetVectorAlphaGradient(cap_, -44, 8, 0, 0, VectorLinePaint);
      v_->SetLinearGradient(cx_, cy_ - r, cx_, cy_ + r, VectorLinePaint);
      return image_.VectorDiscWithRing(cx_, cy_, disc, k);
    case VWC_SofterBump:
      DiscRamp(12, -20, 0, RampEased, 2);
      RingRamp(48, -32);
      return image_.VectorDiscWithRing(cx_, cy_, disc, k);
    case VWC_Bevelled:
      return PaintBevelledCap();
    case VWC_BevelledPellix:
      return PaintPellixCap();
    case VWC_GearGlow:
      image_.SetDrawMode(TDIBPixelMode::pmAdd);
      image_.FillSoftCircleAA(White, float(cx_ - 0.5), float(cy_ - 0.5), 0, float(r + 1 - 1.5 * line_),
                              float(0.2 + 0.05 * fx), true);
      // The dark ring needs normal drawing, since adding black would change nothing.
      image_.SetDrawMode(TDIBPixelMode::pmNormal);
      return Ring(Opaque, r + 0.5 - 1.5 * line_, r + 0.5, 0.5);
    case VWC_GearGlass:
      return PaintGlassCap();
    case VWC_ColorRing: {
      const double inner = face - (fx + 1.3333334) * line_;
      Disc(levels(-48), face - 0.5);
      Light(2, Flags::RadialDarkCenter | Flags::RadialBumped, 0, face, BlendColors(fill_, cap_, RoundToInt(64 * fx)), 1,
            Pi / 3, 1, 0.2, 0);
      // The weight starts at 64 and grows with fx_, up to the limit of 256: an fx_ of 1 gives 160,
      // and 2 gives 256.
      Ring(BlendColors(fill_, cap_, std::min(256, RoundToInt(96 * fx) + 64)), inner, face);
      // The pointer stops short of the colored ring.
      return pointerEnds(inner - 0.5 - line_);
    }
    case VWC_LEDRing:
      Disc(cap_, face);
      image_.SetDrawMode(TDIBPixelMode::pmAdd);
      Light(3, Flags::RadialDarkCenter | Flags::RadialSquared, 0, face - line_, fill_, 0.9 * (2 + fx) / 3, 0, 1, 0.2,
            0);
      // The lit segments rotate with the value.
      Light(5, 0, face - 2 * line_, face, fill_, (2 + fx) / 3, 2.1 * Pi - angle_, 1, 0.2, 0);
      return image_.SetDrawMode(TDIBPixelMode::pmNormal);
    case VWC_Flat:
      return Disc(cap_, ringRadius_ + k / 2 + 0.5);
    case VWC_SoftBumpDbl: {
      // The ramps read cap_, so it is darkened for the outer disc and restored before the inner
      // one. Without the restoration, the inner disc and all later uses of cap_ would be too dark.
      const TColor32 own = std::exchange(cap_, levels(-16));
      const double outer = ringRadius_ + k / 4;
      RingRamp(28, -6);
      DiscRamp(24, -28, 0.05);
      image_.VectorDiscWithRing(cx_, cy_, outer, 0.8 * k);
      cap_ = own;
      RingRamp(40, -8);
      DiscRamp(24, -12, 0.05);
      // The inner disc is drawn over the outer one at 0.8 of its radius, with a ring of the same
      // width.
      return image_.VectorDiscWithRing(cx_, cy_, 0.8 * outer, 0.8 * k);
    }
    case VWC_Retro:
    case VWC_RetroSquare:
      return PaintRetroCap();
    case VWC_GearChrome:
    case VWC_GearChromeBump: {
      const double plate = ringRadius_ + k / 2 - (style == VWC_GearChromeBump ? metrics_.ScaleFloor(3) : 0);
      // Taking 3 scaled pixels off a small knob can leave no plate at all.
      if (plate <= 0) return;
      DiscRamp(20, -32);
      v_->DrawEllipse(cx_, cy_, plate, plate);
      image_.SetDrawMode(TDIBPixelMode::pmAdd);
      Light(2, Flags::RadialRipples | Flags::RadialDarkCenter | Flags::RadialSquared, 0, plate + 0.5, White,
            0.5 + 0.15 * fx, Pi / 7, fine, 0.15 + 0.15 * fx, 0);
      Ring(White, plate + 0.5 - 1.5 * line_, plate + 0.6, 0.08 + 0.03 * fx);
      return image_.SetDrawMode(TDIBPixelMode::pmNormal);
    }
    default:
      // The remaining styles go to PaintChrome, which ignores those it does not know.
      return PaintChrome();
  }
}

void TKnobPainter::PaintCapShadow() {
  // The shadow is the lower half of an ellipse, as wide as the cap less a line on each side. With
  // an r of 20 and a CapShadowSize of 0.5 it reaches 30 below the center.
  const double r = capRadius_ - line_, down = (knob_.CapShadowSize + 1) * r;
  if (r <= 0) return;
  // The covered area is based on the larger of the two radii, so it is at least as deep as the
  // shadow.
  Cover(cx_ - r, cy_, cx_ + r, cy_ + (knob_.CapShadowSize + 1) * std::max(r, fullCapRadius_) + 0.5);
  v_->BeginPath();
  v_->MoveTo(cx_ - r, cy_);
  v_->ArcTo(r, down, 0, false, false, cx_ + r, cy_);
  v_->ClosePath();
  Fill(ShadowColor);
}

// --- Parts of caps

void TKnobPainter::Light(int count, int flags, double inner, double outer, TColor32 color, double strength,
                         double phase, double a, double b, double c) {
  // The radial shapes take their center half a pixel lower in both coordinates than the vector
  // calls, and colors with red and blue exchanged. Converting both here lets callers use the same
  // values for either kind of drawing.
  image_.DrawRadialShapeAA(ExchangeRedBlue(color), count, flags, float(cx_ - 0.5), float(cy_ - 0.5), float(inner),
                           float(outer), float(strength), float(phase), float(a), float(b), float(c));
}

void TKnobPainter::DiscRamp(double from, double to, double curve, int flags, double aspect) {
  image_.SetVectorAlphaGradient(cap_, float(from), float(to), float(curve), flags, VectorFillPaint);
  // From the upper edge of the cap, a radius of 2 * capRadius_ just reaches the lower edge, so
  // `from` belongs to the top and `to` to the bottom.
  v_->SetRadialGradientFocus(cx_, cy_ - capRadius_, 2 * capRadius_, 0, aspect, VectorFillPaint);
}

void TKnobPainter::RingRamp(double from, double to, double curve) {
  image_.SetVectorAlphaGradient(cap_, float(from), float(to), float(curve), 0, VectorLinePaint);
  // The gradient ends at the center, so the whole change of brightness happens in the upper half
  // of the ring.
  v_->SetLinearGradient(cx_, cy_ - capRadius_, cx_, cy_, VectorLinePaint);
}

// --- Caps with more than a disc and a ring

void TKnobPainter::PaintChrome() {
  const double r = capRadius_, k = ringWidth_, disc = ringRadius_ - k / 2, face = ringRadius_ + k / 2 + 0.5, fx = fx_;
  const double fine = std::min(1.0, 1.6 / line_), band = std::max(2 * line_, 0.06 * fullCapRadius_);
  // The outer band is rounded to whole pixels. With a fullCapRadius_ of 40 and a line_ of 1,
  // `band` is 2.4 and the band takes 3 pixels.
  const double inner = face - std::nearbyint(band + 0.5);
  const TColor32 light = knob_.lightOutlineColor_ | Opaque;
  const auto levels = [&](int amount) { return ColorAddBrightness(cap_, amount); };
  const auto pointerEnds = [&] {
    if (pointerFrom_ == 0) pointerTo_ = inner - 0.5;
  };
  switch (knob_.CapStyle) {
    case VWC_Chrome:
    case VWC_Chrome6: {
      // The two styles differ only in the color in which the gradients end: the light outline
      // color or that of the cap.
      const TColor32 base = knob_.CapStyle == VWC_Chrome ? light : cap_;
      image_.SetVectorGradient(levels(56), ColorAddBrightness(base, -12), 0, 0, VectorLinePaint);
      v_->SetLinearGradient(cx_, cy_ - r, cx_, cy_, VectorLinePaint);
      image_.SetVectorGradient(levels(20), ColorAddBrightness(base, -32), 0, 0, VectorFillPaint);
      v_->SetRadialGradient(cx_, cy_ - r, 2 * r, VectorFillPaint);
      image_.VectorDiscWithRing(cx_, cy_, disc, k);
      image_.SetDrawMode(TDIBPixelMode::pmAdd);
      Light(2, Flags::RadialDarkCenter | Flags::RadialSquared, 0, disc + 0.5 + k, White, 0.25 + 0.05 * fx, 0, 1, 0.2,
            -0.2 * fx);
      break;
    }
    case VWC_Chrome2:
      Disc(cap_, face);
      image_.SetDrawMode(TDIBPixelMode::pmAdd);
      Light(3, Flags::RadialBumped | Flags::RadialPlainSectors, 0, inner + line_, White, 0.2 + 0.04 * fx, 0, fine, 0.1,
            0.2 - 0.2 * fx);
      Light(5, Flags::RadialBumped, inner, face, White, 0.25 + 0.05 * fx, 0, 1, 0.2, 0.1);
      pointerEnds();
      break;
    case VWC_Chrome3:
      Disc(levels(-16), face);
      Light(2, Flags::RadialDarkCenter | Flags::RadialBumped, 0, face - 4 * line_ / 3,
            ColorAddBrightness(light, RoundToInt(16 * fx) + 34), 1, Pi / 3 - 0.09 * fx, 1, 0.2, -0.1 * fx);
      RingRamp(16, -28);
      // The ring is stroked on its own here. VectorDiscWithRing would also fill the disc and cover
      // the light that has just been drawn.
      v_->SetLineWidth(k);
      v_->BeginPath();
      v_->AddEllipse(cx_, cy_, ringRadius_, ringRadius_, 0);
      v_->DrawPath(VectorStrokePath);
      break;
    case VWC_Chrome4:
      RingRamp(56, -12);
      DiscRamp(20, -32);
      image_.VectorDiscWithRing(cx_, cy_, disc, k);
      image_.SetDrawMode(TDIBPixelMode::pmAdd);
      Light(2, Flags::RadialRipples | Flags::RadialDarkCenter | Flags::RadialBumped | Flags::RadialSquared, 0,
            disc + 0.5 + k, White, 0.4 + 0.05 * fx, Pi / 4 - 0.09 * fx, fine, 0.2, -0.1 * fx);
      break;
    case VWC_Chrome5:
      Disc(cap_, face);
      // This style stays in normal mode, so its lights are brighter shades of the cap color and
      // not white that is added.
      Light(2, Flags::RadialAlongAxis | Flags::RadialBumped, 0, inner + line_, levels(48), 1, 0, 1, 0.2, 0.4 * fx);
      Light(6, Flags::RadialBumped | Flags::RadialPlainSectors, inner, face, levels(RoundToInt(32 * fx) + 96), 0.7, 0,
            1, 0.2, 0.3);
      pointerEnds();
      break;
    default:
      break;
  }
  // Shared by all cases, which is why they break and do not return. It changes nothing for those
  // that stayed in normal mode.
  image_.SetDrawMode(TDIBPixelMode::pmNormal);
}

/// Draws disc and ring with a vertical gradient.
void TKnobPainter::PaintUprightDisc(TLevels disc, TLevels ring) {
  // The levels are scaled by the brightness of the cap, so dark caps get weaker contrast: at 0.5,
  // a ring of {44, -32} runs from 22 to -16.
  const double r = capRadius_, k = Brightness(cap_);
  const auto shade = [&](TLevels levels, int paint) {
    image_.SetVectorAlphaGradient(cap_, float(levels.Top * k), float(levels.Bottom * k), -0.5f, 0, paint);
    v_->SetLinearGradient(cx_, cy_ - r, cx_, cy_ + r, paint);
  };
  shade(disc, VectorFillPaint);
  shade(ring, VectorLinePaint);
  image_.VectorDiscWithRing(cx_, cy_, ringRadius_ - ringWidth_ / 2, ringWidth_);
}

void TKnobPainter::PaintBevelledCap() {
  const double r = capRadius_, inside = r - line_, k = Brightness(cap_);
  PaintUprightDisc({8, -16}, {44, -32});

  // The flat side at the pointer is bright when it faces upwards.
  const TColor32 light = BevelLight();
  // The gradient axis turns twice as fast as the pointer and the other way. At an angle_ of Pi / 2
  // it lies along the pointer, and at 0 or Pi across it. The radius of -r gives the opposite
  // point.
  const TPointD from = At(1.5 * Pi - 2 * angle_, r), to = At(1.5 * Pi - 2 * angle_, -r);
  const TColor32 end = ColorAddBrightness(light, -RoundToInt(96 * k));
  // Both colors are partly transparent, so the shading of the disc below shows through the flat
  // side.
  image_.SetVectorGradient((light & NoAlpha) | 0x60000000, (end & NoAlpha) | 0x60000000, 0, RampEased, VectorFillPaint);
  v_->SetLinearGradient(from.X, from.Y, to.X, to.Y, VectorFillPaint);
  v_->BeginPath();
  // The arc spans 1.25 radians on each side of the pointer, and closing the path adds the straight
  // edge.
  MoveTo(At(angle_ - 1.25, inside));
  ArcTo(inside, false, false, At(angle_ + 1.25, inside));
  v_->ClosePath();
  v_->DrawPath(VectorFillPath);
  // The straight edge is cos(1.25) = 0.315 of the radius away from the center, so the pointer
  // begins right at it. Change both numbers together.
  if (pointerFrom_ == 0) pointerFrom_ = 0.31 * inside;
}

TColor32 TKnobPainter::BevelLight() const {
  // `up` is -1 when the pointer is at Pi / 2, 0 at 0 and Pi, and 1 at 1.5 * Pi. For a brightness
  // of 1, the added amount thus goes from 76 over 32 down to -12.
  double up = std::abs(angle_ * 2 / Pi - 1) - 1;
  // Darkening is faster at first: 0.5 becomes 0.75. This also maps the 2 that a full turn gives to
  // 0, the value at angle 0, so there is no jump.
  if (up > 0) up = 1 - (1 - up) * (1 - up);
  return ColorAddBrightness(cap_, 32 - RoundToInt(up * Brightness(cap_) * 44));
}

void TKnobPainter::PaintPellixCap() {
  const double r = capRadius_, inside = r - line_, k = Brightness(cap_);
  PaintUprightDisc({12, -56}, {20, -43});

  const TPointD first = At(angle_ - 1, 0.8 * inside), last = At(angle_ + 1, 0.8 * inside), tip = At(angle_, r);
  const auto part = [&](TColor32 from, TColor32 to, TPointD center, double radius, bool rest) {
    image_.SetVectorGradient(from | Opaque, to | Opaque, 0, RampEased, VectorFillPaint);
    v_->SetRadialGradientFocus(center.X, center.Y, radius, 0, 1.5, VectorFillPaint);
    v_->BeginPath();
    MoveTo(first);
    // Both parts share their end points and the straight edge between them. The tip uses a tighter
    // arc, and the rest goes the other way round. The factor 0.69 has to stay above 0.8 * sin(1) =
    // 0.673, half the distance between the end points, because no smaller circle can join them.
    ArcTo((rest ? 0.8 : 0.69) * inside, rest, rest, last);
    v_->ClosePath();
    v_->DrawPath(VectorFillPath);
  };
  const TColor32 light = BevelLight(), face = ColorAddBrightness(cap_, -RoundToInt(8 * k));
  part(light, ColorAddBrightness(light, -RoundToInt(16 * k)), tip, r, false);
  part(face, ColorAddBrightness(face, RoundToInt(6 * k)), {cx_, cy_}, 0.8 * inside, true);
  if (pointerFrom_ == 0) pointerFrom_ = 0.71 * inside;
}

void TKnobPainter::PaintGlassCap() {
  // The rim is 5 % of the full radius, but no wider than a line. Where that would be less than a
  // pixel, it is 1.
  const double width = 0.05 * fullCapRadius_ >= 1 ? std::min(0.05 * fullCapRadius_, line_) : 1;
  const double r = capRadius_ - 1 - std::nearbyint(width);
  // Small caps have no room for the glass and are left out.
  if (r <= 1) return;
  const TColor32 light = ColorAddBrightness(cap_, 32);
  image_.SetVectorGradient((BlendColors(fill_, light, 128) & NoAlpha) | 0xA0000000, (light & NoAlpha) | 0xC0000000, 0,
                           RampEased, VectorFillPaint);
  v_->SetRadialGradient(cx_, cy_, 0.9 * r, VectorFillPaint);
  v_->DrawEllipse(cx_, cy_, r, r);
  image_.SetDrawMode(TDIBPixelMode::pmAdd);
  // The phase contains the angle, so the lights on the rim turn with the pointer.
  Light(5, Flags::RadialBumped, r + 0.5 - 1.3 * line_, r + 0.5, fill_, 0.6 + 0.1 * fx_, Pi / 2 - angle_, 1, 0.2, 0.3);
  image_.SetDrawMode(TDIBPixelMode::pmNormal);

  const double gloss = (r + 0.5) / 2;
  v_->SetBlendMode(VectorBlendOverlay);
  image_.SetVectorGradient(0x30FFFFFF, NoAlpha, 0.2f, 0, VectorFillPaint);
  v_->SetLinearGradient(cx_, cy_ - 1.5 * gloss, cx_, cy_ - 0.3 * gloss, VectorFillPaint);
  // With an r of 19.5, `gloss` is 10: the ellipse reaches from 18 above the center to 2 below it,
  // and so stays under the upper rim. Its gradient has already faded out 3 above the center, so no
  // lower edge is visible.
  v_->DrawEllipse(cx_, cy_ - 0.8 * gloss, 1.2 * gloss, gloss);
  // Without this, whatever is drawn next would also be blended as an overlay.
  v_->SetBlendMode(VectorBlendNormal);
}

void TKnobPainter::PaintRetroCap() {
  DiscRamp(12, -4, 0, RampEased, 2);
  RingRamp(48, 0);
  image_.VectorDiscWithRing(cx_, cy_, ringRadius_ - ringWidth_ / 2, ringWidth_);
  const bool square = knob_.CapStyle == VWC_RetroSquare;
  const double r = capRadius_ + 0.5 - (square ? metrics_.LineWidth : 0);
  // Half the angles of the two ends, in radians. Equal values make a bar with parallel sides, and
  // the smaller one at the tip makes a wedge that narrows towards the pointer.
  const double tip = square ? 0.35 : 0.17, back = square ? 0.35 : 0.3;
  v_->BeginPath();
  MoveTo(At(angle_ + tip, r));
  LineTo(At(angle_ + Pi - back, r));
  LineTo(At(angle_ + Pi + back, r));
  LineTo(At(angle_ - tip, r));
  v_->ClosePath();
  v_->SetLineColor(ColorAddBrightness(cap_, square ? -32 : -48));
  v_->SetLineWidth(metrics_.LineWidth);
  v_->SetFillColor(cap_);
  v_->DrawPath(VectorFillAndStrokePath);
}

}  // namespace meshlo
