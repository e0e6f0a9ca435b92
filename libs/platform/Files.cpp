/*
 * Queries, searches, copies, moves and deletes files and folders through POSIX calls and
 * std::filesystem, and converts between the program's UTF-16 text and the UTF-8 names on disk.
 * Operations on whole items go through ItemPath and TargetPath, so that they act on a link and not
 * on what it leads to. Both tree searches, FindInTree and FolderScan, read folders with ListFolder
 * and carry a VisitedFolders set that is created for each search, so loops of links end. No state
 * is kept between calls. CopyFile is a wrapper that turns the exceptions of CopyFileOverwrite into
 * a result.
 */
#include "platform/Files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <map>
#include <set>

#include "platform/Executables.h"
#include "platform/StringList.h"
#include "platform/TextFormats.h"
#include "platform/WideText.h"
#include "runtime/DiskName.h"
#include "runtime/Streams.h"
#include "runtime/TemporaryFiles.h"

namespace fs = std::filesystem;

namespace meshlo {
namespace {

// Only FindInTree uses this limit. The folder where it starts has depth 0, so folders up to 100
// levels below it are still searched.
constexpr int MaxFolderDepth = 100;

bool Stat(StringView path, struct stat& info) { return ::stat(DiskName(path).c_str(), &info) == 0; }

// Uses lstat, so a link whose destination is missing still counts as existing. Its name is taken,
// and MakeUniqueFileName must not offer it.
bool Exists(StringView path) {
  struct stat info {};
  return ::lstat(DiskName(path).c_str(), &info) == 0;
}

/// Removes trailing slashes, with which the system would follow a link instead of using the link itself.
StringView WithoutTrailingSlashes(StringView path) {
  while (path.size() > 1 && path.ends_with(u'/')) path.remove_suffix(1);
  return path;
}

fs::path ItemPath(StringView path) { return DiskName(WithoutTrailingSlashes(path)); }

/// Returns the path to which an item is moved. If only the letter case of its name changes, DiskName finds the item
/// itself, so the name is taken from `target`.
fs::path TargetPath(const fs::path& item, StringView target) {
  // When "/a/Part.txt" is renamed to "/a/part.txt", both paths resolve to "/a/Part.txt". Without
  // the replaced name, the item would be renamed to itself and nothing would change.
  fs::path place = ItemPath(target);
  if (place == item) place.replace_filename(ToUtf8(ExtractFileName(WithoutTrailingSlashes(target))));
  return place;
}

// Does not follow links, so a link to a folder returns false. DeleteTree relies on this to stay
// inside the tree that it deletes.
bool IsRealFolder(const fs::path& path) {
  std::error_code error;
  return fs::symlink_status(path, error).type() == fs::file_type::directory;
}

void DeleteTree(const fs::path& folder) {
  std::error_code error;
  // All entries are collected before the first one is deleted, because it is unspecified whether
  // an iterator still finds every entry of a folder that changes meanwhile.
  std::vector<fs::path> entries;
  for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error))
    entries.push_back(at->path());
  for (const fs::path& entry : entries) {
    if (IsRealFolder(entry)) {
      DeleteTree(entry);
    } else if (!fs::remove(entry, error)) {
      fs::remove(entry, error);
    }
  }
  // This removes only an empty folder. If something inside could not be deleted, the folder stays
  // as well, and the caller is not told.
  fs::remove(folder, error);
}

/// Copies a file or folder. The user can write to the copies even if the originals are write-protected. Existing files
/// in the target are kept. If something cannot be copied, copies the rest and returns false.
bool CopyTree(const fs::path& source, const fs::path& target) {
  std::error_code error, ignored;
  // Errors of this step go to `ignored`, so that a disk without permissions does not make a
  // successful copy look like a failure.
  const auto allowWriting = [&] { fs::permissions(target, fs::perms::owner_write, fs::perm_options::add, ignored); };
  const auto type = fs::symlink_status(source, error).type();
  if (type == fs::file_type::directory) {
    // Returns true only for a new folder, which takes its permissions from the source. It must be
    // writable before its entries are copied into it. A folder that existed keeps its permissions,
    // and is not an error.
    if (fs::create_directory(target, source, error)) allowWriting();
    // The result is saved here because the iterator below overwrites `error`.
    bool complete = !error;
    fs::directory_iterator at(source, error), end;
    // `&=` evaluates the call even if an earlier entry failed, so the rest is still copied. `&&`
    // with `complete` in front would stop at the first failure.
    for (; !error && at != end; at.increment(error)) complete &= CopyTree(at->path(), target / at->path().filename());
    return complete && !error;
  }
  if (type == fs::file_type::symlink) {
    // The link itself is copied, with the same destination text, so a relative link in the copy is
    // resolved from its new place.
    if (fs::symlink_status(target, error).type() == fs::file_type::not_found) fs::copy_symlink(source, target, error);
  } else if (type == fs::file_type::regular) {
    if (fs::copy_file(source, target, fs::copy_options::skip_existing, error)) allowWriting();
    // On disks where permissions cannot be changed, fs::copy_file fails and leaves an empty file.
    if (error && fs::is_regular_file(target, ignored))
      return CopyFile(ToUtf16(source.native()), ToUtf16(target.native()), false);
  } else {
    return type != fs::file_type::not_found;  // pipes and devices are skipped
  }
  return !error;
}

/// Device and inode of each visited folder. Links can lead back to a folder that was visited before.
using VisitedFolders = std::set<std::pair<dev_t, ino_t>>;

/// Returns whether a search must look into the folder. Each folder is searched only once, and /proc never, because its
/// links lead to all other folders.
bool FirstVisit(const fs::path& folder, VisitedFolders& visited) {
  struct stat info {};
  struct stat process {};
  ::stat("/proc/self", &process);
  // stat follows links, so a link and its folder give the same pair of numbers. Comparing the
  // device recognizes /proc by whatever link it was reached, and emplace reports whether the pair
  // is new.
  return ::stat(folder.c_str(), &info) == 0 && info.st_dev != process.st_dev &&
         visited.emplace(info.st_dev, info.st_ino).second;
}

struct FolderContent {
  std::vector<String> Folders, Files;  // names, in byte order
};

FolderContent ListFolder(StringView folder, bool hidden) {
  FolderContent content;
  std::map<std::string, bool> entries;  // names, and whether they belong to folders
  const fs::path path = DiskName(folder);
  std::error_code error, ignored;
  for (fs::directory_iterator at(path, error), end; !error && at != end; at.increment(error)) {
    const std::string name = at->path().filename();
    // is_directory follows links, so a link to a folder is listed as a folder. Its error is kept
    // apart from `error`, because otherwise a single broken link would end the loop and hide the
    // remaining entries.
    if (hidden || !name.starts_with('.')) entries[name] = at->is_directory(ignored);
  }
  for (const auto& [name, isFolder] : entries) (isFolder ? content.Folders : content.Files).push_back(ToUtf16(name));
  return content;
}

String FindInTree(StringView name, const String& folder, const std::function<bool()>& abort, int depth,
                  VisitedFolders& visited) {
  // `folder` must end with a slash. FirstVisit comes last because it records the folder as
  // visited.
  if (depth > MaxFolderDepth || (abort && abort()) || !FirstVisit(DiskName(folder), visited)) return {};
  const std::string disk = DiskName(folder + String(name));
  // The result uses the spelling found on disk, which can differ in letter case from the name that
  // was searched for.
  const String candidate = ToUtf16(disk);
  const auto isBundle = [](const String& path) {
    return StartsWithText(WideExtractFileExt(path), u".vst") && IsFileOrBundle(path);
  };
  std::error_code error;
  // Without the first check, each of the others would list the folder again to find a missing file.
  if (fs::exists(disk, error) && (isBundle(candidate) || FileExistsNotDir(candidate))) return candidate;
  for (const String& sub : ListFolder(folder, false).Folders) {
    // A bundle is a folder that counts as a file. It can be the result, but its content is not
    // searched.
    if (isBundle(folder + sub)) continue;
    if (String found = FindInTree(name, folder + sub + u"/", abort, depth + 1, visited); !found.empty()) return found;
    // An empty result can also mean that the nested search was aborted, so ask again before going
    // on to the next folder.
    if (abort && abort()) break;
  }
  return {};
}

// State of one scan, shared by all levels of the recursion. Extensions and List refer to objects
// of the caller, which must outlive the scan. A folder that can be reached in two ways is listed
// once, under the path that was met first.
struct FolderScan {
  std::span<const String> Extensions;
  TStringList& List;
  unsigned Options;
  VisitedFolders Visited;

  bool Wanted(const String& name) const {
    // The extensions to compare with are in upper case, so "part.stl" is looked up as ".STL".
    const String extension = UpperCase(WideExtractFileExt(name));
    return Extensions.empty() || IndexOfStr(extension, Extensions) >= 0;
  }

  /// `prefix` is the path of the folder relative to the one where the scan began.
  bool Run(const String& folder, const String& prefix) {
    if (!FirstVisit(DiskName(folder), Visited)) return false;
    FolderContent content = ListFolder(folder, Options & ScanHidden);
    // Filter before anything else, so that `found` counts only wanted files, and while the names
    // still have their extensions.
    std::erase_if(content.Files, [this](const String& name) { return !Wanted(name); });
    bool found = !content.Files.empty();
    if (found && (Options & ScanStopAtFirst)) return true;

    if (Options & ScanSubfolders) {
      SortNaturally(content.Folders);
      for (const String& name : content.Folders) {
        // Run is called even if a file was found already, since it also fills the list. The files
        // of this folder are added after the loop, which places those of subfolders first.
        if (Run(folder + name + u"/", prefix + name + u"/")) found = true;
        if (found && (Options & ScanStopAtFirst)) return true;
      }
    }
    if (Options & ScanWithoutExtension) {
      // Names can become equal here: "a.stl" and "a.obj" both turn into "a".
      for (String& name : content.Files) name = WideChangeFileExt(name, {});
    }
    SortNaturally(content.Files);
    // If the scan began at "/m/", the file "/m/x/a.stl" has the prefix "x/" and is added as
    // "x/a.stl" or with its full path.
    for (const String& name : content.Files) List.Add((Options & ScanRelativeNames ? prefix : folder) + name);
    return found;
  }

  static void SortNaturally(std::vector<String>& names) {
    // A stable sort keeps names that compare as equal in their previous order, so the result does
    // not depend on the order in which the disk lists them.
    std::ranges::stable_sort(names, [](const String& a, const String& b) { return CompareNatural(a, b) < 0; });
  }
};

}  // namespace

bool FileExistsNotDir(StringView path) {
  struct stat info {};
  return Stat(path, info) && S_ISREG(info.st_mode);
}

bool DirectoryExists(StringView path) {
  struct stat info {};
  return Stat(path, info) && S_ISDIR(info.st_mode);
}

bool IsUnambiguousPath(StringView path) {
  if (!path.starts_with(u'/')) return false;
  fs::path place;
  // Check after each element, because the canonical form of a path like /proc/self/cwd/file no longer contains /proc.
  for (const fs::path& element : fs::path(DiskName(path))) {
    std::error_code error;
    place = fs::weakly_canonical(place / element, error);
    // The added slash makes "/proc" itself match, but not a folder such as "/process".
    const std::string folder = place.native() + "/";
    if (error || folder.starts_with("/proc/") || folder.starts_with("/dev/")) return false;
  }
  return true;
}

std::int64_t FileSizeByName(StringView path) {
  try {
    return TFileStream(path, FileMode::Read).Size();
  } catch (const Exception&) {
    return 0;
  }
}

bool FileIsHidden(StringView path) {
  while (path.ends_with(u'/')) path.remove_suffix(1);
  return ExtractFileName(path).starts_with(u'.') && Exists(path);
}

std::time_t FileDateTime(StringView path) {
  struct stat info {};
  return Stat(path, info) ? info.st_mtime : 0;
}

double FileDateInDays(StringView path) {
  constexpr double secondsPerDay = 86400;
  constexpr double daysBefore1970 = 25569;
  const std::time_t time = FileDateTime(path);
  // Half a day after the start of 1970, 43200 seconds, gives 0.5 + 25569 = 25569.5. A missing file
  // stays 0 instead of becoming a date in 1970.
  return time == 0 ? 0 : static_cast<double>(time) / secondsPerDay + daysBefore1970;
}

bool IsFolderEmpty(StringView folder) {
  std::error_code error;
  // A folder that cannot be read counts as not empty. Hidden files count as content.
  return DirectoryExists(folder) && fs::is_empty(DiskName(folder), error) && !error;
}

std::vector<String> ListSubfolders(StringView folder, bool hidden) { return ListFolder(folder, hidden).Folders; }

bool ForceDirectories(StringView folder) {
  std::error_code error;
  fs::create_directories(ItemPath(folder), error);
  // create_directories also returns false if the folder was there already, so check for the folder
  // instead. errno is set afterwards, because this check can change it.
  if (DirectoryExists(folder)) return true;
  errno = error.value();
  return false;
}

bool DeleteFile(StringView path) { return ::unlink(DiskName(path).c_str()) == 0; }

bool RenameFile(StringView from, StringView to) {
  const fs::path item = ItemPath(from);
  // Replaces an existing file, but fails if the target is on another file system.
  // MoveFileReplacing handles that case for files.
  return ::rename(item.c_str(), TargetPath(item, to).c_str()) == 0;
}

bool ExchangeFolders(StringView a, StringView b) {
  return ::renameat2(AT_FDCWD, ItemPath(a).c_str(), AT_FDCWD, ItemPath(b).c_str(), RENAME_EXCHANGE) == 0;
}

void DeleteFolderTree(StringView folder) {
  if (folder.empty()) return;
  const fs::path path = ItemPath(folder);
  std::error_code error;
  if (!IsRealFolder(path)) {
    fs::remove(path, error);
  } else if (!fs::equivalent(path, "/", error)) {
    DeleteTree(path);
  }
}

void CopyFileOverwrite(StringView source, StringView target, bool overwrite) {
  // Opened before the target is checked, so a missing source throws even if an existing target
  // would be kept.
  TFileStream from(source, FileMode::Read);
  if (!overwrite && Exists(target)) return;
  struct stat info {};
  ::fstat(from.Handle(), &info);
  // The new file gets the permissions of the source without its special bits, plus write access
  // for the owner: 0444 becomes 0644.
  ReplaceFile(target, [&](TFileStream& to) {
    (void)!::fchmod(to.Handle(), (info.st_mode & 0777) | S_IWUSR);
    if (info.st_size > 0) to.CopyFrom(from, info.st_size);
  });
}

bool CopyFile(StringView source, StringView target, bool failIfExists) {
  if (failIfExists && Exists(target)) return false;
  try {
    CopyFileOverwrite(source, target, true);
    return true;
  } catch (const Exception&) {
    return false;
  }
}

bool CopyFolder(StringView source, StringView target) {
  const fs::path from = ItemPath(source), to = ItemPath(target);
  std::error_code error;
  // The slash at the end separates whole names: a copy from "/m/part" to "/m/part2" is allowed,
  // but one to "/m/part/copy" or to "/m/part" itself is refused.
  const String inside = ToUtf16(fs::weakly_canonical(from, error).native()) + u"/";
  // Copying a folder into itself would never end.
  if (ToUtf16(fs::weakly_canonical(to, error).native() + "/").starts_with(inside)) return false;
  return CopyTree(from, to);
}

void MoveFileReplacing(StringView source, StringView target) {
  const fs::path from = ItemPath(source), to = TargetPath(from, target);
  std::error_code error;
  fs::rename(from, to, error);
  // rename cannot cross file systems, so a file is copied and then deleted. A folder is not
  // copied, and the error is thrown below. If the copy fails, its exception leaves the source in
  // place.
  if (error == std::errc::cross_device_link && !IsRealFolder(from)) {
    CopyFileOverwrite(source, target, true);
    ::chmod(to.c_str(), static_cast<mode_t>(fs::status(from, error).permissions()));  // may be write-protected
    // Success clears the earlier cross-device error, so the check below throws only if the source
    // could not be deleted.
    fs::remove(from, error);
  }
  if (error) throw EInOutError(ToUtf16(error.message()));
}

String MakeUniqueFileName(StringView path) {
  if (!Exists(path)) return String(path);
  const String extension = WideExtractFileExt(path);
  String base = WideChangeFileExt(path, {});
  std::int64_t number = 2;
  const std::size_t mark = base.rfind(u'_');
  if (mark != String::npos) {
    const StringView digits = StringView(base).substr(mark + 1);
    // "part_7.stl" continues with "part_8.stl", while "part_a.stl" becomes "part_a_2.stl". Nine
    // digits fit into 32 bits; a longer number is treated as part of the name. An underscore in a
    // folder's name does no harm, because the text after it contains a slash.
    if (digits.size() <= 9 && digits.find_first_not_of(u"0123456789") == StringView::npos) {
      number = TextToInt(digits, 0) + 1;
      base.resize(mark);
    }
  }
  String unique;
  do {
    unique = base + u"_" + IntToText(number++) + extension;
  } while (Exists(unique));
  return unique;
}

String FindFileInTree(StringView fileName, StringView folder, const std::function<bool()>& abort) {
  const String name = ExtractFileName(fileName);
  String top(folder);
  IncludeTrailingSlash(top);
  VisitedFolders visited;
  // With an empty name, the candidate would be the folder itself.
  return name.empty() ? String() : FindInTree(name, top, abort, 0, visited);
}

bool ScanFolderFiles(StringView folder, std::span<const String> extensions, TStringList& list, unsigned options) {
  String top(folder);
  IncludeTrailingSlash(top);
  FolderScan scan{extensions, list, options, {}};
  const StringListUpdate update(list);
  return scan.Run(top, {});
}

String GetTempFolder() {
  std::error_code error;
  const fs::path folder = fs::temp_directory_path(error);
  // The system's function fails if the configured path is not a folder.
  String path = error ? u"/tmp" : ToUtf16(folder.native());
  IncludeTrailingSlash(path);
  return path;
}

String MakeTempFolder(StringView prefix) {
  const std::string place = ToUtf8(GetTempFolder()), name = ToUtf8(prefix);
  RemoveLeftovers(place, name, fs::file_type::directory);
  std::string folder;
  do {
    folder = place + TemporaryName(name);
    // mkdir checks and creates in one step, so two processes cannot get the same folder. If the
    // name is taken, the loop tries another one; any other error ends it.
    if (::mkdir(folder.c_str(), 0700) == 0) return ToUtf16(folder) + u"/";
  } while (errno == EEXIST);
  throw EInOutError(u"Cannot create folder \"" + ToUtf16(folder) + u"\". " + ToUtf16(std::strerror(errno)));
}

}  // namespace meshlo
