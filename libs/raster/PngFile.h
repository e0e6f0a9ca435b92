#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "raster/SharedImage.h"

namespace meshlo {

struct PngImage {
  std::shared_ptr<TDIBSharedImage> Pixels;  // 32 bits, not premultiplied
  std::uint32_t PixelsPerMeter = 0;         // 0 if the file does not specify it
};

/// Reads PNG files of all color types and depths. Throws EInvalidGraphic if the file is damaged or truncated.
PngImage DecodePng(std::span<const std::byte> file);

/// Saves red, green and blue from rows whose pixels have `pixelSize` bytes, 3 or 4. `filtered` makes smaller files.
std::vector<std::byte> EncodePng(std::int32_t width, std::span<const std::uint8_t* const> rows, int pixelSize,
                                 std::uint32_t pixelsPerMeter, bool filtered);

}  // namespace meshlo
