/*
 * Keeps the font folders and the named faces in one shared table that lasts as long as the
 * process. InitQuickFonts fills it once: it fetches the font-cache function, adds the folders and
 * registers the built-in faces. After that, FindFontFace looks up a face by name, and
 * ResolveFontFile turns a file name into a path by way of the folders. DoneQuickFonts empties the
 * table, after which it can be filled again.
 */
#include "raster/FontTable.h"

#include <algorithm>
#include <cstdio>

#include "bindings/FontCacheLibrary.h"
#include "bindings/LibraryLocator.h"
#include "platform/FileNames.h"
#include "platform/Files.h"
#include "platform/ShellFolders.h"

namespace meshlo {

FontCacheAcquireFontFunction* FontCache_AcquireFont = nullptr;

namespace {

struct Table {
  // Each ends with a slash, so a file name can be appended directly. The order matters: the front
  // is the system's folder, and later folders win in the search.
  std::vector<String> Folders;
  // No two have the same name, because RegisterFontFace replaces a face that has the name already.
  std::vector<Owned<TQuickFont>> Faces;
  bool Ready = false;
};

Table& Fonts() {
  static auto& table = *new Table;  // never destroyed, because EndLook runs after static destructors
  return table;
}

bool SameName(std::string_view a, std::string_view b) { return SameText(ToUtf16(a), ToUtf16(b)); }

/// Returns the folder of the host's own fonts, or an empty string if it is missing.
String FindArtworkFontFolder() {
  // The module's own folder wins over that of the shared libraries.
  for (const String& folder : {GetModuleFolder(), GetSharedLibrariesFolder()}) {
    const String fonts = folder + u"Artwork/Fonts";
    // Without the check for an empty folder, the path would be relative to the current directory.
    if (!folder.empty() && FileExistsNotDir(fonts + u"/CVGlyphsEx.cvfont")) return fonts;
  }
  return {};
}

/// The values of a face. A value of 0 keeps that of the base.
struct Face {
  const char* Name;
  const char* Base;
  const char* File;
  float Height;
  float Weight;
  float Spacing;
  float Aspect;
};

void BuildFontTable() {
  // This must come first, because FirstFontFolder returns the front of the list and is used a few
  // lines below.
  AddFontFolder(GetSpecialFolderPath(FontsFolder));
  const String artwork = FindArtworkFontFolder();
  if (!artwork.empty()) AddFontFolder(artwork);
  const bool segoe = !artwork.empty() && FileExistsNotDir(artwork + u"/segoeui.ttf");
  const bool light = FileExistsNotDir(FirstFontFolder() + u"segoeuisl.ttf");
  const auto either = [segoe](auto with, auto without) { return segoe ? with : without; };

  const char* sans = either("segoeui", "OpenSans-Regular");
  // A base must stand above the faces that name it, because the loop registers them in this order.
  // P_LargeBold, for example, takes everything from P_NormalBold except its height of 13.
  const Face faces[] = {
      {"P_SmallBold", nullptr, sans, 9, 0.65f, 0.65f, 0},
      {"P_Small", nullptr, sans, 9, 0.1f, either(0.1f, 0.3f), 0},
      {"P_Tiny", nullptr, either("segoeui", "tahoma"), 7, either(1.f, 0.7f), either(2.f, 1.7f), 0.8f},
      {"P_Tiny2", "P_Tiny", nullptr, 0, 0, 0, 0.9f},
      {"P_Normal", nullptr, sans, 11, either(0.f, -0.075f), 0, either(1.f, 0.92f)},
      {"P_NormalLight", "P_Normal", light ? "segoeuisl" : nullptr, 0, light ? 0 : -0.2f, light ? 0 : -0.2f, 0},
      {"P_NormalBold", nullptr, sans, 11, 0.5f, 0.5f, either(1.f, 0.96f)},
      {"P_Large", "P_Normal", nullptr, 13, 0, 0, 0},
      {"P_LargeBold", "P_NormalBold", nullptr, 13, 0, 0, 0},
      {"P_TitleBar", nullptr, sans, 11, 0.5f, 0.5f, either(1.f, 0.96f)},
      {"P_LargeTitleBar", "P_TitleBar", nullptr, 13, 0, 0, 0},
      {"P_DigitWheel", nullptr, "OpenSans-CondLight", 18, 0.2f, 0.2f, 0},
      {"P_Monospaced", nullptr, either("consola", "lucon"), 11, 0, 0, 0},
      {"P_CVGlyphs", nullptr, "CVGlyphsEx.cvfont", 16, 0, 0, 0},
      {"P_WebSymbols", nullptr, "WebSymbols-Regular.otf", 16, 0, 0, 0},
  };
  for (const Face& face : faces) {
    Owned<TQuickFont> font(New<TQuickFont>());
    // The base comes first, so that the values set below replace those taken from it.
    if (face.Base) font->SetName(face.Base);
    if (face.File) font->SetFileName(ToUtf16(face.File));
    if (face.Height != 0) font->SetHeight(face.Height);
    if (face.Weight != 0) font->SetWeight(face.Weight);
    if (face.Spacing != 0) font->XSpacing = face.Spacing;
    if (face.Aspect != 0) font->SetAspect(face.Aspect);
    const std::string_view name = face.Name;
    if (name == "P_Tiny") font->SetSharpness(1.5f);
    if (name == "P_CVGlyphs" || name == "P_WebSymbols") {
      font->SetFontFlags(FontFlagGlyphs | (name == "P_WebSymbols" ? FontFlagSymbols : 0));
      font->SetFilter(QFF_Sharper);
      font->SetHinting(QFH_Internal);
    }
    // The name must be set before registration, which compares names to find a face to replace.
    font->SetFaceName(name);
    RegisterFontFace(std::move(font));
  }
}

}  // namespace

String FirstFontFolder() { return Fonts().Folders.empty() ? String() : Fonts().Folders.front(); }

// With "tahoma", the name becomes "tahoma.ttf" and is tried in the first folder, then in all
// folders from the last to the first.
String ResolveFontFile(StringView file) {
  if (file.empty()) return {};
  String path(file);
  if (WideExtractFileExt(path).empty()) path += u".ttf";
  const String name = ExtractFileName(path);
  // Name and path are equal only if no folder was given.
  if (name == path) path = FirstFontFolder() + name;
  if (FileExistsNotDir(path)) return path;
  const auto& folders = Fonts().Folders;
  const auto found = std::find_if(folders.rbegin(), folders.rend(),
                                  [&](const String& folder) { return FileExistsNotDir(folder + name); });
  // If no folder has the file, the result is still a path in the first folder, so callers can get
  // the path of a file that does not exist.
  return (found == folders.rend() ? FirstFontFolder() : *found) + name;
}

void AddFontFolder(StringView path) {
  String folder(path);
  IncludeTrailingSlash(folder);
  Fonts().Folders.push_back(folder);
}

// The table keeps ownership. The pointer is valid until a face of the same name is registered or
// DoneQuickFonts runs.
TQuickFont* FindFontFace(std::string_view name) {
  const auto& faces = Fonts().Faces;
  const auto found = std::ranges::find_if(faces, [&](const auto& face) { return SameName(face->Name(), name); });
  return found == faces.end() ? nullptr : found->get();
}

void RegisterFontFace(Owned<TQuickFont> font) {
  auto& faces = Fonts().Faces;
  const auto old = std::ranges::find_if(faces, [&](const auto& face) { return SameName(face->Name(), font->Name()); });
  if (old != faces.end()) {
    *old = std::move(font);
  } else {
    faces.push_back(std::move(font));
  }
}

void InitQuickFonts() {
  // The flag is set before the work starts, so any further call returns at once.
  if (std::exchange(Fonts().Ready, true)) return;
  FontCache_AcquireFont = FontCacheEntry<FontCacheAcquireFontFunction>("FontCache_AcquireFont");
  if (!FontCache_AcquireFont) std::fputs("Glyphvault DLL not found!\n", stderr);
  BuildFontTable();
}

// Frees all faces and folders and also resets Ready.
void DoneQuickFonts() {
  Fonts() = {};
  FontCache_AcquireFont = nullptr;
}

}  // namespace meshlo
