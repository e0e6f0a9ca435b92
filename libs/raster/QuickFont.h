#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "bindings/abi/GlyphFont.h"
#include "raster/FloatGeometry.h"
#include "raster/GraphicsObjects.h"
#include "raster/Pixels.h"

namespace meshlo {

/// A font file and the way its glyphs are drawn. Every control has one. SetName copies the values of a face if the font
/// table has one with this name, such as "P_Normal". Main thread only.
class TQuickFont : public TPersistent {
  MESHLO_CLASS(TQuickFont, TPersistent)
 public:
  double XSpacing = 0;     // additional pixels between characters
  double YSpacing = 1;     // distance of lines, relative to the line height
  double MaxXSpacing = 8;  // limit for TextFillWidth
  double YOffset = 0;
  TNotifyEvent OnChange;

  void Create();
  /// Creates a font without a name. It gets its face from the window font of the control.
  void CreateForControl();
  void Destroy() override;

  const std::string& Name() const { return name_; }
  void SetName(std::string_view value);
  /// Sets only the name, without copying the values of a face in the font table.
  void SetFaceName(std::string_view value) { name_ = value; }
  const String& FileName() const { return fileName_; }
  void SetFileName(StringView value);
  float Height() const { return params_.Height; }
  /// The sign is ignored, and the height is limited to 1 to 1000.
  void SetHeight(float value);
  float Size() const { return static_cast<float>(params_.Height / 1.3333333333333333); }
  void SetSize(float value) { SetHeight(static_cast<float>(value * 1.3333333333333333)); }
  float Aspect() const { return params_.Aspect; }
  void SetAspect(float value) { Store(params_.Aspect, value); }
  float Weight() const { return params_.Weight; }
  void SetWeight(float value) { Store(params_.Weight, value); }
  float WeightAspect() const { return params_.WeightAspect; }
  void SetWeightAspect(float value) { Store(params_.WeightAspect, value > 0 ? value : 0); }
  float Italic() const { return params_.Italic; }
  void SetItalic(float value) { Store(params_.Italic, value); }
  float Sharpness() const { return params_.Sharpness; }
  void SetSharpness(float value) { Store(params_.Sharpness, value); }
  TQFFilter Filter() const { return params_.Filter; }
  void SetFilter(TQFFilter value) { Store(params_.Filter, value); }
  TQFHinting Hinting() const { return params_.Hinting; }
  void SetHinting(TQFHinting value) { Store(params_.Hinting, value); }
  std::uint32_t FontFlags() const { return params_.FontFlags; }
  void SetFontFlags(std::uint32_t value) { Store(params_.FontFlags, value); }
  /// Returns -1 if no color is set.
  TColor Color() const { return color_; }
  void SetColor(TColor value);
  /// Returns the color as an opaque pixel.
  TPixel GetPixelColor() const;

  void AssignFace(const TQuickFont& source);
  /// Copies the face and the color.
  void AssignFont(const TQuickFont& source);
  void Assign(TPersistent* source) override;
  /// Copies face and color if this font has no name. Otherwise it copies only the color, and only if none is set.
  void AssignWindowFont(const TFont& font);

  /// If bit 0 of `options` is set, the width starts at the left edge of the layout, not at that of the text.
  void TextExtentF(StringView text, double& width, double& height, std::uint32_t flags = 0, int options = 0);
  void TextExtent(StringView text, std::int32_t& width, std::int32_t& height, std::uint32_t flags = 0);
  /// Returns the position of each code unit of the text, and that of the end.
  std::vector<TQFCharPos> LayoutTextPositions(StringView text, TRectD& rect, std::uint32_t flags);
  void LayoutText(TQFTextRequest& request);

  std::int32_t LineHeight();
  float RawLineHeight() { return Metrics().LineSpacing; }
  float CapitalHeight() { return Metrics().CapitalHeight; }
  std::int32_t Ascent() { return Metrics().Ascent; }
  std::int32_t CenteredHeight();
  std::int32_t RowHeight(float factor);
  float ItalicSlant();

 private:
  template <class T>
  void Store(T& field, const std::type_identity_t<T>& value) {
    if (field == value) return;
    field = value;
    Changed();
  }
  void Changed();
  void InitDefaults();
  void FromWindowFont(const TFont& font);
  IGlyphFont* GlyphFont();
  const TQFMetrics& Metrics();
  TRectD Measure(StringView text, std::uint32_t flags);

  std::string name_;
  String fileName_;
  TQFFontParams params_;
  TColor color_ = -1;
  IGlyphFont* glyphFont_ = nullptr;  // released with this object
  TQFMetrics metrics_;
  bool needsFont_ = true;
};

/// Loads the font-cache library and fills the table of faces, once.
void InitQuickFonts();
void DoneQuickFonts();
/// Returns the face with this name, ignoring letter case, or nullptr.
TQuickFont* FindFontFace(std::string_view name);
/// Adds a face to the font table. It replaces a face with the same name.
void RegisterFontFace(Owned<TQuickFont> font);
void AddFontFolder(StringView path);

}  // namespace meshlo
