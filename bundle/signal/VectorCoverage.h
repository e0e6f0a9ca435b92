#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "bundle/signal/VectorPath.h"

namespace meshlo {

/// Pixels of the buffer, none below 0; right and bottom are exclusive.
struct ClipBox {
  int Left = 0, Top = 0, Right = 0, Bottom = 0;
};

struct ShortLines;

/// The exact share of each pixel that lies inside an outline, by the non-zero winding rule. Work memory grows with the
/// number of lines and the width of the outline, so that the clip box may be as large as it likes.
class Coverage {
 public:
  void Begin(const ClipBox& clip);
  /// Weight 1 or -1; -1 turns the contour around.
  void AddContour(std::span<const Point> points, const Transform& transform, float weight);

  /// Calls span(x, y, length, coverage) from the top down and from left to right, coverage 1 to 255.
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

    bool IsUpright() const { return std::abs(EndX - X) < 1e-9; }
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
  void AccumulateUpright(const Line& line);
  /// What a line adds to a cell and to the two right of it.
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
  std::vector<char> differs_;  // each row from the one above

  // As many rows at a time as fit the processor's near memory.
  int bandHeight_ = 1, bandTop_ = 0, bandEnd_ = 0;
  std::vector<Line> uprights_;          // in the band
  std::vector<float> cells_;            // by how much the coverage of each pixel differs from the one before
  std::vector<std::uint64_t> touched_;  // a bit for each cell that changed together with the next two
  std::size_t wordsPerRow_ = 1;         // of these bits
  std::vector<RowSpan> spans_;          // of the last row
};

}  // namespace meshlo
