/*
 * Turns the lines of an outline into spans of equal coverage, row by row. Begin sets the clip box,
 * AddLine clips each line and stores it as edges, and SortByRow then files the edges by the row in
 * which they begin. For each row, AccumulateRow writes into the cells how coverage changes from
 * one pixel to the next, and SweepRow sums these changes into spans and clears the cells. Rows
 * must be taken in ascending order, as edges that go on are carried over in active_.
 */
#include "bundle/signal/VectorCoverage.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace meshlo {

void Coverage::Begin(const ClipBox& clip) {
  clip_ = clip;
  clip_.Right = std::max(clip.Left, clip.Right);
  clip_.Bottom = std::max(clip.Top, clip.Bottom);
  edges_.clear();
  // Top and bottom start swapped, so that the first edge sets both.
  top_ = clip_.Bottom;
  bottom_ = clip_.Top;
  right_ = 0;
}

void Coverage::AddLine(Point from, Point to, float weight) {
  if (from.Y > to.Y) {
    std::swap(from, to);
    // Edges run downwards; the weight's sign keeps the line's direction.
    weight = -weight;
  }
  const double top = std::max<double>(from.Y, clip_.Top), bottom = std::min<double>(to.Y, clip_.Bottom);
  // Also drops level lines and those with NaN heights, so the division below has a positive
  // divisor.
  if (!(top < bottom)) return;
  const double slope = (to.X - from.X) / (to.Y - from.Y);
  const double width = clip_.Right - clip_.Left;
  const double x0 = from.X - clip_.Left + (top - from.Y) * slope, x1 = from.X - clip_.Left + (bottom - from.Y) * slope;
  if (!std::isfinite(x0) || !std::isfinite(x1)) return;
  if (std::min(x0, x1) >= width) return;
  if (std::max(x0, x1) <= 0) return AddEdge(top, bottom, 0, 0, weight);
  if (std::min(x0, x1) >= 0 && std::max(x0, x1) <= width) return AddEdge(top, bottom, x0, slope, weight);

  // What lies left of the clip box covers its first pixel in full; what lies right of it covers nothing.
  const double atLeft = std::clamp(top - x0 / slope, top, bottom);
  // The slope is not 0 here, as an upright line was handled above. In a box 10 wide, a line from x
  // = -5 at y = 0 to x = 15 at y = 4 crosses the sides at y = 1 and y = 3.
  const double atRight = std::clamp(top + (width - x0) / slope, top, bottom);
  const auto xAt = [&](double y) { return std::clamp(x0 + (y - top) * slope, 0.0, width); };
  if (slope > 0) {
    AddEdge(top, atLeft, 0, 0, weight);
    AddEdge(atLeft, atRight, xAt(atLeft), slope, weight);
  } else {
    AddEdge(atRight, atLeft, xAt(atRight), slope, weight);
    AddEdge(atLeft, bottom, 0, 0, weight);
  }
}

void Coverage::AddEdge(double top, double bottom, double x, double slope, float weight) {
  if (!(top < bottom)) return;
  edges_.push_back({top, bottom, x, slope, weight, -1});
  const double width = clip_.Right - clip_.Left;
  top_ = std::min(top_, top);
  bottom_ = std::max(bottom_, bottom);
  // The rightmost x of all edges, which bounds the cells needed.
  right_ = std::max({right_, x, std::min(x + (bottom - top) * slope, width)});
}

void Coverage::SortByRow() {
  firstRow_ = lastRow_ = 0;
  if (edges_.empty()) return;
  firstRow_ = static_cast<int>(top_);
  lastRow_ = static_cast<int>(std::ceil(bottom_));
  rows_.assign(static_cast<std::size_t>(lastRow_ - firstRow_), -1);
  for (std::size_t i = 0; i < edges_.size(); ++i) {
    int& first = rows_[static_cast<std::size_t>(static_cast<int>(edges_[i].Top) - firstRow_)];
    // Puts the edge at the head of its row's list, which is linked through Next and ends with -1.
    edges_[i].Next = std::exchange(first, static_cast<int>(i));
  }
  active_.clear();
  uprightEnd_ = firstRow_;
  // An edge changes the cell in which it lies and the next one.
  const std::size_t count = static_cast<std::size_t>(right_) + 3;
  // Grows only and needs no clearing, because SweepRow zeroes the cells it reads.
  cells_.resize(std::max(cells_.size(), count));
  touched_.assign(count / 64 + 1, 0);
}

void Coverage::AccumulateRow(int y) {
  for (int i = rows_[static_cast<std::size_t>(y - firstRow_)]; i >= 0; i = edges_[static_cast<std::size_t>(i)].Next) {
    active_.push_back(i);
  }
  constexpr double upright = 1e-9;
  double uprightEnd = lastRow_;
  for (std::size_t k = 0; k < active_.size();) {
    const Edge& edge = edges_[static_cast<std::size_t>(active_[k])];
    const double top = std::max<double>(edge.Top, y), bottom = std::min<double>(edge.Bottom, y + 1);
    // A line that is nearly level and very long misses its end by whole pixels.
    const auto xAt = [&](double at) { return std::clamp(edge.X + (at - edge.Top) * edge.Slope, 0.0, right_); };
    Accumulate(static_cast<float>(bottom - top) * edge.Weight, xAt(top), xAt(bottom));
    // If upright edges that span this row from its top end at 9 and 7.5, the rows before 7 look
    // the same as far as these edges go. A slanted edge or one that begins inside the row sets the
    // end to y.
    uprightEnd = edge.Top <= y && std::fabs(edge.Slope) < upright ? std::min(uprightEnd, edge.Bottom) : y;
    if (edge.Bottom > y + 1) {
      ++k;
    } else {
      // The last entry takes this place, so k stays to visit it next.
      active_[k] = active_.back();
      active_.pop_back();
    }
  }
  uprightEnd_ = static_cast<int>(uprightEnd);
}

void Coverage::SweepRow() {
  const int width = clip_.Right - clip_.Left;
  float sum = 0;
  int start = 0, coverage = 0;
  spans_.clear();
  const auto add = [&](int end) {
    if (coverage > 0 && start < width) spans_.push_back({clip_.Left + start, std::min(end, width) - start, coverage});
  };
  for (std::size_t word = 0; word < touched_.size(); ++word) {
    for (std::uint64_t bits = touched_[word]; bits != 0; bits &= bits - 1) {
      const int cell = static_cast<int>(word * 64) + __builtin_ctzll(bits);
      sum += cells_[static_cast<std::size_t>(cell)];
      cells_[static_cast<std::size_t>(cell)] = 0;
      const int next = ToByte(sum);
      // Cells that leave the coverage unchanged do not split the span.
      if (next == coverage) continue;
      add(cell);
      start = cell;
      coverage = next;
    }
    touched_[word] = 0;
  }
  add(width);
}

/// A line of this height within one row covers what lies right of it.
void Coverage::Accumulate(float height, double x0, double x1) {
  if (x0 > x1) std::swap(x0, x1);
  const int first = static_cast<int>(x0), last = static_cast<int>(x1);
  if (first == last) {
    // For a height of 1 from x = 2.25 to 2.75, cells 2 and 3 get 0.5 each: pixel 2 is half covered
    // and all further ones in full.
    const float beyond = height * static_cast<float>((x0 + x1) * 0.5 - first);
    Add(first, height - beyond);
    Add(first + 1, beyond);
    return;
  }
  const double heightPerPixel = height / (x1 - x0);
  double passed = 0, before = 0;
  for (int cell = first; cell <= last; ++cell) {
    const double from = std::max<double>(x0, cell), to = std::min<double>(x1, cell + 1);
    const double inside = heightPerPixel * (to - from);
    // The height passed in earlier cells covers this one in full, the part inside only right of
    // its middle. A height of 1 from x = 1.5 to 3.5 covers pixels 1 to 3 by 0.0625, 0.5 and
    // 0.9375.
    const double covered = passed + inside * (cell + 1 - (from + to) * 0.5);
    Add(cell, static_cast<float>(covered - before));
    before = covered;
    passed += inside;
  }
  // The remainder brings the sum to the full height from here on.
  Add(last + 1, static_cast<float>(height - before));
}

}  // namespace meshlo
