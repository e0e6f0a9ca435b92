/*
 * Draws the pointer along angle_, on the gear or on the cap, as a dot, a line or a hole. The gear
 * step must have set pointerTo_ before; both variants derive a length and an outer end from it and
 * pointerFrom_, and place the shapes by these. Plain lines and dots are drawn by the image
 * functions, holes and shaded lines with gradients of the vector engine.
 */
#include <algorithm>
#include <cmath>

#include "controls/KnobPainter.h"
#include "raster/Kernels.h"
#include "raster/SystemColors.h"

namespace meshlo {

namespace {

constexpr std::uint32_t BothEnds = 0xFF00FF00, OuterEnd = 0xFF000000;

}  // namespace

void TKnobPainter::PaintPointer() {
  // PaintGear uses the same two conditions to choose where pointerTo_ ends. Both places must
  // agree, or the pointer gets the wrong length.
  if (knob_.GearStyle() == VWG_None || HasLook(vwPointerOnCap)) {
    PaintPointerOnCap();
  } else {
    PaintPointerOnGear();
  }
}

void TKnobPainter::PaintPointerDot(double radius, double glow, double at) {
  const TPointD p = At(angle_, at);
  const auto x = float(p.X - 0.5), y = float(p.Y - 0.5);
  if (knob_.PointerStyle == VWP_GlowDot && !Has(wwShowDisabled)) {
    // The glow is added to the colors below it. The mode must be normal again before the dot,
    // which would otherwise be added too.
    image_.SetDrawMode(TDIBPixelMode::pmAdd);
    image_.FillGlowCircleAA(ExchangeRedBlue(fill_), x, y, 0, float(glow), 0.5f, 16);
    image_.SetDrawMode(TDIBPixelMode::pmNormal);
  }
  image_.FillCircleAA(ExchangeRedBlue(fill_), x, y, 0, float(radius), PointerOpacity());
}

TColor32 TKnobPainter::PointerColor() const {
  return HasLook(vwPointerWithGearColor) ? RGBOf(knob_.GearColor()) | Opaque : fill_;
}

void TKnobPainter::PaintHole(double at, double radius, double from, double to) {
  const TPointD p = At(angle_, at);
  image_.SetVectorAlphaGradient(RGBOf(knob_.CapColor()) | Opaque, float(from), float(to), 0, RampEased,
                                VectorFillPaint);
  // The gradient's center lies a third of the radius below the hole's, so its end at 4 / 3 of the
  // radius just touches the upper edge. This shades the hole from bottom to top.
  v_->SetRadialGradient(p.X, p.Y + radius / 3, 4 * radius / 3, VectorFillPaint);
  v_->DrawEllipse(p.X, p.Y, radius, radius);
}

void TKnobPainter::PaintPointerOnGear() {
  // `room` is negative if the cap reaches beyond the pointer's end. `span` is then 0, which leaves
  // out a hole and gives a dot its smallest size.
  const double room = pointerTo_ - pointerFrom_, span = std::max(0.0, room), end = std::max(pointerFrom_, pointerTo_);
  const auto line = [&](double from, double to, double width) {
    Spoke(PointerColor(), angle_, from, to, width, BothEnds, PointerOpacity());
  };
  switch (knob_.PointerStyle) {
    case VWP_Dot:
    case VWP_GlowDot: {
      const double dot = std::clamp(0.2 * span, line_, 1.5 * line_) + 0.5;
      return PaintPointerDot(dot, 4 * dot, pointerFrom_ + span * (knob_.GearStyle() == VWG_Smooth ? 0.6 : 0.5));
    }
    case VWP_ShortLine:
    case VWP_MediumLine:
      return line(pointerFrom_ + 0.35 * room, end - 0.25 * room, 1.5 * line_);
    case VWP_LongLine:
      return line(pointerFrom_, end, 1.5 * line_);
    case VWP_LongLinePellix:
      return line(pointerFrom_, end, 3 * line_ + 0.5);
    case VWP_Hole: {
      const double radius = 0.14 * span * std::exp2(fx_ / 2);
      if (radius > 0) PaintHole(pointerFrom_ + span / 2, radius, 16, -32);
      return;
    }
    default:
      return;
  }
}

/// Draws a line along the pointer. `first` and `last` are the levels by which its ends are brighter than the color.
void TKnobPainter::PaintShadedLine(double from, double to, double width, TColor32 color, double first, double last) {
  if (to <= from) return;
  const TPointD a = At(angle_, from), b = At(angle_, to);
  image_.SetVectorAlphaGradient(color | Opaque, float(first), float(last), 1, 0, VectorLinePaint);
  v_->SetLinearGradient(a.X, a.Y, b.X, b.Y, VectorLinePaint);
  v_->SetLineWidth(width);
  // Only these lines have square ends, so the cap is set back to round afterwards.
  v_->SetLineCap(VectorCapSquare);
  v_->DrawLine(a.X, a.Y, b.X, b.Y);
  v_->SetLineCap(VectorCapRound);
}

void TKnobPainter::PaintCapLine(double room, double end, double width) {
  const TVectorWheelPointerStyle style = knob_.PointerStyle;
  double from = pointerFrom_, opacity = PointerOpacity();
  if (style == VWP_ShortLine || style == VWP_MediumLine) {
    // With pointerFrom_ 0 and room 48, a short line starts at 16 and a medium one just before 7;
    // both end 2 pixels earlier than a long one.
    from += room / (style == VWP_ShortLine ? 3 : 7);
    end -= room / 24;
  }
  std::uint32_t caps = style == VWP_LongestLine ? OuterEnd : BothEnds;
  if (knob_.CapStyle == VWC_SoftBumpDbl) {
    // These factors act on distances from the knob's center, not on the line's length: a start of
    // 9 moves out to 20.
    from /= 0.45;
    end *= 0.96 * knob_.CapSize;
    width *= 1.1;
    opacity *= 0.75;
    caps = 0;
  } else if (knob_.CapStyle == VWC_RetroSquare) {
    width *= 1.3;
    caps = BothEnds;
  }
  Spoke(PointerColor(), angle_, from, end, width, caps, opacity);
}

void TKnobPainter::PaintPointerOnCap() {
  const double room = pointerTo_ - pointerFrom_, span = std::max(0.0, room), end = std::max(pointerFrom_, pointerTo_);
  // This is half the line's width, as Spoke expects, so PaintShadedLine gets twice as much.
  // Callers of Spoke add 0.5 for the soft edge.
  const double width = std::clamp(0.1 * span, 0.8333333 * line_, 1.1666666 * line_);
  switch (knob_.PointerStyle) {
    case VWP_None:
      return;
    case VWP_Dot:
    case VWP_GlowDot: {
      const double dot = std::clamp(span / 16, line_, 3 * line_);
      // Subtracting the dot's own radius keeps its outer edge in place at any size. With
      // pointerFrom_ 0, span 64 and line_ 2, the dot has radius 4, its center is at 55.4 and its
      // edge at 59.4.
      return PaintPointerDot(dot + 0.5, 4 * dot + 0.5, pointerFrom_ + 0.975 * span - 1.5 * line_ - dot);
    }
    case VWP_ShortLine:
    case VWP_MediumLine:
    case VWP_LongLine:
    case VWP_LongestLine:
      return PaintCapLine(room, end, width + 0.5);
    case VWP_BevelledLine:
      return PaintShadedLine(pointerFrom_, end - 2.5 * line_, 2 * width, RGBOf(knob_.CapColor()), -64, 4);
    case VWP_Hole: {
      const double radius = 0.15 * span * std::exp2(fx_ / 2);
      // The hole grows by a factor of about 1.4 when lit, and its center moves inwards to make
      // room.
      if (radius > 0) PaintHole(pointerFrom_ + 0.925 * std::max(0.0, span - radius), radius, -32, -64);
      return;
    }
    case VWP_LongLinePellix: {
      // Takes the knob's own color instead of fill_, so neither the pressed color nor
      // OnAdjustParams changes it. The three pieces join end to end; the first is skipped if
      // pointerFrom_ is 0.
      const TColor32 color = RGBOf(knob_.FillColor());
      const double thick = knob_.Width() / 19.0, from = pointerFrom_;
      PaintShadedLine(0.5 * from, 0.6 * from, thick, color, 64, 128);
      PaintShadedLine(0.6 * from, 0.85 * end, thick, color, 16, 16);
      return PaintShadedLine(0.85 * end, 0.95 * end, thick, color, 4, -22);
    }
  }
}

}  // namespace meshlo
