#pragma once

#include <cmath>

#include "controls/BaseVectorWheel.h"

namespace meshlo {

enum TVectorSliderPauseStepStyle : std::uint8_t {
  VSPS_InRuler,  // lights the mark of the ruler
  VSPS_None,
  VSPS_Dot,
  VSPS_Bar,
  VSPS_Ruler,
  VSPS_HorseShoe,
};

enum TVectorSliderRulerStyle : std::uint8_t {
  VSRU_None,
  VSRU_Transparent,
  VSRU_RulerIn,
  VSRU_RulerOut,
  VSRU_InterFillIn,
  VSRU_InterFill,
};

enum TVectorSliderRailStyle : std::uint8_t {
  VSR_None,
  VSR_Line,
  VSR_Gauge,
  VSR_AltGauge,
  VSR_Carved,
  VSR_GaugeDarkCenter,
  VSR_GaugeDarkCenterAlt,
};

enum TVectorSliderHandleStyle : std::uint8_t {
  VSH_None,
  VSH_Classic,  // fader caps from here on
  VSH_ClassicAlt,
  VSH_ClassicChromed,
  VSH_Mixer,  // flat caps from here on
  VSH_Flat,
  VSH_SoftBumpKnob,  // round knobs; from here on, handles are as wide as long
  VSH_ChromeKnob,
  VSH_ChromeKnob2,
  VSH_SimpleEqKnob,
  VSH_PointUp,
};

/// The mark on the handle. Each handle style supports only some of these.
enum TVectorSliderPointerStyle : std::uint8_t {
  VSP_None,
  VSP_CarvedLine,
  VSP_FullCarvedLine,
  VSP_CarvedLine2,
  VSP_Band,
  VSP_FullBand,
  VSP_Opening,
  VSP_Opening2,
  VSP_SideDots,
  VSP_Grid,
  VSP_Holes,
  VSP_ColorLine,
  VSP_ColorDots,
};

/// The parameters that a handler can change before a slider is painted. The filled part is in pixels, counted from the
/// end with the greatest value.
struct TParams_VectorSlider {
  TColor32 FillColor;  // opaque
  float FillStart, FillEnd;
  float ShadowSize;  // the shadow of the handle in pixels
};
using TOnAdjustParams_VectorSlider = Event<void(TObject* sender, TParams_VectorSlider& params)>;
/// Changes the filled part of a VSR_Line, which extends from the top to the bottom of the rectangle.
using TOnAdjustFilling = Event<void(TObject* sender, TColor& color, TColor& pressedColor, TRect& rect)>;

/// The layout of a slider as if it were vertical: x runs across the rail, and greater values have a smaller y. For a
/// horizontal slider, everything is turned clockwise.
struct TSliderLayout {
  double Across, Along;  // the control's size
  double RailLeft, RailTop, RailRight, RailBottom;
  double HandleLeft, HandleTop, HandleRight, HandleBottom;  // from the middle of the rail and the value's position
  double ZoneLeft, ZoneRight;                               // for marks of the ruler and the pauses
  double Start, Travel;  // position of the smallest value, and distance to the greatest, which is negative
  double Shadow;

  double At(double pos) const { return Start + pos * Travel; }
  double PosAt(double y) const { return Travel == 0 ? 0 : std::clamp((y - Start) / Travel, 0.0, 1.0); }
  double RailMiddle() const { return (RailLeft + RailRight) / 2; }
};

/// A slider that consists of a rail, a ruler, a handle and a mark on the handle, each in many styles. Changes of public
/// fields take effect at the next paint.
class TVectorSlider : public TBaseVectorWheel {
  MESHLO_CLASS(TVectorSlider, TBaseVectorWheel)
 public:
  TOnAdjustParams_VectorSlider OnAdjustParams;  // called once for each paint
  TOnAdjustFilling OnAdjustFilling;

  TVectorSliderPauseStepStyle PauseStepStyle = VSPS_Dot;
  TVectorSliderRulerStyle RulerStyle = VSRU_RulerOut;
  TVectorSliderRailStyle RailStyle = VSR_Line;
  int RailSize = 2;               // the width in pixels
  int RailPressedSize = 2;        // the width while the slider is lit up
  float RailOutline = 1;          // for gauges, in line widths
  float RulerPan = 0;             // -1: the ruler is to the right of the rail; 1: to the left
  float HandleSizeAspect = 0.6f;  // width relative to length
  float HandlePinch = 0;          // depth of the waist at each side, relative to the width
  float HandleMiddle = 0.7f;      // the part of the length above and below the waist
  float HandleBorder = 0;
  float HandleCornerSize = 0;
  float HandleCornerAspect = 1;
  float ShadowSize = 0.2f;  // relative to the size of the handle

  using Super::Create;
  void Create(TComponent* owner) override;
  void Loaded() override;
  void ChangeScale(int m, int d) override;
  void SetOrientation(TTrackBarOrientation value) override;

  /// The length along the rail, in pixels.
  int HandleSize() const { return handleSize_; }
  void SetHandleSize(int value);
  TVectorSliderHandleStyle HandleStyle() const { return handleStyle_; }
  void SetHandleStyle(TVectorSliderHandleStyle value);
  TVectorSliderPointerStyle PointerStyle() const { return pointerStyle_; }
  void SetPointerStyle(TVectorSliderPointerStyle value);
  TColor FillColor() const { return fillColor_; }
  void SetFillColor(TColor value) { SetSliderColor(fillColor_, value); }
  /// The colors while the slider is lit up, or clNone for no change.
  TColor FillPressedColor() const { return fillPressedColor_; }
  void SetFillPressedColor(TColor value) { SetSliderColor(fillPressedColor_, value); }
  TColor HandleColor() const { return handleColor_; }
  void SetHandleColor(TColor value) { SetSliderColor(handleColor_, value); }
  TColor HandlePressedColor() const { return handlePressedColor_; }
  void SetHandlePressedColor(TColor value) { SetSliderColor(handlePressedColor_, value); }

  TSliderLayout GetLayout() const;
  TRect GetRepaintRect() override { return extent_; }
  void PaintBackground() override;
  void RandomizeStyle() override;

  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;

 protected:
  void SetDisplayPos(double value) override;
  void SetPressed(bool value) override;
  TPauseMarks GetPauseMarkMode() const override;
  int StepTick(int interval) override;
  int GetIncModeStep(int coordinate) override;
  std::optional<TPointValue> ValueAtPoint(int x, int y) override;
  void UpdateRulerPauses() override;
  void UpdateExtent() override;

 private:
  friend class TSliderPainter;

  struct TFill {
    double From, To;
  };
  bool Upright() const { return Orientation() == trVertical; }
  double Snapped(double y, TVectorWheelOption option) const { return HasLook(option) ? std::nearbyint(y) : y; }
  TRectD GetHandleRect(const TSliderLayout& layout, double pos) const;
  TFill GetFillRange(const TSliderLayout& layout, double pos) const;
  TRectD FrameToControl(const TRectD& rect) const;
  void SetSliderColor(TColor& field, TColor value);
  void KeepParity(bool odd);

  TVectorSliderHandleStyle handleStyle_ = VSH_Classic;
  TVectorSliderPointerStyle pointerStyle_ = VSP_CarvedLine;
  int handleSize_ = 30;
  TColor fillColor_ = 0xFFFFFF, fillPressedColor_ = clNone;
  TColor handleColor_ = 0x978E8B, handlePressedColor_ = clNone;
  TRect extent_;
};

}  // namespace meshlo
