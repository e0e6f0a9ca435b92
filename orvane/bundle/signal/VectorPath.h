#pragma once

#include <cmath>
#include <cstddef>
#include <span>
#include <vector>

namespace meshlo {

/// A position or a vector.
struct Point {
  double X = 0, Y = 0;

  friend Point operator+(Point a, Point b) { return {a.X + b.X, a.Y + b.Y}; }
  friend Point operator-(Point a, Point b) { return {a.X - b.X, a.Y - b.Y}; }
  friend Point operator*(Point p, double factor) { return {p.X * factor, p.Y * factor}; }
  bool operator==(const Point&) const = default;
};
inline double Dot(Point a, Point b) { return a.X * b.X + a.Y * b.Y; }
inline double Length(Point p) { return std::sqrt(Dot(p, p)); }
/// Returns the cross product. It is positive if b is clockwise from a on the screen.
inline double Cross(Point a, Point b) { return a.X * b.Y - a.Y * b.X; }

/// x' = A x + C y + E, y' = B x + D y + F.
struct Transform {
  double A = 1, B = 0, C = 0, D = 1, E = 0, F = 0;

  Point operator()(Point p) const { return {A * p.X + C * p.Y + E, B * p.X + D * p.Y + F}; }
  /// Returns a transform that applies this one first and then `next`.
  Transform Then(const Transform& next) const;
  /// Returns zeros if the transform has no inverse.
  Transform Inverse() const;
};

/// A path of contours. Curves are stored as short lines.
class Path {
 public:
  struct Contour {
    std::span<const Point> Points;
    bool Closed;
  };

  void Clear();
  /// Sets how far the lines of a curve may deviate from it.
  void SetTolerance(double tolerance) { tolerance_ = tolerance; }

  void MoveTo(Point p);
  void LineTo(Point p);
  void QuadTo(Point control, Point end);
  void CubicTo(Point control1, Point control2, Point end);
  /// Adds an elliptical arc with the parameters that SVG defines, but with the rotation in radians.
  void ArcTo(double rx, double ry, double rotation, bool largeArc, bool sweep, Point end);
  void Close();

  /// Starts a new contour. Angles are in radians and grow clockwise on the screen.
  void AddArc(Point center, double rx, double ry, double start, double sweep);
  void AddEllipse(Point center, double rx, double ry, bool clockwise);
  void AddRectangle(double left, double top, double right, double bottom, double radius);

  Point Current() const { return points_.empty() ? Point{} : points_.back(); }
  template <class Visit>
  void ForEach(Visit visit) const {
    for (std::size_t i = 0; i < contours_.size(); ++i) {
      const std::size_t start = contours_[i].Start;
      const std::size_t end = i + 1 < contours_.size() ? contours_[i + 1].Start : points_.size();
      visit(Contour{std::span(points_).subspan(start, end - start), contours_[i].Closed});
    }
  }
  /// Returns whether the filled path contains the point.
  bool Contains(Point p) const;

 private:
  struct ContourStart {
    std::size_t Start;
    bool Closed;
  };

  void AddArcPoints(Point center, double rx, double ry, double rotation, double start, double sweep);
  /// How a curve is divided into lines. The curve's parameter runs from 0 to 1; the lines meet at First, First + Length
  /// and so on.
  struct CurveSteps {
    int Points;
    double First, Length;  // the last line is as long as the first
    /// Returns how far the points between the lines are moved outwards, as a factor of the curve's second derivative.
    double Outwards() const { return Length * Length / 12; }
  };
  CurveSteps StepsOf(double secondDerivative) const;

  std::vector<Point> points_;
  std::vector<ContourStart> contours_;
  double tolerance_ = 0.01;
};

}  // namespace meshlo
