// Moves files to the trash of the user's desktop. A trash has one folder for the deleted files, and another one for
// text files with their original paths. There is one trash in the home folder, and one on each other disk.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <filesystem>

#include "platform/Files.h"
#include "platform/ShellFolders.h"
#include "runtime/DiskName.h"
#include "runtime/Streams.h"

namespace fs = std::filesystem;

namespace meshlo {
namespace {

std::string EscapedPath(const std::string& path) {
  std::string escaped;
  for (const char byte : path) {
    const auto c = static_cast<unsigned char>(byte);
    const bool plain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                       std::string_view("/-_.~").find(byte) != std::string_view::npos;
    escaped += plain ? std::string(1, byte) : "%" + ToUtf8(IntToHex(c, 2));
  }
  return escaped;
}

/// Writes the text file about a deleted item, under a name that is still free. Returns that name, or an empty string if
/// this fails.
std::string WriteTrashInfo(const fs::path& trash, const fs::path& item, const std::string& origin) {
  char date[32];
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  std::strftime(date, sizeof date, "%Y-%m-%dT%H:%M:%S", ::localtime_r(&now, &local));
  const std::string note = "[Trash Info]\nPath=" + EscapedPath(origin) + "\nDeletionDate=" + date + "\n";
  for (int number = 1;; ++number) {
    const std::string name =
        item.stem().native() + (number > 1 ? "." + std::to_string(number) : "") + item.extension().native();
    const std::string file = trash / "info" / (name + ".trashinfo");
    const int handle = ::open(file.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (handle < 0 && errno == EEXIST) continue;
    if (handle < 0) return {};
    const bool written = ::write(handle, note.data(), note.size()) == static_cast<ssize_t>(note.size());
    ::close(handle);
    if (written) return name;
    ::unlink(file.c_str());
    return {};
  }
}

/// `mayCopy`: copies a file if it is on another disk.
bool MoveInto(const fs::path& trash, const fs::path& item, const std::string& origin, bool mayCopy = false) {
  std::error_code error;
  fs::create_directories(trash / "files", error);
  fs::create_directories(trash / "info", error);
  // Other users must not read the trash. FAT and some other file systems have no permissions and ignore this.
  ::fchmodat(AT_FDCWD, trash.c_str(), S_IRWXU, AT_SYMLINK_NOFOLLOW);
  const std::string name = WriteTrashInfo(trash, item, origin);
  if (name.empty()) return false;
  const fs::path target = trash / "files" / name;
  fs::rename(item, target, error);
  if (error == std::errc::cross_device_link && mayCopy) {
    // CopyFile would refuse if the trash has a file whose name differs only in letter case.
    if (fs::copy_file(item, target, error)) {
      WriteToDisk(target);
      WriteToDisk(trash / "files");
      fs::remove(item, error);
    }
    if (error && error != std::errc::file_exists) ::unlink(target.c_str());
  }
  if (error) ::unlink((trash / "info" / (name + ".trashinfo")).c_str());
  return !error;
}

/// Returns the mount point of the disk that contains the item.
fs::path TopFolder(const fs::path& item) {
  struct stat info {
  }, above{};
  fs::path top = item.parent_path();
  if (::stat(top.c_str(), &info) != 0) return {};
  while (top != top.parent_path() && ::stat(top.parent_path().c_str(), &above) == 0 && above.st_dev == info.st_dev)
    top = top.parent_path();
  return top;
}

/// Creates the folder of a trash if it does not exist. Returns false if the folder belongs to another user, who could
/// read the item there.
bool HasOwnFolder(const fs::path& trash, const fs::path& item) {
  ::mkdir(trash.c_str(), S_IRWXU);
  struct stat folder;
  if (::lstat(trash.c_str(), &folder) != 0 || !S_ISDIR(folder.st_mode)) return false;
  if (folder.st_uid == ::getuid()) return true;
  // On some file systems, such as FAT, all files belong to the same user.
  struct stat file;
  return ::lstat(item.c_str(), &file) == 0 && folder.st_uid == file.st_uid;
}

}  // namespace

bool MoveToTrash(StringView path) {
  std::error_code error;
  fs::path item = fs::absolute(DiskName(path), error).lexically_normal();
  if (!item.has_filename()) item = item.parent_path();
  if (!fs::exists(fs::symlink_status(item, error)) || item == item.root_path()) return false;

  const char* data = std::getenv("XDG_DATA_HOME");
  const fs::path home =
      data && *data ? fs::path(data) : fs::path(ToUtf8(GetShellFolder(UserProfileFolder))) / ".local/share";
  if (MoveInto(home / "Trash", item, item)) return true;
  const fs::path top = TopFolder(item);
  const fs::path own = top / (".Trash-" + std::to_string(::getuid()));
  // A trash in /dev/shm would be in memory, and lost when the user logs out.
  if (!top.empty() && top != "/dev/shm" && HasOwnFolder(own, item) && MoveInto(own, item, item.lexically_relative(top)))
    return true;
  return MoveInto(home / "Trash", item, item, true);  // The disk has no trash, and the user may not create one.
}

}  // namespace meshlo
