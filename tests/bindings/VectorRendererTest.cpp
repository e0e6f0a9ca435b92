/*
 * Draws shapes with a renderer into a 48 by 48 pixel array and compares the pixels with values
 * computed independently. The fixture starts the libraries, attaches the pixels and clears them to
 * black, so that the lowest byte of a pixel shows how much of it a white shape covers. Shape
 * functions return the covered parts of a horizontal line, and ExpectedCoverage averages them over
 * a pixel. Further tests cover clipping, transformation, gradients, blending, line styles, bands
 * along a path and extreme coordinates.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <numbers>
#include <string>
#include <utility>
#include <vector>

#include "bindings/SignalLibrary.h"
#include "bindings/VectorLibrary.h"

using namespace meshlo;

namespace {

constexpr int Size = 48;
constexpr std::uint32_t White = 0xFFFFFFFF, Black = 0xFF000000;

class VectorRendererTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(StartSignalLibrary());
    ASSERT_TRUE(BindVectorEngineFactory());
    renderer_ = VectorCreateInstance(nullptr);
    // Attach the pixels as for a window, where only the clip box limits them.
    constexpr int unlimited = std::numeric_limits<int>::max();
    // The last argument is the length of a row in bytes, at 4 bytes per pixel.
    renderer_->AttachPixels(pixels_.data(), unlimited, unlimited, Size * 4);
    renderer_->SetClipBox(0, 0, Size, Size);
    Clear();
  }
  void TearDown() override {
    // The pointer is still null if an assertion in SetUp fails before the renderer is created, and
    // TearDown runs even then.
    if (renderer_) renderer_->Destroy();
  }

  void Clear(std::uint32_t color = Black) { std::ranges::fill(pixels_, color); }
  std::uint32_t& At(int x, int y) { return pixels_[static_cast<std::size_t>(y * Size + x)]; }
  // Red, green and blue are equal when white is drawn over black, so one byte is enough to measure
  // coverage from 0 to 255.
  int Level(int x, int y) { return static_cast<int>(At(x, y) & 0xFF); }

  VectorRenderer* renderer_ = nullptr;
  std::vector<std::uint32_t> pixels_ = std::vector<std::uint32_t>(Size * Size);
};

/// The parts of a row that a shape covers.
using Row = std::vector<std::pair<double, double>>;
using Shape = std::function<Row(double y)>;

// Solves the equation of the ellipse for x at the given y. A line that misses or only touches the
// ellipse yields an empty row.
Shape Ellipse(double cx, double cy, double rx, double ry) {
  return [=](double y) -> Row {
    const double part = 1 - (y - cy) * (y - cy) / (ry * ry);
    if (part <= 0) return {};
    return {{cx - rx * std::sqrt(part), cx + rx * std::sqrt(part)}};
  };
}

Shape RoundedRectangle(double left, double top, double right, double bottom, double r) {
  return [=](double y) -> Row {
    if (y < top || y > bottom) return {};
    // The first value is how far y reaches into the zone of the corners, and the second how far
    // the arc recedes there. With top 10 and radius 5, y = 12 gives 3 and 5 - sqrt(25 - 9) = 1.
    // Between the corners, and for radius 0, both are 0.
    const double into = std::max({top + r - y, y - bottom + r, 0.0}), inset = r - std::sqrt(r * r - into * into);
    return {{left + inset, right - inset}};
  };
}

/// Returns the outer shape without the inner one.
Shape Without(Shape outer, Shape inner) {
  // Expects the inner shape to lie within the outer one and both to have at most one part per row.
  // The outer row is read without a check, so it must not be empty where the inner one has a part.
  return [=](double y) -> Row {
    const Row whole = outer(y), hole = inner(y);
    if (hole.empty()) return whole;
    return {{whole[0].first, hole[0].first}, {hole[0].second, whole[0].second}};
  };
}

// Samples 200 lines at even distances through the pixel and adds the exact overlap of each part
// with the pixel's width. A part from 3.3 to 9.1 covers min(9.1, 4) - max(3.3, 3) = 0.7 of pixel
// 3. Parts that end before the pixel or start after it would give a negative width, which is
// raised to 0.
double ExpectedCoverage(const Shape& shape, int x, int y) {
  constexpr int lines = 200;
  double sum = 0;
  for (int i = 0; i < lines; ++i) {
    for (const auto& [from, to] : shape(y + (i + 0.5) / lines)) {
      sum += std::max(0.0, std::min<double>(to, x + 1) - std::max<double>(from, x));
    }
  }
  return sum / lines;
}

/// Adds a rectangle with quarter circles at its corners, as the toolkit draws it.
void AddRounded(VectorRenderer& r, double left, double top, double right, double bottom, double radius) {
  // This is the distance of the control points from the corner. It leaves handles of about 0.552
  // times the radius, the usual approximation of a quarter circle by a cubic curve.
  const double k = radius * 0.44771525263786316;
  r.BeginPath();
  r.MoveTo(left, top + radius);
  r.CubicTo(left, top + k, left + k, top, left + radius, top);
  r.HorLineTo(right - radius);
  r.CubicTo(right - k, top, right, top + k, right, top + radius);
  r.LineTo(right, bottom - radius);
  r.CubicTo(right, bottom - k, right - k, bottom, right - radius, bottom);
  r.HorLineTo(left + radius);
  r.CubicTo(left + k, bottom, left, bottom - k, left, bottom - radius);
  r.ClosePath();
}

}  // namespace

TEST_F(VectorRendererTest, CoversPixelsAccurately) {
  struct Case {
    std::string Name;
    std::function<void(VectorRenderer&)> Draw;
    Shape Expected;
  };
  // SetStrokeWidths takes how far the band starts outside the path and how wide it is. For a path
  // from 10 to 40, (3, 4) gives a band from 7 to 11, and (-3, 1) one from 13 to 14. A negative
  // width fills everything within the outer edge. The corner radii grow or shrink by the same
  // distances, down to 0: 5 becomes 8 outside and 4 inside. A width of 12 leaves no hole in a
  // shape that is only 10 high.
  const std::vector<Case> cases = {
      {"disc", [](auto& r) { r.DrawEllipse(20.3, 21.8, 15.2, 15.2); }, Ellipse(20.3, 21.8, 15.2, 15.2)},
      {"flat ellipse", [](auto& r) { r.DrawEllipse(24, 20, 20, 1.5); }, Ellipse(24, 20, 20, 1.5)},
      {"rectangle", [](auto& r) { r.FillRectangle(3.3, 4.7, 9.1, 4.9); }, RoundedRectangle(3.3, 4.7, 9.1, 4.9, 0)},
      {"rounded path", [](auto& r) { AddRounded(r, 2.5, 3.25, 40.75, 20.5, 7), r.DrawPath(VectorFillPath); },
       RoundedRectangle(2.5, 3.25, 40.75, 20.5, 7)},
      {"rounded rectangle", [](auto& r) { r.FillRoundedRect(2.5, 3.25, 40.75, 20.5, 7); },
       RoundedRectangle(2.5, 3.25, 40.75, 20.5, 7)},
      {"ring of opposite ellipses",
       [](auto& r) { r.BeginPath(), r.AddEllipse(24, 24, 20, 20, 1), r.AddEllipse(24, 24, 9, 9, 0), r.DrawPath(0); },
       Without(Ellipse(24, 24, 20, 20), Ellipse(24, 24, 9, 9))},
      {"line along a circle",
       [](auto& r) { r.SetLineWidth(1.5), r.BeginPath(), r.AddEllipse(24, 24, 20, 20, 0), r.DrawPath(1); },
       Without(Ellipse(24, 24, 20.75, 20.75), Ellipse(24, 24, 19.25, 19.25))},
      {"band from 3 outside to 1 inside",
       [](auto& r) { AddRounded(r, 10, 10, 40, 30, 5), r.SetStrokeWidths(3, 4), r.DrawPath(1); },
       Without(RoundedRectangle(7, 7, 43, 33, 8), RoundedRectangle(11, 11, 39, 29, 4))},
      {"band further inside than its corners are round",
       [](auto& r) { AddRounded(r, 10, 10, 40, 30, 2), r.SetStrokeWidths(-3, 1), r.DrawPath(1); },
       Without(RoundedRectangle(13, 13, 37, 27, 0), RoundedRectangle(14, 14, 36, 26, 0))},
      {"band without a hole",
       [](auto& r) { AddRounded(r, 10, 10, 40, 30, 5), r.SetStrokeWidths(-2, -1), r.DrawPath(1); },
       RoundedRectangle(12, 12, 38, 28, 3)},
      {"band wider than the shape",
       [](auto& r) { AddRounded(r, 10, 10, 30, 20, 5), r.SetStrokeWidths(1, 12), r.DrawPath(1); },
       RoundedRectangle(9, 9, 31, 21, 6)},
  };
  renderer_->SetFillColor(White);
  renderer_->SetLineColor(White);
  for (const Case& test : cases) {
    Clear();
    test.Draw(*renderer_);
    for (int y = 0; y < Size; ++y) {
      for (int x = 0; x < Size; ++x) {
        // The tolerance of 3 in 255 leaves room for rounding, for the sampled reference and for
        // curves that only approximate circles.
        ASSERT_NEAR(Level(x, y), 255 * ExpectedCoverage(test.Expected, x, y), 3)
            << test.Name << " at " << x << ", " << y;
      }
    }
  }
}

TEST_F(VectorRendererTest, DrawsOnlyInsideItsClipBox) {
  renderer_->SetFillColor(White);
  // The ellipse reaches from -6 to 54 across, so even the first drawing is cut at the left and
  // right of the image.
  renderer_->DrawEllipse(24, 24, 30, 22.5);
  const std::vector<std::uint32_t> whole = pixels_;
  Clear();
  renderer_->SetClipBox(5, 9, 30, 40);
  renderer_->DrawEllipse(24, 24, 30, 22.5);
  for (int y = 0; y < Size; ++y) {
    for (int x = 0; x < Size; ++x) {
      const bool inside = x >= 5 && x < 30 && y >= 9 && y < 40;
      // The right and bottom edges of the box are exclusive. The comparison is exact because a
      // smaller box must not change the partly covered pixels along the outline.
      ASSERT_EQ(At(x, y), inside ? whole[static_cast<std::size_t>(y * Size + x)] : Black) << x << ", " << y;
    }
  }
}

TEST_F(VectorRendererTest, TransformsThePathWhenItIsDrawn) {
  renderer_->SetFillColor(White);
  renderer_->BeginPath();
  for (const auto& [x, y] : {std::pair{0, 0}, {10, 0}, {10, 4}, {0, 4}}) {
    // The point 0, 0 occurs only once, at the start, and therefore serves as the sign to begin the
    // figure.
    x == 0 && y == 0 ? renderer_->MoveTo(x, y) : renderer_->LineTo(x, y);
  }
  renderer_->ClosePath();
  // The path already exists here, so these calls can only take effect when it is drawn. They act
  // on a point in the order of the calls. The rectangle of 10 by 4 becomes 20 by 4, turns to x
  // from -4 to 0 and y from 0 to 20, and ends at x from 26 to 30 and y from 5 to 25.
  renderer_->Scale(2, 1);
  renderer_->Rotate(std::numbers::pi / 2);  // clockwise on the screen
  renderer_->Translate(30, 5);
  renderer_->DrawPath(VectorFillPath);
  int covered = 0;
  for (int y = 0; y < Size; ++y) {
    for (int x = 0; x < Size; ++x) covered += Level(x, y) > 250;
  }
  // The result covers 4 * 20 whole pixels. The next two checks look at opposite corners of it.
  EXPECT_EQ(covered, 80);
  EXPECT_GT(Level(26, 5), 250);
  EXPECT_GT(Level(29, 24), 250);
  // HitTest takes coordinates of the path before the transformation: 9, 3 lies within 10 by 4,
  // while 27, 20 lies outside although that pixel is painted.
  EXPECT_TRUE(renderer_->HitTest(9, 3, 0));
  EXPECT_FALSE(renderer_->HitTest(27, 20, 0));
}

TEST_F(VectorRendererTest, FillsWithGradients) {
  // Each of the 256 entries has four 16-bit channels, with red first and alpha last. A full
  // channel is 255 * 128 = 32640, so the red of entry i appears as i in an opaque pixel.
  std::vector<std::uint16_t> table(4 * 256);
  for (std::size_t i = 0; i < 256; ++i) {
    table[4 * i] = static_cast<std::uint16_t>(i * 128);  // red grows
    table[4 * i + 3] = 32640;
  }
  renderer_->SetColorTable(VectorFillPaint, table.data());
  auto red = [&](int x, int y) { return static_cast<int>(At(x, y) >> 16 & 0xFF); };

  renderer_->SetLinearGradient(10, 0, 20, 0, VectorFillPaint);
  renderer_->FillRectangle(0, 0, Size, Size);
  EXPECT_EQ(red(3, 7), 0);
  // The colour is taken at the centre of the pixel: (14.5 - 10) / (20 - 10) = 0.45. Before the
  // start and after the end, the first and last colours continue.
  EXPECT_NEAR(red(14, 7), 255 * 0.45, 1);
  EXPECT_EQ(red(30, 7), 255);

  // The radius is 10 down and, by its aspect, 20 across.
  renderer_->SetRadialGradientFocus(24, 24, 10, 0, 2, VectorFillPaint);
  renderer_->FillRectangle(0, 0, Size, Size);
  // The centre of this pixel is 5.5 below the middle, or 0.55 of the radius of 10. The next one is
  // 10.5 to the right, or 0.525 of 20. The last one lies beyond the radius and has the final
  // colour.
  EXPECT_NEAR(red(24, 29), 255 * 0.55, 2);
  EXPECT_NEAR(red(34, 24), 255 * 0.525, 2);
  EXPECT_EQ(red(24, 40), 255);
}

TEST_F(VectorRendererTest, BlendsAccordingToItsMode) {
  struct Case {
    int Mode;
    std::uint32_t Below, Color, Result;  // Color has red in its lowest byte
  };
  // The second case shows that pixels hold colours multiplied by alpha: red 0xFF at alpha 0x80 is
  // stored as 0x80. Screen gives 255 - 127 * 127 / 255, about 0xC0. Overlay doubles the product
  // where the pixel below is dark, so 0x40 and 0x80 give 2 * 64 * 128 / 255, about 0x40. Hard
  // light lets the drawn colour decide instead. Replace also overwrites the alpha.
  for (const Case& c : {
           Case{VectorBlendNormal, 0xFF000000, 0x80FFFFFF, 0xFF808080},
           Case{VectorBlendNormal, 0x00000000, 0x800000FF, 0x80800000},
           Case{VectorBlendScreen, 0xFF808080, 0xFF808080, 0xFFC0C0C0},
           Case{VectorBlendOverlay, 0xFF404040, 0xFF808080, 0xFF404040},
           Case{VectorBlendOverlay, 0xFF404040, 0xFFFFFFFF, 0xFF808080},
           Case{VectorBlendHardLight, 0xFF404040, 0xFF404040, 0xFF202020},
           Case{VectorBlendHardLight, 0xFF808080, 0xFFFFFFFF, 0xFFFFFFFF},
           Case{VectorBlendReplace, 0xFFFFFFFF, 0x80000000, 0x80000000},
       }) {
    Clear(c.Below);
    renderer_->SetBlendMode(c.Mode);
    renderer_->SetFillColor(c.Color);
    renderer_->FillRectangle(0, 0, 10, 10);
    // Compares the four channels one by one, since a tolerance of 1 on the whole number would hold
    // only for the lowest channel.
    for (int shift = 0; shift < 32; shift += 8) {
      EXPECT_NEAR(static_cast<int>(At(3, 3) >> shift & 0xFF), static_cast<int>(c.Result >> shift & 0xFF), 1)
          << c.Mode << " over " << std::hex << c.Below << " gives " << At(3, 3);
    }
  }
}

TEST_F(VectorRendererTest, DrawsCapsAndJoins) {
  // Measures the painted area in pixels by adding the coverage of the whole image, so partly
  // covered pixels count with their share.
  auto area = [&](auto draw) {
    Clear();
    draw();
    double sum = 0;
    for (std::uint32_t pixel : pixels_) sum += static_cast<double>(pixel & 0xFF) / 255;
    return sum;
  };
  renderer_->SetLineColor(White);
  renderer_->SetLineWidth(6);
  auto line = [&] { renderer_->DrawLine(15, 20, 25, 20); };
  auto corner = [&] {
    renderer_->BeginPath();
    renderer_->MoveTo(10, 30);
    renderer_->LineTo(10, 10);
    renderer_->LineTo(30, 10);
    renderer_->DrawPath(VectorStrokePath);
  };
  // The area of a quarter circle whose radius is half the line width, 3, is about 7.07.
  const double quarter = std::numbers::pi * 9 / 4;
  renderer_->SetLineCap(VectorCapRound);
  // The bare line covers 10 * 6 = 60. Round caps add two half circles, and square caps add 2 * 3 *
  // 6 = 36.
  EXPECT_NEAR(area(line), 60 + 4 * quarter, 0.2);
  renderer_->SetLineCap(VectorCapSquare);
  EXPECT_NEAR(area(line), 96, 0.2);
  // The butt cap also stays in force for the corners below, whose expected areas include no caps.
  renderer_->SetLineCap(VectorCapButt);
  EXPECT_NEAR(area(line), 60, 0.2);
  for (const auto& [join, outside] :
       {std::pair{VectorJoinMiter, 9.0}, {VectorJoinRound, quarter}, {VectorJoinBevel, 4.5}}) {
    renderer_->SetLineJoin(join);
    // Both arms are 20 long and lose 3 at the corner, which leaves 17 * 6 each. Of the 6 by 6
    // square around the corner, three quarters of 9 are covered with any join, hence 27. Only the
    // outer quarter depends on the join: 9, 7.07 or 4.5.
    EXPECT_NEAR(area(corner), 2 * 17 * 6 + 27 + outside, 0.2) << join;
  }
}

TEST_F(VectorRendererTest, KeepsABandInsideThePathAtItsTips) {
  renderer_->BeginPath();
  renderer_->MoveTo(4, 10);
  renderer_->HorLineTo(44);
  renderer_->LineTo(44, 30);
  renderer_->HorLineTo(20);
  renderer_->CubicTo(20, 18, 12, 10, 4, 10);  // ends in the direction of the first line
  renderer_->ClosePath();
  renderer_->SetLineColor(White);
  // The band begins on the path and reaches 2 inside it. At the sharp tip, a join that stuck out
  // would colour row 9, just above the path.
  renderer_->SetStrokeWidths(0, 2);
  renderer_->DrawPath(VectorStrokePath);
  for (int x = 0; x < Size; ++x) EXPECT_EQ(At(x, 9), Black) << x;
  EXPECT_EQ(At(30, 10), White);
  EXPECT_EQ(At(30, 11), White);
}

TEST_F(VectorRendererTest, KeepsTheMiddleFreeBetweenConcaveSides) {
  renderer_->BeginPath();
  renderer_->MoveTo(12, 24);
  renderer_->CubicTo(12, 13, 8, 4, 4, 4);  // the corners are sharp
  renderer_->HorLineTo(44);
  renderer_->CubicTo(40, 4, 36, 13, 36, 24);
  renderer_->CubicTo(36, 35, 40, 44, 44, 44);
  renderer_->HorLineTo(4);
  renderer_->CubicTo(8, 44, 12, 35, 12, 24);
  renderer_->ClosePath();
  renderer_->SetLineColor(White);
  for (const int width : {1, 2, 4}) {
    Clear();
    renderer_->SetStrokeWidths(0, width);
    renderer_->DrawPath(VectorStrokePath);
    for (int y = 4; y < 44; ++y) {
      // The sides stay at least 12 away from column 24, more than the widest band. Only the bands
      // along the top and bottom may therefore appear: for width 2, these are rows 4, 5, 42 and
      // 43.
      EXPECT_EQ(At(24, y), y < 4 + width || y >= 44 - width ? White : Black) << width << " at " << y;
    }
  }
}

TEST_F(VectorRendererTest, SurvivesNanAndInfiniteCoordinates) {
  const double none = std::nan(""), endless = std::numeric_limits<double>::infinity();
  renderer_->SetLineColor(White);
  // The value 0 belongs here too, because it collapses the gradient, the ellipse and the line to
  // zero size. The drawings need only return; no pixels are compared.
  for (double x : {none, endless, -endless, 1e300, 0.0}) {
    renderer_->BeginPath();
    renderer_->MoveTo(x, 5);
    renderer_->QuadTo(x, x, 7, x);
    renderer_->ArcTo(x, 3, x, true, false, x, 9);
    renderer_->AddEllipse(9, x, x, 4, 1);
    renderer_->ClosePath();
    renderer_->SetLinearGradient(x, 0, x, 0, VectorFillPaint);
    renderer_->DrawPath(VectorFillThenStrokePath);
    renderer_->SetStrokeWidths(x, 2);
    renderer_->DrawPath(VectorStrokePath);
    renderer_->SetRadialGradient(0, 0, x, VectorFillPaint);
    renderer_->DrawEllipse(x, x, x, x);
    renderer_->DrawLine(x, x, x, x);
  }
  EXPECT_FALSE(renderer_->HitTest(none, 0, 0));
}

/// The slope of such a line is imprecise. At the edge of the clip box, the error is several pixels. The address
/// sanitizer detects if the renderer follows the line beyond the box.
TEST_F(VectorRendererTest, ClipsVeryLongLines) {
  for (const double far : {1e13, 1e14, 1e15, 1e16, 1e18}) {
    // The small steps try many different slopes and positions. The drawings accumulate, so the
    // check after the loop sees the result of all of them.
    for (double y = -2; y < Size; y += 0.01) {
      renderer_->BeginPath();
      renderer_->MoveTo(far, y);
      renderer_->LineTo(-far, y + 0.7);
      // The lower edge lies below the clip box, so the bottom row is completely covered for most
      // values of y.
      renderer_->LineTo(-far, Size + 1);
      renderer_->LineTo(far, Size + 1);
      renderer_->ClosePath();
      renderer_->DrawPath(VectorFillPath);
    }
    EXPECT_EQ(At(Size / 2, Size - 1), White);
    Clear();
  }
}
