/*
 * Converts between pixels packed with arbitrary channel masks and 32-bit pixels. BuildColorMasks
 * derives a position and a width from each mask once; unpacking and packing then use these to
 * shift each channel and scale it to or from 8 bits.
 */
#include "raster/Pixels.h"

#include <bit>

namespace meshlo {

namespace {

struct Channel {
  int Position, Bits;
};

/// Finds the lowest group of adjacent set bits.
Channel FindChannel(std::uint32_t mask) {
  if (mask == 0) return {0, 0};
  const int position = std::countr_zero(mask);
  return {position, std::countr_one(mask >> position)};
}

/// Extends a channel to 8 bits by repeating its upper bits, so that the highest value becomes 255.
std::uint32_t Widen(std::uint32_t value, int position, int bits) {
  if (bits <= 0) return 0;
  // The 64-bit shift stays defined even for a channel of 32 bits.
  value = value >> position & ((std::uint64_t{1} << bits) - 1);
  if (bits >= 8) return value >> (bits - 8);
  std::uint32_t result = value << (8 - bits);
  // Each pass doubles the number of valid bits. The 5-bit value 10110 starts as 10110000 and
  // becomes 10110101.
  for (int filled = bits; filled < 8; filled *= 2) result |= result >> filled;
  return result;
}

std::uint32_t Narrow(std::uint32_t byte, int position, int bits) {
  // Drops the low bits: for 5 bits, 181 becomes 22. With 0 bits the shift by 8 leaves 0.
  return (bits >= 8 ? byte << (bits - 8) : byte >> (8 - bits)) << position;
}

}  // namespace

TDIBColorMasks BuildColorMasks(std::uint32_t red, std::uint32_t green, std::uint32_t blue) {
  const Channel r = FindChannel(red), g = FindChannel(green), b = FindChannel(blue);
  return {red, green, blue, r.Bits, g.Bits, b.Bits, r.Position, g.Position, b.Position};
}

TDIBColorMasks ColorMasksFromBits(int red, int green, int blue) {
  return BuildColorMasks(((1u << red) - 1) << (green + blue), ((1u << green) - 1) << blue, (1u << blue) - 1);
}

TPixel UnpackMaskedRGB(const TDIBColorMasks& m, std::uint32_t value) {
  return 0xFF000000 | Widen(value, m.RedPosition, m.RedBits) << 16 | Widen(value, m.GreenPosition, m.GreenBits) << 8 |
         Widen(value, m.BluePosition, m.BlueBits);
}

std::uint32_t PackMaskedRGB(const TDIBColorMasks& m, TPixel pixel) {
  return (Narrow(pixel >> 16 & 0xFF, m.RedPosition, m.RedBits) & m.RedMask) |
         (Narrow(pixel >> 8 & 0xFF, m.GreenPosition, m.GreenBits) & m.GreenMask) |
         (Narrow(pixel & 0xFF, m.BluePosition, m.BlueBits) & m.BlueMask);
}

}  // namespace meshlo
