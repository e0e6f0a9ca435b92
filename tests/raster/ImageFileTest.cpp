/*
 * Loads and saves images in several file formats and compares the decoded pixels. Small BMP and
 * TGA files are assembled byte by byte, written to a temporary folder and loaded into the image of
 * the fixture, while compressed formats come mostly from files in the source tree. That image
 * lives for a whole test, so a test can check what a failed load leaves behind. Colors are
 * compared without alpha unless the alpha itself is being tested.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "bindings/SignalLibrary.h"
#include "raster/Bitmap.h"
#include "raster/DIB.h"
#include "raster/JPEGImage.h"
#include "raster/Picture.h"
#include "support/Paths.h"
#include "support/TemporaryFolder.h"

namespace meshlo {
namespace {

using Bytes = std::vector<std::uint8_t>;

// Appends the lowest `size` bytes of the value, lowest byte first, as BMP headers store their
// numbers.
void Put(Bytes& bytes, std::uint64_t value, int size) {
  for (; size > 0; --size, value >>= 8) bytes.push_back(static_cast<std::uint8_t>(value));
}

/// Returns a BMP file with a 40-byte header. `rest` contains masks, color table and pixels.
Bytes Bmp(std::int32_t width, std::int32_t height, int depth, int compression, const Bytes& rest, int colors = 0,
          std::uint32_t offset = 0) {
  Bytes file = {'B', 'M'};
  // The file size and the reserved fields stay 0, and so does the pixel offset by default. The
  // reader must then find the pixels from the header and the color table.
  Put(file, 0, 8);
  Put(file, offset, 4);
  Put(file, 40, 4);
  // The cast keeps the bit pattern of negative sizes, which some tests use on purpose.
  Put(file, static_cast<std::uint32_t>(width), 4);
  Put(file, static_cast<std::uint32_t>(height), 4);
  Put(file, 1, 2);
  Put(file, static_cast<std::uint32_t>(depth), 2);
  Put(file, static_cast<std::uint32_t>(compression), 4);
  Put(file, 0, 12);
  Put(file, static_cast<std::uint32_t>(colors), 4);
  Put(file, 0, 4);
  file.insert(file.end(), rest.begin(), rest.end());
  return file;
}

/// Returns a color table in which index i is a gray of i * 16.
Bytes GrayTable(int count) {
  Bytes table;
  // Only the low byte of i * 16 is kept, so the grays repeat after 16 entries: index 17 has the
  // same color as index 1.
  for (int i = 0; i < count; ++i) Put(table, static_cast<std::uint32_t>(i * 16 & 0xFF) * 0x010101, 4);
  return table;
}

Bytes operator+(Bytes a, const Bytes& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

class ImageFile : public testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_TRUE(StartSignalLibrary()); }

  void Load(StringView name, const Bytes& bytes) {
    // The stream is a temporary object. It is closed and flushed at the end of this statement,
    // before the file is loaded.
    std::ofstream(ToUtf8(folder_.File(name)), std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    image_->LoadFromFile(folder_.File(name));
  }
  void LoadFixture(const char* name) { image_->LoadFromFile(ToUtf16(SourceDir() + "/tests/raster/images/" + name)); }
  /// Returns red, green and blue without alpha.
  TPixel Color(int x, int y) const { return image_->GetPixel(x, y) & 0xFFFFFF; }

  TemporaryFolder folder_;
  Owned<TDIB> image_{New<TDIB>()};
};

TEST_F(ImageFile, ReadsBmpRowsFromTheBottomAndWritesThemFromTheTop) {
  // Three pixels of 3 bytes take 9 bytes, and BMP rows are padded to a multiple of 4, hence the
  // three extra zeros.
  const Bytes bottom = {1, 0, 0, 2, 0, 0, 3, 0, 0, 0, 0, 0}, top = {4, 0, 0, 5, 0, 0, 6, 0, 0, 0, 0, 0};
  Load(u"a.bmp", Bmp(3, 2, 24, 0, bottom + top));
  EXPECT_EQ(Color(0, 0), 4u);
  EXPECT_EQ(Color(2, 1), 3u);
  for (const StringView name : {u"b.bmp", u"b.dib"}) {
    image_->SaveToFile(folder_.File(name));
    Owned<TDIB> again(New<TDIB>());
    again->LoadFromFile(folder_.File(name));
    EXPECT_EQ(again->GetPixel(0, 0), 4u);
    EXPECT_EQ(again->GetPixel(2, 1), 3u);
  }
}

TEST_F(ImageFile, SavesAndConvertsPixelsOfTheCaller) {
  std::uint8_t bottomUp[2][4] = {{1, 0, 0}, {2, 0, 0}};
  // The pointer refers to the last row in memory and the stride is negative, so row 0 of the image
  // is {2, 0, 0} and row 1 is {1, 0, 0}. Saving and converting must both step backwards through
  // the memory.
  const auto borrowed = TDIB::CreateOnBits(bottomUp[1], 1, 2, -4, 24);
  borrowed->SaveToFile(folder_.File(u"a.bmp"));
  image_->LoadFromFile(folder_.File(u"a.bmp"));
  borrowed->SetBitDepth(32);
  for (const TDIB* image : {image_.get(), borrowed.get()}) {
    EXPECT_EQ(image->GetPixel(0, 0) & 0xFF, 2u);
    EXPECT_EQ(image->GetPixel(0, 1) & 0xFF, 1u);
  }
}

TEST_F(ImageFile, ReadsBmpDepthsAndMasks) {
  struct Case {
    const char* What;
    Bytes File;
    TPixel First;
  };
  Bytes manyColors = GrayTable(300);  // the table keeps only 256; the header says where the pixels start
  // Channels with 5 or 6 bits are stretched to 8, so 0x7C00 gives a red of 0xFF. Pixels smaller
  // than a byte start at the high bits: 0x31 begins with index 3, and 0x80 begins with index 1.
  // With 300 colors the pixels start at byte 1254; counting only 256 colors would lead to byte
  // 1078.
  const Case cases[] = {
      {"15 bits", Bmp(1, 1, 16, 0, {0x00, 0x7C, 0, 0}), 0xFF0000},
      {"565 masks", Bmp(1, 1, 16, 3, {0x00, 0xF8, 0, 0, 0xE0, 7, 0, 0, 0x1F, 0, 0, 0, 0xE0, 7, 0, 0}), 0x00FF00},
      {"red lowest", Bmp(1, 1, 32, 3, {0xFF, 0, 0, 0, 0, 0xFF, 0, 0, 0, 0, 0xFF, 0, 1, 2, 3, 0}), 0x010203},
      {"4 bits", Bmp(2, 1, 4, 0, GrayTable(16) + Bytes{0x31, 0, 0, 0}), 0x303030},
      {"1 bit", Bmp(8, 1, 1, 0, Bytes{0, 0, 0, 0, 9, 8, 7, 0} + Bytes{0x80, 0, 0, 0}), 0x070809},
      {"300 colors", Bmp(1, 1, 8, 0, manyColors + Bytes{2, 0, 0, 0}, 300, 14 + 40 + 1200), 0x202020}};
  for (const Case& c : cases) {
    Load(u"a.bmp", c.File);
    EXPECT_EQ(Color(0, 0), c.First) << c.What;
  }
}

TEST_F(ImageFile, ExpandsRunLengthsFromTheBottomRow) {
  // The codes are three pixels of 5, one pixel of 7, end of row, four literal pixels, end of
  // image. The bottom row comes first.
  const Bytes runs = {3, 5, 1, 7, 0, 0, 0, 4, 1, 2, 3, 4, 0, 1};
  Load(u"a.bmp", Bmp(4, 2, 8, 1, GrayTable(256) + runs));
  const int top[] = {1, 2, 3, 4}, bottom[] = {5, 5, 5, 7};
  for (int x = 0; x < 4; ++x) {
    EXPECT_EQ(Color(x, 0), top[x] * 0x101010u);
    EXPECT_EQ(Color(x, 1), bottom[x] * 0x101010u);
  }
  Bytes tooLong = runs;
  // A run of 255 pixels in a row of 4 must stop at the end of the row. The last pixel is then 5
  // instead of 7.
  tooLong[0] = 0xFF;
  Load(u"a.bmp", Bmp(4, 2, 8, 1, GrayTable(256) + tooLong));
  EXPECT_EQ(Color(3, 1), 0x505050u);
}

TEST_F(ImageFile, RejectsInvalidFilesAndKeepsTheOldImage) {
  Load(u"good.bmp", Bmp(1, 1, 24, 0, {9, 9, 9, 0}));
  Bytes tga(18);
  // Type 2 is an uncompressed color image, here 100 pixels wide and 1 high with 15 bits per pixel.
  // Type 1 below uses a color table.
  tga[2] = 2, tga[12] = 100, tga[14] = 1, tga[16] = 15;
  Bytes indexed = tga;
  indexed[2] = 1;
  // 65536 * 65536 * 4 is 0 in 32 bits, and the smallest int has no positive counterpart. Other
  // files have a negative width, too few bytes, or 1.8 billion pixels described by a single end
  // code.
  const std::pair<StringView, Bytes> files[] = {{u"a.bmp", Bmp(65536, 65536, 32, 0, {})},
                                                {u"a.bmp", Bmp(4, std::numeric_limits<std::int32_t>::min(), 32, 0, {})},
                                                {u"a.bmp", Bmp(-4, 4, 32, 0, Bytes(64))},
                                                {u"a.bmp", Bmp(10, 10, 24, 0, {1, 2, 3})},
                                                {u"a.bmp", Bmp(60000, 30000, 8, 1, {0, 1})},
                                                {u"a.bmp", {'B', 'A', 'D'}},
                                                {u"a.tga", tga + Bytes(100)},
                                                {u"a.tga", indexed + Bytes(400)},
                                                {u"a.webp", {1, 2, 3}}};
  for (const auto& [name, bytes] : files) {
    EXPECT_THROW(Load(name, bytes), Exception) << ToUtf8(name) << " of " << bytes.size();
    // The old pixel must survive each failure, so a loader may replace the image only after it has
    // decoded the whole file.
    EXPECT_EQ(Color(0, 0), 0x090909u);
  }
  for (StringView name : {u"a.png", u"a.jpg", u"a.xyz"}) {
    Load(name, {1, 2, 3});  // errors in these formats are reported, not thrown
    EXPECT_EQ(Color(0, 0), 0x090909u);
  }
}

TEST_F(ImageFile, SkipsTheTextOfTgaFilesAndReadsBothRowOrders) {
  Bytes tga(18);
  // Byte 0 is the length of a text between header and pixels. Rows of TGA files have no padding,
  // so two pixels take 6 bytes.
  tga[0] = 3, tga[2] = 2, tga[12] = 2, tga[14] = 2, tga[16] = 24;
  const Bytes rows = {'t', 'x', 't', 1, 0, 0, 2, 0, 0, 3, 0, 0, 4, 0, 0};
  Load(u"a.tga", tga + rows);
  EXPECT_EQ(Color(0, 1), 1u);
  EXPECT_EQ(Color(1, 0), 4u);
  // This bit says that the first row in the file is the top one. Without it, the first row is the
  // bottom one.
  tga[17] = 0x20;
  Load(u"a.tga", tga + rows);
  EXPECT_EQ(Color(0, 0), 1u);
}

TEST_F(ImageFile, PngKeepsPixelsAndResolution) {
  image_->SetSize(37, 11, 32);
  for (int y = 0; y < 11; ++y) {
    // The largest x * 50000 is 1800000, which fits into 24 bits. Alpha stays 255, so
    // premultiplying loses nothing and the pixels can be compared exactly.
    for (int x = 0; x < 37; ++x) image_->SetPixel(x, y, 0xFF000000 | x * 50000 | y * 77);
  }
  // PNG files store whole pixels per meter. 144 per inch becomes 5669, which is 143.99 per inch,
  // so the reader has to round.
  image_->PPI = 144;
  image_->SaveToFile(folder_.File(u"a.png"));
  Owned<TDIB> again(New<TDIB>());
  again->LoadFromFile(folder_.File(u"a.png"));
  ASSERT_EQ(again->GetWidth(), 37);
  EXPECT_EQ(again->PPI, 144);
  for (int y = 0; y < 11; ++y) {
    for (int x = 0; x < 37; ++x) ASSERT_EQ(again->GetPixel(x, y), image_->GetPixel(x, y)) << x << "," << y;
  }
}

TEST_F(ImageFile, SavesIndexedImagesButNotEmptyOnes) {
  image_->SetSize(1, 1, 32);
  image_->SetPixel(0, 0, 0xFFFF0000);
  image_->SetBitDepth(8);
  image_->SaveToFile(folder_.File(u"a.png"));
  for (StringView name : {u"a.png", u"a.bmp"}) {
    Owned<TDIB> empty(New<TDIB>());
    // The failed save must not damage an existing file: a.png is loaded again below and has to
    // contain the red pixel.
    EXPECT_THROW(empty->SaveToFile(folder_.File(name)), EInvalidGraphicOperation);
  }
  image_->LoadFromFile(folder_.File(u"a.png"));
  EXPECT_EQ(Color(0, 0), 0xFF0000u);
}

TEST_F(ImageFile, DecodedImagesArePremultipliedOnce) {
  // palette.png has 4 bits per pixel and a palette with alpha. interlaced.png has seven passes and 16 bits per channel.
  for (const char* name : {"halves.webp", "palette.png", "interlaced.png"}) {
    LoadFixture(name);
    const int last = image_->GetWidth() - 1;
    EXPECT_EQ(image_->GetPixel(0, 0), 0xFFFF0000u) << name;
    EXPECT_EQ(image_->GetPixel(last, 0), 0xFF0000FFu) << name;
    // Red with an alpha of 0x80 is stored as 0x80. Premultiplying it a second time would give
    // 0x40.
    EXPECT_EQ(image_->GetPixel(0, 7), 0x80800000u) << name;
    EXPECT_EQ(image_->GetPixel(last, 7), 0x80000080u) << name;
  }
}

TEST_F(ImageFile, FindsFilesInAnyLetterCase) {
  // Other tests load the same two files with a lowercase first letter, so one of the spellings
  // differs from the name on disk.
  for (const char* name : {"Halves.webp", "Keyed.png"}) {
    LoadFixture(name);
    EXPECT_EQ(Color(0, 0), 0xFF0000u) << name;
  }
}

TEST_F(ImageFile, AppliesTheTransparentColorOfPngFiles) {
  LoadFixture("keyed.png");
  EXPECT_EQ(image_->GetPixel(0, 0), 0xFFFF0000u);
  EXPECT_EQ(image_->GetPixel(1, 0), 0u);
}

TEST_F(ImageFile, LoadsJpegFiles) {
  // The registration is global, so it is undone at the end of the test.
  TPicture::RegisterFileFormat(u"jpg", u"JPEG Image File", TJPEGImage::Info);
  LoadFixture("halves.jpg");
  ASSERT_EQ(image_->GetWidth(), 16);
  EXPECT_EQ(image_->BitDepth(), 32);
  // JPEG compression changes colors slightly, so the test only asks for a strong red on the left
  // and a strong blue on the right.
  EXPECT_GT(Color(2, 2) >> 16, 240u);
  EXPECT_GT(Color(13, 2) & 0xFF, 240u);

  Owned<TJPEGImage> jpeg(New<TJPEGImage>());
  jpeg->LoadFromFile(ToUtf16(SourceDir() + "/tests/raster/images/halves.jpg"));
  Owned<TBitmap> bitmap(New<TBitmap>());
  bitmap->Assign(jpeg.get());
  ASSERT_EQ(bitmap->GetWidth(), 16);
  // Rows of this bitmap begin each pixel with red and have blue in the third byte. In a TDIB
  // pixel, blue is the lowest byte.
  EXPECT_GT(bitmap->ScanLine(2)[4 * 2], 240);
  EXPECT_GT(bitmap->ScanLine(2)[4 * 13 + 2], 240);

  Owned<TJPEGImage> gray(New<TJPEGImage>());
  gray->LoadFromFile(ToUtf16(SourceDir() + "/tests/raster/images/grey.jpg"));
  EXPECT_TRUE(gray->Grayscale());
  TMemoryStream saved;
  gray->SaveToStream(saved);
  EXPECT_EQ(saved.Size(), 335);
  EXPECT_THROW(gray->SetWidth(3), EInvalidGraphicOperation);
  TPicture::UnregisterGraphicClass(TJPEGImage::Info);
}

}  // namespace
}  // namespace meshlo
