#include "bindings/TesselLibrary.h"

#include <cstdio>

#include "bindings/abi/MemoryManager.h"
#include "platform/Files.h"
#include "platform/MemIniFile.h"
#include "platform/ShellFolders.h"

namespace meshlo {
namespace {

constexpr int MaxFolders = 21;
constexpr StringView Places[] = {u"/Contents/Resources/Shared/libtessel_x64.dylib",
                                 u"/Contents/Resources/OV/Shared/libtessel_x64.dylib"};

/// Searches the folder, then the folders above it.
LibraryHandle SearchUpward(String folder) {
  ExcludeTrailingSlash(folder);
  for (int tried = 0; tried < MaxFolders; ++tried) {
    for (const StringView place : Places) {
      const String path = folder + String(place);
      if (!FileExistsNotDir(path)) continue;
      if (const LibraryHandle library = LoadLibrary(path)) return library;
    }
    if (folder.empty()) break;  // this was the root
    const std::size_t slash = folder.rfind(u'/');
    folder.resize(slash == String::npos ? 0 : slash);
  }
  return nullptr;
}

/// Returns the path of the host's engine from its last installation, for plug-ins outside the host's folder.
String EngineFromPreferences() {
  return TMemIniFile(GetUserLibraryFolder() + u"/Preferences/com.corvalis.shared.ini")
      .ReadString(u"Paths", u"Orvane engine", {});
}

LibraryHandle FindTesselLibrary() {
  LibraryHandle library = SearchUpward(GetModuleFileName());
  if (!library) {
    if (const String engine = EngineFromPreferences(); !engine.empty()) library = SearchUpward(engine);
  }
  if (!library) std::printf("Could not locate: libtessel_x64\n");
  return library;
}

}  // namespace

LibraryHandle GetTesselLibrary() {
  static const LibraryHandle library = FindTesselLibrary();
  return library;
}

bool FindBridgeMemoryManager() {
  if (!GetTesselLibrary()) return false;
  if (TesselEntry<GetMemoryManagerFunction>("VXGetMemoryManager")) return true;
  std::printf("Could not find VXGetMemoryManager\n");
  return false;
}

}  // namespace meshlo
