/*
 * Builds the outline of the gear and paints it in up to three layers: a rim in the outline color,
 * a stretched shadow and a textured face. The layers share one path builder, which gets the same
 * base radius and widens the shape for rim and shadow. Outlines start with the bulge, tooth or
 * ridge centered on angle_, whose length can differ from the others to carry the pointer.
 * gearRadius_ must be set before; the cap, ring and pointer radii found here serve the steps that
 * follow.
 */
#include <algorithm>
#include <cmath>

#include "controls/KnobPainter.h"
#include "platform/Numbers.h"
#include "raster/Kernels.h"
#include "raster/SystemColors.h"

namespace meshlo {

namespace {

constexpr TColor32 ShadowColor = 0x48000000;

}  // namespace

// Sets the cap, ring and pointer radii even if base is not positive and no layer is drawn, as the
// pointer is placed by them later.
void TKnobPainter::PaintGear() {
  ringWidth_ = std::max(1.4, 0.9 * line_);
  if (knob_.GearStyle() == VWG_None) return PaintCapRing();

  const double base = GearBase(), reach = GearReach();
  capRadius_ = fullCapRadius_ = std::max(1.0, GearCapRadius());
  CoverAround(reach + 0.5);
  // PaintGearShadow stretches the shape downwards from its top by up to 1 + size / 2. For size 2,
  // a height of 2 * reach becomes 4 * reach, which is (size + 2) * reach.
  if (knob_.GearShadowSize > 0)
    Cover(cx_ - reach, cy_ - reach, cx_ + reach, cy_ - reach + (knob_.GearShadowSize + 2) * reach + 0.5);
  if (base > 0) {
    if (knob_.GearTexture != VWGT_Plain) PaintGearRim(base);
    if (knob_.GearShadowSize > 0) PaintGearShadow(base);
    PaintGearFace(base);
  }

  ringRadius_ = capRadius_ - 1.0 / 24 - line_ - ringWidth_ / 2;
  if (HasLook(vwPointerOnCap)) {
    pointerTo_ = ringRadius_;
    return;
  }
  // The pointer ends at the tip of the first bulge, tooth or ridge, so these formulas must match
  // AddSmoothGear, AddCog and AddDents. A lit, dented base of 40 with depth 10 and PointerDentSize
  // 0.5 gives 45.
  const double depth = knob_.DentSize * gearRadius_, more = knob_.PointerDentSize;
  pointerFrom_ = capRadius_ - line_ / 2;
  if (knob_.GearStyle() == VWG_Dented) {
    pointerTo_ = base + fx_ * depth * more;
  } else if (knob_.GearStyle() == VWG_Smooth) {
    // A quadratic curve rises only about half as high as its control point, hence the division.
    // The pointer stops one pixel short of that.
    pointerTo_ = (more + 1) * depth * std::exp2(fx_) / 2 + base - 1;
  } else {
    pointerTo_ = base + fx_ * fx_ * CogGapDepth() * (2 * more + 1);
  }
}

/// Draws the line around a cap without a gear.
void TKnobPainter::PaintCapRing() {
  // The cap shrinks as it lights up: with full 20 and DentSize 0.1, from 20 to 18. A negative
  // DentSize makes it grow, so the larger radius is covered.
  const double full = gearRadius_ * knob_.CapSize, dent = std::nearbyint(full * knob_.DentSize);
  fullCapRadius_ = std::nearbyint(full);
  capRadius_ = std::max(1.0, fullCapRadius_ - dent * fx_);
  ringRadius_ = capRadius_ + 0.125 - 1.0 / 6 - line_ - ringWidth_ / 2;
  pointerTo_ = ringRadius_;
  CoverAround(std::max(fullCapRadius_, fullCapRadius_ - dent) + 1);
  if (knob_.CapStyle == VWC_Nothing || knob_.CapStyle == VWC_SoftBumpDbl) return;
  const bool own = knob_.RailStyle == VWR_RulerIn && knob_.RailRingColor() != clNone;
  Ring(own ? RGBOf(knob_.RailRingColor()) | Opaque : knob_.outlineColor_, ringRadius_, capRadius_ + 0.125 + 1.0 / 3);
}

// --- The outline. The rim is drawn under the face, as the same shape but larger by the width of a line.

double TKnobPainter::CogGapDepth() const {
  return std::nearbyint(gearRadius_ * std::clamp(knob_.DentSize, 0.0f, 0.75f) / 2);
}

/// Returns the radius from which the dents extend inwards and outwards.
double TKnobPainter::GearBase() const {
  const double depth = knob_.DentSize * gearRadius_;
  switch (knob_.GearStyle()) {
    case VWG_Smooth:
      return std::nearbyint(gearRadius_ - 2 * depth / 3) - line_;
    case VWG_Cog:
      return std::nearbyint(gearRadius_ - CogGapDepth()) - line_;
    default:
      return gearRadius_ - line_ + fx_ * line_;
  }
}

/// Returns the largest radius that the gear can reach.
double TKnobPainter::GearReach() const {
  // Assumes full light instead of using the current fx_, so that the covered area and the top of
  // the shadow stay put while the knob lights up.
  const double depth = knob_.DentSize * gearRadius_, more = knob_.PointerDentSize;
  if (knob_.GearStyle() == VWG_Smooth) return GearBase() + depth + std::max(0.0, depth * more) + line_;
  if (knob_.GearStyle() == VWG_Dented) return gearRadius_ + line_ + std::max(0.0, depth * more);
  const double cut = CogGapDepth();
  return GearBase() + cut + std::max(0.0, 2 * cut * more) + line_;
}

double TKnobPainter::GearCapRadius() const {
  const double depth = knob_.DentSize * gearRadius_, base = GearBase(), size = knob_.CapSize;
  switch (knob_.GearStyle()) {
    case VWG_Smooth:
      return Snapped(base * size * 0.8);
    case VWG_Cog:
      // Only the resting radius is rounded, so the cap shrinks smoothly as fx_ rises. With base
      // 33, CapSize 0.6 and a gap depth of 5, 14.8 is rounded to 15 and falls to 12 when fully
      // lit.
      return Snapped(base * size - CogGapDepth()) - 0.6 * fx_ * fx_ * CogGapDepth();
    default:
      return Snapped((gearRadius_ - line_ - depth) * size) - (knob_.DentGap + 1) * fx_ * depth / 2;
  }
}

bool TKnobPainter::AddGearPath(TPass pass, double base) {
  // The gaps are adjusted so that rim and shadow have the same width at the sides of the dents as at their ends.
  const int count = knob_.DentCount;
  const double grow = pass == Rim ? line_ : 0, shadow = pass == Shadow ? GearReach() * knob_.GearShadowSize / 2 : 0;
  const double radius = base + grow;
  v_->BeginPath();
  switch (knob_.GearStyle()) {
    case VWG_Smooth: {
      const double step = Pi / count;
      AddSmoothGear(radius, knob_.DentGap / 4.0 + grow / (4 * step * radius) + 0.375 * shadow / (step * base));
      return true;
    }
    case VWG_Cog: {
      if (fx_ == 0 || knob_.DentSize <= 0) break;
      const double step = Pi / (2 * count);
      AddCog(radius, grow / (step * radius) + (count > 1 ? 1.5 * shadow / (step * base) : 0));
      return true;
    }
    default: {
      const double step = Pi / count;
      const double gap = (knob_.DentGap + 1) * fx_ - grow / (step * radius) - shadow / (step * base);
      // Each layer decides this for itself: while the dents open, the rim can still be a circle
      // when the face already has dents.
      if (gap <= 0 || fx_ == 0) break;
      AddDents(radius, 0.5 - gap / 2);
      return true;
    }
  }
  v_->AddEllipse(cx_, cy_, radius, radius, 0);
  return false;
}

void TKnobPainter::AddSmoothGear(double base, double gap) {
  const double step = Pi / knob_.DentCount, out = knob_.DentSize * gearRadius_ * std::exp2(fx_);
  const double in = out * std::exp2(-knob_.DentGap) / 2;
  // Even k starts a bulge and odd k ends it, so a bulge spans 1 + 2 * gap steps and a hollow 1 - 2
  // * gap. With 12 dents and gap 0.25 these are 22.5 and 7.5 degrees.
  const auto angle = [&](int k) { return (k - 0.5 + (k % 2 ? gap : -gap)) * step + angle_; };
  MoveTo(At(angle(0), base));
  for (int k = 1; k <= 2 * knob_.DentCount; ++k) {
    const double control = k == 1 ? out * (1 + knob_.PointerDentSize) : k % 2 ? out : -in;
    QuadTo(At((angle(k - 1) + angle(k)) / 2, base + control), At(angle(k), base));
  }
  v_->ClosePath();
}

void TKnobPainter::AddCog(double base, double inset) {
  const double step = Pi / (2 * knob_.DentCount), power = fx_ * fx_, gap = knob_.DentGap;
  const double cut = CogGapDepth();
  const double valley = base - power * cut, tooth = 2 * power * cut, more = tooth * knob_.PointerDentSize;
  // Points 0 and 3 are the feet of the first tooth, 1 and 2 its tip. Without inset, a gap of 0.5
  // puts the tip's corners 0.75 steps from the middle and the feet 1.25; a gap of -0.5 gives 0.75
  // and 1.75. The inset widens the tooth by half its value on each side.
  const auto angle = [&](int k) {
    double at = k - 1.5 - (gap - inset) / 2;
    if (k / 2 % 2 == 0) at += gap < 0 ? gap - inset : -inset;
    if (k % 2 == 0 && gap >= 0) at += gap;
    return at * step + angle_;
  };
  const auto radius = [&](int k) { return valley + ((k + 1) / 2 % 2 ? tooth : 0) + (k == 1 || k == 2 ? more : 0); };
  MoveTo(At(angle(0), radius(0)));
  for (int k = 1; k <= 4 * knob_.DentCount; ++k) {
    // The sides, at odd k, get a larger radius and so become flatter, while tips and gaps follow
    // circles around the center. Point 3 already lies in the gap, so the pointer tooth's extra
    // length is added here.
    const double bend = radius(k) + (k == 3 ? more : 0) + (k % 2 ? 8 * tooth : 0);
    ArcTo(bend, false, false, At(angle(k), radius(k)));
  }
  v_->ClosePath();
}

void TKnobPainter::AddDents(double base, double gap) {
  const double step = Pi / knob_.DentCount, depth = 2 * knob_.DentSize * gearRadius_ * fx_;
  const int last = 2 * knob_.DentCount;
  // A dent takes 1 - 2 * gap steps. AddGearPath turns a wanted width of 0.5 steps into 0.5 - 0.5 /
  // 2 = 0.25, which gives 0.5 again.
  const auto angle = [&](int k) { return (k - 0.5 + (k % 2 ? gap : -gap)) * step + angle_; };
  // The last point coincides with point 0 and needs the same radius, or closing the path would add
  // a step.
  const auto radius = [&](int k) { return base + (k < 2 || k == last ? depth * knob_.PointerDentSize / 2 : 0); };
  MoveTo(At(angle(0), radius(0)));
  for (int k = 1; k <= last; ++k) {
    const TPointD to = At(angle(k), radius(k));
    if (k % 2) {
      // A ridge can exceed half a circle only if there is a single dent.
      ArcTo(radius(k), angle(k) - angle(k - 1) > Pi, false, to);
    } else {
      QuadTo(At((angle(k - 1) + angle(k)) / 2, base - depth), to);
    }
  }
  v_->ClosePath();
}

// --- The layers of the gear

void TKnobPainter::PaintGearRim(double base) {
  // The rim's hole is one line smaller than the face's, which leaves a line around the cap.
  const double hole = capRadius_ - line_;
  if (knob_.CapStyle == VWC_GearGlass)
    image_.FillSoftCircleAA(Opaque, float(cx_ - 0.5), float(cy_ - 0.5), 0, float(hole + SeamOverlap), 1, true);
  const bool shaped = AddGearPath(Rim, base);
  if (!shaped) Ring(knob_.outlineColor_, base + 0.5 - SeamOverlap, base + line_ + 0.5);
  if (!shaped && !HasHole()) return;
  if (HasHole()) v_->AddEllipse(cx_, cy_, hole, hole, 1);
  Fill(knob_.outlineColor_);
}

void TKnobPainter::PaintGearShadow(double base) {
  const double longer = knob_.GearShadowSize / 2 * (knob_.Pressed() ? 0.8 : 1);
  AddGearPath(Shadow, base);
  if (HasHole()) v_->AddEllipse(cx_, cy_, capRadius_, capRadius_, 1);
  // Scaling about the top of the largest reach keeps that height in place, so the shadow lengthens
  // downwards.
  image_.VectorScaleAbout(float(cx_), float(cy_ - GearReach()), 0.95f, float(1 + longer), 0, 0);
  Fill(ShadowColor);
  image_.ResetVectorPath();
}

void TKnobPainter::PaintGearFace(double base) {
  AddGearPath(Face, base);
  if (HasHole()) v_->AddEllipse(cx_, cy_, capRadius_, capRadius_, 1);
  SetGearTexture(base);
  v_->DrawPath(VectorFillPath);
  if (knob_.GearTexture != VWGT_BevelledGlossy) return;

  // Light along the upper edge.
  const TRect clip = image_.ClipRect();
  // Strokes the path that was just filled. The clip ends where the gradient has faded out, half
  // way from the top to the center.
  if (image_.IntersectClipRect({clip.Left, clip.Top, clip.Right, RoundToInt(cy_ - base / 2)})) {
    const double width = std::max(1.0, line_ / 2);
    const TColor32 light = ColorAddBrightness(RGBOf(knob_.GearColor()), 88);
    image_.SetVectorGradient(light | Opaque, light & ~Opaque, -0.7f, 0, VectorLinePaint);
    v_->SetLinearGradient(cx_, cy_ - base, cx_, cy_ - base / 2, VectorLinePaint);
    v_->SetStrokeWidths(width, width);
    v_->DrawPath(VectorStrokePath);
  }
  image_.SetClipRect(clip);
}

void TKnobPainter::SetGearTexture(double r) {
  const TColor32 color = RGBOf(knob_.GearColor()) | Opaque;
  const TColor32 light = knob_.lightOutlineColor_ | Opaque;
  const auto plus = [&](int levels) { return ColorAddBrightness(color, levels); };
  const auto ramp = [&](double from, double to, double curve = 0, int flags = 0) {
    image_.SetVectorAlphaGradient(color, float(from), float(to), float(curve), flags, VectorFillPaint);
  };
  const auto ramp3 = [&](TColor32 a, TColor32 b, TColor32 c, double curve1, double curve2, int flags) {
    image_.SetVectorGradient3(a, b, c, 128, float(curve1), float(curve2), flags, VectorFillPaint);
  };
  // At distance 1 the light's center lies on the upper edge of the base circle, and a radius of 2
  // reaches exactly to the lower edge.
  const auto fromTop = [&](double distance, double radius) {
    v_->SetRadialGradient(cx_, cy_ - distance * r, radius * r, VectorFillPaint);
  };
  switch (knob_.GearTexture) {
    case VWGT_Glossy:
      ramp(48, -40);
      return fromTop(1, 1.5);
    case VWGT_AltGlossy:
      ramp(48, -40, -0.5, RampEased);
      return fromTop(1, 2);
    case VWGT_BrightGlossy: {
      const double k = Brightness(color);
      ramp(48 * k, -40 * k, 0, RampEased);
      return fromTop(1, 2);
    }
    case VWGT_HardGlossy:
      ramp(72, -48);
      return fromTop(1.1, 1);
    case VWGT_SmoothGlossy:
      ramp3(plus(80), plus(-48), ColorAddBrightness(light, 16), 0, 0.4, 0);
      return v_->SetRadialGradientFocus(cx_, cy_ - r, 2.4 * r, 0, 4.0 / 3, VectorFillPaint);
    case VWGT_MidGlossy: {
      const double curve = (1 - fx_) * (1 - fx_);
      ramp3(plus(-40), plus(40), plus(-40), curve, -curve, RampEased);
      return v_->SetLinearGradient(cx_, cy_ - r, cx_, cy_ + r, VectorFillPaint);
    }
    case VWGT_LinearGlossy:
      ramp(-40, 48, 0.5 - 0.25 * fx_, RampEased);
      return v_->SetLinearGradient(cx_, cy_, cx_, cy_ - r, VectorFillPaint);
    case VWGT_UnderColor:
      ramp3(plus(64), plus(-56), light, 0, 0, RampEased);
      return fromTop(1, 2.6);
    case VWGT_Glass:
      ramp3(plus(64), (plus(-56) & ~Opaque) | 0xD0000000, light, 0, 0, 0);
      return fromTop(1, 2.6);
    case VWGT_Glow: {
      // This is -1 with the pointer straight up, 0 at the sides and 1 straight down, for weights
      // of 210, 230 and 250.
      const double up = std::abs(angle_ * 2 / Pi - 1) - 1;
      image_.SetVectorGradient(BlendColors(color, fill_, std::min(256, 230 + RoundToInt(20 * up))), plus(-40), 0,
                               RampEased, VectorFillPaint);
      const TPointD at = At(angle_, r);
      return v_->SetRadialGradient(at.X, at.Y, r, VectorFillPaint);
    }
    case VWGT_Plain:
      return v_->SetFillColor(color);
    case VWGT_BevelledGlossy:
      ramp3(plus(72), plus(-64), light, 0.2, -0.2, RampExponential);
      return fromTop(1, 2.6);
  }
}

}  // namespace meshlo
