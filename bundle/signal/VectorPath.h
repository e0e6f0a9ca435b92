#pragma once

#include <cmath>
#include <cstddef>
#include <span>
#include <vector>

namespace meshlo {

/// A place, or the way from one to another.
struct Point {
  double X = 0, Y = 0;

  friend Point operator+(Point a, Point b) { return {a.X + b.X, a.Y + b.Y}; }
  friend Point operator-(Point a, Point b) { return {a.X - b.X, a.Y - b.Y}; }
  friend Point operator*(Point p, double factor) { return {p.X * factor, p.Y * factor}; }
  bool operator==(const Point&) const = default;
};
inline double Dot(Point a, Point b) { return a.X * b.X + a.Y * b.Y; }
inline double Length(Point p) { return std::sqrt(Dot(p, p)); }
/// Positive when b lies clockwise of a on the screen.
inline double Cross(Point a, Point b) { return a.X * b.Y - a.Y * b.X; }

/// x' = A x + C y + E, y' = B x + D y + F.
struct Transform {
  double A = 1, B = 0, C = 0, D = 1, E = 0, F = 0;

  Point operator()(Point p) const { return {A * p.X + C * p.Y + E, B * p.X + D * p.Y + F}; }
  /// This transform, and `next` after it.
  Transform Then(const Transform& next) const;
  /// A transform that flattens everything has no way back and answers zeros.
  Transform Inverse() const;
};

/// Lines, and curves as short lines.
class Path {
 public:
  struct Contour {
    std::span<const Point> Points;
    bool Closed;
  };

  void Clear();
  /// How far curves may leave their true course.
  void SetTolerance(double tolerance) { tolerance_ = tolerance; }

  void MoveTo(Point p);
  void LineTo(Point p);
  void QuadTo(Point control, Point end);
  void CubicTo(Point control1, Point control2, Point end);
  /// As SVG defines it.
  void ArcTo(double rx, double ry, double rotation, bool largeArc, bool sweep, Point end);
  void Close();

  /// A contour of its own. Angles grow clockwise on the screen.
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
  /// Whether the path, filled, covers the point.
  bool Contains(Point p) const;

 private:
  struct ContourStart {
    std::size_t Start;
    bool Closed;
  };

  void AddArcPoints(Point center, double rx, double ry, double rotation, double start, double sweep);
  /// Where the lines of a curve meet, as parts of its parameter's way.
  struct CurveSteps {
    int Points;
    double First, Length;  // the last step is as long as the first
    /// By how much of the second derivative.
    double Outwards() const { return Length * Length / 12; }
  };
  CurveSteps StepsOf(double secondDerivative) const;

  std::vector<Point> points_;
  std::vector<ContourStart> contours_;
  double tolerance_ = 0.01;
};

}  // namespace meshlo
