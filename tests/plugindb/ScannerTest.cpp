/*
 * Runs TPluginScanner on a temporary home folder with copies of one library that behaves as its
 * file name says. Scan returns the plug-ins that were loaded, taken from the scanner's log, and
 * Stored reads back from disk what the database remembers. Many tests scan, change files or
 * settings, and scan again, so the order of their steps matters: each scan starts from what the
 * previous one stored. Others check scans in the background, two scanners on one database, and
 * what happens without the program that checks plug-ins.
 */
#include "plugindb/PluginScanner.h"

#include <gmock/gmock.h>

#include <fstream>
#include <future>
#include <map>

#include "bindings/CocoaBridge.h"
#include "bindings/Registry.h"
#include "platform/Clock.h"
#include "platform/Files.h"
#include "plugindb/NfoFile.h"
#include "plugindb/PluginFolders.h"
#include "runtime/MainQueue.h"

using namespace meshlo;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::UnorderedElementsAre;

namespace {

// Without Verify a scan lists the files but loads none of them, and they are stored with the flags
// 0.
constexpr unsigned Usual = ScanOption::InThisProgram | ScanOption::Verify | ScanOption::Store;

class ScannerTest : public testing::Test {
 protected:
  // Automatic reloading is off, because a scan would otherwise read the search paths again and
  // undo LimitTo. The limit of ten seconds ends the plug-in that hangs.
  ScannerTest() {
    folders_.LimitTo(scanner_.SearchPaths);
    scanner_.AutoReloadSearchPaths = false;
    scanner_.VerifyProgram.Seconds = 10;
    scanner_.OnLog = [this](StringView text, int) {
      // The log is the source for the names of loaded plug-ins. If the wording of this message
      // changes, the mark has to change too, or loaded_ stays empty.
      constexpr StringView mark = u"Verify plugin - ";
      if (text.starts_with(mark)) loaded_.push_back(ToUtf8(ExtractFileNameNoExt(text.substr(mark.size()))));
    };
  }

  /// Returns the names of the plug-ins that were loaded.
  std::vector<std::string> Scan(unsigned options = Usual) {
    loaded_.clear();
    scanner_.Scan(options);
    return loaded_;
  }
  /// Returns the stored flags of each plug-in, by name.
  std::map<std::string, int> Stored() {
    // Drops what the scanner has in memory, so that the result shows just what was written to
    // disk. The next scan then continues with the reloaded list.
    scanner_.Installed.Clear();
    scanner_.Installed.LoadExisting();
    std::map<std::string, int> flags;
    for (const TPluginFileInfo& file : scanner_.Installed.CollectFiles()) flags[ToUtf8(file.Name)] = file.ScanFlags;
    return flags;
  }
  String Installed(StringView path) const { return scanner_.Installed.InstalledFolder() + String(path); }

  // Has to be declared before scanner_, which is constructed with its Host. It is also destroyed
  // later, so the folder still exists while the scanner's destructor stops a scan.
  PluginFolders folders_;
  TPluginScanner scanner_{folders_.Host};
  std::vector<std::string> loaded_;
};

}  // namespace

// Five of the libraries fail in different ways, and each failure must leave the scanner able to go
// on. Failed plug-ins are stored under their file names, since they never reported one. Shell
// gives two entries, One and Two, and none for itself.
TEST_F(ScannerTest, SurvivesFailingPlugins) {
  for (const char* name : {"Crash", "Hang", "Exit", "Abort", "Refuse", "Shell", "Synth", "Delay"}) folders_.Add(name);
  std::vector<std::string> problems;
  scanner_.OnVerifyFailed = [&](const TPluginFileInfo& file, const String&) { problems.push_back(ToUtf8(file.Name)); };
  Scan();
  constexpr int verified = ScanFlag::Verified, failed = ScanFlag::Failed;
  EXPECT_THAT(Stored(),
              UnorderedElementsAre(Pair("Crash", failed), Pair("Hang", failed), Pair("Exit", failed),
                                   Pair("Abort", failed), Pair("Refuse", failed), Pair("One", verified),
                                   Pair("Two", verified), Pair("The Synth", verified), Pair("The Delay", verified)));
  EXPECT_THAT(problems, UnorderedElementsAre("Crash", "Hang", "Exit", "Abort", "Refuse"));
  EXPECT_THAT(Scan(), IsEmpty()) << "none is tried again";
  // The search path says that these files are effects. Synth turns out to be a generator when it
  // is loaded, so its entry belongs below Generators and must not be left below Effects as well.
  EXPECT_TRUE(FileExistsNotDir(Installed(u"Generators/VST/The Synth.ovs")));
  EXPECT_TRUE(FileExistsNotDir(Installed(u"Effects/VST/The Delay.ovs")));
  EXPECT_FALSE(FileExistsNotDir(Installed(u"Effects/VST/The Synth.ovs")));
}

// The library adds a line with the values of the two variables at each start. The first attempt
// has neither of them. Exit and Window end without a display and get a second attempt with
// DISPLAY, but still without WAYLAND_DISPLAY. Crash fails as well, but a crash is no reason for a
// second attempt.
TEST_F(ScannerTest, ShowsTheDisplayOnlyToPluginsThatExitWithoutIt) {
  const std::map<std::string, std::string> displays = {{"Delay", "none none\n"},
                                                       {"Crash", "none none\n"},
                                                       {"Exit", "none none\n:77 none\n"},
                                                       {"Window", "none none\n:77 none\n"}};
  for (const auto& [name, log] : displays) folders_.Add(name);
  ::setenv("DISPLAY", ":77", 1);
  ::setenv("WAYLAND_DISPLAY", "wayland-7", 1);
  // The variables belong to the whole test process, so they are set just for this call.
  Scan();
  ::unsetenv("DISPLAY");
  ::unsetenv("WAYLAND_DISPLAY");
  for (const auto& [name, log] : displays) {
    std::ostringstream found;
    found << std::ifstream(folders_.Path() / ".vst" / (name + ".log")).rdbuf();
    EXPECT_EQ(found.str(), log) << name;
  }
  EXPECT_EQ(Stored()["The Window"], ScanFlag::Verified);
}

// Goes through the life of a database: list without loading, load what is new, retry failures,
// then react to changed, deleted and added files.
TEST_F(ScannerTest, LoadsOnlyNewAndChangedPlugins) {
  for (const char* name : {"Refuse", "Shell", "Delay"}) folders_.Add(name);
  EXPECT_THAT(Scan(ScanOption::Store), IsEmpty());
  EXPECT_THAT(Stored(), UnorderedElementsAre(Pair("Refuse", 0), Pair("Shell", 0), Pair("Delay", 0)));
  // The native plug-in is stored as verified in the end, but it does not appear among the loaded
  // ones.
  scanner_.SearchPaths.AddPath({folders_.Host + u"Plugins/Vantic/Generators", PluginKind::NativeGenerator});
  EXPECT_THAT(Scan(), UnorderedElementsAre("Refuse", "Shell", "Delay"));
  EXPECT_THAT(Scan(), IsEmpty());
  EXPECT_FALSE(DirectoryExists(Installed(u"Effects/New"))) << "nothing is new any more";
  EXPECT_THAT(Scan(Usual | ScanOption::RetryFailures), ElementsAre("Refuse"));

  const std::filesystem::path shell = folders_.Path() / ".vst/Shell.so";
  // The time is moved back, so any other time has to count as a change and not just a later one.
  std::filesystem::last_write_time(shell, std::filesystem::last_write_time(shell) - std::chrono::hours(1));
  std::filesystem::remove(folders_.Path() / ".vst/Delay.so");
  folders_.Add("Echo");
  EXPECT_THAT(Scan(), UnorderedElementsAre("Shell", "Echo"));
  // Delay disappears with its file. Refuse keeps its failure from the retry, and One and Two come
  // from the changed Shell.
  EXPECT_THAT(Stored(), UnorderedElementsAre(Pair("Refuse", 2), Pair("One", 1), Pair("Two", 1), Pair("The Echo", 1),
                                             Pair("Vantic Wrapper", 1)));
  EXPECT_THAT(Scan(), IsEmpty());
  EXPECT_TRUE(DirectoryExists(Installed(u"Effects")));
}

// A normal scan accepts the damaged record, since the plug-in file did not change. Reload loads
// the plug-in again and takes its name from there.
TEST_F(ScannerTest, RepairsDamagedNamesOnReload) {
  folders_.Add("Delay");
  Scan();
  const String info = Installed(u"Effects/VST/The Delay.nfo");
  // Two objects for the same file: whole is loaded, while damaged starts without lines. The wrong
  // values can thus be written first and the original lines appended, where they no longer have an
  // effect for these two keys.
  TNFOFile damaged(info), whole(info);
  whole.Load();
  // The first line of each key is used.
  for (const StringView key : {u"ps_name", u"ps_file_name_0"}) damaged.WriteString(key, u"Th~~De");
  for (const auto& line : whole.Lines()) damaged.Lines().Add(line.Text);
  damaged.Save();
  EXPECT_THAT(Scan(), IsEmpty());
  EXPECT_THAT(Scan(Usual | ScanOption::Reload), ElementsAre("Delay"));
  EXPECT_THAT(Stored(), ElementsAre(Pair("The Delay", ScanFlag::Verified)));
  EXPECT_EQ(scanner_.Installed.Plugins()[0]->Name, u"The Delay");
}

// The same library is reachable through a linked folder and later through a linked file. Both have
// to be recognized as the known plug-in, so it is neither loaded again nor stored twice.
TEST_F(ScannerTest, ListsAPluginOnceDespiteLinks) {
  folders_.Add("Delay");
  std::filesystem::create_directory_symlink(folders_.Path() / ".vst", folders_.Path() / "linked");
  scanner_.SearchPaths.AddPath({folders_.File(u"linked"), PluginKind::Vst2Effect});
  EXPECT_THAT(Scan(), ElementsAre("Delay"));
  // The target is relative to the folder of the link, not to the current folder.
  std::filesystem::create_symlink("Delay.so", folders_.Path() / ".vst/Another.so");
  EXPECT_THAT(Scan(), IsEmpty());
  EXPECT_THAT(Stored(), ElementsAre(Pair("The Delay", ScanFlag::Verified)));
}

TEST_F(ScannerTest, FindsAPluginThroughAnotherLink) {
  folders_.Add("Delay");
  std::filesystem::create_directory_symlink(folders_.Path() / ".vst", folders_.Path() / "linked");
  Scan(ScanOption::Store);
  // Just the linked folder is searched from here on, while the stored record has the direct path.
  // The plug-in must neither get lost nor appear a second time.
  scanner_.SearchPaths.DeleteKind(PluginKind::None);
  scanner_.SearchPaths.AddPath({folders_.File(u"linked"), PluginKind::Vst2Effect});
  Scan(ScanOption::Store);
  EXPECT_THAT(Stored(), ElementsAre(Pair("Delay", 0)));
}

// Links are ignored within one format, but here the link has the extension of another format. Both
// entries are kept, each with its file name, because nothing was loaded.
TEST_F(ScannerTest, ListsALibraryInEachOfItsFormats) {
  folders_.Add("Delay");
  std::filesystem::create_symlink("Delay.so", folders_.Path() / ".vst/Newer.vst3");
  scanner_.SearchPaths.AddPath({folders_.Vst, PluginKind::Vst3Effect});
  Scan(ScanOption::Store);
  EXPECT_THAT(Stored(), UnorderedElementsAre(Pair("Delay", 0), Pair("Newer", 0)));
}

TEST_F(ScannerTest, UsesChangedSearchPaths) {
  scanner_.AutoReloadSearchPaths = true;
  scanner_.OnLog = {};
  // Creates a folder with a plug-in of the same name and rewrites the settings so that this folder
  // is the only entry in the list.
  const auto choose = [this](const std::string& folder) {
    std::filesystem::create_directories(folders_.Path() / folder);
    std::filesystem::copy(TestPluginsDir() + "/Vst2Named.so", folders_.Path() / folder / (folder + ".so"));
    TPlatformSettings settings(folders_.File(u"Library/Preferences/Corvalis/OV Plugin Scanner/searchpaths.ini"));
    settings.AddRecordListSetting(u"List");
    settings.AddRecordStringField(u"List", u"path", folders_.File(ToUtf16(folder)));
    settings.AddRecordIntField(u"List", u"plugclass", PluginKind::Vst2Effect);
    settings.FindSetting(u"List")->SetCount(1);
    settings.Save();
  };
  std::filesystem::create_directories(folders_.Path() / "Library/Preferences/Corvalis/OV Plugin Scanner");
  choose("First");
  // The next scan is requested without waiting for this one, and the settings change in between.
  // Both plug-ins are expected, so the first scan must not be lost or switch to the second folder.
  scanner_.Scan(ScanOption::Store | ScanOption::InBackground);
  choose("Second");
  scanner_.Scan(ScanOption::Store);
  EXPECT_THAT(Stored(), UnorderedElementsAre(Pair("First", 0), Pair("Second", 0)));

  TRegIniFile().WriteString(u"Software\\Corvalis\\Shared\\Paths", u"Shared data", folders_.File(u"Moved"));
  // The path is the same as before. Setting it again makes the scanner use the new folder for
  // shared data.
  scanner_.SetHostPath(folders_.Host);
  EXPECT_EQ(scanner_.Installed.Folders.Database, folders_.File(u"Moved/Orvane/Presets/Plugin database/"));
}

// A second scanner works on the same database while the first is in the middle of its scan. The
// handler runs once, because Echo is the only new plug-in; adding Synth twice would throw.
TEST_F(ScannerTest, KeepsTheResultsOfAParallelScan) {
  for (const char* name : {"Delay", "Gone"}) folders_.Add(name);
  Scan();
  folders_.Add("Echo");
  std::filesystem::remove(folders_.Path() / ".vst/Gone.so");
  scanner_.OnFileVerified = [this](const TPluginFileInfo&) {
    folders_.Add("Synth");
    TPluginScanner other(folders_.Host);
    folders_.LimitTo(other.SearchPaths);
    other.AutoReloadSearchPaths = false;
    // Gone was deleted before the outer scan began. It returns just long enough for the inner scan
    // to see it, so the inner scanner stores Synth and Gone. The outer scan must keep Synth,
    // although it never saw this file, and must still remove Gone.
    std::filesystem::copy(TestPluginsDir() + "/Vst2Named.so", folders_.Path() / ".vst/Gone.so");
    other.Scan(Usual);
    std::filesystem::remove(folders_.Path() / ".vst/Gone.so");
  };
  EXPECT_THAT(Scan(), ElementsAre("Echo"));
  constexpr int verified = ScanFlag::Verified;
  EXPECT_THAT(Stored(), UnorderedElementsAre(Pair("The Delay", verified), Pair("The Echo", verified),
                                             Pair("The Synth", verified)));
}

// One file stands for several entries, which have to be updated together. With the variable set,
// the library contains Two and Three instead of One and Two, so the entry of One has to be deleted
// although its file still exists.
TEST_F(ScannerTest, UpdatesALibraryWithSeveralPlugins) {
  folders_.Add("Shell");
  Scan();
  const std::filesystem::path shell = folders_.Path() / ".vst/Shell.so";
  const auto change = [&shell] {
    std::filesystem::last_write_time(shell, std::filesystem::last_write_time(shell) - std::chrono::hours(1));
  };
  // Looks at the files on disk and not at the loaded list, so entries left behind would be
  // noticed.
  const auto plugins = [this] {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(ToUtf8(Installed(u"Effects/VST"))))
      if (entry.path().extension() == ".ovs") names.push_back(entry.path().stem());
    return names;
  };
  change();
  Scan();
  EXPECT_THAT(plugins(), UnorderedElementsAre("One", "Two"));
  ::setenv("MESHLO_TEST_NEW_SHELL", "1", 1);
  change();
  Scan();
  ::unsetenv("MESHLO_TEST_NEW_SHELL");
  EXPECT_THAT(plugins(), UnorderedElementsAre("Two", "Three"));
  EXPECT_THAT(Scan(), IsEmpty());
}

TEST_F(ScannerTest, ScansInTheBackgroundAndCanBeStopped) {
  folders_.Add("Hang");
  // The loop below waits for about 1000 times 5 ms, or 5 seconds. With a limit of 60 seconds the
  // scan can finish in time only because it was stopped, not because the plug-in ran out of time.
  scanner_.VerifyProgram.Seconds = 60;
  bool finished = false;
  scanner_.OnScanFinished = [&] { finished = true; };
  scanner_.Scan(Usual | ScanOption::InBackground);
  EXPECT_TRUE(scanner_.Scanning);
  scanner_.Scanning = false;
  for (int i = 0; i < 1000 && !finished; ++i) {
    // The end of the scan is reported through the main queue, so finished stays false unless the
    // queue is run here.
    MainQueue::RunQueued();
    Sleep(5);
  }
  EXPECT_TRUE(finished);
  EXPECT_THAT(Stored(), IsEmpty()) << "the database stays as it was";
  scanner_.Scan(Usual | ScanOption::InBackground);  // the scanner's destructor stops it
}

TEST_F(ScannerTest, CopiesTheHostsDatabaseInTheBackground) {
  const String shipped = folders_.File(u"Host/Data/Patches/Plugin database/Effects/Reverbs/");
  ForceDirectories(shipped);
  ReplaceFile(shipped + u"Hall.ovs", {});
  // Declared outside the block, because the callback may still use it while the destructor of
  // other waits.
  std::promise<void> done;
  {
    TPluginScanner other(folders_.File(u"Host"));
    other.PrepareDatabaseInBackground([&done] { done.set_value(); });
  }
  // The destructor of other has waited for the copy, so the result has to be there without further
  // waiting.
  EXPECT_EQ(done.get_future().wait_for(std::chrono::seconds(0)), std::future_status::ready);
  // This scanner has another host folder, but both use the same database below the home folder.
  EXPECT_TRUE(FileExistsNotDir(scanner_.Installed.Folders.Database + u"Effects/Reverbs/Hall.ovs"));
}

// The folder set below does not contain the check program, so the plug-ins are loaded into the
// test process. That is why Refuse and Synth are used: a library that crashes would end the tests.
TEST_F(ScannerTest, LoadsPluginsItselfWithoutTheCheckProgram) {
  ASSERT_TRUE(BindQuenloCocoa());
  for (const char* name : {"Refuse", "Synth"}) folders_.Add(name);
  scanner_.VerifyProgram.HostFolder = folders_.File(u"");
  Scan();
  EXPECT_THAT(Stored(), UnorderedElementsAre(Pair("Refuse", 2), Pair("The Synth", 1)));
}

// Without InThisProgram the scan is left to the host's own program. The first scan finds no
// setting for it. The second finds one, completes it to a path below System/Tools, and reports
// that path because there is no such file.
TEST_F(ScannerTest, ReportsThatTheHostsOwnScannerIsMissing) {
  std::vector<std::string> problems;
  scanner_.OnScanError = [&problems](const String& problem) { problems.push_back(ToUtf8(problem)); };
  scanner_.Scan(ScanOption::Verify);
  TRegIniFile(u"Software\\Corvalis\\Shared").WriteString(u"Paths", u"Plugin manager", u"Manager/Scan");
  scanner_.Scan(ScanOption::Verify);
  EXPECT_THAT(problems, ElementsAre(testing::HasSubstr("settings"), testing::HasSubstr("System/Tools/Manager/Scan")));
}
