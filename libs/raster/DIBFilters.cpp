/*
 * Resizes, warps, recolors and blurs parts of an image, with row kernels, pixel loops and the ippi
 * functions of the signal library. Methods test the bit depth and cut their rectangles before they
 * compute addresses, because the ippi functions work on raw pointers; arguments that do not fit
 * end the call without drawing. ScaleImage replaces the image's own pixels: it copies them,
 * changes its size and lets ResampleRect draw the copy back. AddShadow chains the mask, blur and
 * multiply methods, and its steps depend on their order.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "bindings/SignalLibrary.h"
#include "raster/Color.h"
#include "raster/DIB.h"
#include "raster/Kernels.h"

namespace meshlo {

namespace {

// Travels in the same int as the interpolation mode. ResampleRect removes only its two border
// flags, so this bit reaches the resize function.
constexpr int SmoothEdges = 0x40000000;
constexpr int BorderWidth = 3;  // the reach of the widest kernel

IppiRect ToRegion(const TRect& rect) { return {rect.Left, rect.Top, rect.Width(), rect.Height()}; }

std::int32_t Scaled(std::int32_t length, double factor) {
  // Ties go to the even number: 5 * 1.5 = 7.5 gives 8, and 3 * 1.5 = 4.5 gives 4. The lower limit
  // keeps a tiny factor from producing an empty image, the upper one keeps the cast in range.
  return static_cast<std::int32_t>(std::clamp(std::nearbyint(length * factor), 1.0, double(MaxInt)));
}

}  // namespace

void TDIB::SetPPI(std::int32_t value, int flags) {
  if (value == PPI) return;
  const std::int32_t next = std::max(value, 96);
  // Both values count as at least 96, so a PPI that is still 0 cannot divide by zero. Going from 0
  // or 96 to 144 scales by 1.5.
  const double ratio = double(next) / std::max(PPI, 96);
  PPI = next;
  ScaleImageUniform(flags, ratio);
}

void TDIB::ScaleImage(int flags, double xFactor, double yFactor) {
  // The negated comparisons also reject factors that are NaN.
  if (GetEmpty() || external_ || !(xFactor > 0) || !(yFactor > 0)) return;
  int interpolation = IPPI_INTER_NN;
  if (!(flags & ScaleNearest)) {
    // Shrinking in either direction selects averaging over the covered source pixels, unless the
    // flags forbid it.
    const bool average = std::min(xFactor, yFactor) < 1 && !(flags & ScaleWithoutAverage);
    interpolation =
        (average ? IPPI_INTER_SUPER : IPPI_INTER_LANCZOS) | (flags & (ScaleIntoTransparent | ScaleOverEdge));
  }
  // This must precede the copy, since ResampleRect draws nothing between images of different
  // depth.
  if (bitDepth_ < (flags & ScaleNearest ? 8 : 24)) SetBitDepth(24);

  const std::vector<TRect> cells = Cells();
  Owned<TDIB> copy = CreateCopy(*this);
  // One cell is rounded and then multiplied, so that all cells stay equally wide: three cells of
  // 15 pixels at 1.5 become 3 * 22 = 66, not 68.
  const std::int32_t newCellWidth = Scaled(cells.empty() ? width_ : cells[0].Width(), xFactor);
  const std::int32_t newWidth = static_cast<std::int32_t>(std::max<std::size_t>(cells.size(), 1)) * newCellWidth;
  SetSize(newWidth, Scaled(height_, yFactor), bitDepth_);
  CellsScaled(newCellWidth);
  // Adapts the factors to the rounded size, so that the copy fills it to the edge. A width of 5 at
  // 1.5 becomes 8, which makes the factor 1.6.
  if (!(flags & ScaleExactly)) {
    xFactor = double(width_) / copy->width_;
    yFactor = double(height_) / copy->height_;
  }
  // Cells are drawn one by one, because an interpolating kernel would otherwise mix pixels of
  // neighboring cells along their common edge.
  if (cells.size() > 1 && interpolation != IPPI_INTER_NN) {
    std::int32_t left = 0;
    for (const TRect& cell : cells) {
      copy->ResampleRect(*this, cell, {left, 0, left + newCellWidth, height_}, xFactor, yFactor, 0, 0,
                         interpolation | SmoothEdges);
      left += newCellWidth;
    }
  } else {
    copy->ResampleRect(*this, copy->BoundsRect(), BoundsRect(), xFactor, yFactor, 0, 0, interpolation);
  }
  Changed(this);
}

void TDIB::ResampleRect(TDIB& dest, TRect source, const TRect& area, double xFactor, double yFactor, double xShift,
                        double yShift, int interpolation) {
  source = Intersection(source, AllPixels());
  const TRect target = Intersection(area, dest.AllPixels());
  if (source.Empty() || target.Empty() || bitDepth_ != dest.bitDepth_ || bitDepth_ < 8) return;
  // Puts the source into a larger temporary image, so that the kernel finds pixels beyond its
  // edges. The nested call gets neither border flag and therefore does not come here again.
  if (interpolation & (ScaleIntoTransparent | ScaleOverEdge)) {
    Owned<TDIB> bordered = CreateDIB(source.Width() + 2 * BorderWidth, source.Height() + 2 * BorderWidth, bitDepth_);
    const TPoint border = {BorderWidth, BorderWidth};
    CopyWithBorder(*bordered, 0, 0, source, border, border, interpolation & ScaleOverEdge);
    // The border must land outside the area. At a factor of 2 its three pixels cover six, so a
    // shift of -6 puts the first real column on area.Left.
    return bordered->ResampleRect(dest, bordered->BoundsRect(), area, xFactor, yFactor, xShift - BorderWidth * xFactor,
                                  yShift - BorderWidth * yFactor,
                                  interpolation & ~(ScaleIntoTransparent | ScaleOverEdge));
  }
  // A coordinate x goes to x * factor + shift. With source.Left 16, area.Left 30 and a factor of
  // 1.5, the shift is 6, and 16 lands on 30. It uses `area`, not the clipped target, so that
  // clipping hides pixels without moving the others.
  xShift += area.Left - source.Left * xFactor;
  yShift += area.Top - source.Top * yFactor;

  int workSize = 0;
  const IppiRect from = ToRegion(source), to = ToRegion(target);
  if (ippiResizeGetBufSize(from, to, bytesPerPixel_, interpolation, &workSize) != ippStsNoErr) return;
  std::vector<std::uint8_t> work(workSize);
  const auto resize = bytesPerPixel_ == 1   ? ippiResizeSqrPixel_8u_C1R
                      : bytesPerPixel_ == 3 ? ippiResizeSqrPixel_8u_C3R
                                            : ippiResizeSqrPixel_8u_C4R;
  resize(bits_, {source.Right, source.Bottom}, static_cast<int>(stride_), from, dest.bits_,
         static_cast<int>(dest.stride_), to, xFactor, yFactor, xShift, yShift, interpolation, work.data());
}

/// Clips and converts the arguments of a warp function of the signal library.
template <class Warp>
void TDIB::WarpQuad(Warp warp, TDIB& dest, const TRect& source, const TRect& target, const TQuad& sourceQuad,
                    const TQuad& targetQuad, int interpolation) {
  const TRect from = Intersection(source, AllPixels());
  const TRect to = Intersection(target, dest.AllPixels());
  if (bitDepth_ != 32 || dest.bitDepth_ != 32 || from.Empty() || to.Empty()) return;
  double corners[2][4][2];
  // Corner i of one quad belongs to corner i of the other, so both must list their corners in the
  // same order.
  for (int i = 0; i < 4; ++i) {
    corners[0][i][0] = sourceQuad[i].X, corners[0][i][1] = sourceQuad[i].Y;
    corners[1][i][0] = targetQuad[i].X, corners[1][i][1] = targetQuad[i].Y;
  }
  warp(bits_, {from.Right, from.Bottom}, static_cast<int>(stride_), ToRegion(from), corners[0], dest.bits_,
       static_cast<int>(dest.stride_), ToRegion(to), corners[1], interpolation);
}

void TDIB::WarpAffineQuad(TDIB& dest, const TRect& source, const TRect& target, const TQuad& sourceQuad,
                          const TQuad& targetQuad, int interpolation) {
  // Three pairs of corners already determine an affine map, so it can only turn a parallelogram
  // into another.
  WarpQuad(ippiWarpAffineQuad_8u_C4R, dest, source, target, sourceQuad, targetQuad, interpolation);
}

void TDIB::WarpPerspectiveQuad(TDIB& dest, const TRect& source, const TRect& target, const TQuad& sourceQuad,
                               const TQuad& targetQuad, int interpolation) {
  // A perspective map takes all four pairs of corners to determine, so opposite sides need not
  // stay parallel.
  WarpQuad(ippiWarpPerspectiveQuad_8u_C4R, dest, source, target, sourceQuad, targetQuad, interpolation);
}

void TDIB::MultiplyRect(TRect rect, float factor) {
  if (bitDepth_ < 24 || !ClipToRect(rect)) return;
  // The factor becomes a fixed-point number with 256 for 1.
  int n = static_cast<int>(std::lrint(std::clamp(factor * 256, 0.f, 65535.f)));
  if (bitDepth_ == 32) {
    for (std::int32_t y = rect.Top; y < rect.Bottom; ++y) {
      ScaleRow(PixelsAt(PixelAddress(rect.Left, y)), rect.Width(), n);
    }
    return;
  }
  int shift = 8;
  // The multiplier must fit into a byte, so each halving is made up for by a smaller shift. A
  // factor of 1.5 gives 384, then 192 with shift 7, and 192 / 128 = 1.5. The limit of 65535 takes
  // eight halvings, so the shift never falls below 0.
  for (; n >= 256; n /= 2) --shift;
  const auto value = static_cast<std::uint8_t>(n);
  const std::uint8_t values[] = {value, value, value};
  ippiMulC_8u_C3IRSfs(values, PixelAddress(rect.Left, rect.Top), static_cast<int>(stride_),
                      {rect.Width(), rect.Height()}, shift);
}

void TDIB::AddRect(TRect rect, int amount) {
  if (bitDepth_ < 24 || !ClipToRect(rect)) return;
  // Repeats the level in all four bytes, 10 becoming 0x0A0A0A0A, so 32-bit images change their
  // alpha too. The sign of `amount` only selects between adding and subtracting.
  const TPixel level = static_cast<TPixel>(std::min(std::abs(amount), 255)) * 0x01010101;
  const TPixel pattern[4] = {level, level, level, level};
  for (std::int32_t y = rect.Top; y < rect.Bottom; ++y) {
    std::uint8_t* row = PixelAddress(rect.Left, y);
    if (bitDepth_ == 32) {
      (amount > 0 ? AddPattern : SubtractPattern)(PixelsAt(row), rect.Width(), pattern);
    } else {
      (amount > 0 ? AddBytes : SubtractBytes)(row, rect.Width(), level);
    }
  }
}

void TDIB::PremultiplyRect(TRect rect) {
  rect = Intersection(rect, AllPixels());
  if (bitDepth_ != 32 || rect.Empty()) return;
  ippiAlphaPremul_8u_AC4IR(PixelAddress(rect.Left, rect.Top), static_cast<int>(stride_), {rect.Width(), rect.Height()});
}

/// Replaces each pixel of the rectangle by the result of `work`.
template <class Work>
void TDIB::MapPixels(const TRect& rect, Work work) {
  // Does no clipping; both callers reduce the rectangle first.
  for (std::int32_t y = rect.Top; y < rect.Bottom; ++y) {
    for (std::int32_t x = rect.Left; x < rect.Right; ++x) {
      const TPixel old = GetPixel(x, y), next = work(old);
      if (next != old) SetPixel(x, y, next);
    }
  }
}

void TDIB::UnpremultiplyRect(TRect rect) {
  rect = Intersection(rect, AllPixels());
  if (bitDepth_ != 32) return;
  MapPixels(rect, [](TPixel pixel) {
    const TPixel alpha = pixel >> 24;
    // Without alpha there is no color to recover, and full alpha leaves the color as it is.
    if (alpha == 0 || alpha == 255) return pixel;
    TPixel straight = alpha << 24;
    for (int shift = 0; shift < 24; shift += 8) {
      // With alpha 128 a channel of 64 becomes 64 * 255 / 128 = 127. The limit catches channels
      // above their alpha, which would spill into the next byte.
      straight |= std::min((pixel >> shift & 0xFF) * 255 / alpha, TPixel{255}) << shift;
    }
    return straight;
  });
}

void TDIB::GrayscaleRect(TRect rect) {
  if (bitDepth_ < 24 || !ClipToRect(rect)) return;
  MapPixels(rect, [](TPixel pixel) {
    // The multiplication copies the luma into the three color bytes, 0x80 becoming 0x808080, and
    // the alpha is added back unchanged.
    return pixel == 0 ? 0 : ColorLuma(ExchangeRedBlue(pixel)) * 0x010101 + (pixel & 0xFF000000);
  });
}

void TDIB::ExtractAlpha(const TDIB& source) {
  if (bitDepth_ != 8 || source.bitDepth_ != 32) return;
  for (std::int32_t y = 0; y < std::min(height_, source.height_); ++y) {
    // Alpha is the fourth byte of a pixel in memory.
    const std::uint8_t* from = source.ScanLine(y) + 3;
    std::uint8_t* to = ScanLine(y);
    for (std::int32_t x = 0; x < std::min(width_, source.width_); ++x) to[x] = from[std::int64_t{x} * 4];
  }
}

void TDIB::AlphaFromMask(const TDIB& mask) {
  if (bitDepth_ != 32 || mask.bitDepth_ != 8) return;
  for (std::int32_t y = 0; y < std::min(height_, mask.height_); ++y) {
    const std::uint8_t* from = mask.ScanLine(y);
    TPixel* to = PixelsAt(ScanLine(y));
    // Overwrites the whole pixel: the result is black with the mask as its alpha, and earlier
    // colors are lost.
    for (std::int32_t x = 0; x < std::min(width_, mask.width_); ++x) to[x] = TPixel{from[x]} << 24;
  }
}

void TDIB::BoxBlurRect(TRect rect, TPoint maskSize, TPoint anchor) {
  // Each result depends on all pixels of the box around it, so only pixels whose box is inside the rectangle change.
  rect = Intersection(rect, AllPixels());
  if (rect.Empty()) return;
  // Counts the positions where the whole box fits: a width of 10 and a box of 3 leave 8 results,
  // which start at the anchor.
  const IppiSize size = {rect.Width() - maskSize.X + 1, rect.Height() - maskSize.Y + 1};
  const bool inside = anchor.X >= 0 && anchor.Y >= 0 && anchor.X < maskSize.X && anchor.Y < maskSize.Y;
  if (!inside || size.width < 1 || size.height < 1 || bitDepth_ < 8) return;
  const auto filter = bytesPerPixel_ == 1   ? ippiFilterBox_8u_C1IR
                      : bytesPerPixel_ == 3 ? ippiFilterBox_8u_C3IR
                                            : ippiFilterBox_8u_C4IR;
  filter(PixelAddress(rect.Left + anchor.X, rect.Top + anchor.Y), static_cast<int>(stride_), size,
         {maskSize.X, maskSize.Y}, {anchor.X, anchor.Y});
}

void TDIB::BoxFilterFrom(const TDIB& source, std::int32_t x, std::int32_t y, TRect rect, TPoint maskSize,
                         int borderType) {
  if (bitDepth_ != 32 || source.bitDepth_ != 32 || !ClipToRect(rect)) return;
  const TRect from = source.AllPixels();
  if (!from.Contains({x, y})) return;
  // Limits the size to the pixels the source has to the right of and below (x, y).
  const IppiSize size = {std::min(rect.Width(), from.Right - x), std::min(rect.Height(), from.Bottom - y)};
  const IppiSize mask = {maskSize.X, maskSize.Y};
  int workSize = 0;
  if (ippiFilterBoxBorderGetBufferSize(size, mask, ipp8u, 4, &workSize) != ippStsNoErr) return;
  std::vector<std::uint8_t> work(workSize);
  constexpr std::uint8_t transparent[4] = {};
  ippiFilterBoxBorder_8u_C4R(source.PixelAddress(x, y), static_cast<int>(source.stride_),
                             PixelAddress(rect.Left, rect.Top), static_cast<int>(stride_), size, mask,
                             static_cast<IppiBorderType>(borderType), transparent, work.data());
}

void TDIB::AddShadow(int radius, int opacity16, std::int32_t dx, std::int32_t dy) {
  if (GetEmpty()) return;
  SetBitDepth(32);
  // Keeps the sharp image, already with 32 bits, since the steps below turn this one into its
  // shadow.
  Owned<TDIB> copy = CreateCopy(*this);
  // Leaves room for the spread of the blur plus the outer pixels that BoxBlurRect cannot compute.
  // Radius 3 spreads by 3 and needs a margin of 4; radius -5 spreads by 5 and needs 10.
  const int margin = radius >= 0 ? radius + 1 : -2 * radius;
  ResizeCanvas({margin, margin, margin, margin}, 0, 0);
  Owned<TDIB> mask = CreateDIB(width_, height_, 8);
  mask->ExtractAlpha(*this);
  // A positive radius is the number of narrow passes. A negative one makes a single wide pass.
  const int passes = radius >= 0 ? radius : 1, reach = radius >= 0 ? 1 : -radius;
  for (int i = 0; i < passes; ++i) {
    mask->BoxBlurRect(mask->BoundsRect(), {2 * reach + 1, 2 * reach + 1}, {reach, reach});
  }
  AlphaFromMask(*mask);
  // The color is black by now, so this only scales the alpha; an opacity of 8 halves it.
  MultiplyRect(BoundsRect(), opacity16 / 16.f);
  // Moves the image against the offset instead of moving the shadow: with dx 2 it lies two pixels
  // further left than the shape its shadow came from.
  copy->DrawDIBAlpha(*this, margin - dx, margin - dy, copy->BoundsRect(), 256);
  // Removes the outer pixels that the blur left untouched, so that a margin as wide as the spread
  // remains.
  const int cut = radius >= 0 ? -1 : radius;
  ResizeCanvas({cut, cut, cut, cut}, 0, 0);
}

}  // namespace meshlo
