#pragma once

#include "runtime/Text.h"

// The folders that the host ships beside its plug-ins, and the libraries in them. Folders end with "/" unless they are
// empty. Any thread; answers are kept after the first success.

namespace meshlo {

/// A loaded library; nullptr for none.
using LibraryHandle = void*;

/// The folder of the file that holds this code.
String GetModuleFolder();
/// The folder of the libraries that all plug-ins of the host share.
String GetSharedLibrariesFolder();
String GetHostEngineFolder();
String GetSharedDataFolder();
/// The path of the host's engine library, from the settings store; empty when it is not there.
String FindOVEngineLibrary();

enum HostSettingsFlags : unsigned {
  SettingsOfBeta = 1,
  SettingsInSharedData = 2,
  SettingsOfAllVersions = 4,
  SettingsWithoutHostName = 8,
};
/// "Orvane/Settings/VERSION/" below the shared data folder, as the flags ask. Empty when no version can be found.
String GetHostSettingsFolder(StringView engineFolder, StringView versionText, unsigned flags);

/// "folder/libfoo.dylib" and "folder/libfoo_x64.dylib" both give "folder/libfoo_x64.dylib".
String GetX64LibraryName(StringView name);

/// Looks beside this code, then in the shared folder, then in the host's engine folder. Not found: answers false, says
/// so on standard output, and `path` becomes the bare name for the system's own search.
bool LocateCVLibrary(String& path, StringView name, bool x64 = true, StringView subFolder = {});
/// Locates and opens a library; nullptr when that fails. Never closes it again by itself.
LibraryHandle LoadCVLibrary(StringView name, bool x64 = true, StringView subFolder = {});

}  // namespace meshlo
