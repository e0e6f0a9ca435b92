/*
 * Draws shapes into a pixel buffer that the caller owns. A draw call takes the path built up by
 * MoveTo, LineTo and the like, or a one-off shape, feeds its contours through the current
 * transform into the coverage accumulator, then sweeps the covered runs and blends the fill or
 * line paint into them. A stroke differs from a fill in that the stroker first turns the contours
 * into outlines. Paints, stroke style, transform and clip stay in force between calls, and nothing
 * is drawn until AttachPixels has supplied memory.
 */
#include <algorithm>
#include <cmath>
#include <cstddef>

#include "bindings/abi/VectorRenderer.h"
#include "bundle/Export.h"
#include "bundle/signal/VectorCoverage.h"
#include "bundle/signal/VectorPaint.h"
#include "bundle/signal/VectorPath.h"
#include "bundle/signal/VectorStroke.h"

namespace meshlo {

namespace {

class VectorEngine final : public VectorRenderer {
 public:
  VectorEngine() { ResetState(); }

  void Destroy() override { delete this; }

  // `stride` is in bytes, since PixelAt adds it to a byte pointer. The clip box is cut to this
  // size only when an area is drawn, so the two can be set in either order.
  void AttachPixels(void* pixels, int width, int height, int stride) override {
    pixels_ = static_cast<std::uint8_t*>(pixels);
    size_ = {0, 0, width, height};
    stride_ = stride;
  }
  void SetClipBox(int left, int top, int right, int bottom) override { clip_ = {left, top, right, bottom}; }
  void SetResolutionScale(double scale) override {
    constexpr double usual = 0.01;
    // A scale of 2 halves the tolerance to 0.005. Zero, negative and NaN scales keep the previous
    // one. Curves already in path_ are not divided again, so set the scale before adding them.
    if (scale > 0) tolerance_ = usual / scale;
    path_.SetTolerance(tolerance_);
    shape_.SetTolerance(tolerance_);
  }

  void ResetState() override {
    Fill().SetColor(0xFFFFFFFF);
    Line().SetColor(0xFF000000);
    blendMode_ = VectorBlendNormal;
    stroke_ = {};
  }

  void ResetTransform() override { transform_ = {}; }
  // Each new step applies after the earlier ones: Translate(10, 0) and then Scale(2, 2) takes x =
  // 1 to 22, not to 12.
  void Translate(double dx, double dy) override { transform_ = transform_.Then({1, 0, 0, 1, dx, dy}); }
  void Scale(double sx, double sy) override { transform_ = transform_.Then({sx, 0, 0, sy, 0, 0}); }
  void Rotate(double angle) override {
    const double c = std::cos(angle), s = std::sin(angle);
    transform_ = transform_.Then({c, s, -s, c, 0, 0});
  }

  void SetBlendMode(int mode) override { blendMode_ = mode; }
  void SetFillColor(std::uint32_t color) override { Fill().SetColor(color); }
  void SetLineColor(std::uint32_t color) override { Line().SetColor(color); }
  void NoFill() override { Fill().SetNone(); }
  void NoLine() override { Line().SetNone(); }
  void SetLineWidth(double width) override {
    stroke_.Band = false;
    stroke_.Outer = width / 2;
    stroke_.Width = std::max(width, 0.0);
  }
  void SetStrokeWidths(double outer, double width) override {
    stroke_.Band = true;
    stroke_.Outer = outer;
    stroke_.Width = width;
  }
  void SetLineCap(int cap) override { stroke_.Cap = cap; }
  void SetLineJoin(int join) override { stroke_.Join = join; }

  void SetColorTable(int paint, const std::uint16_t* entries) override { At(paint).SetTable(entries); }
  void SetLinearGradient(double x1, double y1, double x2, double y2, int paint) override {
    // The unit x axis becomes the gradient's line and the y axis a perpendicular of equal length,
    // so the matrix has an inverse unless both points coincide. The current transform is baked in;
    // later changes to it leave the gradient in place.
    const double dx = x2 - x1, dy = y2 - y1;
    At(paint).SetLinear(Transform{dx, dy, -dy, dx, x1, y1}.Then(transform_));
  }
  void SetRadialGradient(double cx, double cy, double radius, int paint) override {
    SetRadialGradientFocus(cx, cy, radius, 0, 1, paint);
  }
  void SetRadialGradientFocus(double cx, double cy, double radius, double, double aspect, int paint) override {
    At(paint).SetRadial(Transform{radius * aspect, 0, 0, radius, cx, cy}.Then(transform_));
  }

  void DrawLine(double x1, double y1, double x2, double y2) override {
    Path& shape = NewShape();
    shape.MoveTo({x1, y1});
    shape.LineTo({x2, y2});
    Stroke(shape);
  }
  void DrawCurve(double x1, double y1, double c1x, double c1y, double c2x, double c2y, double x2, double y2) override {
    Path& shape = NewShape();
    shape.MoveTo({x1, y1});
    shape.CubicTo({c1x, c1y}, {c2x, c2y}, {x2, y2});
    Stroke(shape);
  }
  void DrawArc(double cx, double cy, double rx, double ry, double start, double sweep) override {
    Path& shape = NewShape();
    shape.AddArc({cx, cy}, rx, ry, start, sweep);
    Stroke(shape);
  }
  void FillRectangle(double left, double top, double right, double bottom) override {
    FillRoundedRect(left, top, right, bottom, 0);
  }
  void FillRoundedRect(double left, double top, double right, double bottom, double radius) override {
    Path& shape = NewShape();
    shape.AddRectangle(left, top, right, bottom, radius);
    FillWith(shape, Fill());
  }
  void DrawEllipse(double cx, double cy, double rx, double ry) override {
    Path& shape = NewShape();
    shape.AddEllipse({cx, cy}, rx, ry, true);
    FillWith(shape, Fill());
  }

  void BeginPath() override { path_.Clear(); }
  void MoveTo(double x, double y) override { path_.MoveTo({x, y}); }
  void LineTo(double x, double y) override { path_.LineTo({x, y}); }
  void HorLineTo(double x) override { path_.LineTo({x, path_.Current().Y}); }
  void ArcTo(double rx, double ry, double angle, bool largeArc, bool sweep, double x, double y) override {
    path_.ArcTo(rx, ry, angle, largeArc, sweep, {x, y});
  }
  void QuadTo(double cx, double cy, double x, double y) override { path_.QuadTo({cx, cy}, {x, y}); }
  void CubicTo(double c1x, double c1y, double c2x, double c2y, double x, double y) override {
    path_.CubicTo({c1x, c1y}, {c2x, c2y}, {x, y});
  }
  void AddEllipse(double cx, double cy, double rx, double ry, int direction) override {
    // Zero winds counterclockwise. An ellipse inside another of the opposite direction cancels its
    // winding, so HitTest finds a hole there.
    path_.AddEllipse({cx, cy}, rx, ry, direction != 0);
  }
  void ClosePath() override { path_.Close(); }

  // The fill comes first so that the line lies over the edge of the area. path_ is left as it is
  // and can be drawn again until BeginPath.
  void DrawPath(int mode) override {
    const bool stroke = mode == VectorStrokePath || mode == VectorFillAndStrokePath || mode == VectorFillThenStrokePath;
    if (mode == VectorFillPathWithLinePaint) {
      FillWith(path_, Line());
    } else if (mode != VectorStrokePath) {
      FillWith(path_, Fill());
    }
    if (stroke) Stroke(path_);
  }
  bool HitTest(double x, double y, int) override { return path_.Contains({x, y}); }

 private:
  Paint& At(int paint) { return paints_[paint == VectorLinePaint ? VectorLinePaint : VectorFillPaint]; }
  Paint& Fill() { return At(VectorFillPaint); }
  Paint& Line() { return At(VectorLinePaint); }

  // Reuses one scratch path, so that one-off shapes don't disturb the path under construction in
  // path_. The reference is good for one shape: the next call empties it.
  Path& NewShape() {
    shape_.Clear();
    return shape_;
  }

  void FillWith(const Path& path, const Paint& paint) {
    if (!BeginArea(paint)) return;
    path.ForEach([&](const Path::Contour& contour) { coverage_.AddContour(contour.Points, transform_, 1); });
    PaintArea(paint);
  }

  void Stroke(const Path& path) {
    if (!BeginArea(Line())) return;
    // The stroker works before the transform, which then distorts the finished outline. After
    // Scale(2, 1), a line of width 1 is 2 wide where it is vertical and 1 where it is horizontal.
    stroker_.Stroke(path, stroke_, tolerance_, [&](std::span<const Point> outline, float weight) {
      coverage_.AddContour(outline, transform_, weight);
    });
    PaintArea(Line());
  }

  // Returns false if nothing can show, and then coverage_ has not been restarted, so the caller
  // must not go on to PaintArea. Right and bottom are exclusive: a clip from -5 to 50 on a bitmap
  // 40 wide becomes 0 to 40.
  bool BeginArea(const Paint& paint) {
    if (paint.None() || !pixels_) return false;
    const ClipBox clip = {std::max(clip_.Left, 0), std::max(clip_.Top, 0), std::min(clip_.Right, size_.Right),
                          std::min(clip_.Bottom, size_.Bottom)};
    if (clip.Left >= clip.Right || clip.Top >= clip.Bottom) return false;
    coverage_.Begin(clip);
    return true;
  }

  // The offset is widened before the multiplication, which could overflow an int in a large
  // bitmap.
  Pixel* PixelAt(int x, int y) const { return reinterpret_cast<Pixel*>(pixels_ + std::ptrdiff_t{stride_} * y) + x; }

  void PaintArea(const Paint& paint) {
    if (blendMode_ == VectorBlendNormal && paint.SameAlongRow()) {
      // No row matches -1, because BeginArea raises the top of the clip to at least 0. The first
      // run therefore looks up its color, and further runs in the same row reuse it.
      int row = -1;
      Pixel color = 0;
      coverage_.Sweep([&](int x, int y, int length, int coverage) {
        if (y != row) color = paint.ColorOfRow(row = y);
        BlendColor(PixelAt(x, y), length, color, coverage);
      });
      return;
    }
    constexpr int max = 256;
    Pixel colors[max];
    coverage_.Sweep([&](int x, int y, int length, int coverage) {
      // Long runs are split to fit the buffer on the stack: 600 pixels take rounds of 256, 256 and
      // 88.
      for (int count; length > 0; x += count, length -= count) {
        count = std::min(length, max);
        paint.ColorsOfRow(x, y, count, colors);
        BlendColors(PixelAt(x, y), colors, count, coverage, blendMode_);
      }
    });
  }

  std::uint8_t* pixels_ = nullptr;  // borrowed
  int stride_ = 0;
  ClipBox size_, clip_;
  Transform transform_;
  Path path_, shape_;
  Paint paints_[2];
  StrokeStyle stroke_;
  int blendMode_ = VectorBlendNormal;
  double tolerance_ = 0.01;
  Stroker stroker_;
  Coverage coverage_;
};

}  // namespace

MESHLO_EXPORT VectorRenderer* VectorCreateInstance(void*) { return new VectorEngine; }

}  // namespace meshlo
