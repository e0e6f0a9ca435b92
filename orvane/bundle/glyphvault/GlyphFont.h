#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "bindings/abi/GlyphFont.h"
#include "bundle/glyphvault/GlyphSource.h"

namespace meshlo {

/// A rendered glyph: how much of each pixel it covers.
struct GlyphBitmap {
  int Left = 0;  // from the glyph's origin, y down
  int Top = 0;
  int Width = 0;
  int Height = 0;
  std::vector<std::uint8_t> Coverage;
};

/// A font file with its parameters. Each glyph is rendered once for each quarter of a pixel at which it can begin.
class GlyphFont final : public IGlyphFont {
 public:
  GlyphFont(const std::string& file, const TQFFontParams& params);

  /// The cache keeps the font for later requests, so this does not free it.
  void Release() override { --References; }
  void Layout(TQFTextRequest* request) override;
  void GetMetrics(TQFMetrics* metrics) override;

  int References = 0;
  const std::string& File() const { return file_; }
  const TQFFontParams& Params() const { return params_; }

  // Used by TextLayout

  static constexpr int Phases = 4;

  const GlyphMetrics& Metrics() const { return metrics_; }
  /// Returns whether the font consists of icons. These are drawn for whole pixels and must begin on one.
  bool IsGlyphFont() const { return params_.FontFlags & FontFlagGlyphs; }
  double Advance(char32_t code) { return Find(code).Advance; }
  bool HasGlyph(char32_t code) { return Find(code).Exists; }
  const GlyphBitmap& Bitmap(char32_t code, int phase);

 private:
  struct Glyph {
    bool Exists = false;
    double Advance = 0;
    std::array<std::unique_ptr<GlyphBitmap>, Phases> Bitmaps;
  };

  Glyph& Find(char32_t code);
  bool Load(char32_t code, GlyphOutline& outline);
  GlyphBitmap Render(char32_t code, int phase);
  void Filter(GlyphBitmap& bitmap) const;

  std::string file_;
  TQFFontParams params_;
  GlyphMetrics metrics_;
  std::unique_ptr<GlyphSource> source_;
  /// Opened fonts, in the order of FallbackFonts. Each is null until a character needs it.
  std::vector<std::unique_ptr<GlyphSource>> fallbacks_;
  std::array<Glyph*, 128> ascii_{};  // ASCII glyphs, for quick access
  std::unordered_map<char32_t, Glyph> glyphs_;
};

}  // namespace meshlo
