/*
 * Resamples 8-bit four-channel pixels by walking over the destination and looking back into the
 * source. Warp takes a destination pixel's center through an inverted SquareToQuad map into the
 * unit square, then through a second map to the source. Centers that miss the square or the source
 * rectangle are skipped, and Sample blends the source pixels around the others. Both entry points
 * forward to Warp and differ only in `affine`.
 */
#include <algorithm>
#include <array>
#include <cmath>

#include "bundle/signal/Image.h"

// Draws a quadrangle of one image into a quadrangle of another. Pixels are squares, and the first one extends from 0 to
// 1. Only pixels whose center is inside the quadrangle are written.

namespace meshlo {

namespace {

struct Point {
  double X, Y;
};

/// A projective map of the plane.
using Map = std::array<double, 9>;

Point Apply(const Map& m, Point p) {
  const double w = m[6] * p.X + m[7] * p.Y + m[8];
  // In an inverted affine map `w` is the same at every point but need not be 1, so the division is
  // needed there too.
  return {(m[0] * p.X + m[1] * p.Y + m[2]) / w, (m[3] * p.X + m[4] * p.Y + m[5]) / w};
}

/// Returns the map from the unit square to a quadrangle. An affine map ignores the quadrangle's third corner.
Map SquareToQuad(const double (*quad)[2], bool affine) {
  const double(*q)[2] = quad;
  // Corners 0 to 3 belong to (0, 0), (1, 0), (1, 1) and (0, 1) of the square. The affine case
  // completes a parallelogram: corners (0, 0), (4, 0) and (0, 2) give (4, 2) as the third, and the
  // map becomes X = 4x, Y = 2y.
  const double thirdX = affine ? q[1][0] + q[3][0] - q[0][0] : q[2][0];
  const double thirdY = affine ? q[1][1] + q[3][1] - q[0][1] : q[2][1];
  const double dx1 = q[1][0] - thirdX, dx2 = q[3][0] - thirdX, sx = q[0][0] - q[1][0] + thirdX - q[3][0];
  const double dy1 = q[1][1] - thirdY, dy2 = q[3][1] - thirdY, sy = q[0][1] - q[1][1] + thirdY - q[3][1];
  // Zero if corners 1, 2 and 3 lie on one line. Then g and h of a perspective map are not finite,
  // which Warp detects for the destination.
  const double area = dx1 * dy2 - dx2 * dy1;
  const double g = affine ? 0 : (sx * dy2 - dx2 * sy) / area, h = affine ? 0 : (dx1 * sy - sx * dy1) / area;
  return {q[1][0] - q[0][0] + g * q[1][0],
          q[3][0] - q[0][0] + h * q[3][0],
          q[0][0],
          q[1][1] - q[0][1] + g * q[1][1],
          q[3][1] - q[0][1] + h * q[3][1],
          q[0][1],
          g,
          h,
          1};
}

/// Returns the inverse map. It is scaled by a factor, which has no effect on a projective map.
Map Inverse(const Map& m) {
  return {m[4] * m[8] - m[5] * m[7], m[2] * m[7] - m[1] * m[8], m[1] * m[5] - m[2] * m[4],
          m[5] * m[6] - m[3] * m[8], m[0] * m[8] - m[2] * m[6], m[2] * m[3] - m[0] * m[5],
          m[3] * m[7] - m[4] * m[6], m[1] * m[6] - m[0] * m[7], m[0] * m[4] - m[1] * m[3]};
}

struct Source {
  const std::uint8_t* Pixels;
  int Step;
  int Left, Top, Right, Bottom;

  // Positions outside the rectangle repeat its edge pixels, so Sample can ask for neighbors beyond
  // the border. The rectangle must not be empty, or the clamp limits would be reversed.
  const std::uint8_t* At(int x, int y) const {
    return Row(Pixels, Step, std::clamp(y, Top, Bottom - 1)) + 4 * std::clamp(x, Left, Right - 1);
  }
};

/// Computes the weights of the pixels around a position, beginning with pixel `first`. Returns their number.
int Neighbors(double position, int interpolation, int& first, float* weights) {
  // Pixel centers lie at half-integers: position 2.75 is 0.25 past the center of pixel 2, so
  // `first` is 2 and the linear weights are 0.75 and 0.25.
  const double x = position - 0.5;
  const auto f = static_cast<float>(x - std::floor(x));
  first = static_cast<int>(std::floor(x));
  if (interpolation & IPPI_INTER_NN) {
    first = static_cast<int>(std::floor(position));
    weights[0] = 1;
    return 1;
  }
  if (!(interpolation & IPPI_INTER_CUBIC)) {
    weights[0] = 1 - f;
    weights[1] = f;
    return 2;
  }
  // Cubic takes one more pixel on either side. The weights sum to 1, but the outer ones can be
  // negative: f = 0.5 gives -0.0625, 0.5625, 0.5625 and -0.0625.
  first -= 1;
  weights[0] = ((-0.5f * f + 1) * f - 0.5f) * f;
  weights[1] = (1.5f * f - 2.5f) * f * f + 1;
  weights[2] = ((-1.5f * f + 2) * f + 0.5f) * f;
  weights[3] = (0.5f * f - 0.5f) * f * f;
  return 4;
}

void Sample(const Source& source, Point p, int interpolation, std::uint8_t* to) {
  float across[4], down[4], sum[4] = {};
  int x, y;
  const int columns = Neighbors(p.X, interpolation, x, across), rows = Neighbors(p.Y, interpolation, y, down);
  for (int j = 0; j < rows; ++j) {
    for (int i = 0; i < columns; ++i) {
      const std::uint8_t* pixel = source.At(x + i, y + j);
      const float weight = across[i] * down[j];
      for (int c = 0; c < 4; ++c) sum[c] += static_cast<float>(pixel[c]) * weight;
    }
  }
  // Negative cubic weights can push a sum below 0 or above 255. The upper limit of 255.5 still
  // truncates to 255.
  for (int c = 0; c < 4; ++c) to[c] = static_cast<std::uint8_t>(std::clamp(sum[c] + 0.5f, 0.0f, 255.5f));
}

IppStatus Warp(const std::uint8_t* pixels, IppiSize size, int step, IppiRect rect, const double (*sourceQuad)[2],
               std::uint8_t* dest, int destStep, IppiRect destRect, const double (*destQuad)[2], int interpolation,
               bool affine) {
  const Source source{pixels,
                      step,
                      std::max(rect.x, 0),
                      std::max(rect.y, 0),
                      std::min(rect.x + rect.width, size.width),
                      std::min(rect.y + rect.height, size.height)};
  if (source.Left >= source.Right || source.Top >= source.Bottom) return ippStsSizeErr;
  const Map toSquare = Inverse(SquareToQuad(destQuad, affine)), toSource = SquareToQuad(sourceQuad, affine);
  if (!std::ranges::all_of(toSquare, [](double v) { return std::isfinite(v); })) return ippStsBadArgErr;

  // Finds the pixels along one axis that the quadrangle's bounding box touches, limited to
  // `destRect`. Corners from 2.3 to 7.6 give 2 up to but excluding 8. The limits are applied in
  // double, because a far corner may not fit into an int.
  auto range = [&](int axis, int first, int count, int& from, int& to) {
    double low = destQuad[0][axis], high = low;
    for (int i = 1; i < 4; ++i) {
      low = std::min(low, destQuad[i][axis]);
      high = std::max(high, destQuad[i][axis]);
    }
    const double end = first + static_cast<double>(count);
    from = static_cast<int>(std::clamp<double>(std::floor(low), first, end));
    to = static_cast<int>(std::clamp<double>(std::ceil(high), first, end));
  };
  int left, right, top, bottom;
  range(0, destRect.x, destRect.width, left, right);
  range(1, destRect.y, destRect.height, top, bottom);
  for (int y = top; y < bottom; ++y) {
    for (int x = left; x < right; ++x) {
      const Point inside = Apply(toSquare, {x + 0.5, y + 0.5});
      // The negated form also rejects NaN, which a `w` of zero can produce.
      if (!(inside.X >= 0 && inside.X <= 1 && inside.Y >= 0 && inside.Y <= 1)) continue;
      const Point p = Apply(toSource, inside);
      if (!(p.X >= source.Left && p.X <= source.Right && p.Y >= source.Top && p.Y <= source.Bottom)) continue;
      Sample(source, p, interpolation, Row(dest, destStep, y) + 4 * static_cast<std::ptrdiff_t>(x));
    }
  }
  return ippStsNoErr;
}

}  // namespace

IppStatus ippiWarpAffineQuad_8u_C4R(const std::uint8_t* source, IppiSize sourceSize, int sourceStep,
                                    IppiRect sourceRect, const double sourceQuad[4][2], std::uint8_t* dest,
                                    int destStep, IppiRect destRect, const double destQuad[4][2], int interpolation) {
  return Warp(source, sourceSize, sourceStep, sourceRect, sourceQuad, dest, destStep, destRect, destQuad, interpolation,
              true);
}
IppStatus ippiWarpPerspectiveQuad_8u_C4R(const std::uint8_t* source, IppiSize sourceSize, int sourceStep,
                                         IppiRect sourceRect, const double sourceQuad[4][2], std::uint8_t* dest,
                                         int destStep, IppiRect destRect, const double destQuad[4][2],
                                         int interpolation) {
  return Warp(source, sourceSize, sourceStep, sourceRect, sourceQuad, dest, destStep, destRect, destQuad, interpolation,
              false);
}

}  // namespace meshlo
