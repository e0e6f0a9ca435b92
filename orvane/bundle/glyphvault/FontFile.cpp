/*
 * Loads glyph outlines from scalable font files with FreeType and finds such files through
 * Fontconfig. FindFontFile turns a requested path into that of a present font, or into an empty
 * string, and OpenFontFile opens a path as a source that fetches one outline at a time.
 * FallbackFonts lists further fonts in order of preference, with the characters each one has. The
 * FreeType library, the list of installed fonts and the fallback list are each made on first use
 * and kept until the process exits.
 */
#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <unordered_map>
#include <utility>

#include "bundle/glyphvault/GlyphSource.h"
#include "runtime/Text.h"

namespace meshlo {

namespace {

/// Fonts of other systems, and the most similar fonts on Linux.
constexpr std::pair<const char*, const char*> Substitutes[] = {
    {"tahoma.ttf", "DejaVuSans.ttf"},        {"verdana.ttf", "DejaVuSans.ttf"},
    {"arial.ttf", "OpenSans-Regular.ttf"},   {"segoeui.ttf", "OpenSans-Regular.ttf"},
    {"segoeuisl.ttf", "OpenSans-Light.ttf"}, {"lucon.ttf", "DejaVuSansMono.ttf"},
    {"consola.ttf", "DejaVuSansMono.ttf"},   {"josefinsans-semibold.ttf", "OpenSans-Semibold.ttf"},
};

class FontFile final : public GlyphSource {
 public:
  FontFile(FT_Face face, const TQFFontParams& params) : face_(face), loadFlags_(FT_LOAD_NO_BITMAP) {
    // At 72 dpi a point is a pixel, so Height counts pixels; the width 0 means the same as the
    // height. The size and the flags must be set before Load is called below.
    FT_Set_Char_Size(face_, 0, static_cast<FT_F26Dot6>(std::lrint(params.Height * UnitsPerPixel)), 72, 72);
    loadFlags_ |= params.Hinting == QFH_None       ? FT_LOAD_NO_HINTING
                  : params.Hinting == QFH_Internal ? FT_LOAD_DEFAULT
                                                   : FT_LOAD_TARGET_LIGHT;
    const double scale = params.Height / face_->units_per_EM;
    metrics_.Ascent = face_->ascender * scale;
    metrics_.Descent = -face_->descender * scale;
    // Never less than ascent plus descent, so that neighbouring lines do not overlap.
    metrics_.LineSpacing = std::max<double>(face_->height * scale, metrics_.Ascent + metrics_.Descent);
    metrics_.EmWidth = params.Height * params.Aspect;
    // An estimate for fonts without an outline for H.
    metrics_.CapitalHeight = metrics_.Ascent * 0.7;
    if (GlyphOutline capital; Load(U'H', capital)) {
      FT_BBox box;
      FT_Outline_Get_CBox(&capital.Outline, &box);
      metrics_.CapitalHeight = static_cast<double>(box.yMax) / UnitsPerPixel;
    }
  }
  ~FontFile() override { FT_Done_Face(face_); }

  const GlyphMetrics& Metrics() const override { return metrics_; }

  bool Load(char32_t code, GlyphOutline& glyph) override {
    const FT_UInt index = FT_Get_Char_Index(face_, code);
    // Index 0 stands for a character that the font lacks, so its placeholder box is never
    // returned.
    if (index == 0 || FT_Load_Glyph(face_, index, loadFlags_) != 0 || face_->glyph->format != FT_GLYPH_FORMAT_OUTLINE) {
      return false;
    }
    // The slot belongs to the face and is overwritten by the next FT_Load_Glyph.
    glyph = GlyphOutline::CopyOf(face_->glyph->outline);
    // The unhinted advance in 16.16 fixed point: 655360 means 10 pixels.
    glyph.Advance = static_cast<double>(face_->glyph->linearHoriAdvance) / 65536;
    return true;
  }

 private:
  FT_Face face_;
  FT_Int32 loadFlags_;
  GlyphMetrics metrics_;
};

}  // namespace

GlyphOutline::GlyphOutline(int points, int contours) { FT_Outline_New(FreeType(), points, contours, &Outline); }

GlyphOutline::~GlyphOutline() {
  // A moved-from outline has no points and owns nothing.
  if (Outline.points) FT_Outline_Done(FreeType(), &Outline);
}

GlyphOutline::GlyphOutline(GlyphOutline&& other) noexcept
    : Outline(std::exchange(other.Outline, {})), Advance(other.Advance) {}

GlyphOutline& GlyphOutline::operator=(GlyphOutline&& other) noexcept {
  // The former outline goes to the other object, whose destructor frees it.
  std::swap(Outline, other.Outline);
  Advance = other.Advance;
  return *this;
}

GlyphOutline GlyphOutline::CopyOf(FT_Outline& outline) {
  // FT_Outline_Copy requires a target with the same counts.
  GlyphOutline copy(outline.n_points, outline.n_contours);
  FT_Outline_Copy(&outline, &copy.Outline);
  return copy;
}

FT_Library FreeType() {
  static const FT_Library library = [] {
    FT_Library made = nullptr;
    FT_Init_FreeType(&made);
    return made;
  }();
  return library;
}

std::unique_ptr<GlyphSource> OpenFontFile(const std::string& path, const TQFFontParams& params, int index) {
  FT_Face face = nullptr;
  if (path.empty() || FT_New_Face(FreeType(), path.c_str(), index, &face) != 0) return nullptr;
  // From here the FontFile owns the face; a font that is not scalable is closed below instead.
  if (FT_IS_SCALABLE(face)) return std::make_unique<FontFile>(face, params);
  FT_Done_Face(face);
  return nullptr;
}

namespace {

std::string FileOf(FcPattern* font) {
  FcChar8* file = nullptr;
  return FcPatternGetString(font, FC_FILE, 0, &file) == FcResultMatch ? reinterpret_cast<const char*>(file) : "";
}

/// Returns the paths of all installed fonts by their file names in lower case.
const std::unordered_map<String, std::string>& InstalledFonts() {
  static const auto& fonts = *[] {
    auto* found = new std::unordered_map<String, std::string>;
    for (const FcSetName origin : {FcSetSystem, FcSetApplication}) {
      const FcFontSet* set = FcConfigGetFonts(nullptr, origin);
      for (int i = 0; set && i < set->nfont; ++i) {
        const std::string file = FileOf(set->fonts[i]);
        // emplace keeps the first entry for a name, so a system font wins over an application font
        // with the same file name.
        found->emplace(LowerCase(ToUtf16(std::filesystem::path(file).filename().string())), file);
      }
    }
    return found;
  }();
  return fonts;
}

}  // namespace

std::string FindFontFile(const std::string& path) {
  std::error_code ignored;
  if (std::filesystem::is_regular_file(path, ignored)) return path;
  String name = LowerCase(ToUtf16(std::filesystem::path(path).filename().string()));
  for (const auto& [missing, present] : Substitutes) {
    // For example, /fonts/Tahoma.ttf becomes tahoma.ttf and then dejavusans.ttf, because the keys
    // of InstalledFonts are in lower case.
    if (name == ToUtf16(missing)) name = LowerCase(ToUtf16(present));
  }
  const auto found = InstalledFonts().find(name);
  return found == InstalledFonts().end() ? std::string() : found->second;
}

bool FallbackFont::Has(char32_t code) const {
  return FcCharSetHasChar(static_cast<const FcCharSet*>(Characters), code);
}

const std::vector<FallbackFont>& FallbackFonts() {
  static const auto& fonts = *[] {
    auto* found = new std::vector<FallbackFont>;
    const std::unique_ptr<FcPattern, void (*)(FcPattern*)> wanted(
        FcNameParse(reinterpret_cast<const FcChar8*>("DejaVu Sans,sans-serif:scalable=true")), FcPatternDestroy);
    // FcFontSort expects both substitutions to have been applied to the pattern.
    FcConfigSubstitute(nullptr, wanted.get(), FcMatchPattern);
    FcDefaultSubstitute(wanted.get());  // adds the user's language, which decides between Chinese and Japanese glyphs
    FcResult result;
    // Never freed, because the fonts are used until the process exits.
    const FcFontSet* sorted = FcFontSort(nullptr, wanted.get(), FcTrue, nullptr, &result);
    // FcTrue above drops fonts that add no characters to those before them, which keeps the list
    // short.
    for (int i = 0; sorted && i < sorted->nfont; ++i) {
      FallbackFont font{FileOf(sorted->fonts[i])};
      FcCharSet* characters = nullptr;
      if (FcPatternGetCharSet(sorted->fonts[i], FC_CHARSET, 0, &characters) != FcResultMatch) continue;
      FcPatternGetInteger(sorted->fonts[i], FC_INDEX, 0, &font.Index);
      // Still owned by the pattern in the sorted set, so it is valid only as long as that set
      // exists.
      font.Characters = characters;
      found->push_back(std::move(font));
    }
    return found;
  }();
  return fonts;
}

}  // namespace meshlo
