/*
 * Paints a scroll bar in two stages: the track comes first, then the two arrows and the knob, each
 * clipped to its own rectangle. Each stage first offers itself to OnPaintKnob and draws the
 * built-in look only if that handler is missing or its option is off. Two settings shape that
 * look: style_ picks the track and the ends of the arrows, btnStyle_ the frames, the shift of
 * pressed parts and the weight of the glyphs. PartFrame combines both into a frame description,
 * which also supplies colors to the contrast test and the grip. Down and Glow in looks_ drive the
 * pressed and highlighted states.
 */
#include <algorithm>
#include <cmath>
#include <numbers>

#include "bindings/abi/GlyphFont.h"
#include "bindings/abi/VectorRenderer.h"
#include "platform/Numbers.h"
#include "raster/SystemColors.h"
#include "runtime/Scope.h"
#include "toolkit/scrolling/QuickScroller.h"

namespace meshlo {
namespace {

constexpr TPixel Black = 0xFF000000;

}  // namespace

void TQuickScroller::PaintBackground() {
  PaintTrack();
  TDIB& image = *QuickCanvas().DIB;
  const TRect clip = image.ClipRect();
  // The knob comes last, so it covers the arrows wherever the rectangles overlap.
  for (const TPart part : {FirstArrow, SecondArrow, Knob}) {
    // Restores the clip at the end of each pass, also after `continue`. Otherwise each part would
    // be clipped to the parts before it as well.
    const AtExit painted([&] { image.SetClipRect(clip); });
    if (!image.IntersectClipRect(PartRect(part))) continue;
    part == Knob ? PaintKnob() : PaintArrow(part);
  }
}

// Returns true if the handler was called, in which case the caller must draw nothing more. `what`
// is -1 for the track, -2 for the knob and 0 to 3 for an arrow, by its direction. `state` is the
// focus for the track and the pressed state for the other parts.
bool TQuickScroller::PaintByEvent(TNumBarOptions option, const TRect& rect, int what, bool state) {
  if (!OnPaintKnob || !(options_ & option)) return false;
  OnPaintKnob(this, &QuickCanvas(), rect, what, state);
  return true;
}

// --- The track

void TQuickScroller::PaintTrack() {
  const bool focused = Focused();
  const TRect track = TrackRect(), client = GetLocalRect(this);
  if (PaintByEvent(nbPaint_Background, track, -1, focused)) return;
  TDIB& image = *QuickCanvas().DIB;
  const int line = DispMetrics().LineWidth;
  // These two styles paint only the pieces around the knob further down, so everything else in the
  // control needs a base color first.
  if (style_ == ssDefault || style_ == ssSoberOpaque) {
    image.FillRectAlpha(client, PixelOf(GetBackgroundColor()));
  }
  switch (style_) {
    case ssDefault: {
      const TPixel color = SwapRedBlueOpaque(focused ? ShadeBaseApply(shade_, -0.5f) : shade_.Dark);
      image.FrameRectAlpha(track, Black, 256, line);
      for (const TRect& part : TrackAroundKnob()) {
        // The piece shrinks by one line width on each side, which keeps it inside the black
        // outline drawn just before.
        image.FramedFillRect(Grown(part, -line), ColorScaleRGB(color, 220), color, 256, line);
      }
      return;
    }
    case ssSimple:
    case ssSimpleOpaque:
    case ssSimpleTransparent: {
      const TPixel color = SwapRedBlueOpaque(shade_.Color);
      // ssSimple covers with 224/256, so an eighth of what lies behind still shows through.
      // ssSimpleTransparent fills nothing and gets just the page dots.
      const int alpha = style_ == ssSimple ? 224 : 256;
      if (style_ != ssSimpleTransparent && BorderStyle() == TQuickBorderStyle::bsBlack) {
        image.FramedFillRect(client, Black, color, alpha, line);
      } else if (style_ != ssSimpleTransparent) {
        image.FillRectAlpha(client, color, alpha);
      }
      return PaintPageDots(image, track);
    }
    case ssSoberOpaque:
      return PaintHatchedTrack(image, focused);
    default: {
      // Two border lines need more room than this. With a line width of 1, a track 2 pixels wide
      // is skipped and one of 3 pixels is drawn.
      if (track.Width() <= 2 * line || track.Height() <= 2 * line) return;
      TBtnFrameInfo info = PartFrame(Track);
      info.Color = focused ? ShadeBaseApply(shade_, 0.5f) : shade_.Color;
      // The same value that PartFrame gives a pressed part, so the track looks sunken.
      info.DownAmount = 1;
      info.BorderEx = bsxSingle | bsxOpaque;
      SetAllCorners(info.Corners, Has(nbHideArrows) ? BC_Square : BC_Rounded_Light);
      PaintVectorFrame(info, image);
    }
  }
}

// Draws one circle in the middle of each page's cell. With a cell of 12 and a track starting at 0,
// the outer radius is 4.5 and the centers are at 5.5, 17.5 and so on. PaintBar derives its dot
// from the same cell size, so that it fits inside the circle of the current page.
void TQuickScroller::PaintPageDots(TDIB& image, const TRect& track) const {
  if (cellSize_ == 0) return;
  const float line = DispMetrics().LineWidthF, cell = static_cast<float>(cellSize_), radius = cell / 3 + 0.5f;
  const float start = static_cast<float>(Vertical() ? track.Top : track.Left) - 0.5f;
  // Whole coordinates are pixel centers here, hence the -1: a bar 17 pixels wide has its middle at
  // 8. The -0.5 in `start` has the same reason.
  const float across = static_cast<float>(Vertical() ? Width() - 1 : Height() - 1) / 2;
  for (int page = 0; page < PageCount(); ++page) {
    const float at = start + (static_cast<float>(page) + 0.5f) * cell;
    image.FillCircleAA(Black, Vertical() ? across : at, Vertical() ? at : across, radius - line * 1.2f, radius, 0.22f);
  }
}

void TQuickScroller::PaintHatchedTrack(TDIB& image, bool focused) {
  const int line = DispMetrics().LineWidth;
  const TPixel color = SwapRedBlueOpaque(focused ? ShadeBaseApply(shade_, 0.5f) : shade_.Color);
  const TPixel edge =
      BorderStyle() == TQuickBorderStyle::bsBlack ? Black : SwapRedBlueOpaque(ShadeBaseApply(shade_, -1.2f));
  const TRect clip = image.ClipRect(), client = GetLocalRect(this);
  image.FrameRectAlpha(client, edge, 256, line);
  // Keeps the hatching and the shadows off the outline. The clip is put back at the end of the
  // method, whether or not anything was left to paint.
  if (image.IntersectClipRect(Grown(client, -line))) {
    for (const TRect& part : TrackAroundKnob()) {
      image.FillHatchRect(part, ColorScaleRGB(color, 271), ColorScaleRGB(color, 242), ColorScaleRGB(color, 253),
                          DispMetrics().ScaleInt > 1);
      // A soft shadow along the sides, a stronger one at the ends.
      const int from = Vertical() ? part.Top : part.Left, to = Vertical() ? part.Bottom : part.Right;
      // Keeps the end shadows within a piece shorter than a line. With a line of 2 and a piece
      // from 10 to 11, both strips cover just that one pixel.
      const int end = std::min(line, to - from);
      TRect inner = Grown(client, -line);
      (Vertical() ? inner.Top : inner.Left) = from;
      (Vertical() ? inner.Bottom : inner.Right) = to;
      image.FrameRectAlpha(inner, edge, 80, 1);
      image.FillRectAlpha(Section(from, from + end), edge, 132);
      image.FillRectAlpha(Section(to - end, to), edge, 132);
    }
  }
  image.SetClipRect(clip);
}

// --- Knob and arrows

TQuickBorderStyle TQuickScroller::PartBorder() const {
  using enum TQuickBorderStyle;
  // The order of these tests matters, as the first match wins. PaintPartFrame also uses the result
  // to find out how far a raster frame must be inset.
  if (btnStyle_ == FS_VectorTransparent) return bsNone;
  if (btnStyle_ == FS_QueskFlat2) return bsBlack;
  return btnStyle_ != FS_SoberGlass && Transparent() ? bsMiterSingle : bsRoomSingle;
}

TBtnFrameInfo TQuickScroller::PartFrame(TPart part) {
  // Only the arrows use this shape, at their outer ends; the knob and the track keep the default
  // corners of the frame info.
  const TBtnCornerStyle end = style_ == ssArrowEnds     ? Vertical() ? BC_Arrow_Out_V : BC_Arrow_Out_H
                              : style_ == ssRoundedEnds ? Vertical() ? BC_Rounded_Full_V : BC_Rounded_Full_H
                                                        : BC_Square;
  TBtnFrameInfo info;
  info.Color = style_ == ssDefault ? shade_.Color : ShadeBaseApply(shade_, 1.35f);
  info.BackColor = RGBOf(GetBackgroundColor());
  info.Rect = ToRectF(PartRect(part));
  info.Style = btnStyle_;
  info.BorderEx = BorderStyleToEx(PartBorder());
  info.Metrics = &DispMetrics();
  // The two corners at the outer end of an arrow. Corners are counted clockwise from the top left.
  if (part == FirstArrow) info.Corners[0] = info.Corners[Vertical() ? 1 : 3] = end;
  // A horizontal bar shapes corners 0 and 3 of the first arrow, its left side, and 2 and 1 of the
  // second, its right side. A vertical bar shapes 0 and 1, the top, and 2 and 3, the bottom.
  if (part == SecondArrow) info.Corners[2] = info.Corners[Vertical() ? 3 : 1] = end;
  // The track has no pressed state of its own; PaintTrack sets its DownAmount.
  if (part != Track && looks_[part].Down) info.DownAmount = 1;
  return info;
}

// Relies on the order of the button styles: those above FS_VectorTransparent are drawn as vector
// frames, those below it as raster frames, and FS_VectorTransparent itself has no frame.
void TQuickScroller::PaintPartFrame(TPart part) {
  TDIB& image = *QuickCanvas().DIB;
  TBtnFrameInfo info = PartFrame(part);
  if (btnStyle_ > FS_VectorTransparent) return PaintVectorFrame(info, image);
  if (btnStyle_ == FS_VectorTransparent) return;
  ShadeBase shade;
  // One shade serves twice: the border is based on the background color, and the button face,
  // after the second init, on the part's own color.
  ShadeBaseInit(shade, info.BackColor, 86);
  DrawQuickBorder(PartBorder(), image, PartRect(part), shade);
  ShadeBaseInit(shade, info.Color, 86);
  DrawBtnFrame(btnStyle_, image, Grown(PartRect(part), -BorderLineCount(PartBorder())), shade, looks_[part].Down);
}

TPoint TQuickScroller::PressedOffset(TPart part) const {
  const bool flat = btnStyle_ == FS_VectorTransparent || btnStyle_ == FS_SoberGlass || btnStyle_ == FS_SoberLight ||
                    btnStyle_ == FS_SoberLightFill;
  if (!looks_[part].Down || flat) return {};
  // The comparison yields 1 or 0, so raster styles move right and down, vector styles only down.
  // The shift down is 1 pixel for line widths 1 and 2, and 2 pixels for 3.
  return {btnStyle_ < FS_VectorTransparent, (DispMetrics().LineWidth + 1) / 2};
}

// Returns the color that a glyph or bar must stand out from. Without a frame, that is whatever
// PaintTrack has left there, so a change of the track's colors must be repeated here.
TColor32 TQuickScroller::ColorBehind(TPart part) {
  if (btnStyle_ != FS_VectorTransparent) return PartFrame(part).Color;
  const bool strip = style_ == ssSimple || style_ == ssSimpleOpaque || style_ == ssSoberOpaque;
  if (strip || (part == Knob && style_ >= ssSober)) return shade_.Color;
  return part == Knob && style_ == ssDefault ? shade_.Dark : PartFrame(part).BackColor;
}

TPixel TQuickScroller::PartColor(TPart part) {
  constexpr int minContrast = 24;
  const TColor32 color = ColorAddLuma(shade_.Color, -128);
  const TPixel font = QuickFont()->GetPixelColor();
  // A luma of 50 on 70 differs by 20, less than 24, so half of the font color is mixed in.
  const bool standsOut = std::abs(ColorLuma(color) - ColorLuma(ColorBehind(part))) >= minContrast;
  const TPixel rest = standsOut ? SwapRedBlueOpaque(color) : BlendColors(font, SwapRedBlueOpaque(color), 128);
  // Glow moves the color from the resting one at 0 to the font color at 1; 0.25 gives 64, a
  // quarter of the way. The last operation forces the alpha byte to 0xFF.
  return BlendColors(font, rest, RoundToInt(looks_[part].Glow * 256)) | Black;
}

void TQuickScroller::PaintKnob() {
  const TRect rect = PartRect(Knob);
  if (PaintByEvent(nbPaint_Handle, rect, -2, looks_[Knob].Down)) return;
  TDIB& image = *QuickCanvas().DIB;
  const String text = Has(nbShowNumber) ? IntToText(std::llround(position_)) : Caption();
  // With a text, a transparent knob shows neither bar nor frame, only the text.
  if (btnStyle_ == FS_VectorTransparent && text.empty()) return PaintBar(image, rect);
  PaintPartFrame(Knob);
  if (text.empty()) {
    if (!Has(nbNoGrip) && btnStyle_ > FS_VectorTransparent) PaintGrip(image, rect);
    return;
  }
  const TPoint pressed = PressedOffset(Knob);
  // Only the text moves when the knob is pressed; the frame stays in place.
  TRect area = rect.Moved(pressed.X, pressed.Y);
  image.DrawTextRect(*QuickFont(), text, area, TextHCenter | TextVCenterCapitals | TextNoAccelerator,
                     QuickFont()->GetPixelColor(), CaptionAlpha);
}

void TQuickScroller::PaintBar(TDIB& image, const TRect& rect) {
  const TDispMetrics& metrics = DispMetrics();
  const auto thickness = static_cast<float>(Vertical() ? rect.Width() : rect.Height());
  TBtnFrameInfo info = PartFrame(Knob);
  float along = 0, across;
  if (cellSize_ > 0) {
    const auto cell = static_cast<float>(cellSize_);
    // At scale 1, a cell of 18 gives a radius of 3 and an inset of 6 along the bar, which leaves a
    // dot 6 pixels long in a knob of one cell. Small cells fall back to the minimum of 1.25.
    const float radius = std::max(cell / 3 - static_cast<float>(metrics.ScaleFloor(3)), metrics.ScaleFloat(1.25f));
    along = cell / 2 - radius;
    across = thickness / 2 - radius;
    SetAllCorners(info.Corners, BC_Rounded_Full);
  } else {
    const float min = metrics.ScaleFloat(2);
    // An inset of 41% per side leaves a narrow bar. At scale 1, a thickness of 17 gives an inset
    // of 6.97 and a bar of about 3. For a thickness of 10, the cap of 3.75 applies instead of 4.1,
    // leaving 2.5.
    across = min > thickness * 0.41f ? min : std::min(thickness * 0.41f, (thickness - metrics.ScaleFloat(2.5f)) / 2);
    SetAllCorners(info.Corners, Vertical() ? BC_Drop_V : BC_Drop_H);
  }
  const float x = Vertical() ? across : along, y = Vertical() ? along : across;
  info.Rect = {info.Rect.Left + x, info.Rect.Top + y, info.Rect.Right - x, info.Rect.Bottom - y};
  VectorRenderer* engine = image.GetVectorEngine();
  // Without a vector engine, the bar is a plain rectangle with square corners.
  if (!engine) return image.FillRectF(info.Rect, PartColor(Knob), 256);
  AddFrameShapePath(info, image);
  engine->SetFillColor(SwapRedBlueOpaque(PartColor(Knob)));
  engine->DrawPath(VectorFillPath);
}

void TQuickScroller::PaintGrip(TDIB& image, const TRect& rect) {
  const TDispMetrics& metrics = DispMetrics();
  const TRect inner = Grown(rect, -metrics.ThinLineWidth);
  const int length = Vertical() ? inner.Height() : inner.Width(), across = Vertical() ? inner.Width() : inner.Height();
  // The grip fades out on knobs that are too short for it.
  const float strength = std::min(1.f, static_cast<float>(length - metrics.ScaleFloor(14)) / metrics.ScaleFloat(4));
  // At scale 1, the strength is 0 for a length of 14, 0.5 for 16 and 1 from 18 on. Shorter knobs
  // give a negative value, which the next test catches, as it does a Glow of 0.
  const int alpha = RoundToInt(strength * looks_[Knob].Glow * 256);
  if (alpha <= 0) return;
  const bool down = looks_[Knob].Down;
  const int tone = btnStyle_ == FS_SoberLight ? (down ? 125 : 60) : (down ? -80 : 55);
  const TPixel color = SwapRedBlueOpaque(ColorAddLuma(PartFrame(Knob).Color, tone));
  const int margin = std::max(metrics.ScaleFloor(3), RoundToInt(across / 3.0)), width = metrics.ScaleFloor(2);
  // With nbCanSelect, the bars sit near both ends of the knob. Otherwise they form a pair in the
  // middle: a length of 40, a width of 2 and a line of 1 give bars at 17 and 21, two pixels apart.
  const int offset = Has(nbCanSelect) ? metrics.ScaleFloor(3) : length / 2 - width - metrics.LineWidth;
  for (const int from : {offset, length - offset - width}) {
    const TRect bar =
        Vertical() ? TRect{inner.Left + margin, inner.Top + from, inner.Right - margin, inner.Top + from + width}
                   : TRect{inner.Left + from, inner.Top + margin, inner.Left + from + width, inner.Bottom - margin};
    image.FillRectAlpha(bar, color, alpha);
  }
}

void TQuickScroller::PaintArrow(TPart arrow) {
  const TRect rect = PartRect(arrow);
  // Depends on the numeric values of the orientation and the part. The result also indexes
  // `angles` below, so the two must keep the same order.
  const int direction = 2 * orientation_ + arrow;  // left, right, up, down
  const TPartLook& look = looks_[arrow];
  if (PaintByEvent(nbPaint_Arrows, rect, direction, look.Down)) return;
  PaintPartFrame(arrow);
  TDIB& image = *QuickCanvas().DIB;
  const TDispMetrics& metrics = DispMetrics();
  // The arrow is slightly off-center towards the end of the bar, and moves further out while the mouse is over it.
  const float length = static_cast<float>((Vertical() ? rect.Height() : rect.Width()) - 1);
  // For an arrow 18 pixels long, `length` is 17 and `out` is 8 at rest, so the arrows are centered
  // at 8 and 9. With a full Glow and a line of 1, they move to 7 and 10.
  const float out = std::nearbyint(length / 2 * 0.95f) - look.Glow * metrics.LineWidthF;
  const float along = arrow == FirstArrow ? out : length - out;
  const float across = static_cast<float>((Vertical() ? rect.Width() : rect.Height()) - 1) / 2;
  const TPoint pressed = PressedOffset(arrow);
  const float x = static_cast<float>(rect.Left + pressed.X) + (Vertical() ? across : along);
  const float y = static_cast<float>(rect.Top + pressed.Y) + (Vertical() ? along : across);
  const float size = std::max(static_cast<float>(metrics.ScaleFloor(6)),
                              static_cast<float>(std::min(rect.Width(), rect.Height())) / 3);
  float line = 0;
  // A line of 0 selects a filled triangle instead of an outline.
  if (btnStyle_ != FS_QueskFlat2) {
    line = std::max(size * 0.15f, 1.1f) * (look.Glow * 0.25f + 1);
    // Styles that don't shift a pressed part show the press by a thicker line instead.
    if (look.Down && pressed == TPoint()) line *= 1.25f;
  }
  constexpr float pi = std::numbers::pi_v<float>;
  constexpr float angles[] = {pi, 0, pi / 2, -pi / 2};
  const auto glyph = [&](TPixel color, float top) {
    DrawTriangleGlyph(image, color, line > 0 ? TriangleOutline : 0, x, top, size, 1, line, angles[direction]);
  };
  // On high-resolution screens, the lower edge of the arrow is highlighted.
  if (metrics.LineWidth > 1 && btnStyle_ == FS_Sober) {
    // White with an alpha of 64 that fades to 0 as Glow reaches 1. It must be drawn before the
    // arrow, which then covers all but the edge one pixel below.
    glyph(0xFFFFFF | static_cast<TPixel>(64 - RoundToInt(look.Glow * 64)) << 24, y + 1);
  }
  glyph(PartColor(arrow), y);
}

}  // namespace meshlo
