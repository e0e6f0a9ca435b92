/*
 * Passes plug-in descriptions saved elsewhere, such as "C:\VST\Old.dll|vstid=1", to LocatePlugin
 * and compares the answer with the file that should be found here. Tests put copies of a library
 * into a temporary home folder and, if they need a database, write records with Store before they
 * call Locate. Locate hands over the path of the database and not the list in memory, so what a
 * test wants to be found has to be on disk first. Several tests make the records, the identifier
 * files and the plug-in files disagree on purpose. The last test needs no folders, because it
 * checks the text format itself.
 */
#include "plugindb/PluginLocator.h"

#include <gmock/gmock.h>

#include "plugindb/InstalledPluginList.h"
#include "plugindb/PluginFolders.h"

using namespace meshlo;
namespace fs = std::filesystem;

namespace {

class LocatorTest : public testing::Test {
 protected:
  // LimitTo deletes paths before it adds the .vst folder, so it has to run before the other three
  // paths are added.
  LocatorTest() {
    PluginFormats().SetBasePathForAll(folders_.Host);
    paths_.HostPath = folders_.Host;
    folders_.LimitTo(paths_);
    paths_.AddPath({folders_.File(u".vst3"), PluginKind::Vst3Effect});
    paths_.AddPath({folders_.Host + u"Plugins/Vantic/Effects", PluginKind::NativeEffect});
    paths_.AddPath({folders_.Host + u"Plugins/Vantic/Generators", PluginKind::NativeGenerator});
    list_.Folders = {database_, folders_.Host};
  }

  /// Returns the result, with short names for the home folder and the host's folder.
  std::string Locate(StringView info, std::int32_t kind = PluginKind::None) {
    // An empty result stays empty after the replacements, which is how the tests recognize that
    // nothing was found.
    const String found = LocatePlugin(database_, paths_, info, PluginBits::Bits64, kind);
    const String home = folders_.File(u"");
    return ToUtf8(ReplaceAll(ReplaceAll(found, home, u"~/"), folders_.Host, u"Host/"));
  }
  // The name is "Delay" whatever the path is. Tests rely on this to find a file by a name that
  // differs from its file name, and to let two records compete for the same stored file. The file
  // itself need not exist.
  TPluginFileInfo Plugin(StringView path, std::int32_t kind, std::uint32_t uniqueId) const {
    TPluginFileInfo file;
    file.SetFileName(folders_.File(path));
    file.Name = u"Delay";
    file.Kind = kind;
    file.BitSize = PluginBits::Bits64;
    file.UniqueId = uniqueId;
    file.ScanFlags = ScanFlag::Verified;
    return file;
  }
  // Writes two things: the records of the plug-ins, then the list that leads from identifiers to
  // records. A test that needs an outdated identifier list repeats the first two steps without the
  // third.
  void Store(std::vector<TPluginFileInfo> files) {
    list_.AddPluginFiles(files, 0);
    list_.StoreAll();
    list_.StoreVerifiedIDs();
  }

  // Has to stay the first member, because the initializer of database_ calls folders_.File and
  // members are initialized in the order of their declaration.
  PluginFolders folders_;
  const String database_ = folders_.File(u"Database/");
  TPluginSearchPathList paths_;
  TInstalledPluginList list_;
};

}  // namespace

// The folder and the extension of the old path do not matter, and neither does the case of the
// name: DELAY.dll leads to Delay.so. The requested kind is passed on to the result, so
// Vst2Generator gives class=4 for the same file.
TEST_F(LocatorTest, FindsFilesOfOtherMachinesByName) {
  folders_.Add("Delay");
  EXPECT_EQ(Locate(u"C:\\VST\\DELAY.dll"), "~/.vst/Delay.so|class=0");
  EXPECT_EQ(Locate(u"C:\\VST\\DELAY.dll", PluginKind::Vst2Generator), "~/.vst/Delay.so|class=4");
  // Field names are read without regard to case, and spaces around a value are skipped. The field
  // vstid is read, but written back as magic. Fields that are unknown or unreadable, here "other"
  // and "guid=none", are dropped without making the search fail.
  EXPECT_EQ(Locate(u"Delay.so| Class= 4 |vstid=-7|other|guid=none"), "~/.vst/Delay.so|class=4|magic=-7");
  EXPECT_EQ(Locate(u"Echo.dll"), "");
  EXPECT_EQ(Locate(u""), "");
  EXPECT_EQ(Locate(u"Delay.component"), "") << "no such format here";
}

// Native plug-ins are asked for by name alone, and the kind decides which folder is searched: the
// same name gives a file below Effects for class 2 and one below Generators for class 3.
TEST_F(LocatorTest, FindsNativePlugins) {
  const std::string file = "Vantic Wrapper/Vantic Wrapper_x64.dylib";
  EXPECT_EQ(Locate(u"Vantic Wrapper", PluginKind::NativeEffect), "Host/Plugins/Vantic/Effects/" + file + "|class=2");
  EXPECT_EQ(Locate(u"Vantic Wrapper", PluginKind::NativeGenerator),
            "Host/Plugins/Vantic/Generators/" + file + "|class=3");
  EXPECT_EQ(Locate(u"Meshlo", PluginKind::NativeGenerator), "");
  // The path and the kind have to agree. The file below Effects counts as installed for the
  // effect, but the same path is refused for the generator.
  EXPECT_TRUE(IsInstalledPlugin(u"Vantic Wrapper", PluginKind::NativeEffect,
                                folders_.Host + u"Plugins/Vantic/Effects/" + ToUtf16(file)));
  EXPECT_FALSE(IsInstalledPlugin(u"Vantic Wrapper", PluginKind::NativeGenerator,
                                 folders_.Host + u"Plugins/Vantic/Effects/" + ToUtf16(file)));
}

// A bar separates fields, but may also be part of a file name. "Big" is installed next to
// "Big|Wet=2", so cutting the text at the first bar would not fail, but find the wrong plug-in.
TEST_F(LocatorTest, FindsNamesWithBars) {
  for (const std::string name : {"Big", "Big|Wet=2"}) {
    folders_.Add(name);
    fs::create_directories(folders_.Path() / name);
    fs::copy(TestPluginFile("Gain"), folders_.Path() / name / (name + "_x64.dylib"));
  }
  // The native plug-ins were created directly in the home folder, so this folder itself becomes a
  // search path.
  paths_.AddPath({folders_.File(u""), PluginKind::NativeEffect});
  EXPECT_EQ(Locate(u"Big|Wet=2|name=Big|Wet=2", PluginKind::NativeEffect), "~/Big|Wet=2/Big|Wet=2_x64.dylib|class=2");
  // The file name already matches, so the differing name=Delay does not lead the search elsewhere.
  EXPECT_EQ(Locate(u"/old/Big|Wet=2.so|name=Delay|vstid=5"), "~/.vst/Big|Wet=2.so|class=0|magic=5");
}

// The identifier leads to the record, and the record to the file under its new name, although
// nothing called Old is installed.
TEST_F(LocatorTest, FindsRenamedPluginsByIdentifier) {
  folders_.Add("New name");
  Store({Plugin(u".vst/New name.so", PluginKind::Vst2Effect, 1234)});
  EXPECT_THAT(Locate(u"Old.dll|vstid=1234"), testing::StartsWith("~/.vst/New name.so|class=0|magic=1234"));
  EXPECT_EQ(Locate(u"Delay.dll"), "~/.vst/New name.so") << "found by its name in the database";
  // The record is still in the database. A record alone is not enough, so the result is empty once
  // its file is gone.
  fs::remove(folders_.Path() / ".vst/New name.so");
  EXPECT_EQ(Locate(u"Old.dll|vstid=1234"), "") << "the database is outdated";
}

// Identifiers win over file names. Old.so has the identifier 1, so a request for Old with 2 gives
// New.so, and one with 3 gives nothing, although a file with the requested name exists. The loop
// checks that a path which exists here gets no preference over a foreign one.
TEST_F(LocatorTest, RejectsOtherPluginsWithTheOldName) {
  for (const char* name : {"Old", "New"}) folders_.Add(name);
  Store({Plugin(u".vst/Old.so", PluginKind::Vst2Effect, 1), Plugin(u".vst/New.so", PluginKind::Vst2Effect, 2)});
  for (const String& path : {String(u"C:\\VST\\Old.dll"), folders_.File(u".vst/Old.so")}) {
    EXPECT_THAT(Locate(path + u"|vstid=1"), testing::StartsWith("~/.vst/Old.so|class=0|magic=1"));
    EXPECT_THAT(Locate(path + u"|vstid=2"), testing::StartsWith("~/.vst/New.so|class=0|magic=2"));
    EXPECT_EQ(Locate(path + u"|vstid=3"), "");
  }
}

// The stored identifier is 0x41424344. 0x41424300 is accepted, because just its lowest byte is
// zero and the other three agree. 0x41420000 lacks two bytes and 0x41424345 has a different last
// byte, so both are refused even though the file name matches.
TEST_F(LocatorTest, AcceptsIdentifiersWithoutTheirLastLetter) {
  folders_.Add("Delay");
  Store({Plugin(u".vst/Delay.so", PluginKind::Vst2Effect, 0x41424344)});
  for (const auto& [id, isFound] : {std::pair(0x41424300, true), {0x41420000, false}, {0x41424345, false}}) {
    EXPECT_EQ(Locate(u"/old/Delay.so|vstid=" + IntToText(id)).empty(), !isFound) << id;
  }
}

// Both records are named Delay, so storing Two replaces the record of One. The old identifier list
// still leads from 1 to that record, which now describes Two.so with the identifier 2. The
// identifier in the record has to be compared with the requested one, or Two.so would be returned
// for 1.
TEST_F(LocatorTest, RejectsOtherPluginsFromAnOutdatedList) {
  for (const char* name : {"One", "Two"}) folders_.Add(name);
  Store({Plugin(u".vst/One.so", PluginKind::Vst2Effect, 1)});
  list_.Clear();
  std::vector<TPluginFileInfo> latest{Plugin(u".vst/Two.so", PluginKind::Vst2Effect, 2)};
  list_.AddPluginFiles(latest, 0);
  list_.StoreAll();  // the list of identifiers stays old, as if the disk was full
  EXPECT_EQ(Locate(u"Old.dll|vstid=1"), "");
}

TEST_F(LocatorTest, RejectsOtherPluginsFromAnOutdatedIdentifierFile) {
  folders_.Add("Two");
  Store({Plugin(u".vst/Two.so", PluginKind::Vst2Effect, 2)});
  const fs::path installed = ToUtf8(list_.InstalledFolder()), ids = installed / "Plugin IDs/VST";
  fs::create_directories(ids);
  // Both files get the same content, the record of Two.so with the identifier 2. The file for 1
  // therefore contradicts its own name and must not be used.
  for (const char* id : {"1 [64bit].NFO", "2 [64bit].NFO"}) fs::copy(installed / "Effects/VST/Delay.nfo", ids / id);
  EXPECT_EQ(Locate(u"Old.dll|vstid=1"), "");
  EXPECT_THAT(Locate(u"Old.dll|vstid=2"), testing::StartsWith("~/.vst/Two.so|class=0|magic=2"));
}

// A VST 3 plug-in can replace a VST 2 plug-in if its class GUID was derived from the old name and
// identifier. The request for Delay with 1234 gives the same GUID as the stored record, so it is
// found although the UniqueId of the record is 0. The result names the new format with class=7 and
// a guid field instead of magic.
TEST_F(LocatorTest, FindsTheVst3VersionOfAPlugin) {
  TPluginFileInfo latest = Plugin(u".vst3/Latest.vst3", PluginKind::Vst3Effect, 0);
  latest.GUID = MakeVST2ClassGUID(u"Delay", 1234, false);
  fs::create_directories(folders_.Path() / ".vst3/Latest.vst3");
  Store({latest});
  const std::string expected = "~/.vst3/Latest.vst3|class=7|guid=" + ToUtf8(GuidToText(latest.GUID));
  EXPECT_EQ(Locate(u"Old.dll|name=Delay|vstid=1234"), expected);

  // The host also has a file for each identifier. It may be left over from another plug-in.
  const fs::path installed = ToUtf8(list_.InstalledFolder()), ids = installed / "Plugin IDs/VST";
  fs::create_directories(ids);
  for (const char* id : {"1234 [64bit].NFO", "99 [64bit].NFO"})
    fs::copy(installed / "Effects/VST3/Delay.nfo", ids / id);
  // Without a name the GUID cannot be derived in full, but the identifier can be compared with the
  // one inside the stored GUID. That is 1234, so the file for 99 is refused, and 98 has no file at
  // all.
  EXPECT_EQ(Locate(u"Old.dll|vstid=1234"), expected);
  EXPECT_EQ(Locate(u"Old.dll|vstid=99"), "");
  EXPECT_EQ(Locate(u"Old.dll|vstid=98"), "");

  // If the class does not contain the identifier, the file is trusted, unless the database has other information.
  list_.Clear();
  latest.GUID = {1, 2, 3};
  Store({latest});
  // The copy from above still exists, and fs::copy would throw without this option.
  fs::copy(installed / "Effects/VST3/Delay.nfo", ids / "99 [64bit].NFO", fs::copy_options::overwrite_existing);
  EXPECT_THAT(Locate(u"Old.dll|vstid=99"), testing::StartsWith("~/.vst3/Latest.vst3|class=7"));
  list_.Clear();
  // The database now has the GUID {4, 5, 6}, while the file for 99 still contains {1, 2, 3}. This
  // contradiction makes the file unusable.
  latest.GUID = {4, 5, 6};
  Store({latest});
  EXPECT_EQ(Locate(u"Old.dll|vstid=99"), "");
}

// Adds a minimal Audio Unit format for the duration of the test. Its LocatePluginFile finds
// nothing and no file called Delay is created, so the answer has to come from the database.
// GetPluginIDText gives "7" for this unit, whereas the entry added below has an identifier in
// another form.
TEST_F(LocatorTest, ConvertsOldIdentifiersOfAudioUnits) {
  struct AudioUnits : TPluginFormat {
    AudioUnits() : TPluginFormat(u"AU", PluginKind::AudioUnitEffect, FormatFlag::HasIdentifiers) {}
    bool IsSamePlugin(TPluginFileInfo&, TPluginFileInfo&, unsigned) const override { return false; }
    void ListPlugins(StringView, std::int32_t, std::vector<TPluginFileInfo>&) override {}
    std::unique_ptr<TBaseAudioPlugin> CreatePlugin(TAudioPluginHostIf*, const TPluginRecord&,
                                                   const THostSettings&) const override {
      return nullptr;
    }
    String GetPluginIDText(const TPluginFileInfo& file) const override { return IntToText(file.GUID[0]); }
    String LocatePluginFile(std::span<const String>, const TPluginFileInfo&, TPluginIdentity&) const override {
      return {};
    }
  };
  PluginFormats().Add(std::make_unique<AudioUnits>());
  TPluginFileInfo unit = Plugin(u"Delay", PluginKind::AudioUnitEffect, 0);
  unit.GUID[0] = 7;
  Store({unit});
  TNFOFile ids(list_.InstalledFolder() + String(VerifiedIDsFile));
  // Has to follow Store, which writes identifiers too.
  ids.WriteString(u"AU:64:aufx dely", u"Effects/AudioUnit/Delay.NFO");
  ids.Save();
  EXPECT_THAT(Locate(u"|class=9|guid=" + GuidToText(unit.GUID)), testing::HasSubstr("Delay|class=9"));
  // The format was added to a registry that is shared with the other tests, and one of them
  // expects that .component files are not supported.
  EndPluginFormats();
}

// Fields without a value are left out of the text, so a kind alone gives "/a|class=5". An
// identifier with its highest bit set must survive the way through the text, and an empty path
// must not prevent the fields from being read.
TEST(PluginID, ConvertsToAndFromText) {
  TPluginIdentity identity;
  EXPECT_EQ(ParsePluginID(u"/a/b.so", identity), u"/a/b.so");
  EXPECT_EQ(identity.Kind, PluginKind::None);
  EXPECT_EQ(FormatPluginID(u"/a", {.Kind = 5}), u"/a|class=5");
  const TPluginIdentity full{7, 0xFFFFFFFF, MakeVST2ClassGUID(u"a", 1, false), PluginBits::Unknown};
  EXPECT_EQ(ParsePluginID(FormatPluginID({}, full), identity), u"");
  EXPECT_EQ(identity.Kind, 7);
  EXPECT_EQ(identity.UniqueId, 0xFFFFFFFF);
  EXPECT_EQ(identity.GUID, full.GUID);
  // Parts of these paths look like fields, as "b=c/name" does. The path has to come back whole and
  // the real fields behind it must still be read.
  for (const StringView path : {u"/a|b/c|d.so", u"/a|b=c/name|=.so"}) {
    EXPECT_EQ(ParsePluginID(FormatPluginID(path, full), identity), path);
    EXPECT_EQ(identity.Kind, 7);
  }
}
