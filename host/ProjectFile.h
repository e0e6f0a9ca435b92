#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <vector>

namespace meshlo::host {

/// The file of a project, which changes only when the user saves, and the file for its unsaved work.
struct ProjectFile {
  std::string Path;     // empty: the project was never saved
  std::string Unsaved;  // the unsaved work that was opened or written; empty: none

  ProjectFile() = default;
  /// A file that exists already will be replaced.
  explicit ProjectFile(const std::string& path, const std::string& unsaved = {});

  /// Saves the project and discards the unsaved work. If another program, such as a second editor, has changed the
  /// file since it was read or written here, the project gets a new file next to it.
  void Save(std::span<const std::byte> state);
  /// Writes the unsaved work. A new file is called "song_unsaved.state" and is next to the project. If there is no
  /// project file, or its folder is not writable, the name is "Unsaved.state" in the home folder.
  void KeepUnsaved(std::span<const std::byte> state);
  /// Moves the unsaved work to the trash.
  void DiscardUnsaved();
  /// Returns the files with unsaved work that earlier editors have left, the latest first.
  std::vector<std::string> FindUnsaved() const;

 private:
  std::size_t content_ = 0;  // a hash of what the file held when it was last read or written here
};

}  // namespace meshlo::host
