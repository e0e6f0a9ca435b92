#pragma once

#include "controls/PickedColor.h"
#include "raster/DIB.h"

namespace meshlo {

enum TPickerMode : int { HueCircle, HueBox, PresetGrid };

/// The area in which the user picks hue and saturation: a circle with red at the top and gray in its middle, or a box
/// with the hues from left to right and gray at its bottom. With Snap it has 16 hues and 6 saturations.
struct THueField {
  TPickerMode Mode = HueCircle;
  int Width = 0, Height = 0;
  int Margin = 0;
  float Scale = 1;
  bool Snap = false;
  bool OnlySafe = false;  // colors outside SafeColors are shown in gray

  bool Contains(int x, int y) const;
  /// Returns the hue and saturation at the nearest point of the field, with this lightness.
  TPickedColor ColorAt(int x, int y, float lum) const;
  TPointD PlaceOf(const TPickedColor& color) const;
  /// Draws the whole area. Grid lines have the color `line` in a box, and that of the background in a circle.
  void Draw(TDIB& image, TPixel background, TPixel line) const;

 private:
  /// Fractions of 1: Hue around the circle or across the box, Sat as the distance from gray.
  struct TPlace {
    double Hue, Sat;
  };
  double Radius() const { return Width / 2 - Margin - Scale; }
  TPlace PlaceAt(double x, double y) const;
  void DrawCircleGuides(TDIB& image, TPixel line) const;
  void DrawBoxGuides(TDIB& image, TPixel line) const;
};

}  // namespace meshlo
