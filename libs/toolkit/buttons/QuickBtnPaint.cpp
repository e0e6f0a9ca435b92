/*
 * Paints a button from the outside in: border and frame first, then glyph, caption and menu arrow.
 * PaintButton chooses between the classic and the vector path and passes the remaining rectangle
 * to PaintContent, which lays out the glyph, lets PaintCaption draw the text and fits the arrow
 * around it. PaintFace selects the glyph image, or mixes two of them during a fade. The fade
 * position and the down state are shared by these steps, so frame, text and glyph change together.
 */
#include <algorithm>
#include <cmath>
#include <numbers>

#include "bindings/abi/GlyphFont.h"
#include "platform/Numbers.h"
#include "raster/ScratchImages.h"
#include "raster/SystemColors.h"
#include "runtime/Scope.h"
#include "toolkit/buttons/QuickBtn.h"
#include "toolkit/look/UISettings.h"

namespace meshlo {

namespace {

constexpr float ShadeDepth = 86;

/// Classic frames are drawn with single pixels, the others with the vector renderer.
bool IsClassic(TBtnFrameStyle style) { return style < FS_VectorTransparent; }

}  // namespace

void TCustomQuickBtn::PaintBackground() {
  PaintButton(GetLocalRect(this));
  OnPaint(this);
}

int TCustomQuickBtn::GetBorderWidth() const {
  if (!(options_ & tbBorder)) return 0;
  return BorderLineCount(BorderStyleEx) * (IsClassic(style_) ? 1 : DispMetrics().LineWidth);
}

void TCustomQuickBtn::PaintButton(TRect rect) {
  TDIB& image = *QuickCanvas().DIB;
  if (IsClassic(style_)) {
    ShadeBase shade;
    if (const int border = GetBorderWidth(); border > 0) {
      ShadeBaseInit(shade, RGBOf(GetParentBackgroundColor(this)), ShadeDepth);
      DrawQuickBorder(BorderStyle(), image, rect, shade);
      // The frame and everything after it must stay inside the border just drawn.
      rect = Grown(rect, -border);
    }
    ShadeBaseInit(shade, RGBOf(Color()), ShadeDepth);
    DrawBtnFrame(style_, image, rect, shade, down_);
    // A bitmap button consists of its image alone: it gets no caption, arrow or pressed offset.
    if (style_ == FS_Bitmap) return PaintFace(rect);
    PaintContent(ToRectD(rect));
  } else if (style_ == FS_VectorTransparent) {
    PaintContent(ToRectD(rect));
  } else {
    TBtnFrameInfo info = GetFrameInfo(rect);
    PaintVectorFrame(info, image);
    const TRectF& inner = info.Rect;
    PaintContent(options_ & tbNoAutoMargins ? ToRectD(rect) : TRectD{inner.Left, inner.Top, inner.Right, inner.Bottom});
  }
}

// GetPopupPoint measures the inner edge of the frame from this same description, so a change to
// the geometry here also moves the menu of the button.
TBtnFrameInfo TCustomQuickBtn::GetFrameInfo(const TRect& rect) {
  const TColor32 color = RGBOf(Color()), extra = RGBOf(ExtraColor);
  TBtnFrameInfo info;
  info.Color = color;
  info.Color2 = extra;
  // Only FX_Blend gives intermediate values here. With other effects the frame switches at once
  // between 0 and 1.
  info.DownAmount = fxType_ == FX_Blend ? GetFXAmount() : down_ ? 1 : 0;
  const bool outline = style_ >= FS_SoberOutline && style_ <= FS_SoberOutlineFill;
  info.BackColor = outline ? extra : RGBOf(GetParentBackgroundColor(this));
  if (style_ == FS_SoberOutlineSwitch && !down_) info.Color = FontColor();
  if (style_ == FS_Pad || style_ == FS_TitleBar || style_ == FS_SoberOutlineColor || style_ == FS_Pad2Color) {
    // The light of these styles is off while the button is up. The two halves of a double pad light up alternately.
    const TColor32 out = ColorAddBrightness(FontColor(), -144);
    // A weight of 256 gives the first color and 0 the second, so a fully pressed button shows its
    // own color and a released one the dimmed font color.
    info.Color = BlendColors(color, out, RoundToInt(info.DownAmount * 256));
    if (style_ == FS_Pad2Color) info.Color2 = BlendColors(extra, out, RoundToInt((1 - info.DownAmount) * 256));
  }
  info.Rect = ToRectF(rect);
  info.Corners = Corners;
  info.Style = style_;
  info.BorderEx = BorderStyleEx;
  info.Metrics = &DispMetrics();
  return info;
}

// --- Content

TPoint TCustomQuickBtn::GetPressedOffset() const {
  if (!down_ || !(options_ & tbShowPressed)) return {};
  // The vertical shift grows with the line width, rounded up to half of it: widths 1 and 2 give 1
  // pixel, width 3 gives 2.
  return {IsClassic(style_) || style_ >= FS_DistinctArrow ? 1 : 0, (DispMetrics().LineWidth + 1) / 2};
}

// Places the glyph on the side opposite the text and centers it on the other axis. For ttaLeft, a
// glyph 16 wide in a rectangle from 0 to 100 with a Spacing of 4 gets left = 100 - 16 - 4 = 80 and
// ends at 96.
TRect TCustomQuickBtn::GetGlyphRect(const TRect& r) {
  const auto [width, height] = GlyphSize();
  int left = r.Left + (r.Width() - width) / 2, top = r.Top + (r.Height() - height) / 2;
  switch (TextAlign) {
    case ttaTopLeft:
    case ttaTop:
    case ttaTopRight:
      top = r.Bottom - height - Spacing;
      break;
    case ttaBottomLeft:
    case ttaBottom:
    case ttaBottomRight:
      top = r.Top + Spacing;
      break;
    case ttaLeft:
    case ttaBitmapLeft:
      left = r.Right - width - Spacing;
      break;
    case ttaRight:
    case ttaBitmapRight:
      left = r.Left + Spacing;
      break;
    default:
      break;
  }
  return {left, top, left + width, top + height};
}

TColor32 TCustomQuickBtn::FontColor() { return ExchangeRedBlue(QuickFont()->GetPixelColor()) & 0xFFFFFF; }

TColor32 TCustomQuickBtn::GetCaptionColor() {
  const TColor32 color = RGBOf(Color()), font = FontColor();
  if (style_ == FS_SoberOutlineSwitch && down_) return color;
  const bool outline =
      style_ == FS_SoberOutlineColor || style_ == FS_SoberOutlineTransparent || style_ == FS_SoberOutlineFill;
  if (!outline && style_ != FS_Pad && style_ != FS_TitleBar && style_ != FS_Pad2Color) return font;
  // A button that stays down keeps its lit caption even after the mouse leaves and the hover fade
  // has run back to 0.
  const bool stays = outline && down_ && StayDown() && FXWhen == FX_OnOver;
  const float lit = stays ? 1 : GetFXAmount();
  const TColor32 base = outline ? color : ColorAddBrightness(color, -68);
  return options_ & tbLightenCaption ? ColorAddBrightness(base, RoundToInt(lit * 32))
                                     : BlendColors(base, font, RoundToInt(lit * 256));
}

void TCustomQuickBtn::PaintContent(TRectD rect) {
  const TPoint pressed = GetPressedOffset();
  // Moving the whole rectangle lets glyph, caption and arrow shift together when pressed.
  rect = {rect.Left + pressed.X, rect.Top + pressed.Y, rect.Right + pressed.X, rect.Bottom + pressed.Y};
  const TRect glyph = GetGlyphRect(Rounded(rect));
  PaintFace(glyph);
  const TColor32 color = GetCaptionColor();
  const bool hasCaption = !Caption().empty() || OnPaintCaption;
  if (!(options_ & tbDownArrow) || !Enabled()) {
    if (hasCaption) PaintCaption(rect, glyph, color);
    return;
  }

  constexpr double quarter = std::numbers::pi / 2;
  const TDispMetrics& metrics = DispMetrics();
  const bool classic = IsClassic(style_);
  double size, angle = 3 * quarter, spin = 0;
  int gap = Spacing;
  if (classic) {
    size = metrics.ScaleFloat(rect.Top + metrics.ScaleFloat(16) < rect.Bottom ? 8 : 6);
    gap = metrics.ScaleFloor(4);
  } else {
    // The arrow turns towards the menu during the fade.
    size = std::nearbyint(std::min<double>(metrics.ScaleFloat(9), QuickFont()->CapitalHeight() + 1));
    // Angles run from 0 to -quarter as the fade completes. The two lines below turn the finished
    // angle into 4 * quarter for Popup_Right, a full turn and thus the same as 0, and into 5 *
    // quarter for Popup_Top, the same as +quarter.
    angle = FancyAnimationsLevel < 1 || TextAlign == ttaBitmapTop ? -quarter : -quarter * GetFXAmount();
    if (PopupAlign == Popup_Right) angle = 3 * quarter - angle;
    if (PopupAlign == Popup_Top) angle = 4 * quarter - angle;
    spin = 0.09;
  }

  double x = (rect.Left + rect.Right - 1) / 2, y = (rect.Top + rect.Bottom - 1) / 2;
  int lit = fxPosition_;
  bool fits = true;
  if (hasCaption) {
    TRectD text = rect;
    const double room = std::nearbyint(size) + gap - metrics.LineWidth;
    if (TextAlign == ttaBitmapTop) {
      text.Bottom -= 2 * Spacing + size / 2;
      x = (rect.Left + rect.Right) / 2;
      y = rect.Bottom - size / 2 - Spacing;
    } else {
      const double end = std::nearbyint(rect.Right) - gap;
      x = end - std::nearbyint((size + 1) / 2);
      // A left-aligned caption has the full width until the arrow appears.
      const double away = TextAlign == ttaLeft ? std::pow(1 - GetFXAmount(), 3) : 0;
      // The room is taken quickly at first: at a fade amount of 0 nothing is reserved, and at 0.5
      // away is 0.125, so 87.5% of the room is already kept free.
      text.Right -= room * (1 - away);
      if (TextAlign == ttaRight) text.Right = end - std::nearbyint(size + 1) - metrics.ScaleInt;
    }
    PaintCaption(text, glyph, color);
    // This must follow PaintCaption, which insets text in place and passes it on with
    // TextReturnRect. The test compares what is left to the right of it with the arrow.
    fits = TextAlign == ttaBitmapTop || OnPaintCaption || rect.Right - text.Right > size;
    // Makes the size an even whole number: 9 becomes 10, while 8 stays 8 because 4.5 rounds to the
    // even 4.
    size = 2 * std::nearbyint((size + 1) / 2);
    // The tiny offset makes halves round down consistently. Without it nearbyint would take 10.5
    // to 10 but 11.5 to 12, and the arrow would sit differently depending on the height of the
    // button.
    if (!classic) y = std::nearbyint(y - 0x1p-16);
  } else if (!classic) {
    lit = FXFull;
  }
  // An arrow that would cover the caption is left out only while the fade is at rest at 0. It
  // appears as soon as the fade starts.
  if (!fits && fxPosition_ == 0) return;

  // Align the arrow with the pixels, along its own direction.
  const double snap = size * spin, middle = snap - size / 4 + 0.5;
  // Returns a correction, not a position. It is weighted by the direction below: at -quarter the
  // cosine is practically 0 and the sine -1, so only y is moved.
  const auto toPixel = [&](double at) { return std::nearbyint(at + middle - 0x1p-16) + snap - (at + middle); };
  const double right = toPixel(x), down = toPixel(y);
  x += std::cos(angle) * right;
  y -= std::sin(angle) * down;
  (PopupAlign == Popup_Right ? x : y) += metrics.ScaleFloat(3.3f) * (0.5f - std::abs(arrowFlash_ - 0.5f));
  // Alpha runs from 112 at rest to 132 + 112 = 244 when fully lit, which still fits a byte. With
  // tbShowDisabled it stays at 112.
  const TPixel alpha = static_cast<TPixel>((options_ & tbShowDisabled ? 0 : lit * 132 / FXFull) + 112);
  DrawTriangleGlyph(*QuickCanvas().DIB, (ExchangeRedBlue(color) & 0xFFFFFF) | alpha << 24, TriangleExactSize, float(x),
                    float(y), float(size), classic ? 1 : 1 - GetFXAmount() * 0.1f, 0, float(angle));
}

// Narrows `rect` in place, which PaintContent relies on afterwards. An OnPaintCaption handler
// replaces all of this and leaves `rect` as it was.
void TCustomQuickBtn::PaintCaption(TRectD& rect, const TRect& glyph, TColor32 color) {
  if (OnPaintCaption) return OnPaintCaption(this);
  std::uint32_t flags = TextReturnRect | (options_ & tbTextMidEllipsis ? TextMidEllipsis : TextEndEllipsis);
  if (options_ & tbTextFillWidth) flags |= TextFillWidth;
  const std::uint32_t middle = options_ & tbTextCenterGlyph   ? TextVCenterGlyph
                               : options_ & tbTextCenterUpper ? TextVCenterCapitals
                                                              : TextVCenter;
  rect = {rect.Left + Spacing, rect.Top + Spacing, rect.Right - Spacing, rect.Bottom - Spacing};
  // The indexing depends on the order of the enumeration: the top values must be consecutive from
  // left to right and the bottom values from right to left. Reordering them would pick wrong flags
  // or read outside the array.
  constexpr std::uint32_t places[] = {TextLeft, TextHCenter, TextRight};
  switch (TextAlign) {
    case ttaTopLeft:
    case ttaTop:
    case ttaTopRight:
      flags |= places[TextAlign - ttaTopLeft] | TextTop;
      rect.Bottom = glyph.Top - Spacing;
      break;
    case ttaBottomRight:
    case ttaBottom:
    case ttaBottomLeft:
      flags |= places[ttaBottomLeft - TextAlign] | TextBottom;
      break;
    case ttaRight:
      flags |= TextRight | middle;
      break;
    case ttaLeft:
      flags |= TextLeft | middle;
      break;
    case ttaBitmapLeft:
      flags |= TextRight | middle;
      rect.Right = glyph.Left - Spacing;
      break;
    case ttaBitmapRight:
      flags |= TextLeft | middle;
      rect.Left = glyph.Right + Spacing;
      break;
    default:
      flags |= TextHCenter | middle;
  }

  TDIB& image = *QuickCanvas().DIB;
  int alpha = CaptionAlpha;
  if (!Enabled() || (options_ & tbShowDisabled)) {
    // Engraving is limited to classic styles other than FS_Glass. The rest show a disabled caption
    // by drawing it with a lower alpha.
    if (IsClassic(style_) && style_ != FS_Glass) {
      // Engraved text: a light edge below dark letters.
      TColor32 light;
      MakeBevelColors(RGBOf(Color()), color, light, 96, 60);
      const double dx = DispMetrics().ScaleFloat(1 / 3.0f), dy = (DispMetrics().LineWidth + 1) / 2;
      TRectD edge{rect.Left + dx, rect.Top + dy, rect.Right + dx, rect.Bottom + dy};
      image.DrawTextRectF(*QuickFont(), Caption(), edge, flags, SwapRedBlueOpaque(light), 256);
    } else {
      alpha = 100;
    }
  } else {
    const bool highlighted = (options_ & tbHighlight) && (down_ || (mouseOver_ && (options_ & tbOnOver)));
    const bool opensMenu = (options_ & tbDownArrow) && down_ && style_ != FS_Pad && style_ != FS_Pad2Color;
    if (highlighted || opensMenu) {
      constexpr int strongContrast = 352;  // values above 256 lead away from the color of the face
      const bool bare = style_ == FS_Transparent || style_ == FS_VectorTransparent;
      // A weight of 352 / 256 puts the caption 1.375 times as far from the face color as before.
      // Without a face of its own a button uses ExtraColor instead, unless that is 0.
      color = bare && ExtraColor != 0 ? RGBOf(ExtraColor) : BlendColors(color, RGBOf(Color()), strongContrast);
    }
  }
  image.DrawTextRectF(*QuickFont(), Caption(), rect, flags, SwapRedBlueOpaque(color), alpha);
}

// --- Glyphs

namespace {

bool HasAlpha(const TDIBmp& strip) { return strip.DrawMode == TDIBmpDrawMode::dmAlphaBlend && strip.BitDepth() == 32; }

/// Returns the rectangle of an image in the strip, cropped to the size of the target.
TRect CellFor(const TDIBmp& strip, int index, const TRect& place) {
  TRect cell = strip.GetCellRect(index);
  cell.Right = std::min(cell.Right, cell.Left + place.Width());
  cell.Bottom = std::min(cell.Bottom, cell.Top + place.Height());
  return cell;
}

void DrawGlyph(TDIBmp& strip, TDIB& image, const TRect& place, const TRect& cell) {
  if (HasAlpha(strip)) {
    strip.DrawDIBAlpha(image, place.Left, place.Top, cell, 256);
  } else {
    strip.DrawDIB(image, place.Left, place.Top, cell);
  }
}

}  // namespace

void TCustomQuickBtn::PaintFace(const TRect& rect) {
  if (!glyph_ || glyph_->GetEmpty() || rect.Empty()) return;
  // An offset of 0 means that there is no disabled image, so a disabled button then goes through
  // the normal choice of images.
  const bool disabled = !Enabled() && glyphOffsets_.Disabled != 0;
  const bool fades = fxType_ == FX_Blend || fxType_ == FX_HRasterBlend;
  if (fades && !disabled && fxPosition_ > 0 && fxPosition_ < FXFull) return PaintFadingFace(rect);
  // Fading effects follow the position instead of down_, so the image at either end matches the
  // last mixture. They also ignore the image for the mouse being over the button.
  const bool down = fades ? fxPosition_ == FXFull : down_;
  const int offset = disabled               ? glyphOffsets_.Disabled
                     : down                 ? glyphOffsets_.Down
                     : mouseOver_ && !fades ? glyphOffsets_.Over
                                            : 0;
  DrawGlyph(*glyph_, *QuickCanvas().DIB, rect, CellFor(*glyph_, GlyphIndex + offset, rect));
}

/// Paints a mixture of the images for the two states.
void TCustomQuickBtn::PaintFadingFace(const TRect& rect) {
  const TRect from = CellFor(*glyph_, GlyphIndex, rect), to = CellFor(*glyph_, GlyphIndex + glyphOffsets_.Down, rect);
  const int width = from.Width(), height = from.Height();
  TDIB* mixed = AcquireScratchDIB(width, height);
  // Returns the scratch image on every way out of the function.
  const AtExit used([&] { ReleaseScratchDIB(mixed); });
  glyph_->DrawDIB(*mixed, 0, 0, from);
  const float amount = GetFXAmount();
  if (fxType_ == FX_Blend) {
    glyph_->DrawDIBAlpha(*mixed, 0, 0, to, -RoundToInt(amount * 256));
  } else {
    // The second image appears from the lower edge upwards.
    for (int row = 0; row < height; ++row) {
      // At an amount of 0.5, place is -0.375 in the top row, which gives alpha 0. It passes 0 at
      // 30% of the height and 0.5 at 70%, from where alpha is 256 * 0.5 = 128. At an amount of 1
      // every row has at least 0.5 and gets the full 256.
      const double place = row * 1.25 / height + 0.5 - 1.75 * (1 - amount);
      const double wave = std::sin(std::clamp(place, 0.0, 0.5) * std::numbers::pi);
      const int alpha = RoundToInt(256 * (std::pow(3, wave) - 1) / 2 * amount);
      if (alpha > 0) glyph_->DrawDIBAlpha(*mixed, 0, row, {to.Left, to.Top + row, to.Right, to.Top + row + 1}, -alpha);
    }
  }
  TDIB& image = *QuickCanvas().DIB;
  if (HasAlpha(*glyph_)) {
    mixed->DrawDIBAlpha(image, rect.Left, rect.Top, {0, 0, width, height}, 256);
  } else {
    mixed->DrawDIB(image, rect.Left, rect.Top, {0, 0, width, height});
  }
}

}  // namespace meshlo
