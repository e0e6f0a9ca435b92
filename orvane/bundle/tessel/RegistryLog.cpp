#include "bundle/tessel/RegistryLog.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <random>
#include <thread>
#include <vector>

#include "runtime/TemporaryFiles.h"

namespace fs = std::filesystem;

namespace {

// A line has the form "%08lx %016lx change": the checksum of the rest, the time in nanoseconds and the change.
constexpr std::size_t ChecksumLength = 9, TimeLength = 17;
// Marks the first change, which names the log. Compacting creates a log with a new name.
constexpr std::string_view NameMark = "log ";
constexpr off_t SmallestCompaction = 64 * 1024;
constexpr auto LockTimeout = std::chrono::milliseconds(500);

std::string LogPath() {
  const char* home = std::getenv("HOME");
  if (!home || !*home) {
    const passwd* user = ::getpwuid(::getuid());
    home = user && user->pw_dir ? user->pw_dir : "/tmp";
  }
  return std::string(home) + "/Library/Preferences/Corvalis/registry";
}

std::string CopyOf(const std::string& path) { return path + ".copy"; }

std::string ReadFrom(int file, off_t from) {
  struct stat info {};
  std::string text;
  if (file < 0 || ::fstat(file, &info) != 0 || info.st_size <= from) return text;
  text.resize(static_cast<std::size_t>(info.st_size - from));
  const ssize_t count = ::pread(file, text.data(), text.size(), from);
  text.resize(static_cast<std::size_t>(std::max<ssize_t>(count, 0)));
  return text;
}

std::string ReadAll(const std::string& path) {
  const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
  std::string text = ReadFrom(file, 0);
  if (file >= 0) ::close(file);
  return text;
}

bool WriteAll(int file, std::string_view text) {
  return ::write(file, text.data(), text.size()) == static_cast<ssize_t>(text.size());
}

/// Writes a new file next to `path`, which the caller then moves to its place. Returns an empty string on failure.
std::string WriteSibling(const std::string& path, std::string_view text) {
  const std::string folder = fs::path(path).parent_path(), prefix = fs::path(path).filename().string() + ".";
  meshlo::RemoveLeftovers(folder, prefix);
  const std::string sibling = folder + "/" + meshlo::TemporaryName(prefix);
  const int file = ::open(sibling.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
  if (file < 0) return {};
  const bool written = WriteAll(file, text) && ::fsync(file) == 0;
  ::close(file);
  if (written) return sibling;
  ::unlink(sibling.c_str());
  return {};
}

bool AppendTo(const std::string& path, std::string_view text) {
  const int file = ::open(path.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC);
  if (file < 0) return false;
  const bool written = WriteAll(file, text);
  ::close(file);
  return written;
}

std::string Checksum(std::string_view text) {
  char digits[ChecksumLength + 1];
  std::snprintf(digits, sizeof digits, "%08lx ",
                ::crc32(0, reinterpret_cast<const Bytef*>(text.data()), static_cast<uInt>(text.size())));
  return digits;
}

/// Returns a new line. The line feed comes first, to end a line that a crash has left incomplete.
std::string Line(std::uint64_t time, std::string_view change) {
  char digits[TimeLength + 1];
  std::snprintf(digits, sizeof digits, "%016lx ", static_cast<unsigned long>(time));
  const std::string text = digits + std::string(change);
  return "\n" + Checksum(text) + text;
}

std::uint64_t TimeOf(std::string_view line) {
  std::uint64_t time = 0;
  std::from_chars(line.data(), line.data() + line.size(), time, 16);
  return time;
}

std::string NewLogName(std::uint64_t time) {
  std::random_device random;
  return Line(time, std::string(NameMark) + std::to_string(random()) + std::to_string(random()));
}

/// Returns the line without its checksum, or an empty string if the line is damaged.
std::string_view Verified(std::string_view line) {
  if (line.size() <= ChecksumLength + TimeLength) return {};
  const std::string_view text = line.substr(ChecksumLength);
  return line.starts_with(Checksum(text)) ? text : std::string_view();
}

/// Returns the undamaged lines of a log without their checksums.
std::vector<std::string_view> UndamagedLines(std::string_view text, bool& damaged) {
  std::vector<std::string_view> lines;
  while (!text.empty()) {
    const std::size_t end = std::min(text.size(), text.find('\n'));
    if (const std::string_view line = Verified(text.substr(0, end)); !line.empty())
      lines.push_back(line);
    else if (end > 0)
      damaged = true;
    text.remove_prefix(std::min(text.size(), end + 1));
  }
  return lines;
}

/// Returns the first line, which contains the time and name of the log. Logs are compared by it to find the newer one.
/// Empty if this line is lost.
std::string_view HeaderOf(const std::vector<std::string_view>& lines) {
  const bool named = !lines.empty() && lines.front().substr(TimeLength).starts_with(NameMark);
  return named ? lines.front() : std::string_view();
}

}  // namespace

void RegistryLog::Close() {
  if (file_ >= 0) ::close(file_);
  file_ = -1;
}

bool RegistryLog::IsCurrentFile() const {
  struct stat opened {
  }, named{};
  return file_ >= 0 && ::fstat(file_, &opened) == 0 && ::stat(path_.c_str(), &named) == 0 &&
         opened.st_ino == named.st_ino && opened.st_dev == named.st_dev;
}

bool RegistryLog::Open() {
  path_ = LogPath();
  std::error_code error;
  fs::create_directories(fs::path(path_).parent_path(), error);
  const auto open = [this](int access) { return (file_ = ::open(path_.c_str(), access | O_CLOEXEC)) >= 0; };
  // A missing file is not opened a second time for reading only: another process may have created it since, and this
  // process could then not write to it.
  if (open(O_RDWR | O_APPEND) || (errno != ENOENT && open(O_RDONLY))) return true;
  std::string text = ReadAll(CopyOf(path_));
  if (text.empty()) text = NewLogName(NextTime());
  // Another process may do the same at this moment. Unlike a rename, a link does not replace its file.
  if (const std::string sibling = WriteSibling(path_, text); !sibling.empty()) {
    (void)!::link(sibling.c_str(), path_.c_str());
    ::unlink(sibling.c_str());
  }
  return open(O_RDWR | O_APPEND);
}

std::uint64_t RegistryLog::NextTime() {
  const auto now = static_cast<std::uint64_t>(std::chrono::system_clock::now().time_since_epoch().count());
  return newest_ = std::max(now, newest_ + 1);
}

void RegistryLog::Replay(std::string_view line) {
  newest_ = std::max(newest_, TimeOf(line));
  const std::string_view change = line.substr(TimeLength);
  if (!change.starts_with(NameMark)) owner_.Replay(change);
}

/// Returns whether the lock was taken, without waiting. On a disk without support for locks this always succeeds.
bool RegistryLog::TryLock(int mode) const {
  return ::flock(file_, mode | LOCK_NB) == 0 || (errno != EWOULDBLOCK && errno != EINTR);
}

bool RegistryLog::Lock(int mode) const {
  const auto end = std::chrono::steady_clock::now() + LockTimeout;
  while (!TryLock(mode)) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

void RegistryLog::Refresh() {
  struct stat info {};
  if (path_ != LogPath() || !IsCurrentFile() || ::fstat(file_, &info) != 0 || info.st_size < read_) return Load();
  if (info.st_size > read_) ReplayNew();
}

void RegistryLog::ReplayNew(std::string* renewed) {
  const std::string added = ReadFrom(file_, read_);
  for (std::string_view text = added; !text.empty();) {
    const std::size_t end = std::min(text.size(), text.find('\n', 1));
    const std::string_view line = Verified(text.substr(1, end - 1));
    // The last line may still be incomplete. It is read again next time.
    if (line.empty() && end == text.size()) return;
    if (!line.empty()) Replay(line);
    if (!line.empty() && renewed) *renewed += Line(NextTime(), line.substr(TimeLength));
    text.remove_prefix(end);
    read_ += static_cast<off_t>(end);
  }
}

void RegistryLog::Load() {
  Close();
  owner_.Reset();
  read_ = 0;
  if (!Open()) return;
  // With the lock, no other process has written to only one of the files, so any difference is damage. Without the lock
  // the files can still be read.
  const bool locked = TryLock(LOCK_EX);
  const std::string copy = ReadAll(CopyOf(path_)), text = ReadFrom(file_, 0);
  bool damaged = false;
  std::vector<std::string_view> lines = UndamagedLines(text, damaged);
  if (text != copy) {
    const std::vector<std::string_view> copied = UndamagedLines(copy, damaged);
    // If a crash came between the two renames in Compact, the copy belongs to a newer log. An older copy is ignored.
    if (HeaderOf(lines) <= HeaderOf(copied)) {
      const std::size_t own = lines.size();
      lines.insert(lines.end(), copied.begin(), copied.end());
      std::ranges::stable_sort(lines, {}, [](std::string_view line) { return line.substr(0, TimeLength); });
      lines.erase(std::unique(lines.begin(), lines.end()), lines.end());
      damaged |= lines.size() != own;
    }
    damaged |= lines.size() != copied.size();
  }
  for (const std::string_view line : lines) Replay(line);
  const std::size_t last = std::min(text.size(), text.rfind('\n'));
  const bool whole = last < text.size() && !Verified(std::string_view(text).substr(last + 1)).empty();
  read_ = static_cast<off_t>(whole ? text.size() : last);
  compactAbove_ = SmallestCompaction;
  if (read_ > SmallestCompaction) compactAbove_ = std::max(SmallestCompaction, std::ssize(MakeSnapshot()) * 2);
  if (locked) ::flock(file_, LOCK_UN);
  if (damaged && locked) Compact();
}

meshlo::RegistryStatus RegistryLog::Append(std::string_view change) {
  for (Refresh(); file_ >= 0; Refresh()) {
    // A shared lock is enough: it only keeps other processes from replacing the files.
    if (!Lock(LOCK_SH)) return meshlo::RegistryLocked;
    if (!IsCurrentFile()) continue;
    // The time is taken under the lock, so that the line is newer than a snapshot that it had to wait for.
    const std::string line = Line(NextTime(), change);
    const bool written = WriteAll(file_, line);
    if (written) AppendTo(CopyOf(path_), line);
    ::flock(file_, LOCK_UN);
    Refresh();
    if (read_ > compactAbove_) Compact();
    return written ? meshlo::RegistrySuccess : meshlo::RegistryWriteFault;
  }
  return meshlo::RegistryAccessDenied;
}

bool RegistryLog::Flush() {
  Refresh();
  return file_ >= 0 && ::fsync(file_) == 0;
}

std::string RegistryLog::MakeSnapshot() {
  std::string text = NewLogName(NextTime());
  owner_.Snapshot([&](std::string_view change) { text += Line(NextTime(), change); });
  return text;
}

/// Writing the new files can take seconds, and other processes continue to append to the old ones. They have to wait
/// only while their latest changes are added to the new files and these replace the old ones.
void RegistryLog::Compact() {
  if (!IsCurrentFile()) return;
  compactAbove_ = read_ * 2;  // prevents another attempt soon after a failure
  const std::string text = MakeSnapshot();
  const std::string copy = WriteSibling(CopyOf(path_), text), log = WriteSibling(path_, text);
  if (!copy.empty() && !log.empty() && Lock(LOCK_EX)) {
    if (IsCurrentFile()) {
      std::string meanwhile;
      ReplayNew(&meanwhile);
      // The copy is replaced first: as soon as the new log is in place, other processes write to both files.
      if (AppendTo(copy, meanwhile) && AppendTo(log, meanwhile) && !::rename(copy.c_str(), CopyOf(path_).c_str()))
        ::rename(log.c_str(), path_.c_str());
    }
    ::flock(file_, LOCK_UN);
  }
  for (const std::string& left : {copy, log}) ::unlink(left.c_str());
}
