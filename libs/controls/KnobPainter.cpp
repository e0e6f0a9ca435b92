/*
 * Holds the state shared by the layers of one painting, runs these layers in order and provides
 * the shapes they are built from. Colors are settled before the first layer. Later steps read
 * radii that earlier ones leave behind, so the order of calls in Paint can't be changed freely.
 * The covered area starts as the knob's own rectangle and only grows as the steps report what they
 * may draw.
 */
#include "controls/KnobPainter.h"

#include <cmath>

#include "platform/Numbers.h"
#include "raster/SystemColors.h"

namespace meshlo {

// The knob is centered horizontally but sits at the top: a control of 100 by 140 pixels gets
// radius 50 and center (50, 50).
TKnobPainter::TKnobPainter(TVectorWheel& knob, TDIB& image)
    : knob_(knob),
      image_(image),
      v_(image.GetVectorEngine()),
      metrics_(knob.DispMetrics()),
      line_(metrics_.LineWidthF),
      thin_(metrics_.ThinLineWidthF),
      spoke_(0.75 * std::max(1.0f, metrics_.Scale / 2)),
      fx_(knob.FXLevel()),
      radius_(std::min(knob.Width(), knob.Height()) / 2.0),
      cx_(knob.Width() / 2.0),
      cy_(radius_),
      angle_(knob.AngleOf(knob.DisplayPos())),
      extent_(GetLocalRect(&knob)) {
  const auto lit = [&](TColor color, TColor pressed) {
    const TColor32 plain = RGBOf(color);
    return (pressed == clNone ? plain : BlendColors(RGBOf(pressed), plain, RoundToInt(fx_ * 256))) | Opaque;
  };
  rail_ = RGBOf(knob.RailColor()) | Opaque;
  railShade_ = ShiftByLuminance(rail_, -80);
  cap_ = lit(knob.CapColor(), knob.CapPressedColor());
  // On an active pause the fill keeps its plain color even while the knob is lit.
  const bool rests = knob.ValueIsAtPause() && !knob.PausesOff();
  fill_ = lit(knob.FillColor(), rests ? clNone : knob.FillPressedColor());
}

void TKnobPainter::Paint() {
  // After this exit the extent is still the knob's own rectangle.
  if (!v_ || radius_ < 1) return;
  TParams_VectorWheel params{fill_};
  knob_.OnAdjustParams(&knob_, params);
  fill_ = params.FillColor | Opaque;
  v_->ResetState();
  if (knob_.GetPauseMarkMode() != TMarks::None) PaintPauses();
  PaintRail();
  PaintGear();
  PaintCap();
  PaintPointer();
  v_->ResetState();
}

// --- Shapes

TPointD TKnobPainter::At(double angle, double radius) const {
  // Angles grow counterclockwise from the right. The sine is subtracted because y grows downwards,
  // so Pi / 2 points up.
  return {cx_ + radius * std::cos(angle), cy_ - radius * std::sin(angle)};
}

void TKnobPainter::Fill(TColor32 color) {
  v_->SetFillColor(color);
  v_->DrawPath(VectorFillPath);
}

void TKnobPainter::Ring(TColor32 color, double inner, double outer, double opacity) {
  // Unlike the vector engine, the image functions get red and blue exchanged and coordinates
  // shifted by half a pixel. Callers may pass a negative inner radius, which gives a full disc.
  image_.FillCircleAA(ExchangeRedBlue(color), float(cx_ - 0.5), float(cy_ - 0.5), float(std::max(0.0, inner)),
                      float(outer), float(opacity));
}

void TKnobPainter::Spoke(TColor32 color, double angle, double from, double to, double width, std::uint32_t caps,
                         double opacity) {
  const TPointD a = At(angle, from), b = At(angle, to);
  image_.DrawLineAA(ExchangeRedBlue(color), caps, float(a.X - 0.5), float(a.Y - 0.5), float(b.X - 0.5),
                    float(b.Y - 0.5), float(width), float(opacity));
}

void TKnobPainter::Sector(double from, double to, double radius) {
  v_->BeginPath();
  // An arc needs two distinct end points, so a full turn is added as an ellipse.
  if (std::abs(from - to) >= 2 * Pi) return v_->AddEllipse(cx_, cy_, radius, radius, 0);
  MoveTo(At(from, radius));
  ArcTo(radius, std::abs(from - to) > Pi, to < from, At(to, radius));
  v_->LineTo(cx_, cy_);
  v_->ClosePath();
}

void TKnobPainter::Cover(double left, double top, double right, double bottom) {
  // Rounds outwards on all sides: a left of -1.2 becomes -2, and a right of 10.3 becomes 11.
  extent_ = Union(extent_, {-RoundUpToInt(-left), -RoundUpToInt(-top), RoundUpToInt(right), RoundUpToInt(bottom)});
}

double TKnobPainter::Brightness(TColor32 color) {
  const auto rgb = static_cast<TColor>(color);
  return (GetRValue(rgb) * 0.299 + GetGValue(rgb) * 0.587 + GetBValue(rgb) * 0.114) / 256 / 0.27;
}

// --- Pauses

void TKnobPainter::PaintPauses() {
  const double around = radius_ + 2 * line_, tenth = 0.1 * radius_, mark = spoke_ + 0.5;
  double size = 0;
  switch (knob_.PauseStepStyle) {
    case VWPS_Dot:
      // With spoke_ 0.75 and line_ 1, a radius of 10 gives 1.5, 40 gives 4, and 80 is limited to
      // 5.
      size = 2 * spoke_ > tenth ? 2 * spoke_ : std::min(tenth, 5 * line_);
      break;
    case VWPS_Arc:
      size = 2 * spoke_;
      break;
    case VWPS_Arrow:
      size = tenth;
      break;
    case VWPS_Ruler:
      size = 2 * line_ + mark;
      break;
    default:
      return;
  }
  // Covered even if the marks are not shown at the moment, so the extent doesn't change when they
  // appear.
  CoverAround(radius_ + 2 * line_ + size + 1);
  if (knob_.GetPauseMarkMode() != TMarks::Shown) return;

  for (const int pause : knob_.Pauses()) {
    const double angle = knob_.AngleOf(knob_.PosOf(pause));
    const TColor32 color = pause == knob_.Value() ? LitColor() : railShade_;
    switch (knob_.PauseStepStyle) {
      case VWPS_Dot: {
        const double dot = size / 2 + 0.5;
        // The extra 0.5 in the radius is for the soft edge and is left out of the position, so the
        // dot begins at `around`.
        const TPointD at = At(angle, around + dot - 0.5);
        image_.FillCircleAA(ExchangeRedBlue(color), float(at.X - 0.5), float(at.Y - 0.5), 0, float(dot), 1);
        break;
      }
      case VWPS_Arc:
        v_->SetLineWidth(size);
        v_->SetLineColor(color);
        v_->BeginPath();
        MoveTo(At(angle - 0.05, around + size / 2));
        ArcTo(around + size / 2, false, false, At(angle + 0.05, around + size / 2));
        v_->DrawPath(VectorStrokePath);
        break;
      case VWPS_Arrow:
        v_->BeginPath();
        MoveTo(At(angle, around + tenth));
        LineTo(At(angle - 0.1, around));
        ArcTo(around, false, false, At(angle + 0.1, around));
        v_->ClosePath();
        Fill(color);
        break;
      default:
        Spoke(color, angle, around + mark - 0.5, around + size - mark + 0.5, mark);
    }
  }
}

}  // namespace meshlo
