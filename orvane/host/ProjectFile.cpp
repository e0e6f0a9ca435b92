#include "host/ProjectFile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <string_view>

#include "host/FileChecks.h"
#include "platform/Files.h"
#include "platform/ShellFolders.h"
#include "runtime/Streams.h"

namespace meshlo::host {
namespace {

namespace fs = std::filesystem;

constexpr int MaxUnsaved = 99;              // files for one project in each folder
constexpr std::size_t MaxNameLength = 220;  // leaves room for "_unsaved_99", and for ".trashinfo" in the trash

std::size_t Hash(std::span<const std::byte> bytes) {
  return std::hash<std::string_view>()({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

std::size_t HashOf(const std::string& path) { return HoldsData(path) ? Hash(ReadFile(ToUtf16(path))) : 0; }

/// Returns the possible paths of a file with unsaved work, the best one first. `number`: 1 to MaxUnsaved.
std::vector<std::string> UnsavedPaths(const fs::path& project, int number) {
  const std::string home = ToUtf8(GetShellFolder(UserProfileFolder)),
                    end = number == 1 ? "" : "_" + std::to_string(number);
  const fs::path folder = project.parent_path();
  // Outside the project's folder, the name of that folder distinguishes projects of the same name.
  const std::string prefix = folder.filename().string() + "_";
  if (project.empty() || prefix.size() + project.filename().native().size() > MaxNameLength)
    return {home + "Unsaved" + end + ".state", MemoryFolder + ("Unsaved" + end + ".state")};
  const std::string name = project.stem().string() + "_unsaved" + end + project.extension().string();
  if (folder / "" == home) return {home + name, MemoryFolder + prefix + name};
  return {folder / name, home + prefix + name, MemoryFolder + prefix + name};
}

/// Writes work to a file that does not exist yet: `first`, or one with a number. Returns its path, or throws an
/// Exception.
std::string WriteNewFile(const std::string& first, std::span<const std::byte> state, std::time_t changed) {
  String path;
  int file = -1;
  // Creates the file first, so that two programs that exit at the same time never choose the same name.
  do {
    path = MakeUniqueFileName(ToUtf16(first));
    file = ::open(ToUtf8(path).c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
  } while (file < 0 && errno == EEXIST);
  ::close(file);
  try {
    ReplaceFile(path, state, NameMatch::Exact);
  } catch (const Exception&) {
    DeleteFile(path);  // The disk is full.
    throw;
  }
  const timespec times[] = {{changed, 0}, {changed, 0}};
  ::utimensat(AT_FDCWD, ToUtf8(path).c_str(), times, 0);
  return ToUtf8(path);
}

}  // namespace

ProjectFile::ProjectFile(const std::string& path) : Path(path), content_(HashOf(path)) {}

std::vector<std::byte> ProjectFile::Load() {
  std::vector<std::byte> state = ReadFile(ToUtf16(Path));
  content_ = Hash(state);
  isOwnVersion_ = true;
  return state;
}

void ProjectFile::Save(std::span<const std::byte> state) {
  const std::size_t found = HashOf(Path);
  String path = ToUtf16(Path);
  const String unique = MakeUniqueFileName(path);
  if (found != 0 && found != content_) {
    path = unique;  // rule 2
  } else if (found != 0 && !isOwnVersion_) {
    CopyFileOverwrite(path, unique, false);  // rule 5
    MoveToTrash(unique);
  }
  ReplaceFile(path, state, NameMatch::Exact);
  Path = ToUtf8(path);
  content_ = Hash(state);
  isOwnVersion_ = true;
}

std::string WriteUnsavedWork(const std::string& project, std::span<const std::byte> state, std::time_t changed) {
  std::vector<std::string> paths = UnsavedPaths(project, 1);
  // The home folder comes first, because the project's folder may be on a network that does not respond.
  if (paths.size() > 2) std::swap(paths[0], paths[1]);
  std::string error;
  for (const std::string& path : paths) {
    try {
      return WriteNewFile(path, state, changed);
    } catch (const Exception& why) {
      error = why.what();
    }
  }
  throw Exception(error);
}

std::string MoveNextToProject(const std::string& project, const std::string& file) {
  const std::string best = UnsavedPaths(project, 1).front();
  if (fs::path(best).parent_path() == fs::path(file).parent_path()) return file;
  try {
    const std::string copy = WriteNewFile(best, ReadFile(ToUtf16(file)), FileDateTime(ToUtf16(file)));
    // Locked only now, so that another editor can open the file while the project's folder does not respond.
    const std::optional<int> lock = LockFile(file);
    const bool isDeleted = lock && DeleteFile(ToUtf16(file));
    if (lock) ::close(*lock);
    if (isDeleted) return copy;
    DeleteFile(ToUtf16(copy));  // Otherwise the work would be offered twice.
  } catch (const Exception&) {
  }
  return file;
}

std::optional<int> LockFile(const std::string& path) {
  const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file >= 0 && (::flock(file, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK)) return file;
  ::close(file);
  return {};
}

UnsavedFiles FindUnsavedWork(const std::string& project) {
  UnsavedFiles files;
  for (int number = 1; number <= MaxUnsaved; ++number) {
    for (const std::string& path : UnsavedPaths(project, number)) {
      struct stat info {};
      // Other users may create files and links in the memory folder, too.
      const bool isOwn =
          ::lstat(path.c_str(), &info) == 0 && (info.st_uid == ::getuid() || !path.starts_with(MemoryFolder));
      if (isOwn && HoldsData(path)) files.emplace(info.st_mtime, path);
    }
  }
  return files;
}

}  // namespace meshlo::host
