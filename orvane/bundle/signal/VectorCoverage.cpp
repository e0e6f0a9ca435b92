/*
 * Turns closed outlines into rows of pixel runs with 8-bit coverage. AddContour clips the
 * transformed edges and stores them as downward lines whose weight holds the direction. Prepare
 * measures their extent, AccumulateBand adds their effect to a grid of differences between
 * neighboring pixels, and SweepRow sums a row of these into runs. Begin starts a new outline,
 * contours follow, and Sweep comes last; it reuses the runs of the row above where `differs_` is
 * not set.
 */
#include "bundle/signal/VectorCoverage.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/Vectorized.h"

namespace meshlo {

/// Lines less than a pixel wide and high. Each crosses at most one boundary between rows and one between columns.
struct ShortLines {
  // Limits a batch, not the outline: Cut passes a full batch to Accumulate, which empties it.
  // Entry i of each array belongs to line i.
  static constexpr int Max = 64;
  int Count = 0;
  double X[Max], Y[Max], EndX[Max], EndY[Max];
  float Weight[Max];
};

namespace {

/// The values that each line adds to three cells of a row.
struct Shares {
  // `Row` is filled for the upper parts only; a lower part belongs to the row below.
  int Row[ShortLines::Max], Column[ShortLines::Max];
  float First[ShortLines::Max], Second[ShortLines::Max], Third[ShortLines::Max];
};

/// Computes what a line within one row adds to its cells. A line covers everything on its right.
MESHLO_INLINE void MeasureInRow(double x0, double x1, double height, Shares& shares, int i) {
  const double left = std::min(x0, x1), right = std::max(x0, x1);
  const int column = static_cast<int>(left);
  const double border = column + 1, beyond = std::max(right - border, 0.0);
  // The part of the second pixel that stays uncovered. From x 0.75 to 1.25 over a full row,
  // `third` and `first` are 0.0625 and the second share is 0.875, so the running sums are 0.0625,
  // 0.9375 and 1. The 1e-30 keeps a vertical piece from dividing 0 by 0.
  const double third = beyond * beyond / (2 * std::max(right - left, 1e-30));
  const double first = border - (left + right) / 2 + third;
  shares.Column[i] = column;
  shares.First[i] = static_cast<float>(height * first);
  shares.Second[i] = static_cast<float>(height * (1 - first - third));
  shares.Third[i] = static_cast<float>(height * third);
}

/// Splits each line at the end of its row. Rows and columns are relative to `origin`.
MESHLO_VECTORIZED void Measure(const ShortLines& lines, Point origin, Shares& upper, Shares& lower) {
#pragma GCC ivdep
  for (int i = 0; i < lines.Count; ++i) {
    const double x0 = lines.X[i] - origin.X, y0 = lines.Y[i] - origin.Y;
    const double x1 = lines.EndX[i] - origin.X, y1 = lines.EndY[i] - origin.Y;
    const int row = static_cast<int>(y0);
    // A line that ends within its row gets a lower part of height 0, which adds nothing. One from
    // y 1.75 to 2.5 has 0.25 of its height in row 1 and 0.5 in row 2.
    const double border = std::min<double>(row + 1, y1);
    const double middle = x0 + (x1 - x0) * ((border - y0) / std::max(y1 - y0, 1e-30));
    upper.Row[i] = row;
    MeasureInRow(x0, middle, (border - y0) * lines.Weight[i], upper, i);
    MeasureInRow(middle, x1, (y1 - border) * lines.Weight[i], lower, i);
  }
}

// The sign is dropped because both directions cover, and overlaps are limited to 1. Rounding
// residue below 1/510 becomes 0.
int ToByte(float sum) { return static_cast<int>(std::min(std::fabs(sum), 1.0f) * 255 + 0.5f); }

}  // namespace

void Coverage::Begin(const ClipBox& clip) {
  clip_ = clip;
  clip_.Right = std::max(clip.Left, clip.Right);
  clip_.Bottom = std::max(clip.Top, clip.Bottom);
  lines_.clear();
}

void Coverage::AddContour(std::span<const Point> points, const Transform& transform, float weight) {
  if (points.empty()) return;
  // Starting from the last point adds the closing edge. The box is convex, so a line between two
  // inside points needs no clipping.
  Point from = transform(points.back());
  bool wasInside = IsInside(from);
  for (const Point& point : points) {
    const Point to = transform(point);
    const bool isInside = IsInside(to);
    if (isInside && wasInside) {
      AddLine(from, to, weight);
    } else {
      AddClipped(from, to, weight);
    }
    from = to;
    wasInside = isInside;
  }
}

void Coverage::AddClipped(Point from, Point to, float weight) {
  if (from.Y > to.Y) {
    std::swap(from, to);
    weight = -weight;
  }
  const double top = std::max<double>(from.Y, clip_.Top), bottom = std::min<double>(to.Y, clip_.Bottom);
  // Also drops horizontal lines and NaN, so the slope is divided by a positive number.
  if (!(top < bottom)) return;
  const double slope = (to.X - from.X) / (to.Y - from.Y);
  const double left = clip_.Left, right = clip_.Right;
  const double x0 = from.X + (top - from.Y) * slope, x1 = from.X + (bottom - from.Y) * slope;
  if (!std::isfinite(x0) || !std::isfinite(x1)) return;

  // A line to the left of the clip box counts as one at the box's left edge. A line to the right covers nothing.
  if (std::min(x0, x1) >= right) return;
  if (std::max(x0, x1) <= left) return AddLine({left, top}, {left, bottom}, weight);
  // Clamping keeps rounding errors from moving an end out of the box. yAt is called only for a
  // line that crosses an edge, where the slope is not 0.
  const auto xAt = [&](double y) { return std::clamp(x0 + (y - top) * slope, left, right); };
  const auto yAt = [&](double x) { return std::clamp(top + (x - x0) / slope, top, bottom); };
  // The heights where the line meets the left and right edges, or its own ends if it does not
  // cross them. In a box from 0 to 10, a line from (-5, 0) to (5, 10) has `atLeft` 5 and `atRight`
  // 10. It becomes (0, 5) to (5, 10), plus the left edge from 0 to 5.
  const double atLeft = std::min(x0, x1) < left ? yAt(left) : slope > 0 ? top : bottom;
  const double atRight = std::max(x0, x1) > right ? yAt(right) : slope > 0 ? bottom : top;
  const double first = std::min(atLeft, atRight), last = std::max(atLeft, atRight);
  AddLine({xAt(first), first}, {xAt(last), last}, weight);
  if (slope > 0) {
    AddLine({left, top}, {left, atLeft}, weight);
  } else {
    AddLine({left, atLeft}, {left, bottom}, weight);
  }
}

void Coverage::Prepare() {
  firstRow_ = lastRow_ = bandEnd_ = 0;
  if (lines_.empty()) return;
  double left = clip_.Right, right = clip_.Left, top = clip_.Bottom, bottom = clip_.Top;
  for (const Line& line : lines_) {
    left = std::min({left, line.X, line.EndX});
    right = std::max({right, line.X, line.EndX});
    top = std::min(top, line.Y);
    bottom = std::max(bottom, line.EndY);
  }
  // An equal `bandEnd_` makes Sweep accumulate a band at the first row.
  firstRow_ = bandEnd_ = static_cast<int>(top);
  lastRow_ = static_cast<int>(std::ceil(bottom));
  firstColumn_ = static_cast<int>(left);
  // Adds one for the last column and two for the cells that Add changes on its right. Columns 10
  // to 80 need 73 cells, so 2 words, and a band has at most 256 / 2 = 128 rows.
  wordsPerRow_ = static_cast<std::size_t>(static_cast<int>(right) - firstColumn_ + 3) / 64 + 1;
  constexpr std::size_t wordsPerBand = 256;
  const auto rows = static_cast<std::size_t>(lastRow_ - firstRow_);
  const std::size_t height = std::clamp<std::size_t>(wordsPerBand / wordsPerRow_, 1, rows);
  bandHeight_ = static_cast<int>(height);
  // There are two more rows: lines that end at the band's lower edge write to them, but only zeros.
  touched_.resize(std::max(touched_.size(), (height + 2) * wordsPerRow_));
  // Neither array is cleared: new elements are zero, and SweepRow zeroes what it reads.
  cells_.resize(touched_.size() * 64);
  differs_.assign(rows + 3, 0);
  spans_.clear();
}

void Coverage::AccumulateBand() {
  bandTop_ = bandEnd_;
  bandEnd_ = std::min(bandTop_ + bandHeight_, lastRow_);
  verticals_.clear();
  ShortLines slanted;
  for (const Line& line : lines_) {
    if (line.Y >= bandEnd_ || line.EndY <= bandTop_) continue;
    if (!line.IsVertical()) {
      Cut(line, slanted);
      continue;
    }
    verticals_.push_back(line);
    // Coverage changes only around a vertical line's ends. From y 2.5 to 6.25 it marks rows 2, 3,
    // 6 and 7, while rows 4 and 5 look like row 3.
    for (const double end : {line.Y, line.EndY}) {
      differs_[static_cast<std::size_t>(static_cast<int>(end) - firstRow_)] = 1;
      differs_[static_cast<std::size_t>(static_cast<int>(std::ceil(end)) - firstRow_)] = 1;
    }
  }
  Accumulate(slanted);
  // Has to come after all lines have marked their rows, since unmarked rows are skipped.
  for (const Line& line : verticals_) AccumulateVertical(line);
}

/// Clips a line to the band and divides it into short lines.
void Coverage::Cut(const Line& line, ShortLines& lines) {
  const double top = std::max<double>(line.Y, bandTop_), bottom = std::min<double>(line.EndY, bandEnd_);
  const Point start = {top > line.Y ? line.XAt(top) : line.X, top};
  const Point end = {bottom < line.EndY ? line.XAt(bottom) : line.EndX, bottom};
  const Point way = end - start;
  // One piece more than the whole pixels of the longer side keeps each piece below 1: a length of
  // 3 gives 4 pieces of 0.75.
  const int count = static_cast<int>(std::max(way.Y, std::fabs(way.X))) + 1;
  Point from = start;
  for (int i = 1; i <= count; ++i) {
    Point to = i < count ? start + way * (static_cast<double>(i) / count) : end;
    // Rounding could otherwise carry a piece past the band's lower edge.
    to.Y = std::min(to.Y, bottom);
    if (lines.Count == ShortLines::Max) Accumulate(lines);
    const int at = lines.Count++;
    lines.X[at] = from.X;
    lines.Y[at] = from.Y;
    lines.EndX[at] = to.X;
    lines.EndY[at] = to.Y;
    lines.Weight[at] = line.Weight;
    from = to;
  }
}

void Coverage::Accumulate(ShortLines& lines) {
  Shares upper, lower;
  Measure(lines, {double(firstColumn_), double(bandTop_)}, upper, lower);
  const std::size_t cellsPerRow = wordsPerRow_ * 64;
  char* const differs = &differs_[static_cast<std::size_t>(bandTop_ - firstRow_)];
  for (int i = 0; i < lines.Count; ++i) {
    const auto row = static_cast<std::size_t>(upper.Row[i]);
    const std::size_t start = row * cellsPerRow, next = start + cellsPerRow;
    Add(start + static_cast<std::size_t>(upper.Column[i]), upper.First[i], upper.Second[i], upper.Third[i]);
    Add(next + static_cast<std::size_t>(lower.Column[i]), lower.First[i], lower.Second[i], lower.Third[i]);
    // A line reaches into at most two rows. The third one is marked because the line no longer
    // affects it.
    differs[row] = differs[row + 1] = differs[row + 2] = 1;
  }
  lines.Count = 0;
}

/// Skips rows that are the same as the row above, because SweepRow does not compute them.
void Coverage::AccumulateVertical(const Line& line) {
  const int end = std::min(static_cast<int>(std::ceil(line.EndY)), bandEnd_);
  const double x = line.X - firstColumn_;
  const int column = static_cast<int>(x);
  for (int y = std::max(static_cast<int>(line.Y), bandTop_); y < end; ++y) {
    if (!differs_[static_cast<std::size_t>(y - firstRow_)]) continue;
    const double top = std::max<double>(line.Y, y), bottom = std::min<double>(line.EndY, y + 1);
    const float height = static_cast<float>(bottom - top) * line.Weight;
    // At x 3.25, a full row with weight 1 adds 0.75 to cell 3 and 0.25 to cell 4.
    const float beyond = height * static_cast<float>(x - column);
    Add(static_cast<std::size_t>(y - bandTop_) * wordsPerRow_ * 64 + static_cast<std::size_t>(column), height - beyond,
        beyond, 0);
  }
}

void Coverage::SweepRow(int y) {
  const std::size_t firstWord = static_cast<std::size_t>(y - bandTop_) * wordsPerRow_;
  std::uint64_t carry = 0;
  float sum = 0;
  int start = 0, coverage = 0;
  spans_.clear();
  const auto add = [&](int end) {
    end = std::min(end, clip_.Right);
    if (coverage > 0 && start < end) spans_.push_back({start, end - start, coverage});
  };
  for (std::size_t word = 0; word < wordsPerRow_; ++word) {
    const std::uint64_t touched = std::exchange(touched_[firstWord + word], 0);
    float* const cells = &cells_[(firstWord + word) * 64];
    const int x = firstColumn_ + static_cast<int>(word * 64);
    // Each bit stands for three cells, hence the shifts; `carry` brings in those that spill over
    // from the previous word. The sum cannot change between the visited cells.
    for (std::uint64_t bits = touched | touched << 1 | touched << 2 | carry; bits != 0; bits &= bits - 1) {
      const int cell = __builtin_ctzll(bits);
      sum += std::exchange(cells[cell], 0.0f);
      const int next = ToByte(sum);
      if (next == coverage) continue;
      add(x + cell);
      start = x + cell;
      coverage = next;
    }
    carry = touched >> 63 | touched >> 62;
  }
  // A run can still be open here, because lines to the right of the box were dropped.
  add(clip_.Right);
}

}  // namespace meshlo
