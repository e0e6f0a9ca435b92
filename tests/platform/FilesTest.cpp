/*
 * Exercises the file functions on a real disk: path splitting, look-up without regard to letter
 * case, copying, deleting, searching, listing and the trash. Most tests build a small tree in a
 * temporary folder, call one function and read the result back through the helpers Write and Read.
 * Where the letter case or a link matters, they use std::filesystem directly, because the tested
 * functions would find a differently spelled name too. Two pieces of state reach beyond a single
 * test: the flag that makes fchmod fail, and the environment variable that moves the trash.
 */
#include "platform/Files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "platform/StringList.h"
#include "runtime/Streams.h"
#include "runtime/TemporaryFiles.h"
#include "support/HomeFolder.h"
#include "support/PrivateMounts.h"

using namespace meshlo;
using testing::ElementsAre;

namespace {

void Write(const String& path, std::string_view text = "x") { ReplaceFile(path, std::as_bytes(std::span(text))); }

std::string Read(const String& path) {
  const auto bytes = ReadFile(path);
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

bool refusesPermissions = false;  // as some disks do

}  // namespace

// Defined in the test program, this takes the place of the C library's fchmod, so a test can
// imitate a disk that refuses to change permissions. It makes the system call directly, since
// calling fchmod by name would lead back here.
__attribute__((visibility("default"))) int fchmod(int file, mode_t mode) noexcept {
  if (refusesPermissions) errno = EPERM;
  return refusesPermissions ? -1 : static_cast<int>(::syscall(SYS_fchmod, file, mode));
}

TEST(FileNames, SplitsPaths) {
  EXPECT_EQ(WideExtractFileExt(u"dir.old/file"), u"");
  EXPECT_EQ(WideExtractFileExt(u"a/b.txt"), u".txt");
  EXPECT_EQ(WideExtractFileExt(u"name."), u".");
  EXPECT_EQ(WideChangeFileExt(u"a.b/c", u".x"), u"a.b/c.x");
  // A leading dot starts the extension, so the whole of ".hidden" is replaced.
  EXPECT_EQ(WideChangeFileExt(u".hidden", u".x"), u".x");
  EXPECT_EQ(ExtractFilePath(u"/a/b.c"), u"/a/");
  EXPECT_EQ(ExtractFileNameNoExt(u"/a/b.c"), u"b");
}

TEST(FileNames, MakesNamesValidOnAllSystems) {
  EXPECT_EQ(ValidateFileName(u"a/b:c"), u"a_b_c");
  for (const StringView name : {u"com3", u"..", u"."}) EXPECT_EQ(ValidateFileName(name, u"no"), u"no");
  // The 300 letters take 600 bytes in UTF-8. The name is cut to 127 whole letters, or 254 bytes,
  // the most that fits into the 255 bytes usual for a Linux file name.
  EXPECT_EQ(ToUtf8(ValidateFileName(String(300, u'é'))).size(), 254u);
}

TEST(Files, IgnoresLetterCaseButPrefersExactNames) {
  const TemporaryFolder folder;
  std::filesystem::create_directory(folder.Path() / "Presets");
  Write(folder.File(u"Presets/Lead.ovs"), "one");
  EXPECT_EQ(Read(folder.File(u"PRESETS/lead.OVS")), "one");
  EXPECT_TRUE(DirectoryExists(folder.File(u"presets/")));

  // Writing to the path in another letter case replaces the file, and does not create a second one.
  Write(folder.File(u"presets/LEAD.ovs"), "two");
  EXPECT_EQ(Read(folder.File(u"Presets/Lead.ovs")), "two");

  // From here on two names differ only in letter case. The write must reach the exact match and
  // leave "two" in the other file.
  std::filesystem::copy(folder.Path() / "Presets/Lead.ovs", folder.Path() / "Presets/lead.ovs");
  Write(folder.File(u"Presets/lead.ovs"), "three");
  EXPECT_EQ(Read(folder.File(u"Presets/Lead.ovs")), "two");
}

TEST(Files, RecognizesPathsThatDependOnTheProcess) {
  const TemporaryFolder folder;
  std::filesystem::create_symlink("/proc/self", folder.Path() / "process");
  Write(folder.File(u"helper.so"));
  // A relative path depends on the current folder, and /proc/self on the process that opens it.
  // Such a path must be recognized despite doubled slashes, other letter case, dots or links.
  // /dev/fd is a link to /proc/self/fd, so "/dev/fd/../cwd" leads to /proc/self/cwd, although
  // removing ".." from the text alone would give /dev/cwd. A file need not exist for its path to
  // be unambiguous.
  const std::pair<String, bool> paths[] = {{u"helper.so", false},
                                           {folder.File(u"helper.so"), true},
                                           {folder.File(u"missing/../helper.so"), true},
                                           {folder.File(u"missing.so"), true},
                                           {u"/proc/self/cwd/helper.so", false},
                                           {u"//PROC/./Self/cwd/helper.so", false},
                                           {u"/usr/../proc/self/cwd/helper.so", false},
                                           {u"/dev/fd/../cwd/helper.so", false},
                                           {folder.File(u"process/cwd/helper.so"), false}};
  for (const auto& [path, expected] : paths) EXPECT_EQ(IsUnambiguousPath(path), expected) << ToUtf8(path);
}

TEST(Files, MakesUniqueNamesByNumber) {
  const TemporaryFolder folder;
  for (const StringView name : {u"take.wav", u"take_7.wav", u"take_.wav"}) Write(folder.File(name));
  EXPECT_EQ(MakeUniqueFileName(folder.File(u"free.wav")), folder.File(u"free.wav"));
  // A taken name without a number continues with 2, and "take_7" counts on to 8. An underscore
  // without digits gets 1.
  EXPECT_EQ(MakeUniqueFileName(folder.File(u"take.wav")), folder.File(u"take_2.wav"));
  EXPECT_EQ(MakeUniqueFileName(folder.File(u"take_7.wav")), folder.File(u"take_8.wav"));
  EXPECT_EQ(MakeUniqueFileName(folder.File(u"take_.wav")), folder.File(u"take_1.wav"));
}

TEST(Files, DeletesTreesWithoutFollowingLinks) {
  const TemporaryFolder folder;
  std::filesystem::create_directories(folder.Path() / "tree/sub");
  std::filesystem::create_directory(folder.Path() / "kept");
  Write(folder.File(u"kept/file"));
  Write(folder.File(u"tree/sub/file"));
  std::filesystem::create_directory_symlink(folder.Path() / "kept", folder.Path() / "tree/link");
  std::filesystem::create_directory_symlink(folder.Path() / "kept", folder.Path() / "link");

  DeleteFolderTree(folder.File(u"tree/"));
  // With a slash at its end, the system takes the path for the link's target. The link itself must
  // go, and the file in "kept" must stay.
  DeleteFolderTree(folder.File(u"link/"));
  DeleteFolderTree(u"");
  EXPECT_FALSE(DirectoryExists(folder.File(u"tree")));
  EXPECT_FALSE(DirectoryExists(folder.File(u"link")));
  EXPECT_TRUE(FileExistsNotDir(folder.File(u"kept/file")));
}

TEST(Files, MergesCopiedFoldersAndReportsFailures) {
  const TemporaryFolder folder;
  Write(folder.File(u"a"), "a");
  Write(folder.File(u"b"), "b");
  // With true as the last argument, an existing target makes the copy fail and keeps its contents;
  // with false it is overwritten.
  EXPECT_FALSE(CopyFile(folder.File(u"a"), folder.File(u"b"), true));
  EXPECT_FALSE(CopyFile(folder.File(u"missing"), folder.File(u"c"), false));
  EXPECT_EQ(Read(folder.File(u"b")), "b");
  EXPECT_TRUE(CopyFile(folder.File(u"a"), folder.File(u"b"), false));
  EXPECT_EQ(Read(folder.File(u"b")), "a");

  std::filesystem::create_directories(folder.Path() / "from/sub");
  std::filesystem::create_directories(folder.Path() / "to/sub");
  Write(folder.File(u"from/sub/new"), "new");
  Write(folder.File(u"from/old"), "changed");
  Write(folder.File(u"to/old"), "old");
  EXPECT_TRUE(CopyFolder(folder.File(u"from/"), folder.File(u"to/")));
  // Merging adds what is missing but keeps files that the target already has, and still counts as
  // success.
  EXPECT_EQ(Read(folder.File(u"to/old")), "old");
  EXPECT_EQ(Read(folder.File(u"to/sub/new")), "new");
  // A folder copied into itself could grow without end, so the call must fail before it creates
  // the target.
  EXPECT_FALSE(CopyFolder(folder.File(u"from"), folder.File(u"from/sub/inside")));
  EXPECT_FALSE(DirectoryExists(folder.File(u"from/sub/inside")));

  Write(folder.File(u"from/place"), "a file here, a folder there");
  Write(folder.File(u"from/sub/newer"), "newer");
  std::filesystem::create_directory(folder.Path() / "to/place");
  // The file "place" cannot replace a folder of that name, so the result is false. The other
  // entries are copied all the same.
  EXPECT_FALSE(CopyFolder(folder.File(u"from"), folder.File(u"to")));
  EXPECT_EQ(Read(folder.File(u"to/sub/newer")), "newer");
}

TEST(Files, MakesWritableCopiesOfProtectedFiles) {
  const TemporaryFolder folder;
  std::filesystem::create_directory(folder.Path() / "from");
  Write(folder.File(u"from/file"), "text");
  ::chmod(ToUtf8(folder.File(u"from/file")).c_str(), 0440);
  ::chmod(ToUtf8(folder.File(u"from")).c_str(), 0500);
  // The source file is read-only and its folder is closed to writing. Copies must be writable by
  // their owner whether or not fchmod works, and the folder's copy must accept a second file.
  for (const bool mayChange : {true, false}) {
    refusesPermissions = !mayChange;
    const String copy = folder.File(mayChange ? u"copy" : u"other");
    EXPECT_TRUE(CopyFolder(folder.File(u"from"), copy));
    EXPECT_TRUE(CopyFile(folder.File(u"from/file"), copy + u"/second", true));
    EXPECT_EQ(Read(copy + u"/file"), "text");
    EXPECT_EQ(Read(copy + u"/second"), "text");
    struct stat info {};
    // "/file" comes last because the check after the loop uses the mode left in info. Its source
    // has mode 0440, so the copy may grant nothing to other users.
    for (const StringView name : {u"", u"/second", u"/file"}) {
      ::stat(ToUtf8(copy + String(name)).c_str(), &info);
      EXPECT_TRUE(info.st_mode & S_IWUSR) << ToUtf8(name);
    }
    EXPECT_FALSE(info.st_mode & S_IRWXO) << "private files stay private";
  }
  // The flag is shared by the whole program and would disturb later tests.
  refusesPermissions = false;
  ::chmod(ToUtf8(folder.File(u"from")).c_str(), 0700);  // so that it can be deleted
}

TEST(Files, ChangesTheLetterCaseOfNames) {
  const TemporaryFolder folder;
  Write(folder.File(u"lead"), "a");
  // The source is found in any letter case, but the new name must be taken literally, even though
  // it matches the file being renamed.
  EXPECT_TRUE(RenameFile(folder.File(u"LEAD"), folder.File(u"Lead")));
  EXPECT_TRUE(std::filesystem::exists(folder.Path() / "Lead"));
  MoveFileReplacing(folder.File(u"lead"), folder.File(u"LeaD"));
  EXPECT_TRUE(std::filesystem::exists(folder.Path() / "LeaD"));
  EXPECT_EQ(folder.Count(), 1u);
}

TEST(Files, SearchesTreesWithCircularLinks) {
  const TemporaryFolder folder;
  std::filesystem::create_directories(folder.Path() / "a/b/Synth.vst3/Contents");
  std::filesystem::create_directory_symlink(folder.Path(), folder.Path() / "a/back");
  std::filesystem::create_directory_symlink("/proc", folder.Path() / "processes");
  Write(folder.File(u"a/b/x.so"));
  ::chmod((folder.Path() / "a/b").c_str(), 0100);  // can be searched, but not listed
  // Only the last part of the old path is searched for. The folder a/b cannot be listed at this
  // point, so the file has to be found by asking for its name there.
  EXPECT_EQ(FindFileInTree(u"/old/place/x.so", folder.File(u"")), folder.File(u"a/b/x.so"));
  EXPECT_EQ(FindFileInTree(u"Synth.vst3", folder.File(u"")), folder.File(u"a/b/Synth.vst3"));
  ::chmod((folder.Path() / "a/b").c_str(), 0700);  // so that it can be deleted
  int asked = 0;
  // The limit of 50 is meant to stop a runaway search. The count stays below 10 only if the search
  // neither circles through "a/back" nor wanders through /proc.
  EXPECT_EQ(FindFileInTree(u"none", folder.File(u""), [&] { return ++asked > 50; }), u"");
  EXPECT_LT(asked, 10);
}

TEST(Files, ListsSubfoldersFirstInNaturalOrder) {
  const TemporaryFolder folder;
  std::filesystem::create_directory(folder.Path() / "Sub");
  std::filesystem::create_directory_symlink(folder.Path(), folder.Path() / "Sub/back");
  for (const StringView name : {u"take 10.wav", u"take 2.WAV", u"note.txt", u".hidden.wav", u"Sub/a.wav"})
    Write(folder.File(name));
  const String wav[] = {u".WAV"};
  const auto scan = [&](std::span<const String> extensions, unsigned options) {
    TStringList list;
    const bool found = ScanFolderFiles(folder.File(u""), extensions, list, options);
    // With ScanStopAtFirst the result tells that a match exists, while the list stays empty, so
    // the count cannot be used then.
    EXPECT_EQ(found, (options & ScanStopAtFirst) || list.Count() > 0);
    return list.ToStringArray();
  };
  // Numbers in names compare by value, which puts 2 before 10. The extension matches in any letter
  // case, and the link back to the top folder adds no repeated entries.
  EXPECT_THAT(scan(wav, ScanRelativeNames | ScanSubfolders), ElementsAre(u"Sub/a.wav", u"take 2.WAV", u"take 10.wav"));
  EXPECT_THAT(scan(wav, ScanRelativeNames | ScanWithoutExtension | ScanHidden),
              ElementsAre(u".hidden", u"take 2", u"take 10"));
  // An empty list of extensions accepts every file, but hidden ones still need ScanHidden.
  EXPECT_THAT(scan({}, 0),
              ElementsAre(folder.File(u"note.txt"), folder.File(u"take 2.WAV"), folder.File(u"take 10.wav")));
  EXPECT_THAT(scan(wav, ScanStopAtFirst), ElementsAre());
}

TEST(Files, MovesFilesToTheTrashWithTheirOriginalPaths) {
  const HomeFolder home;
  ::unsetenv("XDG_DATA_HOME");
  for (int i = 0; i < 2; ++i) {
    Write(home.File(u"my take.wav"), std::to_string(i));
    EXPECT_TRUE(MoveToTrash(home.File(u"My Take.wav")));
    EXPECT_FALSE(FileExistsNotDir(home.File(u"my take.wav")));
  }
  EXPECT_FALSE(MoveToTrash(home.File(u"my take.wav")));
  const String trash = home.File(u".local/share/Trash/");
  // The second file of the same name gets ".2" before its extension. Contents "0" and "1" show
  // that the first was not overwritten.
  EXPECT_EQ(Read(trash + u"files/my take.wav") + Read(trash + u"files/my take.2.wav"), "01");
  // The info file records the name as spelled on disk, not as passed in, with the space written as
  // %20.
  EXPECT_NE(Read(trash + u"info/my take.2.wav.trashinfo").find("/my%20take.wav\n"), std::string::npos);
}

TEST(Files, CopiesFilesToTheTrashFromADiskWithoutTrash) {
  const HomeFolder home;
  ::unsetenv("XDG_DATA_HOME");
  for (const StringView name : {u"take-", u"Take-"}) {  // on the disk, these are two files
    // /dev/shm is normally a file system of its own, so a rename into the home folder fails and
    // the contents must be copied. The process number keeps parallel runs apart.
    const String file = u"/dev/shm/" + String(name) + IntToText(::getpid()) + u".wav";
    Write(file, "sound");
    EXPECT_TRUE(MoveToTrash(file));
    EXPECT_FALSE(FileExistsNotDir(file));
    EXPECT_EQ(Read(home.File(u".local/share/Trash/files/") + ExtractFileName(file)), "sound");
  }
}

TEST(Files, KeepsTheTrashOfASecondDiskPrivate) {
  const HomeFolder home;
  const TemporaryFolder disk;
  constexpr int cannotMount = 2;
  // Mounting changes what the whole process sees, so it happens in a child. The child leaves
  // through _Exit, which skips destructors and leaves the temporary folders to the parent, and
  // passes its test result on as the exit code.
  const pid_t program = ::fork();
  if (program == 0) {
    namespace fs = std::filesystem;
    ::unsetenv("XDG_DATA_HOME");
    if (!AllowPrivateMounts() || ::mount("test", disk.Path().c_str(), "tmpfs", 0, nullptr) != 0)
      std::_Exit(cannotMount);
    const fs::path trash = disk.Path() / (".Trash-" + std::to_string(::getuid()));
    const auto isPrivate = [](const fs::path& folder) {
      return fs::status(folder).permissions() == fs::perms::owner_all;
    };
    // The move itself must succeed in every case; the returned value tells whether the file landed
    // in this disk's own trash.
    const auto drop = [&](StringView name) {
      Write(disk.File(name));
      EXPECT_TRUE(MoveToTrash(disk.File(name)));
      return fs::exists(trash / "files" / name);
    };
    EXPECT_TRUE(drop(u"a.wav") && isPrivate(trash));
    fs::permissions(trash, fs::perms::all);
    EXPECT_TRUE(drop(u"b.wav") && isPrivate(trash));

    // Another user has prepared a folder or a link.
    if (::chown(trash.c_str(), ::getuid() + 1, -1) == 0) {
      EXPECT_FALSE(drop(u"c.wav"));
    }
    fs::rename(trash, disk.Path() / "open");
    fs::permissions(disk.Path() / "open", fs::perms::all);
    fs::create_symlink("open", trash);
    // The link is not followed: the file goes to the trash in the home folder, and the permissions
    // of "open" stay as they were.
    EXPECT_FALSE(drop(u"d.wav"));
    EXPECT_FALSE(isPrivate(disk.Path() / "open"));
    EXPECT_TRUE(FileExistsNotDir(home.File(u".local/share/Trash/files/d.wav")));
    EXPECT_TRUE(isPrivate(home.Path() / ".local/share/Trash"));
    std::_Exit(testing::Test::HasFailure() ? 1 : 0);
  }
  int status = 0;
  ::waitpid(program, &status, 0);
  if (WEXITSTATUS(status) == cannotMount) GTEST_SKIP() << "needs permission to mount a disk";
  EXPECT_EQ(status, 0);
}

TEST(Files, RemovesTemporaryFoldersOfEndedProcesses) {
  std::string left = TemporaryName("meshlo-left-");
  const std::string process = "-" + std::to_string(::getpid()) + "-";
  // 99999999 is above the highest process number Linux gives out, so the folder's owner cannot be
  // running. Creating another folder with the same prefix then removes it.
  left.replace(left.find(process), process.size(), "-99999999-");
  const auto old = std::filesystem::temp_directory_path() / left;
  std::filesystem::create_directory(old);
  const String folder = MakeTempFolder(u"meshlo-left-");
  EXPECT_TRUE(DirectoryExists(folder));
  EXPECT_FALSE(std::filesystem::exists(old));
  DeleteFolderTree(folder);
}
