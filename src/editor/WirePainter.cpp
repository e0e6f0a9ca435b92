/*
 * Draws the wires between ports and measures how far a point is from one. Both jobs rest on
 * WireDirection, so the arrows and the distance follow the same tangent as the drawn curve.
 * DrawWire works in layers: the curve first, then arrows if the wire is long enough, then the ring
 * if there is a level to show.
 */
#include "editor/WirePainter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "bindings/abi/VectorRenderer.h"
#include "platform/Numbers.h"

namespace meshlo {
namespace {

constexpr double WireBend = 0.4;

/// Returns the tangent at the middle of the wire.
TPointD WireDirection(TPoint input, TPoint output) {
  const double dx = input.X - output.X, dy = input.Y - output.Y;
  // This is the cubic curve's own tangent at its middle, up to a constant factor, and must use the
  // same bend and the same case as DrawWire. With the input at (110, 50) and the output at (10,
  // 20), it is (60, 30), not (100, 30).
  return input.X > output.X ? TPointD{dx * (1 - WireBend), dy} : TPointD{dx, dy * (1 - WireBend)};
}

/// Returns the color with red in the lowest byte, as the vector renderer expects it.
TColor32 WireColor(TPixel color, double opacity) {
  const auto alpha = static_cast<TColor32>(std::lround((color >> 24) * opacity));
  return (SwapRedBlueOpaque(color) & 0xFFFFFF) | alpha << 24;
}

/// Draws two arrows. The front one shrinks while the rear one grows.
void DrawArrows(VectorRenderer& engine, TPointD middle, TPointD direction, double size, double phase) {
  constexpr double cos120 = -0.5, sin120 = std::numbers::sqrt3 / 2;
  for (int i = 0; i < 2; ++i) {
    // At phase 0.25 the rear arrow is 1.5 sizes behind the middle with a reach of 0.44 sizes, the
    // front one 0.5 ahead with 0.94. At phases 0 and 1 alike, one full arrow sits in the middle
    // and the other has no size, so the animation repeats without a jump.
    const double way = (i + phase - 1) * 2 * size;
    const double shrink = std::abs(i + phase - 1);
    const double reach = (1 - shrink * shrink) * size;
    const TPointD at{middle.X + direction.X * way, middle.Y + direction.Y * way};
    const TPointD along{direction.X * reach, direction.Y * reach};
    engine.BeginPath();
    engine.MoveTo(at.X + along.X, at.Y + along.Y);
    engine.LineTo(at.X + along.X * cos120 - along.Y * sin120, at.Y + along.X * sin120 + along.Y * cos120);
    engine.QuadTo(at.X, at.Y, at.X + along.X * cos120 + along.Y * sin120, at.Y - along.X * sin120 + along.Y * cos120);
    engine.ClosePath();
    engine.DrawPath(VectorFillPath);
  }
}

}  // namespace

double DistanceFromWire(TPoint input, TPoint output, TPointD at) {
  const TPointD direction = WireDirection(input, output);
  const double dx = at.X - (input.X + output.X) / 2.0, dy = at.Y - (input.Y + output.Y) / 2.0;
  // The cross product divided by the length gives the distance from the tangent line through the
  // middle. The lower limit of 1 avoids a division by zero when both ports are at the same point.
  return std::abs(dx * direction.Y - dy * direction.X) / std::max(std::hypot(direction.X, direction.Y), 1.0);
}

void DrawWire(TDIB& image, const TDispMetrics& metrics, TPoint input, TPoint output, const TWireLook& look) {
  const double arrow = metrics.ScaleFloor(5.6f), size = arrow + look.Width, radius = 2 * size;  // of the ring
  TRect area = Grown({std::min(input.X, output.X), std::min(input.Y, output.Y), std::max(input.X, output.X),
                      std::max(input.Y, output.Y)},
                     RoundUpToInt(radius) + metrics.ScaleFloor(4));
  if (!image.ClipToRect(area)) return;
  VectorRenderer* const engine = image.GetVectorEngine();
  if (!engine) return;
  image.ResetVectorPath();
  const TPointD a{input.X + 0.5, input.Y + 0.5}, b{output.X + 0.5, output.Y + 0.5};
  engine->SetLineColor(WireColor(look.Color, 1));
  engine->SetLineWidth(metrics.ScaleFloat(look.Width));

  // The curve is horizontal at both ends, or vertical if the wire runs backwards.
  if (a.X > b.X) {
    const double d = (b.X - a.X) * WireBend;
    engine->DrawCurve(a.X, a.Y, a.X + d, a.Y, b.X - d, b.Y, b.X, b.Y);
  } else {
    const double d = (b.Y - a.Y) * WireBend;
    engine->DrawCurve(a.X, a.Y, a.X, a.Y + d, b.X, b.Y - d, b.X, b.Y);
  }

  const TPointD direction = WireDirection(input, output);
  const double length = std::hypot(direction.X, direction.Y);
  const double shortest = 5 * arrow, fade = metrics.ScaleFloor(24);
  if (length <= shortest) return;
  // Arrows fade in instead of popping up. With a shortest length of 25 and a fade of 24, a length
  // of 37 gives half the opacity.
  const double opacity = std::min((length - shortest) / fade, 1.0);
  const TPointD middle{(a.X + b.X) / 2, (a.Y + b.Y) / 2};
  engine->SetFillColor(WireColor(look.Color, opacity));
  DrawArrows(*engine, middle, {direction.X / length, direction.Y / length}, size, look.Phase);

  if (look.Gauge < 0) return;
  // The gap of a quarter pi is centered at the bottom. A gauge of 0.5 sweeps 7/8 pi from the start
  // and so ends exactly at the top.
  constexpr double start = -11 * std::numbers::pi / 8, whole = 7 * std::numbers::pi / 4;  // open at the bottom
  engine->SetLineColor(WireColor(look.Color, opacity / 4));
  engine->SetLineWidth(metrics.ScaleFloor(4 / 3.f));
  engine->DrawArc(middle.X, middle.Y, radius, radius, start, whole);
  engine->SetLineColor(WireColor(look.Color, opacity));
  engine->SetLineWidth(metrics.ScaleFloor(4));
  engine->DrawArc(middle.X, middle.Y, radius, radius, start, whole * look.Gauge);
}

}  // namespace meshlo
