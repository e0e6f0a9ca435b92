#pragma once

#include <cstdint>

namespace meshlo {

enum VectorPaint : int { VectorLinePaint = 0, VectorFillPaint = 1 };

enum VectorBlendMode : int {
  VectorBlendScreen = 15,
  VectorBlendOverlay = 16,
  VectorBlendHardLight = 21,
  VectorBlendNormal = 28,
  VectorBlendReplace = 0x81,  // replaces color and alpha
};

enum VectorLineCap : int { VectorCapButt = 0, VectorCapSquare = 1, VectorCapRound = 2 };
enum VectorLineJoin : int { VectorJoinMiter = 0, VectorJoinRound = 1, VectorJoinBevel = 2 };

enum VectorPathMode : int {
  VectorFillPath = 0,
  VectorStrokePath = 1,
  VectorFillAndStrokePath = 2,
  VectorFillPathWithLinePaint = 3,
  VectorFillThenStrokePath = 5,  // the same as VectorFillAndStrokePath
};

/// Draws anti-aliased shapes into borrowed 32-bit pixels with premultiplied alpha. Coordinates are pixels with y
/// pointing down, angles are radians. Colors have red in the lowest byte and a straight alpha in the highest. One
/// thread at a time.
class VectorRenderer {
 public:
  /// Frees the renderer, not the pixels.
  virtual void Destroy() = 0;

  /// `stride` is in bytes. Width and height may exceed the real size of the pixels, but the clip box must not.
  virtual void AttachPixels(void* pixels, int width, int height, int stride) = 0;
  /// The box is in pixels of the buffer, regardless of the transform. Right and bottom are exclusive.
  virtual void SetClipBox(int left, int top, int right, int bottom) = 0;
  /// Sets the precision of curves. 1 is the default, and higher values are more precise.
  virtual void SetResolutionScale(double scale) = 0;

  /// Resets the paints, widths, caps, joins and blend mode. Keeps the pixels, clip box, transform and path.
  virtual void ResetState() = 0;

  virtual void ResetTransform() = 0;
  // Each is applied after the current transform.
  virtual void Translate(double dx, double dy) = 0;
  virtual void Scale(double sx, double sy) = 0;
  virtual void Rotate(double angle) = 0;

  virtual void SetBlendMode(int mode) = 0;
  virtual void SetFillColor(std::uint32_t color) = 0;
  virtual void SetLineColor(std::uint32_t color) = 0;
  virtual void NoFill() = 0;
  virtual void NoLine() = 0;
  /// A line centered on the path: the same as SetStrokeWidths(width / 2, width).
  virtual void SetLineWidth(double width) = 0;
  /// A band along a closed path. It begins `outer` pixels outside the path, and is `width` pixels wide towards the
  /// inside. A negative width covers the whole inside.
  virtual void SetStrokeWidths(double outer, double width) = 0;
  virtual void SetLineCap(int cap) = 0;
  virtual void SetLineJoin(int join) = 0;

  /// Sets the colors for the gradients of a paint: 256 entries of red, green, blue and alpha. Each value is 128 times
  /// the color's byte (0 to 32640).
  virtual void SetColorTable(int paint, const std::uint16_t* entries) = 0;
  // A gradient uses the transform at the time when it is set.
  virtual void SetLinearGradient(double x1, double y1, double x2, double y2, int paint) = 0;
  virtual void SetRadialGradient(double cx, double cy, double radius, int paint) = 0;
  /// `aspect` stretches the radius horizontally. `unused` is passed as 0.
  virtual void SetRadialGradientFocus(double cx, double cy, double radius, double unused, double aspect, int paint) = 0;

  // These draw immediately with the line paint.
  virtual void DrawLine(double x1, double y1, double x2, double y2) = 0;
  virtual void DrawCurve(double x1, double y1, double c1x, double c1y, double c2x, double c2y, double x2,
                         double y2) = 0;
  virtual void DrawArc(double cx, double cy, double rx, double ry, double start, double sweep) = 0;
  // These draw immediately with the fill paint.
  virtual void FillRectangle(double left, double top, double right, double bottom) = 0;
  virtual void FillRoundedRect(double left, double top, double right, double bottom, double radius) = 0;
  virtual void DrawEllipse(double cx, double cy, double rx, double ry) = 0;

  // DrawPath uses the transform at the time of its call, and keeps the path.
  virtual void BeginPath() = 0;
  virtual void MoveTo(double x, double y) = 0;
  virtual void LineTo(double x, double y) = 0;
  virtual void HorLineTo(double x) = 0;
  /// An elliptical arc as SVG defines it.
  virtual void ArcTo(double rx, double ry, double angle, bool largeArc, bool sweep, double x, double y) = 0;
  virtual void QuadTo(double cx, double cy, double x, double y) = 0;
  virtual void CubicTo(double c1x, double c1y, double c2x, double c2y, double x, double y) = 0;
  /// An ellipse inside another one with the opposite direction (0 or 1) cuts a hole.
  virtual void AddEllipse(double cx, double cy, double rx, double ry, int direction) = 0;
  virtual void ClosePath() = 0;
  /// `mode` is a VectorPathMode.
  virtual void DrawPath(int mode) = 0;
  /// Returns whether the path covers the point. The transform affects neither of them. `unused` is passed as 0.
  virtual bool HitTest(double x, double y, int unused) = 0;

 protected:
  ~VectorRenderer() = default;
};

}  // namespace meshlo
