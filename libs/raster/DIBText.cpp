/*
 * Draws or measures text on an image through the font's LayoutText. Integer rectangles and single
 * points become a fractional rectangle first, and both end in DrawTextRectF. The request counts
 * from the top left of the clip rectangle, so coordinates are shifted on the way in and back on
 * the way out.
 */
#include "raster/DIB.h"
#include "raster/QuickFont.h"

namespace meshlo {

namespace {

constexpr double FarAway = 1048576;

}  // namespace

void TDIB::DrawTextRectF(TQuickFont& font, StringView text, TRectD& rect, std::uint32_t flags, TPixel color,
                         int alpha) {
  const std::uint32_t measuring = flags & (TextReturnRect | TextReturnCovered);
  if (alpha < 1 && !measuring) return;
  const TRect oldClip = clip_;
  if (flags & TextClip && !IntersectClipRect(Rounded(rect))) {
    SetClipRect(oldClip);
    if (measuring) rect = {};
    return;
  }
  // The request holds a pointer without a length, so the text needs a terminating zero, and this
  // copy must live until LayoutText returns.
  const String terminated(text);
  // With a clip top of 10 and a YOffset of 2, top is 8, and a rectangle that starts at 15 gets 7
  // in the request.
  const double top = clip_.Top - font.YOffset;
  TQFTextRequest request;
  // Glyphs can only be drawn on 32-bit pixels. For other images, the request gets no pixels.
  if (bitDepth_ == 32 && !clip_.Empty()) {
    request.Pixels = PixelAddress(clip_.Left, clip_.Top);
    request.Stride = static_cast<std::uint32_t>(stride_);
    request.ClipWidth = clip_.Width();
    request.ClipHeight = clip_.Height();
  }
  request.Left = rect.Left - clip_.Left;
  request.Top = rect.Top - top;
  request.Right = rect.Right - clip_.Left;
  request.Bottom = rect.Bottom - top;
  request.Text = terminated.c_str();
  request.Color = color;
  request.Alpha = std::min(alpha, 256);
  request.Flags = flags;
  font.LayoutText(request);
  if (measuring) {
    // TextReturnCovered alone leaves YOffset in the result; otherwise it is taken out again.
    const double shift = measuring == TextReturnCovered ? clip_.Top : top;
    rect = {request.Left + clip_.Left, request.Top + shift, request.Right + clip_.Left, request.Bottom + shift};
  }
  if (flags & TextClip) SetClipRect(oldClip);
}

void TDIB::DrawTextRect(TQuickFont& font, StringView text, TRect& rect, std::uint32_t flags, TPixel color, int alpha) {
  TRectD exact = ToRectD(rect);
  DrawTextRectF(font, text, exact, flags, color, alpha);
  if (flags & (TextReturnRect | TextReturnCovered)) rect = Rounded(exact);
}

void TDIB::DrawTextAt(TQuickFont& font, StringView text, std::uint32_t flags, TPixel color, int alpha, double x,
                      double y) {
  const std::uint32_t across = flags & TextHorizontalMask, down = flags & TextVerticalMask;
  TRectD rect = {x, y, x, y};
  // A side moves away unless the text is aligned to it: with TextLeft and x = 100, the rectangle
  // runs from 100 to 1048676. Centered text gets both sides, so its middle stays at x.
  if (across != TextLeft) rect.Left -= FarAway;
  if (across != TextRight) rect.Right += FarAway;
  if (down == TextBottom || down == TextVCenter) rect.Top -= FarAway;
  if (down != TextBottom) rect.Bottom += FarAway;
  DrawTextRectF(font, text, rect, flags, color, alpha);
}

}  // namespace meshlo
