/*
 * Checks that bitmaps load from a stream with their rows the right way up, refuse bad pixel data,
 * and copy shared pixels before they are changed.
 */
#include "raster/Bitmap.h"

#include <gtest/gtest.h>

#include "support/Hex.h"

namespace meshlo {
namespace {

constexpr std::string_view FourBitBmp =
    "424d4a0000000000000042000000280000000300000002000000010004000000000000000000000000000000000003000000000000000000"
    "ff0000ff0000ff0000000120000021000000";

TEST(Bitmap, ReadsPaletteRowsFromTheBottom) {
  Owned<TBitmap> bitmap(New<TBitmap>());
  TMemoryStream stream(FromHex(FourBitBmp));
  bitmap->LoadFromStream(stream);
  ASSERT_EQ(bitmap->GetWidth(), 3);
  ASSERT_EQ(bitmap->GetHeight(), 2);
  // The lower row has the same colors in reverse, so rows in the wrong order would fail.
  const TColor top[] = {0xFF0000, 0x00FF00, 0x0000FF};
  for (int x = 0; x < 3; ++x) {
    EXPECT_EQ(bitmap->GetCanvas()->GetPixel(x, 0), top[x]);
    EXPECT_EQ(bitmap->GetCanvas()->GetPixel(x, 1), top[2 - x]);
  }
}

TEST(Bitmap, RejectsPixelsOutsideThePalette) {
  auto bytes = FromHex(FourBitBmp);
  // One changed byte in a file that otherwise loads must cause the exception.
  bytes[66] = std::byte{0x31};
  Owned<TBitmap> bitmap(New<TBitmap>());
  TMemoryStream stream(bytes);
  EXPECT_THROW(bitmap->LoadFromStream(stream), EInvalidGraphic);
}

TEST(Bitmap, SharesPixelsUntilABitmapChanges) {
  Owned<TBitmap> a(New<TBitmap>()), b(New<TBitmap>());
  a->SetSize(4, 4);
  a->GetCanvas()->SetPixel(1, 1, 0x0000FF);
  b->Assign(a.get());
  EXPECT_EQ(a->Image().Data, b->Image().Data);
  b->GetCanvas()->MoveTo(0, 1);
  // Crosses x = 1, so drawing into shared pixels would also blacken the pixel of a.
  b->GetCanvas()->LineTo(4, 1);
  EXPECT_EQ(b->GetCanvas()->GetPixel(1, 1), 0);
  EXPECT_EQ(a->GetCanvas()->GetPixel(1, 1), 0x0000FF);
}

}  // namespace
}  // namespace meshlo
