/*
 * Holds the description of a font and fetches the matching glyph font from the font cache only
 * when one is needed. Changes to the file or the parameters go through Changed, which marks the
 * glyph font as outdated; the next call of GlyphFont releases it and acquires another together
 * with its metrics. Measuring and positioning both go through LayoutText. It reads the public
 * spacing fields for each request, so changing them needs no new glyph font.
 */
#include "raster/QuickFont.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "platform/Numbers.h"
#include "raster/FontTable.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickFont)

namespace {

constexpr double Unbounded = 1048576;  // larger than any layout
constexpr std::uint32_t ExtentFlags = TextReturnRect | TextReturnCovered;
// Flags for alignment, ellipses, line breaks and stretching, which have no effect in an unbounded rectangle.
constexpr std::uint32_t FlagsWithoutEffect = 0x2DFB;

}  // namespace

void TQuickFont::Create() { InitDefaults(); }

void TQuickFont::CreateForControl() {
  InitDefaults();
  // The empty name makes AssignWindowFont take over the whole window font later.
  name_.clear();
}

void TQuickFont::Destroy() {
  if (glyphFont_) glyphFont_->Release();
  glyphFont_ = nullptr;
  Super::Destroy();
}

void TQuickFont::InitDefaults() {
  params_ = {};
  name_ = "Arial";
  fileName_ = FirstFontFolder() + u"Arial.ttf";
  XSpacing = YOffset = 0;
  YSpacing = 1;
  MaxXSpacing = 8;
  color_ = -1;
  needsFont_ = true;
}

void TQuickFont::Changed() {
  needsFont_ = true;
  OnChange(this);
}

void TQuickFont::SetName(std::string_view value) {
  // A face from the table brings its own file and parameters. Any other name is treated as a font
  // file.
  if (const TQuickFont* face = FindFontFace(value)) return AssignFace(*face);
  SetFileName(ToUtf16(value));
  name_ = value;
}

void TQuickFont::SetFileName(StringView value) { Store(fileName_, ResolveFontFile(value)); }

void TQuickFont::SetHeight(float value) { Store(params_.Height, std::clamp(std::abs(value), 1.f, 1000.f)); }

void TQuickFont::SetColor(TColor value) {
  if (value == color_) return;
  // Bypasses Changed, because the color is not among the values passed to the font cache and the
  // glyph font stays valid.
  color_ = value;
  OnChange(this);
}

// An unset color, -1, comes out as opaque white.
TPixel TQuickFont::GetPixelColor() const { return ExchangeRedBlue(static_cast<TPixel>(color_)) | 0xFF000000; }

void TQuickFont::AssignFace(const TQuickFont& source) {
  name_ = source.name_;
  fileName_ = source.fileName_;
  params_ = source.params_;
  XSpacing = source.XSpacing;
  YSpacing = source.YSpacing;
  MaxXSpacing = source.MaxXSpacing;
  YOffset = source.YOffset;
  Changed();
}

void TQuickFont::AssignFont(const TQuickFont& source) {
  // Set first, so that the change event raised by AssignFace finds the color already in place.
  color_ = source.color_;
  AssignFace(source);
}

void TQuickFont::Assign(TPersistent* source) {
  if (auto* font = dynamic_cast<TQuickFont*>(source)) return AssignFont(*font);
  Super::Assign(source);
}

void TQuickFont::AssignWindowFont(const TFont& font) {
  if (name_.empty()) {
    FromWindowFont(font);
  } else if (color_ == -1) {
    SetColor(font.Color());
  }
}

void TQuickFont::FromWindowFont(const TFont& font) {
  const std::string name = ToUtf8(font.Name());
  const bool bold = font.Style() & fsBold;
  InitDefaults();
  // Must come before the height and weight, because a face from the table overwrites all
  // parameters.
  SetName(name);
  SetHeight(static_cast<float>(font.Height()));
  if (bold) {
    SetWeight(1 / 3.f);
  } else {
    SetAspect(0.96f);
  }
  if (font.Style() & fsItalic) SetItalic(0.5f);

  // SetHeight has removed the sign, so a window font height of -12 is compared as 12. The tests
  // run from narrow to wide: bold Tahoma of height 9 must be caught before the test for heights up
  // to 10.
  const float height = params_.Height;
  const char* face = nullptr;
  if (name == "Tahoma" && height == 9 && bold) {
    face = "P_SmallBold";
  } else if (name == "Tahoma" && height <= 10) {
    face = "P_Small";
  } else if ((name == "Tahoma" && height <= 12) || name == "MS Sans Serif") {
    face = "P_Normal";
  } else if (name == "Arial" && height <= 12 && bold) {
    face = "P_NormalBold";
  }
  if (face) {
    // If the table has this face, its values replace the height, weight and italic set above.
    SetName(face);
  } else {
    if (name == "Segoe UI") SetName("segoeui");
    if (height == 10) SetHeight(9);
    if (height == 12) SetHeight(13);
  }
  SetColor(font.Color());
}

IGlyphFont* TQuickFont::GlyphFont() {
  if (needsFont_) {
    if (glyphFont_) glyphFont_->Release();
    glyphFont_ = FontCache_AcquireFont ? FontCache_AcquireFont(ToUtf8(fileName_).c_str(), &params_) : nullptr;
    metrics_ = {};
    if (glyphFont_) glyphFont_->GetMetrics(&metrics_);
    // Cleared even if no font was obtained, so a failed request is not repeated until something
    // changes.
    needsFont_ = false;
  }
  return glyphFont_;
}

const TQFMetrics& TQuickFont::Metrics() {
  GlyphFont();
  return metrics_;
}

void TQuickFont::LayoutText(TQFTextRequest& request) {
  request.XSpacing = XSpacing;
  request.YSpacing = YSpacing;
  request.MaxXSpacing = MaxXSpacing;
  if (IGlyphFont* font = GlyphFont()) {
    font->Layout(&request);
  } else {
    // Without a glyph font the rectangle collapses to its top left corner, so TextExtentF returns
    // a width of 0 and not the unbounded 1048576.
    request.Right = request.Left;
    request.Bottom = request.Top;
  }
}

TRectD TQuickFont::Measure(StringView text, std::uint32_t flags) {
  const String terminated(text);
  TQFTextRequest request;
  request.Right = request.Bottom = Unbounded;
  request.Text = terminated.c_str();
  // Requests the rectangle unless the caller has chosen one of the extent flags. TextMeasureOnly
  // is added last, so it is always set.
  request.Flags = ((flags & ExtentFlags ? flags : flags | TextReturnRect) & ~FlagsWithoutEffect) | TextMeasureOnly;
  LayoutText(request);
  return {request.Left, request.Top, request.Right, request.Bottom};
}

void TQuickFont::TextExtentF(StringView text, double& width, double& height, std::uint32_t flags, int options) {
  constexpr int fromLayoutEdge = 1;
  const TRectD rect = Measure(text, flags);
  width = rect.Right - (options & fromLayoutEdge ? 0 : rect.Left);
  height = rect.Bottom - rect.Top;
}

void TQuickFont::TextExtent(StringView text, std::int32_t& width, std::int32_t& height, std::uint32_t flags) {
  const TRectD rect = Measure(text, flags);
  // Takes Right and Bottom as they are, so an offset of the text from the origin counts, unlike in
  // TextExtentF by default.
  width = RoundUpToInt(rect.Right);
  height = RoundToInt(rect.Bottom);
}

std::vector<TQFCharPos> TQuickFont::LayoutTextPositions(StringView text, TRectD& rect, std::uint32_t flags) {
  const String terminated(text);
  // The extra element is for the end of the text, so an empty text still gives one position.
  std::vector<TQFCharPos> positions(text.size() + 1);
  TQFTextRequest request;
  request.Left = rect.Left;
  request.Top = rect.Top;
  request.Right = rect.Right;
  request.Bottom = rect.Bottom;
  request.Text = terminated.c_str();
  request.Flags = flags | TextMeasureOnly | TextCharPositions;
  request.Positions = positions.data();
  LayoutText(request);
  rect = {request.Left, request.Top, request.Right, request.Bottom};
  return positions;
}

std::int32_t TQuickFont::LineHeight() { return RoundToInt(Metrics().LineSpacing * YSpacing); }

// With an ascent of 12 and a capital height of 9 this is 24 - 9 - 1 = 14, which leaves 3 rows
// above the capitals and 2 below.
std::int32_t TQuickFont::CenteredHeight() { return 2 * Metrics().Ascent - RoundToInt(Metrics().CapitalHeight) - 1; }

// With a capital height of 8 and a factor of 1, the margin is 20 - 8 = 12, is made odd as 13, and
// the row becomes 21.
std::int32_t TQuickFont::RowHeight(float factor) {
  const std::int32_t text = RoundToInt(Metrics().CapitalHeight);
  // An odd margin centers the text.
  return text + ((RoundToInt(Metrics().CapitalHeight * 2.5 * factor) - text) | 1);
}

float TQuickFont::ItalicSlant() {
  // Returns before Metrics is called, so upright text does not cause a glyph font to be acquired
  // here.
  if (params_.Italic == 0) return 0;
  return static_cast<float>(TanSingle(params_.Italic) * Metrics().EmWidth * -0.15915494309189535);
}

}  // namespace meshlo
