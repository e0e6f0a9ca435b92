/*
 * Creates the vector renderer of an image on first use and gives it transforms, color tables and
 * ready-made shapes. Most methods get the renderer from GetVectorEngine and do nothing if there is
 * none. Gradients are computed in a local table of 256 entries and handed over under a table
 * number. Rounded shapes are put together from four corners, whose segments pass through a builder
 * that drops those without length.
 */
#include <algorithm>
#include <array>
#include <cmath>

#include "bindings/VectorLibrary.h"
#include "raster/DIB.h"
#include "raster/Kernels.h"

namespace meshlo {

std::int32_t (*TextPixelsPerInch)() = nullptr;

// Returns null if the library is not there or creates nothing; vector_ then stays null, and the
// next call tries again. vector_ must be set before AttachVectorEngine, which uses it.
VectorRenderer* TDIB::GetVectorEngine() {
  if (vector_ || !VectorCreateInstance) return vector_;
  vector_ = VectorCreateInstance(this);
  if (!vector_) return nullptr;
  // Above 144 pixels per inch, the tolerance of curves grows with the scale. It is finer than the default up to 288,
  // and coarser above. Single precision matters here: 144 must give exactly 96, not slightly more.
  if (const float scale = TextPixelsPerInch ? float(TextPixelsPerInch()) * 0.6666667f : 96.0f; scale > 96) {
    // At 192 pixels per inch, scale is 128 and the renderer gets 1.5; at 288 it gets 1.
    vector_->SetResolutionScale(192 / scale);
  }
  AttachVectorEngine();
  return vector_;
}

// Clearing the pointer prevents a second Destroy and lets GetVectorEngine create a new renderer.
void TDIB::FreeVectorEngine() {
  if (vector_) vector_->Destroy();
  vector_ = nullptr;
}

// Needs an existing vector_. An image that is not 32-bit is attached without pixels.
void TDIB::AttachVectorEngine() {
  vector_->AttachPixels(bitDepth_ == 32 ? ScanLine(0) : nullptr, width_, height_, static_cast<int>(stride_));
  SetClipRect(clip_);
  ResetVectorPath();
}

void TDIB::SetVectorClip(const TRect& rect) { vector_->SetClipBox(rect.Left, rect.Top, rect.Right, rect.Bottom); }

// Resets only the transform, to the image's origin. The current path is not touched.
void TDIB::ResetVectorPath() {
  if (!vector_) return;
  vector_->ResetTransform();
  vector_->Translate(originX_, originY_);
}

// Adds to the current transform, which already contains the origin from ResetVectorPath; that is
// why the fixed point includes the origin too. With an origin of 10, px = 5, sx = 2 and dx = 3, a
// point at 7 goes to 17, then 2, 4 and 22, which is 12 from the origin.
void TDIB::VectorScaleAbout(float px, float py, float sx, float sy, float dx, float dy) {
  if (!GetVectorEngine()) return;
  const double x = originX_ + px, y = originY_ + py;
  vector_->Translate(-x, -y);
  vector_->Scale(sx, sy);
  vector_->Translate(x + dx, y + dy);
}

void TDIB::VectorRotateAbout(float px, float py, float angle, float dx, float dy) {
  if (!GetVectorEngine()) return;
  const double x = originX_ + px, y = originY_ + py;
  vector_->Translate(-x, -y);
  vector_->Rotate(angle);
  vector_->Translate(x + dx, y + dy);
}

namespace {

/// Red, green, blue and alpha in the units of color tables.
using Channels = std::array<float, 4>;

constexpr int Entries = 256;
// A full channel of 255 becomes 32640, which fits into the 16-bit entries.
constexpr float PerLevel = 128;

class PaintTable {
 public:
  // Fills the entries from first up to, but not including, last. Equal bounds give a ramp of
  // length 0. BuildGradientRamp takes the difference between the end colors, not the second color.
  void Ramp(int first, int last, const Channels& from, const Channels& to, float curve, int flags) {
    Channels difference;
    for (std::size_t c = 0; c < 4; ++c) difference[c] = to[c] - from[c];
    BuildGradientRamp(entries_ + first, last - first, from.data(), difference.data(), curve, flags);
  }
  void Repeat(int count, int entry) {
    for (int i = 0; i < count; ++i) std::copy_n(entries_[entry], 4, entries_[i]);
  }
  // Accepts null, so that callers can pass the result of GetVectorEngine without a test.
  void Set(VectorRenderer* renderer, int table) const {
    if (renderer) renderer->SetColorTable(table, entries_[0]);
  }

 private:
  std::uint16_t entries_[Entries][4] = {};
};

/// Converts a color. The level is added to red, green and blue, but not to alpha.
Channels ChannelsOf(TColor32 color, float level = 0) {
  Channels channels;
  for (int c = 0; c < 4; ++c) {
    channels[static_cast<std::size_t>(c)] = (float(color >> 8 * c & 0xFF) + (c < 3 ? level : 0)) * PerLevel;
  }
  return channels;
}

}  // namespace

void TDIB::SetVectorGradient(TColor32 color1, TColor32 color2, float curve, int flags, int table) {
  PaintTable colors;
  colors.Ramp(0, Entries, ChannelsOf(color1), ChannelsOf(color2), curve, flags);
  colors.Set(GetVectorEngine(), table);
}

void TDIB::SetVectorGradient3(TColor32 color1, TColor32 color2, TColor32 color3, int split, float curve1, float curve2,
                              int flags, int table) {
  // Both limits are allowed: 0 leaves the first ramp empty, 256 the second. With 64, entries 0 to
  // 63 go from color1 to color2 and the other 192 on to color3.
  split = std::clamp(split, 0, Entries);
  PaintTable colors;
  colors.Ramp(0, split, ChannelsOf(color1), ChannelsOf(color2), curve1, flags);
  colors.Ramp(split, Entries, ChannelsOf(color2), ChannelsOf(color3), curve2, flags);
  colors.Set(GetVectorEngine(), table);
}

void TDIB::SetVectorAlphaGradient(TColor32 color, float level1, float level2, float curve, int flags, int table) {
  PaintTable colors;
  // Both ends have the alpha of the color; the levels only make it lighter or darker.
  colors.Ramp(0, Entries, ChannelsOf(color, level1), ChannelsOf(color, level2), curve, flags);
  colors.Set(GetVectorEngine(), table);
}

void TDIB::SetVectorAlphaGradientFrom(TColor32 color, float level1, float level2, int split, float curve, int table) {
  // The limit is 255 here, not 256, because Repeat reads the entry at split.
  split = std::clamp(split, 0, Entries - 1);
  PaintTable colors;
  colors.Ramp(split, Entries, ChannelsOf(color, level1), ChannelsOf(color, level2), curve, RampExponential);
  // Must follow Ramp: it copies the ramp's first entry to all entries before it.
  colors.Repeat(split, split);
  colors.Set(GetVectorEngine(), table);
}

// The ring is painted first and reaches under the disc by SeamOverlap. With a radius of 10 and a
// width of 2, it spans about 9.29 to 12, and the disc then covers it up to 10.
void TDIB::VectorDiscWithRing(double cx, double cy, double radius, double width) {
  VectorRenderer* r = GetVectorEngine();
  if (!r) return;
  const double inner = radius - SeamOverlap;
  r->BeginPath();
  r->AddEllipse(cx, cy, radius + width, radius + width, 1);
  r->AddEllipse(cx, cy, inner, inner, 0);
  r->DrawPath(VectorFillPathWithLinePaint);
  r->BeginPath();
  r->AddEllipse(cx, cy, radius, radius, 1);
  r->DrawPath(VectorFillPath);
}

// Each side is a cubic curve whose two control points lie bulge outside the edge. The curve itself
// gets three quarters as far, so a bulge of 4 swells a side by 3 pixels. The factor sets how far
// the control points are from the corners, as a share of the side.
void TDIB::VectorFillPillow(TPixel color, int alpha, double bulge, double factor, const TRectD& rect) {
  VectorRenderer* r = GetVectorEngine();
  if (!r) return;
  const auto [left, top, right, bottom] = rect;
  const double dx = (right - left) * factor, dy = (bottom - top) * factor;
  r->SetFillColor(ExchangeRedBlue(ColorScaleARGB(color, alpha)));
  r->BeginPath();
  r->MoveTo(left, top);
  r->CubicTo(left + dx, top - bulge, right - dx, top - bulge, right, top);
  r->CubicTo(right + bulge, top + dy, right + bulge, bottom - dy, right, bottom);
  r->CubicTo(right - dx, bottom + bulge, left + dx, bottom + bulge, left, bottom);
  r->CubicTo(left - bulge, bottom - dy, left - bulge, top + dy, left, top);
  r->ClosePath();
  r->DrawPath(VectorFillPath);
}

namespace {

/// The distance between the control points of a quarter circle with radius 1 and its corner.
constexpr double ArcControl = 0.44771525263786316;

/// The factors for the control points of corner modes 2 and above.
constexpr float CornerCurves[][6] = {
    {1, 0.5f, 0, 0, 1, 0.5f}, {0.5f, 1, 0, 0, 0.5f, 1}, {0, 1, 0, -1, 0, 1},      {1, 0, -1, 0, 1, 0},
    {0, 0, 1, -1, 0, 0},      {0, 0, -1, 1, 0, 0},      {1, 0.5f, 0, 0, 1, 0.5f}, {0.5f, 1, 0, 0, 0.5f, 1},
    {1, 0, 0, 0, 1, 0},       {0, 1, 0, 0, 0, 1},       {1, 1, 0, 0, 1, 1},       {1, 1, 0, 0, 0, 0},
};

/// Adds an outline to the renderer, without segments that have no length.
class OutlineBuilder {
 public:
  OutlineBuilder(VectorRenderer& renderer, TPointD start) : renderer_(renderer), start_(start), at_(start) {
    renderer_.BeginPath();
    renderer_.MoveTo(start.X, start.Y);
  }

  void LineTo(TPointD end) {
    if (Moves(end)) renderer_.LineTo(end.X, end.Y);
  }
  void CubicTo(TPointD control1, TPointD control2, TPointD end) {
    if (Moves(end)) renderer_.CubicTo(control1.X, control1.Y, control2.X, control2.Y, end.X, end.Y);
  }

 private:
  static bool Close(TPointD a, TPointD b) {
    constexpr double tolerance = 0x1p-16;
    return std::fabs(a.X - b.X) <= tolerance && std::fabs(a.Y - b.Y) <= tolerance;
  }
  // Returns whether a segment to this point is worth adding. An end near the start is moved
  // exactly onto it, so that the outline closes without a tiny gap. at_ changes only when a
  // segment is added, so several tiny steps still add up to one.
  bool Moves(TPointD& end) {
    if (Close(end, start_)) end = start_;
    if (Close(end, at_)) return false;
    at_ = end;
    return true;
  }

  VectorRenderer& renderer_;
  TPointD start_, at_;
};

/// A corner of the outline. V is its end on the vertical side and H its end on the horizontal side. SideX and SideY are
/// -1 or 1.
struct Corner {
  TPointD At, V, H;
  double SideX, SideY, Size, Curve;
  int Mode;

  // The ends lie one radius inward from the corner: a top right corner at (100, 0) with radius 8
  // has H = (92, 0) and V = (100, 8).
  Corner(const TCornerGeometry& geometry, std::size_t i) {
    const bool right = i == 1 || i == 2, bottom = i >= 2;
    const double rx = geometry.RadiusX[i], ry = geometry.RadiusY[i];
    SideX = right ? 1 : -1;
    SideY = bottom ? 1 : -1;
    At = {right ? geometry.Rect.Right : geometry.Rect.Left, bottom ? geometry.Rect.Bottom : geometry.Rect.Top};
    H = {At.X - SideX * rx, At.Y};
    V = {At.X, At.Y - SideY * ry};
    Size = std::min(std::fabs(rx), std::fabs(ry));
    Curve = geometry.Curve[i];
    Mode = geometry.Mode[i];
  }

  void Draw(OutlineBuilder& outline, bool fromVertical) const {
    // These are the points from V to H. The other direction uses them in reverse.
    TPointD points[7] = {V, {}, {}, {}, {}, {}, H};
    // Mode 1 is one cubic curve with points 0 to 3. The other curves are two, which share point 3.
    const std::size_t last = Mode == 1 ? 3 : 6;
    if (Mode == 1) {
      // k is the distance of the control points from the corner, as a share of the radius. With a
      // Curve of 1 and a radius of 10, they are about 4.48 from the corner, which gives a quarter
      // ellipse. A Curve of 0 puts both on the corner.
      const double k = Curve * ArcControl;
      points[1] = {At.X, At.Y + k * (V.Y - At.Y)};
      points[2] = {At.X + k * (H.X - At.X), At.Y};
      points[3] = H;
    } else if (Mode >= 2 && Mode < 2 + int(std::size(CornerCurves))) {
      const float(&a)[6] = CornerCurves[Mode - 2];
      const double x = SideX * Size * Curve, y = SideY * Size * Curve;
      // Positive factors point outward. For mode 2 at a bottom right corner (100, 100) with radius
      // 8 and Curve 0.5, x and y are 4, so x0 = 96, y1 = 94, and x2 = y3 = 100.
      const double x0 = H.X + x * a[0], y1 = V.Y + y * a[1], x2 = At.X + x * a[2], y3 = At.Y + y * a[3];
      points[1] = {x2, V.Y + y * a[5]};
      points[2] = {x2, y1};
      // The middle between points 2 and 4 gives both curves the same direction where they meet.
      points[3] = {(x0 + x2) / 2, (y1 + y3) / 2};
      points[4] = {x0, y3};
      points[5] = {H.X + x * a[4], y3};
    } else {
      return outline.LineTo(fromVertical ? H : V);
    }
    if (!fromVertical) std::reverse(points, points + last + 1);
    for (std::size_t i = 0; i < last; i += 3) outline.CubicTo(points[i + 1], points[i + 2], points[i + 3]);
  }
};

}  // namespace

// Starts a new path and leaves the drawing to the caller. The outline runs clockwise from the left
// side: even corners go from the vertical to the horizontal side, odd ones back. The first LineTo
// ends at the start and adds nothing; ClosePath adds the left side.
void TDIB::AddRoundedShapePath(const TCornerGeometry& geometry) {
  VectorRenderer* renderer = GetVectorEngine();
  if (!renderer) return;
  OutlineBuilder outline(*renderer, Corner(geometry, 0).V);
  for (std::size_t i = 0; i < 4; ++i) {
    const Corner corner(geometry, i);
    const bool fromVertical = i % 2 == 0;
    outline.LineTo(fromVertical ? corner.V : corner.H);
    corner.Draw(outline, fromVertical);
  }
  renderer->ClosePath();
}

}  // namespace meshlo
