/*
 * Runs a knob control: sets its colors, turns mouse points into values and tracks the area it
 * covers. A position from 0 to 1 becomes an angle through AngleOf, and ValueAtPoint goes the
 * opposite way. TKnobPainter does the drawing; PaintBackground runs it on the canvas, and
 * UpdateExtent runs it just to measure. The result is kept in extent_, which GetRepaintRect
 * returns, so a change of the outline has to go through UpdateExtent.
 */
#include "controls/VectorWheel.h"

#include <cmath>

#include "controls/KnobPainter.h"
#include "platform/Numbers.h"
#include "raster/ScratchImages.h"
#include "raster/SystemColors.h"
#include "runtime/Scope.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TVectorWheel)

namespace {

constexpr double Pi = std::numbers::pi;
constexpr TColor32 Opaque = 0xFF000000;

}  // namespace

void TVectorWheel::Create(TComponent* owner) {
  Super::Create(owner);
  SetTransparent(true);
  SetBodyColor(0x4D483F);
  extent_ = GetLocalRect(this);
}

void TVectorWheel::Dispatch(TMessage& message) {
  Super::Dispatch(message);
  if (message.Msg == CM_PARENTCOLORCHANGED && HasLook(vwAutoGearOutColor)) UpdateAutoOutline();
  // Narrows a hit to the round shape. Subtracting HotSides stretches the circle into a rounded
  // rectangle. For a 41 by 41 knob without hot sides, the corner is 28.3 pixels from the center,
  // more than 20 + 1, so it misses.
  if (message.Msg == CM_HITTEST && message.Result && PreciseHitTest()) {
    const TPoint at = LParamToPoint(message.LParam);
    double radius;
    const TPointD from = FromCenter(at.X, at.Y, radius);
    message.Result = std::hypot(std::max(0.0, std::abs(from.X) - HotSides().X),
                                std::max(0.0, std::abs(from.Y) - HotSides().Y)) <= radius + 1;
  }
}

void TVectorWheel::Loaded() {
  Super::Loaded();
  SetRulerSteps(RulerBigSteps(), RulerSmallSteps());
  UpdateExtent();
}

void TVectorWheel::Resize() {
  if (HasLook(vwRaiseCap)) {
    // With a negative size of the dents, the cap grows until it is as large as the knob.
    const double cap = std::max(1, RoundToInt(double(Width()) * CapSize));
    // With a width of 40 and a CapSize of 0.8, cap is 32 and DentSize is -8 / 32 = -0.25; 32 *
    // 1.25 is 40 again.
    DentSize = static_cast<float>((cap - Width()) / cap);
  }
  Super::Resize();
}

void TVectorWheel::ChangeScale(int m, int d) {
  const TControlWatch self(this);
  const int odd = Width() & 1;
  Super::ChangeScale(m, d);
  if (!self) return;
  // Keep the width odd or even, so that the center stays on a pixel or between two pixels.
  if ((Width() & 1) != odd) SetBoundsAligning(this, Left(), Top(), (Width() & ~1) | odd, (Height() & ~1) | odd);
}

// --- Colors

void TVectorWheel::SetGearStyle(TVectorWheelGearStyle value) {
  gearStyle_ = value;
  UpdateExtent();
  // UpdateExtent repaints nothing if the extent stays the same, so the new style needs this call.
  Invalidate();
}

void TVectorWheel::SetKnobColor(TColor& field, TColor value) {
  field = value;
  Invalidate();
}

void TVectorWheel::SetGearColor(TColor value) {
  SetKnobColor(gearColor_, value);
  SetOutlineColor(outlineColor_);
}

void TVectorWheel::SetRailColor(TColor value) {
  Super::SetRailColor(value);
  if (!HasLook(vwAutoGearOutColor)) SetOutlineColor(ShiftByLuminance(RGBOf(value), -80));
}

void TVectorWheel::SetBodyColor(TColor value) {
  SetRailColor(value);
  SetGearColor(value);
  SetCapColor(value);
}

void TVectorWheel::SetOutlineColor(TColor32 color) {
  outlineColor_ = color | Opaque;
  float h, l, s;
  ColorToHSL(ShiftByLuminance(outlineColor_, 112), h, l, s);
  lightOutlineColor_ = HSLToColor(h, std::min(1.0f, l * 1.5f), s) | Opaque;
  Invalidate();
}

// Matches the outer body against its surroundings: the gear against the parent's background or,
// without a gear, the cap against the rail of a gauge or else the background.
void TVectorWheel::UpdateAutoOutline() {
  const TColor32 around = RGBOf(GetParentBackgroundColor(this));
  if (gearStyle_ != VWG_None) return SetOutlineColor(ColorMatchLuminance(RGBOf(gearColor_), around, 100, 60));
  const bool gauge = RailStyle == VWR_Gauge || RailStyle == VWR_FlatGauge;
  SetOutlineColor(ColorMatchLuminance(RGBOf(capColor_), gauge ? RGBOf(RailColor()) : around, 60, gauge ? 90 : 60));
}

// --- Geometry

TVectorWheel::TArc TVectorWheel::GetFillAngles(double pos, double half) const {
  // With the default gap of 1/7, the range starts at 1.357 pi and spans 1.714 pi, so position 0.5
  // is at 0.5 pi, straight up. From can be smaller or greater than To: a centered fill at position
  // 0.25 ends at 0.929 pi, but at 0.75 it ends at 0.071 pi.
  const double at = AngleOf(pos);
  if (HasLook(vwShortRail) || (Has(wwEndless) && StartAngle == EndAngle)) return {at - half, at + half};
  if (Has(wwCentered)) return {AngleOf(0.5), at};
  if (Has(wwRight)) return {at, EndAngle - 2 * Pi};
  return {StartAngle, at};
}

// Measures between pixel centers: 41 pixels give a radius of 20, 40 pixels 19.5. The center is one
// radius below the top, so a control that is taller than wide has its knob at the top.
TPointD TVectorWheel::FromCenter(int x, int y, double& radius) const {
  radius = std::min(Width() - 1, Height() - 1) / 2.0;
  return {x - (Width() - 1) / 2.0, y - radius};
}

std::optional<TCustomWheel::TPointValue> TVectorWheel::ValueAtPoint(int x, int y) {
  if (Has(wwNoRightClick)) return std::nullopt;
  double radius;
  const TPointD from = FromCenter(x, y, radius);
  // The clockwise distance from the start, wrapped into one turn below. With the default angles,
  // straight up gives 0.857 pi, half of the span.
  double angle = StartAngle - std::atan2(-from.Y, from.X);
  angle -= std::floor(angle / (2 * Pi)) * 2 * Pi;
  double part = angle / Span();
  // In the gap, use the value of the nearer end.
  if (part > 1) part = angle - Span() > 2 * Pi - angle ? 0 : 1;
  return TPointValue{Min() + RoundToInt((double(Max()) - Min()) * part), false};
}

// Steps are positive in the top third, negative in the bottom third and 0 between. They grow
// toward the edge only within the outer eighth: with a height of 48 and no hot sides, coordinate 2
// gives 6 - 2 = 4, but 10 gives just minStep.
int TVectorWheel::GetIncModeStep(int coordinate) {
  SetStepTarget(NoDefaultValue);
  if (!Has(wwIncMode)) return 0;
  const int top = -HotSides().Y, bottom = std::min(Width(), Height()) + HotSides().Y, height = bottom - top;
  const int third = std::max(4, height / 3), eighth = std::max(4, height / 8), minStep = Drag() == TDrag::None ? 0 : 1;
  if (coordinate < top + third) return std::max(minStep, top + eighth - coordinate);
  if (coordinate > bottom - 1 - third) return std::min(-minStep, bottom - 1 - eighth - coordinate);
  return 0;
}

TCustomWheel::TPauseMarks TVectorWheel::GetPauseMarkMode() const {
  // The comparison also covers VWPS_InRuler, which lights a mark of the ruler instead of having
  // its own.
  if (Pauses().empty() || PauseStepStyle <= VWPS_None) return TPauseMarks::None;
  return PausesOff() ? TPauseMarks::Hidden : TPauseMarks::Shown;
}

void TVectorWheel::SetPressed(bool value) {
  if (value != Pressed()) Invalidate();
  Super::SetPressed(value);
}

// --- Painting

void TVectorWheel::PaintBackground() { TKnobPainter(*this, *QuickCanvas().DIB).Paint(); }

// Paints into an image without pixels, so that only the measured extent remains. The old area has
// to be invalidated while extent_ still holds it.
void TVectorWheel::UpdateExtent() {
  TDIB* nowhere = AcquireScratchDIB(0, 0);
  const AtExit used([&] { ReleaseScratchDIB(nowhere); });
  TKnobPainter painter(*this, *nowhere);
  painter.Paint();
  if (painter.Extent() == extent_) return;
  Invalidate();  // repaints the area covered so far
  extent_ = painter.Extent();
  InvalidateParentPaintList(this);
  if (Parent()) InvalidateThroughHost(this);
}

void TVectorWheel::RandomizeStyle() {
  PauseStepStyle = static_cast<TVectorWheelPauseStepStyle>(RandomBelow(6));
  RailStyle = static_cast<TVectorWheelRailStyle>(std::max<int>(VWR_RulerIn, RandomBelow(12)));
  gearStyle_ = static_cast<TVectorWheelGearStyle>(RandomBelow(4));
  GearTexture = static_cast<TVectorWheelGearTexture>(RandomBelow(12));
  CapStyle = static_cast<TVectorWheelCapStyle>(std::max<int>(VWC_SoftBump, RandomBelow(27)));
  if (RailStyle == VWR_RulerInPellix && CapStyle != VWC_BevelledPellix) RailStyle = VWR_Gauge;
  PointerStyle = static_cast<TVectorWheelPointerStyle>(RandomBelow(10));
  VectorOptions &= ~(vwPointerOnCap | vwFillRuler);
  if (RandomBelow(2) == 0) VectorOptions |= vwPointerOnCap;
  if (RandomBelow(2) == 0) VectorOptions |= vwFillRuler;

  const bool line = RailStyle == VWR_Line || RailStyle == VWR_LineStartEnd;
  GearSize = line ? 1 : 0.9f - RandomPart() * 0.2f;
  CapSize = 1 - RandomPart() * 0.2f;
  DentSize = RandomPart() * 0.3f;
  PointerDentSize = RandomPart();
  DentGap = RandomPart() * 2 - 1;
  DentCount = RandomBelow(10) + 3;

  const int big = RandomBelow(8) + 1, shape = RandomBelow(6);
  fillColor_ = static_cast<TColor>(HSLToColor(RandomPart(), RandomPart() * 0.3f + 0.5f, 0.9f));
  fillPressedColor_ = static_cast<TColor>(ColorAddBrightness(static_cast<TColor32>(fillColor_), 64));
  if (RailStyle == VWR_RulerInPellix) {
    SetRailColor(capColor_);
    SetRailRingColor(capColor_);
  }
  // The integer division keeps the product of both steps between 12 and 16: 5 big steps go with 3
  // small ones.
  SetRulerSteps(big, 16 / big, shape == 0 ? GrowingMarks : shape == 1 ? LongEnds : EvenMarks);
  UpdateExtent();
  Invalidate();
}

}  // namespace meshlo
