/*
 * Checks fills, gradient ramps and cell strips against exact values, so that even a change in
 * rounding makes a test fail. The tests draw into small images in memory, whose pixels start at
 * zero, and read them back. Blending tests often compare just the blue byte, which is enough
 * because their colors are gray. Widths such as 5, 9 and 262 leave a remainder after groups of
 * four pixels, so the ends of rows are covered too.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "raster/DIB.h"
#include "raster/DIBmp.h"
#include "raster/Kernels.h"

namespace meshlo {
namespace {

constexpr TPixel White = 0xFFFFFFFF, Black = 0xFF000000;

int Blue(const TDIB& image, int x, int y) { return static_cast<int>(image.GetPixel(x, y) & 0xFF); }

TEST(Fill, RoundingOfBlendsDependsOnTheDepth) {
  // White over white should stay white, but 255 * 100 / 256 and 255 * 156 / 256 truncated
  // separately give 99 + 155 = 254. Truncating their sum once gives 255.
  for (const auto& [depth, expected] : {std::pair{24, 254}, std::pair{32, 255}}) {
    auto image = TDIB::CreateDIB(9, 2, depth);
    image->FillRectAlpha(image->BoundsRect(), White);
    image->FillRectAlpha(image->BoundsRect(), White, 100);
    for (int x = 0; x < 9; ++x) EXPECT_EQ(Blue(*image, x, 1), expected) << depth;
  }
}

TEST(Fill, FrameFillsOverlappingBandsTwice) {
  auto image = TDIB::CreateDIB(4, 4);
  // With a height of 4 and a thickness of 3, the top band covers rows 0 to 2 and the bottom band
  // rows 1 to 3. Rows 1 and 2 are blended twice: 0 becomes 127, then (127 + 255) / 2 = 191.
  image->FrameRectAlpha({0, 0, 4, 4}, White, 128, 3);
  for (const auto& [y, expected] : {std::pair{0, 127}, std::pair{1, 191}, std::pair{2, 191}, std::pair{3, 127}}) {
    EXPECT_EQ(Blue(*image, 0, y), expected);
  }
}

TEST(Fill, CoversPartialPixels) {
  auto image = TDIB::CreateDIB(20, 20);
  image->FillRectAlpha(image->BoundsRect(), Black);
  // Columns 10 and 12 are covered by 0.75, row 10 by 0.5 and row 13 by 0.25. Corners multiply
  // both: 0.75 * 0.5 * 255 is 95.6 before the intermediate roundings, which leave 93 on the left
  // and 94 on the right.
  image->FillRectF({10.25f, 10.5f, 12.75f, 13.25f}, White, 256);
  const int expected[][3] = {{11, 11, 255}, {10, 11, 190}, {12, 11, 191}, {11, 10, 126}, {11, 13, 63},
                             {10, 10, 93},  {12, 10, 94},  {10, 13, 46},  {12, 13, 47},  {13, 11, 0}};
  for (const auto& [x, y, blue] : expected) EXPECT_EQ(Blue(*image, x, y), blue) << x << "," << y;
}

TEST(Fill, DrawsNothingForAnEmptyRectangle) {
  auto image = TDIB::CreateDIB(20, 20);
  // Both edges lie inside the same pixel column, so the partial coverage of the left and right
  // edge must cancel out completely.
  image->FillRectF({10.5f, 10, 10.5f, 20}, White, 256);
  image->FillRectF({2, 5.5f, 8, 5.5f}, White, 256);
  for (int y = 0; y < 20; ++y) {
    for (int x = 0; x < 20; ++x) EXPECT_EQ(image->GetPixel(x, y), 0u);
  }
}

TEST(Fill, StaysInsideTheClipRectangleAfterMovingTheOrigin) {
  auto image = TDIB::CreateDIB(20, 20);
  image->OffsetOrigin(10, 5);
  EXPECT_EQ(image->ClipRect(), (TRect{-10, -5, 10, 15}));
  // The clip rectangle is relative to the moved origin, so it covers columns 10 to 12 and rows 5
  // to 7 of the image.
  image->SetClipRect({0, 0, 3, 3});
  // The width of this rectangle does not fit into an int. It has to be clipped before anything is
  // computed from its size.
  image->FillRectAlpha({-MaxInt, -MaxInt, MaxInt, MaxInt}, White);
  image->OffsetOrigin(-10, -5);
  image->ResetClipRect();
  int filled = 0;
  for (int y = 0; y < 20; ++y) {
    for (int x = 0; x < 20; ++x) filled += image->GetPixel(x, y) == White;
  }
  EXPECT_EQ(filled, 9);
  EXPECT_EQ(image->GetPixel(10, 5), White);
  EXPECT_EQ(image->GetPixel(12, 7), White);
}

TEST(Fill, PixelModesAddColorsOrSetOneChannel) {
  auto image = TDIB::CreateDIB(5, 1);
  image->FillRectAlpha(image->BoundsRect(), 0x00F0F0F0);
  image->SetDrawMode(TDIBPixelMode::pmAdd);
  // 0xF0 + 0x40 is 0x130, which must stop at 0xFF instead of carrying into the next channel.
  image->FillRectAlpha(image->BoundsRect(), 0x00404040);
  EXPECT_EQ(image->GetPixel(4, 0), 0x00FFFFFFu);
  image->SetDrawMode(TDIBPixelMode::pmChannel);
  // Channel 2 is the third byte from the bottom, red. The fill sets it to 0 and leaves green and
  // blue at 0xFF.
  image->PixelChannel = 2;
  image->FillRectAlpha(image->BoundsRect(), 0);
  EXPECT_EQ(image->GetPixel(4, 0), 0x0000FFFFu);
}

TEST(Fill, RowsBlendLikeSinglePixels) {
  constexpr int count = 257 + 5;  // every alpha, and a remainder that does not fill a vector
  std::uint16_t alphas[count];
  for (int i = 0; i < count; ++i) alphas[i] = static_cast<std::uint16_t>(i % 257);
  for (const auto& [mode, draw] :
       {std::pair{TDIBPixelMode::pmNormal, &BlendRowAlphas}, {TDIBPixelMode::pmAdd, &AddRowAlphas}}) {
    for (const TPixel color : {0xFF80C001u, 0x00FFFFFFu, 0x7F102030u}) {
      auto row = TDIB::CreateDIB(count, 1), pixels = TDIB::CreateDIB(count, 1);
      pixels->SetDrawMode(mode);
      for (int x = 0; x < count; ++x) {
        // The unsigned product wraps around and gives neighboring pixels very different values in
        // all four bytes.
        const TPixel old = static_cast<TPixel>(x) * 0x9E3779B1;
        row->SetPixel(x, 0, old);
        // Copies the bytes directly, so the starting value does not depend on the draw mode set
        // above.
        std::memcpy(pixels->PixelAddress(x, 0), &old, sizeof old);
        pixels->BlendPixel(x, 0, color, alphas[x]);
      }
      draw(PixelsAt(row->PixelAddress(0, 0)), count, color, alphas);
      for (int x = 0; x < count; ++x) ASSERT_EQ(row->GetPixel(x, 0), pixels->GetPixel(x, 0)) << x;
    }
  }
}

TEST(Gradient, RampsAreExact) {
  struct Case {
    float Curve;
    int Flags;
    int Expected[5];
  };
  // The curve 0.5 lies halfway between t and t cubed: at t = 0.5 that is (0.5 + 0.125) / 2 =
  // 0.3125, or 10200 of 32640. A negative curve is the mirror image: 32640 - 19125 = 13515.
  const Case cases[] = {{0, 0, {0, 8160, 16320, 24480, 32640}},
                        {0.5f, 0, {0, 4335, 10200, 19125, 32640}},
                        {-0.5f, 0, {0, 13515, 22440, 28305, 32640}},
                        {0.25f, RampExponential, {0, 5395, 12323, 21218, 32640}},
                        {0, RampEased, {0, 6248, 18360, 28688, 32640}}};
  const float start[4] = {}, difference[4] = {32640, 32640, 32640, 32640};
  for (const Case& c : cases) {
    std::uint16_t table[5][4];
    BuildGradientRamp(table, 5, start, difference, c.Curve, c.Flags);
    for (int i = 0; i < 5; ++i) EXPECT_EQ(table[i][2], c.Expected[i]) << c.Curve << " " << i;
  }
}

TEST(Strip, CellsCoverTheWidth) {
  struct Case {
    int Width, Count;
    int Lefts[3];
    int CellWidth, Cells;
  };
  // A positive value is a number of cells, a negative one a cell width. For 100 / 3, left edges
  // and width are rounded up, so the last cell spans 67 to 101 and ends one pixel outside the
  // image.
  const Case cases[] = {{100, 3, {0, 34, 67}, 34, 3}, {99, 3, {0, 33, 66}, 33, 3}, {100, -20, {0, 20, 40}, 20, 5}};
  for (const Case& c : cases) {
    Owned<TDIBmp> strip(New<TDIBmp>());
    strip->SetSize(c.Width, 10, 32);
    strip->SetCellCountOrWidth(c.Count);
    EXPECT_EQ(strip->GetCellCount(), c.Cells);
    for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(strip->GetCellRect(i).Left, c.Lefts[i]);
      EXPECT_EQ(strip->GetCellRect(i).Width(), c.CellWidth);
      // This rectangle holds the width and height of the cell in its last two fields, not its
      // right and bottom edges.
      EXPECT_EQ(strip->GetCellPosAndSize(i), (TRect{c.Lefts[i], 0, c.CellWidth, strip->GetHeight()}));
    }
  }
}

TEST(Strip, LastCellEndsWithTheImage) {
  Owned<TDIBmp> strip(New<TDIBmp>());
  strip->SetSize(100, 1, 32);
  strip->SetCellCountOrWidth(3);
  strip->FillRectAlpha(strip->BoundsRect(), White);
  auto target = TDIB::CreateDIB(40, 1);
  // The cell is 34 pixels wide, but the image has only 33 from column 67 on. Target column 33 must
  // therefore stay untouched.
  strip->DrawDIB(*target, 0, 0, strip->GetCellRect(2));
  EXPECT_EQ(target->GetPixel(32, 0), White);
  EXPECT_EQ(target->GetPixel(33, 0), 0u);
}

}  // namespace
}  // namespace meshlo
