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
  double Outer = 0.5, Width = 1;  // a band from Outer outside the path inwards; a negative Width covers the inside
  bool Band = false;              // else a line centred on the path, which may have ends
  int Cap = VectorCapRound;
  int Join = VectorJoinBevel;
};

/// Makes the outline of a line.
class Stroker {
 public:
  /// Calls add(contour, weight) with closed contours whose weighted sum is the line.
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
      // Between the edge further to the left and the other one the sum is 1, whichever way the path runs. An edge that
      // turns over in a tight bend reaches as far to the path's other side: there it adds nothing where the line is.
      const double held = outer * inner <= 0 ? std::min(std::fabs(outer), std::fabs(inner)) : 0;
      for (const double distance : {std::max(outer, inner), std::min(outer, inner)}) {
        const bool left = std::fabs(distance) <= held ? Move(distance) : MoveExactly(distance);
        if (left) add(outline_, distance == std::max(outer, inner) ? 1.0f : -1.0f);
      }
    });
  }

 private:
  /// 1 when the outside lies to the left of the path, else -1.
  static double OutsideOf(const Path& path);
  /// Takes over a contour without repeated points; false when it cannot be drawn.
  bool Prepare(const Path::Contour& contour);
  void OutlineOpen(double halfWidth);
  // The closed contour, moved to its left; false when it shrank away.
  bool Move(double distance);
  /// Without the loops that tight bends make.
  bool MoveExactly(double distance);
  /// Whether no line would lose all its length in a move.
  bool KeepsAll(double distance) const;
  /// Drops the lines that a move would turn around.
  void KeepLines(double distance);
  /// The way around a point, with the lines before and after it as they are.
  void AddJoinAt(std::size_t point, double distance, double room);
  /// Where the ends of two lines meet after the move.
  Point Meeting(std::size_t before, std::size_t after, double distance) const;

  void AddJoin(Point corner, Point before, Point after, double distance, double room);
  void AddCap(Point end, Point direction, double distance);
  void AddArc(Point center, Point arm, double angle);

  /// Of the way at a point.
  struct Turn {
    double Half;    // the tangent of half the angle, to the right
    bool IsGentle;  // joined without a corner
    Point Meeting;  // of the lines, each moved by 1 to its left
  };

  StrokeStyle style_;
  double tolerance_ = 0.01;
  bool closed_ = false;
  std::vector<Point> points_, directions_, outline_;
  std::vector<double> lengths_;  // of the way from each point to the next
  std::vector<Turn> turns_;      // of a closed contour
  std::vector<std::size_t> kept_;
  std::vector<Point> meetings_;
  std::vector<double> spans_;  // the part of the move, 0 to 1, after which each line has lost its length
};

}  // namespace meshlo
