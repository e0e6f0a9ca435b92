/*
 * Draws antialiased circles, glows, ellipses, radial patterns, lines and waveform columns. The
 * shapes other than waveform columns compute a bounding box, clip it, and go through its rows,
 * turning distances into coverage and coverage into an alpha of 0 to 256. Most rows go to
 * BlendSpan, which picks a fast kernel or single pixels by depth and mode. UpdateWaveSpan draws
 * nothing; it only carries the vertical range of a waveform from one column to the next.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

#include "platform/Numbers.h"
#include "raster/DIB.h"
#include "raster/Kernels.h"
#include "raster/WaveSpan.h"

namespace meshlo {

namespace {

constexpr float Pi = std::numbers::pi_v<float>;

// The following functions have neither branches nor calls, so that loops that use them can be vectorized.

/// Rounds to the nearest integer, ties to even. The value must be below 2^22.
float Nearest(float value) {
  constexpr float roundingOffset = 12582912;  // 1.5 * 2^23
  // Floats between 2^23 and 2^24 are exactly 1 apart, so the addition itself rounds: 2.6 gives
  // 12582915 and then 3. Starting in the middle of that range makes negative values work too.
  // Compiler options that let floating-point terms cancel would break this.
  return (value + roundingOffset) - roundingOffset;
}

/// Rounds to an alpha of 0 to 256.
int ToAlpha(float value) {
  // The comparison turns NaN into 0 as well. Both limits come before the rounding, which keeps the
  // value in the range of Nearest.
  value = value > 0 ? value : 0;
  return static_cast<int>(Nearest(value < 256 ? value : 256));
}

/// A triangle wave: 1 at integers and 0 halfway between them.
float Triangle(float x) { return 1 - 2 * std::abs(x - Nearest(x)); }

/// Returns the arctangent with an error below 0.00001.
float ArcTan(float x) {
  // The polynomial serves sizes up to 1. Larger ones use arctan(x) = Pi / 2 - arctan(1 / x), so 2
  // is computed from 0.5.
  const float size = std::abs(x), t = size > 1 ? 1 / size : size, t2 = t * t;
  const float series =
      (((((-0.0117212f * t2 + 0.05265332f) * t2 - 0.11643287f) * t2 + 0.19354346f) * t2 - 0.33262347f) * t2 +
       0.99997726f) *
      t;
  return std::copysign(size > 1 ? Pi / 2 - series : series, x);
}

TRect RoundBox(float cx, float cy, float rx, float ry) {
  // Keeps the pixels whose centers lie within the radius, right and bottom being exclusive. For
  // center 10.2 and radius 3 this gives 8 to 14, thus columns 8 to 13.
  return {RoundToInt(cx - rx - 0.5) + 1, RoundToInt(cy - ry - 0.5) + 1, RoundToInt(cx + rx + 0.5),
          RoundToInt(cy + ry + 0.5)};
}

/// One row of a disc. Its edge crosses the pixels from Left to LeftEnd and from RightStart to Right. Those in between
/// are within the radius `core`.
struct Chord {
  Chord(const TRect& box, float cx, float dy, float radius, float core) {
    const double outer = std::sqrt(std::max(double(radius) * radius - double(dy) * dy, 0.0)) + 0.5;
    // In rows that miss the core the limit of 0 keeps the root defined, and the clamping below
    // then makes both edge parts meet at the center.
    const double inner = std::sqrt(std::max(double(core) * core - double(dy) * dy, 0.0)) - 0.5;
    const int center = std::clamp(RoundToInt(cx), box.Left, box.Right);
    Left = std::max(RoundToInt(cx - outer), box.Left);
    // Neither edge part may pass the center, or its pixels would be blended twice. Left and Right
    // must be set before the values that are clamped to them.
    LeftEnd = std::clamp(RoundToInt(cx - inner) + 1, Left, std::max(center, Left));
    Right = std::min(RoundToInt(cx + outer) + 1, box.Right);
    RightStart = std::clamp(RoundToInt(cx + inner), std::min(center, Right), Right);
  }
  int Left, LeftEnd, RightStart, Right;
};

/// Maps 0 to 1 to the same range, exponentially or, with a curve of 0, unchanged.
class Falloff {
 public:
  // Keeps the argument of the logarithm above 0.
  explicit Falloff(float curve) : curve_(std::max(curve, -0.999f)), log_(std::log(curve_ + 1)) {}
  // Computes ((1 + curve)^u - 1) / curve. At u = 0.5 a curve of 3 gives 1/3 and one of -0.75 gives
  // 2/3. The limit matters for glows, where u exceeds 1 inside the inner radius.
  float operator()(float u) const { return std::min(curve_ == 0 ? u : (std::exp(u * log_) - 1) / curve_, 1.f); }

 private:
  float curve_, log_;
};

}  // namespace

/// Blends each pixel of a row with the alpha that `alphaAt(x)` returns, 0 to 256.
template <class Alpha>
void TDIB::BlendSpan(std::int32_t left, std::int32_t right, std::int32_t y, TPixel color, Alpha alphaAt) {
  const bool adds = pixelMode_ == TDIBPixelMode::pmAdd;
  if (bitDepth_ != 32 || (pixelMode_ != TDIBPixelMode::pmNormal && !adds)) {
    for (std::int32_t x = left; x < right; ++x) {
      // Here negative alphas are skipped. The fast path below stores them unsigned, so `alphaAt`
      // must not return any.
      if (const int alpha = alphaAt(x); alpha > 0) BlendPixel(x, y, color, alpha);
    }
    return;
  }
  constexpr int chunk = 64;
  std::uint16_t alphas[chunk];
  for (std::int32_t x = left; x < right; x += chunk) {
    // Computing the alphas apart from the blending lets the compiler vectorize the first loop. The
    // last chunk may be shorter.
    const int count = std::min(chunk, right - x);
    for (int i = 0; i < count; ++i) alphas[i] = static_cast<std::uint16_t>(alphaAt(x + i));
    (adds ? AddRowAlphas : BlendRowAlphas)(PixelsAt(PixelAddress(x, y)), count, color, alphas);
  }
}

void TDIB::FillCircleAA(TPixel color, float cx, float cy, float inner, float radius, float opacity) {
  TRect box = RoundBox(cx, cy, radius, radius);
  if (bytesPerPixel_ < 3 || !(radius > 0) || !(opacity > 0) || !ClipToRect(box)) return;
  const float a = std::min(opacity, 1.f) * 256;
  // Stays above 0 because holeScale divides by it.
  const float hole = std::max(inner - 1, 0.0009765625f);
  const float edgeScale = 0.5f / radius, holeScale = 0.5f / hole;
  const bool disc = inner == 0;
  for (std::int32_t y = box.Top; y < box.Bottom; ++y) {
    const float dy = y - cy;
    const auto coverage = [&](std::int32_t x) {
      const float dx = x - cx, d2 = dx * dx + dy * dy;
      // Approximates radius - d without a root, since (r² - d²) / 2r is close to r - d near the
      // edge. For radius 10 and d 9.5 it gives 0.49 instead of 0.5.
      const float edge = std::min((radius * radius - d2) * edgeScale, 1.f);
      return inner > 1 ? edge * std::min((d2 - hole * hole) * holeScale, 1.f) : edge;
    };
    const auto rounded = [&](std::int32_t x) { return ToAlpha(coverage(x) * a); };
    if (disc) {
      const Chord chord(box, cx, dy, radius, radius - 1);
      BlendSpan(chord.Left, chord.LeftEnd, y, color, rounded);
      // The middle of a disc has constant alpha, so it is filled without computing distances.
      FillRectAlpha({chord.LeftEnd, y, chord.RightStart, y + 1}, color, RoundToInt(a));
      BlendSpan(chord.RightStart, chord.Right, y, color, rounded);
    } else if (radius < 1.25f * inner) {
      const Chord chord(box, cx, dy, radius, hole);
      BlendSpan(chord.Left, chord.LeftEnd, y, color, rounded);
      BlendSpan(chord.RightStart, chord.Right, y, color, rounded);
    } else {
      // Coverage is negative outside the ring and must be cut off before it reaches BlendSpan.
      BlendSpan(box.Left, box.Right, y, color,
                [&](std::int32_t x) { return static_cast<int>(std::max(0.f, coverage(x)) * a); });
    }
  }
}

void TDIB::FillCircleAASubpixel(TPixel color, float cx, float cy, float inner, float radius, float opacity) {
  SetDrawMode(TDIBPixelMode::pmChannel);
  for (PixelChannel = 0; PixelChannel < 3; ++PixelChannel) {
    // The three passes are a third of a pixel apart, each writing one color byte.
    FillCircleAA(color, cx + (PixelChannel - 1) / 3.f, cy, inner, radius, opacity);
  }
  PixelChannel = 0;
  // Ends in normal mode whatever was set before, so a caller that uses another mode must set it
  // again.
  SetDrawMode(TDIBPixelMode::pmNormal);
}

void TDIB::FillGlowCircleAA(TPixel color, float cx, float cy, float inner, float outer, float opacity, float curve) {
  TRect box = RoundBox(cx, cy, outer, outer);
  if (bytesPerPixel_ < 3 || !(outer > inner) || !ClipToRect(box)) return;
  const Falloff falloff(curve);
  for (std::int32_t y = box.Top; y < box.Bottom; ++y) {
    const float dy = y - cy;
    BlendSpan(box.Left, box.Right, y, color, [&](std::int32_t x) {
      const float dx = x - cx, d = std::sqrt(dx * dx + dy * dy);
      if (d >= outer) return 0;
      // Brightest at the inner radius, falling to 0 at the outer one. Inside the inner radius it
      // fades out within one pixel: with inner 10, a distance of 9.5 gets half.
      return ToAlpha(falloff((outer - d) / (outer - inner)) * std::min(d - inner + 1, 1.f) * opacity * 256);
    });
  }
}

void TDIB::FillSoftCircleAA(TPixel color, float cx, float cy, float inner, float outer, float opacity, bool steep) {
  TRect box = RoundBox(cx, cy, outer, outer);
  if (bytesPerPixel_ < 3 || !(outer > inner) || !ClipToRect(box)) return;
  for (std::int32_t y = box.Top; y < box.Bottom; ++y) {
    const float dy = y - cy;
    BlendSpan(box.Left, box.Right, y, color, [&](std::int32_t x) {
      const float dx = x - cx, d = std::sqrt(dx * dx + dy * dy);
      // The reverse of a glow: 0 up to the inner radius and full at the outer one, where the last
      // pixel is smoothed. The steep form turns 0.5 into 0.0625.
      float v = std::max((d - inner) / (outer - inner), 0.f);
      if (steep) v = v * v * v * v;
      return ToAlpha(v * std::min(outer - d, 1.f) * opacity * 256);
    });
  }
}

void TDIB::FillEllipseAA(TPixel color, float cx, float cy, float radius, float aspect, float opacity, float curve) {
  TRect box = RoundBox(cx, cy, radius, radius * aspect);
  if (bytesPerPixel_ < 3 || !(radius > 0) || !(aspect > 0) || !ClipToRect(box)) return;
  const Falloff falloff(curve);
  const int level = static_cast<int>(color >> 24);
  const bool addsGray =
      pixelMode_ == TDIBPixelMode::pmAdd && bitDepth_ == 32 && color == static_cast<TPixel>(level) * 0x01010101;
  for (std::int32_t y = box.Top; y < box.Bottom; ++y) {
    // Stretching the vertical distance turns the ellipse into a circle of the same horizontal
    // radius.
    const float dy = (y - cy) / aspect;
    const auto intensity = [&](std::int32_t x) {
      const float dx = x - cx, d = std::sqrt(dx * dx + dy * dy);
      return d < radius ? falloff(1 - d / radius) * opacity * 256 : 0;
    };
    if (addsGray) {
      // Round only once, so that faint light does not vanish.
      for (std::int32_t x = box.Left; x < box.Right; ++x) {
        // SetPixel adds in this mode. An intensity of 3 with level 50 gives 0.59 and thus 1, while
        // blending with alpha 3 would give 50 * 3 >> 8 = 0. The limit of 255 keeps the
        // multiplication from carrying between bytes.
        SetPixel(x, y, static_cast<TPixel>(std::min(ToAlpha(intensity(x) * level / 256), 255)) * 0x01010101);
      }
    } else {
      BlendSpan(box.Left, box.Right, y, color, [&](std::int32_t x) { return ToAlpha(intensity(x)); });
    }
  }
}

void TDIB::DrawRadialShapeAA(TPixel color, int count, int flags, float cx, float cy, float inner, float radius,
                             float opacity, float angleOffset, float ringFrequency, float ringDepth, float bias) {
  TRect box = RoundBox(cx, cy, radius, radius);
  if (bytesPerPixel_ < 3 || !(radius > 0) || !ClipToRect(box)) return;
  const float a = opacity * 256;
  const auto shade = [&](float dx, float dy, float d) {
    // Replaces the division by a large value in the row through the center, where dy is about 0.
    const float q = std::abs(dy) < 0x1p-16f ? 65536 : 1 / dy;
    float v;
    if (flags & RadialAlongAxis) {
      // Grows from 0 on the vertical axis to 1 on the horizontal one, with 0.5 on the diagonals;
      // the factor scales the largest arctangent, Pi / 2, to 1.
      v = ArcTan(dx * q * dx * q) * 0.6366197f;
    } else {
      // The arctangent covers only half a turn, so the sign of q selects the other half.
      const float angle = ArcTan(dx * q) + (q < 0 ? Pi / 2 : 3 * Pi / 2) + angleOffset + 3 * Pi / 2;
      // Gives `count` rays per turn. With a whole number, the wave also fits together where the
      // angle jumps by a full turn.
      v = Triangle(angle * count / (2 * Pi));
      if (!(flags & RadialPlainSectors)) v *= v;
    }
    // A negative bias cuts off the low part and stretches the rest to 1 again: -0.5 turns 0.75
    // into 0.5. At -1 or below nothing is left, which also avoids dividing by 0.
    if (bias < 0) v = bias > -1 ? std::max(v + bias, 0.f) / (bias + 1) : 0;
    if (flags & RadialSquared) v *= v;
    if (flags & RadialBumped) v = BumpCurve(v);
    if (bias > 0) v += bias;
    if (flags & RadialDarkCenter) v *= 1 - (1 - d / radius) * (1 - d / radius);
    // Darkest every 2 / ringFrequency pixels, starting at the center.
    if (flags & RadialRipples) v *= 1 - ringDepth * Triangle(d * 0.5f * ringFrequency);
    return v;
  };
  for (std::int32_t y = box.Top; y < box.Bottom; ++y) {
    const float dy = y - cy;
    const auto alphaAt = [&](std::int32_t x) {
      const float dx = x - cx, d = std::sqrt(dx * dx + dy * dy);
      float coverage = std::min(radius - d, 1.f);
      if (inner > 0) coverage *= std::min(d - inner + 1, 1.f);
      return coverage > 0 ? ToAlpha(coverage * a * shade(dx, dy, d)) : 0;
    };
    const Chord chord(box, cx, dy, radius, inner > 0 ? std::max(inner - 1, 0.f) : 0);
    if (inner > 0) {
      BlendSpan(chord.Left, chord.LeftEnd, y, color, alphaAt);
      BlendSpan(chord.RightStart, chord.Right, y, color, alphaAt);
    } else {
      BlendSpan(chord.Left, chord.Right, y, color, alphaAt);
    }
  }
}

void TDIB::DrawLineAA(TPixel color, std::uint32_t caps, float x1, float y1, float x2, float y2, float halfWidth,
                      float opacity) {
  float dx = x2 - x1, dy = y2 - y1;
  const float length = std::hypot(dx, dy);
  if (caps != 0 && length > 0) {
    // The round ends reach halfWidth beyond the end points. A cap value of 255 pulls the end point
    // back by that much, so the line stops where it was asked to; 0 leaves it. Half the length is
    // the limit, so that the ends cannot cross.
    const float start = std::min((caps >> 8 & 0xFF) * halfWidth / 255, length / 2) / length;
    const float end = std::min((caps >> 24) * halfWidth / 255, length / 2) / length;
    x1 += dx * start, y1 += dy * start;
    x2 -= dx * end, y2 -= dy * end;
    dx = x2 - x1, dy = y2 - y1;
  }
  TRect box = {RoundToInt(std::min(x1, x2) - halfWidth - 0.5) + 1, RoundToInt(std::min(y1, y2) - halfWidth - 0.5) + 1,
               RoundToInt(std::max(x1, x2) + halfWidth + 0.5), RoundToInt(std::max(y1, y2) + halfWidth + 0.5)};
  if (bytesPerPixel_ < 3 || !(halfWidth > 0) || !ClipToRect(box)) return;
  const float a = opacity * 256, squaredLength = dx * dx + dy * dy;
  // A line of length 0 keeps t at 0 and becomes a dot.
  const float perLength = squaredLength > 0 ? 1 / squaredLength : 0;
  const bool level = std::abs(dy) <= 0x1p-16f;
  const float slope = level ? 0 : dx / dy;
  // At 45 degrees a halfWidth of 2 reaches 2.83 pixels to each side.
  const float reach = halfWidth * std::sqrt(1 + slope * slope);  // horizontal distance from the center line to an edge
  for (std::int32_t y = box.Top; y < box.Bottom; ++y) {
    const double center = x1 + double(y - y1) * slope;
    const int left = level ? box.Left : std::max(RoundToInt(center - reach), box.Left);
    const int right = level ? box.Right : std::min(RoundToInt(center + reach) + 1, box.Right);
    BlendSpan(left, right, y, color, [&](std::int32_t x) {
      const float px = x - x1, py = y - y1;
      // The position of the nearest point on the line, 0 at its start and 1 at its end. The
      // clamping makes the ends round.
      const float t = std::clamp((px * dx + py * dy) * perLength, 0.f, 1.f);
      const float ex = px - t * dx, ey = py - t * dy;
      return ToAlpha(std::min(halfWidth - std::sqrt(ex * ex + ey * ey), 1.f) * a);
    });
  }
}

void UpdateWaveSpan(TWaveSpan& span, int thickness, int flags, float v1, float v2) {
  const float low = std::min(v1, v2), high = std::max(v1, v2);
  if (!(flags & WaveSpanFirst)) {
    // Must happen before Low and High are overwritten.
    span.PrevLow = span.Low;
    span.PrevHigh = span.High;
  }
  const bool joined = !(flags & (WaveSpanFirst | WaveSpanApart));
  // Includes the range of the last column, so that steep waves leave no gap: after 10 to 12, a new
  // range of 15 to 18 becomes 10 to 18.
  span.Low = joined ? std::min(low, span.LastMin) : low;
  span.High = joined ? std::max(high, span.LastMax) : high;
  // Thickness counts eighths of a pixel per side, so 9 adds one pixel at each end. Below 1 the
  // range shrinks, but at most to its middle, so Low cannot pass High.
  const float widening = std::max((thickness - 1) / 8.f, -std::max(span.High - span.Low, 0.f) / 2);
  span.Low -= widening;
  span.High += widening;
  if (flags & WaveSpanFirst) {
    span.PrevLow = span.Low;
    span.PrevHigh = span.High;
  }
  // Stores the range without joining or widening, otherwise it would keep growing from column to
  // column.
  span.LastMin = low;
  span.LastMax = high;
}

void TDIB::DrawWaveSpanAA(std::int32_t x, TPixel color, int gamma, int alpha, float a, float b, float c, float d) {
  if (bytesPerPixel_ < 3 || x < clip_.Left || x >= clip_.Right) return;
  const float top = std::min(a, b), topEnd = std::max(a, b), bottom = std::max(c, d), bottomStart = std::min(c, d);
  const auto& table = GammaTable(gamma);
  const int last = std::min(RoundToInt(bottom + 0.49999996) + 1, clip_.Bottom);
  // With a = 10 and b = 13 the alpha climbs by 64 per row, from 64 in row 10 to 256 in row 13. The
  // bottom edge falls in the same way.
  const float up = 256 / (topEnd - top + 1), down = 1 / (bottom - bottomStart + 1);
  alpha = std::clamp(alpha, 0, 256);
  const bool finely = bitDepth_ == 32 && pixelMode_ == TDIBPixelMode::pmNormal;
  for (int y = std::max(RoundToInt(top - 0.49999996), clip_.Top); y < last; ++y) {
    const float rise = std::clamp((y - top + 1) * up, 0.f, 256.f);
    const float fall = std::clamp(1 - (y - bottomStart) * down, 0.f, 1.f);
    // The index can be 256, so the table needs 257 entries.
    const int share = table[ToAlpha(rise * fall)] * alpha;
    if (finely) {
      TPixel* pixel = PixelsAt(PixelAddress(x, y));
      *pixel = BlendFinely(*pixel, color, share >> 4);
    } else {
      BlendPixel(x, y, color, share >> 8);
    }
  }
}

}  // namespace meshlo
