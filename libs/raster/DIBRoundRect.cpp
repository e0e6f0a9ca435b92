/*
 * Draws filled, framed and gradient rectangles whose four corners can each be round or square.
 * Each shape is divided into straight bands and four corner squares, because a pixel covered twice
 * would be blended twice when the alpha is below 256. A round corner is a whole circle drawn by
 * FillCircleAA, of which DrawInside shows only the quarter in the corner square.
 */
#include <algorithm>
#include <array>

#include "raster/DIB.h"
#include "raster/FloatColor.h"

namespace meshlo {

namespace {

struct Corner {
  TRect Square;
  float CenterX, CenterY;
  bool Round, AtLeft, AtTop;
};

std::array<Corner, 4> Corners(const TRect& r, int radius, bool tl, bool tr, bool bl, bool br) {
  const TRect square = {0, 0, radius, radius};
  const int right = r.Right - radius, bottom = r.Bottom - radius;
  // Pixel centers have integer coordinates, hence the -1 on the right and at the bottom. For
  // columns 0 to 19 and radius 5 the centers are 5 and 14, each five pixels from its outer column.
  const float x1 = float(r.Left + radius), y1 = float(r.Top + radius), x2 = float(right - 1), y2 = float(bottom - 1);
  return {{{square.Moved(r.Left, r.Top), x1, y1, tl, true, true},
           {square.Moved(right, r.Top), x2, y1, tr, false, true},
           {square.Moved(r.Left, bottom), x1, y2, bl, true, false},
           {square.Moved(right, bottom), x2, y2, br, false, false}}};
}

int CornerRadius(const TRect& r, int radius) {
  // Half the shorter side is the limit, so that corner squares cannot overlap: a 20 by 9 rectangle
  // gets at most 4. Negative radii and sizes give 0.
  return std::clamp(std::min(r.Width(), r.Height()) / 2, 0, std::max(radius, 0));
}

}  // namespace

/// Calls `draw` with the clip rectangle reduced to a part of the image.
template <class Work>
void TDIB::DrawInside(const TRect& part, Work draw) {
  // The old clip rectangle returns only after `draw`, so `draw` must not throw or rely on changing
  // it.
  const TRect old = clip_;
  clip_ = Intersection(clip_, part);
  if (!clip_.Empty()) draw();
  clip_ = old;
}

void TDIB::FillRoundRect(const TRect& r, int radius, TPixel color, int alpha, bool roundTL, bool roundTR, bool roundBL,
                         bool roundBR) {
  radius = CornerRadius(r, radius);
  FillRectAlpha({r.Left, r.Top + radius, r.Right, r.Bottom - radius}, color, alpha);
  FillRectAlpha({r.Left + radius, r.Top, r.Right - radius, r.Top + radius}, color, alpha);
  FillRectAlpha({r.Left + radius, r.Bottom - radius, r.Right - radius, r.Bottom}, color, alpha);
  for (const Corner& corner : Corners(r, radius, roundTL, roundTR, roundBL, roundBR)) {
    DrawInside(corner.Square, [&] {
      if (corner.Round) {
        // The outer column is `radius` away from the center. One more pixel of radius keeps it
        // almost fully covered there: (36 - 25) / 12 = 0.92 for radius 5.
        FillCircleAA(color, corner.CenterX, corner.CenterY, 0, radius + 1.f, alpha / 256.f);
      } else {
        FillRectAlpha(corner.Square, color, alpha);
      }
    });
  }
}

void TDIB::FrameRoundRect(const TRect& r, int radius, int width, TPixel color, int alpha, bool roundTL, bool roundTR,
                          bool roundBL, bool roundBR) {
  const int size = std::min(r.Width(), r.Height());
  if (size < 1) return;
  // With a single row or column, opposite sides would coincide and be blended twice.
  if (size == 1) return FillRectAlpha(r, color, alpha);
  radius = CornerRadius(r, radius);
  // With radius 4 and width 6, the top bar has four rows between the corner squares, two more rows
  // run across the full width, and the sides start at row 6. With width 2, the sides start at row
  // 4, below the squares.
  const int wide = std::max(width, radius), narrow = std::min(width, radius);
  const auto fill = [&](int left, int top, int right, int bottom) {
    FillRectAlpha({left, top, right, bottom}, color, alpha);
  };
  fill(r.Left, r.Top + wide, std::min(r.Right, r.Left + width), r.Bottom - wide);
  fill(std::max(r.Right - width, r.Left), r.Top + wide, r.Right, r.Bottom - wide);
  fill(r.Left + radius, r.Top, r.Right - radius, std::min(r.Bottom, r.Top + narrow));
  fill(r.Left + radius, std::max(r.Bottom - narrow, r.Top), r.Right - radius, r.Bottom);
  if (width > radius) {
    fill(r.Left, r.Top + radius, r.Right, std::min(r.Bottom, r.Top + width));
    fill(r.Left, std::max(r.Bottom - width, r.Top), r.Right, r.Bottom - radius);
  }
  for (const Corner& corner : Corners(r, radius, roundTL, roundTR, roundBL, roundBR)) {
    const TRect& s = corner.Square;
    DrawInside(s, [&] {
      if (corner.Round) {
        return FillCircleAA(color, corner.CenterX, corner.CenterY, radius + 1.f - width, radius + 1.f, alpha / 256.f);
      }
      const int top = corner.AtTop ? s.Top : std::max(s.Bottom - width, s.Top);
      const int bottom = corner.AtTop ? std::min(s.Top + width, s.Bottom) : s.Bottom;
      const int left = corner.AtLeft ? s.Left : s.Right - width;
      // A square corner is an L of two bars. The second gets only the rows that the first leaves,
      // and none if the width reaches the radius.
      fill(s.Left, top, s.Right, bottom);
      fill(left, corner.AtTop ? bottom : s.Top, left + width, corner.AtTop ? s.Bottom : top);
    });
  }
}

void TDIB::FillRoundRectGradient(const TRect& r, int radius, TPixel color1, TPixel color2, int alpha, bool roundTL,
                                 bool roundTR, bool roundBL, bool roundBR) {
  radius = CornerRadius(r, radius);
  // All parts show the same gradient, each its own section.
  const auto fill = [&](const TRect& part) {
    // Always passes the whole rectangle, so that a row's color does not depend on the part being
    // drawn.
    DrawInside(part, [&] { FillRectGradient(r, color1, color2, alpha, GradientWithoutEnds); });
  };
  fill({r.Left + radius, r.Top, r.Right - radius, r.Top + radius});
  fill({r.Left, r.Top + radius, r.Right, r.Bottom - radius});
  fill({r.Left + radius, r.Bottom - radius, r.Right - radius, r.Bottom});
  const FloatColor from = UnpackFloatColor(color1), to = UnpackFloatColor(color2);
  for (const Corner& corner : Corners(r, radius, roundTL, roundTR, roundBL, roundBR)) {
    const TRect& square = corner.Square;
    if (!corner.Round) {
      fill(square);
      continue;
    }
    for (int y = square.Top; y < square.Bottom; ++y) {
      // With a height of 9 the rows run from 1/10 to 9/10, so neither end color appears unmixed.
      const TPixel color = PackFloatColor(MixColors(from, to, double(y - r.Top + 1) / (r.Height() + 1)));
      // FillCircleAA takes one color, so each row shows its own one-pixel slice of the circle.
      DrawInside({square.Left, y, square.Right, y + 1},
                 [&] { FillCircleAA(color, corner.CenterX, corner.CenterY, 0, radius + 1.f, alpha / 256.f); });
    }
  }
}

}  // namespace meshlo
