/*
 * Builds plug-in lists from file records, stores them as a tree of state and info files below
 * Installed/, and reads the tree back. The list tests fill list_ through Add, then call StoreAll
 * and look at the disk or load a second list from the same folders. A last test copies the host's
 * database into the user's folder in several runs. Where a full disk is needed, the file size
 * limit of the whole process is lowered, so each such test has to restore it before it goes on.
 */
#include "plugindb/InstalledPluginList.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <atomic>
#include <csignal>
#include <thread>

#include "hosting/StateFile.h"
#include "hosting/WrapperState.h"
#include "platform/Files.h"
#include "plugindb/DatabaseCopy.h"
#include "support/TemporaryFolder.h"

using namespace meshlo;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace {

// The width is fixed at 64 bit; a test that needs another changes the record afterwards.
TPluginFileInfo Plugin(StringView name, StringView path, std::int32_t kind = PluginKind::Vst2Effect,
                       std::uint8_t flags = ScanFlag::Verified, std::uint32_t uniqueId = 0) {
  TPluginFileInfo file;
  file.SetFileName(path);
  file.Name = name;
  file.Kind = kind;
  file.BitSize = PluginBits::Bits64;
  file.ScanFlags = flags;
  file.UniqueId = uniqueId;
  return file;
}

class InstalledPluginListTest : public testing::Test {
 protected:
  InstalledPluginListTest() { Open(list_); }
  // Gives a list the same folders as list_, so that a second one can load what the first has
  // stored. It reads nothing itself.
  void Open(TInstalledPluginList& list) const {
    list.Folders = {folder_.File(u"Database/"), u"/Host/"};
    list.DefaultStatesFolder = folder_.File(u"Default/");
  }
  // Names come second, so that they are compared between whole plug-ins and not between the files
  // of one.
  void Add(std::vector<TPluginFileInfo> files) {
    list_.AddPluginFiles(files, CombineOptions);
    list_.CleanUpNames();
  }
  static std::vector<std::string> Names(const TInstalledPluginList& list) {
    std::vector<std::string> names;
    for (const auto& plugin : list.Plugins()) names.push_back(ToUtf8(plugin->Name));
    return names;
  }
  /// Returns the state files below "Installed/", without their extensions.
  std::vector<std::string> Stored() const {
    TStringList files;
    const String extension[] = {u".OVS"};
    ScanFolderFiles(list_.InstalledFolder(), extension, files,
                    ScanSubfolders | ScanRelativeNames | ScanWithoutExtension);
    std::vector<std::string> names;
    for (const auto& file : files) names.push_back(ToUtf8(file.Text));
    return names;
  }

  static constexpr unsigned CombineOptions = 3;
  const TemporaryFolder folder_;
  TInstalledPluginList list_;
};

/// Makes files fail to grow beyond this size, as on a full disk. Returns the old limit.
rlimit LimitFileSize(rlim_t bytes) {
  // Writing past the limit raises this signal, which would end the process. Once it is ignored,
  // the write fails with an error that the code under test can handle.
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit old{};
  ::getrlimit(RLIMIT_FSIZE, &old);
  // Lowers the soft limit alone, since an ordinary process could not raise the hard one again.
  const rlimit small{bytes, old.rlim_max};
  ::setrlimit(RLIMIT_FSIZE, &small);
  return old;
}

}  // namespace

TEST_F(InstalledPluginListTest, CombinesTheFilesOfOnePlugin) {
  TPluginFileInfo old = Plugin(u"Delay", u"/a/Delay.so", PluginKind::Vst2Effect, ScanFlag::Verified, 5),
                  latest = Plugin(u"Delay", u"/b/Delay.vst3", PluginKind::Vst3Effect);
  // Takes over the class id derived from the VST 2 file, without which the two would not be
  // joined.
  latest.GUID = old.GetGUID();
  TPluginFileInfo other = Plugin(u"Delay", u"/c/Delay.so", PluginKind::Vst2Effect, ScanFlag::Verified, 6);
  TPluginFileInfo narrow = old;
  narrow.BitSize = PluginBits::Bits32;
  // Six records give three plug-ins. The first gets old, latest and narrow, while the repeated old
  // adds nothing. The file with id 6 stays apart in spite of its equal name, and the failed file
  // without a name is called Lost after its path.
  Add({old, latest, narrow, other, old, Plugin(u"", u"/d/Lost.so", PluginKind::Vst2Effect, ScanFlag::Failed)});
  ASSERT_EQ(list_.Plugins().size(), 3u);
  EXPECT_EQ(list_.Plugins()[0]->FileCount(), 3);
  EXPECT_EQ(list_.Plugins()[0]->BestKind, PluginKind::Vst3Effect);
  EXPECT_EQ(list_.Plugins()[1]->BestFile().UniqueId, 6u);
  EXPECT_EQ(list_.Plugins()[2]->Name, u"Lost");
  EXPECT_EQ(list_.FindPluginWithFile(other), list_.Plugins()[1].get());
}

TEST_F(InstalledPluginListTest, GivesEachPluginAUniqueName) {
  // Equal names, compared without case, are first told apart by file names, which can rename the
  // earlier plug-in too: Delay in Echo.so becomes Echo. If these are also equal, numbers follow,
  // as in delay_2 and Delay_3. Plug-ins of different kinds may share a name because they are
  // stored in different folders. In "../a:b" the first dot, the slash and the colon become
  // hyphens, so the name cannot lead out of its folder.
  const struct {
    std::vector<TPluginFileInfo> Files;
    std::vector<std::string> Names;
  } cases[] = {
      {{Plugin(u"Delay", u"/a/Delay.so"), Plugin(u"delay", u"/b/Delay.so", PluginKind::Vst2Effect, 1, 2),
        Plugin(u"Delay", u"/c/Delay.so", PluginKind::Vst2Effect, 1, 3)},
       {"Delay", "delay_2", "Delay_3"}},
      {{Plugin(u"Delay", u"/a/Delay.so"), Plugin(u"Delay", u"/a/Echo.so")}, {"Delay", "Echo"}},
      {{Plugin(u"Delay", u"/a/Echo.so"), Plugin(u"Delay", u"/a/Delay.so")}, {"Echo", "Delay"}},
      {{Plugin(u"Reverb", u"/a/Delay.so"), Plugin(u"Delay", u"/a/Other.so")}, {"Reverb", "Other"}},
      {{Plugin(u"Reverb", u"/a/Delay.so"), Plugin(u"Delay", u"/b/Delay.so", PluginKind::Vst2Effect, 1, 2)},
       {"Reverb", "Delay"}},
      {{Plugin(u"Delay", u"/a/Delay.so"), Plugin(u"Delay", u"/a/Delay.so", PluginKind::Vst2Generator, 1, 2),
        Plugin(u"Delay", u"/a/Delay.vst3", PluginKind::Vst3Effect)},
       {"Delay", "Delay", "Delay"}},
      {{Plugin(u"../a:b", u"/a/x.so")}, {"-.-a-b"}},
  };
  for (const auto& one : cases) {
    // All cases share list_, and names left from the case before would count as taken.
    list_.Clear();
    Add(one.Files);
    EXPECT_EQ(Names(list_), one.Names);
  }
}

TEST_F(InstalledPluginListTest, LoadsStoredPlugins) {
  // Each plug-in stands for a rule about folders. Delay is new and is stored under New as well as
  // VST; Unknown is not verified, so it is stored as both effect and generator; Broken gets no
  // state file. Loading must still give each of them once.
  Add({Plugin(u"Delay", u"/a/Delay.so", PluginKind::Vst2Effect, ScanFlag::Verified | ScanFlag::New, 5),
       Plugin(u"Synth", u"/a/Synth.vst3", PluginKind::Vst3Generator),
       Plugin(u"Unknown", u"/a/Unknown.so", PluginKind::Vst2Effect, 0),
       Plugin(u"Gain", u"/Host/Gain/Gain_x64.dylib", PluginKind::NativeEffect),
       Plugin(u"Broken", u"/a/Broken.so", PluginKind::Vst2Effect, ScanFlag::Failed)});
  // The leftover belongs to no plug-in and must vanish when the tree is stored, while the file
  // below Plugin IDs must survive. Both hold a readable plug-in named Other, so its absence from
  // the loaded names shows that neither was taken for an installed one.
  const String leftover = list_.InstalledFolder() + u"Effects/Leftover.ovs",
               hostFile = list_.InstalledFolder() + u"Plugin IDs/VST/5.nfo";
  constexpr std::string_view other = "fileversion=2\nps_files=1\nps_file_name_0=Other\nps_file_plugclass_0=0";
  for (const String& path : {leftover, hostFile}) {
    ForceDirectories(ExtractFilePath(path));
    ReplaceFile(path, std::as_bytes(std::span(other)));
  }
  list_.StoreAll();
  list_.StoreVerifiedIDs();
  EXPECT_THAT(Stored(), UnorderedElementsAre("Effects/New/Delay", "Effects/VST/Delay", "Effects/VST/Unknown",
                                             "Generators/VST/Unknown", "Generators/VST3/Synth", "Effects/Vantic/Gain"));
  EXPECT_TRUE(FileExistsNotDir(hostFile));
  TInstalledPluginList again;
  Open(again);
  again.LoadExisting();
  EXPECT_THAT(Names(again), UnorderedElementsAre("Delay", "Synth", "Unknown", "Gain", "Broken"));

  // The key joins format, width and unique id, and the value is a path relative to the Installed
  // folder. Thus the 64-bit Delay with id 5 is found under VST:64:5.
  TNFOFile ids(list_.InstalledFolder() + String(VerifiedIDsFile));
  ids.Load();
  EXPECT_EQ(ids.ReadString(u"VST:64:5"), u"Effects/VST/Delay.NFO");
}

TEST_F(InstalledPluginListTest, CanBeReadWhileItIsStored) {
  constexpr std::size_t count = 100;
  std::vector<TPluginFileInfo> files;
  for (std::size_t i = 0; i < count; ++i) {
    const String name = u"Plug-in " + IntToText(static_cast<int>(i));
    files.push_back(Plugin(name, u"/a/" + name + u".so", i % 2 ? PluginKind::Vst2Generator : PluginKind::Vst2Effect));
  }
  Add(files);
  // Stores once before the writer starts, so that even the first load finds a complete database.
  list_.StoreAll();
  std::atomic<int> stores{0};
  // The thread is declared after stores, so it is stopped and joined before the counter goes away.
  // This also holds when the assertion below leaves the test early.
  const std::jthread writer([&](const std::stop_token& stop) {
    for (; !stop.stop_requested(); ++stores) list_.StoreAll();
  });
  // Keeps loading until 50 stores are done. Each load must see all 100 plug-ins, which fails if
  // the tree is ever visible half written or absent between the old state and the new.
  while (stores < 50) {
    TInstalledPluginList other;
    Open(other);
    other.LoadExisting();
    ASSERT_EQ(other.Plugins().size(), count);
  }
}

TEST_F(InstalledPluginListTest, KeepsTheDatabaseWhenWritingFails) {
  Add({Plugin(u"Delay", u"/a/Delay.so"), Plugin(u"Echo", u"/a/Echo.so")});
  list_.StoreAll();
  const rlimit old = LimitFileSize(100);
  // The test goes on even if this expectation fails, so the limit is restored in either case.
  EXPECT_THROW(list_.StoreAll(), EStreamError);
  ::setrlimit(RLIMIT_FSIZE, &old);
  EXPECT_THAT(Stored(), UnorderedElementsAre("Effects/VST/Delay", "Effects/VST/Echo"));
  // The failed attempt must leave no partly written folder beside the old one.
  EXPECT_THAT(ListSubfolders(list_.Folders.Database, true), ElementsAre(u"Installed"));
}

TEST_F(InstalledPluginListTest, KeepsThePicturesOfPlugins) {
  Add({Plugin(u"Delay", u"/a/Delay.so")});
  list_.StoreAll();
  const String picture = list_.InstalledFolder() + u"Effects/VST/Delay.png";
  constexpr std::size_t size = 100'000;
  ReplaceFile(picture, std::vector<std::byte>(size));
  // At 50000 bytes the small files of the database can be written, but the picture of 100000
  // cannot. It can survive only if the store keeps the existing file without writing its contents
  // anew.
  const rlimit old = LimitFileSize(size / 2);
  list_.StoreAll();
  ::setrlimit(RLIMIT_FSIZE, &old);
  EXPECT_EQ(FileSizeByName(picture), size) << "the disk has no space for a copy";

  const std::filesystem::path link(picture), missing("/missing disk/Delay.png");
  std::filesystem::remove(link);
  // The target does not exist, so the link has to be carried over as a link; following it would
  // find nothing to keep.
  std::filesystem::create_symlink(missing, link);
  list_.StoreAll();
  EXPECT_EQ(std::filesystem::read_symlink(link), missing);
}

TEST_F(InstalledPluginListTest, PrefersPluginsThatWork) {
  // Both records have the same name and id, and the failed one comes first, so taking the first
  // would choose the wrong file. One state file must remain, and the id must lead to it.
  Add({Plugin(u"Delay", u"/a/Delay.so", PluginKind::Vst2Effect, ScanFlag::Failed, 5),
       Plugin(u"Delay", u"/b/Delay.so", PluginKind::Vst2Effect, 1, 5)});
  list_.StoreAll();
  list_.StoreVerifiedIDs();
  EXPECT_THAT(Stored(), ElementsAre("Effects/VST/Delay"));
  TNFOFile ids(list_.InstalledFolder() + String(VerifiedIDsFile));
  ids.Load();
  EXPECT_EQ(ids.ReadString(u"VST:64:5"), u"Effects/VST/Delay.NFO");
}

TEST_F(InstalledPluginListTest, WritesStateFilesThatAddThePlugin) {
  Add({Plugin(u"My delay", u"/a/Delay.so", PluginKind::Vst2Effect, ScanFlag::Verified, 5),
       Plugin(u"Gain", u"/Host/Gain/Gain_x64.dylib", PluginKind::NativeEffect)});
  list_.StoreAll();
  TPluginPresetInfo info;
  ASSERT_TRUE(ReadPluginPresetInfo(list_.Plugins()[0]->StateFileName, info));
  // A VST plug-in is stored as a preset of the wrapper, and its path and id are inside the
  // wrapper's state. The native Gain needs no wrapper and appears under its own name and kind.
  EXPECT_EQ(info.PluginName, u"Vantic Wrapper");
  EXPECT_EQ(info.Name, u"My delay");
  TMemoryStream state(std::move(info.State));
  TWrapperContents contents;
  ASSERT_TRUE(ReadWrapperContents(state, contents));
  EXPECT_EQ(GetRecordText(contents.Plugin.Path), u"/a/Delay.so");
  EXPECT_EQ(contents.Plugin.SubPluginId, 5);
  ReadPluginPresetInfo(list_.Plugins()[1]->StateFileName, info);
  EXPECT_EQ(info.PluginName, u"Gain");
  EXPECT_EQ(info.Kind, PluginKind::NativeEffect);

  constexpr std::string_view ready = "ready";
  ForceDirectories(list_.DefaultStatesFolder);
  // Five bytes that no generated state would match in size, so the size below tells a copy from a
  // newly written file.
  ReplaceFile(list_.DefaultStatesFolder + u"Gain.ovs", std::as_bytes(std::span(ready)));
  list_.StoreAll();
  EXPECT_EQ(FileSizeByName(list_.Plugins()[1]->StateFileName), 5) << "the host's own state file is copied";
}

TEST(DatabaseCopy, CopiesTheHostsFilesOnce) {
  const TemporaryFolder folder;
  const auto write = [&folder](StringView path) {
    ForceDirectories(ExtractFilePath(folder.File(path)));
    ReplaceFile(folder.File(path), {});
  };
  const auto exists = [&folder](StringView path) { return FileExistsNotDir(folder.File(path)); };
  // The object is run again and again on changing folders, so what a run has done must be found on
  // disk.
  const TDatabaseCopy copy{
      {}, folder.File(u"Host/"), folder.File(u"User/"), folder.File(u"New/"), folder.File(u"Archive/")};
  // Without any source files there is nothing to copy, which gives false.
  EXPECT_FALSE(copy.Run());
  write(u"Host/Effects/Reverbs/Hall.ovs");
  write(u"Host/Effects.nfo");
  // With true, the run reports that there is work but creates nothing.
  EXPECT_TRUE(copy.Run(true));
  EXPECT_FALSE(DirectoryExists(folder.File(u"User")));
  const std::vector<std::byte> large(200);
  // These 200 bytes exceed the limit of 100 set next, so the copy fails after smaller files may
  // have been written. The user's folder must then hold no part of it, or a later run could
  // mistake it for finished.
  ReplaceFile(folder.File(u"Host/Effects/Reverbs/Large.ovs"), large);
  const rlimit old = LimitFileSize(100);
  EXPECT_FALSE(copy.Run());
  ::setrlimit(RLIMIT_FSIZE, &old);
  EXPECT_THAT(ListSubfolders(folder.File(u"User"), true), testing::IsEmpty()) << "the next start tries again";
  EXPECT_TRUE(copy.Run());
  EXPECT_TRUE(exists(u"User/Effects/Reverbs/Large.ovs") && exists(u"User/Effects.nfo"));
  EXPECT_FALSE(copy.Run());

  // Files from New go to the New folder of their category, and the subfolder Sub is dropped on the
  // way.
  for (const StringView part : {u".ovs", u".nfo"}) write(u"New/Effects/Sub/Plate" + String(part));
  EXPECT_TRUE(copy.Run());
  EXPECT_TRUE(exists(u"User/Effects/New/Plate.ovs") && exists(u"User/Effects/New/Plate.nfo"));
  DeleteFolderTree(folder.File(u"User/Effects/New"));
  EXPECT_FALSE(copy.Run()) << "the user has deleted it";

  // The info file is empty and can be written, but the state file of 200 bytes cannot. The failed
  // one must not count as delivered, or the next run would skip it as it skips the deleted Plate.
  write(u"New/Effects/Room.nfo");
  ReplaceFile(folder.File(u"New/Effects/Room.ovs"), large);
  // The returned limit is not needed, because old still holds the one to restore.
  LimitFileSize(100);
  copy.Run();
  ::setrlimit(RLIMIT_FSIZE, &old);
  EXPECT_FALSE(exists(u"User/Effects/New/Room.ovs"));
  EXPECT_TRUE(copy.Run());
  EXPECT_TRUE(exists(u"User/Effects/New/Room.ovs"));
  EXPECT_FALSE(copy.Run());
}
