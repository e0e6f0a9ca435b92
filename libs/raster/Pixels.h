#pragma once

#include <cstdint>

namespace meshlo {

/// A pixel: 0xAARRGGBB, in memory blue, green, red, alpha. The colors of 32-bit images are normally premultiplied.
using TPixel = std::uint32_t;

inline TPixel* PixelsAt(std::uint8_t* address) { return reinterpret_cast<TPixel*>(address); }

/// The position of red, green and blue in the pixels of a stored image.
struct TDIBColorMasks {
  std::uint32_t RedMask = 0xFF0000, GreenMask = 0xFF00, BlueMask = 0xFF;
  int RedBits = 8, GreenBits = 8, BlueBits = 8;
  int RedPosition = 16, GreenPosition = 8, BluePosition = 0;
  bool operator==(const TDIBColorMasks&) const = default;
};

/// Returns masks with these numbers of bits, blue in the lowest ones.
TDIBColorMasks ColorMasksFromBits(int red, int green, int blue);
TDIBColorMasks BuildColorMasks(std::uint32_t red, std::uint32_t green, std::uint32_t blue);
/// Returns an opaque pixel. Channels are scaled, so that the highest stored value becomes 255.
TPixel UnpackMaskedRGB(const TDIBColorMasks& masks, std::uint32_t value);
std::uint32_t PackMaskedRGB(const TDIBColorMasks& masks, TPixel pixel);

/// Converts between a pixel and a TColor by swapping bytes 0 and 2. The top byte is kept.
constexpr std::uint32_t ExchangeRedBlue(std::uint32_t color) {
  return (color & 0xFF00FF00) | (color >> 16 & 0xFF) | (color & 0xFF) << 16;
}

}  // namespace meshlo
