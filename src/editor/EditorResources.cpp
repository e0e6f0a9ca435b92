/*
 * Finds, draws and caches the pictures that stand for plug-ins, and keeps the menu setting in the
 * registry. A request tries the built-in glyphs, then the image files for the name and for the
 * fallback, and ends at the plug-in glyph. Glyphs and files share one cache. Its keys include the
 * pixels per inch, so after a change of scale new pictures are made beside the old ones.
 */
#include "editor/EditorResources.h"

#include <algorithm>
#include <memory>

#include "bindings/Registry.h"
#include "bindings/abi/GlyphFont.h"
#include "platform/FileNames.h"
#include "platform/Numbers.h"
#include "raster/QuickFont.h"
#include "runtime/MainQueue.h"
#include "toolkit/look/DispMetrics.h"
#include "vantic/MakerPlugins.h"
#include "vantic/PathManagerWrapper.h"

namespace meshlo {
namespace {

std::unique_ptr<TEditorResources> resources;

constexpr StringView SettingsKey = u"Software\\Corvalis\\Shared\\Plugins", Section = u"Meshlo";
constexpr StringView MenuAsTreeValue = u"Menu as tree";

struct TGlyph {
  StringView Name;
  char16_t Code;
};
constexpr TGlyph Glyphs[] = {{TEditorResources::PluginPicture, 0xF501},
                             {TEditorResources::HostInPicture, 0xF421},
                             {TEditorResources::HostOutPicture, 0xF422}};

/// Adds a dark edge, so that light images stand out from a light background.
void AddOutline(TDIBmp& picture) { picture.AddShadow(-DefaultDispMetrics->ScaleFloor(2), 16, 0, 0); }

// Draws one white character of the icon font. At a scale of 1, the font is 32 high and the canvas
// 48 square, which leaves a margin around the character. The margin is trimmed before the outline
// is added, so the picture ends up as large as its content.
Owned<TDIBmp> DrawGlyph(char16_t code) {
  const int height = DefaultDispMetrics->ScaleFloor(32), side = RoundToInt(height * 1.5);
  Owned<TDIBmp> picture(New<TDIBmp>());
  picture->SetSize(side, side, 32);
  const Owned<TQuickFont> font(New<TQuickFont>());
  font->SetName("P_CVGlyphs");
  font->SetHeight(static_cast<float>(height));
  font->SetFilter(QFF_Greyscale);
  TRect rect = picture->BoundsRect();
  picture->DrawTextRect(*font, StringView(&code, 1), rect, TextHCenter | TextVCenter | TextOnTransparent, 0xFFFFFFFF);
  picture->TrimTransparentBorders();
  AddOutline(*picture);
  return picture;
}

/// Collects image files by the lower-case names of the plug-ins that they are for. The first file for a name is used.
class TThumbnailSearchCallback final : public TSearchDirBaseCallback {
 public:
  std::map<String, String> Paths;

  void Found(std::uint8_t, const char* file, const char* folder, std::uint32_t, std::int32_t*, double) override {
    const String fileName = LowerCase(ToUtf16(file)), base = ExtractFileNameNoExt(fileName);
    // The name is in lower case already, so "Foo.PNG" passes too. The path below keeps the
    // spelling of the file system.
    if (WideExtractFileExt(fileName) != u".png") return;
    String path = ToUtf16(folder);
    IncludeTrailingSlash(path);
    path += ToUtf16(file);
    // One file serves several names: "Foo.png" is listed for "foo", "cv foo", "foo vsti", "foo
    // live", "foo 2" and both wrapper names.
    for (const String& name : {base, u"cv " + base, base + u" vsti", base + u" live", base + u" 2",
                               u"vantic wrapper - " + base, u"vantic wrapper - cv " + base}) {
      Paths.try_emplace(name, path);
    }
  }
};

std::map<String, String> ListThumbnails(const TPathManagerWrapper& paths) {
  constexpr std::uint32_t anyAttributes = 511;
  TThumbnailSearchCallback search;
  // The order matters: a name found in Thumbnails is not replaced by a file from PluginDatabase.
  for (const std::uint32_t folder : {PathId::Thumbnails, PathId::PluginDatabase}) {
    paths.FindFilesWithCallback(folder, {}, u"*.png", anyAttributes, search, 0,
                                EnumerateFlag::Subfolders | EnumerateFlag::Hidden);
  }
  return std::move(search.Paths);
}

}  // namespace

TEditorResources& EditorResources() {
  // The object lives until FreeEditorResources. Pictures obtained from it become invalid then, and
  // a later call starts with an empty cache.
  if (!resources) resources = std::make_unique<TEditorResources>();
  return *resources;
}

void FreeEditorResources() { resources.reset(); }

TEditorResources::TEditorResources() : menuAsTree_(TRegIniFile(SettingsKey).ReadBool(Section, MenuAsTreeValue, true)) {}

// The task queued by FindThumbnail captures this object, so it must not run after the object is
// gone.
TEditorResources::~TEditorResources() { MainQueue::Remove(this); }

void TEditorResources::SetMenuAsTree(bool value) {
  // exchange returns the old value, so the registry is written only if the setting changes.
  if (std::exchange(menuAsTree_, value) != value) TRegIniFile(SettingsKey).WriteBool(Section, MenuAsTreeValue, value);
}

TDIBmp* TEditorResources::GetGlyph(StringView name) {
  const auto glyph = std::ranges::find_if(Glyphs, [name](const TGlyph& g) { return SameText(g.Name, name); });
  if (glyph == std::end(Glyphs)) return nullptr;
  // The key uses the name from the table, so requests that differ only in letter case share one
  // picture.
  Owned<TDIBmp>& picture = pictures_[{String(glyph->Name), DefaultDispMetrics->GraphicsPPI}];
  if (!picture) picture = DrawGlyph(glyph->Code);
  return picture.get();
}

/// A project requests hundreds of images at once, and new files can appear at any time, so the list is kept for one
/// turn of the main thread.
String TEditorResources::FindThumbnail(StringView name, const TPathManagerWrapper& paths) {
  if (!thumbnails_) {
    thumbnails_ = ListThumbnails(paths);
    MainQueue::Queue([this] { thumbnails_.reset(); }, this);
  }
  // The list has lower-case keys.
  const auto found = thumbnails_->find(LowerCase(name));
  return found == thumbnails_->end() ? String() : found->second;
}

TDIBmp* TEditorResources::GetFile(const String& path) {
  // If loading fails, the empty entry stays in the map. Later calls at this scale find it and
  // return nullptr without reading the file again.
  const auto [place, isNew] = pictures_.try_emplace({path, DefaultDispMetrics->GraphicsPPI});
  Owned<TDIBmp>& picture = place->second;
  if (isNew) {  // a damaged file is tried only once
    Owned<TDIBmp> loaded(New<TDIBmp>());
    try {
      loaded->LoadFromFile(path);
    } catch (const Exception&) {
    }
    if (loaded->GetEmpty()) return nullptr;
    loaded->SetPPI(DefaultDispMetrics->GraphicsPPI);
    AddOutline(*loaded);
    picture = std::move(loaded);
  }
  return picture.get();
}

TDIBmp* TEditorResources::GetPluginThumbnail(StringView name, StringView fallback, const TPathManagerWrapper& paths) {
  if (TDIBmp* glyph = GetGlyph(name)) return glyph;
  // The fallback is also tried if the name has a file that cannot be loaded. Empty names are
  // skipped.
  for (const StringView candidate : {name, fallback}) {
    if (candidate.empty()) continue;
    const String file = FindThumbnail(GetThumbnailAlias(candidate), paths);
    if (TDIBmp* picture = file.empty() ? nullptr : GetFile(file)) return picture;
  }
  return GetGlyph(PluginPicture);
}

}  // namespace meshlo
