/*
 * Builds mouse cursors by drawing single glyphs of a font into bitmaps, which it hands to the
 * platform through the bridge. PreloadCursors walks the glyph table and calls CreateFontCursor for
 * each entry, which measures the glyph, has DrawCursor paint it at four sizes and registers the
 * result with the screen. The calls share one font object. It is created on first use, and its
 * weight and filter change while drawing, so they are set again for each image. InitCursors
 * preloads once, until DoneCursors frees the font and clears the flag.
 */
#include "toolkit/look/Cursors.h"

#include <algorithm>
#include <array>

#include "bindings/CocoaBridge.h"
#include "platform/Numbers.h"
#include "raster/DIB.h"
#include "raster/QuickFont.h"
#include "toolkit/look/TouchTools.h"
#include "window/Screen.h"

namespace meshlo {

namespace {

constexpr int CursorSize = 16;  // the platform's cursor size at a scale of 1
constexpr int ImageCount = 4;   // at 1 to 4 times the size

/// The glyphs by cursor id. Cursors without a glyph keep the image of the window framework.
constexpr std::pair<int, char16_t> CursorGlyphs[] = {
    {200, u'C'}, {201, u'D'}, {202, u'E'}, {203, u'F'}, {205, u'V'}, {206, u'm'}, {207, u'W'}, {208, u'Q'}, {209, u'R'},
    {210, u'P'}, {211, u't'}, {212, u'u'}, {213, u'v'}, {-22, u'M'}, {-21, u'U'}, {-20, u'R'}, {-18, u'l'}, {-16, u's'},
    {-15, u'J'}, {-14, u'I'}, {-13, u'q'}, {-12, u'n'}, {-10, u'P'}, {-9, u'G'},  {-8, u'O'},  {-7, u'H'},  {-6, u'N'},
    {-3, u'A'},  {-2, u'Z'},  {0, u'Z'},   {50, u'p'},  {51, u'n'},  {52, u'o'},
};
constexpr int RefusedDrag = 53;
// The lowest byte is red, as in the bridge's pixels: FF red, 7B green, 00 blue.
constexpr std::uint32_t Orange = 0xFF007BFF;
constexpr char16_t TouchPointer = u'u';

TQuickFont* cursorFont = nullptr;
bool ready = false;

/// Draws the text with its origin at `origin`, in one color with a black edge. The pixels have the format of the
/// bridge: red first, alpha not premultiplied.
void DrawCursor(TDIB& image, const String& text, TPoint origin, std::uint32_t color) {
  TRectD rect = {double(origin.X), double(origin.Y), double(image.ClipRect().Right), double(image.ClipRect().Bottom)};
  constexpr std::uint32_t flags = TextBaseline | TextNoAccelerator;
  // The caller has set a weight of 1.25, so this black pass is bolder than the colored pass at
  // weight 0 that goes over it. What sticks out is the edge.
  image.DrawTextRectF(*cursorFont, text, rect, flags | TextOnTransparent, 0xFF000000);
  cursorFont->SetWeight(0);
  cursorFont->SetFilter(QFF_Sharper);
  // This swap and the one in the loop below cancel out, so the glyph ends up in the byte order of
  // `color`.
  image.DrawTextRectF(*cursorFont, text, rect, flags, ExchangeRedBlue(color) | 0xFF000000);
  image.UnpremultiplyRect(image.BoundsRect());
  for (std::int32_t y = 0; y < image.GetHeight(); ++y) {
    for (std::int32_t x = 0; x < image.GetWidth(); ++x) image.SetPixel(x, y, ExchangeRedBlue(image.GetPixel(x, y)));
  }
}

}  // namespace

BridgeHandle CreateFontCursor(char16_t glyph, std::int32_t id, std::uint32_t color) {
  if (!cursorFont) {
    cursorFont = New<TQuickFont>();
    cursorFont->SetFileName(u"CVCursors.cvfont");
    cursorFont->SetFontFlags(cursorFont->FontFlags() | FontFlagGlyphs);
    cursorFont->SetWeightAspect(1);
    cursorFont->SetHinting(QFH_Internal);
  }
  const double scale = Cocoa.QNBackingscale();
  const int sizeFactor = scale > 1 ? 2 * CursorSize : CursorSize;
  const String text(1, glyph);
  std::array<Owned<TDIB>, ImageCount> images;
  std::int32_t size = 0;
  TPointD hotSpot;
  for (int n = 0; n < ImageCount; ++n) {
    const int wanted = RoundToInt((n + 1) * CursorSize * scale);
    // DrawCursor leaves another weight and filter behind. The layout must measure the bold edge,
    // not the thinner glyph inside it.
    cursorFont->SetWeight(1.25f);
    cursorFont->SetFilter(QFF_None);
    // At a scale of 1 the heights are 16, 16, 24 and 32. At 2 they are 32, 64, 64 and 64, because
    // 96 and 128 are clamped.
    cursorFont->SetHeight(static_cast<float>(std::clamp(wanted * sizeFactor / 32, 16, 64)));
    TQFTextRequest request;
    request.Right = request.Bottom = 1048576;
    request.Text = text.c_str();
    request.Flags = TextReturnCovered | TextMeasureOnly | TextOnTransparent | TextNoAccelerator | TextBaseline;
    cursorFont->LayoutText(request);
    // Shifts the origin by as much as the glyph reaches to the left of it and above it, so that
    // nothing is cut off there.
    const TPoint origin = {RoundUpToInt(-request.Left), RoundUpToInt(-request.Top)};
    if (n == 0) {
      // Only the first image decides the size; the others are multiples of it. An extent of 17
      // gives (17 + 15) / 16 * 16 = 32.
      const std::int32_t extent =
          std::max(origin.X + RoundUpToInt(request.Right), origin.Y + RoundUpToInt(request.Bottom));
      size = std::max((extent + 15) / 16 * 16, CursorSize);
      hotSpot = {origin.X / scale, origin.Y / scale};
    }
    images[n] = TDIB::CreateDIB((n + 1) * size, (n + 1) * size);
    DrawCursor(*images[n], text, origin, color);
  }
  const BridgeHandle cursor =
      Cocoa.QNCursorCreateCustomFromPixelsEx(images[0]->ScanLine(0), images[1]->ScanLine(0), images[2]->ScanLine(0),
                                             images[3]->ScanLine(0), size, size, hotSpot.X, hotSpot.Y + 1);
  if (id != MaxInt) Screen->SetCursors(id, cursor);
  return cursor;
}

void PreloadCursors() {
  for (const auto& [id, glyph] : CursorGlyphs) {
    // Only the cursor with id 0 depends on the input device.
    CreateFontCursor(id == 0 && InputDeviceType != 0 ? TouchPointer : glyph, id, CursorWhite);
  }
  CreateFontCursor(u'q', RefusedDrag, Orange);
}

void InitCursors() {
  if (!std::exchange(ready, true)) PreloadCursors();
}

void DoneCursors() {
  FreeAndNil(cursorFont);
  ready = false;
}

}  // namespace meshlo
