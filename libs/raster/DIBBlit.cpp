/*
 * Copies, blends, crops and enlarges rectangles of pixels. The blits between images, apart from
 * CopyWithBorder, first pass their rectangle through ClipSource, which trims it and moves the
 * target corner to match; after that they address rows without further checks.
 * TrimTransparentBorders hands negative margins to ResizeCanvas, which draws a copy of the old
 * image back through DrawDIB or CopyWithBorder.
 */
#include <algorithm>
#include <cstring>

#include "bindings/SignalLibrary.h"
#include "raster/DIB.h"
#include "raster/Kernels.h"

namespace meshlo {

namespace {

// Equal pixel sizes go through memmove because both rows may overlap within one image. Otherwise
// one size must be 3 and the other 4: the color bytes are copied singly, and a new alpha byte
// becomes 255 because a 24-bit source has none.
void CopyRow(std::uint8_t* to, int toBytes, const std::uint8_t* from, int fromBytes, int count) {
  if (toBytes == fromBytes) {
    std::memmove(to, from, std::size_t(count) * toBytes);
    return;
  }
  for (int i = 0; i < count; ++i, to += toBytes, from += fromBytes) {
    to[0] = from[0], to[1] = from[1], to[2] = from[2];
    if (toBytes == 4) to[3] = 255;
  }
}

}  // namespace

/// Like ClipBlit, but first clips the source rectangle to this image.
bool TDIB::ClipSource(const TDIB& dest, std::int32_t& x, std::int32_t& y, TRect& source) const {
  const TRect inside = Intersection(source, AllPixels());
  if (inside.Empty() || !bits_ || !dest.bits_) return false;
  // What is cut off at the left or top also moves the target. If source.Left is -5 and the image
  // starts at 0, x grows by 5, so the remaining pixels land where they would have without
  // clipping.
  x += inside.Left - source.Left;
  y += inside.Top - source.Top;
  source = inside;
  return ClipBlit(dest, x, y, source);
}

// Converts a source below 24 bits in place when the depths differ, so this image itself stays
// changed afterwards. A target below 24 bits accepts pixels of its own depth only.
void TDIB::DrawDIB(TDIB& dest, std::int32_t x, std::int32_t y, TRect source) {
  if (GetEmpty()) return;
  if (bitDepth_ < 24 && bitDepth_ != dest.bitDepth_) SetBitDepth(24);
  if (bytesPerPixel_ == 0 || (bitDepth_ != dest.bitDepth_ && dest.bitDepth_ < 24)) return;
  if (!ClipSource(dest, x, y, source)) return;
  const int height = source.Height();
  // Within one image, rows that would be overwritten are copied first.
  const bool upwards = &dest == this && y > source.Top;
  for (int i = 0; i < height; ++i) {
    // When ten rows starting at 0 move down by two, row 9 goes to row 11 first and row 0 goes to
    // row 2 last.
    const int row = upwards ? height - 1 - i : i;
    CopyRow(dest.PixelAddress(x, y + row), dest.bytesPerPixel_, PixelAddress(source.Left, source.Top + row),
            bytesPerPixel_, source.Width());
  }
}

void TDIB::MakeRectOpaque(TRect rect) {
  if (bitDepth_ != 32 || !ClipToRect(rect)) return;
  for (std::int32_t y = rect.Top; y < rect.Bottom; ++y) {
    TPixel* row = PixelsAt(PixelAddress(rect.Left, y));
    for (int i = 0; i < rect.Width(); ++i) row[i] |= 0xFF000000;
  }
}

// Blends with one constant alpha for the whole rectangle; zero or less draws nothing.
void TDIB::CopyDIBAlpha(TDIB& dest, std::int32_t x, std::int32_t y, TRect source, int alpha) {
  if (alpha < 1 || dest.bitDepth_ < 24 || GetEmpty()) return;
  if (bitDepth_ != dest.bitDepth_) {
    // Convert a copy, because the source must keep its depth and its alpha.
    Owned<TDIB> converted = CreateCopy(*this);
    converted->SetBitDepth(dest.bitDepth_);
    return converted->CopyDIBAlpha(dest, x, y, source.Moved(originX_, originY_), alpha);
  }
  if (!ClipSource(dest, x, y, source)) return;
  const auto compose = bitDepth_ == 24 ? ippiAlphaCompC_8u_C3R : ippiAlphaCompC_8u_C4R;
  std::uint8_t* target = dest.PixelAddress(x, y);
  const int targetStride = static_cast<int>(dest.stride_);
  // The target is both the second operand, at full weight, and the result. Alpha is capped before
  // the cast because 256 would wrap to 0 in a byte.
  compose(PixelAddress(source.Left, source.Top), static_cast<int>(stride_),
          static_cast<std::uint8_t>(std::min(alpha, 255)), target, targetStride, 255, target, targetStride,
          {source.Width(), source.Height()}, ippAlphaOver);
}

// The sign of alpha selects the operation: -64 mixes the rows with strength 64, 1 to 255 lays them
// over the target with that extra alpha, and 256 or more does so without it.
void TDIB::DrawDIBAlpha(TDIB& dest, std::int32_t x, std::int32_t y, TRect source, int alpha) {
  if (alpha == 0 || bitDepth_ != 32 || dest.bitDepth_ != 32 || !ClipSource(dest, x, y, source)) return;
  const int width = source.Width();
  for (int i = 0; i < source.Height(); ++i) {
    TPixel* to = PixelsAt(dest.PixelAddress(x, y + i));
    const TPixel* from = PixelsAt(PixelAddress(source.Left, source.Top + i));
    if (alpha < 0) {
      MixRow(to, from, width, std::min(-alpha, 256));
    } else if (alpha < 256) {
      OverRowAlpha(to, from, width, alpha);
    } else {
      OverRow(to, from, width);
    }
  }
}

// Combines two sources of equal depth, at least 24 bits, into dest. Both alphas are cast to bytes,
// so they must lie between 0 and 255.
void TDIB::ComposeDIBAlpha(TDIB& source2, std::int32_t x2, std::int32_t y2, TDIB& dest, std::int32_t x, std::int32_t y,
                           TRect source, int alphaType, int alpha1, int alpha2) {
  constexpr int premultiplying = 6;
  // Kept to learn how far clipping moves the target. If three columns are cut off the left, the
  // second source must also start three columns later.
  const std::int32_t oldX = x, oldY = y;
  if (bitDepth_ < 24 || bitDepth_ != dest.bitDepth_ || bitDepth_ != source2.bitDepth_) return;
  if (!ClipSource(dest, x, y, source)) return;
  // Pixels outside the second source are not changed.
  TRect other = {x2 + x - oldX, y2 + y - oldY, x2 + x - oldX + source.Width(), y2 + y - oldY + source.Height()};
  // Clipping the second source can trim more from the left or top; the distance from this corner
  // then shifts the start in the first source by the same amount.
  const TPoint corner = {other.Left, other.Top};
  if (!source2.ClipSource(dest, x, y, other)) return;
  if (!PremultipliedAlpha) alphaType += premultiplying;
  const auto compose = bitDepth_ == 24 ? ippiAlphaCompC_8u_C3R : ippiAlphaCompC_8u_C4R;
  compose(PixelAddress(source.Left + other.Left - corner.X, source.Top + other.Top - corner.Y),
          static_cast<int>(stride_), static_cast<std::uint8_t>(alpha1), source2.PixelAddress(other.Left, other.Top),
          static_cast<int>(source2.stride_), static_cast<std::uint8_t>(alpha2), dest.PixelAddress(x, y),
          static_cast<int>(dest.stride_), {other.Width(), other.Height()}, static_cast<IppiAlphaType>(alphaType));
}

// The border is measured around the part of area that lies inside this image. It repeats the
// nearest edge pixel, or is zero when replicate is false.
void TDIB::CopyWithBorder(TDIB& dest, std::int32_t x, std::int32_t y, const TRect& area, TPoint topLeft,
                          TPoint bottomRight, bool replicate) {
  const TRect source = Intersection(area, AllPixels());
  if (source.Empty() || bitDepth_ != dest.bitDepth_) return;
  const TRect target = {x, y, x + topLeft.X + source.Width() + bottomRight.X,
                        y + topLeft.Y + source.Height() + bottomRight.Y};
  const TRect drawn = Intersection(target, dest.AllPixels());
  for (std::int32_t ty = drawn.Top; ty < drawn.Bottom; ++ty) {
    const std::int32_t sy = source.Top + ty - y - topLeft.Y;
    for (std::int32_t tx = drawn.Left; tx < drawn.Right; ++tx) {
      // With a left border of 2, and x and source.Left both 0, column 0 gives sx = -2, which the
      // clamp below turns into edge column 0.
      const std::int32_t sx = source.Left + tx - x - topLeft.X;
      std::uint8_t* to = dest.PixelAddress(tx, ty);
      if (replicate || source.Contains({sx, sy})) {
        std::memcpy(
            to,
            PixelAddress(std::clamp(sx, source.Left, source.Right - 1), std::clamp(sy, source.Top, source.Bottom - 1)),
            bytesPerPixel_);
      } else {
        std::memset(to, 0, bytesPerPixel_);
      }
    }
  }
}

// Positive margins add pixels and negative ones crop. For a width of 100 with Left = -5 and Right
// = 3, columns 5 to 99 move to 0 and the new width is 98, with columns 95 to 97 as fresh border.
void TDIB::ResizeCanvas(const TRect& margins, int fillMode, TPixel color) {
  constexpr int paint = 0, replicate = 1;
  if (GetEmpty()) return;
  const TRect grow = {std::max(margins.Left, 0), std::max(margins.Top, 0), std::max(margins.Right, 0),
                      std::max(margins.Bottom, 0)};
  const TRect source = {grow.Left - margins.Left, grow.Top - margins.Top, width_ + margins.Right - grow.Right,
                        height_ + margins.Bottom - grow.Bottom};
  // SetSize changes this image, so the old pixels must be saved first.
  Owned<TDIB> copy = CreateCopy(*this);
  SetSize(width_ + margins.Left + margins.Right, height_ + margins.Top + margins.Bottom, bitDepth_);
  if (GetEmpty()) return;
  if (fillMode == replicate && bitDepth_ == 32) {
    copy->CopyWithBorder(*this, 0, 0, source, {grow.Left, grow.Top}, {grow.Right, grow.Bottom}, true);
    return;
  }
  copy->DrawDIB(*this, grow.Left, grow.Top, source);
  if (fillMode != paint) return;
  // The side strips stop at the top and bottom strips, which own the corners.
  FillRectAlpha({0, grow.Top, grow.Left, height_ - grow.Bottom}, color);
  FillRectAlpha({width_ - grow.Right, grow.Top, width_, height_ - grow.Bottom}, color);
  FillRectAlpha({0, 0, width_, grow.Top}, color);
  FillRectAlpha({0, height_ - grow.Bottom, width_, height_}, color);
}

void TDIB::TrimTransparentBorders() {
  if (bitDepth_ != 32 || GetEmpty()) return;
  // Starts inverted, so the first pixel found sets all four sides, and an image without content
  // stays empty.
  TRect content = {MaxInt, MaxInt, 0, 0};
  for (std::int32_t y = 0; y < height_; ++y) {
    const TPixel* row = PixelsAt(ScanLine(y));
    for (std::int32_t x = 0; x < width_; ++x) {
      // A pixel counts as content if any of its 32 bits is set, even when its alpha is 0.
      if (row[x] == 0) continue;
      content = {std::min(content.Left, x), std::min(content.Top, y), std::max(content.Right, x + 1), y + 1};
    }
  }
  if (content.Empty()) return ReleasePixels();
  // Offsets add up over repeated trims, so they keep referring to the first, untrimmed image.
  TrimOffset.X += content.Left;
  TrimOffset.Y += content.Top;
  ResizeCanvas({-content.Left, -content.Top, content.Right - width_, content.Bottom - height_}, 0, 0);
}

}  // namespace meshlo
