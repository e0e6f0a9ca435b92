#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "raster/Bitmap.h"
#include "runtime/Streams.h"

namespace meshlo {

/// The information header of a BMP image and its palette. Icon files contain the same.
struct BmpHeader {
  std::int32_t Width = 0;
  std::int32_t Height = 0;  // negative if the rows are stored from the top
  std::int32_t BitCount = 0;
  std::vector<std::array<std::uint8_t, 4>> Palette;  // blue, green, red, unused
};

/// Throws EInvalidGraphic unless the image is uncompressed and has 1, 4, 8, 24 or 32 bits per pixel.
BmpHeader ReadBmpHeader(TStream& stream);
/// Returns the format of the pixels that ReadBmpPixels returns.
TPixelFormat BmpPixelFormat(const BmpHeader& header);
/// Throws EInvalidGraphic if the stream is too short for the size, or a pixel is not in the palette.
std::shared_ptr<TBitmapImage> ReadBmpPixels(TStream& stream, const BmpHeader& header);

void WriteBmp(TStream& stream, const TBitmapImage& image);

[[noreturn]] void RaiseInvalidBitmap();

}  // namespace meshlo
