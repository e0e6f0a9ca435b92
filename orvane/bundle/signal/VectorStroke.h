#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <vector>

#include "bindings/abi/VectorRenderer.h"
#include "bundle/signal/VectorPath.h"

namespace meshlo {

/// How a path is drawn as a line.
struct StrokeStyle {
  // The line of a closed contour begins Outer outside the path and extends inwards by Width. A negative Width covers
  // the whole inside.
  double Outer = 0.5, Width = 1;
  bool Band = false;  // closes all contours; otherwise open ones become lines with caps
  int Cap = VectorCapRound;
  int Join = VectorJoinBevel;
};

/// Computes the outline of a stroked path.
class Stroker {
 public:
  /// Calls add(contour, weight) with closed contours. Their areas, each multiplied by its weight, add up to the stroke.
  template <class Add>
  void Stroke(const Path& path, const StrokeStyle& style, double tolerance, Add add) {
    style_ = style;
    tolerance_ = tolerance;
    const double outside = OutsideOf(path);
    path.ForEach([&](const Path::Contour& contour) {
      if (!Prepare(contour)) return;
      if (!closed_) {
        OutlineOpen(style.Width / 2);
        add(outline_, 1.0f);
        return;
      }
      const double outer = outside * style.Outer, inner = outside * (style.Outer - style.Width);
      if (style.Width < 0) {
        if (MoveExactly(outer)) add(outline_, 1.0f);
        return;
      }
      // The left edge counts 1 and the right edge -1, so the sum between them is 1, whichever way the path runs. In
      // tight bends a moved edge forms loops. They reach to the other side of the path, but no further than the edge is
      // from the path. If the stroke is at least as wide on that side, the loops are inside it and do not show, so the
      // simpler Move is sufficient.
      const double narrowerSide = outer * inner <= 0 ? std::min(std::fabs(outer), std::fabs(inner)) : 0;
      for (const double distance : {std::max(outer, inner), std::min(outer, inner)}) {
        const bool left = std::fabs(distance) <= narrowerSide ? Move(distance) : MoveExactly(distance);
        if (left) add(outline_, distance == std::max(outer, inner) ? 1.0f : -1.0f);
      }
    });
  }

 private:
  /// Returns 1 if the outside is to the left of the path, otherwise -1.
  static double OutsideOf(const Path& path);
  /// Stores a contour without its repeated points. Returns false if the contour cannot be drawn.
  bool Prepare(const Path::Contour& contour);
  void OutlineOpen(double halfWidth);
  /// Writes the closed contour, moved to its left, to outline_. Returns false if nothing of the contour is left.
  bool Move(double distance);
  /// Does the same without the loops that Move leaves in tight bends.
  bool MoveExactly(double distance);
  /// Returns whether every line keeps some of its length when the contour is moved.
  bool KeepsAllLines(double distance) const;
  /// Stores in kept_ the lines that remain after a move, without those that the move would reverse.
  void KeepLines(double distance);
  /// Adds the join at a point whose two adjacent lines both remain.
  void AddJoinAt(std::size_t point, double distance, double room);
  /// Returns where two lines meet after each was moved to its left.
  Point Meeting(std::size_t before, std::size_t after, double distance) const;

  void AddJoin(Point corner, Point before, Point after, double distance, double room);
  void AddCap(Point end, Point direction, double distance);
  void AddArc(Point center, Point arm, double angle);

  /// The change of direction at a point.
  struct Turn {
    double Half;    // tangent of half the angle, positive for a turn to the right
    bool IsGentle;  // joined without a corner
    Point Meeting;  // where the lines meet if each is moved to its left by 1, relative to the point
  };

  StrokeStyle style_;
  double tolerance_ = 0.01;
  bool closed_ = false;
  std::vector<Point> points_, directions_, outline_;
  std::vector<double> lengths_;  // distance from each point to the next
  std::vector<Turn> turns_;      // only for closed contours
  std::vector<std::size_t> kept_;
  std::vector<Point> meetings_;
  std::vector<double> vanishAt_;  // fraction of the move, 0 to 1, at which each line shrinks to nothing
};

}  // namespace meshlo
