#pragma once

#include <stdlib.h>

#include <filesystem>
#include <iterator>
#include <string>

#include "runtime/Text.h"

/// A new, empty folder, which is deleted with the object.
class TemporaryFolder {
 public:
  TemporaryFolder() {
    std::string name = (std::filesystem::temp_directory_path() / "meshlo-XXXXXX").string();
    path_ = ::mkdtemp(name.data());
  }
  ~TemporaryFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  const std::filesystem::path& Path() const { return path_; }
  meshlo::String File(meshlo::StringView name) const {
    return meshlo::ToUtf16(path_.string()) + u"/" + meshlo::String(name);
  }
  /// Returns the number of files and folders directly in this folder.
  std::size_t Count() const {
    return static_cast<std::size_t>(std::distance(std::filesystem::directory_iterator(path_), {}));
  }

 private:
  std::filesystem::path path_;
};
