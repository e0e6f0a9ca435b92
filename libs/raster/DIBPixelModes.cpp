/*
 * Supplies the functions that read, set and blend one pixel. SetDrawMode picks them by depth and
 * mode and stores them as pointers, which drawing code then calls without further tests. The
 * choice reflects the bit depth at the time of the call, so a new depth needs a new call.
 */
#include <algorithm>
#include <cstring>

#include "raster/DIB.h"

// The operators for single pixels. There is a set for each depth and pixel mode, so that drawing functions need not
// test them.

namespace meshlo {

namespace {

template <int Bytes>
TPixel Get(const std::uint8_t* pixel) {
  // Starts at zero because three copied bytes leave the top byte untouched.
  TPixel value = 0;
  std::memcpy(&value, pixel, Bytes);
  return value;
}

template <int Bytes>
void Set(std::uint8_t* pixel, TPixel color, int) {
  std::memcpy(pixel, &color, Bytes);
}

/// Replaces each byte by the clamped result of `work(pixel byte, color byte)`.
template <int Bytes, class Work>
void Each(std::uint8_t* pixel, TPixel color, Work work) {
  for (int i = 0; i < Bytes; ++i, color >>= 8) {
    pixel[i] = static_cast<std::uint8_t>(std::clamp(work(int(pixel[i]), int(color & 0xFF)), 0, 255));
  }
}

// Alpha runs from 0 for the pixel to 256 for the color. The shift applies to the product and
// rounds down: Mix(200, 100, 128) is 200 - 50 = 150.
int Mix(int pixel, int color, int alpha) { return pixel + ((color - pixel) * alpha >> 8); }

template <int Bytes>
void Blend(std::uint8_t* pixel, TPixel color, int alpha, int) {
  if (Bytes == 4 && alpha >= 0 && alpha <= 256) {
    // Calculate two channels at a time, with eight free bits above each.
    constexpr TPixel low = 0x00FF00FF;
    const TPixel old = Get<4>(pixel), share = static_cast<TPixel>(alpha), rest = 256 - share;
    // The shares add up to 256, so a channel reaches at most 255 * 256 = 65280 and cannot carry
    // into its neighbor. The result equals that of Mix.
    const TPixel even = (old & low) * rest + (color & low) * share;
    const TPixel odd = (old >> 8 & low) * rest + (color >> 8 & low) * share;
    // The odd channels already stand in their final bytes, only the even ones must move down.
    return Set<4>(pixel, (even >> 8 & low) | (odd & ~low), 0);
  }
  // Other alphas can leave the byte range and need the clamping.
  Each<Bytes>(pixel, color, [alpha](int p, int c) { return Mix(p, c, alpha); });
}

template <int Bytes>
void Add(std::uint8_t* pixel, TPixel color, int) {
  Each<Bytes>(pixel, color, [](int p, int c) { return p + c; });
}

template <int Bytes>
void AddAlpha(std::uint8_t* pixel, TPixel color, int alpha, int) {
  Each<Bytes>(pixel, color, [alpha](int p, int c) { return p + (c * alpha >> 8); });
}

template <int Bytes>
void Subtract(std::uint8_t* pixel, TPixel color, int) {
  Each<Bytes>(pixel, color, [](int p, int c) { return p - c; });
}

template <int Bytes>
void SubtractAlpha(std::uint8_t* pixel, TPixel color, int alpha, int) {
  Each<Bytes>(pixel, color, [alpha](int p, int c) { return p - (c * alpha >> 8); });
}

void SetChannel(std::uint8_t* pixel, TPixel color, int channel) {
  pixel[channel] = static_cast<std::uint8_t>(color >> 8 * channel);
}

void BlendChannel(std::uint8_t* pixel, TPixel color, int alpha, int channel) {
  pixel[channel] = static_cast<std::uint8_t>(Mix(pixel[channel], int(color >> 8 * channel & 0xFF), alpha));
}

struct Operators {
  void (*Set)(std::uint8_t*, TPixel, int);
  void (*Blend)(std::uint8_t*, TPixel, int, int);
};

template <int Bytes>
Operators OperatorsFor(TDIBPixelMode mode) {
  switch (mode) {
    case TDIBPixelMode::pmAdd:
      return {Add<Bytes>, AddAlpha<Bytes>};
    case TDIBPixelMode::pmSubtract:
      return {Subtract<Bytes>, SubtractAlpha<Bytes>};
    case TDIBPixelMode::pmChannel:
      // These touch a single byte, so they serve both depths.
      return {SetChannel, BlendChannel};
    default:
      return {Set<Bytes>, Blend<Bytes>};
  }
}

}  // namespace

void TDIB::SetDrawMode(TDIBPixelMode mode) {
  pixelMode_ = mode;
  const bool three = bitDepth_ == 24;
  const Operators operators = three ? OperatorsFor<3>(mode) : OperatorsFor<4>(mode);
  getPixel_ = three ? Get<3> : Get<4>;
  setPixel_ = operators.Set;
  blendPixel_ = operators.Blend;
}

}  // namespace meshlo
