/*
 * Tests the frames of buttons, from their geometry to their pixels. The plain tests cover border
 * flags, corner radii, room for captions and the classic bevels, which need no vector engine.
 * Those on the DIBVector fixture paint through the vector engine into a small image and read
 * pixels back, among them cached frames, clipping, pixels borrowed from elsewhere and gradient
 * tables. In between, a recording renderer takes the engine's place to check the exact path of an
 * outline. Most expectations follow from the default frame of 40 x 20 made by Frame().
 */
#include "toolkit/look/BtnFrames.h"

#include <gmock/gmock.h>

#include <string>
#include <utility>
#include <vector>

#include "bindings/SignalLibrary.h"
#include "bindings/VectorLibrary.h"
#include "raster/DIB.h"
#include "raster/QuickFont.h"

using namespace meshlo;
using enum TQuickBorderStyle;

namespace {

// The metrics are static because the returned info keeps a pointer to them.
TBtnFrameInfo Frame(TBtnCornerStyle corners, float width = 40, float height = 20) {
  static const TDispMetrics metrics;
  TBtnFrameInfo info;
  info.Rect = {0, 0, width, height};
  info.Metrics = &metrics;
  SetAllCorners(info.Corners, corners);
  return info;
}

}  // namespace

TEST(BtnFrames, BorderStylesAreSetsOfFlags) {
  for (int i = 0; i <= static_cast<int>(bsOpaqueDoubleAlt); ++i) {
    const auto style = static_cast<TQuickBorderStyle>(i);
    // Converting to flags and back must give the same style. Only bsUnknown has no flags of its
    // own and comes back as bsNone.
    EXPECT_EQ(BorderStyleFromEx(BorderStyleToEx(style)), style == bsUnknown ? bsNone : style);
    EXPECT_EQ(BorderLineCount(style), style <= bsRaised ? 0 : style <= bsRoomSingle ? 1 : 2) << i;
  }
  // Flags that contradict each other match no style, but they still have a line count: the single
  // line wins over the double one.
  EXPECT_EQ(BorderStyleFromEx(bsxSingle | bsxDouble), bsUnknown);
  EXPECT_EQ(BorderLineCount(TQuickBorderStyleEx(bsxSingle | bsxDouble)), 1);
  EXPECT_EQ(BorderLineCount(TQuickBorderStyleEx(bsxRoom)), 0);
}

TEST(BtnFrames, ComputesCornerRadiiFromTheFrame) {
  struct Case {
    TBtnCornerStyle Kind;
    float X, Y, Curve;
    int Mode;
  };
  // A value without a meaning must give the same geometry as a square corner.
  const auto outOfRange = static_cast<TBtnCornerStyle>(200);
  // The numbers belong to a frame of 40 x 20. A fully rounded corner has a radius of 10, half the
  // height, while the balloon also stretches over half the width, 20.
  for (const Case& c : {Case{BC_Square, 0, 0, 1, 0}, Case{outOfRange, 0, 0, 1, 0}, Case{BC_Rounded_Full, 10, 10, 1, 1},
                        Case{BC_Balloon_Full, 20, 10, 0.5f, 1}, Case{BC_Arrow_In_H, -3.85f, 10, 0.45f, 4},
                        Case{BC_Drop_V, 20, 10, 1, 1}, Case{BC_Arrow_Out_V, 20, 16, 0.225f, 3},
                        Case{BC_Skew_V, 40, 26.363961f, 0.3f, 9}, Case{BC_Pad_Full, 9, 9, 0.76f, 13}}) {
    TCornerGeometry geometry;
    GetCornerGeometry(Frame(c.Kind), geometry);
    for (std::size_t i = 0; i < 4; ++i) {
      EXPECT_FLOAT_EQ(geometry.RadiusX[i], c.X) << int(c.Kind);
      EXPECT_FLOAT_EQ(geometry.RadiusY[i], c.Y) << int(c.Kind);
      EXPECT_FLOAT_EQ(geometry.Curve[i], c.Curve) << int(c.Kind);
      EXPECT_EQ(geometry.Mode[i], c.Mode) << int(c.Kind);
    }
    // A negative radius means that the corners reach outwards. The rectangle is then narrowed by
    // that amount on both sides, from 0 to 3.85 and from 40 to 36.15, so that the shape stays
    // within the frame.
    EXPECT_FLOAT_EQ(geometry.Rect.Left, c.X < 0 ? 3.85f : 0);
    EXPECT_FLOAT_EQ(geometry.Rect.Right, c.X < 0 ? 36.15f : 40);
  }
}

TEST(BtnFrames, LeavesRoomForTheCaption) {
  TBtnFrameInfo square = Frame(BC_Square), full = Frame(BC_Rounded_Full);
  ShrinkToFrameContent(square);
  // Even a square frame gives up 2^-16 on each side. Near 20, floats are 2^-19 apart and
  // EXPECT_FLOAT_EQ allows four such steps, so it can still tell this result from 20 itself.
  EXPECT_FLOAT_EQ(square.Rect.Left, 0x1p-16f);
  EXPECT_FLOAT_EQ(square.Rect.Bottom, 20 - 0x1p-16f);
  ShrinkToFrameContent(full);
  // Rounded corners of radius 10 cost a quarter of the radius at each end, since text may reach a
  // little into the curve.
  EXPECT_NEAR(full.Rect.Left, 2.5, 1e-4);
  EXPECT_NEAR(full.Rect.Right, 37.5, 1e-4);
  float first, last;
  // With false, the span runs along the width and leaves out the radius at both ends: 10 to 40 -
  // 10 = 30. With true, it runs along the height, and that of the bean reaches the full 20.
  GetFrameInnerSpan(Frame(BC_Rounded_Full), false, first, last);
  EXPECT_EQ(first, 10);
  EXPECT_EQ(last, 30);
  GetFrameInnerSpan(Frame(BC_Bean), true, first, last);
  EXPECT_EQ(last, 20);
}

TEST(BtnFrames, ClassicBordersAreOnePixelWide) {
  ShadeBase shade;
  ShadeBaseInit(shade, 0x808080, 86);
  // Shades hold red and blue in the opposite order to pixels and have no alpha, so they are
  // converted before they are compared.
  const TPixel dark = SwapRedBlueOpaque(shade.Dark), light = SwapRedBlueOpaque(shade.Light);
  const TPixel corner = SwapRedBlueOpaque(ShadeBaseApply(shade, 1.75f)), black = 0xFF000000;
  struct Case {
    TQuickBorderStyle Style;
    TPixel TopLeft, Top, Right, BottomRight, Inner;
  };
  // A raised border is light at the top and dark at the right, and a sunken one is the reverse.
  // The corner where two light edges meet has a shade of its own: the upper left one for bsRaised,
  // the lower right one for bsSingle. The pixel at 2, 5 lies one step inside the left edge, so it
  // is painted only by borders with a second line.
  for (const Case& c :
       {Case{bsRaised, corner, light, dark, dark, 0}, Case{bsSingle, dark, dark, light, corner, 0},
        Case{bsDouble, dark, dark, light, corner, black}, Case{bsFlatDouble, light, light, light, light, black},
        Case{bsBlack, black, black, black, black, 0}, Case{bsRounded, 0, 0, 0, 0, 0},
        Case{bsOpaqueDouble, 0, 0, 0, 0, 0}}) {
    const Owned<TDIB> image = TDIB::CreateDIB(12, 12);
    // The right and bottom edges of the rectangle are exclusive, so the last painted column and
    // row are 10. Column and row 0 stay free to show painting outside.
    DrawQuickBorder(c.Style, *image, {1, 1, 11, 11}, shade);
    EXPECT_EQ(image->GetPixel(1, 1), c.TopLeft) << int(c.Style);
    EXPECT_EQ(image->GetPixel(5, 1), c.Top) << int(c.Style);
    EXPECT_EQ(image->GetPixel(10, 5), c.Right) << int(c.Style);
    EXPECT_EQ(image->GetPixel(10, 10), c.BottomRight) << int(c.Style);
    EXPECT_EQ(image->GetPixel(2, 5), c.Inner) << int(c.Style);
    EXPECT_EQ(image->GetPixel(0, 0), 0u);
  }
}

namespace {

// Provides an image of 60 x 40 whose vector engine works. A fatal failure in SetUp() makes the
// test framework skip the test, so the tests use the image and its engine without further checks.
class DIBVector : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(StartSignalLibrary());
    ASSERT_TRUE(BindVectorEngineFactory());
    image_ = TDIB::CreateDIB(60, 40);
    ASSERT_NE(image_->GetVectorEngine(), nullptr);
  }
  // Takes the coordinates of the image after any move of its origin, so they can be negative.
  int Alpha(int x, int y) const { return static_cast<int>(image_->GetPixel(x, y) >> 24); }

  Owned<TDIB> image_;
};

}  // namespace

TEST_F(DIBVector, FramesLeaveRoomForTheirContent) {
  struct Case {
    TBtnFrameStyle Style;
    TQuickBorderStyleEx Border;
    float Down;
    float Room;  // on each side
    bool Paints;
  };
  // A border takes one unit for each line on each side, and no border takes none. The outline
  // styles leave the rectangle alone; FS_SoberOutlineFill paints its face when it is pressed, but
  // not when it is released.
  for (const Case& c :
       {Case{FS_Sober, bsxSingle, 0, 1, true}, Case{FS_Sober, bsxDouble, 0, 2, true}, Case{FS_Sober, 0, 0, 0, true},
        Case{FS_SoberOutline, 0, 1, 0, false}, Case{FS_SoberOutlineFill, bsxSingle, 0, 0, false},
        Case{FS_SoberOutlineFill, bsxSingle, 1, 0, true}, Case{FS_SoberPlainFadeIn, bsxSingle, 0, 0, false},
        Case{FS_Plain, bsxSingle, 0, 1, true}}) {
    TBtnFrameInfo info = Frame(BC_Square);
    info.Color = 0x808080;
    info.BackColor = 0xFFFFFF;
    info.Style = c.Style;
    info.BorderEx = c.Border;
    info.DownAmount = c.Down;
    // Clears the image, which the cases share. Otherwise, the pixels of the case before would
    // count as painted.
    image_->FillRectAlpha(image_->BoundsRect(), 0, 256);
    // Shrinks info.Rect to the room left for the content: with a double border, 0 to 40 becomes 2
    // to 38.
    PaintVectorFrame(info, *image_);
    EXPECT_NEAR(info.Rect.Left, c.Room, 1e-3) << int(c.Style);
    EXPECT_NEAR(info.Rect.Right, 40 - c.Room, 1e-3) << int(c.Style);
    EXPECT_EQ(Alpha(1, 10) != 0, c.Paints) << int(c.Style);
    EXPECT_EQ(Alpha(41, 10), 0) << int(c.Style);
  }
}

/// Allows a difference of 1, because gradients round differently at the edge of an image.
static bool AlmostSame(TPixel a, TPixel b) {
  // Compares the four channels one by one, as signed numbers so that a difference below zero
  // cannot wrap. 0x10 and 0x11 are the same, 0x10 and 0x12 are not.
  for (int shift = 0; shift < 32; shift += 8) {
    if (std::abs(static_cast<int>(a >> shift & 0xFF) - static_cast<int>(b >> shift & 0xFF)) > 1) return false;
  }
  return true;
}

TEST_F(DIBVector, CachedFramesLookLikeNewOnes) {
  const auto image = TDIB::CreateDIB(120, 90);
  std::vector<TPixel> ground;
  // Gives the ground an irregular pattern of opaque colors, so that a frame that is blended
  // wrongly or shifted by a pixel shows. The product may wrap, which is well defined for unsigned
  // numbers. Pixel 0 becomes 0xFF000000 and pixel 1 becomes 0xFF9E3779.
  for (std::uint32_t i = 0; i < 120 * 90; ++i) ground.push_back(0xFF000000 | (i * 2654435761u) >> 8);
  struct Painted {
    TRectF Rest;
    std::vector<TPixel> Pixels;
  };
  // Takes the info by value because painting shrinks its rectangle. The caller can thus paint the
  // same info again, and the shrunken rectangle is returned with the pixels. The ground is
  // restored first, since frames are blended with it.
  const auto paint = [&](TBtnFrameInfo info) {
    for (int y = 0; y < 90; ++y) std::copy_n(&ground[120 * y], 120, PixelsAt(image->ScanLine(y)));
    PaintVectorFrame(info, *image);
    Painted painted{info.Rect, {}};
    for (int y = 0; y < 90; ++y) {
      painted.Pixels.insert(painted.Pixels.end(), PixelsAt(image->ScanLine(y)), PixelsAt(image->ScanLine(y)) + 120);
    }
    return painted;
  };
  // Counts on through all the loops, so that no frame made with it can equal an earlier one.
  float salt = 0;
  for (int style = FS_Sober; style <= FS_PadSplit; ++style) {
    for (const int border : {0, int{bsxSingle}, int{bsxDouble}, bsxOpaque | bsxDoubleOutline, bsxSingle | bsxMiter}) {
      for (const TBtnCornerStyle corner : {BC_Square, BC_Rounded_Medium, BC_Pad_Light, BC_Arrow_Out_H}) {
        for (const float down : {0.f, 0.4f, 1.f}) {
          TBtnFrameInfo info = Frame(corner);
          info.Color = 0x6E665E;
          info.BackColor = 0x404850;
          info.Style = static_cast<TBtnFrameStyle>(style);
          info.BorderEx = static_cast<TQuickBorderStyleEx>(border);
          info.DownAmount = down;
          for (const TPoint at : {TPoint{0, 0}, {37, 21}, {-9, 77}}) {
            // Either the image's origin is moved, as for a control, or the frame, as for a part of a control.
            const bool moved = at.X == 37;
            if (moved) image->OffsetOrigin(at.X, at.Y);
            const float x = moved ? 0 : float(at.X), y = moved ? 0 : float(at.Y);
            // The frame at -9, 77 reaches over the left edge and, with its bottom at 97, over the
            // lower edge of the image of 120 x 90. Cut frames must look the same from the cache,
            // too.
            info.Rect = {x, y, x + 40, y + 20};
            // A new value that does not affect the look prevents the use of a cached frame.
            TBtnFrameInfo fresh = info;
            (style == FS_DigiWheel ? fresh.Brightness : fresh.Glow) = salt += 1;
            const Painted expected = paint(fresh);
            // The first round may still have to fill the cache; the later ones can use it.
            for (int i = 0; i < 3; ++i) {
              const Painted again = paint(info);
              ASSERT_TRUE(std::ranges::equal(again.Pixels, expected.Pixels, AlmostSame))
                  << style << ' ' << border << ' ' << int(corner) << ' ' << down;
              ASSERT_EQ(again.Rest.Left, expected.Rest.Left);
              ASSERT_EQ(again.Rest.Bottom, expected.Rest.Bottom);
            }
            if (moved) image->OffsetOrigin(-at.X, -at.Y);
          }
        }
      }
    }
  }
  // Cached frames must respect the clip rectangle.
  TBtnFrameInfo info = Frame(BC_Rounded_Medium, 100, 80);
  info.Style = FS_Sober;
  // Paints the whole frame before the clip rectangle is set, so that a cached one can exist by
  // then.
  for (int i = 0; i < 2; ++i) paint(info);
  image->SetClipRect({30, 20, 31, 21});
  const Painted part = paint(info);
  for (std::size_t i = 0; i < part.Pixels.size(); ++i) {
    // The clip rectangle holds the single pixel at 30, 20, which has the index 20 * 120 + 30 =
    // 2430. That one must differ from the ground, and the others must not.
    ASSERT_EQ(part.Pixels[i] == ground[i], i != 20 * 120 + 30) << i;
  }
}

TEST_F(DIBVector, FrameShadesDependOnTheBrightnessOfTheFace) {
  const auto paint = [&](TColor32 color, float down) {
    TBtnFrameInfo info = Frame(BC_Square);
    info.Color = color;
    info.Style = FS_Sober;
    info.DownAmount = down;
    PaintVectorFrame(info, *image_);
  };
  paint(0, 0);
  // A black face has no gradient: all 20 rows are the same.
  for (int y = 0; y < 20; ++y) EXPECT_EQ(image_->GetPixel(20, y), 0xFF000000) << y;
  paint(0x808080, 0);
  // The face is gray, so its channels rise and fall together and the greater number is the
  // brighter pixel.
  EXPECT_GT(image_->GetPixel(20, 3), image_->GetPixel(20, 16)) << "light from above";
  const TPixel released = image_->GetPixel(20, 3);
  paint(0x808080, 1);
  EXPECT_LT(image_->GetPixel(20, 3), released);
}

TEST_F(DIBVector, ArrowsPointInTheDirectionOfTheirAngle) {
  struct Case {
    double Angle;
    int X, Y;  // direction of the tip
  };
  constexpr double quarter = M_PI / 2;
  // Angles run counterclockwise while y grows downwards, so a quarter turn points up, to 0, -1.
  // Minus one quarter and three quarters are the same direction and must look the same.
  for (const Case& c :
       {Case{0, 1, 0}, Case{quarter, 0, -1}, Case{2 * quarter, -1, 0}, Case{-quarter, 0, 1}, Case{3 * quarter, 0, 1}}) {
    image_->FillRectAlpha(image_->BoundsRect(), 0, 256);
    DrawTriangleGlyph(*image_, 0xFF00FF00, TriangleExactSize, 30, 20, 20, 1, 0, float(c.Angle));
    // Turns the positions with the arrow, so that one set of checks serves every direction. For
    // the arrow that points up, 3 along and 0 across is the pixel 30, 17.
    const auto alphaAt = [&](int along, int across) {
      return Alpha(30 + along * c.X + across * c.Y, 20 + along * c.Y + across * c.X);
    };
    EXPECT_EQ(image_->GetPixel(30, 20), 0xFF00FF00);
    EXPECT_GT(alphaAt(3, 0), 0) << c.Angle;
    // The arrow is narrow near its tip, where 5 across is already empty. At its base it is wide,
    // with 6 filled on both sides, and it ends before 7 behind the center.
    EXPECT_EQ(alphaAt(3, 5), 0) << c.Angle;
    EXPECT_GT(alphaAt(-4, 6), 0) << c.Angle;
    EXPECT_GT(alphaAt(-4, -6), 0) << c.Angle;
    EXPECT_EQ(alphaAt(-7, 0), 0) << c.Angle;
  }
}

TEST(BtnFrames, ClassicFramesStayInside) {
  ShadeBase shade;
  ShadeBaseInit(shade, 0x808080, 86);
  for (int style = FS_Bitmap; style <= FS_Sober; ++style) {
    // Sizes of one or two pixels leave no room for opposite edges side by side, which is where
    // painting outside is most likely.
    for (const TPoint size : {TPoint{1, 1}, TPoint{2, 5}, TPoint{5, 2}, TPoint{8, 8}}) {
      for (const bool pressed : {false, true}) {
        const Owned<TDIB> image = TDIB::CreateDIB(12, 12);
        // The largest frame covers 2 to 9 of the 12 pixels, so a margin of two pixels remains on
        // each side to catch stray ones.
        DrawBtnFrame(static_cast<TBtnFrameStyle>(style), *image, {2, 2, 2 + size.X, 2 + size.Y}, shade, pressed);
        int outside = 0;
        for (int y = 0; y < 12; ++y) {
          for (int x = 0; x < 12; ++x) {
            const bool inside = TRect{2, 2, 2 + size.X, 2 + size.Y}.Contains({x, y});
            outside += !inside && image->GetPixel(x, y) != 0;
          }
        }
        EXPECT_EQ(outside, 0) << style << ", " << size.X << " x " << size.Y;
        // These styles leave the middle unpainted. The last group reaches up to FS_Sober, where
        // the loop ends: DrawBtnFrame() paints nothing there for styles of the vector engine.
        const bool empty = style <= FS_Transparent || style == FS_QueskFlat || style >= FS_VectorTransparent;
        // The pixel 6, 6 lies inside the frame of 8 x 8 but outside the smaller ones, which are
        // therefore left out.
        EXPECT_TRUE(size.X < 8 || (image->GetPixel(6, 6) == 0) == empty) << style;
      }
    }
  }
  const Owned<TDIB> image = TDIB::CreateDIB(8, 8);
  DrawBtnFrame(FS_Raised, *image, image->BoundsRect(), shade, false);
  EXPECT_EQ(image->GetPixel(0, 4), SwapRedBlueOpaque(shade.Light));
  EXPECT_EQ(image->GetPixel(7, 4), SwapRedBlueOpaque(shade.Dark));
  EXPECT_EQ(image->GetPixel(4, 4), 0xFF808080);
  DrawBtnFrame(FS_Raised, *image, image->BoundsRect(), shade, true);
  EXPECT_EQ(image->GetPixel(0, 4), SwapRedBlueOpaque(shade.Dark));
}

TEST_F(DIBVector, DrawsAndHitTestsShapedFrames) {
  const TBtnFrameInfo pill = Frame(BC_Rounded_Full);
  EXPECT_TRUE(FrameShapeHitTest(pill, *image_, 20, 1));
  // The pixel lies in the bounding rectangle but outside the curve: it is about 12.7 from the
  // center of the corner at 10, 10, and the radius is 10.
  EXPECT_FALSE(FrameShapeHitTest(pill, *image_, 1, 1));
  image_->GetVectorEngine()->SetFillColor(0xFF0000FF);
  // No path is added here. The hit test has left the outline in the vector engine, and this fills
  // it.
  image_->GetVectorEngine()->DrawPath(VectorFillPath);
  EXPECT_EQ(image_->GetPixel(20, 0), 0xFFFF0000) << "red, from top to bottom";
  EXPECT_EQ(image_->GetPixel(20, 19), 0xFFFF0000);
  EXPECT_EQ(Alpha(20, 20), 0);
  double area = 0;
  for (int y = 0; y < 40; ++y) {
    for (int x = 0; x < 60; ++x) area += Alpha(x, y) / 255.0;
  }
  // Sums up the coverage, with partly covered pixels at the edge counting as fractions. The pill
  // is a square of 20 x 20 between two half circles of radius 10: 400 + 314.16.
  EXPECT_NEAR(area, 20 * 20 + M_PI * 100, 0.5);
}

namespace {

/// Records how a path is built, and ignores everything else.
class PathRecorder final : public VectorRenderer {
 public:
  std::vector<std::pair<std::string, std::vector<double>>> Calls;

  // Starts over, so that Calls holds the latest path and not those before it.
  void BeginPath() override { Calls.clear(); }
  void MoveTo(double x, double y) override { Calls.push_back({"move", {x, y}}); }
  void LineTo(double x, double y) override { Calls.push_back({"line", {x, y}}); }
  void CubicTo(double ax, double ay, double bx, double by, double x, double y) override {
    Calls.push_back({"cubic", {ax, ay, bx, by, x, y}});
  }
  // Calls that the outline should not need are recorded without numbers. Their name alone makes
  // the comparison fail.
  void HorLineTo(double) override { Calls.push_back({"other", {}}); }
  void ArcTo(double, double, double, bool, bool, double, double) override { Calls.push_back({"other", {}}); }
  void QuadTo(double, double, double, double) override { Calls.push_back({"other", {}}); }
  void AddEllipse(double, double, double, double, int) override { Calls.push_back({"other", {}}); }
  void ClosePath() override { Calls.push_back({"close", {}}); }
  void DrawPath(int) override { Calls.push_back({"draw", {}}); }

  // Must not delete anything, because the recorder is a global object.
  void Destroy() override {}
  void AttachPixels(void*, int, int, int) override {}
  void SetClipBox(int, int, int, int) override {}
  void SetResolutionScale(double) override {}
  void ResetState() override {}
  void ResetTransform() override {}
  void Translate(double, double) override {}
  void Scale(double, double) override {}
  void Rotate(double) override {}
  void SetBlendMode(int) override {}
  void SetFillColor(std::uint32_t) override {}
  void SetLineColor(std::uint32_t) override {}
  void NoFill() override {}
  void NoLine() override {}
  void SetLineWidth(double) override {}
  void SetStrokeWidths(double, double) override {}
  void SetLineCap(int) override {}
  void SetLineJoin(int) override {}
  void SetColorTable(int, const std::uint16_t*) override {}
  void SetLinearGradient(double, double, double, double, int) override {}
  void SetRadialGradient(double, double, double, int) override {}
  void SetRadialGradientFocus(double, double, double, double, double, int) override {}
  void DrawLine(double, double, double, double) override {}
  void DrawCurve(double, double, double, double, double, double, double, double) override {}
  void DrawArc(double, double, double, double, double, double) override {}
  void FillRectangle(double, double, double, double) override {}
  void FillRoundedRect(double, double, double, double, double) override {}
  void DrawEllipse(double, double, double, double) override {}
  bool HitTest(double, double, int) override { return false; }
};

// Global, because the factory below is a plain function pointer and its lambda cannot capture a
// local object.
PathRecorder recorder;

}  // namespace

TEST(Outline, RunsClockwiseWithoutEmptyLines) {
  // Makes the image get the recorder as its vector engine, and keeps the real factory to put it
  // back at the end. The other tests need that one.
  const auto create = std::exchange(VectorCreateInstance, [](void*) -> VectorRenderer* { return &recorder; });
  const Owned<TDIB> image = TDIB::CreateDIB(60, 40);
  AddFrameShapePath(Frame(BC_Rounded_Full), *image);
  // A quarter circle as a cubic curve has its control points about 0.55228 of the radius away from
  // its ends. With a radius of 10, that is 10 - 5.5228 = 4.47715 from the edge.
  constexpr double k = 4.47715, right = 40 - k, bottom = 20 - k;
  // The path starts at the left and goes over the top. The two curves at each end meet directly:
  // between them, the side is 20 - 2 * 10 = 0 high, and such a line must not be added.
  const decltype(recorder.Calls) expected = {{"move", {0, 10}},
                                             {"cubic", {0, k, k, 0, 10, 0}},
                                             {"line", {30, 0}},
                                             {"cubic", {right, 0, 40, k, 40, 10}},
                                             {"cubic", {40, bottom, right, 20, 30, 20}},
                                             {"line", {10, 20}},
                                             {"cubic", {k, 20, 0, bottom, 0, 10}},
                                             {"close", {}}};
  ASSERT_EQ(recorder.Calls.size(), expected.size());
  for (std::size_t i = 0; i < expected.size(); ++i) {
    EXPECT_EQ(recorder.Calls[i].first, expected[i].first);
    EXPECT_THAT(recorder.Calls[i].second, testing::Pointwise(testing::DoubleNear(1e-4), expected[i].second)) << i;
  }
  AddFrameShapePath(Frame(BC_Square), *image);
  EXPECT_EQ(recorder.Calls.size(), 5u) << "a plain rectangle";
  image->FreeVectorEngine();
  VectorCreateInstance = create;
}

TEST_F(DIBVector, AppliesTheOriginAndTheClipRectangle) {
  image_->OffsetOrigin(10, 5);
  // Counts from the moved origin, like the painting below.
  image_->SetClipRect({0, 0, 8, 8});
  VectorRenderer* renderer = image_->GetVectorEngine();
  renderer->SetFillColor(0xFF000000);
  // Scales by 2 and 3 about the point 2, 2 and then moves by 1, 0. The right edge 4 becomes 2 + 2
  // * 2 + 1 = 7, and the bottom 3 becomes 2 + 1 * 3 = 5.
  image_->VectorScaleAbout(2, 2, 2, 3, 1, 0);
  renderer->FillRectangle(2, 2, 4, 3);  // becomes 3, 2 to 7, 5
  // Ends the scaling, so the next rectangle is in plain coordinates. The clip rectangle leaves
  // just row 7 of it, from 0 to 7.
  image_->ResetVectorPath();
  renderer->FillRectangle(0, 7, 20, 20);
  // With the origin at 10, 5, the image of 60 x 40 reaches from -10 to 49 and from -5 to 34, so
  // this visits each pixel.
  for (int y = -5; y < 35; ++y) {
    for (int x = -10; x < 50; ++x) {
      const bool scaled = x >= 3 && x < 7 && y >= 2 && y < 5, strip = y == 7 && x >= 0 && x < 8;
      ASSERT_EQ(Alpha(x, y), scaled || strip ? 255 : 0) << x << ", " << y;
    }
  }
}

/// The pixels of a view come without a size. Only the clip rectangle limits the painting.
TEST_F(DIBVector, PaintsTheSameIntoBorrowedPixels) {
  InitQuickFonts();
  const auto paint = [](TDIB& image) {
    // Moves the origin while the clip rectangle is already set, which must stay at the same
    // pixels. The end of the function moves it back.
    image.OffsetOrigin(3, 4);
    image.FillRectGradient({0, 0, 50, 30}, 0xFF203040, 0xFF8090A0, 256);
    image.FillRoundRect({2, 2, 30, 20}, 5, 0xFFE0A030, 200);
    image.DrawLineAA(0xFFFFFFFF, 0, 1, 1, 40, 25, 1.5f, 0.8f);
    AddFrameShapePath(Frame(BC_Bean), image);
    image.GetVectorEngine()->SetFillColor(0x800000FF);
    image.GetVectorEngine()->DrawPath(VectorFillPath);
    Owned<TQuickFont> font(New<TQuickFont>());
    TRect rect = {0, 0, 50, 30};
    image.DrawTextRect(*font, u"Text", rect, TextHCenter | TextVCenter | TextClip, 0xFFFFFFFF);
    Owned<TDIB> picture = TDIB::CreateDIB(9, 9);
    picture->FillRectAlpha(picture->BoundsRect(), 0x80400000);
    // Here the image is the source, so reading from borrowed pixels is tested as well.
    picture->DrawDIBAlpha(image, 40, 20, picture->BoundsRect(), 256);
    image.OffsetOrigin(-3, -4);
  };
  constexpr TPixel untouched = 0x12345678;
  const TRect clip = {5, 6, 47, 31};
  std::vector<TPixel> pixels(60 * 40, untouched);
  // With these sizes, the image itself gives no limit to painting. The clip rectangle has to be
  // set before anything is painted, or it would run beyond the 60 x 40 pixels. The vector is
  // declared first and so outlives the image that uses its memory.
  const Owned<TDIB> borrowed = TDIB::CreateOnBits(pixels.data(), MaxInt, MaxInt, 60 * 4);
  borrowed->SetClipRect(clip);
  paint(*borrowed);
  // Both images need the same ground, because several of the shapes are blended with it.
  image_->FillRectAlpha(image_->BoundsRect(), untouched);
  paint(*image_);
  for (int y = 0; y < 40; ++y) {
    for (int x = 0; x < 60; ++x) {
      ASSERT_EQ(pixels[y * 60 + x], clip.Contains({x, y}) ? image_->GetPixel(x, y) : untouched) << x << ", " << y;
    }
  }
}

TEST_F(DIBVector, GradientTablesMeetAtTheirSplit) {
  VectorRenderer* renderer = image_->GetVectorEngine();
  // Reads one entry of the color table that was set last. The gradient is laid so that the center
  // of pixel 0, at 0.5, lies exactly as many units from its start as the index says: for 127, it
  // starts at -126.5. Setting it again does not change the table.
  const auto entry = [&](int index) {
    renderer->SetLinearGradient(0.5 - index, 0, 255.5 - index, 0, VectorFillPaint);
    renderer->FillRectangle(0, 0, 1, 1);
    return image_->GetPixel(0, 0);
  };
  image_->SetVectorGradient3(0xFF0000FF, 0xFF00FF00, 0xFFFF0000, 128, 0, 0, 0, VectorFillPaint);
  EXPECT_EQ(entry(0), 0xFFFF0000);
  // The first part of the table ends with the middle color and the second begins with it, so it
  // appears on both sides of the split.
  EXPECT_EQ(entry(127), 0xFF00FF00);
  EXPECT_EQ(entry(128), 0xFF00FF00);
  EXPECT_EQ(entry(255), 0xFF0000FF);
  image_->SetVectorAlphaGradient(0xFF804020, -64, 300, 0, 0, VectorFillPaint);
  // Each channel is shifted by the amount and kept within 0 to 255: 0x80 - 64 is 0x40, while 0x40
  // and 0x20 end at 0. At the other end, adding 300 makes all of them 255.
  EXPECT_EQ(entry(0), 0xFF000040);
  EXPECT_EQ(entry(255), 0xFFFFFFFF);
  image_->SetVectorAlphaGradientFrom(0xFF000000, 16, 128, 100, -1, VectorFillPaint);
  EXPECT_EQ(entry(0), 0xFF101010);
  // The first amount, 16 or 0x10, holds up to entry 100. From there it rises to 128 or 0x80 at the
  // end.
  EXPECT_EQ(entry(100), 0xFF101010);
  EXPECT_EQ(entry(255), 0xFF808080);
}
