/*
 * Draws lines, outlines and scaled images in software by blending premultiplied colors into gray
 * or 32-bit pixels. The public drawing methods run their work once for each part of the target
 * that may be changed, with state_.Clip narrowed to that part, and the inner functions limit
 * themselves to this clip. Lines are turned into pixel coverage by cutting a polygon, and images
 * into weighted sums of source pixels. Both end in Over, while clearing writes zeros directly.
 */
#include "raster/DrawContext.h"

#include <array>
#include <cmath>
#include <span>

#include "raster/Regions.h"

namespace meshlo {

namespace {

/// Premultiplied red, green, blue and alpha, each 0 to 255.
using Pixel = std::array<float, 4>;

// The position must be inside the image, which AxisTaps ensures. Pixels of the key color become
// fully transparent, so with smooth scaling their edges fade out.
Pixel ReadPixel(const TImageSource& image, int x, int y) {
  const std::uint8_t* p = image.Pixels + std::ptrdiff_t{y} * image.Stride + std::ptrdiff_t{x} * image.BytesPerPixel;
  const bool gray = image.BytesPerPixel == 1;
  const std::uint8_t r = p[0], g = gray ? r : p[1], b = gray ? r : p[2];
  if (image.KeyColor == RGB(r, g, b)) return {};
  const bool alpha = image.BytesPerPixel == 4 && !image.Opaque;
  return {float(r), float(g), float(b), alpha ? float(p[3]) : 255.f};
}

std::uint8_t ToByte(float value) { return static_cast<std::uint8_t>(std::lrint(std::clamp(value, 0.f, 255.f))); }

/// Draws a pixel over that of the target. Both are premultiplied.
void Over(const TPaintContext& target, int x, int y, const Pixel& pixel) {
  if (pixel[3] <= 0) return;
  // A pixel with red 128 and alpha 128 over a red of 100 keeps 0.498 of the old value: 128 + 49.8
  // gives 178.
  const float rest = 1 - pixel[3] / 255;
  auto* row = static_cast<std::uint8_t*>(target.Pixels) + std::ptrdiff_t{y} * target.Stride;
  // Gray targets have one byte per pixel and no alpha to update. The gray value is premultiplied
  // already, because the colors are.
  if (target.Order == PixelOrder::Gray) {
    const float gray = 0.299f * pixel[0] + 0.587f * pixel[1] + 0.114f * pixel[2];
    row[x] = ToByte(gray + row[x] * rest);
    return;
  }
  std::uint8_t* out = row + std::ptrdiff_t{x} * 4;
  const int red = target.Order == PixelOrder::RGBA ? 0 : 2;
  out[red] = ToByte(pixel[0] + out[red] * rest);
  out[1] = ToByte(pixel[1] + out[1] * rest);
  out[2 - red] = ToByte(pixel[2] + out[2 - red] * rest);
  out[3] = ToByte(pixel[3] + out[3] * rest);
}

/// The source pixels that contribute to a target pixel, along one axis.
struct Taps {
  int First = 0;
  std::vector<float> Weights;
};

// Returns the source pixels for the target positions from `from` up to `to`, which must lie within
// the destination. The weights of each position add up to 1. destSize must not be 0.
std::vector<Taps> AxisTaps(int sourceSize, int destStart, int destSize, int from, int to, bool smooth) {
  std::vector<Taps> taps(to - from);
  const double step = double(sourceSize) / destSize;
  for (int i = from; i < to; ++i) {
    Taps& tap = taps[i - from];
    const double start = (i - destStart) * step;
    if (!smooth || step == 1) {
      // Takes the source pixel under the middle of the target pixel. From 4 to 2 pixels, these are
      // pixels 1 and 3.
      tap = {std::clamp(int(std::floor(start + step / 2)), 0, sourceSize - 1), {1}};
    } else if (step > 1) {
      // When shrinking, each source pixel counts by the share it covers. From 5 to 2 pixels, the
      // step is 2.5 and the first target pixel gets weights 0.4, 0.4 and 0.2. The limit keeps
      // rounding errors from reaching past the last pixel.
      const int last = std::min(int(std::ceil(start + step)), sourceSize);
      tap.First = int(start);
      for (int s = tap.First; s < last; ++s) {
        tap.Weights.push_back(float((std::min(start + step, s + 1.0) - std::max(start, double(s))) / step));
      }
    } else {
      // When enlarging, the two nearest pixel centers are mixed. From 2 to 4 pixels, the second
      // target pixel lies at 0.25 and gets weights 0.75 and 0.25. Positions beyond the outer
      // centers use the edge pixel alone.
      const double center = std::clamp(start + step / 2 - 0.5, 0.0, sourceSize - 1.0);
      tap.First = std::min(int(center), sourceSize - 1);
      const float next = float(center - tap.First);
      tap.Weights = {1 - next};
      if (next > 0) tap.Weights.push_back(next);
    }
  }
  return taps;
}

struct Point {
  double X, Y;
};

/// A convex shape with four corners, or what is left of it after up to four cuts.
class Polygon {
 public:
  Polygon() = default;
  explicit Polygon(const std::array<Point, 4>& corners) {
    for (const Point& corner : corners) Add(corner);
  }

  /// Returns the part where side * (coordinate - at) >= 0.
  Polygon Cut(double Point::*coordinate, double at, double side) const {
    Polygon result;
    for (int i = 0; i < size_; ++i) {
      const Point &a = corners_[i], &b = Next(i);
      const double da = side * (a.*coordinate - at), db = side * (b.*coordinate - at);
      if (da >= 0) result.Add(a);
      // The strict comparisons keep a corner that lies exactly on the cut from being added twice.
      // They also ensure that da - db is not 0. With da = 3 and db = -1, the new corner is at
      // three quarters of the way to b.
      if ((da > 0 && db < 0) || (da < 0 && db > 0)) {
        const double t = da / (da - db);
        result.Add({a.X + (b.X - a.X) * t, a.Y + (b.Y - a.Y) * t});
      }
    }
    return result;
  }
  double Area() const {
    double twice = 0;
    // Sums the cross products of neighboring corners. The sign depends on the direction of the
    // outline, so Area drops it.
    for (int i = 0; i < size_; ++i) twice += corners_[i].X * Next(i).Y - Next(i).X * corners_[i].Y;
    return std::abs(twice) / 2;
  }
  /// Returns the range of pixels that the shape touches, along one axis.
  std::pair<double, double> PixelRange(double Point::*coordinate) const {
    // Needs at least one corner, so DrawLine tests Empty() before it asks for the range of a row.
    const auto [low, high] =
        std::ranges::minmax(std::span(corners_.data(), size_), {}, [&](const Point& p) { return p.*coordinate; });
    return {std::floor(low.*coordinate), std::ceil(high.*coordinate)};
  }
  bool Empty() const { return size_ < 3; }

 private:
  void Add(const Point& corner) { corners_[size_++] = corner; }
  const Point& Next(int i) const { return corners_[i + 1 < size_ ? i + 1 : 0]; }

  // From 4 corners, four cuts lead to at most 6, 9, 13 and 19.
  std::array<Point, 20> corners_;  // a cut adds at most half as many corners again, even with rounding errors
  int size_ = 0;
};

}  // namespace

TDrawContext::TDrawContext(const TPaintContext& target) : target_(target) {
  // The clip starts as the whole target, and ClipTo can only shrink it. This keeps drawing within
  // the pixels even if the update region is larger.
  state_.Clip = {0, 0, target.Width, target.Height};
  parts_ = target.UpdateRegion ? GetRegionRects(static_cast<HRGN>(target.UpdateRegion)) : std::vector{state_.Clip};
}

// The parts must not overlap, or translucent pixels would be blended twice. The full clip is put
// back at the end, so `draw` must not rely on changing it.
template <class Draw>
void TDrawContext::ForEachPart(Draw draw) {
  const TRect clip = state_.Clip;
  for (const TRect& part : parts_) {
    state_.Clip = Intersection(clip, part);
    if (!state_.Clip.Empty()) draw();
  }
  state_.Clip = clip;
}

void TDrawContext::RestoreState() {
  // Without a saved state, the current one stays.
  if (saved_.empty()) return;
  state_ = saved_.back();
  saved_.pop_back();
}

void TDrawContext::SetStrokeColor(TColor rgb, float alpha) {
  state_.Stroke = {float(GetRValue(rgb)), float(GetGValue(rgb)), float(GetBValue(rgb)), alpha};
}

void TDrawContext::CoverPixel(int x, int y, float coverage) {
  const auto& [red, green, blue, alpha] = state_.Stroke;
  // The three factors multiply: a red of 200 with both alphas at 0.5 and full coverage gives red
  // 50 and alpha 63.75.
  const float a = alpha * state_.Alpha * coverage;
  Over(target_, x, y, {red * a, green * a, blue * a, 255 * a});
}

void TDrawContext::StrokeLine(double x1, double y1, double x2, double y2) {
  ForEachPart([&] { DrawLine(x1, y1, x2, y2); });
}

void TDrawContext::DrawLine(double x1, double y1, double x2, double y2) {
  const double length = std::hypot(x2 - x1, y2 - y1);
  // A line without length has no direction, and the division below would fail.
  if (length == 0) return;
  // This is half a unit at right angles to the line. A horizontal line at y = 2.5 thus fills row 2
  // exactly, while one at y = 2 covers half of rows 1 and 2.
  const double nx = (y1 - y2) / length / 2, ny = (x2 - x1) / length / 2;
  const Polygon line({{{x1 + nx, y1 + ny}, {x2 + nx, y2 + ny}, {x2 - nx, y2 - ny}, {x1 - nx, y1 - ny}}});
  const bool upright = x1 == x2 || y1 == y2;
  const auto [top, bottom] = line.PixelRange(&Point::Y);
  const int lastRow = int(std::min(bottom, double(state_.Clip.Bottom)));
  for (int y = int(std::max(top, double(state_.Clip.Top))); y < lastRow; ++y) {
    // Cuts out the strip of this pixel row once; `area` then only has to cut it at the sides of
    // each pixel.
    const Polygon row = line.Cut(&Point::Y, y, 1).Cut(&Point::Y, y + 1, -1);
    if (row.Empty()) continue;
    const auto [left, right] = row.PixelRange(&Point::X);
    const int last = int(std::min(right, double(state_.Clip.Right)));
    const auto area = [&row](int x) { return row.Cut(&Point::X, x, 1).Cut(&Point::X, x + 1, -1).Area(); };
    double covered = 0;
    for (int x = int(std::max(left, double(state_.Clip.Left))); x < last; ++x) {
      // Between its ends, a horizontal or vertical line covers all pixels equally.
      if (!upright || x <= left + 1 || x >= right - 1 || covered == 0) covered = area(x);
      // Without antialiasing, a pixel is drawn fully if at least half of it is covered, and
      // otherwise not at all.
      if (covered > 0) CoverPixel(x, y, state_.Antialias ? float(covered) : covered >= 0.5);
    }
  }
}

void TDrawContext::StrokeRectOutline(const TRect& rect) {
  const auto cover = [this](const TRect& edge) {
    const TRect box = Intersection(edge, state_.Clip);
    for (int y = box.Top; y < box.Bottom; ++y) {
      for (int x = box.Left; x < box.Right; ++x) CoverPixel(x, y, 1);
    }
  };
  const int left = rect.Left, top = rect.Top, right = rect.Right, bottom = rect.Bottom;
  if (right <= left || bottom <= top) return;
  ForEachPart([&] {
    cover({left, top, right, top + 1});
    if (bottom - top > 1) cover({left, bottom - 1, right, bottom});
    // The sides leave out the top and bottom rows, so that translucent corners are blended only
    // once. The tests for more than 1 do the same for rectangles that are one pixel high or wide.
    cover({left, top + 1, left + 1, bottom - 1});
    if (right - left > 1) cover({right - 1, top + 1, right, bottom - 1});
  });
}

void TDrawContext::ClearRect(const TRect& rect) {
  const int bytes = target_.Order == PixelOrder::Gray ? 1 : 4;
  ForEachPart([&] {
    const TRect box = Intersection(rect, state_.Clip);
    // This return ends only the current part; ForEachPart goes on with the next.
    if (box.Empty()) return;
    for (int y = box.Top; y < box.Bottom; ++y) {
      auto* row = static_cast<std::uint8_t*>(target_.Pixels) + std::ptrdiff_t{y} * target_.Stride;
      std::fill(row + std::ptrdiff_t{box.Left} * bytes, row + std::ptrdiff_t{box.Right} * bytes, 0);
    }
  });
}

void TDrawContext::DrawImage(const TImageSource& image, const TRect& dest) {
  ForEachPart([&] { DrawImagePart(image, dest); });
}

void TDrawContext::DrawImagePart(const TImageSource& image, const TRect& dest) {
  const TRect box = Intersection(dest, state_.Clip);
  // A destination without area gives an empty box, so AxisTaps never divides by 0.
  if (box.Empty() || !image.Pixels || image.Width < 1 || image.Height < 1) return;
  // The taps are computed from the whole destination, not from the box, so the image continues
  // without a break from one part to the next.
  const auto columns = AxisTaps(image.Width, dest.Left, dest.Width(), box.Left, box.Right, state_.Smooth);
  const auto rows = AxisTaps(image.Height, dest.Top, dest.Height(), box.Top, box.Bottom, state_.Smooth);
  for (int y = box.Top; y < box.Bottom; ++y) {
    const Taps& row = rows[y - box.Top];
    for (int x = box.Left; x < box.Right; ++x) {
      const Taps& column = columns[x - box.Left];
      Pixel sum = {};
      for (std::size_t j = 0; j < row.Weights.size(); ++j) {
        for (std::size_t i = 0; i < column.Weights.size(); ++i) {
          const Pixel pixel = ReadPixel(image, column.First + int(i), row.First + int(j));
          // The weights of both axes multiply: 2 rows and 3 columns mix 6 source pixels. Since the
          // colors are premultiplied, transparent pixels add no color to the sum.
          const float weight = row.Weights[j] * column.Weights[i] * state_.Alpha;
          for (int c = 0; c < 4; ++c) sum[c] += pixel[c] * weight;
        }
      }
      Over(target_, x, y, sum);
    }
  }
}

}  // namespace meshlo
