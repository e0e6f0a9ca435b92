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

/// How much of each pixel a glyph covers.
struct GlyphBitmap {
  int Left = 0;  // from the glyph's origin, y down
  int Top = 0;
  int Width = 0;
  int Height = 0;
  std::vector<std::uint8_t> Coverage;
};

/// A font file with its parameters. Glyphs are drawn once for each quarter of a pixel that they can begin at.
class GlyphFont final : public IGlyphFont {
 public:
  GlyphFont(const std::string& file, const TQFFontParams& params);

  /// The cache keeps the font, so that it is ready when it is asked for again.
  void Release() override { --References; }
  void Layout(TQFTextRequest* request) override;
  void GetMetrics(TQFMetrics* metrics) override;

  int References = 0;
  const std::string& File() const { return file_; }
  const TQFFontParams& Params() const { return params_; }

  // For the layout

  static constexpr int Phases = 4;

  const GlyphMetrics& Metrics() const { return metrics_; }
  /// Icons stand on whole pixels, as they are drawn.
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
  /// In the order of FallbackFonts. Each is opened by the first character for which it is needed.
  std::vector<std::unique_ptr<GlyphSource>> fallbacks_;
  std::array<Glyph*, 128> plain_{};  // the glyphs that nearly every text is made of
  std::unordered_map<char32_t, Glyph> glyphs_;
};

}  // namespace meshlo
