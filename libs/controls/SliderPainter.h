#pragma once

#include "bindings/abi/VectorRenderer.h"
#include "controls/VectorSlider.h"

namespace meshlo {

/// Draws a slider in one pass, from back to front. Colors have red in the low byte.
class TSliderPainter {
 public:
  TSliderPainter(TVectorSlider& slider, TDIB& image);
  void Paint();

 private:
  static constexpr TColor32 Opaque = 0xFF000000, NoAlpha = 0x00FFFFFF;
  using TMarks = TVectorSlider::TPauseMarks;

  // Used by all layers. After TurnFrame, vector shapes use the coordinates of TSliderLayout.
  void TurnFrame();
  bool HasLook(TVectorWheelOption option) const { return slider_.HasLook(option); }
  void FillRect(double left, double top, double right, double bottom, TColor32 color);
  void FillWith(const TRectD& r) { v_->FillRectangle(r.Left, r.Top, r.Right, r.Bottom); }
  /// Draws a mark. Its coordinates are those of TSliderLayout.
  void Mark(const TRectD& rect, TColor32 color, int alpha = 256);
  void Dot(double x, double y, double radius, TColor32 color);
  /// Draws a bar whose ends bulge outwards.
  void Capsule(const TRectD& r, double bulge);
  void FillCapsule(const TRectD& r, double bulge);

  void PaintRail();
  void PaintLineRail();
  void PaintGauge();
  void PaintSlot();
  void PaintPauses();
  struct TRulerSide {
    double From, Length;  // negative to the left
  };
  void PaintRuler();
  void PaintRulerBands(const TRulerSide& side, double part);

  // Handle
  /// Sets a gradient of brightness levels, relative to the color of the handle.
  void Shade(double from, double to, double curve = 0);
  /// Does the same, but multiplies the levels by the luminance of the handle.
  void LumShade(double from, double to, double curve = 0) { Shade(from * lum_, to * lum_, curve); }
  void Ramp(TColor32 from, TColor32 to, double curve = 0, int flags = 0);
  void LineRamp(double y, double lightest);
  TColor32 HandleLevels(double levels) const;
  void Linear(double x1, double y1, double x2, double y2) { v_->SetLinearGradient(x1, y1, x2, y2, VectorFillPaint); }
  void DownRamp(double top, double bottom) { Linear(0, top, 0, bottom); }
  void PaintEtchedLine(double y, double left, double right, double darkest = -96);
  void PaintColorLine(double y, double left, double right, double out);
  void PaintHandle();

  void PaintFaderCap();
  void RoundedShape(const TRectD& r, double ax, double ay);
  /// One half of the cap, from its end to the groove. Down is 1 for the upper half and -1 for the lower one.
  struct TCapHalf {
    double Left, Right, End, Groove, Waist, CornerX, CornerY, Bend, Down;
  };
  void PaintCapHalf(TCapHalf half, double rim);
  void SetCapGradient(const TCapHalf& half, bool face);
  void PaintCapPointer();
  void PaintOpening(double y);
  void PaintGrid(double y);

  void PaintFlatCap();
  void PaintReflection(const TRectD& inner);
  void PaintSidePanels(const TRectD& inner, double bulge);
  void PaintFlatPointer(const TRectD& inner, double bulge);

  void PaintRoundKnob();
  void PaintKnobPointer(double cx, double cy, double radius);

  TVectorSlider& slider_;
  TDIB& image_;
  VectorRenderer* const v_;
  const TDispMetrics& metrics_;
  const bool upright_;
  const double line_, thin_;  // widths of lines
  const double half_;         // aligns shapes with whole pixels if lines have an even width
  const double fx_;           // how far the slider is lit up, 0 to 1
  TSliderLayout layout_;
  TRectD rail_;
  TColor32 fill_, railColor_, railShade_;
  double fillFrom_, fillTo_, shadow_;
  TRectD filled_{};        // the filled part of the rail
  double fillBulge_ = -1;  // negative if nothing is filled

  TRectD handle_{};
  TColor32 handleColor_;
  double lum_;
  // For fader caps
  TRectD body_{};
  double waistLeft_ = 0, waistRight_ = 0, waistIn_ = 0;
  double grooveTop_ = 0, grooveBottom_ = 0;
};

}  // namespace meshlo
