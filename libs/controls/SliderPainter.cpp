/*
 * Sets up the colors and measurements for one painting of a slider and draws its rail, ruler and
 * pause marks before handing over to the handle. Everything is laid out as for an upright slider.
 * For a horizontal one TurnFrame rotates the vector engine, while the raster helpers Mark and Dot
 * convert their coordinates themselves. Paint fixes the order, which matters because the rail
 * methods change members such as rail_, railShade_, fill_ and the zone in layout_ that later steps
 * read.
 */
#include "controls/SliderPainter.h"

#include <cmath>
#include <numbers>

#include "platform/Numbers.h"
#include "raster/SystemColors.h"

namespace meshlo {

namespace {

constexpr double Pi = std::numbers::pi;

}  // namespace

TSliderPainter::TSliderPainter(TVectorSlider& slider, TDIB& image)
    : slider_(slider),
      image_(image),
      v_(image.GetVectorEngine()),
      metrics_(slider.DispMetrics()),
      upright_(slider.Upright()),
      line_(metrics_.LineWidthF),
      thin_(metrics_.ThinLineWidthF),
      half_(metrics_.ThinLineWidth % 2 == 0 ? 0.5 : 0),
      fx_(slider.FXLevel()),
      layout_(slider.GetLayout()) {
  const TSliderLayout& l = layout_;
  // Half of the growth goes to each side. From a size of 4 to a pressed size of 8, fx_ at 0.5
  // gives 1 per side and a rail 6 wide.
  const double wider = (slider.RailPressedSize - slider.RailSize) * fx_ / 2;
  rail_ = {l.RailLeft - wider, l.RailTop - half_, l.RailRight + wider, l.RailBottom - half_};
  railColor_ = RGBOf(slider.RailColor()) | Opaque;
  railShade_ = ShiftByLuminance(railColor_, -80);

  const int lit = RoundToInt(fx_ * 256);
  fill_ = RGBOf(slider.FillColor()) | Opaque;
  if (slider.Has(wwShowDisabled)) fill_ = ColorAddBrightness(fill_, -96);
  // While the value rests at a pause, the pressed color is left out unless pauses are off. It is
  // mixed in after the dimming for a disabled slider.
  if (slider.FillPressedColor() != clNone && (!slider.ValueIsAtPause() || slider.PausesOff()))
    fill_ = BlendColors(RGBOf(slider.FillPressedColor()), fill_, lit) | Opaque;
  const auto [from, to] = slider.GetFillRange(l, slider.DisplayPos());
  fillFrom_ = from;
  fillTo_ = to;
  shadow_ = l.Shadow;

  handleColor_ = RGBOf(slider.HandleColor()) | Opaque;
  if (slider.HandlePressedColor() != clNone)
    handleColor_ = BlendColors(RGBOf(slider.HandlePressedColor()), handleColor_, lit) | Opaque;
  const auto c = static_cast<TColor>(handleColor_);
  // Weighted brightness of the handle, used to scale its light and shade. Black gives 0, a middle
  // gray of 128 gives 0.9 and white just under 1.8. It has to follow the blend above to match the
  // pressed color.
  lum_ = (GetRValue(c) * 0.299 + GetGValue(c) * 0.587 + GetBValue(c) * 0.114) / 256 * 1.8;
}

void TSliderPainter::Paint() {
  if (!v_) return;
  TParams_VectorSlider params{fill_, float(fillFrom_), float(fillTo_), float(shadow_)};
  slider_.OnAdjustParams(&slider_, params);
  fill_ = params.FillColor | Opaque;
  // The half pixel comes off only after the event, so handlers see and set the plain positions.
  fillFrom_ = params.FillStart - half_;
  fillTo_ = params.FillEnd - half_;
  shadow_ = params.ShadowSize;

  v_->ResetState();
  v_->NoLine();
  TurnFrame();
  // Has to precede the ruler and pauses: a gauge widens rail_, a slot lightens railShade_ and
  // narrows the zone, and a line rail may get a new fill_ from its event.
  PaintRail();
  if (slider_.RulerStyle != VSRU_None) PaintRuler();
  if (slider_.GetPauseMarkMode() == TMarks::Shown) PaintPauses();
  image_.ResetVectorPath();
  // With an empty range there is no position to show, so the handle is left out.
  if (slider_.Max() > slider_.Min()) PaintHandle();
  v_->ResetState();
}

// --- Shapes

void TSliderPainter::TurnFrame() {
  const auto width = static_cast<float>(slider_.Width());
  if (!upright_) image_.VectorRotateAbout(0, width, float(Pi / 2), 0, -width);
}

void TSliderPainter::FillRect(double left, double top, double right, double bottom, TColor32 color) {
  v_->SetFillColor(color);
  v_->FillRectangle(left, top, right, bottom);
}

// The raster image knows nothing of the turned frame and expects red and blue swapped, so both are
// converted here.
void TSliderPainter::Mark(const TRectD& rect, TColor32 color, int alpha) {
  const TRectD r = slider_.FrameToControl(rect);
  image_.FillRectF({float(r.Left), float(r.Top), float(r.Right), float(r.Bottom)}, ExchangeRedBlue(color), alpha);
}

void TSliderPainter::Dot(double x, double y, double radius, TColor32 color) {
  // The top of the frame becomes the right end of a horizontal slider. With a width of 200, y = 10
  // lands at 189; the 1 is there because positions count from pixel centers.
  const double across = upright_ ? x : slider_.Width() - 1 - y, down = upright_ ? y : x;
  image_.FillCircleAA(ExchangeRedBlue(color), float(across), float(down), 0, float(radius), 1);
}

// The ends curve beyond the rectangle by half of bulge, since a quadratic curve gets halfway to
// its control point. The middle comes from rail_, so the rectangle must share its center line.
void TSliderPainter::Capsule(const TRectD& r, double bulge) {
  const double middle = (rail_.Left + rail_.Right) / 2;
  v_->BeginPath();
  v_->MoveTo(r.Left, r.Top);
  v_->QuadTo(middle, r.Top - bulge, r.Right, r.Top);
  v_->LineTo(r.Right, r.Bottom);
  v_->QuadTo(middle, r.Bottom + bulge, r.Left, r.Bottom);
  v_->ClosePath();
  v_->DrawPath(VectorFillPath);
}

// Also keeps the shape for PaintReflection. An empty range paints nothing and leaves the stored
// values as they were.
void TSliderPainter::FillCapsule(const TRectD& r, double bulge) {
  if (r.Top >= r.Bottom) return;
  v_->SetFillColor(fill_);
  Capsule(r, bulge);
  filled_ = r;
  fillBulge_ = bulge;
}

// --- Rail

void TSliderPainter::PaintRail() {
  switch (slider_.RailStyle) {
    case VSR_None:
      return;
    case VSR_Line:
      return PaintLineRail();
    case VSR_Carved:
      return PaintSlot();
    default:
      return PaintGauge();
  }
}

void TSliderPainter::PaintLineRail() {
  const double bulge = std::min(std::nearbyint((rail_.Right - rail_.Left) / 2), 4 * line_);
  v_->SetFillColor(railShade_);
  Capsule(rail_, bulge);
  if (!HasLook(vwFillRail)) return;
  TRectD part{rail_.Left, fillFrom_, rail_.Right, fillTo_};
  if (slider_.OnAdjustFilling) {
    auto color = static_cast<TColor>(fill_ & NoAlpha);
    TColor pressed = slider_.FillPressedColor();
    // The handler gets whole pixels, so fractions are cut off. Only the color, top and bottom are
    // taken back; changes to the sides or the pressed color have no effect.
    TRect rect{int(part.Left), int(part.Top), int(part.Right), int(part.Bottom)};
    slider_.OnAdjustFilling(&slider_, color, pressed, rect);
    fill_ = RGBOf(color) | Opaque;
    part.Top = rect.Top;
    part.Bottom = rect.Bottom;
  }
  FillCapsule(part, bulge);
}

void TSliderPainter::PaintGauge() {
  const TVectorSliderRailStyle style = slider_.RailStyle;
  const double outline = line_ * slider_.RailOutline, half = (rail_.Right - rail_.Left) / 2;
  const TRectD inner = rail_;
  // The outline is a larger shape painted underneath the inner one. Storing it in rail_ makes the
  // ruler keep its distance from the outline too.
  rail_ = {rail_.Left - outline, rail_.Top - outline, rail_.Right + outline, rail_.Bottom + outline};
  v_->SetFillColor(style == VSR_GaugeDarkCenterAlt ? ShiftByLuminance(railShade_, -160) : railShade_);
  if (style == VSR_Gauge) {
    // The ends reach out by at least half the rail's width. With a HandleSize of 40 and a rail 6
    // wide that is max(6, 3) = 6.
    const double end = std::max(std::nearbyint(slider_.HandleSize() * 0.15), half);
    v_->FillRoundedRect(rail_.Left, rail_.Top - end, rail_.Right, rail_.Bottom + end, half + outline);
  } else {
    Capsule(rail_, line_);
  }
  if (inner.Right <= inner.Left) return;
  const int darker = style == VSR_GaugeDarkCenter ? -255 : style == VSR_GaugeDarkCenterAlt ? -170 : -32;
  v_->SetFillColor(ShiftByLuminance(railColor_, darker));
  Capsule(inner, line_);
  if (HasLook(vwFillRail)) FillCapsule({inner.Left, fillFrom_, inner.Right, fillTo_}, line_);
}

void TSliderPainter::PaintSlot() {
  const double margin = std::nearbyint(layout_.Across * 0.15), bulge = 2 * line_;
  v_->SetFillColor(railShade_);
  // Adding half_ undoes the shift made in the constructor.
  v_->FillRoundedRect(0, rail_.Top + half_ + layout_.HandleTop - margin, layout_.Across,
                      rail_.Bottom + half_ + layout_.HandleBottom - 1 + margin, margin);
  // The slot lies on the plate just painted in the old shade, so it needs a lighter one, which
  // ruler and pauses then use as well.
  railShade_ = ShiftByLuminance(railShade_, 120);
  v_->SetFillColor(railShade_);
  Capsule(rail_, bulge);
  if (HasLook(vwFillRail)) FillCapsule({rail_.Left, fillFrom_, rail_.Right, fillTo_}, bulge);
  // Keeps the marks away from the edges of the plate.
  layout_.ZoneLeft += 3 * line_;
  layout_.ZoneRight -= 3 * line_;
}

// --- Pauses

void TSliderPainter::PaintPauses() {
  const TVectorSliderPauseStepStyle style = slider_.PauseStepStyle;
  const auto scaled = [&](float length) { return metrics_.ScaleFloor(length); };
  const double left = layout_.ZoneLeft, right = layout_.ZoneRight, gap = scaled(1);
  for (const int pause : slider_.Pauses()) {
    // Pauses outside the slider's range are drawn at its nearest end.
    const double place = slider_.Snapped(layout_.At(std::clamp(slider_.PosOf(pause), 0.0, 1.0)), vwSnapRuler) - half_;
    const bool lit = pause == slider_.Value() && !slider_.Has(wwShowDisabled);
    const TColor32 color = lit ? fill_ : railShade_;
    for (const bool second : {false, true}) {
      // A RulerPan of 0 marks both sides, a negative one only the second and a positive one only
      // the first.
      if (second ? slider_.RulerPan > 0 : slider_.RulerPan < 0) continue;
      const double middle = place + 0.5;  // the middle of its row of pixels
      switch (style) {
        case VSPS_Dot: {
          const double size = scaled(3), radius = size / 2 + 0.5, out = radius - size - gap;
          const double x = second ? std::min(right - out, right - radius) : std::max(left + out - 1, radius);
          Dot(x, place, radius, color);
          break;
        }
        case VSPS_Bar:
        case VSPS_Ruler: {
          const double width = scaled(style == VSPS_Bar ? 1 : 2);
          const double length = style == VSPS_Bar ? metrics_.ScaleFloat(2.5f) : thin_ / 2;
          const double x = second ? right + gap : left - gap - width;
          Mark({x, middle - length, x + width, middle + length}, color);
          break;
        }
        default: {
          // Half an ellipse, open towards the rail.
          const double radius = (scaled(5) - line_) / 2, in = line_ / 2 + radius - scaled(3);
          v_->SetLineWidth(line_);
          v_->SetLineColor(color);
          v_->DrawArc(second ? right - in : left + in, middle, radius, 1.5 * radius, second ? 1.5 * Pi : Pi / 2, Pi);
          v_->NoLine();
        }
      }
    }
  }
}

// --- Ruler

void TSliderPainter::PaintRuler() {
  const TVectorSliderRulerStyle style = slider_.RulerStyle;
  const double gap = 2 * line_;
  // Length is signed and points away from the rail. With the rail at 20, a gap of 2 and the zone
  // starting at 4, the left side starts at 18 with a length of -14.
  TRulerSide sides[2] = {{rail_.Left - gap, -(rail_.Left - gap - layout_.ZoneLeft)},
                         {rail_.Right + gap, layout_.ZoneRight - rail_.Right - gap}};
  // Must be worked out before the swap below, which reverses the signs. A side without room is
  // skipped.
  const bool drawn[2] = {sides[0].Length<0, sides[1].Length> 0};
  const bool inwards = style == VSRU_RulerIn || style == VSRU_InterFillIn;
  if (inwards) sides[0] = {layout_.ZoneLeft, -sides[0].Length}, sides[1] = {layout_.ZoneRight, -sides[1].Length};
  const double small = style == VSRU_Transparent ? 1 : inwards ? 0.5 : 2.0 / 3;

  double from = 1, to = 0;  // the range in which marks are lit
  if (HasLook(vwFillRuler)) {
    // Uses the target position, not the displayed one, so marks can light up before the handle
    // gets there.
    const auto range = slider_.GetFillRange(layout_, slider_.TargetPos());
    from = range.From;
    to = range.To - 1;
  } else if (slider_.PauseStepStyle == VSPS_InRuler && !slider_.PausesOff() && slider_.ValueIsAtPause()) {
    from = to = layout_.At(slider_.TargetPos());
  }
  constexpr double tolerance = 0.01;
  for (int i = 0; i < 2; ++i) {
    if (!drawn[i]) continue;
    const TRulerSide& side = sides[i];
    for (const TRulerStep& mark : slider_.RulerMarks()) {
      double y = layout_.At(mark.Position);
      const bool big = mark.Length < 0;
      const bool lit = from <= to && slider_.Snapped(y, vwSnapRuler) >= from - tolerance && y <= to + tolerance + 0.5;
      y = slider_.Snapped(y, vwSnapRuler) - (thin_ - 1) / 2 - half_;
      // A negative mark length only flags a big mark, which gets the full length; others are
      // shortened by small.
      const double end = side.From + std::abs(mark.Length) * (big ? 1 : small) * side.Length;
      Mark({std::min(side.From, end), y, std::max(side.From, end), y + thin_}, lit ? fill_ : railShade_,
           style == VSRU_Transparent && !big ? 96 : 256);
    }
    if (style == VSRU_InterFillIn || style == VSRU_InterFill) PaintRulerBands(side, small);
  }
}

/// Fills the areas between the marks, up to the line that joins their ends.
void TSliderPainter::PaintRulerBands(const TRulerSide& side, double part) {
  v_->SetFillColor((railShade_ & NoAlpha) | 0x38000000);
  const auto& marks = slider_.RulerMarks();
  double lastEnd = 0, lastTop = 0;
  for (std::size_t i = 0; i < marks.size(); ++i) {
    const double y = slider_.Snapped(layout_.At(marks[i].Position), vwSnapRuler) - (thin_ - 1) / 2 - half_;
    const double end = side.From + std::abs(marks[i].Length) * part * side.Length;
    const double top = y + thin_ + line_;
    if (i > 0 && top < lastTop) {
      // Shifts the corners along the line that joins the mark ends. With thin_ and line_ at 1,
      // marks at 50 and 40 ending at 20 and 10 give a band from 42 to 49 and a slant of 10 / 10 *
      // 1.5 = 1.5, so its corners are at 11.5 and 18.5.
      const double slant = (lastEnd - end) / (3 * line_ + (lastTop - top)) * 1.5 * line_;
      v_->BeginPath();
      v_->MoveTo(end + slant, top);
      v_->LineTo(side.From, top);
      v_->LineTo(side.From, lastTop);
      v_->LineTo(lastEnd - slant, lastTop);
      v_->ClosePath();
      v_->DrawPath(VectorFillPath);
    }
    lastEnd = end;
    lastTop = y - line_;
  }
}

}  // namespace meshlo
