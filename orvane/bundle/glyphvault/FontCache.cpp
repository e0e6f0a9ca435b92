/*
 * Looks a font up by path and parameters, creates it on a miss and adds one reference per call;
 * fonts without references stay stored for later requests.
 */
#include <algorithm>
#include <memory>
#include <vector>

#include "bundle/Export.h"
#include "bundle/glyphvault/GlyphFont.h"

using namespace meshlo;

/// Main thread only. Equal requests share a font.
MESHLO_EXPORT IGlyphFont* FontCache_AcquireFont(const char* file, const TQFFontParams* params) {
  constexpr std::size_t maxFonts = 64;
  static auto& fonts = *new std::vector<std::unique_ptr<GlyphFont>>;
  const std::string path = file ? file : "";
  const auto found =
      std::ranges::find_if(fonts, [&](const auto& font) { return font->File() == path && font->Params() == *params; });
  GlyphFont* font = nullptr;
  if (found != fonts.end()) {
    font = found->get();
  } else {
    // Cleanup happens only when 64 fonts exist; if all are in use, the list grows.
    if (fonts.size() >= maxFonts) std::erase_if(fonts, [](const auto& unused) { return unused->References == 0; });
    font = fonts.emplace_back(std::make_unique<GlyphFont>(path, *params)).get();
  }
  ++font->References;
  return font;
}
