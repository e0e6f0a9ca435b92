/*
 * Computes the outlines of strokes in the coordinates of the path. Prepare has to run first: it
 * reduces a contour to distinct points and stores, under the same index, the direction and length
 * of the line that leaves each point, plus the turns if the contour is closed. From these,
 * OutlineOpen walks around an open line with its caps, while Move and MoveExactly shift a closed
 * contour sideways. They replace the contents of outline_, and a positive distance means to the
 * left of the direction of travel.
 */
#include "bundle/signal/VectorStroke.h"

#include <cmath>
#include <numbers>
#include <numeric>

namespace meshlo {

namespace {

constexpr double TooClose = 1e-6;
// Real values of vanishAt_ are fractions from 0 to 1 of the way moved, so 2 compares as later than
// each of them.
constexpr double NeverVanishes = 2;
constexpr double GentleTurn = 0.87;  // cosine of 30 degrees; smaller turns are joined without a corner
constexpr double MiterLimit = 4;

/// Returns the vector to the left of a direction on the screen, where y grows downwards.
Point LeftOf(Point direction) { return {direction.Y, -direction.X}; }

constexpr double SharpestTurn = 10;  // tangent of half of 169 degrees; a turn of 180 degrees has none

/// Returns the tangent of half the angle between two directions. It is positive for a turn to the right.
double HalfTurn(Point before, Point after) {
  // The sine over 1 plus the cosine is the tangent of half the angle: a right angle to the right
  // gives 1 / (1 + 0) = 1. The lower bound keeps the divisor above zero when the direction
  // reverses.
  return std::clamp(Cross(before, after) * (1 / std::max(1 + Dot(before, after), 1e-9)), -SharpestTurn, SharpestTurn);
}

}  // namespace

double Stroker::OutsideOf(const Path& path) {
  double area = 0;
  path.ForEach([&](const Path::Contour& contour) {
    Point from = contour.Points.back();
    for (const Point& to : contour.Points) {
      area += Cross(from, to);
      from = to;
    }
  });
  // The sum is twice the area, positive for contours that run clockwise on the screen, whose left
  // side is outside. The square (0, 0), (1, 0), (1, 1), (0, 1) gives 2 and so 1. An area of zero
  // also gives 1.
  return area < 0 ? -1 : 1;
}

bool Stroker::Prepare(const Path::Contour& contour) {
  points_.clear();
  directions_.clear();
  lengths_.clear();
  const auto addWay = [&](Point way, double length) {
    lengths_.push_back(length);
    // A way without length gets an arbitrary direction, so that a contour of a single point can
    // still have caps.
    directions_.push_back(length > 0 ? way * (1 / length) : Point{1, 0});
  };
  for (const Point& p : contour.Points) {
    if (!points_.empty()) {
      const Point way = p - points_.back();
      const double length = Length(way);
      // The distance is measured from the last point kept, so many tiny steps still add up to a
      // line. The negated comparison drops NaN as well.
      if (!(length > TooClose)) continue;
      addWay(way, length);
    }
    points_.push_back(p);
  }
  closed_ = contour.Closed || style_.Band;
  // A closed contour often repeats its first point at the end, as ellipses do. Each point goes
  // together with the line that led to it, which keeps the arrays aligned.
  while (closed_ && points_.size() > 1 && Length(points_.front() - points_.back()) <= TooClose) {
    points_.pop_back();
    directions_.pop_back();
    lengths_.pop_back();
  }
  const Point back = points_.front() - points_.back();
  // The way back is added even to open contours, so there are as many directions and lengths as
  // points.
  addWay(back, Length(back));
  // Fewer than three points enclose nothing. A plain stroke is then drawn as an open line, but a
  // band has no inside to follow and is refused.
  if (points_.size() < 3) closed_ = false;
  if (!closed_ && style_.Band) return false;

  turns_.clear();
  for (std::size_t i = 0; closed_ && i < points_.size(); ++i) {
    const Point before = directions_[i > 0 ? i - 1 : points_.size() - 1], after = directions_[i];
    const double cosine = Dot(before, after);
    // The stored vector, times a distance, leads from the corner to where the two shifted lines
    // meet. For a right angle from east to south it is (1, -1), so a distance of 2 moves the
    // corner by (2, -2).
    turns_.push_back({HalfTurn(before, after), cosine > GentleTurn,
                      (LeftOf(before) + LeftOf(after)) * (1 / std::max(1 + cosine, 1e-9))});
  }
  return true;
}

void Stroker::OutlineOpen(double halfWidth) {
  outline_.clear();
  const std::size_t last = points_.size() - 1;
  const Point start = directions_[0], end = directions_[last > 0 ? last - 1 : 0];
  // The first pass follows the left side to the end. The second comes back with directions
  // reversed, which makes the other side the left one. A single point skips both loops and leaves
  // just the two caps.
  for (std::size_t i = 1; i < last; ++i) {
    AddJoin(points_[i], directions_[i - 1], directions_[i], halfWidth, std::min(lengths_[i - 1], lengths_[i]));
  }
  AddCap(points_[last], end, halfWidth);
  for (std::size_t i = last; i-- > 1;) {
    AddJoin(points_[i], directions_[i] * -1, directions_[i - 1] * -1, halfWidth,
            std::min(lengths_[i - 1], lengths_[i]));
  }
  AddCap(points_[0], start * -1, halfWidth);
}

Point Stroker::Meeting(std::size_t before, std::size_t after, double distance) const {
  const Point u = directions_[before], v = directions_[after];
  const Point end = points_[(before + 1) % points_.size()] + LeftOf(u) * distance;
  const Point start = points_[after] + LeftOf(v) * distance;
  const double turn = Cross(u, v);
  // Parallel lines have no single meeting point, so the middle between their ends is taken.
  if (std::fabs(turn) < 1e-9) return (end + start) * 0.5;
  return end + u * (Cross(start - end, v) / turn);
}

bool Stroker::KeepsAllLines(double distance) const {
  for (std::size_t i = 0; i < points_.size(); ++i) {
    const double start = turns_[i].Half, end = turns_[i + 1 < points_.size() ? i + 1 : 0].Half;
    // A shifted line grows by the distance times the tangents at both ends. In a clockwise square
    // with sides of 10, each tangent is 1: a distance of -4 leaves 10 - 8 = 2, while -5 leaves
    // nothing.
    if (std::fabs(start) >= SharpestTurn || lengths_[i] + distance * (start + end) <= 0) return false;
  }
  return true;
}

void Stroker::KeepLines(double distance) {
  kept_.resize(points_.size());
  std::iota(kept_.begin(), kept_.end(), std::size_t{0});
  for (bool changed = true; changed && kept_.size() > 2;) {
    const std::size_t count = kept_.size();
    const auto before = [=](std::size_t i) { return i > 0 ? i - 1 : count - 1; };
    const auto after = [=](std::size_t i) { return i + 1 < count ? i + 1 : 0; };
    meetings_.resize(count);  // where each line meets the one before
    for (std::size_t i = 0; i < count; ++i) meetings_[i] = Meeting(kept_[before(i)], kept_[i], distance);
    vanishAt_.resize(count);
    for (std::size_t i = 0; i < count; ++i) {
      const std::size_t line = kept_[i];
      // Measured along the line's own direction, so it is negative once the ends have passed each
      // other.
      const double length = Dot(meetings_[after(i)] - meetings_[i], directions_[line]);
      vanishAt_[i] = NeverVanishes;
      if (length > 0) continue;
      const Point way = Meeting(line, kept_[after(i)], 0) - Meeting(kept_[before(i)], line, 0);
      const double first = Dot(way, directions_[line]);
      // The length shrinks evenly with the distance. A line that goes from 4 to -4 vanishes
      // halfway, at 4 / 8 = 0.5.
      vanishAt_[i] = first > 0 ? first / (first - length) : 0;
    }
    // A line that vanishes later than one of its neighbors may remain once that neighbor has been removed.
    std::size_t left = 0;
    for (std::size_t i = 0; i < count; ++i) {
      // The line that vanishes first never outlasts a neighbor, so each round with a vanished line
      // removes at least one and the loop ends.
      const bool outlasts = vanishAt_[i] > std::min(vanishAt_[before(i)], vanishAt_[after(i)]);
      if (vanishAt_[i] == NeverVanishes || outlasts) kept_[left++] = kept_[i];
    }
    // When a round removes nothing, meetings_ still matches kept_ index by index, which
    // MoveExactly depends on.
    changed = left < count;
    kept_.resize(left);
  }
}

bool Stroker::Move(double distance) {
  outline_.clear();
  double length = 0;
  for (std::size_t i = 0; i < points_.size(); ++i) {
    AddJoinAt(i, distance, std::min(lengths_[i > 0 ? i - 1 : points_.size() - 1], lengths_[i]));
    // Each turn changes both of its lines, hence the factor 2. A total that isn't positive means
    // the contour has collapsed: a clockwise square with sides of 10, moved by -6, gives 4 * (10 -
    // 12) = -8.
    length += lengths_[i] + 2 * distance * turns_[i].Half;
  }
  return length > 0;
}

bool Stroker::MoveExactly(double distance) {
  outline_.clear();
  if (KeepsAllLines(distance)) {
    for (std::size_t i = 0; i < points_.size(); ++i) AddJoinAt(i, distance, lengths_[i]);
    return true;
  }
  KeepLines(distance);
  const std::size_t count = kept_.size();
  if (count < 3) return false;
  for (std::size_t i = 0; i < count; ++i) {
    const std::size_t before = kept_[(i + count - 1) % count], after = kept_[i];
    // Lines that were neighbors from the start share a real corner and get a proper join.
    // Otherwise lines between them have vanished, and just their meeting point is used.
    if ((before + 1) % points_.size() == after) {
      AddJoinAt(after, distance, lengths_[after]);
    } else {
      outline_.push_back(meetings_[i]);
    }
  }
  return true;
}

void Stroker::AddJoinAt(std::size_t point, double distance, double room) {
  const Turn& turn = turns_[point];
  if (turn.IsGentle) {
    outline_.push_back(points_[point] + turn.Meeting * distance);
  } else {
    AddJoin(points_[point], directions_[point > 0 ? point - 1 : points_.size() - 1], directions_[point], distance,
            room);
  }
}

/// Adds the join at a corner, at a distance to the left. `room` is the distance to the nearest neighboring corner.
void Stroker::AddJoin(Point corner, Point before, Point after, double distance, double room) {
  const double cosine = Dot(before, after), turn = Cross(before, after);
  const Point from = LeftOf(before) * distance, to = LeftOf(after) * distance;
  const Point meeting = corner + (from + to) * (1 / std::max(1 + cosine, 1e-9));
  if (cosine > GentleTurn) {
    outline_.push_back(meeting);
  } else if (turn * distance < 0) {  // the inner side
    // On the inner side the meeting point lies back along both lines by the distance times the
    // tangent: 3 for a right angle at distance 3. If a line is only 2 long, that point would be
    // past its other end, so the outline passes through the corner instead.
    if (std::fabs(distance * HalfTurn(before, after)) <= room) {
      outline_.push_back(meeting);
    } else {
      outline_.insert(outline_.end(), {corner + from, corner, corner + to});
    }
  } else if (style_.Join == VectorJoinMiter && 2 <= MiterLimit * MiterLimit * (1 + cosine)) {
    outline_.push_back(meeting);
  } else if (style_.Join == VectorJoinRound) {
    AddArc(corner, from, std::atan2(turn, cosine));
  } else {
    outline_.insert(outline_.end(), {corner + from, corner + to});
  }
}

void Stroker::AddCap(Point end, Point direction, double distance) {
  const Point left = LeftOf(direction) * distance;
  // Half a turn clockwise leads from the left side over the tip to the right side, the same order
  // as the two points below.
  if (style_.Cap == VectorCapRound) return AddArc(end, left, std::numbers::pi);
  const Point tip = end + direction * (style_.Cap == VectorCapSquare ? distance : 0);
  outline_.insert(outline_.end(), {tip + left, tip - left});
}

/// Adds the arc that the end of `arm` describes around `center`. The angle grows clockwise on the screen.
void Stroker::AddArc(Point center, Point arm, double angle) {
  constexpr double max = 1000;
  // A chord over the angle a departs from its arc by about radius * a * a / 8. For radius 2 and
  // tolerance 0.01 the step is 0.2, so half a circle takes 16 steps. The lower bound avoids
  // dividing by zero for an empty arm.
  const double step = std::sqrt(8 * tolerance_ / std::max(Length(arm), tolerance_));
  const int steps = static_cast<int>(std::min(max, std::ceil(std::fabs(angle) / step)));
  // Both ends are included, so joins and caps connect to the straight sides. An angle of zero adds
  // one point.
  for (int i = 0; i <= steps; ++i) {
    const double turned = steps > 0 ? angle * i / steps : 0, c = std::cos(turned), s = std::sin(turned);
    outline_.push_back(center + Point{arm.X * c - arm.Y * s, arm.X * s + arm.Y * c});
  }
}

}  // namespace meshlo
