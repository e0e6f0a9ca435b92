#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "bindings/abi/GlyphFont.h"
#include "raster/FloatGeometry.h"
#include "raster/GraphicsObjects.h"
#include "raster/Pixels.h"

namespace meshlo {

/// A font file and how its glyphs are drawn. Every control holds one; a name from the table of faces ("P_Normal")
/// brings that face's values with it. Main thread only.
class TQuickFont : public TPersistent {
  MESHLO_CLASS(TQuickFont, TPersistent)
 public:
  double XSpacing = 0;     // pixels between characters
  double YSpacing = 1;     // times the line height
  double MaxXSpacing = 8;  // when text is spread
  double YOffset = 0;
  TNotifyEvent OnChange;

  void Create();
  /// Without a name, so that the control's window font supplies the face.
  void CreateForControl();
  void Destroy() override;

  const std::string& Name() const { return name_; }
  void SetName(std::string_view value);
  /// Names a face of the table without taking values from one.
  void SetFaceName(std::string_view value) { name_ = value; }
  const String& FileName() const { return fileName_; }
  void SetFileName(StringView value);
  float Height() const { return params_.Height; }
  /// 1 to 1000, whatever the sign.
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
  /// -1 when unset.
  TColor Color() const { return color_; }
  void SetColor(TColor value);
  /// The colour as an opaque pixel.
  TPixel GetPixelColor() const;

  void AssignFace(const TQuickFont& source);
  /// The face and the colour.
  void AssignFont(const TQuickFont& source);
  void Assign(TPersistent* source) override;
  /// Takes the face when this font has no name, and the colour while it has none.
  void AssignWindowFont(const TFont& font);

  /// Bit 0 of `options` counts the width from the left edge of the layout instead of from the text's.
  void TextExtentF(StringView text, double& width, double& height, std::uint32_t flags = 0, int options = 0);
  void TextExtent(StringView text, std::int32_t& width, std::int32_t& height, std::uint32_t flags = 0);
  /// One position for each code unit of the text, and one for its end.
  std::vector<TQFCharPos> LayoutTextPositions(StringView text, TRectD& rect, std::uint32_t flags);
  void LayoutText(TQFTextRequest& request);

  std::int32_t LineHeight();
  float RawLineHeight() { return Metrics().LineSpacing; }
  /// Of capital letters.
  float TextHeight() { return Metrics().TextHeight; }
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
/// The table's face by this name, letter case ignored; nullptr when there is none.
TQuickFont* FindFontFace(std::string_view name);
/// Takes the font over; it replaces a face of the same name.
void RegisterFontFace(Owned<TQuickFont> font);
void AddFontFolder(StringView path);

}  // namespace meshlo
