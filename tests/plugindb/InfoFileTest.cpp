/*
 * Writes and reads the text files that describe one installed plug-in. One test stores a plug-in,
 * checks the exact text and compares what is read back; others put hand-written text through Read
 * to see which input is tolerated and which gives no plug-in at all. The last test covers the
 * macros that replace folders in stored paths.
 */
#include <gmock/gmock.h>

#include "plugindb/PluginInfoFile.h"
#include "support/TemporaryFolder.h"

using namespace meshlo;

namespace {

class InfoFileTest : public testing::Test {
 protected:
  // Replaces the one file at path_ on each call, so a test can later read the last text again with
  // other options.
  std::unique_ptr<TInstalledPlugin> Read(std::string_view text) const {
    ReplaceFile(path_, std::as_bytes(std::span(text)));
    return ReadPluginInfoFile(path_, places_, false);
  }
  std::string Text() const {
    const auto bytes = ReadFile(path_);
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
  }

  // Must stay the first member, since path_ and places_ are built from it.
  const TemporaryFolder folder_;
  const String path_ = folder_.File(u"a.nfo");
  const TDatabaseFolders places_{folder_.File(u"Database/"), folder_.File(u"Host/")};
};

}  // namespace

TEST_F(InfoFileTest, KeepsAllProperties) {
  auto file = std::make_unique<TPluginFileInfo>();
  // A line break would end the entry, so it is stored as a space. The second equals sign survives
  // because the value begins after the first one.
  file->Name = u"Delay = 2\nlines";
  file->FileName = places_.Host + u"Plugins/VST/Delay.so";
  file->Kind = PluginKind::Vst2Generator;
  file->PlugType = PluginType::Generator;
  file->BitSize = PluginBits::Bits64;
  file->Arch = 3;
  file->UniqueId = 0xFFFFFFFF;
  file->GUID = MakeVST2ClassGUID(u"Delay", 1, false);
  file->Date = 45000.25;
  // This is 21474836480, too large for 32 bits, so a narrower number anywhere on the way would
  // lose it.
  file->Size = std::int64_t{5} << 32;
  file->ScanFlags = ScanFlag::Verified | ScanFlag::FromInfoFile | ScanFlag::New | ScanFlag::NoPlugin;
  file->Vendor = u"Żółw";
  file->Category = u"Echo";
  TInstalledPlugin plugin;
  plugin.Name = u"My delay";
  plugin.StateFileName = places_.Database + u"Installed/My delay.ovs";
  plugin.AddFile(std::move(file), true);
  WritePluginInfoFile(path_, places_, plugin);
  // Compares just the start of the text, beginning with the UTF-8 byte order mark. The paths below
  // the two folders of places_ must appear with macros, so that the file stays valid when these
  // folders move.
  EXPECT_THAT(Text(),
              testing::StartsWith("\xEF\xBB\xBF"
                                  "fileversion=2\niconindex=48\ncolor=$40B6F6\ntip=VST / 64 bit\n"
                                  "ps_name=My delay\nps_presetfilename=%OVPluginDBPath%/Installed/My delay.ovs\n"
                                  "ps_files=1\nps_file_name_0=Delay = 2 lines\n"
                                  "ps_file_filename_0=%OVPath%/Plugins/VST/Delay.so\nps_file_plugclass_0=4\n"));
  // The largest 32-bit id is written as a signed number.
  EXPECT_THAT(Text(), testing::HasSubstr("\nps_file_magic_0=-1\n"));
  // Four flags went in, but 49 is 32 + 16 + 1: New is not kept.
  EXPECT_THAT(Text(), testing::HasSubstr("\nps_file_scanflags_0=49\n"));

  const auto read = ReadPluginInfoFile(path_, places_, false);
  ASSERT_TRUE(read && read->FileCount() == 1);
  EXPECT_EQ(read->Name, plugin.Name);
  EXPECT_EQ(read->StateFileName, plugin.StateFileName);
  const TPluginFileInfo &a = plugin.BestFile(), &b = read->BestFile();
  EXPECT_TRUE(TPluginFileInfo::MatchFileInfos(a, b, 31));
  EXPECT_EQ(b.Name, u"Delay = 2 lines");
  EXPECT_EQ(b.Kind, a.Kind);
  EXPECT_EQ(b.PlugType, a.PlugType);
  EXPECT_EQ(b.Date, a.Date);
  EXPECT_EQ(b.Size, a.Size);
  EXPECT_EQ(b.ScanFlags, a.ScanFlags & ~ScanFlag::New);
  EXPECT_EQ(b.Vendor, a.Vendor);
  EXPECT_EQ(b.Category, a.Category);
}

TEST_F(InfoFileTest, ReadsFilesOfOtherPrograms) {
  const std::string file = "ps_file_filename_0=/a.so\nps_file_plugclass_0=0\n";
  // The first usable ps_name wins, in any letter case. The remark, the key with a blank before the
  // equals sign and the empty value are passed over, which leaves Delay ahead of Later. The count
  // of 9999999 must not be taken literally, as just two files follow.
  const auto plugin = Read(
      "fileversion=2\n'ps_name=remark\nps_name =blank\nPS_Name=\nps_NAME=Delay\nps_name=Later\nps_files=9999999\n" +
      file + "ps_file_size_0=many\nps_file_guid_0={no}\nps_file_type_0=7\nps_file_filename_1=/b.so\n");
  ASSERT_TRUE(plugin);
  EXPECT_EQ(plugin->Name, u"Delay");
  EXPECT_EQ(plugin->FileCount(), 1) << "a file without a kind is ignored";
  // Values that cannot be read fall back to defaults: "many" becomes 0 and type 7 Unknown. The
  // missing width counts as 32 bit.
  EXPECT_EQ(plugin->BestFile().Size, 0);
  EXPECT_EQ(plugin->BestFile().PlugType, PluginType::Unknown);
  EXPECT_EQ(plugin->BestFile().BitSize, PluginBits::Bits32);
  // A newer version, a count of zero, an empty text and a missing file each give null instead of
  // an empty plug-in.
  EXPECT_FALSE(Read("fileversion=3\nps_files=1\n" + file));
  EXPECT_FALSE(Read("fileversion=2\nps_files=0\n" + file));
  EXPECT_FALSE(Read(""));
  EXPECT_FALSE(ReadPluginInfoFile(folder_.File(u"missing"), places_, true));
}

// Text without fileversion has one set of properties for all files. The single native path yields
// two files, Tone.dylib and the derived Tone_x64.dylib, which makes three with the VST 3 file.
// Class 3 makes that one a generator too, and of the flags 9 just Verified remains.
TEST_F(InfoFileTest, ReadsTheFirstVersion) {
  const auto plugin = Read(
      "ps_name=Tone\nps_plugclass=3\nps_scanflags=9\nps_vendorname=Me\nps_pluginfilename_ov=/p/Tone.dylib\n"
      "ps_pluginfilename_vst3_64=/p/Tone.vst3\n");
  ASSERT_TRUE(plugin);
  EXPECT_EQ(plugin->FileCount(), 3);
  EXPECT_EQ(plugin->BestKind, PluginKind::NativeGenerator);
  EXPECT_EQ(plugin->GetFileName(PluginKind::NativeGenerator, PluginBits::Bits32), u"/p/Tone.dylib");
  EXPECT_EQ(plugin->GetFileName(PluginKind::NativeGenerator, PluginBits::Bits64), u"/p/Tone_x64.dylib");
  const TPluginFileInfo* vst3 = plugin->FindFile(PluginKind::Vst3Generator, PluginBits::Bits64);
  ASSERT_TRUE(vst3);
  EXPECT_EQ(vst3->Kind, PluginKind::Vst3Generator);
  EXPECT_EQ(vst3->ScanFlags, ScanFlag::Verified);
  EXPECT_EQ(vst3->Vendor, u"Me");
}

TEST_F(InfoFileTest, FindsTheStateFileNextToIt) {
  ReplaceFile(folder_.File(u"a.ovs"), {});
  // Called to write the text; the plug-in is read again below. With true, the missing /gone.ovs
  // gives way to a.ovs beside a.nfo; with false, the stored path stays.
  Read("fileversion=2\nps_files=1\nps_presetfilename=/gone.ovs\nps_file_plugclass_0=0\n");
  EXPECT_EQ(ReadPluginInfoFile(path_, places_, true)->StateFileName, folder_.File(u"a.ovs"));
  EXPECT_EQ(ReadPluginInfoFile(path_, places_, false)->StateFileName, u"/gone.ovs");
}

TEST(PathMacro, StandsForAFolder) {
  // The folder matches in any case and with or without its closing slash, but just up to a
  // separator, so "/Host 2" is not below "/Host". An empty folder replaces nothing.
  const struct {
    StringView Path, Folder, Stored;
  } cases[] = {
      {u"/Host/Plugins/a", u"/Host/", u"%OVPath%/Plugins/a"},
      {u"/host/Plugins/a", u"/Host", u"%OVPath%/Plugins/a"},
      {u"/elsewhere/a", u"/Host/", u"/elsewhere/a"},
      {u"/Host 2/a", u"/Host/", u"/Host 2/a"},
      {u"/Host/a", u"", u"/Host/a"},
  };
  for (const auto& one : cases) {
    EXPECT_EQ(MakeMacroPath(one.Path, one.Folder, HostPathMacro), one.Stored);
    // Letter case can change on the way: /host/Plugins/a comes back as /Host/Plugins/a.
    EXPECT_TRUE(SameText(ExpandPathMacro(one.Stored, one.Folder, HostPathMacro), one.Path));
  }
  // The folder contains the macro itself. Inserted text must not be expanded again, or the
  // replacement would never end.
  EXPECT_EQ(ExpandPathMacro(u"%ovpath%/a:%OVPATH%/b", u"/%OVPath%/", HostPathMacro), u"/%OVPath%/a:/%OVPath%/b");
}
