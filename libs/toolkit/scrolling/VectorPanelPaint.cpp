/*
 * Paints the panel's background, border, focus glow and caption. PaintBackground fills the panel
 * and, for the two sober styles, derives one line color that PaintBorder and PaintCaption share.
 * PaintCaption draws the tab first, then the text, whose measured right edge tells PaintBadge
 * where to start, and at last the collapse triangle. Nothing is laid out here: captionRect_ must
 * be up to date, and collapse_ and focus_ supply the state of the animations.
 */
#include <algorithm>
#include <numbers>

#include "bindings/abi/GlyphFont.h"
#include "bindings/abi/VectorRenderer.h"
#include "platform/Numbers.h"
#include "raster/SystemColors.h"
#include "toolkit/scrolling/VectorPanel.h"

namespace meshlo {

void TCustomVectorPanel::PaintBackground() {
  TDIB& image = *QuickCanvas().DIB;
  const TRect all = GetLocalRect(this);
  if (all.Empty()) return;
  // An alpha of 0 or less skips the fill, but the border and caption are still painted.
  const int alpha = Has(sbParentAlphaAlt) ? 256 : alpha_;
  if (alpha > 0 && gradColor_ == clNone) {
    image.FillRectAlpha(all, PixelOf(Color()), alpha);
  } else if (alpha > 0) {
    image.FillRectGradient(all, PixelOf(Color()), PixelOf(gradColor_), alpha);
  }
  const TRect content{0, std::max(0, captionRect_.Bottom), all.Right, all.Bottom};
  // Border and caption lie outside the content area, so a clip fully inside it needs neither. With
  // the caption ending at 21, a clip from 40 to 60 stops here, while one that starts at 10 is cut
  // by the intersection and goes on.
  const bool onlyContent = Intersection(image.ClipRect(), content) == image.ClipRect();
  if ((style_ != psSober && style_ != psSoberFocus) || onlyContent) return;

  const TColor32 own = RGBOf(Color());
  const TColor32 around = RGBOf(GetParentBackgroundColor(this));
  const float lit = style_ == psSoberFocus ? focus_ : 0;
  // The border line is darker than the colors on both sides, and becomes lighter while the panel glows.
  const auto part = [lit](int amount, float factor) { return RoundToInt((1 - factor * lit) * amount); };
  constexpr int min = 50;
  // The two colors swap places for bsOpaqueSingle. The amounts swap with them, so borderDarken_
  // stays in the position of own, while the factors keep their places.
  const TColor32 border = borderStyle_ == TQuickBorderStyle::bsOpaqueSingle
                              ? ColorMatchLuminance(around, own, part(min, 2 / 3.f), part(borderDarken_, 2))
                              : ColorMatchLuminance(own, around, part(borderDarken_, 2 / 3.f), part(min, 2));
  const TPixel line = SwapRedBlueOpaque(border);
  PaintBorder(image, line);
  if (!captionRect_.Empty()) PaintCaption(image, line);
}

void TCustomVectorPanel::PaintBorder(TDIB& image, TPixel color) {
  const TDispMetrics& metrics = DispMetrics();
  const int line = metrics.ThinLineWidth;
  const TRect frame = Grown(GetLocalRect(this), line);
  if (borderStyle_ != TQuickBorderStyle::bsNone) {
    // Styles with more than one line get a fainter, rounded outline one line further out.
    if (BorderLineCount(borderStyle_) > 1) image.FrameRoundRect(Grown(frame, line), 2 * line, line, color, 64);
    image.FrameRectAlpha(frame, color, 256, line);
  }
  const int glow = style_ == psSoberFocus ? RoundToInt(focus_ * 256) : 0;
  if (glow <= 0) return;
  // The glow fills what borderWidth_ leaves beyond the line: a border width of 5 and a line of 1
  // give a ring of 4 around the frame.
  const int width = borderWidth_ - line;
  const TPixel light = focusColor_ == clNone ? 0xFFFFFFFF : PixelOf(focusColor_);
  image.FrameRoundRect(Grown(frame, width), metrics.LineWidth + width, width, light, glow);
}

void TCustomVectorPanel::PaintCaption(TDIB& image, TPixel borderColor) {
  const TDispMetrics& metrics = DispMetrics();
  const double line = metrics.ThinLineWidthF;
  const TRectD rect{captionRect_.Left + line, captionRect_.Top + line, captionRect_.Right - line,
                    captionRect_.Bottom - line};
  if (borderStyle_ != TQuickBorderStyle::bsNone) PaintTab(image, rect, borderColor);

  const TPixel textColor = QuickFont()->GetPixelColor();
  // Up to three dots follow the caption as the panel closes: none at 0, one at 0.4, three at 1.
  const String text = Caption() + String(static_cast<std::size_t>(RoundToInt(collapse_ * 3)), u'.');
  TRectD area{rect.Left + textLeft_, rect.Top, rect.Right, rect.Bottom};
  // TextReturnRect writes the extent of the text back to area, and the badge below is placed by
  // it. That is why the call is made for an empty caption as well.
  image.DrawTextRectF(*QuickFont(), Caption().empty() ? Caption() : text, area,
                      TextVCenter | TextNoAccelerator | TextReturnRect, textColor, CaptionAlpha);
  if (!badge_.empty()) PaintBadge(image, RoundToInt(area.Right));
  if (!Has(sbCollapsible)) return;
  const int middle = (captionRect_.Top + captionRect_.Bottom) / 2;
  const auto at = static_cast<float>(middle);
  const auto alpha = static_cast<TPixel>(RoundToInt(collapse_ * 175) + 80);
  // The center is half a caption height from the right edge, in the middle of the zone that
  // IsOnCollapseZone tests. The angle runs from a quarter turn when open to three quarters when
  // closed, and the alpha from 80 to 255.
  DrawTriangleGlyph(image, (textColor & 0xFFFFFF) | alpha << 24, TriangleOutline, static_cast<float>(Width()) - at, at,
                    at * 0.9f, 1, (collapse_ + 4) / 3 * metrics.ThinLineWidthF,
                    (collapse_ + 0.5f) * std::numbers::pi_v<float>);
}

void TCustomVectorPanel::PaintTab(TDIB& image, const TRectD& rect, TPixel borderColor) {
  VectorRenderer* engine = image.GetVectorEngine();
  if (!engine) return;
  const TColor base = Has(sbCaptionParentCol) ? GetParentBackgroundColor(this) : Color();
  const TColor32 color = ColorAddLuma(RGBOf(base), Has(sbCaptionParentCol) ? 0 : captionDarken_);
  const double line = DispMetrics().ThinLineWidthF, height = rect.Bottom - rect.Top;
  const double out = Has(sbSolidBorder) ? 0 : 5 * line;  // moves the outer sides under the border of the panel
  engine->SetFillColor(color | 0xFF000000);
  engine->SetLineColor(SwapRedBlueOpaque(borderColor));
  engine->BeginPath();
  engine->MoveTo(rect.Left - out, rect.Top - out);
  engine->LineTo(rect.Right, rect.Top - out);
  engine->LineTo(rect.Right, rect.Top);
  if (Has(sbFullCaption)) {
    engine->LineTo(rect.Right, rect.Bottom);
  } else {
    // The tab ends in a slope with a rounded foot. The slope becomes vertical as the tab grows into a full bar.
    const double open = 1 - std::min(1.0, collapse_ * 1.4), slope = height * 0.5 * open, foot = 0.25 * open;
    // In an open panel with a height of 20, slope is 10 and foot 0.25: the line ends 7.5 left of
    // the right edge and 15 down, and the curve reaches the bottom 15 left of that edge. Once open
    // is 0, both vanish and the side is a plain vertical.
    engine->LineTo(rect.Right - (1 - foot) * slope, rect.Top + (1 - foot) * height);
    engine->CubicTo(rect.Right - slope, rect.Bottom, rect.Right - slope, rect.Bottom,
                    rect.Right - slope - foot * height, rect.Bottom);
  }
  engine->LineTo(rect.Left - out, rect.Bottom);
  engine->ClosePath();
  // The path reaches beyond the caption by out, so drawing is limited to captionRect_ and the
  // caller's clip is put back afterwards.
  const TRect clip = image.ClipRect();
  if (image.IntersectClipRect(captionRect_)) {
    engine->SetStrokeWidths(line, line + std::numbers::sqrt2 / 2);
    engine->SetLineJoin(VectorJoinRound);
    // The outline goes first, so that the fill covers the part of it that lies inside the shape.
    engine->DrawPath(VectorStrokePath);
    engine->SetLineJoin(VectorJoinBevel);
    engine->DrawPath(VectorFillPath);
  }
  image.SetClipRect(clip);
}

void TCustomVectorPanel::PaintBadge(TDIB& image, int left) {
  const TDispMetrics& metrics = DispMetrics();
  const int x = metrics.ScaleFloor(6), y = metrics.ScaleFloor(3);
  // The badge spans from the end of the text to near the end of the tab. Its room comes from the
  // extra 24 units that UpdateTextMetrics adds to the badge text, so these insets and that number
  // must change together.
  TRect rect{left + x, captionRect_.Top + y, captionRect_.Right - metrics.ScaleFloor(8) - x, captionRect_.Bottom - y};
  image.FillRoundRect(rect, metrics.ScaleFloor(6), 0xFF000000, 60);
  image.DrawTextRect(*BadgeFont(), badge_, rect, TextHCenter | TextVCenter | TextNoAccelerator,
                     BadgeFont()->GetPixelColor());
}

}  // namespace meshlo
