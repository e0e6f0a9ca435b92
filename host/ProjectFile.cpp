#include "host/ProjectFile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <iostream>
#include <string_view>

#include "host/Files.h"
#include "platform/Files.h"
#include "runtime/Streams.h"

namespace meshlo::host {
namespace {

std::size_t Fingerprint(std::span<const std::byte> bytes) {
  return std::hash<std::string_view>()({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

std::size_t FingerprintOf(const std::string& path) {
  return HoldsData(path) ? Fingerprint(ReadFile(ToUtf16(path))) : 0;
}

/// Held from the look at a file until it is replaced: programs that end together would choose one name.
class FolderLock {
 public:
  explicit FolderLock(const std::string& file)
      : folder_(::open((std::filesystem::path(file).parent_path() / ".").c_str(), O_RDONLY | O_CLOEXEC)) {
    ::flock(folder_, LOCK_EX);  // not every file system can
  }
  ~FolderLock() { ::close(folder_); }
  FolderLock(const FolderLock&) = delete;
  FolderLock& operator=(const FolderLock&) = delete;

 private:
  const int folder_;
};

}  // namespace

ProjectFile::ProjectFile(const std::string& path) : Path(path), Content(FingerprintOf(path)) {}

void ProjectFile::Write(std::span<const std::byte> state) {
  const FolderLock lock(Path);
  const std::size_t found = FingerprintOf(Path), content = Fingerprint(state);
  if (found != content) {  // else the editor wrote it, and could not tell
    const bool isOthers = found != 0 && found != Content;
    const std::string path = isOthers ? ToUtf8(MakeUniqueFileName(ToUtf16(Path))) : Path;
    ReplaceFile(ToUtf16(path), state, NameMatch::Exact);
    Path = path;
  }
  Content = content;
}

void ProjectFile::Keep(std::span<const std::byte> state) {
  if (!Path.empty()) {
    try {
      return Write(state);
    } catch (const Exception& error) {
      std::cerr << error.what() << std::endl;
    }
  }
  const char* const home = std::getenv("HOME");
  Path = std::string(home ? home : "") + "/Unsaved.state";
  Content = 0;
  Write(state);
}

}  // namespace meshlo::host
