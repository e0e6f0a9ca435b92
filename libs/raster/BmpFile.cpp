/*
 * Converts between BMP data and the pixel blocks of TBitmapImage. For reading, ReadBmpHeader takes
 * the fields and the palette from the stream, and ReadBmpPixels uses the result once the stream
 * stands at the first row. WriteBmp writes a complete file, from the signature on. Colors in the
 * file have blue before red, and rows run from the bottom unless the height is negative, so both
 * directions reorder bytes and rows.
 */
#include "raster/BmpFile.h"

#include <algorithm>
#include <cstring>

namespace meshlo {

namespace {

constexpr std::uint16_t BmpSignature = 0x4D42;  // "BM"
constexpr std::uint32_t FileHeaderSize = 14;
constexpr std::uint32_t InfoHeaderSize = 40, LongestHeaderSize = 124;

// Rows in the file are padded to 4 bytes: 5 pixels of 24 bits are 120 bits and take 16 bytes.
std::int64_t RowSize(std::int64_t width, int bitCount) { return (width * bitCount + 31) / 32 * 4; }

}  // namespace

void RaiseInvalidBitmap() { throw EInvalidGraphic("Bitmap image is not valid"); }

BmpHeader ReadBmpHeader(TStream& stream) {
  BmpHeader header;
  const auto size = stream.Get<std::uint32_t>();
  header.Width = stream.Get<std::int32_t>();
  header.Height = stream.Get<std::int32_t>();
  const auto planes = stream.Get<std::uint16_t>();
  header.BitCount = stream.Get<std::uint16_t>();
  const auto compression = stream.Get<std::uint32_t>();
  stream.Get<std::uint32_t>();  // image size
  stream.Get<std::uint64_t>();  // resolutions
  const auto colorsUsed = stream.Get<std::uint32_t>();
  stream.Get<std::uint32_t>();  // colors important
  constexpr int depths[] = {1, 4, 8, 24, 32};
  if (compression != 0 || planes != 1 || std::ranges::find(depths, header.BitCount) == std::end(depths)) {
    RaiseInvalidBitmap();
  }
  // Later versions of the header are longer. The palette follows after all of it.
  if (size > InfoHeaderSize && size <= LongestHeaderSize) stream.SetPosition(stream.Position() + size - InfoHeaderSize);
  if (header.BitCount <= 8) {
    // A count of 0 stands for a full palette, such as 16 entries for 4 bits. The limit is checked
    // before memory is allocated.
    const std::uint32_t count = colorsUsed != 0 ? colorsUsed : 1u << header.BitCount;
    if (count > 256) RaiseInvalidBitmap();
    header.Palette.resize(count);
    stream.ReadBuffer(header.Palette.data(), count * 4);
  }
  return header;
}

// Must agree with ReadBmpPixels, which writes one byte per pixel for 1 bit and four for the other
// depths.
TPixelFormat BmpPixelFormat(const BmpHeader& header) {
  return header.BitCount == 1 ? TPixelFormat::pfGray8 : TPixelFormat::pfOpaque32;
}

std::shared_ptr<TBitmapImage> ReadBmpPixels(TStream& stream, const BmpHeader& header) {
  const std::int64_t height = std::abs(std::int64_t{header.Height});
  if (header.Width < 1 || height < 1) return std::make_shared<TBitmapImage>();
  const std::int64_t rowSize = RowSize(header.Width, header.BitCount);
  // Checked before the allocation, so a damaged header with a huge size fails without reserving
  // memory for it.
  if (height > stream.Remaining() / rowSize) RaiseInvalidBitmap();

  auto image = std::make_shared<TBitmapImage>(header.Width, static_cast<std::int32_t>(height), BmpPixelFormat(header));
  std::vector<std::uint8_t> row(rowSize);
  const auto color = [&](std::uint8_t* pixel, unsigned index) {
    if (index >= header.Palette.size()) RaiseInvalidBitmap();
    const auto& entry = header.Palette[index];
    pixel[0] = entry[2], pixel[1] = entry[1], pixel[2] = entry[0], pixel[3] = 255;
  };
  for (std::int32_t i = 0; i < height; ++i) {
    stream.ReadBuffer(row.data(), rowSize);
    // With 3 rows stored from the bottom, the first one read goes to row 2.
    std::uint8_t* out = image->Row(header.Height < 0 ? i : static_cast<std::int32_t>(height) - 1 - i);
    for (std::int32_t x = 0; x < header.Width; ++x) {
      switch (header.BitCount) {
        case 1:
          // The highest bit is the leftmost pixel: x = 10 is bit 5 of byte 1.
          out[x] = row[x / 8] >> (7 - x % 8) & 1 ? 255 : 0;
          break;
        case 4:
          // The upper half of a byte comes first: 0x3A gives 3, then 10.
          color(out + x * 4, row[x / 2] >> (x % 2 ? 0 : 4) & 15);
          break;
        case 8:
          color(out + x * 4, row[x]);
          break;
        default: {
          const std::uint8_t* in = &row[x * std::size_t(header.BitCount / 8)];
          out[x * 4] = in[2], out[x * 4 + 1] = in[1], out[x * 4 + 2] = in[0], out[x * 4 + 3] = 255;
        }
      }
    }
  }
  return image;
}

void WriteBmp(TStream& stream, const TBitmapImage& image) {
  const int bitCount = image.BytesPerPixel * 8;
  const std::int64_t rowSize = RowSize(image.Width, bitCount);
  // One-byte images need a palette of 256 entries of 4 bytes, which moves the pixels from offset
  // 54 to 1078.
  const std::uint32_t paletteSize = bitCount == 8 ? 1024 : 0;
  const std::uint32_t offset = FileHeaderSize + InfoHeaderSize + paletteSize;
  stream.Put(BmpSignature);
  stream.Put(static_cast<std::uint32_t>(offset + rowSize * image.Height));
  stream.Put(std::uint32_t{0});
  stream.Put(offset);
  stream.Put(InfoHeaderSize);
  stream.Put(image.Width);
  stream.Put(image.Height);
  stream.Put(std::uint16_t{1});
  stream.Put(static_cast<std::uint16_t>(bitCount));
  stream.Put(std::uint32_t{0});
  stream.Put(static_cast<std::uint32_t>(rowSize * image.Height));
  stream.Put(std::uint64_t{0});
  stream.Put(std::uint64_t{0});
  // Entry 128 is 0x808080, so an index stands for the gray level of the same value.
  for (std::uint32_t i = 0; i < paletteSize / 4; ++i) stream.Put(i * 0x010101);

  // Starts as zeros, and the loop overwrites just the pixels, so the padding at the end stays
  // zero.
  std::vector<std::uint8_t> row(rowSize);
  for (std::int32_t y = image.Height - 1; y >= 0; --y) {
    const std::uint8_t* in = image.Row(y);
    std::memcpy(row.data(), in, std::size_t(image.Width) * image.BytesPerPixel);
    if (image.BytesPerPixel > 1) {
      for (std::int32_t x = 0; x < image.Width; ++x) {
        std::swap(row[std::size_t(x) * image.BytesPerPixel], row[std::size_t(x) * image.BytesPerPixel + 2]);
      }
    }
    stream.WriteBuffer(row.data(), rowSize);
  }
}

}  // namespace meshlo
