#pragma once

#include <numbers>

#include "controls/BaseVectorWheel.h"

namespace meshlo {

enum TVectorWheelPauseStepStyle : std::uint8_t {
  VWPS_InRuler,  // lights the mark of the ruler
  VWPS_None,
  VWPS_Dot,
  VWPS_Arc,
  VWPS_Arrow,
  VWPS_Ruler,
};

enum TVectorWheelRailStyle : std::uint8_t {
  VWR_None,
  VWR_RulerIn,
  VWR_RulerOut,
  VWR_InterFillIn,
  VWR_InterFill,
  VWR_SolidRulerIn,
  VWR_SolidRulerOut,
  VWR_Gauge,
  VWR_FlatGauge,
  VWR_Line,
  VWR_RulerInPellix,
  VWR_LineStartEnd,
};

/// The outline of the rotating body.
enum TVectorWheelGearStyle : std::uint8_t { VWG_None, VWG_Smooth, VWG_Cog, VWG_Dented };

enum TVectorWheelGearTexture : std::uint8_t {
  VWGT_Glossy,
  VWGT_AltGlossy,
  VWGT_BrightGlossy,
  VWGT_HardGlossy,
  VWGT_SmoothGlossy,
  VWGT_MidGlossy,
  VWGT_LinearGlossy,
  VWGT_UnderColor,
  VWGT_Glass,
  VWGT_Glow,
  VWGT_Plain,
  VWGT_BevelledGlossy,
};

enum TVectorWheelCapStyle : std::uint8_t {
  VWC_None,
  VWC_Nothing,
  VWC_SoftBump,
  VWC_SoftBump2,
  VWC_GearBumpIn,
  VWC_GearBumpOut,
  VWC_GearHole,
  VWC_GearChrome,
  VWC_SofterBump,
  VWC_Bevelled,
  VWC_GearGlow,
  VWC_GearGlass,
  VWC_GearOutline,
  VWC_Chrome,
  VWC_Chrome2,
  VWC_Chrome3,
  VWC_Chrome4,
  VWC_Chrome5,
  VWC_Chrome6,
  VWC_ColorRing,
  VWC_LEDRing,
  VWC_BevelledPellix,
  VWC_Flat,
  VWC_SoftBumpDbl,
  VWC_Retro,
  VWC_GearChromeBump,
  VWC_RetroSquare,
};

enum TVectorWheelPointerStyle : std::uint8_t {
  VWP_None,
  VWP_Dot,
  VWP_GlowDot,
  VWP_ShortLine,
  VWP_LongLine,
  VWP_LongestLine,
  VWP_BevelledLine,
  VWP_Hole,
  VWP_LongLinePellix,
  VWP_MediumLine,
};

/// The parameters that a handler can change before a knob is painted.
struct TParams_VectorWheel {
  TColor32 FillColor;  // opaque
};
using TOnAdjustParams_VectorWheel = Event<void(TObject* sender, TParams_VectorWheel& params)>;
/// Adds a second sector to a gauge, from angle `sa` to `ea`. `a` is the angle of the pointer, which can be changed,
/// too.
using TOnGhostVectorCircle = Event<void(TObject* sender, TColor& color, float& sa, float& ea, float& a)>;

/// The angles at which the range of a knob starts and ends, with a gap of 2 * `gap` half turns at the bottom.
struct TKnobAngles {
  float Start, End;
  explicit TKnobAngles(double gap = 1.0 / 7)
      : Start(float((1.5 - gap) * std::numbers::pi)), End(float((1.5 + gap) * std::numbers::pi)) {}
};

/// A knob that consists of a rail, a gear, a cap and a pointer, each in many styles. Angles are in radians and increase
/// counterclockwise from the right, but values increase clockwise. Changes of public fields take effect at the next
/// paint.
class TVectorWheel : public TBaseVectorWheel {
  MESHLO_CLASS(TVectorWheel, TBaseVectorWheel)
 public:
  TOnAdjustParams_VectorWheel OnAdjustParams;  // called once for each paint
  TOnGhostVectorCircle OnGhostVectorCircle;

  TVectorWheelPauseStepStyle PauseStepStyle = VWPS_Dot;
  TVectorWheelRailStyle RailStyle = VWR_Gauge;
  TVectorWheelGearTexture GearTexture = VWGT_Glossy;
  TVectorWheelCapStyle CapStyle = VWC_SoftBump;
  TVectorWheelPointerStyle PointerStyle = VWP_Dot;
  float GearSize = 0.9f;      // relative to the knob's radius
  float CapSize = 1;          // relative to the gear's radius
  float DentSize = 0.1f;      // relative to the gear's radius; the cap shrinks by it while lit up
  float PointerDentSize = 0;  // additional depth of the dents at the pointer, relative to DentSize
  float DentGap = 0;
  float GearShadowSize = 0.1f;
  float CapShadowSize = 0.2f;
  int DentCount = 7;
  float StartAngle = TKnobAngles().Start;  // equal to EndAngle for a full circle
  float EndAngle = TKnobAngles().End;

  using Super::Create;
  void Create(TComponent* owner) override;
  void Dispatch(TMessage& message) override;
  void Loaded() override;
  void Resize() override;
  void ChangeScale(int m, int d) override;

  TVectorWheelGearStyle GearStyle() const { return gearStyle_; }
  void SetGearStyle(TVectorWheelGearStyle value);
  TColor FillColor() const { return fillColor_; }
  void SetFillColor(TColor value) { SetKnobColor(fillColor_, value); }
  /// The colors while the knob is lit up, or clNone for no change.
  TColor FillPressedColor() const { return fillPressedColor_; }
  void SetFillPressedColor(TColor value) { SetKnobColor(fillPressedColor_, value); }
  TColor CapColor() const { return capColor_; }
  void SetCapColor(TColor value) { SetKnobColor(capColor_, value); }
  TColor CapPressedColor() const { return capPressedColor_; }
  void SetCapPressedColor(TColor value) { SetKnobColor(capPressedColor_, value); }
  TColor GearColor() const { return gearColor_; }
  void SetGearColor(TColor value);
  void SetRailColor(TColor value) override;
  /// Sets the color of rail, gear and cap.
  void SetBodyColor(TColor value);

  TRect GetRepaintRect() override { return extent_; }
  void PaintBackground() override;
  void RandomizeStyle() override;

 protected:
  void SetPressed(bool value) override;
  TPauseMarks GetPauseMarkMode() const override;
  int GetIncModeStep(int coordinate) override;
  std::optional<TPointValue> ValueAtPoint(int x, int y) override;
  void UpdateExtent() override;

 private:
  friend class TKnobPainter;

  struct TArc {
    double From, To;
  };
  double Span() const { return 2 * std::numbers::pi - EndAngle + StartAngle; }
  double AngleOf(double pos) const { return StartAngle - Span() * pos; }
  /// Returns the angles between which the rail is filled if the knob shows `pos`. `half` is half the length of a short
  /// rail.
  TArc GetFillAngles(double pos, double half) const;
  /// Returns the point relative to the knob's center, and sets the radius of the knob.
  TPointD FromCenter(int x, int y, double& radius) const;
  void SetKnobColor(TColor& field, TColor value);
  void SetOutlineColor(TColor32 color);
  void UpdateAutoOutline();

  TVectorWheelGearStyle gearStyle_ = VWG_None;
  TColor fillColor_ = 0x30A8FF, fillPressedColor_ = clNone;
  TColor gearColor_ = 0, capColor_ = 0, capPressedColor_ = clNone;
  TColor32 outlineColor_ = 0, lightOutlineColor_ = 0;
  TRect extent_;
};

}  // namespace meshlo
