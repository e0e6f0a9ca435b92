/*
 * Describes the outlines of button frames: which shape each corner has, how much room the corners
 * leave for content, and which flags a border style stands for. GetCornerGeometry asks ShapeOf for
 * one corner after another and turns the answers into the radii, curves and modes from which the
 * image builds a path. Painting and hit testing share this path, so they agree on the shape.
 * ShrinkToFrameContent uses a separate table of insets, which has to be kept in step when a corner
 * style is added. DrawQuickBorder is independent of all this and draws simple rectangular borders
 * pixel by pixel.
 */
#include "toolkit/look/BtnFrames.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "bindings/abi/VectorRenderer.h"
#include "raster/DIB.h"

namespace meshlo {

namespace {

// The position in the table is the value of the style, so the order must match the enum. The
// assertion below only catches a wrong number of entries.
constexpr TQuickBorderStyleEx BorderStyleExTable[] = {
    0,                                 // bsNone
    0,                                 // bsUnknown
    bsxOldRaised,                      // bsRaised
    bsxOldRounded | bsxSingle,         // bsRounded
    bsxBlackFill | bsxSingle,          // bsBlack
    bsxSingle,                         // bsSingle
    bsxOldFlat | bsxSingle,            // bsFlatSingle
    bsxOpaque | bsxSingle,             // bsOpaqueSingle
    bsxMiter | bsxSingle,              // bsMiterSingle
    bsxMiter | bsxOpaque | bsxSingle,  // bsOpaqueMiterSingle
    bsxColor | bsxSingle,              // bsColorSingle
    bsxMiter | bsxColor | bsxSingle,   // bsColorMiterSingle
    bsxRoom | bsxSingle,               // bsRoomSingle
    bsxDouble,                         // bsDouble
    bsxOldFlat | bsxDouble,            // bsFlatDouble
    bsxOpaque | bsxDouble,             // bsOpaqueDouble
    bsxMiter | bsxDouble,              // bsMiterDouble
    bsxColor | bsxDouble,              // bsColorDouble
    bsxOpaque | bsxDoubleOutline,      // bsOutlineDouble
    bsxOpaque | bsxDoubleAlt,          // bsOpaqueDoubleAlt
};
static_assert(std::size(BorderStyleExTable) == static_cast<int>(TQuickBorderStyle::bsOpaqueDoubleAlt) + 1);

constexpr double TwoThirds = 0.6666666666666666;
constexpr double ArrowIn = 0.3709171875;
constexpr double Skew = 0.6590990257655001;

/// The sizes from which corner shapes are computed. A vertical shape (_V) is the horizontal one with width and height
/// exchanged.
struct FrameSizes {
  // Half the size of the whole frame. Unlike the outline's size below, it stays the same for all
  // four corners.
  float HalfWidth, HalfHeight;
  float Width, Height;  // the outline's size, after the previous corners have changed it
  const TDispMetrics* Metrics;

  float Half() const { return HalfWidth < HalfHeight ? HalfWidth : HalfHeight; }
  FrameSizes Exchanged() const { return {HalfHeight, HalfWidth, Height, Width, Metrics}; }
};

struct CornerShape {
  float RadiusX = 0, RadiusY = 0;
  float Curve = 1;
  std::uint8_t Mode = 0;

  // Radii swap along with the axes. Modes 0 and 1 serve both directions, while mode 4 becomes 5
  // and mode 8 becomes 9.
  CornerShape Exchanged() const {
    // From mode 2 on, each horizontal curve is followed by its vertical counterpart.
    return {RadiusY, RadiusX, Curve, static_cast<std::uint8_t>(Mode >= 2 ? Mode + 1 : Mode)};
  }
};

float Single(double value) { return static_cast<float>(value); }

float Smaller(float a, float b) { return a < b ? a : b; }

// Most shapes are measured by half the height or half the shorter side, so they grow with the
// frame; a few depend on the display scale alone. Kinds without a case get radii of 0, which means
// a square corner.
CornerShape ShapeOf(TBtnCornerStyle kind, const FrameSizes& s) {
  const float half = s.Half(), hw = s.HalfWidth, hh = s.HalfHeight;
  const auto even = [](float radius, float curve, std::uint8_t mode) {
    return CornerShape{radius, radius, curve, mode};
  };
  // Pads stay one scaled pixel short of a full half, so opposite corners don't quite meet.
  const float padded = half - static_cast<float>(s.Metrics->ScaleFloor(1));
  switch (kind) {
    case BC_Rounded_Light:
      return even(Single(s.Metrics->Scale * 0.3333333333333333), 1, 1);
    case BC_Rounded_Medium:
      return even(s.Metrics->Scale * 3.5f, 1, 1);
    case BC_Rounded_Full:
    case BC_Rounded_Full_MoreRoom:
      return even(half, 1, 1);
    case BC_Rounded_Full_H:
      return even(hh, 1, 1);
    case BC_Rounded_Rel_Light:
      return even(Single(half * 0.0625), 1, 1);
    case BC_Balloon_Light:
      return even(Single(half * 0.3333333333333333), 0, 1);
    case BC_Balloon_Medium:
      return even(Single(half * TwoThirds), 0, 1);
    case BC_Balloon_Full:
      return {hw, hh, 0.5f, 1};
    case BC_CRT:
      return {hw, hh, 0, 1};
    case BC_Pad_Soft:
      return even(padded, 0.92f, 12);
    case BC_Pad_Light:
      return even(padded, 0.92f, 13);
    case BC_Pad_Medium:
      return even(padded, 0.84f, 13);
    case BC_Pad_Full:
      return even(padded, 0.76f, 13);
    case BC_Pad_Cut:
      return even(Single(half * 0.4), 1.0f / 3, 12);
    case BC_Bulge_H:
      return {static_cast<float>(s.Metrics->ScaleFloor(4)), half, 2.0f / 3, 1};
    case BC_Drop_H:
      return {Smaller(hw, Single(hh * TwoThirds)), hh, 1, 1};
    case BC_Bean:
      return {hw, hh, 0.15f, 1};
    case BC_Bean_H:
      return {Smaller(hw, Single(hh * TwoThirds)), hh, 0.15f, 1};
    case BC_Bean_Alt_H:
      return {Smaller(s.Metrics->ScaleFloat(11), half), Smaller(s.Metrics->ScaleFloat(11), hh), 0.15f, 1};
    case BC_Cushion_Light_H:
      return {Smaller(hw, Single(hh * 0.4)), hh, 0, 1};
    case BC_Cushion_Medium_H:
      return {Smaller(hw, hh * 0.5f), hh, 0.1f, 1};
    case BC_Drop_In_H:
      // A negative radius marks a corner that flares outwards. GetCornerGeometry relies on the
      // sign when it sets the side back.
      return {-Smaller(hw, Single(hh * TwoThirds)), hh, 1, 1};
    case BC_Arrow_In_H:
      // Rounding keeps the tip at the same fraction of a pixel for every height. Half a height of
      // 20 gives -7.42, then -7, and finally -6.85.
      return {Single(std::nearbyint(hh * -ArrowIn) + 0.15), hh, 0.45f, 4};
    case BC_Arrow_Out_H:
      return {Single(std::nearbyint(hh * 0.8242604166666667)), hh, 0.225f, 2};
    case BC_Skew_H:
      // Skews use the full height of the outline, because the slant runs along the whole side. A
      // height of 20 gives a horizontal radius of about 13.18.
      return {Single(s.Height * Skew), s.Height, 0.3f, 8};
    case BC_AltSkew_H:
      return {Single(s.Height * 0.712132034354), s.Height, 0.3f, 10};
    case BC_SharpSkew_H:
      return {s.Height * 0.5f, s.Height, 1, 0};
    case BC_Skew_H2:
      return {Single(s.Height * Skew / 1.6), s.Height, 0.3f, 8};
    case BC_Rounded_Full_V:
      // Vertical kinds exchange the sizes, compute the horizontal shape and exchange the result
      // back. For BC_Drop_V in a frame of 40 by 100, the horizontal shape is computed with halves
      // of 50 and 20 and gets radii of 13.33 and 20, which end up as 20 across and 13.33 down.
      return ShapeOf(BC_Rounded_Full_H, s.Exchanged()).Exchanged();
    case BC_Bulge_V:
      return ShapeOf(BC_Bulge_H, s.Exchanged()).Exchanged();
    case BC_Drop_V:
      return ShapeOf(BC_Drop_H, s.Exchanged()).Exchanged();
    case BC_Bean_V:
      return ShapeOf(BC_Bean_H, s.Exchanged()).Exchanged();
    case BC_Arrow_In_V:
      return ShapeOf(BC_Arrow_In_H, s.Exchanged()).Exchanged();
    case BC_Arrow_Out_V:
      return ShapeOf(BC_Arrow_Out_H, s.Exchanged()).Exchanged();
    case BC_Skew_V:
      return ShapeOf(BC_Skew_H, s.Exchanged()).Exchanged();
    case BC_AltSkew_V:
      return ShapeOf(BC_AltSkew_H, s.Exchanged()).Exchanged();
    case BC_SharpSkew_V:
      return ShapeOf(BC_SharpSkew_H, s.Exchanged()).Exchanged();
    default:
      return {};
  }
}

FrameSizes SizesOf(const TRectF& frame, const TRectF& outline, const TDispMetrics* metrics) {
  return {(frame.Right - frame.Left) * 0.5f, (frame.Bottom - frame.Top) * 0.5f, outline.Right - outline.Left,
          outline.Bottom - outline.Top, metrics};
}

}  // namespace

// A value outside the table, including a negative one, which becomes a huge index, gives no flags.
TQuickBorderStyleEx BorderStyleToEx(TQuickBorderStyle style) {
  const auto index = static_cast<std::size_t>(style);
  return index < std::size(BorderStyleExTable) ? BorderStyleExTable[index] : 0;
}

TQuickBorderStyle BorderStyleFromEx(TQuickBorderStyleEx flags) {
  // The first match wins. Flags of 0 therefore give bsNone, although bsUnknown has the same entry.
  // A combination that isn't in the table becomes bsUnknown, and converting that back loses the
  // flags.
  const auto found = std::ranges::find(BorderStyleExTable, flags);
  return found == std::end(BorderStyleExTable) ? TQuickBorderStyle::bsUnknown
                                               : static_cast<TQuickBorderStyle>(found - BorderStyleExTable);
}

int BorderLineCount(TQuickBorderStyleEx flags) {
  // The single flag takes precedence over the double ones. Styles with neither, such as bsRaised,
  // count as 0 lines.
  if (flags & bsxSingle) return 1;
  return flags & (bsxDouble | bsxDoubleAlt | bsxDoubleOutline) ? 2 : 0;
}

int BorderLineCount(TQuickBorderStyle style) { return BorderLineCount(BorderStyleToEx(style)); }

void GetCornerGeometry(const TBtnFrameInfo& info, TCornerGeometry& geometry) {
  const TRectF& frame = info.Rect;
  TRectF& outline = geometry.Rect;
  outline = frame;
  // Corners go clockwise from the top left. Each one sees the outline as the earlier ones left it,
  // so the order matters: a skew that follows a vertical inward arrow is computed from the reduced
  // height.
  for (std::size_t i = 0; i < 4; ++i) {
    const TBtnCornerStyle kind = info.Corners[i];
    const CornerShape shape = ShapeOf(kind, SizesOf(frame, outline, info.Metrics));
    geometry.RadiusX[i] = shape.RadiusX;
    geometry.RadiusY[i] = shape.RadiusY;
    geometry.Curve[i] = shape.Curve;
    geometry.Mode[i] = shape.Mode;
    // These corners flare out: the side is set back, and only the corner reaches the frame.
    const bool left = i == 0 || i == 3, top = i < 2;
    if (kind == BC_Drop_In_H || kind == BC_Arrow_In_H) {
      // The radius is negative, so subtracting it moves the side inwards: a left side at 10 with a
      // radius of -6.85 goes to 16.85. Both corners of a side start from the frame, and the larger
      // setback wins instead of the two adding up.
      left ? outline.Left = std::max(outline.Left, frame.Left - shape.RadiusX)
           : outline.Right = std::min(outline.Right, frame.Right + shape.RadiusX);
    } else if (kind == BC_Arrow_In_V) {
      top ? outline.Top = std::max(outline.Top, frame.Top - shape.RadiusY)
          : outline.Bottom = std::min(outline.Bottom, frame.Bottom + shape.RadiusY);
    }
  }
}

void AddFrameShapePath(const TBtnFrameInfo& info, TDIB& image) {
  TCornerGeometry geometry;
  GetCornerGeometry(info, geometry);
  image.AddRoundedShapePath(geometry);
}

bool FrameShapeHitTest(const TBtnFrameInfo& info, TDIB& image, int x, int y) {
  // The path is added to `image` even if the image turns out to have no vector engine. In that
  // case no point counts as a hit.
  AddFrameShapePath(info, image);
  VectorRenderer* renderer = image.GetVectorEngine();
  return renderer && renderer->HitTest(x, y, 0);
}

namespace {

/// How far a corner extends into the room for the caption.
struct Inset {
  double X = 0, Y = 0;
  Inset Exchanged() const { return {Y, X}; }
};

// These insets are smaller than most of the radii in ShapeOf, because a caption may reach into the
// curve as long as it doesn't touch the outline. Kinds without a case take no room.
Inset InsetOf(TBtnCornerStyle kind, const FrameSizes& s) {
  const float half = s.Half(), hw = s.HalfWidth, hh = s.HalfHeight;
  switch (kind) {
    case BC_Rounded_Full:
      return {half * 0.25, half * 0.25};
    case BC_Rounded_Full_MoreRoom:
      return {half * 0.1, half * 0.1};
    case BC_Rounded_Full_H:
    case BC_Arrow_Out_H:
      return {hh * 0.25, 0};
    case BC_Rounded_Full_V:
    case BC_Arrow_Out_V:
      // A third here, but a quarter in the horizontal case, so this can't be derived by exchanging
      // the sizes.
      return {0, hw * (1.0f / 3)};
    case BC_Drop_H:
      return {0.25 * (half * TwoThirds), 0};
    case BC_Drop_In_H:
      return {half * TwoThirds, 0};
    case BC_Arrow_In_H:
      return {std::nearbyint(hh * ArrowIn), 0};
    case BC_Skew_H:
    case BC_AltSkew_H:
    case BC_SharpSkew_H:
    case BC_Skew_H2:
      return {s.Height * 0.3, 0};
    case BC_Drop_V:
      return InsetOf(BC_Drop_H, s.Exchanged()).Exchanged();
    case BC_Arrow_In_V:
      return InsetOf(BC_Arrow_In_H, s.Exchanged()).Exchanged();
    case BC_Skew_V:
    case BC_AltSkew_V:
    case BC_SharpSkew_V:
      // The horizontal skews all have the same inset, so one of them can stand for each vertical
      // kind.
      return InsetOf(BC_Skew_H, s.Exchanged()).Exchanged();
    default:
      return {};
  }
}

}  // namespace

// Each side moves in by the larger inset of its two corners. A frame of 100 by 40 with four
// BC_Rounded_Full corners loses 5 on every side. The rectangle is changed in place, so a second
// call would shrink it again.
void ShrinkToFrameContent(TBtnFrameInfo& info) {
  constexpr double tiny = 0x1p-16;
  const FrameSizes sizes = SizesOf(info.Rect, info.Rect, info.Metrics);
  Inset in[4];
  // All insets are computed before the rectangle changes, so they refer to the full frame.
  for (std::size_t i = 0; i < 4; ++i) in[i] = InsetOf(info.Corners[i], sizes);
  info.Rect.Left = Single(info.Rect.Left + std::max(in[0].X, in[3].X) + tiny);
  info.Rect.Right = Single(info.Rect.Right - std::max(in[1].X, in[2].X) - tiny);
  info.Rect.Top = Single(info.Rect.Top + std::max(in[0].Y, in[1].Y) + tiny);
  info.Rect.Bottom = Single(info.Rect.Bottom - std::max(in[2].Y, in[3].Y) - tiny);
}

void GetFrameInnerSpan(const TBtnFrameInfo& info, bool vertical, float& first, float& last) {
  TCornerGeometry geometry;
  GetCornerGeometry(info, geometry);
  const auto& radii = vertical ? geometry.RadiusY : geometry.RadiusX;
  // How much of the side a corner uses up. Beans curve so gently that the whole side counts as
  // usable, and an outward arrow gives back 15 % of its radius.
  const auto reach = [&](std::size_t corner) {
    switch (info.Corners[corner]) {
      case BC_Bean:
      case BC_Bean_H:
      case BC_Bean_V:
      case BC_Bean_Alt_H:
        return 0.0f;
      case BC_Arrow_Out_H:
        return radii[corner] * 0.85f;
      default:
        return radii[corner];
    }
  };
  constexpr std::size_t topRight = 1, bottomRight = 2, bottomLeft = 3;
  // Measured along the right side or the bottom side; the top left corner is never looked at. A
  // frame from 0 to 100 that is 40 high and has BC_Arrow_Out_H corners has radii of 16, so the
  // span is 13.6 to 86.4.
  first = vertical ? info.Rect.Top + reach(topRight) : info.Rect.Left + reach(bottomLeft);
  last = (vertical ? info.Rect.Bottom : info.Rect.Right) - reach(bottomRight);
}

void DrawQuickBorder(TQuickBorderStyle style, TDIB& image, const TRect& rect, const ShadeBase& shade) {
  using enum TQuickBorderStyle;
  constexpr int opaque = 256, width = 1;
  const TPixel dark = SwapRedBlueOpaque(shade.Dark), light = SwapRedBlueOpaque(shade.Light);
  const auto setCorner = [&](TPoint corner) {
    // The corner lies on the border itself, so it must be set after the bevel, which would paint
    // over it.
    if (image.ClipRect().Contains(corner)) {
      image.SetPixel(corner.X, corner.Y, SwapRedBlueOpaque(ShadeBaseApply(shade, 1.75f)));
    }
  };
  if (style == bsRaised) {
    image.BevelRect(rect, light, dark, opaque, width);
    setCorner({rect.Left, rect.Top});
  } else if (style == bsSingle || style == bsDouble) {
    // The colors are exchanged compared with bsRaised, which makes the area look sunken, and the
    // bright corner moves to the opposite end. Right and Bottom are exclusive, hence the - 1.
    image.BevelRect(rect, dark, light, opaque, width);
    setCorner({rect.Right - 1, rect.Bottom - 1});
  } else if (style == bsFlatSingle || style == bsFlatDouble) {
    image.BevelRect(rect, light, light, opaque, width);
  }
  // The second line of a double border lies one pixel inside the bevel. bsBlack has no bevel and
  // uses the rectangle itself. Styles that none of these tests name draw nothing.
  if (style == bsBlack || style == bsDouble || style == bsFlatDouble) {
    image.FrameRectAlpha(style == bsBlack ? rect : Grown(rect, -1), 0xFF000000, opaque, width);
  }
}

}  // namespace meshlo
