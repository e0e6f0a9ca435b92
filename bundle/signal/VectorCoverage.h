#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "bundle/signal/VectorPath.h"

namespace meshlo {

/// Pixels of the buffer, none below 0; right and bottom are exclusive.
struct ClipBox {
  int Left = 0, Top = 0, Right = 0, Bottom = 0;
};

/// The exact share of each pixel that lies inside an outline, by the non-zero winding rule. Work memory grows with the
/// number of lines and the width of the outline, so that the clip box may be as large as it likes.
class Coverage {
 public:
  void Begin(const ClipBox& clip);
  /// Lines of one contour must end where it began. Weight 1 or -1; -1 turns the line around.
  void AddLine(Point from, Point to, float weight = 1);

  /// Calls span(x, y, length, coverage) from the top down and from left to right, coverage 1 to 255.
  template <class Span>
  void Sweep(Span span) {
    SortByRow();
    for (int y = firstRow_; y < lastRow_; ++y) {
      if (!IsLikeRowAbove(y)) {
        AccumulateRow(y);
        SweepRow();
      }
      for (const RowSpan& one : spans_) span(one.X, y, one.Length, one.Coverage);
    }
  }

 private:
  struct Edge {
    double Top, Bottom;  // Top < Bottom
    double X, Slope;     // X at the top, counted from the clip's left side
    float Weight;
    int Next;  // of those that begin in the same row
  };

  struct RowSpan {
    int X, Length, Coverage;
  };

  void AddEdge(double top, double bottom, double x, double slope, float weight);
  void SortByRow();
  bool IsLikeRowAbove(int y) const { return y < uprightEnd_ && rows_[static_cast<std::size_t>(y - firstRow_)] < 0; }
  void AccumulateRow(int y);
  void Accumulate(float height, double x0, double x1);
  void Add(int cell, float share) {
    cells_[static_cast<std::size_t>(cell)] += share;
    touched_[static_cast<std::size_t>(cell) / 64] |= std::uint64_t{1} << (cell % 64);
  }

  void SweepRow();

  static int ToByte(float sum) {
    const float share = sum < 0 ? -sum : sum;
    return share >= 1 ? 255 : static_cast<int>(share * 255 + 0.5f);
  }

  ClipBox clip_;
  std::vector<Edge> edges_;
  std::vector<int> rows_;    // first edge of each row, -1 for none
  std::vector<int> active_;  // edges that cross the row
  // One row: each cell holds by how much the coverage of its pixel differs from the one before.
  std::vector<float> cells_;
  std::vector<std::uint64_t> touched_;
  std::vector<RowSpan> spans_;
  int uprightEnd_ = 0;  // until there all edges that cross the row go straight down
  int firstRow_ = 0, lastRow_ = 0;
  double top_ = 0, bottom_ = 0, right_ = 0;  // of the outline within the clip box
};

}  // namespace meshlo
