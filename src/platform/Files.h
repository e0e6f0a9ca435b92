#pragma once

#include <ctime>
#include <functional>
#include <span>
#include <vector>

#include "platform/FileNames.h"
#include "runtime/Exceptions.h"

// Names on disk are matched without regard to letter case, links are followed. Nothing here raises unless it says so.

namespace meshlo {

MESHLO_EXCEPTION(EInOutError, Exception);

class TStringList;

/// An ordinary file: a pipe or a device may keep whoever reads it waiting for ever.
bool FileExistsNotDir(StringView path);
bool DirectoryExists(StringView path);
/// It means the same file for every process. Others could lead to the current folder, and so to a library that came
/// with a project: names that do not begin at the root, and ways through /proc and /dev.
bool IsWholePath(StringView path);
/// 0 when it cannot be opened.
std::int64_t FileSizeByName(StringView path);
/// Its name begins with a dot. False when it does not exist.
bool FileIsHidden(StringView path);
/// When the file was last changed, in seconds since 1970; 0 when it does not exist.
std::time_t FileDateTime(StringView path);
/// The same in days since 30 December 1899, as the host's files and interfaces have it.
double FileDateInDays(StringView path);
/// False when the folder is missing, too.
bool IsFolderEmpty(StringView folder);

/// The names of the folders in a folder, sorted by their characters.
std::vector<String> ListSubfolders(StringView folder, bool hidden = false);

/// Makes the folder and those above it. False when that failed; errno then says why.
bool ForceDirectories(StringView folder);
bool DeleteFile(StringView path);
bool RenameFile(StringView from, StringView to);
/// Gives each the place of the other in one step: whoever looks finds one of them. False when a disk cannot do that,
/// and when one is missing.
bool ExchangeFolders(StringView a, StringView b);
/// Deletes the folder with all that is in it. A link is removed, never followed; "/" and "" are refused.
void DeleteFolderTree(StringView folder);
/// Moves a file or folder to the user's trash. False when that failed; it then is where it was.
bool MoveToTrash(StringView path);

/// False when nothing was copied: also when `failIfExists` is set and the target exists.
bool CopyFile(StringView source, StringView target, bool failIfExists);
/// The same, but raises the stream's error when the copy fails. An existing target is left alone unless `overwrite`.
void CopyFileOverwrite(StringView source, StringView target, bool overwrite);
/// Copies a tree. Into a folder that has content the source is merged; what exists there stays. False when not all
/// could be copied.
bool CopyFolder(StringView source, StringView target);
/// Raises EInOutError with the system's words.
void MoveFileReplacing(StringView source, StringView target);

/// The path itself when it is free, else with "_2", "_3" and so on before its extension.
String MakeUniqueFileName(StringView path);

/// The first place below the folder, itself included, that holds the file's name; empty when none does. `abort` is
/// asked once per folder.
String FindFileInTree(StringView fileName, StringView folder, const std::function<bool()>& abort = nullptr);

enum ScanOptions : unsigned {
  ScanRelativeNames = 1,
  ScanWithoutExtension = 2,
  ScanSubfolders = 4,
  ScanStopAtFirst = 8,  // only answers whether there is one
  ScanHidden = 16,
};
/// Adds the files that have one of the extensions (upper case, with their dots; none means all), those of subfolders
/// first, each group in natural order. Answers whether anything matched.
bool ScanFolderFiles(StringView folder, std::span<const String> extensions, TStringList& list, unsigned options);

/// The folder for temporary files, with its "/".
String GetTempFolder();
/// A new folder in it that nobody else can have made or may look into, with its "/". The name begins with `prefix`;
/// those that ended processes left behind are removed. Raises EInOutError.
String MakeTempFolder(StringView prefix);

}  // namespace meshlo
