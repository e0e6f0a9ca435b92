#pragma once

#include <cmath>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "bundle/signal/VectorPath.h"

namespace meshlo {

/// A rectangle of the buffer's pixels. Its edges are not negative; Right and Bottom are exclusive.
struct ClipBox {
  int Left = 0, Top = 0, Right = 0, Bottom = 0;
};

struct ShortLines;

/// Computes exactly how much of each pixel an outline covers, by the non-zero winding rule. The memory that this takes
/// depends on the number of lines and the size of the outline, not on the size of the clip box.
class Coverage {
 public:
  void Begin(const ClipBox& clip);
  /// Adds a closed contour. `weight` is 1, or -1 for a contour that counts as if it ran in the opposite direction.
  void AddContour(std::span<const Point> points, const Transform& transform, float weight);

  /// Calls span(x, y, length, coverage) for each run of covered pixels, from top to bottom and from left to right. The
  /// coverage is 1 to 255.
  template <class Span>
  void Sweep(Span span) {
    Prepare();
    for (int y = firstRow_; y < lastRow_; ++y) {
      if (y == bandEnd_) AccumulateBand();
      if (differs_[static_cast<std::size_t>(y - firstRow_)]) SweepRow(y);
      for (const RowSpan& one : spans_) span(one.X, y, one.Length, one.Coverage);
    }
  }

 private:
  struct Line {
    double X, Y, EndX, EndY;  // Y < EndY
    float Weight;

    bool IsVertical() const { return std::abs(EndX - X) < 1e-9; }
    double XAt(double y) const { return std::lerp(X, EndX, (y - Y) / (EndY - Y)); }
  };
  struct RowSpan {
    int X, Length, Coverage;
  };

  bool IsInside(Point p) const {
    return p.X >= clip_.Left && p.X <= clip_.Right && p.Y >= clip_.Top && p.Y <= clip_.Bottom;
  }
  void AddClipped(Point from, Point to, float weight);
  void AddLine(Point from, Point to, float weight) {
    if (from.Y == to.Y) return;
    if (from.Y > to.Y) {
      std::swap(from, to);
      weight = -weight;
    }
    lines_.push_back({from.X, from.Y, to.X, to.Y, weight});
  }
  void Prepare();
  void AccumulateBand();
  void Cut(const Line& line, ShortLines& lines);
  void Accumulate(ShortLines& lines);
  void AccumulateVertical(const Line& line);
  /// Adds the contribution of a line to a cell and to the two cells on its right.
  void Add(std::size_t cell, float first, float second, float third) {
    cells_[cell] += first;
    cells_[cell + 1] += second;
    cells_[cell + 2] += third;
    touched_[cell / 64] |= std::uint64_t{1} << (cell % 64);
  }
  void SweepRow(int y);

  ClipBox clip_;
  std::vector<Line> lines_;
  int firstRow_ = 0, lastRow_ = 0, firstColumn_ = 0;
  std::vector<char> differs_;  // whether each row differs from the one above

  // The coverage is computed in bands of as many rows as fit into the processor's cache.
  int bandHeight_ = 1, bandTop_ = 0, bandEnd_ = 0;
  std::vector<Line> verticals_;         // in the current band
  std::vector<float> cells_;            // difference in coverage between each pixel and the one on its left
  std::vector<std::uint64_t> touched_;  // one bit per cell, set if Add changed this cell and the next two
  std::size_t wordsPerRow_ = 1;         // in touched_
  std::vector<RowSpan> spans_;          // covered runs of the last row
};

}  // namespace meshlo
