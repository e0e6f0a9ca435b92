/*
 * Stores pixels in one zeroed block of rows and converts them from and to BMP data. ReadDIB checks
 * the header against the amount of data left before it allocates the image, then fills the rows
 * with ReadRows or ExpandRLE, and OrderChannels brings 32-bit pixels with their own masks into the
 * common order. WriteDIB produces a form that ReadDIB can read back. The pixel accessors rely on
 * callers to keep x and y inside the image.
 */
#include "raster/SharedImage.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "raster/GraphicsObjects.h"

namespace meshlo {

namespace {

constexpr std::int64_t MaxSize = std::numeric_limits<std::int32_t>::max();
constexpr std::uint32_t CoreHeader = 12, InfoHeader = 40;

[[noreturn]] void RaiseInvalid() { throw EInvalidGraphic("DIB is invalid"); }

// Rounds up to whole 32-bit units: 5 pixels of 24 bits are 120 bits, so (120 + 31) / 32 * 4 gives
// 16 bytes.
std::int64_t RowStride(std::int64_t width, int bitCount) { return (width * bitCount + 31) / 32 * 4; }

/// The number of bits for each channel in an index of the standard tables. Blue has the lowest bits.
struct IndexBits {
  int Red, Green, Blue;
};
IndexBits IndexBitsOf(int bitCount) { return bitCount == 4 ? IndexBits{1, 2, 1} : IndexBits{3, 3, 2}; }

}  // namespace

TDIBSharedImage::TDIBSharedImage(std::int32_t width, std::int32_t height, int bitCount, bool memoryImage)
    : Width(width), Height(height), BitCount(bitCount), MemoryImage(memoryImage) {
  constexpr int depths[] = {1, 4, 8, 16, 24, 32};
  if (width < 1 || height < 1 || std::ranges::find(depths, bitCount) == std::end(depths)) RaiseInvalid();
  Stride = RowStride(width, bitCount);
  // Dividing avoids a product that could overflow even 64 bits. For 30000 x 30000 at 32 bits, the
  // stride 120000 exceeds 2147483647 / 30000 = 71582, so it throws.
  if (Stride > MaxSize / height) RaiseInvalid();
  if (bitCount == 16) Masks = ColorMasksFromBits(5, 5, 5);
  Memory.reset(static_cast<std::uint8_t*>(std::calloc(height, Stride)));
  if (!Memory) throw EOutOfResources("Out of memory");
}

std::shared_ptr<TDIBSharedImage> TDIBSharedImage::Duplicate(bool memoryImage) const {
  if (Empty()) return std::make_shared<TDIBSharedImage>();
  auto copy = std::make_shared<TDIBSharedImage>(Width, Height, BitCount, memoryImage);
  copy->Masks = Masks;
  copy->ColorTable = ColorTable;
  // One block copy is enough, because equal width and bit count give an equal stride.
  std::memcpy(copy->Memory.get(), Memory.get(), Size());
  return copy;
}

// The leftmost pixel has the highest bits of its byte. With 4 bits and x = 3, bit 12 is in byte 1,
// and the shift 8 - 4 - 4 = 0 selects the low half.
unsigned TDIBSharedImage::IndexAt(std::int32_t x, std::int32_t y) const {
  const std::int64_t bit = std::int64_t{x} * BitCount;
  return Row(y)[bit / 8] >> (8 - BitCount - bit % 8) & ((1u << BitCount) - 1);
}

void TDIBSharedImage::SetIndexAt(std::int32_t x, std::int32_t y, unsigned index) {
  const std::int64_t bit = std::int64_t{x} * BitCount;
  const int shift = static_cast<int>(8 - BitCount - bit % 8);
  const unsigned mask = ((1u << BitCount) - 1) << shift;
  std::uint8_t& byte = Row(y)[bit / 8];
  // Keeps the neighboring pixels in the byte, and drops index bits that do not fit.
  byte = static_cast<std::uint8_t>((byte & ~mask) | (index << shift & mask));
}

TPixel TDIBSharedImage::ColorAt(std::int32_t x, std::int32_t y) const {
  if (BitCount <= 8) return ColorTable[IndexAt(x, y)] | 0xFF000000;
  const std::uint8_t* pixel = Row(y) + std::int64_t{x} * (BitCount / 8);
  std::uint32_t value = 0;
  // Copies only the bytes of this pixel, because a 24-bit pixel may be unaligned and may be the
  // last one in memory.
  std::memcpy(&value, pixel, BitCount / 8);
  if (BitCount == 32) return value;
  return BitCount == 24 ? value | 0xFF000000 : UnpackMaskedRGB(Masks, value);
}

TDIBSharedImage::Colors StandardColorTable(int bitCount) {
  TDIBSharedImage::Colors colors{};
  if (bitCount == 1) {
    colors[1] = 0xFFFFFF;
    return colors;
  }
  const auto [red, green, blue] = IndexBitsOf(bitCount);
  const auto scale = [](unsigned bits, int width) {
    const unsigned full = (1u << width) - 1;
    return (bits & full) * 255 / full;
  };
  // For 4 bits, index 13 (binary 1101) has red 1, green 2 and blue 1, which scale to 255, 170 and
  // 255: 0xFFAAFF.
  for (unsigned i = 0; i < 1u << bitCount; ++i) {
    colors[i] = scale(i >> (green + blue), red) << 16 | scale(i >> blue, green) << 8 | scale(i, blue);
  }
  return colors;
}

unsigned StandardColorIndex(int bitCount, TPixel color) {
  const unsigned red = color >> 16 & 0xFF, green = color >> 8 & 0xFF, blue = color & 0xFF;
  // The weights 2, 5 and 1 add up to 8, hence the threshold 128 * 8 = 1024. Pure green reaches
  // 1275 and becomes white, pure red reaches 510 and becomes black.
  if (bitCount == 1) return red * 2 + green * 5 + blue >= 128 * 8;
  const auto bits = IndexBitsOf(bitCount);
  // Adding 127 rounds to the nearest level: with 2 bits, 42 gives 253 / 255 = 0 and 43 gives 256 /
  // 255 = 1.
  const auto quantize = [](unsigned value, int width) { return (value * ((1u << width) - 1) + 127) / 255; };
  return quantize(red, bits.Red) << (bits.Green + bits.Blue) | quantize(green, bits.Green) << bits.Blue |
         quantize(blue, bits.Blue);
}

namespace {

struct DIBHeader {
  std::int32_t Width;
  std::int32_t Height;  // negative if the rows are stored from the top
  int BitCount;
  DIBCompression Compression = DIBCompression::None;
  std::uint32_t ImageSize = 0;  // 0 if not specified
  std::uint32_t ColorsUsed = 0;

  bool RunLengths() const { return Compression == DIBCompression::RLE8 || Compression == DIBCompression::RLE4; }
  std::uint32_t ColorCount() const {
    const std::uint32_t usual = BitCount <= 8 ? 1u << BitCount : 0;
    return std::min(ColorsUsed != 0 ? ColorsUsed : usual, 256u);
  }
  bool Valid() const {
    // The smallest 32-bit height is refused because its absolute value does not fit the image's
    // Height.
    return Width > 0 && Height != 0 && Height != std::numeric_limits<std::int32_t>::min() &&
           Compression <= DIBCompression::BitFields &&
           (!RunLengths() || BitCount == (Compression == DIBCompression::RLE8 ? 8 : 4));
  }
};

/// Reads the rest of a header. Its size, which comes first, tells whether it is a core header.
DIBHeader ReadDIBHeader(TStream& stream, bool core) {
  DIBHeader header;
  header.Width = core ? stream.Get<std::uint16_t>() : stream.Get<std::int32_t>();
  header.Height = core ? stream.Get<std::uint16_t>() : stream.Get<std::int32_t>();
  stream.Get<std::uint16_t>();  // planes
  header.BitCount = stream.Get<std::uint16_t>();
  if (core) return header;
  header.Compression = stream.Get<DIBCompression>();
  header.ImageSize = stream.Get<std::uint32_t>();
  stream.Get<std::uint64_t>();  // resolutions
  header.ColorsUsed = stream.Get<std::uint32_t>();
  stream.Get<std::uint32_t>();  // colors important
  return header;
}

}  // namespace

std::shared_ptr<TDIBSharedImage> TDIBSharedImage::ReadDIB(TStream& stream, std::uint32_t pixelOffset) {
  const std::int64_t start = stream.Position();
  std::uint32_t headerSize = 0;
  const std::int64_t got = stream.Read(&headerSize, sizeof headerSize);
  if (got == 0) return std::make_shared<TDIBSharedImage>();
  if (got != sizeof headerSize || (headerSize != CoreHeader && headerSize != InfoHeader)) RaiseInvalid();
  const DIBHeader header = ReadDIBHeader(stream, headerSize == CoreHeader);
  if (!header.Valid()) RaiseInvalid();
  const int bitCount = header.BitCount;
  const bool compressed = header.RunLengths();

  TDIBColorMasks masks = bitCount == 16 ? ColorMasksFromBits(5, 5, 5) : TDIBColorMasks();
  if (header.Compression == DIBCompression::BitFields) {
    const auto red = stream.Get<std::uint32_t>(), green = stream.Get<std::uint32_t>(),
               blue = stream.Get<std::uint32_t>();
    masks = BuildColorMasks(red, green, blue);
  }
  Colors colors{};
  // The entries after a core header have three bytes, and the fourth stays 0 from the
  // initialization.
  for (std::uint32_t i = 0; i < header.ColorCount(); ++i)
    stream.ReadBuffer(&colors[i], headerSize == CoreHeader ? 3 : 4);
  // Only moves forward, so an offset of 0 or one inside the header leaves the position right after
  // the color table.
  if (start + pixelOffset > stream.Position()) stream.SetPosition(start + pixelOffset);
  if (stream.Remaining() < 0) throw EReadError("Stream read error");

  const std::int64_t rows = std::abs(std::int64_t{header.Height});
  // The minimum of one bit keeps the divisor above 0 when the header claims 0 bits, a depth that
  // the constructor rejects.
  if (!compressed && rows > stream.Remaining() / RowStride(header.Width, std::max(bitCount, 1))) {
    throw EReadError("Stream read error");
  }
  // A run of up to 255 pixels takes at least two bytes, so this data cannot contain a larger image.
  if (compressed && RowStride(header.Width, bitCount) > (stream.Remaining() * 128 + 4096) / rows) RaiseInvalid();
  auto image = std::make_shared<TDIBSharedImage>(header.Width, static_cast<std::int32_t>(rows), bitCount);
  image->Masks = masks;
  image->ColorTable = colors;
  if (compressed) {
    std::vector<std::byte> data(
        std::min<std::int64_t>(header.ImageSize != 0 ? header.ImageSize : MaxSize, stream.Remaining()));
    stream.ReadBuffer(data.data(), static_cast<std::int64_t>(data.size()));
    image->ExpandRLE(data);
  } else {
    image->ReadRows(stream, header.Height < 0);
    if (bitCount == 32 && masks != TDIBColorMasks()) image->OrderChannels();
  }
  return image;
}

void TDIBSharedImage::ReadRows(TStream& stream, bool topDown) {
  if (topDown) return stream.ReadBuffer(Memory.get(), Size());
  for (std::int32_t y = Height - 1; y >= 0; --y) stream.ReadBuffer(Row(y), Stride);
}

/// Moves the channels of 32-bit pixels to the places that all images use.
void TDIBSharedImage::OrderChannels() {
  TPixel* pixels = PixelsAt(Memory.get());
  for (std::int64_t i = 0; i < Size() / 4; ++i) pixels[i] = UnpackMaskedRGB(Masks, pixels[i]);
  // The masks described the old layout and no longer apply.
  Masks = {};
}

/// The data begins with the bottom row. Pixels that it skips keep color 0, and those outside the image are ignored.
void TDIBSharedImage::ExpandRLE(std::span<const std::byte> data) {
  ByteReader reader(data);
  const auto next = [&] { return reader.Get<std::uint8_t>(); };
  std::int32_t x = 0, y = Height - 1;
  // Pixels past the right edge are dropped without advancing x. The loop condition guards y, which
  // changes only in branches that store no pixels.
  const auto put = [&](unsigned index) {
    if (x < Width) SetIndexAt(x++, y, index);
  };
  while (y >= 0 && reader.Remaining() >= 2) {
    const unsigned count = next(), value = next();
    if (count > 0) {
      // With 4 bits the two halves of the byte alternate, high half first: count 5 and value 0x3A
      // give 3, A, 3, A, 3.
      for (unsigned i = 0; i < count; ++i) put(BitCount == 8 ? value : value >> (i % 2 ? 0 : 4) & 15);
    } else if (value == 0) {
      x = 0;
      --y;
    } else if (value == 1) {
      return;
    } else if (value == 2) {
      x = std::min(x + next(), Width);
      y -= next();
    } else {
      // A literal run is padded to an even number of bytes: 5 pixels of 4 bits take 3 bytes and
      // one of padding. If the data ends early, so does the run.
      const unsigned bytes = BitCount == 8 ? value : (value + 1) / 2;
      const auto run = reader.Take(std::min<std::size_t>(bytes, reader.Remaining()));
      for (unsigned i = 0; i < value && i * BitCount / 8 < run.size(); ++i) {
        const unsigned byte = static_cast<unsigned>(run[i * BitCount / 8]);
        put(BitCount == 8 ? byte : byte >> (i % 2 ? 0 : 4) & 15);
      }
      if (bytes % 2) reader.Skip(1);
    }
  }
}

void TDIBSharedImage::WriteDIB(TStream& stream) const {
  stream.Put(InfoHeader);
  stream.Put(Width);
  // A negative height marks rows stored from the top, so the memory can be written as it is.
  stream.Put(-Height);
  stream.Put(std::uint16_t{1});
  stream.Put(static_cast<std::uint16_t>(BitCount));
  stream.Put(BitCount == 16 ? DIBCompression::BitFields : DIBCompression::None);
  stream.Put(Size());
  stream.Put(std::uint64_t{0});
  // With zero colors used, ColorCount falls back to the full table for the bit count, which is
  // what is written below.
  stream.Put(std::uint64_t{0});
  if (BitCount == 16) {
    stream.Put(Masks.RedMask);
    stream.Put(Masks.GreenMask);
    stream.Put(Masks.BlueMask);
  }
  stream.WriteBuffer(ColorTable.data(), 4 * ColorTableCount());
  stream.WriteBuffer(Memory.get(), Size());
}

}  // namespace meshlo
