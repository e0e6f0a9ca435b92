#pragma once

#include "runtime/Text.h"

// The folders of the user and of the system, by the numbers that Windows gives them. An answer ends with "/" unless it
// is empty; nothing is kept, every call asks again.

namespace meshlo {

/// The variable HOME; empty when it is not set.
String GetHomeFolder();
/// The user's Library folder, without a "/" at its end. Preferences and plug-in data live below it.
String GetUserLibraryFolder();

enum ShellFolderNumber : int {
  ProgramsFolder = 2,
  DocumentsFolder = 5,
  FavoritesFolder = 6,
  StartMenuFolder = 11,
  DesktopFolder = 16,
  FontsFolder = 20,
  CommonProgramsFolder = 23,
  CommonDesktopFolder = 25,
  AppDataFolder = 26,
  CommonAppDataFolder = 35,
  ProgramFilesFolder = 38,
  UserProfileFolder = 40,
  CommonFilesFolder = 43,
};

/// Makes the user's folders when they are missing. Empty for a number that has no folder here.
String GetShellFolder(int number);
inline String GetDocumentsFolder() { return GetShellFolder(DocumentsFolder); }
inline String GetDesktopFolder() { return GetShellFolder(DesktopFolder); }
inline String GetCommonDesktopFolder() { return GetShellFolder(CommonDesktopFolder); }
inline String GetStartMenuFolder() { return GetShellFolder(StartMenuFolder); }
inline String GetProgramsFolder() { return GetShellFolder(ProgramsFolder); }
inline String GetCommonProgramsFolder() { return GetShellFolder(CommonProgramsFolder); }
inline String GetFavoritesFolder() { return GetShellFolder(FavoritesFolder); }
inline String GetAppDataFolder() { return GetShellFolder(AppDataFolder); }
inline String GetCommonAppDataFolder() { return GetShellFolder(CommonAppDataFolder); }
inline String GetProgramFilesFolder() { return GetShellFolder(ProgramFilesFolder); }
inline String GetCommonFilesFolder() { return GetShellFolder(CommonFilesFolder); }

/// Only the documents ("Documents" in the home folder, whatever the desktop calls it) and the fonts have one.
String GetSpecialFolderPath(int number);

}  // namespace meshlo
