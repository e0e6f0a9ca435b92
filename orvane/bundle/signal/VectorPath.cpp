/*
 * Builds contours out of points, dividing curves into lines at the moment they are added, with the
 * tolerance then in force. All points lie in one array, and a contour records only where it
 * starts; it ends where the next begins. Curves and arcs add their points through LineTo, which
 * therefore decides alone when a new contour has to be opened.
 */
#include "bundle/signal/VectorPath.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace meshlo {

Transform Transform::Then(const Transform& next) const {
  // The offset passes through all of `next`, including its translation, while the other four
  // numbers are a matrix product. An offset of 10 followed by a scale of 2 becomes 20.
  const Point origin = next({E, F});
  return {next.A * A + next.C * B,
          next.B * A + next.D * B,
          next.A * C + next.C * D,
          next.B * C + next.D * D,
          origin.X,
          origin.Y};
}

Transform Transform::Inverse() const {
  const double area = A * D - B * C;
  // The negated comparison also catches NaN. Zeros keep infinities out of later calculations and
  // send each finite point to the origin.
  if (!(std::fabs(area) > 1e-30)) return {0, 0, 0, 0, 0, 0};
  return {D / area, -B / area, -C / area, A / area, (C * F - D * E) / area, (B * E - A * F) / area};
}

void Path::Clear() {
  points_.clear();
  contours_.clear();
}

void Path::MoveTo(Point p) {
  // A contour is always created together with its first point, so none is empty. Contains and the
  // stroker rely on this when they take the last point.
  contours_.push_back({points_.size(), false});
  points_.push_back(p);
}

void Path::LineTo(Point p) {
  // A line without a MoveTo starts at the origin. After Close, it starts a new contour at the
  // first point of the closed one.
  if (contours_.empty()) {
    MoveTo({});
  } else if (contours_.back().Closed) {
    MoveTo(points_[contours_.back().Start]);
  }
  points_.push_back(p);
}

/// The ends of the lines are outside the curve's bend and their middles are inside, so that the area stays the same.
/// Only the end points of the curve itself are exact, so the first and the last line are shorter.
Path::CurveSteps Path::StepsOf(double secondDerivative) const {
  constexpr double max = 1000;
  // With a second derivative of 16 and a tolerance of 0.01, 10 lengths are wanted. `whole` becomes
  // 9 and the length 1 / 10.414 = 0.096, with 0.068 for the first and last line: 9 * 0.096 + 2 *
  // 0.068 = 1.
  const double wanted = std::sqrt(secondDerivative / (16 * tolerance_));
  // Nearly straight curves, and NaN, get no points in between. First is 1 here because
  // AddArcPoints uses it to turn straight to the end.
  if (!(wanted > 1)) return {0, 1, 1};
  const int whole = static_cast<int>(std::ceil(std::min(wanted, max) - std::numbers::sqrt2));
  const double length = 1 / (whole + std::numbers::sqrt2);
  return {whole + 1, length / std::numbers::sqrt2, length};
}

void Path::QuadTo(Point control, Point end) {
  // The second derivative of a quadratic curve is constant, so one vector serves all points. It
  // points to the inside of the bend, which is why it is subtracted below.
  const Point start = Current(), bend = (start - control * 2 + end) * 2;
  const CurveSteps steps = StepsOf(Length(bend));
  for (int i = 0; i < steps.Points; ++i) {
    const double t = steps.First + i * steps.Length, u = 1 - t;
    LineTo(start * (u * u) + control * (2 * u * t) + end * (t * t) - bend * steps.Outwards());
  }
  LineTo(end);
}

void Path::CubicTo(Point control1, Point control2, Point end) {
  const Point start = Current();
  const Point startBend = (start - control1 * 2 + control2) * 6, endBend = (control1 - control2 * 2 + end) * 6;
  // The second derivative of a cubic runs linearly from one bend to the other, so it is longest at
  // one of the ends.
  const CurveSteps steps = StepsOf(std::max(Length(startBend), Length(endBend)));
  for (int i = 0; i < steps.Points; ++i) {
    const double t = steps.First + i * steps.Length, u = 1 - t;
    const Point onCurve =
        start * (u * u * u) + control1 * (3 * u * u * t) + control2 * (3 * u * t * t) + end * (t * t * t);
    LineTo(onCurve - (startBend * u + endBend * t) * steps.Outwards());
  }
  LineTo(end);
}

/// Adds the points of an arc, except the first.
void Path::AddArcPoints(Point center, double rx, double ry, double rotation, double start, double sweep) {
  const Point along = Point{std::cos(rotation), std::sin(rotation)}, across = {-along.Y, along.X};
  const CurveSteps steps = StepsOf(std::max(std::fabs(rx), std::fabs(ry)) * sweep * sweep);
  const auto direction = [](double angle) { return Point{std::cos(angle), std::sin(angle)}; };
  // Multiplies two directions as complex numbers, which adds their angles. The loop can thus walk
  // around the unit circle without a sine and cosine for each point.
  const auto turn = [](Point p, Point by) { return Point{p.X * by.X - p.Y * by.Y, p.X * by.Y + p.Y * by.X}; };
  const Point first = direction(sweep * steps.First), step = direction(sweep * steps.Length);
  const double outwards = 1 + sweep * sweep * steps.Outwards();
  const auto add = [&](Point p) { LineTo(center + along * (rx * p.X) + across * (ry * p.Y)); };
  Point at = turn(direction(start), first);
  for (int i = 0; i < steps.Points; ++i) {
    add(at * outwards);
    // The last turn is by `first` again, as the last line is as long as the first. The end itself
    // is added without being pushed outwards.
    at = turn(at, i + 1 < steps.Points ? step : first);
  }
  add(at);
}

void Path::ArcTo(double rx, double ry, double rotation, bool largeArc, bool sweep, Point end) {
  const Point start = Current();
  rx = std::fabs(rx);
  ry = std::fabs(ry);
  // Without this, the division by `distance` below would be by zero.
  if (start == end) return;
  if (!(rx > 0 && ry > 0)) return LineTo(end);
  // Half the vector between the points, in units of the radii and along the axes of the ellipse.
  const Point along = {std::cos(rotation), std::sin(rotation)}, half = (start - end) * 0.5;
  Point p = {Dot(half, along) / rx, Cross(along, half) / ry};
  const double distance = Dot(p, p);
  if (distance > 1) {  // the ellipse grows until it reaches both points
    const double growth = std::sqrt(distance);
    rx *= growth;
    ry *= growth;
    p = p * (1 / growth);
  }
  const double side = largeArc == sweep ? -1 : 1;
  // The center lies across the half vector, so that both points are at distance 1 from it. With
  // radii of 5 and points 6 apart, p has length 0.6 and c 0.8, which puts the center 4 from the
  // middle. If the ellipse had to grow, the root is of 0 and the center is the middle.
  const double toCenter = side * std::sqrt(std::max(0.0, 1 / distance - 1));
  const Point c = {toCenter * p.Y, -toCenter * p.X};
  const Point middle = (start + end) * 0.5;
  const Point center = middle + along * (c.X * rx) + Point{-along.Y, along.X} * (c.Y * ry);
  const double first = std::atan2(p.Y - c.Y, p.X - c.X), last = std::atan2(-p.Y - c.Y, -p.X - c.X);
  constexpr double turn = 2 * std::numbers::pi;
  double angle = last - first;
  // The difference of two angles can have the wrong sign for the direction asked for; a full turn
  // corrects it.
  if (sweep && angle < 0) angle += turn;
  if (!sweep && angle > 0) angle -= turn;
  AddArcPoints(center, rx, ry, rotation, first, angle);
  // Rounding leaves the computed end slightly off, so it is replaced by the exact one.
  points_.back() = end;
}

void Path::Close() {
  if (!contours_.empty()) contours_.back().Closed = true;
}

void Path::AddArc(Point center, double rx, double ry, double start, double sweep) {
  MoveTo(center + Point{rx * std::cos(start), ry * std::sin(start)});
  AddArcPoints(center, rx, ry, 0, start, sweep);
}

void Path::AddEllipse(Point center, double rx, double ry, bool clockwise) {
  AddArc(center, rx, ry, 0, clockwise ? 2 * std::numbers::pi : -2 * std::numbers::pi);
  Close();
}

void Path::AddRectangle(double left, double top, double right, double bottom, double radius) {
  const double r = std::min({radius, std::fabs(right - left) / 2, std::fabs(bottom - top) / 2});
  if (!(r > 0)) {
    MoveTo({left, top});
    LineTo({right, top});
    LineTo({right, bottom});
    LineTo({left, bottom});
  } else {
    constexpr double quarter = std::numbers::pi / 2;
    // Edges may be given in reverse order. Negative radii then mirror the corners and keep them
    // inside the rectangle. The radius was limited before: a box of 10 by 4 with radius 5 gets 2.
    const double rx = right < left ? -r : r, ry = bottom < top ? -r : r;
    AddArc({left + rx, top + ry}, rx, ry, 2 * quarter, quarter);
    const Point centers[] = {{right - rx, top + ry}, {right - rx, bottom - ry}, {left + rx, bottom - ry}};
    for (int i = 0; i < 3; ++i) {
      const double start = (i - 1) * quarter;
      LineTo(centers[i] + Point{rx * std::cos(start), ry * std::sin(start)});
      AddArcPoints(centers[i], rx, ry, 0, start, quarter);
    }
  }
  Close();
}

bool Path::Contains(Point p) const {
  int winding = 0;
  ForEach([&](const Contour& contour) {
    Point from = contour.Points.back();
    for (const Point& to : contour.Points) {
      // Counts the edges to the right of the point, 1 for those going down and -1 for those going
      // up. Only one end of an edge includes its own height, so a corner level with the point
      // isn't counted twice. Open contours count as closed, because the walk starts from the last
      // point.
      if ((from.Y <= p.Y) != (to.Y <= p.Y)) {
        const double side = Cross(to - from, p - from);
        if (to.Y > from.Y ? side > 0 : side < 0) winding += to.Y > from.Y ? 1 : -1;
      }
      from = to;
    }
  });
  return winding != 0;
}

}  // namespace meshlo
