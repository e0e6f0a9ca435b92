#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "raster/Pixels.h"
#include "runtime/Exceptions.h"

namespace meshlo {

MESHLO_EXCEPTION(EPNGError, Exception);

struct PngImage {
  std::int32_t Width = 0;
  std::int32_t Height = 0;
  std::uint32_t PixelsPerMeter = 0;  // 0 when the file does not say
  std::vector<TPixel> Pixels;        // not premultiplied
};

/// Any colour type and depth. Raises EPNGError for what is damaged or cut off.
PngImage DecodePng(std::span<const std::byte> file);

/// `rows` holds red, green and blue of each pixel. `filtered` makes smaller files.
std::vector<std::byte> EncodePng(std::int32_t width, std::int32_t height, std::uint32_t pixelsPerMeter, bool filtered,
                                 std::span<const std::uint8_t> rows);

}  // namespace meshlo
