/*
 * Works out the geometry of a slider and handles its mouse input, while TSliderPainter does the
 * drawing. GetLayout describes the slider in an upright frame, in which the value grows from the
 * bottom to the top, and FrameToControl or a mirrored x coordinate adapts this to a horizontal
 * one. Painting aside, the slider reaches beyond its bounds, so changes of its looks call
 * UpdateExtent to renew the area to repaint. Odd and even sizes are kept deliberately, since they
 * decide whether shapes fall on whole pixels.
 */
#include "controls/VectorSlider.h"

#include <cmath>

#include "controls/SliderPainter.h"
#include "platform/Numbers.h"
#include "toolkit/painting/CursorDrag.h"
#include "window/MouseHelp.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TVectorSlider)

void TVectorSlider::Create(TComponent* owner) {
  Super::Create(owner);
  SetTransparent(true);
  VectorOptions = vwSnapRuler | vwSnapHandle | vwFillRail;
  FXWhen = FX_OnDemand;
  UpdateExtent();
}

void TVectorSlider::Loaded() {
  Super::Loaded();
  SetRulerSteps(RulerBigSteps(), RulerSmallSteps());
  UpdateExtent();
}

void TVectorSlider::ChangeScale(int m, int d) {
  if (m == d) return Super::ChangeScale(m, d);
  const double ratio = double(m) / d;
  // The lowest bit of the old size is kept: scaled by 1.25, 5 becomes 6 and then 7, while 4
  // becomes 5 and then 4.
  const auto scaled = [&](int size) { return (RoundToInt(size * ratio) & ~1) | (size & 1); };
  // This has to be read before the inherited method changes the bounds.
  const bool odd = (Upright() ? Width() : Height()) & 1;
  handleSize_ = (RoundToInt((handleSize_ & ~1) * ratio) & ~1) | (DispMetrics().ThinLineWidth & 1);
  RailSize = scaled(RailSize);
  RailPressedSize = scaled(RailPressedSize);
  const TControlWatch self(this);
  Super::ChangeScale(m, d);
  if (self) SetRulerSteps(RulerBigSteps(), RulerSmallSteps());
  if (self) KeepParity(odd);
}

/// Keeps the width across the rail odd or even, so that the rail stays on a pixel or between two pixels.
void TVectorSlider::KeepParity(bool odd) {
  const int width = Upright() ? (Width() & ~1) | odd : Width(), height = Upright() ? Height() : (Height() & ~1) | odd;
  if (width != Width() || height != Height()) SetBoundsAligning(this, Left(), Top(), width, height);
}

// --- Looks

void TVectorSlider::SetOrientation(TTrackBarOrientation value) {
  Super::SetOrientation(value);
  UpdateExtent();
  Invalidate();
}

void TVectorSlider::SetHandleSize(int value) {
  // The handle is odd or even like the thin lines, so that such a line can lie exactly in its
  // middle. With a line width of 1, a value of 20 becomes 21.
  handleSize_ = (value & ~1) | (DispMetrics().ThinLineWidth & 1);
  UpdateExtent();
  Invalidate();
}

void TVectorSlider::SetHandleStyle(TVectorSliderHandleStyle value) {
  handleStyle_ = value;
  UpdateExtent();
  Invalidate();
}

void TVectorSlider::SetPointerStyle(TVectorSliderPointerStyle value) {
  pointerStyle_ = value;
  UpdateExtent();
  Invalidate();
}

void TVectorSlider::SetSliderColor(TColor& field, TColor value) {
  field = value;
  Invalidate();
}

// --- Geometry

TSliderLayout TVectorSlider::GetLayout() const {
  const TDispMetrics& metrics = DispMetrics();
  TSliderLayout l{};
  l.Across = Upright() ? Width() : Height();
  l.Along = Upright() ? Height() : Width();
  const int odd = static_cast<int>(l.Across) & 1;
  const bool square = handleStyle_ == VSH_None || handleStyle_ >= VSH_SoftBumpKnob;
  const int width = square ? handleSize_ : (RoundToInt(handleSize_ * HandleSizeAspect) & ~1) | odd;
  // The handle's edges are relative to its position. A size of 21 with a thin line of 1 gives -10
  // and 11, which leaves ten rows on each side of the middle one.
  l.HandleTop = -((handleSize_ - (metrics.ThinLineWidth & 1)) >> 1);
  l.HandleBottom = l.HandleTop + handleSize_;
  l.HandleRight = width / 2.0;
  l.HandleLeft = -l.HandleRight;
  l.Shadow = std::nearbyint(std::max(handleSize_, width) * ShadowSize);

  // At both ends of the rail, the handle stays inside the control.
  const bool carved = RailStyle == VSR_Carved;
  const double margin = carved ? std::nearbyint(l.Across * 0.15) : 0, edge = carved ? metrics.ScaleFloor(3) : 0;
  l.RailLeft = (l.Across - RailSize) / 2;
  l.RailRight = l.RailLeft + RailSize;
  // The rail ends where the handle touches the margin. With a length of 200, a handle of 21 and no
  // margin, the rail runs from 10 to 190. Start is 189, where the handle ends at 189 + 11 = 200,
  // and Travel is -179.
  l.RailTop = margin - l.HandleTop;
  l.RailBottom = l.Along - l.HandleBottom + 1 - margin;
  l.Start = l.RailBottom - 1;
  // Travel is negative because the value grows upwards. If the control is too short for its
  // handle, it is 0 instead of changing direction.
  l.Travel = std::min(0.0, l.RailTop - l.Start);

  // The rail moves to make room for the ruler on one side.
  const double pan = std::clamp(RulerPan, -1.0f, 1.0f);
  // With 60 pixels across, a rail of 4, an outline of 1, lines of 1 and no edge, the room is 48. A
  // pan of -0.5 then makes half -12: ZoneLeft becomes 12, and the rail moves 12 pixels to the left
  // if the handle has that much space.
  const double room = l.Across - RailSize - 2 * RailOutline - 6 * metrics.LineWidthF - 2 * edge, half = room * pan / 2;
  l.ZoneRight = l.Across;
  if (pan < 0) l.ZoneLeft = pan <= -1 ? l.Across : -std::min(0.0, std::nearbyint(half));
  if (pan > 0) l.ZoneRight = pan >= 1 ? 0 : l.Across - std::max(0.0, std::nearbyint(half));
  const double free = (l.Across - width) / 2 - edge;  // the space beside the handle
  if (!HasLook(vwAltRulerPan) && free > 0) {
    const double shift = std::nearbyint(std::clamp(half, -free, free));
    l.RailLeft += shift;
    l.RailRight += shift;
  }
  return l;
}

void TVectorSlider::UpdateExtent() {
  const TSliderLayout l = GetLayout();
  const TDispMetrics& metrics = DispMetrics();
  TRect extent = GetLocalRect(this);
  // The handle may be wider than the control and has a soft edge. Its shadow is below it.
  const int first = -RoundUpToInt(-(l.RailMiddle() + l.HandleLeft)) - 1;
  const int last = RoundUpToInt(l.RailMiddle() + l.HandleRight) + 1, shadow = RoundUpToInt(l.Shadow);
  // A handle that opens while it is held becomes longer by the width of a line.
  const int more = pointerStyle_ == VSP_Opening || pointerStyle_ == VSP_Opening2 ? metrics.LineWidth : 0;
  // The shadow falls downwards on the screen and doesn't turn with the slider. It therefore adds
  // to the length of an upright slider, but to the width of a horizontal one.
  extent = Union(extent, Upright() ? TRect{first, -more, last, Height() + shadow + more}
                                   : TRect{-more, first, Width() + more, last + shadow});
  if (!Pauses().empty() && PauseStepStyle > VSPS_None) {
    // The marks of pauses are beside the control.
    const int size = PauseStepStyle == VSPS_Dot || PauseStepStyle == VSPS_HorseShoe ? 3
                     : PauseStepStyle == VSPS_Bar                                   ? 1
                                                                                    : 2;
    const int out = metrics.ScaleFloor(float(size)) + metrics.ScaleFloor(1) + 1;
    // With a pan of 0, the marks are on both sides. Below a horizontal slider, marks and shadow
    // overlap, so the larger one counts.
    if (RulerPan >= 0) (Upright() ? extent.Left : extent.Top) -= out;
    if (RulerPan <= 0) Upright() ? extent.Right += out : extent.Bottom = std::max(extent.Bottom, Height() + out);
  }
  if (extent == extent_) return;
  Invalidate();  // repaints the area covered so far
  extent_ = extent;
  InvalidateParentPaintList(this);
  // The first invalidation covered the old extent, this one covers the new one.
  if (Parent()) InvalidateThroughHost(this);
}

TRectD TVectorSlider::GetHandleRect(const TSliderLayout& l, double pos) const {
  const double x = l.RailMiddle(), y = Snapped(l.At(pos), vwSnapHandle);
  return {x + l.HandleLeft, y + l.HandleTop, x + l.HandleRight, y + l.HandleBottom};
}

TVectorSlider::TFill TVectorSlider::GetFillRange(const TSliderLayout& l, double pos) const {
  // The fill starts at the middle, at the upper end or at Start, depending on the options. The
  // added 1 includes the last pixel, so a fill from Start ends exactly at RailBottom and is never
  // empty.
  const double at = l.At(pos), other = Has(wwCentered) ? l.At(0.5) : Has(wwRight) ? l.At(1) : l.Start;
  return {Snapped(std::min(at, other), vwSnapRuler), Snapped(std::max(at, other), vwSnapRuler) + 1};
}

TRectD TVectorSlider::FrameToControl(const TRectD& r) const {
  // The bottom of the frame becomes the left side. With a width of 200, rows 189 to 190 become
  // columns 10 to 11.
  return Upright() ? r : TRectD{Width() - r.Bottom, r.Left, Width() - r.Top, r.Right};
}

/// Makes the length of the rail a multiple of the ruler's steps. The middle of the control stays in its place.
void TVectorSlider::UpdateRulerPauses() {
  Super::UpdateRulerPauses();
  if (!Has(wwAutoSize) || IsLoading() || RulerMarks().size() < 2) return;
  // The position of the second mark is the step as a part of the travel. With a travel of 176 and
  // a step of 0.1, 17.6 pixels round to 18, so the control grows by 4 and moves back by 2. Running
  // this again then changes nothing.
  const double step = RulerMarks()[1].Position, travel = std::nearbyint(-GetLayout().Travel);
  const double pixels = std::nearbyint(travel * step);
  if (pixels < 1) return;  // more marks than pixels
  const int more = RoundToInt(pixels * std::nearbyint(1 / step) - travel), before = RoundToInt(-more / 2.0);
  if (Upright()) {
    SetBoundsAligning(this, Left(), Top() + before, Width(), Height() + more);
  } else {
    SetBoundsAligning(this, Left() + before, Top(), Width() + more, Height());
  }
}

// --- The value

std::optional<TCustomWheel::TPointValue> TVectorSlider::ValueAtPoint(int x, int y) {
  const double pos = GetLayout().PosAt(Upright() ? y : Width() - 1 - x);
  // The range is computed as a double because the difference of two ints may not fit into an int.
  return TPointValue{Min() + RoundToInt((double(Max()) - Min()) * pos), true};
}

int TVectorSlider::GetIncModeStep(int coordinate) {
  const int inherited = Super::GetIncModeStep(coordinate);
  if (!Has(wwSliderIncMode)) return inherited;
  const TSliderLayout l = GetLayout();
  int at = DragsHorizontally() ? Width() - 1 - coordinate : coordinate;
  // With 200 pixels along and 20 across, a coordinate of 5 becomes 50.
  if (Has(wwFlipOrientation)) at = RoundToInt(at * l.Along / l.Across);  // scales the short side to the long one
  TRectD handle = GetHandleRect(l, TargetPos());
  // A fifth of the handle's height on each side belongs to the handle, and a press there gets the
  // inherited step.
  const double around = (handle.Bottom - handle.Top) * 0.2;
  handle.Top -= around;
  handle.Bottom += around;
  if (Drag() != TDrag::None) {
    // The steps stop under the pointer.
    SetStepTarget(Min() + RoundToInt((double(Max()) - Min()) * l.PosAt(at)));
    handle.Top = std::nearbyint(l.At(TargetPos()));
    handle.Bottom = handle.Top + 1;
  }
  // Along the rail, the step is 1 or -1. Beyond its ends it grows with the distance: with RailTop
  // at 10, a pointer at 4 gives 7.
  if (at < handle.Top) return std::max(0, RoundToInt(l.RailTop) - at) + 1;
  if (at >= handle.Bottom) return -1 - std::max(0, at - RoundToInt(l.RailBottom));
  return inherited;
}

int TVectorSlider::StepTick(int interval) {
  const TControlWatch self(this);
  interval = Super::StepTick(interval);
  if (self) SendMouseMoveAtCursor(this);  // the handle has moved under the pointer
  return interval;
}

void TVectorSlider::SetDisplayPos(double value) {
  if (!Has(wwInvalidateHandle)) return Super::SetDisplayPos(value);
  const TSliderLayout l = GetLayout();
  // Both places are needed, the one to clear and the one to draw, so this comes before the new
  // position is stored.
  const TRectD a = GetHandleRect(l, DisplayPos()), b = GetHandleRect(l, value);
  // Include the full width of the slider, because of the marks at the sides of the handle.
  const TRectD between = FrameToControl({0, std::min(a.Top, b.Top), l.Across, std::max(a.Bottom, b.Bottom)});
  const TControlWatch self(this);
  StoreDisplayPos(value);
  if (!self) return;
  // Only the direction along the rail is narrowed; across it, the band keeps the full repaint
  // area.
  TRect band = GetRepaintRect();
  (Upright() ? band.Top : band.Left) = -RoundUpToInt(-(Upright() ? between.Top : between.Left)) - 1;
  (Upright() ? band.Bottom : band.Right) = RoundUpToInt(Upright() ? between.Bottom + l.Shadow : between.Right) + 1;
  InvalidateRect(band);
}

void TVectorSlider::SetPressed(bool value) {
  if (value != Pressed()) Invalidate();
  Super::SetPressed(value);
}

TCustomWheel::TPauseMarks TVectorSlider::GetPauseMarkMode() const {
  if (Pauses().empty() || PauseStepStyle <= VSPS_None) return TPauseMarks::None;
  return PausesOff() ? TPauseMarks::Hidden : TPauseMarks::Shown;
}

void TVectorSlider::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  // The return point is changed before the inherited method ends the drag. Only its coordinate
  // along the rail is replaced.
  TPoint* back = Drag() == TDrag::Mouse ? CursorDragReturn() : nullptr;
  if (back && !Has(wwNoMouseRelocation) && !IsIgnoredExtraMouseEvent(this, shift)) {
    // The pointer reappears at the handle.
    const int at = RoundToInt(GetLayout().At(TargetPos()));
    const TPoint handle = ClientToScreen(Upright() ? TPoint{0, at} : TPoint{Width() - 1 - at, 0});
    (Upright() ? back->Y : back->X) = Upright() ? handle.Y : handle.X;
  }
  Super::MouseUp(button, shift, x, y);
}

// --- Painting

void TVectorSlider::PaintBackground() { TSliderPainter(*this, *QuickCanvas().DIB).Paint(); }

void TVectorSlider::RandomizeStyle() {
  PauseStepStyle = static_cast<TVectorSliderPauseStepStyle>(RandomBelow(6));
  // The lower limit replaces any smaller random value with the named style.
  RulerStyle = static_cast<TVectorSliderRulerStyle>(std::max<int>(VSRU_Transparent, RandomBelow(6)));
  RailStyle = static_cast<TVectorSliderRailStyle>(std::max<int>(VSR_Line, RandomBelow(7)));
  handleStyle_ = static_cast<TVectorSliderHandleStyle>(std::max<int>(VSH_Classic, RandomBelow(11)));
  pointerStyle_ = static_cast<TVectorSliderPointerStyle>(RandomBelow(13));
  HandlePinch = RandomPart() * 0.2f;
  HandleMiddle = RandomPart() * 0.4f + 0.6f;
  HandleCornerSize = RandomPart() * 0.25f;
  // The exponent goes from -2 to 2, so corners range from a quarter to four times, and both
  // directions are equally likely.
  HandleCornerAspect = std::exp2(RandomPart() * 4 - 2);
  HandleBorder = RandomPart() * 0.1f;
  const int across = Upright() ? Width() : Height();
  RailSize = RandomBelow(across / 4);
  RailPressedSize = std::max(0, RailSize - 1 + RandomBelow(3));
  if (handleStyle_ == VSH_Flat) {
    SetHandleSize(std::max(across / 2, RoundToInt((RandomPart() * 0.25 + 0.25) * across)));
    HandleSizeAspect = RandomPart() + 1;
  } else {
    HandleSizeAspect = (RandomPart() * 2 + 1) / 3;
    // The handle should cover at least 1 / 2.5 of the width. With 40 pixels across and an aspect
    // of 0.5, the least size is 32, which makes it 16 wide. The limit of 90% takes precedence.
    const int minSize = RoundToInt(across / (2.5 * HandleSizeAspect));
    SetHandleSize(
        std::min(RoundToInt(across * 0.9), std::max(minSize, RoundToInt((RandomPart() * 0.5 + 0.25) * across))));
  }
  RulerPan = (RandomPart() * 2 - 1) * float(RandomBelow(2));
  VectorOptions &= ~vwFillRail;
  if (RandomBelow(2) == 0) VectorOptions |= vwFillRail;
  fillColor_ = static_cast<TColor>(HSLToColor(RandomPart(), RandomPart() * 0.3f + 0.5f, 0.9f));
  fillPressedColor_ = static_cast<TColor>(ColorAddBrightness(static_cast<TColor32>(fillColor_), 64));
  if (handleStyle_ == VSH_SimpleEqKnob) ShadowSize = 0;
  const int big = RandomBelow(8) + 1, shape = RandomBelow(6);
  SetRulerSteps(big, RulerStyle >= VSRU_InterFillIn ? 1 : 32 / big,
                shape == 0   ? GrowingMarks
                : shape == 1 ? LongEnds
                             : EvenMarks);
  // Several looks were stored without their setters, so the extent is brought up to date here.
  UpdateExtent();
  Invalidate();
}

}  // namespace meshlo
