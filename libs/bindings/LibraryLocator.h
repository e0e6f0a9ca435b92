#pragma once

#include "runtime/Text.h"

// The folders that the host installs next to its plug-ins, and the libraries in them. The path of a folder ends with
// "/", unless it is empty. The functions may be called on any thread, and cache the library folders that they find.

namespace meshlo {

/// A loaded library; nullptr for none.
using LibraryHandle = void*;

/// Returns the folder of the file that contains this code.
String GetModuleFolder();
/// Returns the folder of the libraries that all plug-ins of the host share.
String GetSharedLibrariesFolder();
String GetHostEngineFolder();
String GetSharedDataFolder();
/// Returns the path of the host's engine library from the settings store, or an empty string if the store does not have
/// it.
String FindOVEngineLibrary();

enum HostSettingsFlags : unsigned {
  SettingsOfBeta = 1,
  SettingsInSharedData = 2,
  SettingsOfAllVersions = 4,
  SettingsWithoutHostName = 8,
};
/// Returns "Orvane/Settings/VERSION/", modified by the flags. With SettingsInSharedData, the path begins with
/// the shared data folder. Otherwise, it is relative. Returns an empty string if the version cannot be determined.
String GetHostSettingsFolder(StringView engineFolder, StringView versionText, unsigned flags);

/// "folder/libfoo.dylib" and "folder/libfoo_x64.dylib" both give "folder/libfoo_x64.dylib".
String GetX64LibraryName(StringView name);

/// Searches the folder of this code, then the shared folder, then the host's engine folder. If the library is in none
/// of them, prints that to standard output and returns false. `path` is then the name alone, so that the system can
/// search for the library.
bool LocateCVLibrary(String& path, StringView name, bool x64 = true, StringView subFolder = {});
/// Locates and opens a library. Returns nullptr if that fails. The library stays open until the caller closes it.
LibraryHandle LoadCVLibrary(StringView name, bool x64 = true, StringView subFolder = {});

}  // namespace meshlo
