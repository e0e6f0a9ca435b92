/*
 * Feeds damaged image files to the loaders and checks that they cope. Each test builds valid seed
 * files, in memory or from fixtures, and passes them to Fuzz with a function that loads one
 * variant into a new object. The tests of the single formats then read the resulting pixels
 * through Sum, so that a wrong size or buffer is noticed after loading too. No pixel value is
 * compared.
 */
#include <gtest/gtest.h>
#include <zlib.h>

#include <cstring>
#include <fstream>

#include "bindings/SignalLibrary.h"
#include "raster/DIB.h"
#include "raster/Icon.h"
#include "raster/JPEGImage.h"
#include "support/Fuzz.h"
#include "support/Paths.h"
#include "support/TemporaryFolder.h"
#include "window/ImageList.h"

// Damaged images of every format.

namespace meshlo {
namespace {

Bytes Fixture(const char* name) { return ReadFile(ToUtf16(SourceDir() + "/tests/raster/images/" + name)); }

// Callers ignore the result. The point is to touch each pixel that the image claims to have.
TPixel Sum(const TDIB& image) {
  TPixel sum = 0;
  for (int y = 0; y < image.GetHeight(); ++y) {
    for (int x = 0; x < image.GetWidth(); ++x) sum += image.GetPixel(x, y);
  }
  return sum;
}

/// A small image with many colors.
Owned<TDIB> Sample(int depth) {
  auto image = TDIB::CreateDIB(13, 7, depth);
  for (int y = 0; y < 7; ++y) {
    // The largest product, 12 * 7919 * 7 = 665196, fits into 24 bits, so the alpha byte stays
    // 0xFF.
    for (int x = 0; x < 13; ++x) image->FillRectAlpha({x, y, x + 1, y + 1}, 0xFF000000 | (x * 7919 * (y + 1)));
  }
  return image;
}

Bytes SavedBmp(int depth) {
  TMemoryStream stream;
  Sample(depth)->SaveToStream(stream);
  return stream.Take();
}

// Takes the length from the view, so zeros inside the text are kept. Callers need the sv suffix or
// an explicit length.
Bytes FromText(std::string_view text) {
  const auto* first = reinterpret_cast<const std::byte*>(text.data());
  return Bytes(first, first + text.size());
}

/// A run-length encoded BMP file with 8-bit pixels, a delta and an absolute run.
Bytes RunLengthBmp() {
  using namespace std::string_view_literals;
  Bytes bmp = FromText(
      "BM\0\0\0\0\0\0\0\0\0\0\0\0\x28\0\0\0\x08\0\0\0\x04\0\0\0\x01\0\x08\0\x01\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\x02\0\0\0"
      "\0\0\0\0"
      "\1\2\3\0\4\5\6\0"
      "\x05\1\0\2\1\1\3\0\0\0\0\5\1\0\1\0\1\0\x08\1\0\1"sv);
  return bmp;
}

class ImageFuzz : public testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_TRUE(StartSignalLibrary()); }
};

TEST_F(ImageFuzz, Bmp) {
  Fuzz({SavedBmp(24), SavedBmp(32), RunLengthBmp()}, [](const Bytes& bytes) {
    Owned<TDIB> image(New<TDIB>());
    TMemoryStream stream(bytes);
    image->LoadFromStream(stream);
    Sum(*image);
  });
}

TEST_F(ImageFuzz, Png) {
  TMemoryStream saved;
  Sample(32)->WritePNGStream(saved);
  Fuzz({saved.Take(), Fixture("palette.png"), Fixture("interlaced.png")}, [](Bytes bytes) {
    // Correct the checksums, so that the damage reaches the decoder.
    for (std::size_t at = 8; at + 12 <= bytes.size();) {
      // A chunk is a 4-byte big-endian length, a 4-byte type, the data and a 4-byte checksum. An
      // empty chunk at 8 thus puts the next one at 20.
      std::uint32_t size;
      std::memcpy(&size, &bytes[at], 4);
      size = __builtin_bswap32(size);
      // The length may be damaged. The loop condition keeps this subtraction from wrapping around.
      if (size > bytes.size() - at - 12) break;
      const auto* chunk = reinterpret_cast<const Bytef*>(&bytes[at + 4]);
      // The checksum covers type and data but not the length, hence the start at 4 and the 4 extra
      // bytes.
      const std::uint32_t sum = __builtin_bswap32(static_cast<std::uint32_t>(crc32(0, chunk, size + 4)));
      std::memcpy(&bytes[at + 8 + size], &sum, 4);
      at += 12 + size;
    }
    Owned<TDIB> image(New<TDIB>());
    TMemoryStream stream(bytes);
    image->ReadPNGStream(stream);
    Sum(*image);
  });
}

TEST_F(ImageFuzz, Jpeg) {
  Fuzz({Fixture("halves.jpg"), Fixture("grey.jpg")}, [](const Bytes& bytes) {
    Owned<TJPEGImage> jpeg(New<TJPEGImage>());
    TMemoryStream stream(bytes);
    jpeg->LoadFromStream(stream);
    Owned<TDIB> image(New<TDIB>());
    image->Assign(jpeg.get());
    Sum(*image);
  });
}

TEST_F(ImageFuzz, TgaAndWebp) {
  // Header, the 3 extra bytes that its first byte announces, and 5 x 4 pixels of 3 bytes: 81
  // bytes.
  Bytes tga(18 + 3 + 5 * 4 * 3, std::byte{0x55});
  const std::uint8_t header[18] = {3, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5, 0, 4, 0, 24, 0};
  std::memcpy(tga.data(), header, sizeof header);
  const TemporaryFolder folder;
  for (const auto& [name, seed] : {std::pair<StringView, Bytes>{u"a.tga", tga}, {u"a.webp", Fixture("halves.webp")}}) {
    Fuzz({seed}, [&, name = name](const Bytes& bytes) {
      // The temporary stream is closed at the end of this statement, so the file is complete
      // before it is loaded.
      std::ofstream(ToUtf8(folder.File(name)), std::ios::binary)
          .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
      Owned<TDIB> image(New<TDIB>());
      image->LoadFromFile(folder.File(name));
      Sum(*image);
    });
  }
}

TEST_F(ImageFuzz, WindowBitmapsIconsAndImageLists) {
  Bytes icon = FromText({"\0\0\1\0\1\0\4\2\x10\0\1\0\x04\0\0\0\0\0\x16\0\0\0", 22});
  const Bytes image =
      FromText({"\x28\0\0\0\4\0\0\0\4\0\0\0\1\0\x18\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 40});
  icon.insert(icon.end(), image.begin(), image.end());
  // Two rows of four 3-byte pixels and two mask rows padded to 4 bytes: 24 + 8 = 32 bytes.
  icon.resize(icon.size() + 2 * 12 + 2 * 4, std::byte{0x77});

  Bytes list = FromText({"\x49\x4C\1\1\1\0\4\0\4\0\x0D\0\7\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 28});
  const Bytes bmp = SavedBmp(24);
  list.insert(list.end(), bmp.begin(), bmp.end());

  Fuzz({icon, list, SavedBmp(32)}, [](const Bytes& bytes) {
    // Catches the exception for each loader separately, so that a rejection by one does not keep
    // the bytes from the next.
    const auto load = [&](auto* made, auto method) {
      Owned<std::remove_pointer_t<decltype(made)>> object(made);
      TMemoryStream stream(bytes);
      try {
        (made->*method)(stream);
      } catch (const Exception&) {
      }
    };
    load(New<TIcon>(), &TIcon::LoadFromStream);
    load(New<TBitmap>(), &TBitmap::LoadFromStream);
    load(New<TCustomImageList>(nullptr), &TCustomImageList::ReadData);
  });
}

}  // namespace
}  // namespace meshlo
