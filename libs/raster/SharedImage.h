#pragma once

#include <array>
#include <cstdint>
#include <cstdlib>
#include <memory>

#include "raster/Pixels.h"
#include "runtime/Streams.h"

namespace meshlo {

enum class DIBCompression : std::uint32_t { None = 0, RLE8 = 1, RLE4 = 2, BitFields = 3 };

/// Pixels that images share. Rows are stored from the top, and each has a multiple of four bytes. Main thread only.
class TDIBSharedImage {
 public:
  using Colors = std::array<TPixel, 256>;

  /// Creates an image without pixels.
  TDIBSharedImage() = default;
  /// Creates an image with all pixels zero. Throws EInvalidGraphic if it is smaller than 1 x 1, has 2 GiB or more, or
  /// an unknown bit count.
  TDIBSharedImage(std::int32_t width, std::int32_t height, int bitCount, bool memoryImage = true);

  /// Reads a BMP file from the position behind its file header. `pixelOffset` counts from there, and is 0 if unknown.
  /// Throws EInvalidGraphic or EReadError. At the end of a stream it returns an empty image.
  static std::shared_ptr<TDIBSharedImage> ReadDIB(TStream& stream, std::uint32_t pixelOffset);
  void WriteDIB(TStream& stream) const;
  std::uint32_t BitmapInfoSize() const { return 40 + (BitCount == 16 ? 12 : 0) + 4 * ColorTableCount(); }

  std::shared_ptr<TDIBSharedImage> Duplicate(bool memoryImage) const;

  bool Empty() const { return Memory == nullptr; }
  std::uint32_t Size() const { return static_cast<std::uint32_t>(Stride * Height); }
  int ColorTableCount() const { return BitCount > 0 && BitCount <= 8 ? 1 << BitCount : 0; }
  std::uint8_t* Row(std::int32_t y) const { return Memory.get() + y * Stride; }
  /// Returns an opaque pixel. Only images of 32 bits keep their alpha.
  TPixel ColorAt(std::int32_t x, std::int32_t y) const;
  /// Returns the color index of a pixel, for images of up to 8 bits.
  unsigned IndexAt(std::int32_t x, std::int32_t y) const;
  void SetIndexAt(std::int32_t x, std::int32_t y, unsigned index);

  std::int32_t Width = 0;
  std::int32_t Height = 0;
  int BitCount = 0;
  std::int64_t Stride = 0;
  /// Plain memory, as opposed to pixels that a canvas can draw on. ReleaseScratchDIB frees the pixels of plain images.
  bool MemoryImage = true;
  TDIBColorMasks Masks;
  Colors ColorTable{};
  std::unique_ptr<std::uint8_t[], decltype(&std::free)> Memory{nullptr, &std::free};

 private:
  void ReadRows(TStream& stream, bool topDown);
  void OrderChannels();
  void ExpandRLE(std::span<const std::byte> data);
};

/// Returns the color table for images of 1, 4 or 8 bits that are converted from more colors.
TDIBSharedImage::Colors StandardColorTable(int bitCount);
/// Returns the entry of that table that is nearest to the color.
unsigned StandardColorIndex(int bitCount, TPixel color);

}  // namespace meshlo
