/*
 * Finds the host's folders and the libraries in them. The engine folder comes from the settings
 * store. The shared folder is the nearest one, going up from this code's own folder, that holds
 * the font-cache library, with the engine folder as the last resort. LocateCVLibrary tries these
 * places in turn, and LoadCVLibrary opens what it finds. Both library folders are cached once
 * found, whereas the data and settings folders are worked out again at each call.
 */
#include "bindings/LibraryLocator.h"

#include <cstdio>
#include <mutex>

#include "bindings/DynamicLibrary.h"
#include "bindings/Registry.h"
#include "platform/FileNames.h"
#include "platform/Files.h"
#include "platform/ShellFolders.h"
#include "platform/Version.h"

namespace meshlo {
namespace {

constexpr StringView FontCacheFile = u"libGlyphvaultv2_x64.dylib";
constexpr StringView EngineFile = u"OVEngine_x64.dylib";
constexpr StringView PathsKey = u"Software\\Corvalis\\Shared\\Paths";

/// Caches a folder when it has been found. Until then, each call searches for it again.
class FoundFolder {
 public:
  // The lock is held during the search, so that other threads wait for its result instead of
  // searching too. The search must not call Get of the same object, because the mutex is not
  // recursive.
  template <class Find>
  String Get(Find find) {
    const std::scoped_lock lock(mutex_);
    if (folder_.empty()) folder_ = find();
    return folder_;
  }

 private:
  std::mutex mutex_;
  String folder_;
};

// A missing value already reads as empty. The handler gives the same result for a value that is
// not a string, so that the caller can go on to the next root.
String ReadTextOrEmpty(const TRegistry& store, StringView name) {
  try {
    return store.ReadString(name);
  } catch (const ERegistryException&) {
    return {};
  }
}

String FindSharedLibrariesIn(const String& folder) {
  if (folder.empty()) return {};
  for (const String& candidate : {folder, folder + u"Shared/"}) {
    if (FileExistsNotDir(candidate + String(FontCacheFile))) return candidate;
  }
  return {};
}

String FindSharedLibraries() {
  String folder = GetModuleFolder();
  // From "/A/Libs/", the search starts in "/A/Libs/../Resources/OV/Shared/" and still passes
  // "/A/Libs/" and "/A/" on its way up.
  if (folder.ends_with(u"/Libs/")) folder += u"../Resources/OV/Shared/";
  if (folder.starts_with(u"/Library/Audio")) folder += u"../Resources/Shared/";
  while (!folder.empty()) {
    if (String found = FindSharedLibrariesIn(folder); !found.empty()) return found;
    // Goes up one folder: "/a/b/" loses its slash, and is then cut after the last one left, giving
    // "/a/". For "/", rfind finds nothing, npos + 1 is 0, and the empty string ends the loop.
    folder.pop_back();
    folder.resize(folder.rfind(u'/') + 1);
  }
  const String engine = GetHostEngineFolder(), found = FindSharedLibrariesIn(engine);
  // Without the font-cache library, the engine folder is still returned, and then cached as the
  // shared folder.
  return found.empty() ? engine : found;
}

}  // namespace

String GetModuleFolder() { return ExtractFilePath(GetModuleFileName()); }

String GetSharedLibrariesFolder() {
  static FoundFolder folder;
  return folder.Get(FindSharedLibraries);
}

String FindOVEngineLibrary() {
  for (const RegistryKey root : {CurrentUserRoot, MachineRoot}) {
    TRegistry store(root);
    if (!store.OpenKeyReadOnly(PathsKey)) continue;
    const String engine = ReadTextOrEmpty(store, u"Orvane engine");
    // The stored value supplies just the folder. Its file name is replaced with that of the x64
    // engine.
    if (!engine.empty()) return ExtractFilePath(engine) + String(EngineFile);
  }
  return {};
}

String GetHostEngineFolder() {
  static FoundFolder folder;
  return folder.Get([] {
    String found = ExtractFilePath(FindOVEngineLibrary());
    if (found.ends_with(u"/Libs/")) found += u"../Resources/OV/";
    return found;
  });
}

String GetSharedDataFolder() {
  String folder = TRegIniFile().ReadString(PathsKey, u"Shared data", {});
  if (folder.empty()) folder = GetSpecialFolderPath(DocumentsFolder) + u"Corvalis";
  IncludeTrailingSlash(folder);
  return folder;
}

// Major version 0 means that no version is known, so the engine file is asked when the text gives
// none. Version 10.9 gives "Orvane/Settings/10.9/", but 10.8 gives "Orvane/Settings/10/". With
// SettingsOfAllVersions, the version is not needed and the path is "Orvane/Settings/".
String GetHostSettingsFolder(StringView engineFolder, StringView versionText, unsigned flags) {
  String version;
  if (!(flags & SettingsOfAllVersions)) {
    VersionNumber number = ParseVersionNumber(versionText);
    if (number[0] == 0) {
      String engine(engineFolder);
      IncludeTrailingSlash(engine);
      engine = engine.empty() ? FindOVEngineLibrary() : engine + String(EngineFile);
      number = ParseVersionNumber(GetFileVersionText(engine, NormalizedVersion | PlainSeparators));
      if (number[0] == 0) return {};
    }
    // From version x.9 on, each minor version has settings of its own.
    constexpr int firstOwnMinor = 9;
    version = IntToText(number[0]);
    if (number[1] >= firstOwnMinor) version += u"." + IntToText(number[1]);
    if (flags & SettingsOfBeta) version += u" beta";
    version += u"/";
  }
  String folder = u"Settings/" + version;
  if (!(flags & SettingsWithoutHostName)) folder = u"Orvane/" + folder;
  return flags & SettingsInSharedData ? GetSharedDataFolder() + folder : folder;
}

String GetX64LibraryName(StringView name) {
  String base = WideChangeFileExt(name, u"");
  // Removes the suffix first, so that it is not doubled below.
  if (EndsWithText(base, u"_x64")) base.erase(base.size() - 4);
  return base + u"_x64.dylib";
}

bool LocateCVLibrary(String& path, StringView name, bool x64, StringView subFolder) {
  String file(name);
  if (WideExtractFileExt(file).empty()) file += u".dylib";
  if (x64) {
    // "libvorbix.dylib" becomes "libvorbix_x64.dylib". The next step drops any folder in the name,
    // so x64 callers have to pass it as `subFolder`.
    if (!EndsWithText(name, u"_x64.dylib")) file = WideChangeFileExt(file, u"_x64.dylib");
    file = ExtractFileName(file);
  }
  String folder(subFolder);
  IncludeTrailingSlash(folder);
  file = folder + file;

  for (String (*place)() : {&GetModuleFolder, &GetSharedLibrariesFolder, &GetHostEngineFolder}) {
    path = place() + file;
    if (FileExistsNotDir(path)) return true;
  }
  path = file;
  // The shared folder is recognized by the font-cache library. If that is missing, no other library is found either, so
  // report that instead.
  const String shared = GetSharedLibrariesFolder();
  // This changes the message alone. `path` keeps the library that was asked for.
  if (!FileExistsNotDir(shared + String(FontCacheFile))) file = FontCacheFile;
  std::printf("LocateCVLibrary returns false: %s\n", ToUtf8(shared + file).c_str());
  return false;
}

LibraryHandle LoadCVLibrary(StringView name, bool x64, StringView subFolder) {
  String path;
  // The result can be ignored: after a failure, `path` holds a relative name that LoadLibrary
  // still tries.
  LocateCVLibrary(path, name, x64, subFolder);
  return LoadLibrary(path);
}

}  // namespace meshlo
