/*
 * Paints check marks whose look moves gradually between unchecked and checked. PaintFace prepares
 * the colors and creates a MarkPainter for one paint; its constructor blends the colors for the
 * current animation amount, and Paint chooses the drawing for the style. Shapes are stacked from
 * back to front, so the order of the calls matters. For a gradient, the engine first gets the
 * geometry, then Ramp sets the colors, and only then is the shape filled.
 */
#include "toolkit/buttons/CheckBoxes.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "bindings/abi/VectorRenderer.h"
#include "platform/Numbers.h"
#include "raster/SystemColors.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickCheckBox)
MESHLO_DEFINE_CLASS(TVectorCheckBox)

void TQuickCheckBox::Create(TComponent* owner) {
  // Runs before the defaults are set, so that it cannot overwrite them.
  Super::Create(owner);
  SetStyle(FS_Plain);
  TextAlign = ttaBitmapRight;
  Spacing = 4;
  PopupAlign = Popup_Normal;
}

void TVectorCheckBox::Create(TComponent* owner) {
  Super::Create(owner);
  SetStyle(FS_VectorTransparent);
  SetOptions(Options() | tbTransparent);
  ExtraColor = clNone;
}

void TVectorCheckBox::ChangeScale(int m, int d) {
  // A size of 0 stays 0, so an automatic size remains automatic.
  CheckSize = MulDiv(CheckSize, m, d);
  Super::ChangeScale(m, d);
}

TPoint TVectorCheckBox::GlyphSize() {
  // The automatic size is a quarter of the height, but at least a text row and at most the height.
  // With a row height of 16, a height of 100 gives 25, 20 gives 16 and 12 gives 12.
  const int size = CheckSize != 0 ? CheckSize : std::min(std::max(Height() / 4, QuickFont()->RowHeight(1)), Height());
  return {size, size};
}

namespace {

// Rings begin this much further inside the disc they surround, so that no gap shows between the
// two smoothed edges.
constexpr auto Seam = static_cast<float>(SeamOverlap);

// The colors are already blended with the background if the box is disabled. PlainRim replaces the
// shaded rim of some round styles by a ring in the color Rim.
struct MarkColors {
  TColor32 Off, On, Gloss;
  TColor32 Rim;
  bool PlainRim;
};

class MarkPainter {
 public:
  // `on` runs from 0 for unchecked to 1 for checked. At 0.25, Part(256) is 64, so the face takes a
  // quarter of its color from On. The image, engine and metrics are kept by reference and must
  // outlive the painter.
  MarkPainter(TDIB& image, VectorRenderer& engine, const TRect& place, const TDispMetrics& metrics,
              const MarkColors& colors, float on)
      : image_(image),
        engine_(engine),
        place_(place),
        metrics_(metrics),
        colors_(colors),
        on_(on),
        x_(static_cast<float>(place.Left + place.Right) / 2),
        y_(static_cast<float>(place.Top + place.Bottom) / 2),
        face_(Opaque(BlendColors(colors.On, colors.Off, Part(256)))),
        dark_(ColorAddBrightness(face_, -176)) {
    // The gloss of an unchecked mark comes from the Off color, brightened by its own luma, so a
    // dark color reflects less.
    const TColor32 off = ColorAddBrightness(colors.Off, ColorLuma(colors.Off));
    gloss_ = Opaque(BlendColors(colors.Gloss, off, Part(256)));
  }

  void Paint(TVectorCheckBoxCheckStyle style) {
    // Settings left in the engine by earlier drawing would otherwise affect the mark.
    engine_.ResetState();
    switch (style) {
      case VCS_Flat:
      case VCS_FlatRound:
        return Flat(style == VCS_FlatRound);
      case VCS_RectangleLed:
        return Bar(false);
      case VCS_RectangleLedVert:
        return Bar(true);
      case VCS_Zint:
        return Framed();
      default:
        return Led(style);
    }
  }

 private:
  static TColor32 Opaque(TColor32 color) { return color | 0xFF000000; }
  // Keeps the color and clears just the alpha, so that a gradient towards it fades out without
  // turning darker.
  static TColor32 Clear(TColor32 color) { return color & 0xFFFFFF; }
  int Part(float whole) const { return RoundToInt(on_ * whole); }

  // An inner radius of 0 gives a full disc. The image needs red and blue swapped and the center
  // moved by half a pixel, while engine calls take the colors and x_, y_ as they are. Both
  // conventions must be kept for rings and lenses to stay concentric.
  void Ring(float inner, float outer, float opacity, TColor32 color) {
    image_.FillCircleAA(SwapRedBlueOpaque(color), x_ - 0.5f, y_ - 0.5f, inner, outer, opacity);
  }
  void Ramp(TColor32 from, TColor32 to, float curve = 0, int flags = 0) {
    image_.SetVectorGradient(from, to, curve, flags, VectorFillPaint);
  }

  void Led(TVectorCheckBoxCheckStyle style) {
    constexpr TColor32 white = 0xFFFFFF, black = 0;
    const float half = static_cast<float>(place_.Height()) / 2;
    // With a height of 28 and a LineWidthF of 1, half is 14 and rim is the smaller of 4 and 3.
    // This makes edge 14.5 - 1.75 = 12.75 and the lens 11, or 14 for a fully lit VCS_Brellow.
    const float rim = std::min(std::max(std::nearbyint(half * 2 / 7), 2.0f), metrics_.LineWidthF * 3);
    const float edge = half + 0.5f - std::max(rim / 2 + 0.25f, 1.5f);  // inner radius of the light on the rim
    // The lens of VCS_Brellow grows when it lights up. That of VCS_RoundLed2 has a slightly smaller seat.
    float lens = half - rim + (style == VCS_Brellow ? rim * on_ : 0);
    const float seat = lens + (style == VCS_RoundLed2 ? -0.1f : 0.1f);
    if (colors_.PlainRim && (style == VCS_RoundLed || style == VCS_RoundLed3)) {
      Ring(seat - Seam, edge + 0.5f, 0.8f, colors_.Rim);
      return Lens(lens);
    }
    const bool shadowed = style == VCS_RoundLed3;
    // From back to front: the dark ring around the seat, the seat itself, then light or shadow on
    // the outer rim. The lens covers most of the seat.
    Ring(seat - Seam, shadowed ? lens + 0.3f : edge + 0.5f, 0.8f, dark_);
    Ring(0, seat, 1, ColorAddBrightness(face_, -8));
    shadowed ? Ring(edge + 0.2f, half + 1, 0.3f, black) : Ring(edge, half + 0.5f, 0.3f, white);
    if (style == VCS_RoundLed2) return FlatLens(lens, half);
    if (style == VCS_Brellow) {
      // With the numbers above, the halo starts at 16.55, outside the 14 of the mark itself.
      const float halo = edge - (half - rim) + 0.3f + half + 0.5f;
      Ring(halo, halo + std::max(rim / 2 + 0.25f, 1.5f), 0.2f, white);
    }
    Lens(lens);
    if (style != VCS_Brellow) return;
    const float width = static_cast<float>(place_.Width()) * 0.1f, height = static_cast<float>(place_.Height()) * 0.3f;
    // An upright bar in the Off color fades in on the lit lens. Its opacity is 0 while the box is
    // unchecked.
    image_.FillRectF({x_ - width, y_ - height, x_ - 0.5f + width, y_ - 0.5f + height}, SwapRedBlueOpaque(colors_.Off),
                     Part(256), 2);
  }

  /// Draws a lens that is lit from below, with a reflection.
  void Lens(float radius) {
    // The second ellipse lies inside the first and is shifted down by gap. For a radius of 11, the
    // first reaches 10 up and down, the second about 8.5 up and 9.8 down, which leaves a thicker
    // edge at the top.
    const double r = radius - 1, inner = r - 0.22, gap = std::max(inner * 0.065, 0.5);
    engine_.SetRadialGradientFocus(x_, y_ + r + 0.5, 2 * r, 0, 1, VectorFillPaint);
    Ramp(face_, gloss_, 1.4f, 2);
    engine_.DrawEllipse(x_, y_, 0.95 * r, r);
    engine_.SetRadialGradientFocus(x_, y_ - inner + 0.5, 2 * inner, 0, 1.4, VectorFillPaint);
    Ramp(face_, gloss_, 0.1f);
    engine_.DrawEllipse(x_, y_ + gap, 0.95 * inner, inner - gap);
  }

  void FlatLens(float radius, float half) {
    const double r = radius - 1, inner = r - 0.22;
    // The brightening runs from 64 when unchecked to 224 when checked.
    const TColor32 bright = ColorAddBrightness(face_, Part(160) + 64);
    engine_.SetLinearGradient(x_, y_ - r, x_, y_ + inner, VectorFillPaint);
    Ramp(face_, bright);
    engine_.DrawEllipse(x_, y_, 0.95 * inner, inner);

    // A crescent of light along the upper edge.
    const double width = std::max(half / 7, 1.0f), light = r - width / 2;
    engine_.SetLinearGradient(x_, y_ - light, x_, y_ - light / 2, VectorFillPaint);
    Ramp(bright, Clear(bright));
    engine_.BeginPath();
    engine_.MoveTo(x_ - r, y_);
    // The outer arc runs to the right and the inner one back to the left, so the path encloses
    // just the band between them.
    engine_.ArcTo(r, r, 0, false, true, x_ + r, y_);
    engine_.LineTo(x_ + r - width, y_);
    engine_.ArcTo(r - width, r - width, 0, false, false, x_ - r + width, y_);
    engine_.ClosePath();
    engine_.DrawPath(VectorFillPath);
  }

  /// Draws a ring that contracts around a dot when the box is checked.
  void Flat(bool round) {
    const auto width = static_cast<float>(place_.Width()), height = static_cast<float>(place_.Height());
    const float size = std::min(width, height), line = std::max(size * 0.1f, 1.2f);
    const float margin = std::nearbyint(metrics_.LineWidthF * 0.8f), in = on_ * margin;
    if (round) {
      engine_.BeginPath();
      engine_.AddEllipse(x_, y_, width / 2 - in, height / 2 - in, 1);
    } else {
      TCornerGeometry shape;
      shape.Rect = {float(place_.Left) + in, float(place_.Top) + in, float(place_.Right) - in,
                    float(place_.Bottom) - in};
      // Radii of half the size make the corners meet in the middle of the sides, so no straight
      // edge remains. While the box is being checked, the curve value rises from 0.5 to 1 and the
      // shape turns by up to 45 degrees.
      shape.RadiusX.fill(width / 2 - in);
      shape.RadiusY.fill(height / 2 - in);
      shape.Mode.fill(1);
      shape.Curve.fill(0.5f + on_ * 0.5f);
      image_.AddRoundedShapePath(shape);
      image_.VectorRotateAbout(x_, y_, on_ * std::numbers::pi_v<float> / 4, 0, 0);
    }
    // A quarter of the On color is mixed in even when the box is unchecked.
    engine_.SetLineColor(Opaque(BlendColors(colors_.On, colors_.Off, Part(192) + 64)));
    engine_.SetStrokeWidths(0, line);
    engine_.DrawPath(VectorStrokePath);
    image_.ResetVectorPath();
    // For a size of 20, a line of 2 and a margin of 1, the dot grows from 3.2 to (20 - 10 - 2) / 2
    // = 4.
    const float dot = (0.8f + on_ * 0.2f) * (size - 5 * line - 2 * margin) / 2;
    if (on_ > 0) Ring(0, dot + 0.5f, on_, colors_.On);
  }

  void Bar(bool upright) {
    // Places an edge halfway to the center, on a whole pixel. For 0 to 20 with the center at 10,
    // the edges are 4.75 and 14.75, rounded to 5 and 15, so the bar takes up the middle half.
    const auto halfWay = [](int edge, float middle) {
      return std::nearbyint((static_cast<float>(edge) + middle - 0.5f) / 2);
    };
    TRectF bar = ToRectF(place_);
    if (upright) {
      bar.Left = halfWay(place_.Left, x_);
      bar.Right = halfWay(place_.Right, x_);
    } else {
      bar.Top = halfWay(place_.Top, y_);
      bar.Bottom = halfWay(place_.Bottom, y_);
    }
    const auto shrink = [&] {
      const float by = metrics_.LineWidthF / 2;
      bar = {bar.Left + by, bar.Top + by, bar.Right - by, bar.Bottom - by};
    };
    image_.FillRectF(bar, SwapRedBlueOpaque(dark_), 256, 2);
    shrink();
    image_.FillRectF(bar, SwapRedBlueOpaque(ColorAddBrightness(face_, -8)), 256, 2);
    const TColor32 bright = ColorAddBrightness(face_, Part(32) + 32);
    // The gradient spans `light` from corner to corner, but the area filled is `bar` as it is at
    // the time of the call.
    const auto fill = [&](const TRectF& light, TColor32 from, TColor32 to) {
      engine_.SetLinearGradient(light.Left, light.Top, light.Right, light.Bottom, VectorFillPaint);
      Ramp(from, to);
      engine_.FillRectangle(bar.Left, bar.Top, bar.Right, bar.Bottom);
    };
    // Copied before the bar shrinks, so that the first gradient still spans the larger rectangle.
    const TRectF outer = bar;
    shrink();
    fill(outer, face_, bright);
    fill(bar, bright, Clear(bright));
  }

  /// Draws a small light in a sunken frame.
  void Framed() {
    const int two = metrics_.ScaleFloor(2), one = metrics_.ScaleFloor(1);
    TRect frame = place_;
    int radius = metrics_.ScaleFloor(static_cast<float>(frame.Height()) * 0.125f);
    const auto shrink = [&] {
      frame = Grown(frame, -one);
      // The radius shrinks with the frame to keep the corners parallel, and stops at 0.
      radius = std::max(radius - one, 0);
    };
    for (const int alpha : {70, 60, 90}) {
      image_.FrameRoundRect(frame, radius, two, 0xFF000000, alpha);
      shrink();
    }
    image_.FillRoundRect(frame, radius, 0xFFFFFFFF, 20);

    // The light is drawn at 65 percent of the size, which leaves room for the frame.
    const float half = static_cast<float>(place_.Height()) / 2 * 0.65f;
    const float lens = half - std::min(std::max(std::nearbyint(half * 2 / 7), 2.0f), metrics_.LineWidthF * 3);
    Ring(lens + 0.1f - Seam, lens + 0.3f, 0.8f, dark_);
    Ring(0, lens + 0.1f, 1, ColorAddBrightness(face_, -8));
    Lens(lens);
  }

  // The order of these members matters: they are initialized as declared, face_ needs colors_ and
  // on_, and dark_ needs face_.
  TDIB& image_;
  VectorRenderer& engine_;
  const TRect place_;
  const TDispMetrics& metrics_;
  const MarkColors colors_;
  const float on_;
  const float x_, y_;  // the center
  const TColor32 face_, dark_;
  TColor32 gloss_;
};

}  // namespace

void TVectorCheckBox::PaintFace(const TRect& rect) {
  TDIB& image = *QuickCanvas().DIB;
  VectorRenderer* engine = image.GetVectorEngine();
  // Without a vector engine, no mark is painted.
  if (!engine || rect.Empty()) return;
  // A disabled mark is as faint as its caption.
  const TColor32 back = RGBOf(GetParentBackgroundColor(this));
  // At 100 of 256, a disabled mark keeps about 39 percent of its colors, and the rest comes from
  // the background.
  const int strength = Enabled() && !(Options() & tbShowDisabled) ? 256 : 100;
  const auto rgb = [=](TColor color) { return BlendColors(RGBOf(color), back, strength); };
  const MarkColors colors{rgb(CheckOffColor), rgb(CheckOnColor), rgb(CheckGlossColor), rgb(ExtraColor),
                          ExtraColor != clNone};
  MarkPainter(image, *engine, rect, DispMetrics(), colors, GetFXAmount()).Paint(CheckStyle);
}

}  // namespace meshlo
