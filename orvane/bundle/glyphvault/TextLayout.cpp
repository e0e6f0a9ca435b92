/*
 * Lays out one text request and, if asked to, draws it into the request's pixels. Decode turns
 * UTF-16 into items, BreakLines groups them into lines, which are index ranges in the item list,
 * and PlaceLines measures and aligns each line. BlockTop then settles the vertical position, after
 * which character positions, pixels and the resulting rectangle are written. All layouts share the
 * item and line lists, so one must finish before the next is constructed. The request's rectangle
 * is input until the last step replaces it with the result.
 */
#include "bundle/glyphvault/TextLayout.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <utility>

namespace meshlo {

namespace {

constexpr char32_t Ellipsis = U'\u2026';
constexpr std::uint32_t Ellipses = TextEndEllipsis | TextStartEllipsis | TextMidEllipsis;

/// Rounds halves up, also below 0. Positions are relative to the area that is being painted, and text must not move
/// when that area changes.
int Round(double value) {
  constexpr double far = 1e8;  // also the result for NaN
  // 2.5 becomes 3 and -2.5 becomes -2, so moving a position by whole pixels moves the result by
  // exactly as many. The limits keep the conversion to int in range, even after Place multiplies
  // by Phases.
  return static_cast<int>(std::floor(value < far ? std::max(-far, value) + 0.5 : far));
}

bool IsBlank(char32_t code) { return code == U' ' || code == U'\t' || code == U'\u3000'; }

/// The horizontal position of a glyph: a whole pixel, and the quarters after it.
struct Place {
  Place(double x, bool whole) {
    const int quarters = whole ? GlyphFont::Phases * Round(x) : Round(x * GlyphFont::Phases);
    // The shift rounds down and the mask gives the matching remainder, also below 0: x = -0.3
    // rounds to -1 quarter, which is pixel -1 and phase 3.
    Pixel = quarters >> 2;
    Phase = quarters & 3;
  }
  int Pixel, Phase;
};

using CoverageTable = std::array<std::uint8_t, 256>;

/// Returns a table that raises the coverage of edges, more so for lighter colors. A half-covered pixel looks darker
/// than half as bright, so light letters would seem thinner than dark ones.
const CoverageTable& EdgesOf(std::uint32_t color) {
  constexpr int levels = 16;
  constexpr double max = 0.6;
  static const auto tables = [] {
    std::array<CoverageTable, levels> made;
    for (int level = 0; level < levels; ++level) {
      for (int i = 0; i < 256; ++i) {
        // The addition is 0 at both ends and largest at half coverage. At the top level, 128
        // becomes 166, while 0 and 255 stay as they are. Level 0 changes nothing.
        const double share = i / 255.0, more = max * level / (levels - 1) * share * (1 - share);
        made[static_cast<std::size_t>(level)][static_cast<std::size_t>(i)] =
            static_cast<std::uint8_t>(std::lrint((share + more) * 255));
      }
    }
    return made;
  }();
  // The weights add up to 256, so white gives 255 * 256 = 65280 and the index below is at most 15.
  const std::uint32_t light = (color >> 16 & 0xFF) * 77 + (color >> 8 & 0xFF) * 150 + (color & 0xFF) * 29;
  return tables[light * levels >> 16];
}

}  // namespace

// Only one layout exists at a time, so all of them can use the same lists.
TextLayout::TextLayout(GlyphFont& font, TQFTextRequest& request)
    : font_(font),
      request_(request),
      items_(*[] {
        static auto* items = new std::vector<Item>;
        return items;
      }()),
      lines_(*[] {
        static auto* lines = new std::vector<Line>;
        return lines;
      }()),
      lineHeight_(font.Metrics().LineSpacing * request.YSpacing) {
  items_.clear();
  lines_.clear();
}

// The order matters. BlockTop may need the ink of lines that are already placed, drawing and
// positions need top_, and WriteRectangle overwrites the rectangle that the earlier steps read.
void TextLayout::Run() {
  Decode();
  BreakLines();
  PlaceLines();
  top_ = BlockTop();
  if (request_.Positions && Has(TextCharPositions)) WritePositions();
  if (!Has(TextMeasureOnly) && request_.Alpha > 0 && request_.Pixels) Draw();
  WriteRectangle();
}

/// Converts code units to glyphs. The codes U+E500 to U+E5FF are not glyphs: they set the opacity of the text that
/// follows. U+E400 to U+E4FF are ignored.
void TextLayout::Decode() {
  std::uint8_t opacity = 255;
  bool underline = false;
  const char16_t* text = request_.Text ? request_.Text : u"";
  // Counting in length_ itself leaves the number of code units there, which WritePositions needs
  // for its last entry.
  std::int32_t& i = length_;
  while (text[i]) {
    const std::int32_t index = i;
    char32_t code = text[i++];
    // The terminating zero is no low surrogate, so a high surrogate at the end of the text does
    // not cause a read past it. D83D DE00 becomes 0x10000 + 0xF400 + 0x200 = 0x1F600. An unpaired
    // surrogate remains a code of its own.
    if (code >= 0xD800 && code < 0xDC00 && text[i] >= 0xDC00 && text[i] < 0xE000) {
      code = 0x10000 + ((code - 0xD800) << 10) + (text[i++] - 0xDC00);
    }
    // Of a CR LF pair only the LF becomes an item. A CR alone is turned into a line feed below.
    if (code == U'\r' && text[i] == u'\n') continue;
    if (code >= 0xE400 && code < 0xE500) continue;
    if (code >= 0xE500 && code < 0xE600) {
      opacity = static_cast<std::uint8_t>(code);
      continue;
    }
    // The first ampersand is dropped and marks the next glyph for underlining. A second one
    // directly after it gets past this test and becomes an ordinary ampersand without a line, so
    // "&&" shows one.
    if (code == U'&' && !Has(TextNoAccelerator) && !std::exchange(underline, true)) continue;
    if (code == U'&') underline = false;
    if (code == U'\r') code = U'\n';
    const double advance = code == U'\n' ? 0 : code == U'\t' ? 4 * font_.Advance(U' ') : font_.Advance(code);
    items_.push_back({code, index, i - index, advance, 0, opacity, underline});
    underline = false;
  }
}

void TextLayout::BreakLines() {
  const bool wraps = Has(TextWordBreak | TextCharBreak);
  const double limit = RectWidth();
  Line line{0, 0};
  double width = 0;
  std::size_t wordStart = 0;
  // Closes the current line at `end` and begins another at `next`. The two differ only at a line
  // feed, which belongs to neither line's range.
  const auto finish = [&](std::size_t end, std::size_t next, bool paragraph) {
    line.End = end;
    line.EndsParagraph = paragraph;
    lines_.push_back(line);
    line = Line{next, next};
    wordStart = next;
    width = 0;
  };
  for (std::size_t i = 0; i < items_.size(); ++i) {
    const Item& item = items_[i];
    if (item.Code == U'\n') {
      finish(i, i + 1, true);
      continue;
    }
    if (i > 0 && IsBlank(items_[i - 1].Code)) wordStart = i;
    width += item.Advance + request_.XSpacing;
    // A blank may extend past the limit, and the first item of a line stays however wide it is, so
    // each line makes progress. The spacing after the last glyph does not count.
    if (!wraps || IsBlank(item.Code) || i == line.First || width - request_.XSpacing <= limit) continue;
    // Without a blank in the line there is no word to move, so even word wrapping breaks before
    // the current character. With advances of 10 and a limit of 40, "ab cd" breaks before "c" when
    // "d" reaches 50.
    const bool byWord = Has(TextWordBreak) && wordStart > line.First;
    const std::size_t next = byWord ? wordStart : i;
    finish(next, next, false);
    i = next - 1;  // the text that moves to the new line may be too long for it, too
  }
  // This adds a line even for empty text, so lines_ is never empty and BlockTop can subtract 1
  // from its size.
  finish(items_.size(), items_.size(), true);
}

/// Places the line's glyphs one after the other. Blanks at the point where a line was broken do not count towards its
/// width.
void TextLayout::Measure(Line& line) {
  double x = 0;
  std::size_t visible = line.End;
  if (!line.EndsParagraph) {
    while (visible > line.First && IsBlank(items_[visible - 1].Code)) --visible;
  }
  line.Width = 0;
  for (std::size_t i = line.First; i < line.End; ++i) {
    items_[i].X = x;
    x += items_[i].Advance;
    // The width is taken before the spacing is added, so it ends at the last visible glyph. Blanks
    // after that still get a position.
    if (i < visible) line.Width = x;
    x += request_.XSpacing;
  }
}

/// Replaces glyphs with dots if the line is too long.
void TextLayout::Shorten(Line& line) {
  const double limit = RectWidth();
  if (line.Width <= limit || line.End == line.First) return;
  const bool hasEllipsis = font_.HasGlyph(Ellipsis);
  const std::size_t dots = hasEllipsis ? 1 : 3;
  const char32_t dot = hasEllipsis ? Ellipsis : U'.';
  // The room left for glyphs once the dots and their spacing are set aside.
  const double room = limit - static_cast<double>(dots) * (font_.Advance(dot) + request_.XSpacing);

  // The glyphs that stay are those before `head` and those from `tail` on.
  std::size_t head = line.First, tail = line.End;
  double width = 0;
  const bool keepsStart = !(Has(TextStartEllipsis) && !Has(TextMidEllipsis));
  const bool keepsEnd = Has(TextStartEllipsis | TextMidEllipsis);
  // When both ends stay, glyphs are taken from the start and the end in turn until one does not
  // fit. Ten glyphs of 10 pixels with a room of 55 leave three at the start and two at the end.
  for (bool atStart = keepsStart; head < tail; atStart = keepsStart && keepsEnd ? !atStart : atStart) {
    const double advance = items_[atStart ? head : tail - 1].Advance + request_.XSpacing;
    if (width + advance > room) break;
    width += advance;
    atStart ? ++head : --tail;
  }
  if (keepsStart && !keepsEnd) {
    while (head > line.First && IsBlank(items_[head - 1].Code)) --head;
  }
  // The dots copy the first removed item and so take over its text index and opacity.
  // WritePositions thereby places that character at the dots, and the other removed ones where the
  // next glyph begins.
  Item first = items_[std::min(head, line.End - 1)];
  first.Code = dot;
  first.Advance = font_.Advance(dot);
  first.Underlined = false;
  const auto at = items_.begin() + static_cast<std::ptrdiff_t>(head);
  items_.insert(items_.erase(at, items_.begin() + static_cast<std::ptrdiff_t>(tail)), dots, first);
  const std::size_t end = head + dots + (line.End - tail);
  for (Line& other : lines_) {
    // Later lines hold indices into the same list and must move along. The difference is often
    // negative, but unsigned arithmetic wraps around, so the sums come out right.
    if (other.First >= line.End && &other != &line) other.First += end - line.End, other.End += end - line.End;
  }
  line.End = end;
  // The glyphs behind the dots have moved, so positions and width are computed afresh.
  Measure(line);
}

/// Justifies a line: widens the gaps between its words, or between all its characters, to fill the rectangle.
void TextLayout::Justify(Line& line) {
  const bool words = Has(TextFillWords);
  // The last line of a paragraph keeps its normal word gaps. Filling between characters applies to
  // it too.
  if (words && line.EndsParagraph) return;
  std::size_t end = line.End;
  while (end > line.First && IsBlank(items_[end - 1].Code)) --end;
  int gaps = 0;
  for (std::size_t i = line.First; i + 1 < end; ++i) gaps += !words || IsBlank(items_[i].Code);
  if (gaps == 0 || line.Width >= RectWidth()) return;
  // A line of 80 pixels in a rectangle of 100 with two gaps widens each by 10. Between characters,
  // the total spacing may not exceed MaxXSpacing, so such a line can stay short of the edge.
  double gap = (RectWidth() - line.Width) / gaps;
  if (!words) gap = std::min(gap, std::max(request_.MaxXSpacing - request_.XSpacing, 0.0));
  double shift = 0;
  for (std::size_t i = line.First; i < line.End; ++i) {
    items_[i].X += shift;
    // The last visible glyph adds no gap, so the final shift is exactly what the line has gained.
    // Blanks after it move by the same amount.
    if (i + 1 < end && (!words || IsBlank(items_[i].Code))) shift += gap;
  }
  line.Width += shift;
}

void TextLayout::PlaceLines() {
  for (Line& line : lines_) {
    // Shorten and Justify both compare the measured width with the rectangle, and justification
    // must come last because shortening measures again and resets the positions.
    Measure(line);
    if (Has(Ellipses)) Shorten(line);
    if (Has(TextFillWidth)) Justify(line);
    switch (request_.Flags & TextHorizontalMask) {
      case TextRight:
        line.Left = request_.Right - line.Width;
        break;
      case TextHCenter:
        line.Left = (request_.Left + request_.Right - line.Width) / 2;
        break;
      default:
        line.Left = request_.Left;
    }
    // A centered or right-aligned line wider than the rectangle would begin to the left of it. A
    // line of 140 in a rectangle from 0 to 100 would be centered at -20 and begins at 0 instead.
    if (Has(TextKeepInside)) line.Left = std::max(line.Left, double(request_.Left));
  }
}

int TextLayout::BaselineOf(std::size_t line) const {
  // The ascent is rounded as in GetMetrics. Each line is rounded from its exact position, so a
  // fractional line height does not add up to an error over many lines.
  return Round(top_ + static_cast<double>(line) * lineHeight_ + std::nearbyint(font_.Metrics().Ascent));
}

TextLayout::Ink TextLayout::InkBox() {
  constexpr int far = std::numeric_limits<int>::max() / 2;
  Ink ink = {far, far, -far, -far};
  for (std::size_t i = 0; i < lines_.size(); ++i) {
    const int baseline = BaselineOf(i);
    for (std::size_t j = lines_[i].First; j < lines_[i].End; ++j) {
      // The same rounding as in Draw, so the box fits the glyph pixels that are drawn, and both
      // use the same cached bitmaps.
      const Place place(lines_[i].Left + items_[j].X, font_.IsGlyphFont());
      const GlyphBitmap& glyph = font_.Bitmap(items_[j].Code, place.Phase);
      if (glyph.Coverage.empty()) continue;
      ink = {std::min(ink.Left, place.Pixel + glyph.Left), std::min(ink.Top, baseline + glyph.Top),
             std::max(ink.Right, place.Pixel + glyph.Left + glyph.Width),
             std::max(ink.Bottom, baseline + glyph.Top + glyph.Height)};
    }
  }
  return ink.Left > ink.Right ? Ink{0, 0, 0, 0} : ink;
}

double TextLayout::BlockTop() {
  const GlyphMetrics& metrics = font_.Metrics();
  const double ascent = std::nearbyint(metrics.Ascent);
  const double more = static_cast<double>(lines_.size() - 1) * lineHeight_;
  const double height = more + lineHeight_, middle = (request_.Top + request_.Bottom) / 2;
  switch (request_.Flags & TextVerticalMask) {
    case TextBaseline:
      // BaselineOf adds the ascent again, which puts the first baseline at the rectangle's top.
      return request_.Top - ascent;
    case TextBottom:
      return request_.Bottom - height;
    case TextVCenter:
      return middle - height / 2;
    case TextVCenterCapitals:
      // Centers the span from the top of the first line's capitals to the last baseline. For one
      // line with capitals of 10 and a middle of 50, the baseline is at 55 and the capitals reach
      // from 45 to 55.
      return middle + (metrics.CapitalHeight - more) / 2 - ascent;
    case TextVCenterGlyph: {
      // Puts the first baseline at 0 for the time being, so that InkBox measures relative to it.
      // Ink from -8 to 2 has its center at -3, so the baseline goes 3 below the middle. Run then
      // stores the returned value in top_.
      top_ = -ascent;
      const Ink ink = InkBox();
      return middle - (ink.Top + ink.Bottom) / 2.0 - ascent;
    }
    default:
      return request_.Top;
  }
}

void TextLayout::Draw() {
  for (std::size_t i = 0; i < lines_.size(); ++i) {
    const Line& line = lines_[i];
    const int baseline = BaselineOf(i);
    for (std::size_t j = line.First; j < line.End; ++j) {
      const Item& item = items_[j];
      if (IsBlank(item.Code)) continue;
      const Place place(line.Left + item.X, font_.IsGlyphFont());
      // An opacity of 255 counts as 256 here, so fully opaque text keeps the request's Alpha
      // unchanged.
      const int opacity = request_.Alpha * (item.Opacity + (item.Opacity >> 7)) >> 8;
      DrawGlyph(font_.Bitmap(item.Code, place.Phase), place.Pixel, baseline, opacity);
      if (item.Underlined) {
        const int width = std::max(1, static_cast<int>(std::lrint(item.Advance)));
        const int thickness = std::max(1, static_cast<int>(std::lrint(font_.Metrics().EmWidth / 16)));
        // The underline is a fully covered bitmap that begins one row below the baseline, so it is
        // clipped and blended like a glyph. An EmWidth of 32 makes it two pixels thick.
        const GlyphBitmap rule{0, 1, width, thickness, std::vector<std::uint8_t>(std::size_t(width * thickness), 255)};
        DrawGlyph(rule, place.Pixel, baseline, opacity);
      }
    }
  }
}

void TextLayout::DrawGlyph(const GlyphBitmap& glyph, int x, int y, int opacity) {
  x += glyph.Left;
  y += glyph.Top;
  // The part of the glyph inside the clip area, in the glyph's own columns and rows. At x = -3
  // drawing starts with column 3.
  const int left = std::max(0, -x), top = std::max(0, -y);
  const int right = std::min(glyph.Width, request_.ClipWidth - x),
            bottom = std::min(glyph.Height, request_.ClipHeight - y);
  // Empty bitmaps have a width of 0 and end here, before their coverage is indexed.
  if (left >= right) return;
  // Two channels are blended in one step. Each has eight free bits above it.
  constexpr std::uint32_t low = 0x00FF00FF;
  const std::uint32_t color = request_.Color | 0xFF000000;
  const std::uint32_t redBlue = color & low, alphaGreen = color >> 8 & low;
  // Black selects the table that changes nothing, so icons keep their coverage whatever their
  // color.
  const CoverageTable& edges = EdgesOf(font_.IsGlyphFont() ? 0 : color);
  for (int row = top; row < bottom; ++row) {
    const std::uint8_t* coverage = &glyph.Coverage[std::size_t(row) * std::size_t(glyph.Width)];
    // The cast keeps the sign of the stride, so rows may also be stored from the bottom up.
    auto* pixel =
        reinterpret_cast<std::uint32_t*>(static_cast<std::uint8_t*>(request_.Pixels) +
                                         std::ptrdiff_t{y + row} * static_cast<std::int32_t>(request_.Stride)) +
        x;
    for (int i = left; i < right; ++i) {
      if (coverage[i] == 0) continue;
      const int share = edges[coverage[i]];
      const std::uint32_t alpha = static_cast<std::uint32_t>((share + (share >> 7)) * opacity) >> 8;
      // The two weights add up to 256, so a channel reaches at most 255 * 256 and cannot carry
      // into its neighbor. With an alpha of 128, 100 and 200 blend to 150.
      const std::uint32_t rest = 256 - alpha, old = pixel[i];
      pixel[i] = ((old & low) * rest + redBlue * alpha) >> 8 & low;
      // Alpha and green were shifted down before the multiplication, so their results already lie
      // in the right bytes and need only the mask.
      pixel[i] |= ((old >> 8 & low) * rest + alphaGreen * alpha) & ~low;
    }
  }
}

/// Writes the position of each code unit. Those without a glyph have no width and begin where the next glyph does.
void TextLayout::WritePositions() {
  std::int32_t next = 0;
  // Fills entries up to `end` and never goes back, so items that share an index, such as three
  // dots, write it only once.
  const auto put = [&](std::int32_t end, double left, double right, double top) {
    while (next < end) {
      request_.Positions[next++] = {static_cast<float>(left), static_cast<float>(right), static_cast<float>(top)};
    }
  };
  for (std::size_t i = 0; i < lines_.size(); ++i) {
    const Line& line = lines_[i];
    const double top = top_ + static_cast<double>(i) * lineHeight_;
    // A line break belongs to the line that it ends.
    const bool last = i + 1 == lines_.size();
    const std::size_t end = last ? items_.size() : lines_[i + 1].First;
    double x = line.Left;
    for (std::size_t j = line.First; j < end; ++j) {
      const Item& item = items_[j];
      const double left = j < line.End ? line.Left + item.X : x;
      x = left + item.Advance;
      // These three calls cover the units skipped before the glyph, its first unit, and a low
      // surrogate. In "a&b" the ampersand gets no width and the left edge of "b".
      put(item.Index, left, left, top);
      put(item.Index + 1, left, x, top);
      put(item.Index + item.Length, x, x, top);
    }
    // The entry after the last unit gives the end of the text, so Positions needs room for length_
    // + 1 entries.
    if (last) put(length_ + 1, x, x, top);
  }
}

/// Writes the bounds of the lines, of the covered pixels, or of both to the request's rectangle.
void TextLayout::WriteRectangle() {
  constexpr double far = std::numeric_limits<double>::max();
  double left = far, top = far, right = -far, bottom = -far;
  const auto include = [&](double l, double t, double r, double b) {
    left = std::min(left, l), top = std::min(top, t);
    right = std::max(right, r), bottom = std::max(bottom, b);
  };
  if (Has(TextReturnCovered)) {
    const Ink ink = InkBox();
    // Text without ink yields an empty box at 0, which must not be included as if it were a place
    // in the text.
    if (ink.Left < ink.Right) include(ink.Left, ink.Top, ink.Right, ink.Bottom);
  }
  // If no ink was included, `left` is still greater than `right`, and the bounds of the lines
  // serve instead.
  if (Has(TextReturnRect) || left > right) {
    const double end = top_ + static_cast<double>(lines_.size()) * lineHeight_;
    for (const Line& line : lines_) include(line.Left, top_, line.Left + line.Width, end);
  }
  request_.Left = left;
  request_.Top = top;
  request_.Right = right;
  request_.Bottom = bottom;
}

// The layout lives only for this call and leaves its results in the request.
void GlyphFont::Layout(TQFTextRequest* request) { TextLayout(*this, *request).Run(); }

}  // namespace meshlo
