#pragma once

#include "runtime/Text.h"

// The folders of the user and of the system, by the numbers that Windows gives them. Paths end with "/" unless a
// comment says otherwise. Nothing is cached: each call determines the folder again.

namespace meshlo {

/// Returns the environment variable HOME unchanged, or an empty string if it is not set.
String GetHomeFolder();
/// Returns the user's Library folder, without a "/" at the end. It contains preferences and the data of plug-ins.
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

/// Returns an empty string if this system has no such folder. Folders of the user are created if they are missing.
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

/// Returns the folder of the fonts, or "Documents" in the home folder, even if the desktop uses another folder for
/// documents. All other numbers give an empty string.
String GetSpecialFolderPath(int number);

}  // namespace meshlo
