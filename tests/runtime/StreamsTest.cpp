/*
 * Checks the streams and above all ReplaceFile, which must not lose the old content when it fails,
 * keeps permissions and cleans up after itself. The program defines fsync(), statfs() and rename()
 * itself, so calls from the tested code arrive here first; RTLD_NEXT then finds the real functions
 * in the C library. Two globals steer them: writeToDisk takes the place of fsync(), and
 * TestDisk::Current changes the disk type and the outcome of rename(). Both are shared by the
 * whole process, so a test sets them for one scope.
 */
#include "runtime/Streams.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>

#include "runtime/Scope.h"
#include "runtime/TemporaryFiles.h"
#include "support/TemporaryFolder.h"

using namespace meshlo;

namespace {

/// While an object exists, all files seem to be on a disk of this type. With SMB2_SUPER_MAGIC, rename() acts like
/// Linux 6.1 on a Windows share.
struct TestDisk {
  // Only one object may exist at a time, as the destructor sets Current to null instead of
  // restoring an earlier one.
  TestDisk(unsigned type, bool isOpen, int refused) : Type(type), IsOpen(isOpen), Refused(refused) { Current = this; }
  ~TestDisk() { Current = nullptr; }

  const unsigned Type;
  const bool IsOpen;  // another program has each file open that would be replaced
  const int Refused;  // which call of rename() fails, counted from 1, or 0 for none
  int Renamed = 0;    // calls of rename()
  static inline TestDisk* Current = nullptr;
};

/// Replaces fsync() if it is set. Receives a link to the file or folder, and returns the result.
std::function<int(const std::filesystem::path& link)> writeToDisk;

}  // namespace

int fsync(int file) {
  if (writeToDisk) return writeToDisk("/proc/self/fd/" + std::to_string(file));
  return reinterpret_cast<decltype(&::fsync)>(::dlsym(RTLD_NEXT, "fsync"))(file);
}

int statfs(const char* path, struct statfs* info) noexcept {
  const int result = reinterpret_cast<decltype(&::statfs)>(::dlsym(RTLD_NEXT, "statfs"))(path, info);
  if (TestDisk::Current) info->f_type = TestDisk::Current->Type;
  return result;
}

int rename(const char* from, const char* to) noexcept {
  if (TestDisk* const disk = TestDisk::Current) {
    // Counts each call, refused or not. A refused call leaves the old file alone, because the
    // condition below stops before unlink(). If nothing has the new name, unlink() fails and the
    // real rename() goes ahead.
    const bool isRefused = ++disk->Renamed == disk->Refused;
    // The kernel deletes the old file, but its name becomes free only after the other program has closed it.
    if (isRefused || (disk->IsOpen && ::unlink(to) == 0)) {
      errno = EACCES;
      return -1;
    }
  }
  return reinterpret_cast<decltype(&::rename)>(::dlsym(RTLD_NEXT, "rename"))(from, to);
}

TEST(Streams, OnlyReadAcceptsMissingBytes) {
  TMemoryStream stream;
  stream.Put<std::uint32_t>(0x01020304);
  stream.SetPosition(2);
  std::uint32_t value = 0;
  EXPECT_EQ(stream.Read(&value, 4), 2);
  // The value is stored in little-endian order as 04 03 02 01, so position 2 leaves 02 01, which
  // make 0x0102. The two bytes not read keep the 0 from above.
  EXPECT_EQ(value, 0x0102u);
  stream.SetPosition(2);
  EXPECT_THROW(stream.Get<std::uint32_t>(), EReadError);
}

TEST(Streams, FillGapsWithZeros) {
  TMemoryStream stream;
  stream.SetPosition(3);
  stream.Put<std::uint8_t>(7);
  ASSERT_EQ(stream.Size(), 4);
  EXPECT_EQ(stream.Bytes()[0], std::byte{0});
  EXPECT_EQ(stream.Bytes()[3], std::byte{7});
}

TEST(Streams, ReportWhichFileCannotBeWrittenAndWhy) {
  try {
    ReplaceFile(u"/dev/full", std::vector<std::byte>(1));
    FAIL();
  } catch (const EWriteError& error) {
    EXPECT_EQ(error.Message(), u"Cannot write file \"/dev/full\". No space left on device");
  }
}

TEST(Streams, FailToWriteToAClosedPipe) {
  const TemporaryFolder folder;
  const String pipe = folder.File(u"pipe");
  ASSERT_EQ(::mkfifo(ToUtf8(pipe).c_str(), 0600), 0);
  // O_NONBLOCK opens the pipe without waiting for a writer. With a reader present, ReplaceFile can
  // open it too; the callback then closes the reader, so the write fails with EPIPE.
  const int reader = ::open(ToUtf8(pipe).c_str(), O_RDONLY | O_NONBLOCK);
  // The signal would otherwise end the process before the write could report its error.
  const auto old = std::signal(SIGPIPE, SIG_IGN);
  const auto write = [&](TFileStream& file) {
    ::close(reader);
    file.Put<std::uint8_t>(1);
  };
  EXPECT_THROW(ReplaceFile(pipe, write), EWriteError);
  std::signal(SIGPIPE, old);
}

TEST(Streams, RefuseToReadPipes) {
  const TemporaryFolder folder;
  ASSERT_EQ(::mkfifo(ToUtf8(folder.File(u"pipe")).c_str(), 0600), 0);
  // Nothing writes to the pipe, so a plain blocking open would wait here forever.
  EXPECT_THROW(ReadFile(folder.File(u"pipe")), EFileOpenError);
}

TEST(Streams, KeepPrivateFilesPrivateWhileReplacingThem) {
  const TemporaryFolder folder;
  const String path = folder.File(u"state");
  const auto modeOf = [](const TFileStream& file) {
    struct stat info {};
    ::fstat(file.Handle(), &info);
    return info.st_mode & 0777;
  };
  const mode_t old = ::umask(022);
  // With no old file, the usual rights apply: 0666 without the 022 of the mask is 0644.
  ReplaceFile(path, [&](TFileStream& file) { EXPECT_EQ(modeOf(file), 0644u); });
  ::chmod(ToUtf8(path).c_str(), 0640);
  // While it is being written, the new file is open to its owner alone; the old file's 0640 is
  // back once it has been replaced.
  ReplaceFile(path, [&](TFileStream& file) { EXPECT_EQ(modeOf(file), 0600u); });
  EXPECT_EQ(modeOf(TFileStream(path, FileMode::Read)), 0640u);
  ::umask(old);
}

/// Other users who share the folder would otherwise lose access.
TEST(Streams, ReplaceFileKeepsOwnerAndAttributes) {
  if (::geteuid() != 0) GTEST_SKIP() << "needs an administrator";
  const TemporaryFolder folder;
  const String path = folder.File(u"state");
  const std::string name = ToUtf8(path);
  ReplaceFile(path, std::vector<std::byte>(1));
  ASSERT_EQ(::chown(name.c_str(), 1234, 2345), 0);
  ASSERT_EQ(::chmod(name.c_str(), 0664), 0);
  // Not all file systems take user attributes; without them getxattr() must fail below. With a
  // size of 0 it returns the length of the value, 4 for "mine".
  const bool hasAttributes = ::setxattr(name.c_str(), "user.note", "mine", 4, 0) == 0;
  ReplaceFile(path, std::vector<std::byte>(2));
  struct stat info {};
  ASSERT_EQ(::stat(name.c_str(), &info), 0);
  EXPECT_EQ(info.st_uid, 1234u);
  EXPECT_EQ(info.st_gid, 2345u);
  EXPECT_EQ(info.st_mode & 07777, 0664u);
  EXPECT_EQ(::getxattr(name.c_str(), "user.note", nullptr, 0), hasAttributes ? 4 : -1);
}

TEST(Streams, ReplaceFileRemovesLeftoversOfEndedProcesses) {
  const TemporaryFolder folder;
  const std::string running = TemporaryName(".replace-"), process = "-" + std::to_string(::getpid()) + "-";
  const auto with = [&](const std::string& part, const std::string& other) {
    return std::string(running).replace(running.find(part), part.size(), other);
  };
  // 99999999 lies above the highest process ID Linux can give, 4194304, so no such process runs.
  // ended differs from running in that number alone and goes at once. With another middle part,
  // the fresh elsewhere stays and old, aged 25 hours, goes. own is just as old but stays, and so
  // does inside, which is a folder.
  const std::string ended = with(process, "-99999999-"), elsewhere = ".replace-0a.1-99999999-0.tmp",
                    old = ".replace-0a.1-99999999-1.tmp", own = ".replace-notes-99999999-0.tmp",
                    inside = with(process, "-99999998-");
  for (const std::string& name : {running, ended, elsewhere, old, own}) std::ofstream(folder.Path() / name) << "half";
  std::filesystem::create_directory(folder.Path() / inside);
  const auto now = std::filesystem::file_time_type::clock::now();
  for (const std::string& name : {old, own}) {
    std::filesystem::last_write_time(folder.Path() / name, now - std::chrono::hours(25));
  }
  ReplaceFile(folder.File(u"state"), std::vector<std::byte>(1));
  for (const std::string& name : {ended, old}) EXPECT_FALSE(std::filesystem::exists(folder.Path() / name)) << name;
  for (const std::string& name : {running, elsewhere, own, inside}) {
    EXPECT_TRUE(std::filesystem::exists(folder.Path() / name)) << name;
  }
}

TEST(Streams, ReplaceFileLeavesNoTemporaryFile) {
  TemporaryFolder folder;
  // A temporary name made by adding to this one would be too long for the file system.
  const String path = folder.File(String(255, u'n'));  // the longest name there is
  const std::byte old[] = {std::byte{1}};
  ReplaceFile(path, old);
  EXPECT_EQ(ReadFile(path).size(), 1u);
  EXPECT_EQ(folder.Count(), 1u);
  try {
    ReplaceFile(folder.File(u"missing/state"), old);
    ADD_FAILURE();
  } catch (const EFileCreateError& error) {
    EXPECT_NE(error.Message().find(u"missing/state\""), String::npos);
  }
  EXPECT_THROW(ReadFile(folder.File(u"missing")), EFileNotFound);

  const std::filesystem::path similar = folder.Path() / "Songs";
  std::filesystem::create_directory(similar);
  // Songs differs in case alone, and with NameMatch::Exact it must not be taken for the missing
  // folder.
  EXPECT_THROW(ReplaceFile(folder.File(u"songs/state"), old, NameMatch::Exact), EFileCreateError);
  EXPECT_TRUE(std::filesystem::is_empty(similar));
}

TEST(Streams, ReplaceFileSurvivesAPowerCut) {
  const TemporaryFolder folder;
  const String path = folder.File(u"state");
  std::string written;
  const During recording(writeToDisk, [&](const std::filesystem::path& link) {
    std::error_code error;
    const bool isFolder = std::filesystem::equivalent(link, folder.Path());
    // During the first replacement path does not exist yet; with error passed, the comparison then
    // gives false instead of throwing.
    written += isFolder ? "folder " : std::filesystem::equivalent(link, ToUtf8(path), error) ? "file " : "data ";
    return isFolder ? -1 : 0;  // not all disks support this for folders
  });
  for (const std::size_t size : {1, 2}) ReplaceFile(path, std::vector<std::byte>(size));
  // The content is synced before the rename, while path is still another file or none; the file
  // and its folder follow after it. ReplaceFile goes on although the folder's sync returns -1.
  EXPECT_EQ(written, "data file folder data file folder ");
}

TEST(Streams, ReplaceFileNeverLosesTheOldFileOnAWindowsShare) {
  // On the share, the first rename() moves the old file away and the second moves the new one in.
  // If the second is refused, the old file comes back, 1 byte long; if the first is, the new file
  // still gets the name, with 2 bytes. On EXT4 refusing call 2 has no effect, as there is just one
  // call.
  const struct {
    const char* Name;
    unsigned Disk;
    bool IsOpen;
    int Refused;
    std::size_t Size;  // of the file afterwards
  } cases[] = {{"open in another program", SMB2_SUPER_MAGIC, true, 0, 2},
               {"the new file cannot be renamed", SMB2_SUPER_MAGIC, true, 2, 1},
               {"the old file cannot be renamed", SMB2_SUPER_MAGIC, false, 1, 2},
               {"other disks need a single call", EXT4_SUPER_MAGIC, false, 2, 2}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.Name);
    const TemporaryFolder folder;
    const String path = folder.File(String(255, u'n'));
    ReplaceFile(path, std::vector<std::byte>(1));
    String message;
    try {
      const TestDisk disk(each.Disk, each.IsOpen, each.Refused);
      ReplaceFile(path, std::vector<std::byte>(2));
    } catch (const EFileCreateError& error) {
      message = error.Message();
    }
    EXPECT_EQ(message, each.Size == 2 ? u"" : u"Cannot create file \"" + path + u"\". Permission denied");
    ASSERT_TRUE(std::filesystem::exists(ToUtf8(path)));
    EXPECT_EQ(ReadFile(path).size(), each.Size);
    EXPECT_EQ(folder.Count(), 1u);
  }
  const TemporaryFolder folder;
  std::filesystem::create_directory(folder.Path() / "songs");
  // An empty old file is replaced directly, unlike the filled ones above, which are moved away
  // first.
  ReplaceFile(folder.File(u"reserved"), {});
  const TestDisk disk(SMB2_SUPER_MAGIC, false, 0);
  ReplaceFile(folder.File(u"reserved"), std::vector<std::byte>(1));
  EXPECT_EQ(disk.Renamed, 1);  // The name is never free.
  // A folder must not be moved away as an old file would be.
  EXPECT_THROW(ReplaceFile(folder.File(u"songs"), std::vector<std::byte>(1)), EFileCreateError);
  EXPECT_TRUE(std::filesystem::is_directory(folder.Path() / "songs"));
}

TEST(ByteReader, NeverReadsPastTheEnd) {
  const std::byte bytes[6] = {std::byte{1}, {}, {}, {}, std::byte{2}, {}};
  ByteReader reader(bytes);
  EXPECT_EQ(reader.Get<std::uint32_t>(), 1u);
  // Two bytes are left, room for one item of 2 bytes but not for 0xFFFFFFFF. The failure lasts:
  // the next Get gives 0 although 02 00 was unread, and the reader stands at the end.
  EXPECT_EQ(reader.BoundedCount(0xFFFFFFFF, 2), 0u);
  EXPECT_TRUE(reader.Failed());
  EXPECT_EQ(reader.Get<std::uint32_t>(), 0u);
  EXPECT_TRUE(reader.AtEnd());
}
