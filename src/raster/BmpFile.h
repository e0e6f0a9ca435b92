#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "raster/Bitmap.h"
#include "runtime/Streams.h"

namespace meshlo {

/// The information header of a BMP image with its palette, as icons hold it too.
struct BmpHeader {
  std::int32_t Width = 0;
  std::int32_t Height = 0;  // negative when the top row comes first
  std::int32_t BitCount = 0;
  std::vector<std::array<std::uint8_t, 4>> Palette;  // blue, green, red, unused
};

/// Raises EInvalidGraphic for what is not an uncompressed image of 1, 4, 8, 24 or 32 bits.
BmpHeader ReadBmpHeader(TStream& stream);
/// The format in which the pixels come out.
TPixelFormat BmpPixelFormat(const BmpHeader& header);
/// Raises EInvalidGraphic when the stream is too short for the size or a pixel is not in the palette.
std::shared_ptr<TBitmapImage> ReadBmpPixels(TStream& stream, const BmpHeader& header);

void WriteBmp(TStream& stream, const TBitmapImage& image);

[[noreturn]] void RaiseInvalidBitmap();

}  // namespace meshlo
