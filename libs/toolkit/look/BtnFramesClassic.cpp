/*
 * Paints classic button frames from single-pixel lines and opaque fills, and draws the triangle
 * glyph through the vector renderer. DrawBtnFrame narrows the image's clip rectangle to the frame
 * and hands over to a ClassicPainter, whose Paint picks one routine by style. The line helpers
 * draw along the edges of `area_` and shrink it, so the order of the calls decides where a line
 * lands, and a fill of the area afterwards covers just what the lines left. DrawTriangleGlyph
 * shares none of this state.
 */
#include <numbers>

#include "bindings/abi/VectorRenderer.h"
#include "platform/Numbers.h"
#include "raster/DIB.h"
#include "toolkit/look/BtnFrames.h"

namespace meshlo {

namespace {

constexpr int Opaque = 256;
constexpr TPixel Black = 0xFF000000;

/// Paints frames of one-pixel lines from the outside in. `area_` is what remains to be painted.
class ClassicPainter {
 public:
  ClassicPainter(TDIB& image, const TRect& area, const ShadeBase& shade, bool pressed)
      : image_(image),
        area_(area),
        shade_(shade),
        pressed_(pressed),
        face_(SwapRedBlueOpaque(shade.Color)),
        dark_(SwapRedBlueOpaque(shade.Dark)),
        light_(SwapRedBlueOpaque(shade.Light)) {}

  void Paint(TBtnFrameStyle style) {
    switch (style) {
      case FS_Quesk3D:
      case FS_Quesk3D2:
        // Drawing the black frame does not shrink the area. Unpressed, Banded therefore paints
        // over the black lines on the left and top; pressed, black remains on all four sides. For
        // a 20 by 10 frame at the origin, the area becomes {0, 0, 19, 9} or, pressed, {1, 1, 19,
        // 9}.
        image_.FrameRectAlpha(area_, Black, Opaque, 1);
        if (pressed_) ++area_.Left, ++area_.Top;
        --area_.Right, --area_.Bottom;
        return Banded();
      case FS_QueskFlat2:
        return Banded();
      case FS_QueskGradient:
        return Gradient();
      case FS_Raised:
        pressed_ ? Bevel(dark_, light_) : Bevel(light_, dark_);
        return Fill();
      case FS_Engraved:
        return Engraved();
      case FS_Plain:
        return Fill();
      case FS_FlatBorder:
        return FlatBorder();
      case FS_Glass:
        return Glass();
      case FS_Glass2:
        DarkGlass();
        return;
      case FS_QueskFlatOld:
        return FlatOld();
      default:
        return;
    }
  }

 private:
  TPixel Shade(float t) const { return SwapRedBlueOpaque(ShadeBaseApply(shade_, t)); }

  void Dot(int x, int y, TPixel color) {
    if (image_.ClipRect().Contains({x, y})) image_.SetPixel(x, y, color);
  }
  void Fill(const TRect& rect, TPixel color) { image_.FillRectAlpha(rect, color, Opaque); }
  void Fill() { Fill(area_, face_); }
  /// Draws a line along the edges of the area, and shrinks the area by that line.
  void Bevel(TPixel topLeft, TPixel bottomRight) {
    image_.BevelRect(area_, topLeft, bottomRight, Opaque, 1);
    area_ = Grown(area_, -1);
  }
  void TopLeftLines(TPixel color) {
    Fill({area_.Left, area_.Top, area_.Right, area_.Top + 1}, color);
    Fill({area_.Left, area_.Top, area_.Left + 1, area_.Bottom}, color);
    ++area_.Left, ++area_.Top;
  }
  void BottomRightLines(TPixel color) {
    --area_.Right, --area_.Bottom;
    Fill({area_.Left, area_.Bottom, area_.Right + 1, area_.Bottom + 1}, color);
    Fill({area_.Right, area_.Top, area_.Right + 1, area_.Bottom}, color);
  }

  void Banded() {
    // Computed before the lines take their share of the height. At a height of 23, the unpressed
    // frame loses 3 rows and the middle row comes 10 below the remaining top; pressed, it comes 11
    // below, which moves the bands down by a pixel.
    int half = RoundToInt((area_.Height() - 3) * 0.5);
    if (pressed_) {
      TopLeftLines(dark_);
      BottomRightLines(Shade(-0.72f));
      ++half;
    } else {
      const TPoint corner{area_.Left, area_.Top};
      Bevel(light_, dark_);
      Dot(corner.X, corner.Y, Shade(1.65f));
      // A frame two pixels wide has nothing left after the bevel, and further lines would paint
      // over it.
      if (area_.Left >= area_.Right) return;
      BottomRightLines(Shade(0.25f));
      Dot(area_.Right - 1, area_.Bottom - 1, Shade(0.55f));
      if (area_.Left >= area_.Right) return;
    }
    const auto [left, top, right, bottom] = area_;
    const int middle = std::min(top + half, bottom);
    Fill({left, top, right, middle}, ColorAddBrightness(face_, pressed_ ? 4 : 5));
    Fill({left, middle, right, std::min(middle + 1, bottom)}, ColorAddBrightness(face_, -2));
    Fill({left, middle + 1, right, bottom}, ColorAddBrightness(face_, -4));
  }

  void VerticalGradient(float top, float bottom) {
    const int last = area_.Height() - 1;
    // The weight runs from 0 in the first row to 256 in the last. A single row has a `last` of 0
    // and stays unpainted, which also avoids a division by zero.
    for (int y = 0; y <= last && last > 0; ++y) {
      Fill({area_.Left, area_.Top + y, area_.Right, area_.Top + y + 1},
           BlendColors(Shade(bottom), Shade(top), y * 256 / last));
    }
  }

  void Gradient() {
    if (pressed_) {
      Bevel(Black, Black);
      TopLeftLines(dark_);
      return VerticalGradient(0.5f, -0.5f);
    }
    BottomRightLines(Black);
    Bevel(light_, dark_);
    Bevel(Shade(-0.3f), Shade(0.25f));
    VerticalGradient(0.55f, -0.1f);
    // Right and Bottom are just outside the area, so this hits the bottom right corner of the last
    // bevel.
    Dot(area_.Right, area_.Bottom, Shade(0.5f));
  }

  void Engraved() {
    Bevel(dark_, light_);
    if (pressed_) {
      TopLeftLines(Black);
    } else {
      Bevel(light_, dark_);
    }
    Fill();
  }

  void FlatBorder() {
    const int line = DefaultDispMetrics ? DefaultDispMetrics->LineWidth : 1;
    image_.FrameRectAlpha(area_, Black, Opaque, line);
    area_ = Grown(area_, -line);
    if (!pressed_) return image_.FramedFillRect(area_, Shade(1.4f), face_, Opaque, line);
    for (int i = 0; i < line; ++i) TopLeftLines(dark_);
    Fill();
  }

  /// Glass gets darker towards the bottom and has a light outline.
  void Glass() {
    const int down = pressed_ ? 1 : 0, last = area_.Height() - 1;
    const TPixel base = ColorAddBrightness(face_, 16 * down);
    // t falls from 1 in the first row to 1 - 0.5 / 0.8 = 0.375 in the last, so `row` is 16 darker
    // than the base at the top and 12 + 16 = 28 darker at the bottom. A single row gets a slope of
    // 0 instead of a division by zero.
    const double slope = last > 0 ? 0.5 / (last * 0.8) : 0;
    for (int y = 0; y <= last; ++y) {
      const double t = 1 - y * slope;
      const int edge = y == 0 || y == last, next = y == 1 || y == last - 1, upper = y <= 2;
      const TPixel row = ColorAddBrightness(base, -RoundToInt((1 - t * t) * 14) - 16);
      const int at = area_.Top + y;
      Fill({area_.Left + 1, at, area_.Right - 1, at + 1},
           ColorAddBrightness(row, 34 * edge - 18 - 6 * down + 10 * next + 2 * upper));
      const TPixel side = ColorAddBrightness(row, 12 * edge + 16 - 6 * down);
      Dot(area_.Left, at, side);
      Dot(area_.Right - 1, at, side);
    }
  }

  void DarkGlass() {
    const TPoint corner{area_.Left, area_.Top};
    Bevel(Shade(0.7f), Black);
    Dot(corner.X, corner.Y, Shade(2));
    Bevel(Black, Shade(-0.7f));
    Dot(area_.Right, area_.Bottom, face_);
    Fill(area_, Black);
  }

  void FlatOld() {
    if (pressed_) {
      TopLeftLines(dark_);
      return Fill();
    }
    const TPoint corner{area_.Left, area_.Top};
    Bevel(light_, dark_);
    Dot(corner.X, corner.Y, Shade(1.75f));
    Bevel(Shade(-0.3f), Shade(0.25f));
    Dot(area_.Right, area_.Bottom, Shade(0.55f));
    Fill();
  }

  TDIB& image_;
  TRect area_;
  const ShadeBase& shade_;
  const bool pressed_;
  const TPixel face_, dark_, light_;
};

}  // namespace

void DrawBtnFrame(TBtnFrameStyle style, TDIB& image, const TRect& rect, const ShadeBase& shade, bool pressed) {
  const TRect clip = image.ClipRect();
  // The lines of a very small frame would extend beyond it.
  if (image.IntersectClipRect(rect, ClipImage)) ClassicPainter(image, rect, shade, pressed).Paint(style);
  image.SetClipRect(clip, ClipImage);
}

void DrawTriangleGlyph(TDIB& image, TPixel color, int flags, float x, float y, float size, float aspect, float extra,
                       float angle) {
  VectorRenderer* engine = image.GetVectorEngine();
  if (!engine) return;
  double height = size * 0.5, top = -height * 0.5;
  if (!(flags & TriangleExactSize)) {
    // A size of 9 gives a height of 5 and a top of -2.5. With the half pixel that `at` adds, a
    // whole y puts both ends on pixel boundaries, y - 2 and y + 3.
    height = RoundToInt(size + 1) >> 1;
    top = -0.5 - ((RoundToInt(height) - 1) >> 1);
  }
  const double half = height * aspect, bottom = top + height;

  // The triangle is defined pointing down, then rotated.
  double s, c;
  // Down is 1.5 pi counterclockwise from the right, so that angle needs no rotation. For an angle
  // of 0, s is 1 and c is 0, which takes the tip from below the center to the right of it.
  SinCosDouble(angle - 1.5 * std::numbers::pi, s, c);
  const auto at = [&](double px, double py) { return TPointD{x + 0.5 - c * px + s * py, y + 0.5 + s * px + c * py}; };
  constexpr double hollow = 0.12;  // the sides curve in towards the tip
  const TPointD tip = at(0, bottom), left = at(-half, top), right = at(half, top);
  const TPointD leftBend = at(-hollow * half, bottom), rightBend = at(hollow * half, bottom);
  engine->BeginPath();
  engine->MoveTo(right.X, right.Y);
  engine->CubicTo(rightBend.X, rightBend.Y, rightBend.X, rightBend.Y, tip.X, tip.Y);
  engine->CubicTo(leftBend.X, leftBend.Y, leftBend.X, leftBend.Y, left.X, left.Y);
  // The path is still open here and runs from the right over the tip to the left, so the outline
  // has no base line.
  if (flags & TriangleOutline) {
    engine->SetLineWidth(extra);
    if (!(flags & TriangleKeepsPaint)) engine->SetLineColor(ExchangeRedBlue(color));
    return engine->DrawPath(VectorStrokePath);
  }
  if (extra != 0) {
    // This is the control point of the curve, which itself goes half as deep: with a height of 6
    // and an `extra` of 0.5, the point lies 3 pixels in from the base and the curve reaches 1.5.
    const TPointD notch = at(0, top + height * extra);
    engine->QuadTo(notch.X, notch.Y, right.X, right.Y);
  }
  engine->ClosePath();
  if (!(flags & TriangleKeepsPaint)) engine->SetFillColor(ExchangeRedBlue(color));
  engine->DrawPath(VectorFillPath);
}

}  // namespace meshlo
