#pragma once

#include <cstddef>
#include <ctime>
#include <functional>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

// The rules for the files of a project:
//
// 1. The project's file changes only when the user saves.
// 2. If another program has changed the file, the project gets a new name.
// 3. Unsaved work always goes to a new file. Opening that file changes nothing on the disk.
// 4. That file goes to the trash once its work has been saved, discarded, or written again to a newer file.
// 5. When unsaved work replaces a saved version, that version goes to the trash.

namespace meshlo::host {

/// The file to which the user saves a project.
struct ProjectFile {
  std::string Path;  // empty: the project was never saved

  ProjectFile() = default;
  /// If the file exists already, the project will replace it.
  explicit ProjectFile(const std::string& path);

  /// Reads the project from its file.
  std::vector<std::byte> Load();
  /// Saves the project. If another program, such as a second editor, has changed the file since it was read or written
  /// here, the project gets a new file next to it.
  void Save(std::span<const std::byte> state);

 private:
  std::size_t content_ = 0;    // a hash of what the file held when it was last read or written here
  bool isOwnVersion_ = false;  // the file holds an earlier version of the same work
};

/// Writes unsaved work to a new file, and returns its path: "folder_song_unsaved.state" in the home folder, or
/// otherwise "song_unsaved.state" next to the project or, if both disks are full, the first name in memory. If the
/// project was never saved, or if its name is very long, the file is "Unsaved.state" in the home folder or in memory.
/// `changed`: when the work was last changed.
std::string WriteUnsavedWork(const std::string& project, std::span<const std::byte> state, std::time_t changed);
/// Moves a file with unsaved work next to the project if possible, and returns its path. This can take forever if the
/// project is on a network that does not respond.
std::string MoveNextToProject(const std::string& project, const std::string& file);
constexpr char MemoryFolder[] = "/dev/shm/";

/// The times and paths of files with unsaved work, the latest first.
using UnsavedFiles = std::set<std::pair<std::time_t, std::string>, std::greater<>>;
/// Returns the files that earlier editors have left for a project.
UnsavedFiles FindUnsavedWork(const std::string& project);
/// Locks a file until the process ends or closes the handle that is returned. Returns nothing if another process has
/// the lock, or if the file cannot be read. Where a disk has no locks, every attempt succeeds.
std::optional<int> LockFile(const std::string& path);

}  // namespace meshlo::host
