#pragma once

#include <cstddef>
#include <span>
#include <string>

namespace meshlo::host {

/// The file in which a project is kept.
struct ProjectFile {
  std::string Path;         // empty: it has none
  std::size_t Content = 0;  // by which one is known from another: what it held as it was read or written last

  ProjectFile() = default;
  /// Whatever that file holds now is to be replaced.
  explicit ProjectFile(const std::string& path);

  /// Others may have written to it meanwhile, as a second editor does: then this becomes a new file beside that one.
  void Write(std::span<const std::byte> state);
  /// When nobody can be asked: what has no file that can be written gets one in the user's folder.
  void Keep(std::span<const std::byte> state);
};

}  // namespace meshlo::host
