/*
 * Turns characters into advances and coverage bitmaps for one font file with one set of
 * parameters, and caches both. Find fills in the advance at the first request for a character,
 * while Bitmap renders each starting quarter of a pixel when it is first needed. Both get outlines
 * through Load, which tries the font's own source and then the fallback fonts. Render shapes,
 * emboldens and rasterizes the outline, and Filter adjusts the result.
 */
#include "bundle/glyphvault/GlyphFont.h"

#include <algorithm>
#include <cmath>
#include <string_view>
#include <utility>

namespace meshlo {

namespace {

constexpr double SlantPerTangent = 0.44;  // chosen so that an Italic of 0.5 radians gives an ordinary italic

bool EndsWith(const std::string& text, std::string_view end) {
  return text.size() >= end.size() && std::string_view(text).substr(text.size() - end.size()) == end;
}

std::unique_ptr<GlyphSource> Open(const std::string& file, const TQFFontParams& params) {
  std::unique_ptr<GlyphSource> source =
      EndsWith(file, ".cvfont") ? OpenGlyphFile(file, params) : OpenFontFile(FindFontFile(file), params);
  // A file that cannot be opened is replaced by the first fallback font. Without one the result
  // stays null, so users of source_ must test it.
  if (source || FallbackFonts().empty()) return source;
  const FallbackFont& other = FallbackFonts().front();
  return OpenFontFile(other.File, params, other.Index);
}

}  // namespace

GlyphFont::GlyphFont(const std::string& file, const TQFFontParams& params)
    : file_(file), params_(params), source_(Open(file, params)) {
  if (source_) metrics_ = source_->Metrics();
}

void GlyphFont::GetMetrics(TQFMetrics* metrics) {
  metrics->Ascent = static_cast<std::int32_t>(std::lrint(metrics_.Ascent));
  metrics->LineSpacing = static_cast<float>(metrics_.LineSpacing);
  metrics->CapitalHeight = static_cast<float>(metrics_.CapitalHeight);
  metrics->EmWidth = static_cast<float>(metrics_.EmWidth);
}

bool GlyphFont::Load(char32_t code, GlyphOutline& outline) {
  if (source_ && source_->Load(code, outline)) return true;
  if (IsGlyphFont()) return false;
  const std::vector<FallbackFont>& others = FallbackFonts();
  // The slots share their indices with FallbackFonts. Resizing to the same size keeps the sources
  // that are already open.
  fallbacks_.resize(others.size());
  for (std::size_t i = 0; i < others.size(); ++i) {
    if (!others[i].Has(code)) continue;
    if (!fallbacks_[i]) fallbacks_[i] = OpenFontFile(others[i].File, params_, others[i].Index);
    if (fallbacks_[i] && fallbacks_[i]->Load(code, outline)) return true;
  }
  return false;
}

GlyphFont::Glyph& GlyphFont::Find(char32_t code) {
  if (code < ascii_.size() && ascii_[code]) return *ascii_[code];
  auto [entry, added] = glyphs_.try_emplace(code);
  Glyph& glyph = entry->second;
  if (added) {
    GlyphOutline outline;
    glyph.Exists = Load(code, outline);
    // A missing character takes the advance of U+FFFD, which Render draws in its place, but Exists
    // stays false. Icon fonts have no such replacement.
    if (!glyph.Exists && !IsGlyphFont()) Load(U'\uFFFD', outline);
    glyph.Advance = outline.Advance * params_.Aspect;
  }
  // Elements of an unordered_map keep their addresses when it grows, so these pointers stay valid.
  if (code < ascii_.size()) ascii_[code] = &glyph;
  return glyph;
}

const GlyphBitmap& GlyphFont::Bitmap(char32_t code, int phase) {
  std::unique_ptr<GlyphBitmap>& bitmap = Find(code).Bitmaps[static_cast<std::size_t>(phase)];
  if (!bitmap) bitmap = std::make_unique<GlyphBitmap>(Render(code, phase));
  return *bitmap;
}

GlyphBitmap GlyphFont::Render(char32_t code, int phase) {
  GlyphOutline glyph;
  if (!Load(code, glyph) && (IsGlyphFont() || !Load(U'\uFFFD', glyph))) return {};
  FT_Outline& outline = glyph.Outline;
  const auto fixed = [](double value) { return static_cast<FT_Fixed>(std::lrint(value * 65536)); };
  // An Italic of 0.5 gives 0.546 * 0.44 = 0.24, so a point 10 pixels above the baseline moves 2.4
  // pixels to the right.
  const FT_Matrix shape = {fixed(params_.Aspect), fixed(std::tan(params_.Italic) * SlantPerTangent), 0, fixed(1)};
  FT_Outline_Transform(&outline, &shape);
  if (params_.Weight != 0) {
    // Bold text grows thicker along with its size. Otherwise it would look like normal text on high-resolution
    // displays.
    constexpr float usualHeight = 12;
    // A Weight of 0.5 at a Height of 24 gives 0.5 * 2 * 64 = 64 units, which is one pixel.
    const double weight = params_.Weight * std::max(params_.Height / usualHeight, 1.f) * UnitsPerPixel;
    const auto across = static_cast<FT_Pos>(std::lrint(weight));
    const auto down = static_cast<FT_Pos>(std::lrint(weight * params_.WeightAspect));
    FT_Outline_EmboldenXY(&outline, across, down);
    // Emboldening extends the outline to the right and upwards. Moving it back by half spreads the
    // growth over both sides.
    FT_Outline_Translate(&outline, -across / 2, -down / 2);
  }
  FT_Outline_Translate(&outline, phase * static_cast<FT_Pos>(UnitsPerPixel) / Phases, 0);

  FT_BBox box;
  FT_Outline_Get_CBox(&outline, &box);
  const auto down = [](FT_Pos value) { return static_cast<int>(value >> 6); };
  const auto up = [](FT_Pos value) { return static_cast<int>((value + 63) >> 6); };
  GlyphBitmap bitmap;
  constexpr int largest = 4096;
  // Edges round outwards to whole pixels: an xMin of -10 and an xMax of 130 units become -1 and 3,
  // a width of 4.
  const int width = up(box.xMax) - down(box.xMin), height = up(box.yMax) - down(box.yMin);
  if (width < 1 || height < 1 || width > largest || height > largest) return bitmap;
  bitmap.Left = down(box.xMin);
  bitmap.Top = -up(box.yMax);
  bitmap.Width = width;
  bitmap.Height = height;
  bitmap.Coverage.resize(static_cast<std::size_t>(width) * static_cast<std::size_t>(height));
  // Moves the lower left corner of the box to the origin, where FreeType's bitmap begins. The
  // positive pitch below stores the top row first.
  FT_Outline_Translate(&outline, -bitmap.Left * 64, bitmap.Top * 64 + height * 64);
  FT_Bitmap target{};
  target.width = static_cast<unsigned>(width);
  target.rows = static_cast<unsigned>(height);
  target.pitch = width;
  target.buffer = bitmap.Coverage.data();
  target.num_grays = 256;
  target.pixel_mode = FT_PIXEL_MODE_GRAY;
  FT_Outline_Get_Bitmap(FreeType(), &outline, &target);
  Filter(bitmap);
  return bitmap;
}

/// Makes edges sharper or softer.
void GlyphFont::Filter(GlyphBitmap& bitmap) const {
  constexpr double sharper = 1.15, smoother = 0.9;
  double slope = params_.Sharpness;
  if (params_.Filter == QFF_Sharper) slope *= sharper;
  if (params_.Filter == QFF_Smoother) slope *= smoother;
  if (slope == 1) return;
  std::array<std::uint8_t, 256> table;
  for (int i = 0; i < 256; ++i) {
    // Coverage 0 must stay 0. A slope of 0.9 would otherwise raise it to 0.05, or 13 of 255, and
    // tint the empty part of the box.
    const double value = i == 0 ? 0 : (i / 255.0 - 0.5) * slope + 0.5;
    table[static_cast<std::size_t>(i)] = static_cast<std::uint8_t>(std::lrint(std::clamp(value, 0.0, 1.0) * 255));
  }
  for (std::uint8_t& coverage : bitmap.Coverage) coverage = table[coverage];
}

}  // namespace meshlo
