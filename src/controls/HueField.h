#pragma once

#include "controls/PickedColor.h"
#include "raster/DIB.h"

namespace meshlo {

enum TPickerMode : int { HueCircle, HueBox, PresetGrid };

/// The area in which hue and saturation are picked: a circle with red at the top and grey in its middle, or a box with
/// the hues from left to right and grey at its bottom. With Snap it has 16 hues and 6 saturations.
struct THueField {
  TPickerMode Mode = HueCircle;
  int Width = 0, Height = 0;
  int Margin = 0;
  float Scale = 1;
  bool Snap = false;
  bool OnlySafe = false;  // other colours are shown grey

  bool Contains(int x, int y) const;
  /// Hue and saturation of the nearest place in the field, with this lightness.
  TPickedColor ColorAt(int x, int y, float lum) const;
  TPointD PlaceOf(const TPickedColor& color) const;
  /// An image of the whole area. `line` is what parts its colours.
  void Draw(TDIB& image, TPixel ground, TPixel line) const;

 private:
  /// Parts of 1: around the circle or across the box, and away from grey.
  struct TPlace {
    double Hue, Sat;
  };
  double Radius() const { return Width / 2 - Margin - Scale; }
  TPlace PlaceAt(double x, double y) const;
  void DrawCircleGuides(TDIB& image, TPixel line) const;
  void DrawBoxGuides(TDIB& image, TPixel line) const;
};

}  // namespace meshlo
