/*
 * Guards a project file by the hash of what it last held, and keeps unsaved work in a separate
 * file whose name is claimed once and then reused. Save writes first and discards the unsaved file
 * after that, so a write that raises leaves the unsaved copy in place. FindUnsaved looks through
 * the same numbered names that CreateUnsaved hands out.
 */
#include "host/ProjectFile.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <functional>
#include <string_view>

#include "host/FileChecks.h"
#include "platform/Files.h"
#include "platform/ShellFolders.h"
#include "runtime/Streams.h"

namespace meshlo::host {
namespace {

namespace fs = std::filesystem;

constexpr int MostUnsaved = 99;  // files for one project

std::size_t Hash(std::span<const std::byte> bytes) {
  return std::hash<std::string_view>()({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

// 0 stands for a file without data, which Save may overwrite.
std::size_t HashOf(const std::string& path) { return HoldsData(path) ? Hash(ReadFile(ToUtf16(path))) : 0; }

/// `number`: 1 to MostUnsaved.
std::string UnsavedName(const fs::path& project, int number) {
  // For "song.state" number 1 gives "song_unsaved.state" and 2 gives "song_unsaved_2.state".
  const std::string end = number == 1 ? "" : "_" + std::to_string(number);
  if (project.empty()) return fs::path(ToUtf8(GetShellFolder(UserProfileFolder))) / ("Unsaved" + end + ".state");
  return project.parent_path() / (project.stem().string() + "_unsaved" + end + project.extension().string());
}

/// Creates an empty file, so that two programs that end at the same time never choose the same name.
std::string CreateUnsaved(const std::string& project) {
  for (int number = 1; number <= MostUnsaved; ++number) {
    const std::string path = UnsavedName(project, number);
    const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (file < 0 && errno == EEXIST) continue;
    // Only a name already taken leads on to the next number; another error ends the search.
    if (file < 0) break;
    ::close(file);
    return path;
  }
  throw Exception("Cannot create file \"" + UnsavedName(project, 1) + "\". " + std::strerror(errno));
}

}  // namespace

ProjectFile::ProjectFile(const std::string& path, const std::string& unsaved)
    : Path(path), Unsaved(unsaved), content_(HashOf(path)) {}

void ProjectFile::Save(std::span<const std::byte> state) {
  const std::size_t found = HashOf(Path);
  const bool isChanged = found != 0 && found != content_;
  const std::string path = isChanged ? ToUtf8(MakeUniqueFileName(ToUtf16(Path))) : Path;
  ReplaceFile(ToUtf16(path), state, NameMatch::Exact);
  // Changed only after the write, so that one that raises leaves the object describing the old
  // file.
  Path = path;
  content_ = Hash(state);
  DiscardUnsaved();
}

void ProjectFile::KeepUnsaved(std::span<const std::byte> state) {
  const auto write = [&](const std::string& project) {
    if (Unsaved.empty()) Unsaved = CreateUnsaved(project);
    ReplaceFile(ToUtf16(Unsaved), state, NameMatch::Exact);
  };
  try {
    write(Path);
  } catch (const Exception&) {
    if (!HoldsData(Unsaved)) DeleteFile(ToUtf16(Unsaved));  // the disk is full
    // Without a name, the next write claims a new one, this time in the home folder; if that
    // raises too, the exception reaches the caller.
    Unsaved.clear();
    write({});
  }
}

void ProjectFile::DiscardUnsaved() {
  // The user may have saved the project in this very file.
  if (!Unsaved.empty() && !IsSameFile(Unsaved, Path)) MoveToTrash(ToUtf16(Unsaved));
  Unsaved.clear();
}

std::vector<std::string> ProjectFile::FindUnsaved() const {
  std::vector<std::string> files;
  // Downwards, as the stable sort keeps this order for equal times: of numbers 1 and 3 with the
  // same time, 3 comes first.
  for (int number = MostUnsaved; number > 0; --number) {
    const std::string path = UnsavedName(Path, number);
    if (HoldsData(path)) files.push_back(path);
  }
  std::ranges::stable_sort(files, std::greater(), [](const auto& file) { return FileDateTime(ToUtf16(file)); });
  return files;
}

}  // namespace meshlo::host
