/*
 * Checks how numbered paths are resolved to folders below several roots, with real files in a
 * temporary folder. The fixture gives the path presets one folder below user/, which is root 0,
 * and another below installed/, which is root 1. Searching and listing go through the wrapper
 * Host, while splitting a file name calls the manager's interface directly. The last test looks at
 * the fixed paths of the host instead.
 */
#include "settings/PathManager.h"

#include <gmock/gmock.h>

#include "platform/Files.h"
#include "runtime/Streams.h"
#include "settings/HostPaths.h"
#include "support/TemporaryFolder.h"
#include "vantic/PathManagerWrapper.h"

using namespace meshlo;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr std::uint32_t presets = 1011;

class PathManagerTest : public testing::Test {
 public:
  // The order of the members matters: Host takes its interface from Manager, and Top its path from
  // Folder, so each has to come after what it uses.
  TemporaryFolder Folder;
  TPathManager Manager;
  TPathManagerWrapper Host{Manager.Interface()};
  String Top = Folder.File(u"");

  PathManagerTest() {
    // Root 2 gets no folder below, so looking up its path gives an empty text.
    for (const std::uint8_t root : {0, 2, 1}) Manager.AddRoot(root);
    const int set = Manager.NewRootSet();
    Manager.SetRootSetFolder(set, 0, Top + u"user/");
    Manager.SetRootSetFolder(set, 1, Top + u"installed/");
    Manager.AddPath(presets, set, TPathManager::SeveralLocations);
    Manager.SetPathFolder(presets, 0, u"Presets");
    // The backslash comes back as a slash in the paths that the tests expect.
    Manager.SetPathFolder(presets, 1, u"Data\\Patches");
    for (const StringView file : {u"user/Presets/Pad/b.ovs", u"installed/Data/Patches/Pad/a.ovs",
                                  u"installed/Data/Patches/Pad/More/c.ovs", u"installed/Data/Patches/Pad/d.txt"}) {
      ForceDirectories(ExtractFilePath(Top + String(file)));
      ReplaceFile(Top + String(file), std::span<const std::byte>());
    }
  }
};

}  // namespace

TEST_F(PathManagerTest, SearchesRootsInOrder) {
  EXPECT_EQ(Host.GetPath(presets), Top + u"user/Presets/");
  // The user folder has no such file, so the search goes on to root 1.
  EXPECT_EQ(Host.GetPath(presets, u"Pad/a.ovs", 0, 0), Top + u"installed/Data/Patches/Pad/a.ovs");
  EXPECT_EQ(Host.GetPath(presets, u"missing", 0, 0), u"");
  EXPECT_EQ(Host.GetPath(presets, u"New/", 1, PathFlag::CreateFolder), Top + u"user/Presets/New/");
  EXPECT_TRUE(DirectoryExists(Top + u"user/Presets/New"));
  EXPECT_EQ(Host.GetPathByID(presets, 1), Top + u"installed/Data/Patches/");
  EXPECT_EQ(Host.GetPathByID(presets, 2), u"");
}

TEST_F(PathManagerTest, ListsFilesOfAllRoots) {
  TSearchDirStringList list;
  const String masks[] = {u".ovs", u"", u".fxp"};
  EXPECT_TRUE(Host.FindFiles(presets, u"Pad/", masks, list,
                             ListFlag::Sorted | ListFlag::RelativeNames | ListFlag::Subfolders | ListFlag::NumberByRoot,
                             0));
  std::vector<std::pair<String, std::int64_t>> files;
  for (const auto& item : list.Items) files.emplace_back(item.Name, item.Value);
  // The number beside each name is its root. d.txt is absent, so the empty mask does not let in
  // all files.
  EXPECT_THAT(files, ElementsAre(std::pair(u"a.ovs", 1), std::pair(u"b.ovs", 0), std::pair(u"More/c.ovs", 1)));
}

TEST_F(PathManagerTest, ReportsEachFileUntilItIsStopped) {
  struct Names final : TSearchDirBaseCallback {
    std::vector<std::string> Found_;
    void Found(std::uint8_t, const char* name, const char*, std::uint32_t, std::int32_t* stop, double) override {
      // Becomes 1 with the second file, so c.ovs is not reported.
      Found_.push_back(name);
      *stop = Found_.size() == 2;
    }
  } names;
  Host.FindFilesWithCallback(presets, u"", u"*.OVS", 0, names, 0,
                             EnumerateFlag::Subfolders | EnumerateFlag::WithoutExtension);
  // The user root comes first, hence b before a. The mask *.OVS also matches .ovs.
  EXPECT_THAT(names.Found_, ElementsAre("b", "a"));
}

TEST_F(PathManagerTest, FindsTheDeepestFolderOfAFile) {
  // Path 1 stands for the base folder of root 1 itself, so the file lies below two paths and the
  // deeper one has to win.
  Manager.AddPath(1, 0, TPathManager::BaseFolderItself);
  Manager.SetPathFolder(1, 1, u"");
  std::uint32_t path = 0;
  std::uint8_t root = 0;
  char rest[PathBufferSize];
  // The changed case checks that folders are compared without regard to it.
  const std::string file = ToUtf8(Top) + "INSTALLED/data/patches/Pad/a.ovs";
  EXPECT_NE(Manager.Interface()->SplitPath(file.c_str(), "", &path, &root, rest, 0), 0);
  EXPECT_EQ(path, presets);
  EXPECT_EQ(root, 1);
  EXPECT_STREQ(rest, "Pad/a.ovs");
  Manager.Interface()->IdentifyPath("/elsewhere", "", &path, &root);
  // 0 and 255 say that no path and no root fits.
  EXPECT_EQ(path, 0u);
  EXPECT_EQ(root, 255);
}

TEST(HostPaths, AreBelowTheInstallationFolder) {
  const TOVPathManager paths(u"/host/", u"1.2");
  EXPECT_EQ(paths.GetPathByID(1019, 1), u"/host/Plugins/Vantic/Effects/");
  EXPECT_EQ(paths.GetPathByID(PathId::PluginDatabase, 1), u"/host/Data/Patches/Plugin database/");
  EXPECT_EQ(paths.GetPathByID(PathId::PluginDatabase, 0), paths.UserDataRoot + u"Orvane/Presets/Plugin database/");
  EXPECT_EQ(paths.GetPathByID(1019, 0), paths.UserDataRoot);
  EXPECT_EQ(paths.GetPathByID(1004, 0), u"");
}
