#pragma once

#include <cmath>
#include <numbers>

#include "bindings/abi/VectorRenderer.h"
#include "controls/VectorWheel.h"

namespace meshlo {

/// Draws a knob in one pass, from back to front. Radii and coordinates are in pixels; colors have red in the low byte.
class TKnobPainter {
 public:
  TKnobPainter(TVectorWheel& knob, TDIB& image);

  void Paint();
  /// Returns the largest area that the knob covers, also while it lights up. Call Paint first.
  const TRect& Extent() const { return extent_; }

 private:
  static constexpr double Pi = std::numbers::pi;
  static constexpr TColor32 Opaque = 0xFF000000, White = 0xFFFFFFFF;
  using TMarks = TVectorWheel::TPauseMarks;
  enum TPass { Rim, Shadow, Face };

  // Used by all layers
  TPointD At(double angle, double radius) const;
  void MoveTo(TPointD p) { v_->MoveTo(p.X, p.Y); }
  void LineTo(TPointD p) { v_->LineTo(p.X, p.Y); }
  void ArcTo(double radius, bool large, bool clockwise, TPointD p) {
    v_->ArcTo(radius, radius, 0, large, clockwise, p.X, p.Y);
  }
  void QuadTo(TPointD c, TPointD p) { v_->QuadTo(c.X, c.Y, p.X, p.Y); }
  void Fill(TColor32 color);
  void Ring(TColor32 color, double inner, double outer, double opacity = 1);
  void Disc(TColor32 color, double radius) { Ring(color, 0, radius); }
  /// Draws a radial line from one radius to another. `width` is half the width of the line, including its soft edge.
  void Spoke(TColor32 color, double angle, double from, double to, double width, std::uint32_t caps = 0,
             double opacity = 1);
  void Sector(double from, double to, double radius);
  void Cover(double left, double top, double right, double bottom);
  void CoverAround(double radius) { Cover(cx_ - radius, cy_ - radius, cx_ + radius, cy_ + radius); }
  bool Has(TWheelOption option) const { return knob_.Has(option); }
  bool HasLook(TVectorWheelOption option) const { return knob_.HasLook(option); }
  TColor32 LitColor() const { return Has(wwShowDisabled) ? railShade_ : fill_; }
  /// Returns the factor for levels of light and shadow on this color. It is proportional to the color's luma, and 1
  /// for 69 of 255.
  static double Brightness(TColor32 color);

  void PaintPauses();

  // Rail: determines the radii of knob and gear
  struct TRuler {
    double Start, Big, Small, Width;  // where marks start, the lengths of big and small ones, their width
  };
  void PaintRail();
  void PaintRuler();
  void PaintRulerBands(const TRuler& ruler);
  void PaintSolidRuler();
  void PaintGauge();
  void PaintGhost();
  void PaintLine();
  void PaintPellixFace();
  double RulerInside(double radius) const;
  TVectorWheel::TArc LitMarks(bool pauses) const;
  void LimitGear() { gearRadius_ = std::min(gearRadius_, knobRadius_ - 2 * line_); }

  // Gear: determines the radius of the cap and the position of the pointer
  void PaintGear();
  void PaintCapRing();
  double CogGapDepth() const;
  double GearBase() const;
  double GearReach() const;
  double GearCapRadius() const;
  double Snapped(double radius) const { return knob_.GearTexture == VWGT_Plain ? radius : std::nearbyint(radius); }
  /// Begins a new path with the outline of the gear. Returns false if that is a plain circle.
  bool AddGearPath(TPass pass, double base);
  void AddSmoothGear(double base, double gap);
  void AddCog(double base, double gap);
  void AddDents(double base, double gap);
  /// Returns whether the gear has a hole under the cap.
  bool HasHole() const { return knob_.CapStyle == VWC_GearGlass || knob_.CapStyle == VWC_GearOutline; }
  void PaintGearRim(double base);
  void PaintGearShadow(double base);
  void PaintGearFace(double base);
  void SetGearTexture(double radius);

  // Cap and pointer
  void PaintCap();
  void PaintCapShadow();
  /// Draws light on the disc, in sectors around its center.
  void Light(int count, int flags, double inner, double outer, TColor32 color, double strength, double phase, double a,
             double b, double c);
  /// `aspect` stretches the gradient horizontally.
  void DiscRamp(double from, double to, double curve = 0, int flags = 0, double aspect = 1);
  void RingRamp(double from, double to, double curve = 0);
  void PaintChrome();
  struct TLevels {
    double Top, Bottom;
  };
  void PaintUprightDisc(TLevels disc, TLevels ring);
  TColor32 BevelLight() const;
  void PaintBevelledCap();
  void PaintPellixCap();
  void PaintGlassCap();
  void PaintRetroCap();
  void PaintPointer();
  void PaintPointerOnGear();
  void PaintPointerOnCap();
  TColor32 PointerColor() const;
  float PointerOpacity() const { return Has(wwShowDisabled) ? 1 / 3.0f : 1; }
  void PaintPointerDot(double radius, double glow, double at);
  void PaintShadedLine(double from, double to, double width, TColor32 color, double first, double last);
  void PaintCapLine(double room, double end, double width);
  void PaintHole(double at, double radius, double from, double to);

  TVectorWheel& knob_;
  TDIB& image_;
  VectorRenderer* const v_;
  const TDispMetrics& metrics_;
  const double line_, thin_;  // widths of lines
  const double spoke_;        // half the width of marks
  const double fx_;           // how far the knob is lit up, 0 to 1
  double radius_, cx_, cy_;
  double angle_;  // the direction of the pointer
  TColor32 fill_, rail_, railShade_, cap_;
  TRect extent_;

  double knobRadius_ = 0, gearRadius_ = 0;
  double capRadius_ = 0, fullCapRadius_ = 0;  // now, and while the knob is not lit up
  double ringWidth_ = 0, ringRadius_ = 0;     // the line around the cap
  double pointerFrom_ = 0, pointerTo_ = 0;
};

}  // namespace meshlo
