#pragma once

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_STROKER_H

#include <memory>
#include <string>
#include <vector>

#include "bindings/abi/GlyphFont.h"

// Sources of glyph shapes: fonts, and text files with icons. Main thread only.

namespace meshlo {

inline constexpr double UnitsPerPixel = 64;  // in outlines

/// The outline of a glyph at the size of its font. y grows upwards from the baseline.
class GlyphOutline {
 public:
  GlyphOutline() = default;
  GlyphOutline(int points, int contours);
  ~GlyphOutline();
  GlyphOutline(GlyphOutline&& other) noexcept;
  GlyphOutline& operator=(GlyphOutline&& other) noexcept;

  /// Copies the outline of the glyph that a font has just loaded. The font overwrites it with the next glyph.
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
  /// Returns false if the file does not have the glyph.
  virtual bool Load(char32_t code, GlyphOutline& glyph) = 0;
};

FT_Library FreeType();

/// Opens a font in a file that FreeType can read. `index` selects one if the file has several. Returns nullptr on
/// failure.
std::unique_ptr<GlyphSource> OpenFontFile(const std::string& path, const TQFFontParams& params, int index = 0);
/// Opens a text file with drawn glyphs, such as the icons.
std::unique_ptr<GlyphSource> OpenGlyphFile(const std::string& path, const TQFFontParams& params);

/// Returns the file itself if it exists, otherwise an installed font of the same name or a substitute. Empty if there
/// is none.
std::string FindFontFile(const std::string& path);

/// One of the installed fonts that together have every character for which there is a font.
struct FallbackFont {
  std::string File;
  int Index = 0;  // in the file
  const void* Characters = nullptr;

  bool Has(char32_t code) const;
};
/// Returns the fallback fonts in the order in which they are tried.
const std::vector<FallbackFont>& FallbackFonts();

}  // namespace meshlo
