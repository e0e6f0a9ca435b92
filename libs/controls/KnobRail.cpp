/*
 * Paints the scale around a knob, as a ruler, gauge or line, and sets the radii of the knob and
 * its gear to fit. PaintRail chooses by RailStyle and shrinks knobRadius_ first, because
 * gearRadius_ is derived from it and the ruler geometry in turn starts from gearRadius_. The ruler
 * painters place marks or sections by angle and ask LitMarks which of them to highlight. The gauge
 * puts its fill over the rail, with an optional ghost sector from a handler in between.
 */
#include <cmath>

#include "controls/KnobPainter.h"
#include "raster/Kernels.h"
#include "raster/SystemColors.h"

namespace meshlo {

void TKnobPainter::PaintRail() {
  knobRadius_ = radius_;
  // Reads knobRadius_ when it is called, so a branch has to settle that radius first.
  const auto gear = [&] { gearRadius_ = std::nearbyint(knobRadius_ * knob_.GearSize); };
  switch (knob_.RailStyle) {
    case VWR_None:
      return gear();
    case VWR_RulerIn:
    case VWR_RulerOut:
    case VWR_InterFillIn:
    case VWR_InterFill:
    case VWR_RulerInPellix:
    case VWR_SolidRulerIn:
    case VWR_SolidRulerOut: {
      const double limit = std::nearbyint(radius_ * 14 / 15);
      // With line_ 1, radius_ 60 has the limit 56 and takes 58, while radius_ 30 takes its limit
      // 28. For radius_ 5 the limit rounds up to 5 and is cut to 4.
      knobRadius_ = radius_ - 2 * line_ > limit ? radius_ - 2 * line_ : std::min(limit, radius_ - 1);
      gear();
      const bool solid = knob_.RailStyle == VWR_SolidRulerIn || knob_.RailStyle == VWR_SolidRulerOut;
      return solid ? PaintSolidRuler() : PaintRuler();
    }
    case VWR_Gauge:
    case VWR_FlatGauge:
      knobRadius_ = radius_ - thin_;
      gear();
      PaintGauge();
      return LimitGear();
    case VWR_Line:
    case VWR_LineStartEnd:
      return PaintLine();
  }
}

double TKnobPainter::RulerInside(double radius) const {
  // Dents leave space for marks to start further in: gearRadius_ 30 and DentSize 0.2 give radius -
  // 3 + 1.
  const bool dents = knob_.GearStyle() == VWG_Smooth || knob_.GearStyle() == VWG_Cog;
  return dents ? radius - gearRadius_ * knob_.DentSize / 2 + 1 : radius;
}

/// Returns the range of angles in which marks are lit, from the smaller to the larger one. If there is none, From is
/// greater than To.
TVectorWheel::TArc TKnobPainter::LitMarks(bool pauses) const {
  constexpr double tolerance = 1e-4;
  const double pos = knob_.TargetPos();
  if (HasLook(vwFillRuler)) {
    const auto [a, b] = knob_.GetFillAngles(pos, 0);
    // The fill angles can come in either order. The tolerance keeps marks exactly at an end inside
    // the range despite rounding.
    return {std::min(a, b) - tolerance, std::max(a, b) + tolerance};
  }
  if (pauses && knob_.PauseStepStyle == VWPS_InRuler && !knob_.PausesOff() && knob_.ValueIsAtPause())
    return {knob_.AngleOf(pos) - tolerance, knob_.AngleOf(pos) + tolerance};
  return {1, -1};
}

void TKnobPainter::PaintRuler() {
  const double width = line_ / 2 + spoke_, outside = radius_ - width + 0.5;
  // The cap at outside keeps room from turning negative when a large gear leaves no space.
  const double inside = std::min(outside, RulerInside(1.5 * line_ + gearRadius_ + width - 0.5));
  const double room = outside - inside;
  const TVectorWheelRailStyle style = knob_.RailStyle;
  // Lengths are added to Start, so these marks grow outwards. With room 10 and width 1 the two
  // lengths are 10 and 10 - 4 - 1.2 = 4.8.
  TRuler ruler{inside, room, std::max(inside, outside - 0.4 * room - 1.2 * width) - inside, width};
  if (style != VWR_RulerOut && style != VWR_InterFill) {
    // Here marks start at the outer edge and have negative lengths: -10 and -6 for the same
    // numbers.
    ruler = {outside, -room, std::max(inside, outside - room / 2 - width) - outside, width};
    if (style == VWR_RulerInPellix) ruler.Big = std::min(0.0, ruler.Big + 2);
    // The big marks extend into the gear.
    if (style == VWR_RulerIn) ruler.Big = (knob_.CapStyle == VWC_GearGlass ? 1 : 2) * gearRadius_ / 3 - outside;
  }
  if (style == VWR_InterFillIn || style == VWR_InterFill) PaintRulerBands(ruler);

  const auto [from, to] = LitMarks(true);
  const auto& marks = knob_.RulerMarks();
  const bool circle = knob_.StartAngle == knob_.EndAngle;  // the last mark is also the first
  // Adding circle to i, instead of subtracting it from size(), keeps an empty list from wrapping
  // around to a huge count.
  for (std::size_t i = 0; i + circle < marks.size(); ++i) {
    const double angle = knob_.AngleOf(marks[i].Position), length = marks[i].Length;
    const bool lit = angle >= from && angle <= to;
    Spoke(lit ? LitColor() : railShade_, angle, ruler.Start,
          ruler.Start + std::abs(length) * (length < 0 ? ruler.Big : ruler.Small), width);
  }
  // The face comes last because it replaces both radii, and the ruler was computed from the old
  // ones.
  if (style == VWR_RulerInPellix) PaintPellixFace();
}

void TKnobPainter::PaintRulerBands(const TRuler& ruler) {
  // gap is a distance. Dividing it by a radius gives an angle, so the space beside a mark is about
  // equally wide at both ends of a band.
  const double gap = line_ * 2 / 3 + ruler.Width, third = ruler.Width / 3, inner = ruler.Start - third;
  const auto& marks = knob_.RulerMarks();
  const auto edge = [&](const TRulerStep& mark) { return std::abs(mark.Length) * ruler.Small + ruler.Start + third; };
  for (std::size_t i = 1; i < marks.size(); ++i) {
    const double a = knob_.AngleOf(marks[i - 1].Position), b = knob_.AngleOf(marks[i].Position);
    const double ra = edge(marks[i - 1]), rb = edge(marks[i]);
    // Angles fall from mark to mark, so a - b is the width of the section. It must exceed both
    // gaps at the smallest radius: with gap 3 and radius 20, more than 0.3.
    if (ra < 1 || rb < 1 || inner < 1 || a - b <= 2 * gap / std::min({ra, rb, inner})) continue;
    const bool large = a - b > Pi;
    v_->BeginPath();
    MoveTo(At(a - gap / ruler.Start, inner));
    LineTo(At(a - gap / ra, ra));
    ArcTo((ra + rb) / 2, large, true, At(b + gap / rb, rb));
    LineTo(At(b + gap / ruler.Start, inner));
    ArcTo(inner, large, false, At(a - gap / ruler.Start, inner));
    v_->ClosePath();
    Fill((railShade_ & ~Opaque) | 0x38000000);
  }
}

void TKnobPainter::PaintPellixFace() {
  knobRadius_ = radius_ - thin_;
  gearRadius_ = std::nearbyint(knobRadius_ * knob_.GearSize);
  const TColor ring = knob_.RailRingColor() == clNone ? knob_.RailColor() : knob_.RailRingColor();
  image_.SetVectorAlphaGradient(RGBOf(ring) | Opaque, 60, 0, 0, RampEased, VectorFillPaint);
  v_->SetRadialGradientFocus(cx_, cy_ + knobRadius_, 2 * knobRadius_, 0, 1.5, VectorFillPaint);
  v_->BeginPath();
  v_->AddEllipse(cx_, cy_, 0.9 * knobRadius_, 0.9 * knobRadius_, 0);
  v_->DrawPath(VectorFillPath);
  LimitGear();
}

void TKnobPainter::PaintSolidRuler() {
  const double inside = std::min(radius_, RulerInside(2.5 * line_ + gearRadius_)), room = radius_ - inside;
  const bool outwards = knob_.RailStyle == VWR_SolidRulerOut;
  // With room 9, marks of length -1 and 1 put the edge 9 and 6 beyond inside if outwards,
  // otherwise 0 and 9.
  const double big = outwards ? room : 0, small = outwards ? room * 2 / 3 : room, gap = line_ * 2 / 3;
  const auto [from, to] = LitMarks(false);
  const auto& marks = knob_.RulerMarks();
  const auto edge = [&](const TRulerStep& mark) {
    return inside + std::abs(mark.Length) * (mark.Length < 0 ? big : small);
  };
  // inside is a divisor below and the smallest radius in use, so this test covers ra and rb too.
  if (inside < 1) return;
  for (std::size_t i = 1; i < marks.size(); ++i) {
    const double a = knob_.AngleOf(marks[i - 1].Position), b = knob_.AngleOf(marks[i].Position);
    const double ra = edge(marks[i - 1]), rb = edge(marks[i]);
    if (a - b <= 2 * gap / inside) continue;
    v_->BeginPath();
    MoveTo(At(a - gap / inside, inside));
    LineTo(At(a - gap / ra, ra));
    ArcTo((ra + rb) / 2, a - b > Pi, true, At(b + gap / rb, rb));
    LineTo(At(b + gap / inside, inside));
    ArcTo(inside, a - b > Pi, false, At(a - gap / inside, inside));
    v_->ClosePath();
    // An overlap with the range is enough. The empty range 1 to -1 needs from < to: a section from
    // 1.5 down to -1.5 would pass the other two tests.
    const bool lit = from < to && a > from && b < to;
    Fill(lit ? LitColor() : railShade_);
  }
}

void TKnobPainter::PaintGauge() {
  const bool flat = knob_.RailStyle == VWR_FlatGauge;
  const double gap = double(knob_.EndAngle) - knob_.StartAngle, r = knobRadius_;
  if (flat && gap == 0) {
    // The ring reaches under the disc that follows, so that their soft edges leave no seam.
    Ring(railShade_, r + 0.5 - SeamOverlap, r + thin_ + 0.5);
    Disc(rail_, r + 0.5);
  } else {
    Sector(knob_.StartAngle, knob_.EndAngle - 2 * Pi, r);
    if (gap > Pi / 5) {
      v_->SetStrokeWidths(thin_, thin_ + SeamOverlap);
      v_->SetLineColor(railShade_);
      v_->DrawPath(VectorStrokePath);
    } else {
      // A narrow opening gets no outline of its own: the shade starts at the centre and fills it.
      Ring(railShade_, gap == 0 ? r + 0.5 - SeamOverlap : 0, r + thin_ + 0.5);
    }
    if (flat) {
      v_->SetFillColor(rail_);
    } else {
      image_.SetVectorAlphaGradient(rail_, 0, -12, 0, RampEased, VectorFillPaint);
      v_->SetRadialGradientFocus(cx_, cy_ + r, 2 * r, 0, 1.5, VectorFillPaint);
    }
    v_->DrawPath(VectorFillPath);
  }
  PaintGhost();
  const auto [from, to] = knob_.GetFillAngles(knob_.DisplayPos(), 3 * Pi / 40);
  if (from == to) return;
  Sector(from, to, r);
  Fill(Has(wwShowDisabled) ? (fill_ & ~Opaque) | 0x60000000 : fill_);
}

void TKnobPainter::PaintGhost() {
  if (!knob_.OnGhostVectorCircle) return;
  TColor color = knob_.FillColor();
  // from and to start out equal, so there is no ghost sector unless the handler changes them.
  float from = knob_.StartAngle, to = from, pointer = static_cast<float>(angle_);
  knob_.OnGhostVectorCircle(&knob_, color, from, to, pointer);
  // Comparing as float keeps an untouched pointer from overwriting angle_ with a rounded value.
  if (pointer != static_cast<float>(angle_)) angle_ = pointer;
  if (from == to) return;
  Sector(from, to, knobRadius_);
  Fill((RGBOf(color) & ~Opaque) | 0x20000000);
}

void TKnobPainter::PaintLine() {
  // With line_ 1, radius_ 50 gives min(2.5, 2) = 2, and radius_ 15 gives 1 because 0.75 is too
  // thin.
  const double width = 0.05 * radius_ >= 1 ? std::nearbyint(std::min(0.05 * radius_, 2 * line_)) : 1;
  knobRadius_ = radius_ - width;
  gearRadius_ = std::nearbyint(knobRadius_ * knob_.GearSize);
  LimitGear();
  if (knob_.StartAngle == knob_.EndAngle) return Ring(railShade_, radius_ + 0.5 - width, radius_ + 0.5);
  // r is the middle of the stroke, which thus fills the space between knobRadius_ and radius_.
  const double r = knobRadius_ + width / 2, end = r + 5 * line_;
  const bool ends = knob_.RailStyle == VWR_LineStartEnd;
  v_->SetLineWidth(width);
  v_->SetLineColor(railShade_);
  v_->BeginPath();
  if (ends) {
    MoveTo(At(knob_.StartAngle, end));
    LineTo(At(knob_.StartAngle, r));
  } else {
    MoveTo(At(knob_.StartAngle, r));
  }
  ArcTo(r, knob_.Span() > Pi, true, At(knob_.EndAngle, r));
  if (ends) {
    LineTo(At(knob_.EndAngle, end));
    CoverAround(end + width);
  }
  v_->DrawPath(VectorStrokePath);
}

}  // namespace meshlo
