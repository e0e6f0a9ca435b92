#pragma once

#include <ctime>
#include <functional>
#include <span>
#include <vector>

#include "platform/FileNames.h"
#include "runtime/Exceptions.h"

// Paths are resolved without regard to letter case, and links are followed. Functions throw exceptions only where their
// comments say so.

namespace meshlo {

MESHLO_EXCEPTION(EInOutError, Exception);

class TStringList;

/// Returns whether this is a regular file. Pipes and devices do not count, because reading from them could block
/// forever.
bool FileExistsNotDir(StringView path);
bool DirectoryExists(StringView path);
/// Returns whether the path leads to the same file in every process. Relative paths do not, nor do paths through /proc
/// or /dev. Such a path could lead to the current folder, and so to a library that came with a project.
bool IsUnambiguousPath(StringView path);
/// Returns the size of a file, or 0 if it cannot be opened.
std::int64_t FileSizeByName(StringView path);
/// Returns whether the name of a file begins with a dot. Returns false if the file does not exist.
bool FileIsHidden(StringView path);
/// Returns when a file was last modified, in seconds since 1970, or 0 if it does not exist.
std::time_t FileDateTime(StringView path);
/// Returns the same time in days since 30 December 1899, the unit of the host's files and interfaces.
double FileDateInDays(StringView path);
/// Returns false if the folder does not exist.
bool IsFolderEmpty(StringView folder);

/// Returns the names of the subfolders in byte order.
std::vector<String> ListSubfolders(StringView folder, bool hidden = false);

/// Creates a folder and its missing parents. If that fails, returns false and leaves the reason in errno.
bool ForceDirectories(StringView folder);
bool DeleteFile(StringView path);
bool RenameFile(StringView from, StringView to);
/// Exchanges two folders in a single step, so that other processes always find both. Returns false if one of them is
/// missing, or if the file system does not support this.
bool ExchangeFolders(StringView a, StringView b);
/// Deletes a folder and everything in it. Links are removed, never followed. "/" and "" are ignored.
void DeleteFolderTree(StringView folder);
/// Moves a file or folder to the user's trash. If that fails, returns false and leaves it where it is.
bool MoveToTrash(StringView path);

/// Copies a file, and returns whether it was copied. An existing target is replaced, or kept if `failIfExists` is set.
bool CopyFile(StringView source, StringView target, bool failIfExists);
/// Copies a file, and throws a stream exception if that fails. An existing target is kept unless `overwrite` is set.
void CopyFileOverwrite(StringView source, StringView target, bool overwrite);
/// Copies a folder with everything in it. The target can already exist, and keeps the files that it has. Returns false
/// if something could not be copied.
bool CopyFolder(StringView source, StringView target);
/// Moves a file or folder, and replaces an existing target. Throws EInOutError with the message of the system.
void MoveFileReplacing(StringView source, StringView target);

/// Returns the path itself if it does not exist yet. Otherwise adds "_2", "_3" and so on before the extension, or
/// increases the number that is already there.
String MakeUniqueFileName(StringView path);

/// Searches a folder, then its subfolders, for a file with this name. Returns the first path found, or an empty string.
/// `abort` is called for each folder, and ends the search by returning true.
String FindFileInTree(StringView fileName, StringView folder, const std::function<bool()>& abort = nullptr);

enum ScanOptions : unsigned {
  ScanRelativeNames = 1,
  ScanWithoutExtension = 2,
  ScanSubfolders = 4,
  ScanStopAtFirst = 8,  // adds nothing to the list, only finds out whether there is a file
  ScanHidden = 16,
};
/// Adds the files that have one of the extensions to the list, those in subfolders first. The files of each folder are
/// in natural order. Extensions are in upper case and include their dots; an empty list means all files. Returns
/// whether there was any file.
bool ScanFolderFiles(StringView folder, std::span<const String> extensions, TStringList& list, unsigned options);

/// Returns the folder for temporary files, with its "/".
String GetTempFolder();
/// Creates a new folder inside GetTempFolder(), which only this user can access, and returns its path with a "/". The
/// name begins with `prefix`. Folders with the same prefix are removed if the processes that created them have ended.
/// Throws EInOutError.
String MakeTempFolder(StringView prefix);

}  // namespace meshlo
