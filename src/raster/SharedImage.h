#pragma once

#include <array>
#include <cstdint>
#include <cstdlib>
#include <memory>

#include "raster/Pixels.h"
#include "runtime/Streams.h"

namespace meshlo {

enum class DIBCompression : std::uint32_t { None = 0, RLE8 = 1, RLE4 = 2, BitFields = 3 };

/// The pixels that images share: rows from the top, each a multiple of four bytes. Main thread only.
class TDIBSharedImage {
 public:
  using Colors = std::array<TPixel, 256>;

  /// The image that all empty images share.
  TDIBSharedImage() = default;
  /// All pixels zero. Raises EInvalidGraphic for a size below 1 x 1 or of 2 GiB and more.
  TDIBSharedImage(std::int32_t width, std::int32_t height, int bitCount, bool memoryImage = true);

  /// Reads a BMP body, from the header's own size on. `pixelOffset` counts from there, 0 when it is not known. Raises
  /// EInvalidGraphic or EReadError; nothing at all in the stream gives an empty image.
  static std::shared_ptr<TDIBSharedImage> ReadDIB(TStream& stream, std::uint32_t pixelOffset);
  void WriteDIB(TStream& stream) const;
  std::uint32_t BitmapInfoSize() const { return 40 + (BitCount == 16 ? 12 : 0) + 4 * ColorTableCount(); }

  std::shared_ptr<TDIBSharedImage> Duplicate(bool memoryImage) const;

  bool Empty() const { return Memory == nullptr; }
  std::uint32_t Size() const { return static_cast<std::uint32_t>(Stride * Height); }
  int ColorTableCount() const { return BitCount > 0 && BitCount <= 8 ? 1 << BitCount : 0; }
  std::uint8_t* Row(std::int32_t y) const { return Memory.get() + y * Stride; }
  /// As an opaque pixel, whatever the depth; 32-bit pixels come out as they are.
  TPixel ColorAt(std::int32_t x, std::int32_t y) const;
  /// The stored bits of one pixel of up to 8 bits.
  unsigned IndexAt(std::int32_t x, std::int32_t y) const;
  void SetIndexAt(std::int32_t x, std::int32_t y, unsigned index);

  std::int32_t Width = 0;
  std::int32_t Height = 0;
  int BitCount = 0;
  std::int64_t Stride = 0;
  /// Scratch images of this kind give their memory back when they are released.
  bool MemoryImage = true;
  TDIBColorMasks Masks;
  Colors ColorTable{};
  std::unique_ptr<std::uint8_t[], decltype(&std::free)> Memory{nullptr, &std::free};

 private:
  void ReadRows(TStream& stream, bool topDown);
  void OrderChannels();
  void ExpandRLE(std::span<const std::byte> data);
};

/// The table that images of 1, 4 or 8 bits get when colours are converted to them.
TDIBSharedImage::Colors StandardColorTable(int bitCount);
/// The entry of that table that is nearest to the colour.
unsigned StandardColorIndex(int bitCount, TPixel color);

}  // namespace meshlo
