/*
 * Exercises images as objects and as drawing surfaces: sharing pixels between them, converting
 * depths, resizing, filters, antialiased shapes, waveforms and color arithmetic. Sharing deserves
 * most care, since assigned images see each other's pixels until one of them gets a new size,
 * while clip rectangles and color tables belong to one image. Most expected values follow from
 * integer arithmetic that rounds down. Shapes are also drawn with absurd sizes, where only the
 * clip rectangle counts.
 */
#include <gtest/gtest.h>

#include "bindings/SignalLibrary.h"
#include "raster/Bitmap.h"
#include "raster/Color.h"
#include "raster/DIBmp.h"
#include "raster/ScratchImages.h"
#include "raster/WaveSpan.h"

namespace meshlo {
namespace {

constexpr TPixel White = 0xFFFFFFFF;

class Image : public testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_TRUE(StartSignalLibrary()); }
};

TEST_F(Image, AssignedImagesShareDrawingsButNotSizes) {
  auto a = TDIB::CreateDIB(4, 4);
  Owned<TDIB> b(New<TDIB>());
  b->Assign(a.get());
  // Both images use the same pixels after the assignment, so a pixel set in one appears in the
  // other.
  a->SetPixel(1, 1, White);
  EXPECT_EQ(b->GetPixel(1, 1), White);
  b->SetClipRect({1, 1, 3, 3});
  // Assigning pixels that are already shared changes nothing, and the clip rectangle survives. A
  // real change of pixels could leave it outside the new image.
  b->Assign(a.get());
  EXPECT_EQ(b->ClipRect(), (TRect{1, 1, 3, 3})) << "b already had these pixels";
  // A new size gives `b` its own pixels. Resizing the shared ones would change `a` as well.
  b->SetSize(2, 2, 32);
  EXPECT_EQ(a->GetWidth(), 4);
  EXPECT_EQ(a->GetPixel(1, 1), White);
  a->SetSize(0, 10, 32);
  EXPECT_TRUE(a->GetEmpty());
}

TEST_F(Image, CanvasDrawsOnlyOnItsOwnImage) {
  auto a = TDIB::CreateDIB(4, 4);
  Owned<TDIB> b(New<TDIB>());
  // The canvas is requested before the assignment. Although images normally share later drawings,
  // those made through this canvas must not reach `b`.
  TCanvas* canvas = a->GetCanvas();
  b->Assign(a.get());
  // Canvas colors have red in the lowest byte, pixels have it in the third. The canvas also leaves
  // an alpha of 255 behind.
  canvas->Pen()->SetColor(0x0000FF);
  canvas->MoveTo(0, 1);
  canvas->LineTo(4, 1);
  EXPECT_EQ(a->GetPixel(2, 1), 0xFFFF0000u);
  EXPECT_EQ(b->GetPixel(2, 1), 0u);
  // Pixels must outlive the device context that was used to draw them.
  a->DropDeviceContext();
  EXPECT_EQ(a->GetPixel(2, 1), 0xFFFF0000u);
}

TEST_F(Image, CopiesThePixelsOfABitmap) {
  Owned<TBitmap> bitmap(New<TBitmap>());
  bitmap->SetSize(3, 2);
  bitmap->GetCanvas()->SetPixel(2, 1, 0x0000FF);
  Owned<TDIB> image(New<TDIB>());
  image->Assign(bitmap.get());
  EXPECT_EQ(image->GetWidth(), 3);
  EXPECT_EQ(image->GetPixel(2, 1), 0xFFFF0000u);
}

TEST_F(Image, IndexedImagesKeepTheirColors) {
  Owned<TDIB> image(New<TDIB>());
  TPixel colors[256] = {};
  colors[7] = 0x123456;
  image->SetColorTable(colors);
  image->SetSize(2, 1, 8);
  image->ScanLine(0)[1] = 7;
  Owned<TDIB> other(New<TDIB>());
  other->Assign(image.get());
  colors[7] = 0x654321;
  // Both images share the index 7, but each has its own color table. Changing the table of `other`
  // must not recolor `image`.
  other->SetColorTable(colors);
  EXPECT_EQ(image->ColorTable()[7], 0x123456u);
  for (const auto& [indexed, color] : {std::pair{image.get(), 0x123456u}, std::pair{other.get(), 0x654321u}}) {
    EXPECT_EQ(indexed->ColorTable().size(), 256u);
    // The conversion replaces each index by its color, after which the table has no use and is
    // dropped.
    indexed->SetBitDepth(24);
    EXPECT_EQ(indexed->GetPixel(1, 0), color);
    EXPECT_TRUE(indexed->ColorTable().empty());
  }
}

TEST_F(Image, PropertiesRestoreStrips) {
  Owned<TDIBmp> strip(New<TDIBmp>()), copy(New<TDIBmp>());
  strip->SetSize(6, 2, 32);
  strip->SetCellCountOrWidth(3);
  strip->DrawMode = TDIBmpDrawMode::dmAlphaBlend;
  strip->SetPixel(5, 1, 0x80112233);
  int properties = 0;
  ForEachProperty(TDIBmp::Info, [&](const Property& property) {
    // Copies each property as a value from one strip to the other, the way stored objects are
    // restored. The pixels travel in the property "DIB".
    property.Set(*copy, property.Get(*strip));
    ++properties;
  });
  EXPECT_EQ(properties, 3);
  EXPECT_EQ(copy->GetCellCount(), 3);
  EXPECT_EQ(copy->DrawMode, TDIBmpDrawMode::dmAlphaBlend);
  EXPECT_EQ(copy->GetPixel(5, 1), 0x80112233u);
  // Three bytes are no valid image. The exception has to come before the old pixels are replaced.
  EXPECT_THROW(FindProperty(TDIB::Info, "DIB")->Set(*copy, std::vector(3, std::byte{1})), EInvalidGraphic);
  EXPECT_EQ(copy->GetPixel(5, 1), 0x80112233u);
}

TEST_F(Image, BlendsRoundDown) {
  auto image = TDIB::CreateDIB(3, 1, 24);
  struct Case {
    TPixel Old, Color;
    int Alpha;
    TPixel Result;
  };
  // Old and new color are weighted by 256 - alpha and alpha: (200 * 255 + 100 * 1) / 256 = 199.6
  // becomes 199. An alpha of 256 replaces the old color entirely.
  for (const Case& c : {Case{100, 0, 128, 50}, Case{0, 255, 128, 127}, Case{200, 100, 1, 199}, Case{7, 9, 256, 9}}) {
    image->SetPixel(1, 0, c.Old);
    image->BlendPixel(1, 0, c.Color, c.Alpha);
    EXPECT_EQ(image->GetPixel(1, 0), c.Result);
    // Pixels have 3 bytes here, so writing 4 would spill into the next pixel.
    EXPECT_EQ(image->GetPixel(2, 0), 0u);
  }
}

TEST_F(Image, DrawsPremultipliedPixelsOverOthers) {
  auto source = TDIB::CreateDIB(5, 1), target = TDIB::CreateDIB(5, 1);
  source->FillRectAlpha(source->BoundsRect(), 0x80800000);
  struct Case {
    int Alpha;
    TPixel Result;
  };
  // At 256, blue keeps 255 - 128 = 127. At 128 the source is halved to 0x40 first, so blue keeps
  // 255 - 64 = 191. At -256 the target ends up equal to the source, with nothing of the old blue
  // left.
  for (const Case& c : {Case{0, 0xFF0000FF}, Case{256, 0xFF80007F}, Case{128, 0xFF4000BF}, Case{-256, 0x80800000}}) {
    target->FillRectAlpha(target->BoundsRect(), 0xFF0000FF);
    source->DrawDIBAlpha(*target, 0, 0, source->BoundsRect(), c.Alpha);
    for (int x = 0; x < 5; ++x) EXPECT_EQ(target->GetPixel(x, 0), c.Result) << c.Alpha;
  }
}

TEST_F(Image, CopiesBetweenDepths) {
  auto deep = TDIB::CreateDIB(2, 1), flat = TDIB::CreateDIB(2, 1, 24);
  flat->SetPixel(1, 0, 0x123456);
  flat->DrawDIB(*deep, 0, 0, flat->BoundsRect());
  // A 24-bit pixel has no alpha, so the copy becomes opaque.
  EXPECT_EQ(deep->GetPixel(1, 0), 0xFF123456u);
  deep->SetPixel(0, 0, 0x80ABCDEF);
  // The color is copied as it is, and only the alpha is lost. It is not multiplied by the alpha of
  // 0x80.
  deep->CopyDIBAlpha(*flat, 0, 0, deep->BoundsRect(), 255);
  EXPECT_EQ(flat->GetPixel(0, 0), 0xABCDEFu);
  EXPECT_EQ(deep->GetPixel(0, 0), 0x80ABCDEFu);
}

TEST_F(Image, CopiesRowsThatEndInsideAByte) {
  // Nine pixels of one bit need two bytes. Dividing 9 by 8 without rounding up would lose the last
  // pixel.
  auto image = TDIB::CreateDIB(9, 1, 1);
  image->ScanLine(0)[1] = 0x80;  // the ninth pixel
  EXPECT_EQ(TDIB::CreateCopy(*image)->ScanLine(0)[1], 0x80);
}

TEST_F(Image, TrimsEmptyRowsAndColumns) {
  auto image = TDIB::CreateDIB(20, 20);
  // This pixel has an alpha of 0 but is not empty, because its blue is 1. Trimming must look at
  // all four bytes.
  image->SetPixel(5, 7, 0x00000001);
  image->TrimTransparentBorders();
  EXPECT_EQ(image->GetWidth(), 1);
  EXPECT_EQ(image->GetHeight(), 1);
  EXPECT_EQ(image->TrimOffset, (TPoint{5, 7}));
}

TEST_F(Image, ResizesItsCanvasOnEachSide) {
  auto image = TDIB::CreateDIB(3, 2);
  image->SetPixel(0, 0, 0xFF000001);
  image->SetPixel(2, 1, 0xFF000002);
  // The rectangle holds the pixels to add on the left, top, right and bottom: 1 + 3 + 3 = 7
  // columns and 2 + 2 + 4 = 8 rows. The new corners repeat the old corner pixels.
  image->ResizeCanvas({1, 2, 3, 4}, 1, 0);
  EXPECT_EQ(image->GetWidth(), 7);
  EXPECT_EQ(image->GetHeight(), 8);
  EXPECT_EQ(image->GetPixel(0, 0), 0xFF000001u);
  EXPECT_EQ(image->GetPixel(6, 7), 0xFF000002u);
  // Negative values cut the same borders off again.
  image->ResizeCanvas({-1, -2, -3, -4}, 0, 0);
  EXPECT_EQ(image->GetPixel(0, 0), 0xFF000001u);
  EXPECT_EQ(image->GetPixel(2, 1), 0xFF000002u);
}

TEST_F(Image, ShadowEnlargesTheImageByItsRadius) {
  auto image = TDIB::CreateDIB(10, 10);
  image->FillRectAlpha(image->BoundsRect(), White);
  image->AddShadow(2, 8, 1, 1);
  // A radius of 2 adds two pixels on each side: 10 + 2 * 2 = 14.
  EXPECT_EQ(image->GetWidth(), 14);
  EXPECT_EQ(image->GetHeight(), 14);
  EXPECT_EQ(image->GetPixel(5, 5), White);
  const TPixel shadow = image->GetPixel(11, 7);
  EXPECT_GT(shadow >> 24, 0u);
  EXPECT_EQ(shadow & 0xFFFFFF, 0u);
}

TEST_F(Image, ScalesCellsSeparately) {
  Owned<TDIBmp> strip(New<TDIBmp>());
  strip->SetSize(32, 16, 32);
  strip->SetCellCountOrWidth(-16);
  strip->FillRectAlpha({0, 0, 16, 16}, 0xFFFF0000);
  strip->FillRectAlpha({16, 0, 32, 16}, 0xFF0000FF);
  strip->ScaleImageUniform(0, 1.5);
  EXPECT_EQ(strip->CellCountOrWidth(), -24);
  EXPECT_EQ(strip->GetWidth(), 48);
  // Columns 23 and 24 lie on both sides of the border between two cells. Scaling the strip as one
  // image would mix red and blue here.
  EXPECT_EQ(strip->GetPixel(23, 12), 0xFFFF0000u);
  EXPECT_EQ(strip->GetPixel(24, 12), 0xFF0000FFu);

  auto image = TDIB::CreateDIB(10, 6);
  image->SetPPI(192);
  EXPECT_EQ(image->GetWidth(), 20);
  // Values below 96 are raised to 96, so the image returns to its first size and not to about half
  // of it.
  image->SetPPI(50);
  EXPECT_EQ(image->PPI, 96);
  EXPECT_EQ(image->GetHeight(), 6);
}

TEST_F(Image, FiltersPixelsInPlace) {
  auto image = TDIB::CreateDIB(1, 1);
  image->SetPixel(0, 0, 0x80640000);
  image->UnpremultiplyRect(image->BoundsRect());
  // 0x64 is 100, and 100 * 255 / 128 = 199 or 0xC7. Adding -0x20 afterwards changes alpha too, and
  // channels at 0 stay there.
  EXPECT_EQ(image->GetPixel(0, 0), 0x80C70000u);
  image->AddRect(image->BoundsRect(), -0x20);
  EXPECT_EQ(image->GetPixel(0, 0), 0x60A70000u);
  image->SetPixel(0, 0, 0xFFFF0000);
  image->GrayscaleRect(image->BoundsRect());
  EXPECT_EQ(image->GetPixel(0, 0), 0xFF4C4C4Cu);
}

TEST_F(Image, ReusesScratchImages) {
  TDIB* large = AcquireScratchDIB(100, 100);
  ReleaseScratchDIB(large);
  TDIB* small = AcquireScratchDIB(50, 50);
  // A released image is used again even for a smaller request. It keeps its size of 100, so
  // callers must go by the clip rectangle and not by the width.
  EXPECT_EQ(small, large);
  EXPECT_EQ(small->GetWidth(), 100);
  EXPECT_EQ(small->ClipRect(), (TRect{0, 0, 50, 50}));
  TDIB* other = AcquireScratchDIB(10, 10);
  // `small` is still in use and must not be handed out twice.
  EXPECT_NE(other, small);
  ReleaseScratchDIB(small);
  ReleaseScratchDIB(other);
  FreeUnusedScratchDIBs();
}

TEST_F(Image, DiscEdgesAreAntiAliased) {
  auto image = TDIB::CreateDIB(21, 21);
  image->FillCircleAA(White, 10, 10, 0, 3, 1);
  EXPECT_EQ(image->GetPixel(13, 10), 0u);
  EXPECT_EQ(image->GetPixel(12, 10) & 0xFF, 255u * 213 / 256);
  EXPECT_EQ(image->GetPixel(10, 10), White);
  // The center lies on the middle of pixel 10, so columns x and 20 - x must match exactly.
  for (int y = 0; y < 21; ++y) {
    for (int x = 0; x < 21; ++x) ASSERT_EQ(image->GetPixel(x, y), image->GetPixel(20 - x, y)) << x << "," << y;
  }
}

TEST_F(Image, ShapesOfAnySizeStayInsideTheClipRectangle) {
  auto image = TDIB::CreateDIB(20, 20);
  const TRect clip = {5, 5, 15, 15};
  image->SetClipRect(clip);
  // Converting an infinite, huge or undefined float to an int has no defined result in C++. Each
  // shape therefore has to limit its bounds before it turns them into pixel positions.
  const float sizes[] = {
      -1, 0, 0.3f, 1, 7, 1e9f, std::numeric_limits<float>::infinity(), std::numeric_limits<float>::quiet_NaN()};
  for (const float a : sizes) {
    for (const float b : sizes) {
      image->FillCircleAA(White, 10, 10, a, b, 1);
      image->FillGlowCircleAA(White, 10, 10, a, b, 1, a);
      image->FillSoftCircleAA(White, 10, 10, a, b, 1, true);
      image->FillEllipseAA(White, 10, 10, a, b, 1, b);
      image->DrawRadialShapeAA(White, 3, 0, 10, 10, a, b, 1, a, b, 1, a);
      image->DrawLineAA(White, 0, a, b, b, a, b, 1);
      image->FillRectF({a, b, b, a}, White, 256);
      image->DrawWaveSpanAA(7, White, 0, 256, a, b, a, b);
    }
  }
  image->ResetClipRect();
  for (int y = 0; y < 20; ++y) {
    for (int x = 0; x < 20; ++x) {
      ASSERT_TRUE(clip.Contains({x, y}) || image->GetPixel(x, y) == 0) << x << "," << y;
    }
  }
}

TEST_F(Image, ThinWaveSpansHaveNoNegativeHeight) {
  TWaveSpan span;
  // The lower bound passed here is above the upper one. Both ends then meet in the middle, at
  // 10.1, instead of forming a span of negative height.
  UpdateWaveSpan(span, 0, WaveSpanFirst, 10.2f, 10);
  EXPECT_NEAR(span.Low, 10.1, 1e-5);
  EXPECT_NEAR(span.High, 10.1, 1e-5);
  UpdateWaveSpan(span, 3, WaveSpanApart, 5, 6);
  EXPECT_EQ(span.Low, 4.75f);
  EXPECT_EQ(span.High, 6.25f);
}

TEST_F(Image, FaintWaveformsHaveFineSteps) {
  // With an alpha of 100, the middle of the column is blended by 100 / 256 and its first row by 100 / 768. That is 99.6
  // and 33.2 of 255.
  const std::pair<int, int> rows[] = {{4, 33}, {6, 99}, {3, 0}};
  auto image = TDIB::CreateDIB(1, 12);
  image->DrawWaveSpanAA(0, White, 0, 100, 4, 6, 8, 10);
  // The factor repeats the value in all four bytes, because white is blended over a transparent
  // image and its alpha grows with its color.
  for (const auto& [y, expected] : rows) EXPECT_EQ(image->GetPixel(0, y), expected * 0x01010101u) << y;
}

TEST(Color, ShadesAreExact) {
  EXPECT_EQ(ColorAddBrightness(0x00FF8000, 100), 0x00FFE464u);
  EXPECT_EQ(ColorScaleRGB(0x80FFFFFF, 128), 0x807F7F7Fu);
  EXPECT_EQ(ColorScaleARGB(0x80FFFFFF, 128), 0x407F7F7Fu);
  EXPECT_EQ(ColorLuma(0xFFFFFF), 255);
  // These colors have red in the lowest byte, and red contributes 0.299 * 255 = 76.
  EXPECT_EQ(ColorLuma(0x0000FF), 76);
  // The second argument is the lightness and the third the saturation. In the opposite order, a
  // lightness of 1 would give white.
  EXPECT_EQ(HSLToColor(0, 0.5f, 1), 0xFFu);
  EXPECT_EQ(ContrastColor(0xFFFFFF, true), 0x4D4D4Du);
  EXPECT_EQ(ContrastColor(0, true), 0xB2B2B2u);
  // Whole turns in either direction must give the same red as a hue of 0.
  for (const float hue : {360.f, -360.f, 720.f}) {
    float r, g, b;
    HSVToRGBFloat(r, g, b, hue, 1, 1);
    EXPECT_EQ(std::tuple(r, g, b), std::tuple(1.f, 0.f, 0.f)) << hue;
  }
}

}  // namespace
}  // namespace meshlo
