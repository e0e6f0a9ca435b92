/*
 * Checks bitmaps, canvases, pictures, icons and image lists by drawing small images and reading
 * single pixels back. Filled supplies the input images, and CursorFile and ImageListFile write
 * complete files byte by byte, so the expected values follow from numbers visible here. The last
 * test damages such files at random and requires that loading either works or throws an Exception.
 */
#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "raster/Icon.h"
#include "raster/Picture.h"
#include "support/TemporaryFolder.h"
#include "window/ImageList.h"

namespace meshlo {
namespace {

// A TColor has red in its lowest byte, unlike the pixels in the cursor file, where red is
// 0x00FF0000.
constexpr TColor Red = 0x0000FF, Green = 0x00FF00, Black = 0, White = 0xFFFFFF;

Owned<TBitmap> Filled(int width, int height, TColor color) {
  Owned<TBitmap> bitmap(New<TBitmap>());
  bitmap->SetSize(width, height);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) bitmap->GetCanvas()->SetPixel(x, y, color);
  }
  return bitmap;
}

// Writes 16 bytes, which CursorFile relies on for its offsets. The hot spot is one little-endian
// number, so 3 comes first in the file.
void PutIconEntry(TStream& stream, int size, int colors, std::uint32_t offset) {
  for (const int value : {size, size, colors, 0}) stream.Put(static_cast<std::uint8_t>(value));
  stream.Put(std::uint32_t{0x00050003});  // hot spot 3, 5
  stream.Put(std::uint32_t{0});
  stream.Put(offset);
}

/// A cursor file with a missing entry, and with a red 2 x 2 image whose upper left pixel is masked.
TMemoryStream CursorFile() {
  TMemoryStream file;
  for (const int value : {0, 2, 2}) file.Put(static_cast<std::uint16_t>(value));
  // The offset lies far beyond the end of the file, so the loader has to pass over this entry and
  // use the next.
  PutIconEntry(file, 16, 0, 0xFFFFFFFF);
  // The image follows the 6-byte header and two entries: 6 + 2 * 16 = 38.
  PutIconEntry(file, 2, 16, 6 + 2 * 16);
  // The height is 4 for a 2 x 2 image because the color rows and the mask rows are counted
  // together.
  for (const std::uint32_t value : {40, 2, 4, 0x00200001, 0, 0, 0, 0, 0, 0}) file.Put(value);
  for (int pixel = 0; pixel < 4; ++pixel) file.Put(std::uint32_t{0x00FF0000});
  // Mask rows are stored from the bottom up, 4 bytes each. The second one is the upper row, and
  // 0x80 is its leftmost pixel.
  file.Put(std::uint32_t{0});
  file.Put(std::uint32_t{0x80});
  file.SetPosition(0);
  return file;
}

TMemoryStream ImageListFile() {
  TMemoryStream file;
  for (const int value : {19529, 0x0101, 3, 3, 4, 2, 2, 0, 0, 1, 0, 0, 0, 0})
    file.Put(static_cast<std::uint16_t>(value));
  // The images and then their mask, each a strip with room for 8 / 2 = 4 images, although the list
  // reports 3.
  Filled(8, 2, Green)->SaveToStream(file);
  Filled(8, 2, Black)->SaveToStream(file);
  file.SetPosition(0);
  return file;
}

TEST(Bitmap, KeepsItsPixelsWhenSizeAndFormatChange) {
  Owned<TBitmap> bitmap = Filled(4, 4, Red), other(New<TBitmap>());
  bitmap->GetCanvas()->SetPixel(2, 1, Black);
  bitmap->SetTransparent(true);  // the color at the bottom left becomes transparent
  other->Assign(bitmap.get());
  // Writes directly into the pixels after other was assigned, so other must have its own by now
  // and still show red.
  bitmap->ScanLine(0)[0] = 0x80;
  EXPECT_EQ(bitmap->GetTransparentColor(), Red);
  EXPECT_EQ(other->GetCanvas()->GetPixel(0, 0), Red);
  bitmap->SetPixelFormat(TPixelFormat::pfRGB24);
  bitmap->SetSize(3, 6);
  EXPECT_EQ(bitmap->GetCanvas()->GetPixel(0, 0), 0x80);
  EXPECT_EQ(bitmap->GetCanvas()->GetPixel(1, 3), Red);
  EXPECT_EQ(bitmap->GetCanvas()->GetPixel(1, 5), Red) << "the background, which is still transparent";
  EXPECT_THROW(bitmap->SetHeight(MaxInt), EOutOfResources);
  // The height is 6, so the last valid row is 5.
  EXPECT_THROW(bitmap->ScanLine(6), EInvalidGraphicOperation);
}

TEST(Bitmap, DoesNotChangeCopiesThatShareItsPixels) {
  Owned<TBitmap> original = Filled(4, 4, Red), copy(New<TBitmap>()), green = Filled(4, 4, Green);
  original->GetCanvas()->ClearRect({0, 0, 1, 1});  // the canvas is in use now
  copy->Assign(original.get());
  // The canvas passed as argument receives the pixels here: original turns green, while copy,
  // which was assigned earlier, has to stay red.
  green->GetCanvas()->CopyRect({0, 0, 4, 4}, *original->GetCanvas(), {0, 0, 4, 4});
  EXPECT_EQ(original->GetCanvas()->GetPixel(2, 2), Green);
  EXPECT_EQ(copy->GetCanvas()->GetPixel(2, 2), Red);
}

TEST(Canvas, LinesCoverWholePixelsWithoutTheirEndPoint) {
  const auto row = [](int from, int to, TPenStyle style) {
    Owned<TBitmap> paper = Filled(6, 3, White);
    TBitmapCanvas& canvas = *paper->GetCanvas();
    canvas.Pen()->SetColor(Red);
    canvas.Pen()->SetStyle(style);
    canvas.Brush()->SetColor(Green);
    // Marks column 5 with the brush color, which shows that the pen style does not affect frames.
    canvas.FrameRect({5, 0, 6, 3});
    canvas.MoveTo(from, 1);
    canvas.LineTo(to, 1);
    std::string pixels;
    for (int x = 0; x < 6; ++x) {
      const TColor color = canvas.GetPixel(x, 1);
      pixels += color == Red ? 'r' : color == Green ? 'g' : color == White ? '.' : '?';
    }
    return pixels;
  };
  // From 1 to 4 covers pixels 1, 2 and 3. The reverse covers 4, 3 and 2, so the end point is left
  // out in either direction.
  EXPECT_EQ(row(1, 4, TPenStyle::psSolid), ".rrr.g");
  EXPECT_EQ(row(4, 1, TPenStyle::psSolid), "..rrrg");
  EXPECT_EQ(row(1, 4, TPenStyle::psClear), ".....g");
}

TEST(Picture, StoresItsGraphicWithTheClassName) {
  Owned<TPicture> picture(New<TPicture>()), copy(New<TPicture>());
  // The temporary bitmap is gone after this statement, so the picture must keep a copy of its own.
  picture->SetGraphic(Filled(3, 2, Red).get());
  TMemoryStream data;
  picture->WriteData(data);
  data.SetPosition(0);
  copy->ReadData(data);
  ASSERT_TRUE(copy->Graphic());
  EXPECT_TRUE(copy->Graphic()->Equals(picture->Graphic()));
  const TemporaryFolder folder;
  copy->Graphic()->SaveToFile(folder.File(u"a.BMP"));
  picture->SetGraphic(nullptr);
  picture->LoadFromFile(folder.File(u"a.BMP"));
  EXPECT_TRUE(copy->Graphic()->Equals(picture->Graphic()));
  EXPECT_THROW(picture->LoadFromFile(u"a.xyz"), EInvalidGraphic);
  EXPECT_TRUE(picture->Graphic()) << "the old graphic is kept";
}

TEST(Icon, LoadsTheImageWithTheMostColorsAndItsMask) {
  Owned<TIcon> icon(New<TIcon>());
  TMemoryStream file = CursorFile();
  icon->LoadFromStream(file);
  EXPECT_EQ(icon->GetWidth(), 2);
  EXPECT_EQ(icon->HotSpotX, 3);
  EXPECT_EQ(icon->HotSpotY, 5);
  Owned<TBitmap> paper = Filled(2, 2, Green);
  paper->GetCanvas()->Draw(0, 0, icon.get());
  // The masked pixel lets the green paper show through, while its neighbor is drawn in red.
  EXPECT_EQ(paper->GetCanvas()->GetPixel(0, 0), Green);
  EXPECT_EQ(paper->GetCanvas()->GetPixel(1, 0), Red);
  EXPECT_THROW(icon->SetWidth(16), EInvalidGraphicOperation);
  Owned<TIcon> other(New<TIcon>());
  other->Assign(icon.get());
  EXPECT_TRUE(icon->Equals(other.get()));
  // Changes the assigned icon alone. The two must differ afterwards, so they cannot share pixels
  // for good.
  other->Bitmap().GetCanvas()->SetPixel(1, 1, Green);
  EXPECT_FALSE(icon->Equals(other.get()));
  const TemporaryFolder folder;
  const String saved = folder.File(u"a.bmp");
  paper->SaveToFile(saved);
  // The extension asks for a bitmap, which an icon cannot write. The refusal has to come before
  // the existing file is opened for writing.
  EXPECT_THROW(icon->SaveToFile(saved), EInvalidGraphicOperation);
  EXPECT_NO_THROW(paper->LoadFromFile(saved)) << "the existing file is kept";
}

TEST(ImageList, StoresImagesInRowsAndDrawsThem) {
  Owned<TCustomImageList> list(New<TCustomImageList>(nullptr));
  Owned<TBitmap> images = Filled(64, 16, Red), mask = Filled(64, 16, Black);
  // Each strip holds four 16 x 16 images, so x = 17 is pixel (1, 0) of image 1.
  mask->GetCanvas()->SetPixel(17, 0, White);
  EXPECT_EQ(list->Add(images.get(), mask.get()), 0);
  for (int i = 0; i < 4; ++i) list->Add(images.get(), nullptr);
  EXPECT_EQ(list->GetCount(), 20);
  // Five strips make 20 images in rows of four. Image 19 is in row 4, column 3: left 3 * 16 = 48,
  // top 4 * 16 = 64.
  EXPECT_EQ(list->GetImageRect(19), (TRect{48, 64, 64, 80}));
  // A width of 20 is not a multiple of 16.
  EXPECT_THROW(list->Add(Filled(20, 16, Red).get(), nullptr), EInvalidOperation);

  const auto drawn = [&](int index, bool enabled, TImageType type) {
    Owned<TBitmap> paper = Filled(16, 16, Green);
    list->Draw(*paper->GetCanvas(), 0, 0, index, TDrawingStyle::dsNormal, type, enabled);
    return std::pair(paper->GetCanvas()->GetPixel(1, 0), paper->GetCanvas()->GetPixel(2, 0));
  };
  EXPECT_EQ(drawn(1, true, TImageType::itImage), std::pair(Green, Red));
  // A disabled image is mixed half and half with the paper: red over green gives 128 in both
  // channels.
  EXPECT_EQ(drawn(1, false, TImageType::itImage), std::pair(Green, RGB(128, 128, 0)));
  EXPECT_EQ(drawn(1, true, TImageType::itMask), std::pair(White, Black));
  EXPECT_FALSE(list->GetBitmap(20, images.get()));

  Owned<TImageList> wide(New<TImageList>(nullptr));
  EXPECT_EQ(wide->DragCursor, -1);
  wide->AllocBy = 7;  // the same images in longer rows
  wide->Add(images.get(), mask.get());
  for (int i = 0; i < 4; ++i) wide->Add(images.get(), nullptr);
  // Equality goes by the images and not by their arrangement in rows.
  EXPECT_TRUE(list->Equal(wide.get()));
  wide->PutImages(18, Filled(16, 16, Green).get(), nullptr);
  EXPECT_FALSE(list->Equal(wide.get()));

  TMemoryStream file = ImageListFile();
  list->ReadData(file);
  EXPECT_EQ(list->GetCount(), 3);
  EXPECT_EQ(list->Width(), 2);
  EXPECT_TRUE(list->GetBitmap(2, images.get()));
  EXPECT_EQ(images->GetCanvas()->GetPixel(1, 1), Green);
}

TEST(Images, DamagedFilesAreRejectedOrPartlyRead) {
  TMemoryStream bmp;
  Owned<TBitmap> gray = Filled(9, 5, Red);
  gray->SetMonochrome(true);
  gray->SaveToStream(bmp);
  struct Case {
    std::vector<std::byte> File;
    std::function<void(TStream&, TCanvas&)> Load;
  };
  const auto graphic = [](TGraphic* made, TStream& stream, TCanvas& canvas) {
    // Takes ownership first, so the object is also freed when loading throws.
    const Owned<TGraphic> owner(made);
    made->LoadFromStream(stream);
    // Starts outside the paper, so drawing has to clip as well.
    canvas.Draw(-1, -1, made);
  };
  const auto bytes = [](TMemoryStream stream) { return std::vector(stream.Bytes().begin(), stream.Bytes().end()); };
  const Case cases[] = {
      {bytes(std::move(bmp)), [&](TStream& s, TCanvas& canvas) { graphic(New<TBitmap>(), s, canvas); }},
      {bytes(CursorFile()), [&](TStream& s, TCanvas& canvas) { graphic(New<TIcon>(), s, canvas); }},
      {bytes(ImageListFile()), [](TStream& s, TCanvas& canvas) {
         const Owned<TCustomImageList> list(New<TCustomImageList>(nullptr));
         list->ReadData(s);
         for (int i = 0; i < list->GetCount(); ++i) list->Draw(canvas, i, 0, i);
       }}};
  Owned<TBitmap> paper = Filled(8, 8, White);
  // A fixed seed repeats the same damage in each run.
  std::mt19937 random(1);
  int read = 0;
  for (const Case& c : cases) {
    for (int round = 0; round < 3000; ++round) {
      auto damaged = c.File;
      constexpr unsigned char telling[] = {0, 1, 2, 4, 0x7F, 0x80, 0xFF};
      // Makes 0 to 3 changes within the first 90 bytes, where the headers are. The values are
      // mostly limits of signed and unsigned bytes.
      for (auto changes = random() % 4; changes > 0; --changes)
        damaged[random() % std::min<std::size_t>(damaged.size(), 90)] = std::byte{telling[random() % 7]};
      // Every fifth round also cuts the file to a random shorter length, possibly to nothing.
      if (round % 5 == 0) damaged.resize(random() % damaged.size());
      TMemoryStream stream(damaged);
      try {
        c.Load(stream, *paper->GetCanvas());
        ++read;
      } catch (const Exception&) {
      }
    }
  }
  // Of 9000 rounds a quarter have no changes, and four fifths of those are not cut, so about 1800
  // files are intact.
  EXPECT_GT(read, 1500) << "files without damage, or with harmless damage";
}

}  // namespace
}  // namespace meshlo
