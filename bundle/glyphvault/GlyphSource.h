#pragma once

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_STROKER_H

#include <memory>
#include <string>
#include <vector>

#include "bindings/abi/GlyphFont.h"

// Where the shapes of glyphs come from. Main thread only.

namespace meshlo {

inline constexpr double UnitsPerPixel = 64;  // of outlines

/// One glyph at the size of its font: y points up from the baseline.
class GlyphOutline {
 public:
  GlyphOutline() = default;
  GlyphOutline(int points, int contours);
  ~GlyphOutline();
  GlyphOutline(GlyphOutline&& other) noexcept;
  GlyphOutline& operator=(GlyphOutline&& other) noexcept;

  /// A copy of the outline that the face holds for a moment.
  static GlyphOutline CopyOf(FT_Outline& outline);

  FT_Outline Outline{};
  double Advance = 0;  // in pixels
};

struct GlyphMetrics {
  double Ascent = 0;  // pixels above and below the baseline
  double Descent = 0;
  double LineSpacing = 0;
  double CapitalHeight = 0;
  double EmWidth = 0;
};

/// The glyphs of one file at one size.
class GlyphSource {
 public:
  virtual ~GlyphSource() = default;
  virtual const GlyphMetrics& Metrics() const = 0;
  /// False when the file has no such glyph.
  virtual bool Load(char32_t code, GlyphOutline& glyph) = 0;
};

FT_Library FreeType();

/// A file that FreeType reads, which can hold several fonts. nullptr when it cannot.
std::unique_ptr<GlyphSource> OpenFontFile(const std::string& path, const TQFFontParams& params, int index = 0);
/// A text file of drawn glyphs, as the icons are.
std::unique_ptr<GlyphSource> OpenGlyphFile(const std::string& path, const TQFFontParams& params);

/// The file, or what stands in for it on this system.
std::string FindFontFile(const std::string& path);

/// One of the fonts that together have all characters for which the user has any font.
struct FallbackFont {
  std::string File;
  int Index = 0;  // in the file
  const void* Characters = nullptr;

  bool Has(char32_t code) const;
};
/// The one that is to be tried first comes first.
const std::vector<FallbackFont>& FallbackFonts();

}  // namespace meshlo
