/*
 * Checks how the plug-in formats scan folders, compare files and find a moved plug-in again. The
 * tests copy probe libraries into temporary folders, run a format over them and compare names or
 * paths with what the layout should give. Some build a format object of their own, others ask the
 * shared registry behind PluginFormats(), which the test for format libraries extends and finally
 * ends. The last test stands apart and checks the quoting of a command line.
 */
#include <gmock/gmock.h>

#include "bindings/CocoaBridge.h"
#include "platform/Executables.h"
#include "platform/FileNames.h"
#include "platform/ShellFolders.h"
#include "plugindb/GenericFormat.h"
#include "plugindb/NativeFormat.h"
#include "plugindb/PluginVerifier.h"
#include "plugindb/VstFormat.h"
#include "support/HomeFolder.h"
#include "support/Paths.h"

using namespace meshlo;
namespace fs = std::filesystem;
using testing::ElementsAre;

namespace {

// The name comes from the path, so records with the same file name also agree in Name unless a
// test changes it. Without verified, ScanFlags keeps its default.
TPluginFileInfo Plugin(std::int32_t kind, StringView path, std::uint32_t uniqueId = 0, bool verified = false) {
  TPluginFileInfo file;
  file.Kind = kind;
  file.SetFileName(path);
  file.Name = ExtractFileNameNoExt(path);
  file.UniqueId = uniqueId;
  if (verified) file.ScanFlags = ScanFlag::Verified;
  return file;
}

// Checks kind, width and existence of each result on the way, so that callers need to compare
// names alone. The names keep the order of the scan.
std::vector<std::string> Find(TPluginFormat& format, StringView folder, std::int32_t kind) {
  std::vector<TPluginFileInfo> files;
  format.ListPlugins(folder, kind, files);
  std::vector<std::string> names;
  for (const TPluginFileInfo& file : files) {
    EXPECT_EQ(file.Kind, kind);
    EXPECT_EQ(file.BitSize, PluginBits::Bits64);
    EXPECT_TRUE(format.PluginFileExists(file));
    names.push_back(ToUtf8(file.Name));
  }
  return names;
}

void Copy(const std::string& source, const fs::path& target) {
  fs::create_directories(target.parent_path());
  // Throws if the target exists already, so each call in a test needs a new target.
  fs::copy(source, target);
}

}  // namespace

TEST(PluginFormats, AreFoundByKind) {
  // An empty Format means that no format takes the kind, as the null result becomes an empty view
  // below. Two kinds can share a format: 0 and 4 both lead to VST.
  const struct {
    std::int32_t Kind;
    StringView Format;
  } cases[] = {{-1, u""}, {0, u"VST"}, {1, u""}, {3, u"OV"}, {4, u"VST"}, {5, u""}, {6, u""}, {8, u"VST3"}};
  for (const auto& one : cases) {
    const TPluginFormat* format = PluginFormats().FindFormatForKind(one.Kind);
    EXPECT_EQ(format ? StringView(format->Name) : StringView(), one.Format) << one.Kind;
  }
}

TEST(PluginFormats, RejectGeneralFoldersOfTheUser) {
  const HomeFolder home;
  const TPluginFormat& vst = *PluginFormats().FindFormatById(PluginKind::Vst2Effect);
  const String folder = GetHomeFolder();
  // The home folder is refused in capitals and with a closing slash too, so the comparison has to
  // ignore both. It must cover the whole path and not just its start, or Music below would be
  // refused as well.
  for (const String& refused :
       {String(), folder, UpperCase(folder) + u"/", folder + u"/desktop", GetDocumentsFolder()}) {
    EXPECT_FALSE(vst.CanScanFolder(refused)) << ToUtf8(refused);
  }
  EXPECT_TRUE(vst.CanScanFolder(folder + u"/Music"));
}

TEST(PluginFormats, ListLibrariesAndBundles) {
  const TemporaryFolder folder, elsewhere;
  const std::string vst2 = TestPluginsDir() + "/Vst2Probe.so", vst3 = TestPluginsDir() + "/Vst3Probe.so";
  Copy(vst2, folder.Path() / "Plain.so");
  Copy(vst2, folder.Path() / "Maker/Deep.SO");
  // A .vst folder with a library of its own name counts as one plug-in, so Inner.so must not be
  // listed. Pack.vst has no Pack.so, and its Packed.so is therefore listed by itself.
  Copy(vst2, folder.Path() / "Folder.vst/Folder.so");
  Copy(vst2, folder.Path() / "Folder.vst/Inner.so");
  Copy(vst2, folder.Path() / "Pack.vst/Packed.so");
  // This file and the next two end in .so but must be missing from the results: one lies too deep
  // in a bundle, one is a library of another kind, one is plain text.
  Copy(vst2, folder.Path() / "Apart.vst/Contents/MacOS/Apart.so");
  Copy(SharedDir() + "/libtessel_x64.dylib", folder.Path() / "Shared.so");
  Copy(SourceDir() + "/README.md", folder.Path() / "Text.so");
  // The byte FF is no valid UTF-8, so the name shows U+FFFD in its place. Find also requires that
  // the file exists, so the stored path must still lead to the real bytes.
  Copy(vst2, folder.Path() / "No text \xFF.so");
  Copy(vst3, folder.Path() / "New.vst3/" MESHLO_BUNDLE_FOLDER "/New.so");
  // The outer Pack.vst3 is an ordinary folder around the bundle of the same name. The plug-in must
  // be listed once, and its location is the inner folder.
  Copy(vst3, folder.Path() / "Pack.vst3/Pack.vst3/" MESHLO_BUNDLE_FOLDER "/Pack.so");
  Copy(vst2, elsewhere.Path() / "Far.so");
  // Links are followed, which is how Far gets into the list. The link back to the top makes a
  // circle, so the scan has to notice folders it has already visited to come to an end and to list
  // Plain once.
  fs::create_directory_symlink(elsewhere.Path(), folder.Path() / "linked");
  fs::create_directory_symlink(folder.Path(), folder.Path() / "Maker/back");
  fs::create_directory_symlink("/proc", folder.Path() / "processes");
  TPluginFormatVST2 old;
  TPluginFormatVST3 latest;
  EXPECT_THAT(Find(old, folder.File(u""), PluginKind::Vst2Effect),
              ElementsAre("Folder", "Deep", "No text \uFFFD", "Packed", "Plain", "Far"));
  EXPECT_THAT(Find(latest, folder.File(u""), PluginKind::Vst3Effect), ElementsAre("New", "Pack"));
  EXPECT_THAT(Find(old, u" ", PluginKind::Vst2Effect), ElementsAre());

  TPluginIdentity identity;
  // The first folder does not exist, and the search must go on to the second.
  const String folders[] = {folder.File(u"missing/"), folder.File(u"")};
  const auto locate = [&](TPluginFormat& format, StringView path) {
    return format.LocatePluginFile(folders, Plugin(format.Id, path), identity);
  };
  // The old directory does not matter, nor do letter case and extension: C:/VST/deep.dll leads to
  // Maker/Deep.SO. The same holds between a bundle and a single library, as Deep.vst shows.
  EXPECT_EQ(locate(old, u"C:/VST/deep.dll"), folder.File(u"Maker/Deep.SO"));
  EXPECT_EQ(locate(old, u"/Library/Folder.vst"), folder.File(u"Folder.vst"));
  EXPECT_EQ(locate(old, u"/Library/Deep.vst"), folder.File(u"Maker/Deep.SO"));
  EXPECT_EQ(locate(old, u"/usr/lib/vst/pack/Packed.so"), folder.File(u"Pack.vst/Packed.so"));
  EXPECT_EQ(locate(latest, u"Pack.vst3"), folder.File(u"Pack.vst3/Pack.vst3"));
  EXPECT_EQ(locate(latest, u"new"), folder.File(u"New.vst3"));
  EXPECT_EQ(identity.Kind, PluginKind::Vst3Effect);
  EXPECT_EQ(locate(old, u"Gone.so"), u"");
  // A failed search resets the identity that the search before it had filled.
  EXPECT_EQ(identity.Kind, PluginKind::None);
}

TEST(PluginFormats, DetectFilesOfTheSamePlugin) {
  using namespace PluginKind;
  const TPluginFormatVST2 vst2;
  const TPluginFormatVST3 vst3;
  const TPluginFormatOV native;
  auto vst3Class = Plugin(Vst3Effect, u"/c/Delay.vst3", 0, true), waves = Plugin(Vst2Effect, u"/a/Delay.so", 5, true);
  // The class id is made from the name and id 5 of the VST 2 plug-in, which is what links the two
  // formats in the cases below.
  vst3Class.GUID = MakeVST2ClassGUID(u"Delay", 5, false);
  waves.Vendor = u"Waves";
  // Without options a VST effect and generator can be the same plug-in, but VST 2 and VST 3 files
  // cannot. Different ids, such as 1 and 2, separate two files once both are verified; before that
  // the name decides, without regard to case or an _x64 ending. Vst3WithVst2 joins the formats if
  // the class id fits, so id 5 matches and 6 does not, and the variant for Waves also needs that
  // vendor. Native files must agree in kind.
  const struct {
    const TPluginFormat& Format;
    TPluginFileInfo A, B;
    unsigned Options;
    bool Same;
  } cases[] = {
      {vst2, Plugin(Vst2Effect, u"/a/Delay.so"), Plugin(Vst2Generator, u"/b/delay_x64.so"), 0, true},
      {vst2, Plugin(Vst2Effect, u"/a/Delay.so", 1, true), Plugin(Vst2Generator, u"/b/Delay.so", 2), 0, true},
      {vst2, Plugin(Vst2Effect, u"/a/Delay.so", 1, true), Plugin(Vst2Generator, u"/b/Delay.so", 2, true), 0, false},
      {vst2, Plugin(Vst2Effect, u"/a/Delay.so"), Plugin(Vst3Effect, u"/b/Delay.vst3"), 0, false},
      {vst3, Plugin(Vst3Effect, u"/a/Delay.vst3"), Plugin(Vst3Generator, u"/b/Delay.vst3"), 0, true},
      {vst3, vst3Class, Plugin(Vst2Effect, u"/a/Delay.so", 5, true), 0, false},
      {vst3, vst3Class, Plugin(Vst2Effect, u"/a/Delay.so", 5, true), CombineOption::Vst3WithVst2, true},
      {vst3, vst3Class, Plugin(Vst2Effect, u"/a/Delay.so", 6, true), CombineOption::Vst3WithVst2, false},
      {vst3, vst3Class, Plugin(Vst2Effect, u"/a/Delay.so", 5, true), CombineOption::Vst3WithVst2OfWaves, false},
      {vst3, vst3Class, waves, CombineOption::Vst3WithVst2OfWaves, true},
      {native, Plugin(NativeEffect, u"/a/Gain.dylib"), Plugin(NativeEffect, u"/A/Gain_x64.dylib"), 0, true},
      {native, Plugin(NativeEffect, u"/a/Gain.dylib"), Plugin(NativeGenerator, u"/a/Gain.dylib"), 0, false},
  };
  for (const auto& one : cases) {
    TPluginFileInfo a = one.A, b = one.B;
    // The difference of the pointers is the index of the case, printed when it fails.
    EXPECT_EQ(one.Format.IsSamePlugin(a, b, one.Options), one.Same) << &one - cases;
  }
  // The id 0 does not contradict 1, while 2 and 1 do. Unlike the comparison of plug-ins, this one
  // heeds the case of the path.
  EXPECT_TRUE(vst2.IsSameFile(Plugin(Vst2Effect, u"/a"), Plugin(Vst2Generator, u"/a", 1)));
  EXPECT_FALSE(vst2.IsSameFile(Plugin(Vst2Effect, u"/a", 2), Plugin(Vst2Generator, u"/a", 1)));
  EXPECT_FALSE(vst2.IsSameFile(Plugin(Vst2Effect, u"/A"), Plugin(Vst2Generator, u"/a")));
}

TEST(PluginFormats, FindTheHostsOwnPlugins) {
  const TemporaryFolder folder;
  const fs::path effects = folder.Path() / "Plugins/Vantic/Effects";
  // Two of these four copies count: a folder needs a library named after itself with _x64, or the
  // shared library name. Old.dylib lacks the ending, and File is not a folder.
  Copy(TestPluginFile("Gain"), effects / "Gain/Gain_x64.dylib");
  Copy(TestPluginFile("Gain"), effects / "Shared/libVanticPlug_x64.dylib");
  Copy(TestPluginFile("Gain"), effects / "Old/Old.dylib");
  Copy(TestPluginFile("Gain"), effects / "File");
  constexpr std::string_view vendor = "ps_vendorname=Maker";
  ReplaceFile((effects / "Gain/plugin.nfo").u16string(), std::as_bytes(std::span(vendor)));
  TPluginFormatOV native;
  native.BasePath = folder.File(u"");
  const String place = native.GetDefaultSearchPaths()[0].Path;
  std::vector<TPluginFileInfo> files;
  native.ListPlugins(place, PluginKind::NativeEffect, files);
  ASSERT_EQ(files.size(), 2u);
  EXPECT_EQ(files[0].Vendor, u"Maker");
  EXPECT_EQ(files[1].Name, u"Shared");
  EXPECT_EQ(files[1].FileName, place + u"Shared/libVanticPlug_x64.dylib");
  // The shared library name is the same for different plug-ins, so the folder has to supply the
  // name.
  EXPECT_EQ(native.GetPluginNameFromFile(files[1].FileName), u"Shared");
  EXPECT_TRUE(native.CanScanFolder(UpperCase(place)));
  // A folder above the search path is refused, even though the plug-ins lie below it.
  EXPECT_FALSE(native.CanScanFolder(folder.File(u"Plugins/")));

  TPluginIdentity identity;
  const String folders[] = {place};
  EXPECT_EQ(native.LocatePluginFile(folders, files[0], identity), files[0].FileName);
  // This name climbs out of Effects and back to the existing Gain folder. The empty result
  // therefore comes from the form of the name and not from a missing file.
  files[0].Name = u"../Effects/Gain";
  EXPECT_EQ(native.LocatePluginFile(folders, files[0], identity), u"") << "names from projects are not trusted";
}

TEST(PluginFormats, CanComeFromLibraries) {
  const TemporaryFolder folder;
  Copy(TestPluginFile("Generic"), folder.Path() / "System/Plugin Formats/Generic_x64.dylib");
  // The quote turns the first line into a remark. The names may come with or without extension and
  // _x64, and two libraries are expected from the whole list.
  constexpr std::string_view list = "'A=Generic\nMissing=None\nLevel=Generic.dylib\nAgain=Generic_x64.dylib";
  ReplaceFile(folder.File(u"System/Plugin Formats/formats.txt"), std::as_bytes(std::span(list)));
  EXPECT_EQ(ListFormatLibraries(folder.File(u"")).size(), 2u);
  // The second round checks that repeated initialization leaves the lookups below intact.
  for (int i = 0; i < 2; ++i) InitGenericFormats(folder.File(u""), true);

  EXPECT_EQ(PluginFormats().FindFormatForKind(PluginKind::NativeEffect)->Name, u"OV")
      << "the identifier is already in use";
  TPluginFormat* format = PluginFormats().FindFormatForKind(PluginKind::AudioUnitGenerator);
  ASSERT_TRUE(format);
  EXPECT_EQ(format->Name, u"Level format");
  EXPECT_EQ(format->Flags, 256u + 16);
  std::vector<TPluginFileInfo> files;
  format->ListPlugins({}, PluginKind::None, files);
  ASSERT_EQ(files.size(), 2u);
  EXPECT_EQ(files[0].Kind, PluginKind::AudioUnitEffect);
  EXPECT_EQ(files[0].BitSize, PluginBits::Unknown);
  EXPECT_EQ(files[0].Vendor, String(127, u'v'));
  EXPECT_EQ(files[1].Kind, PluginKind::AudioUnitGenerator);
  EXPECT_EQ(files[1].BitSize, PluginBits::Bits64);
  EXPECT_EQ(format->GetPluginIDText(files[0]), u"Level 7");
  EXPECT_TRUE(
      format->CreatePlugin(nullptr, MakePluginRecord(PluginKind::AudioUnitEffect, u"Level", {}), THostSettings())
          ->Valid);

  ASSERT_TRUE(BindQuenloCocoa());  // loads VST 2 plug-ins
  for (const std::int32_t kind : {PluginKind::AudioUnitEffect, PluginKind::Vst2Effect, PluginKind::Vst3Effect}) {
    TPluginFileInfo file = Plugin(kind, u"/missing", 7);
    // Both the id 7 and this class id are set, so that the record shows which of them is passed
    // on: the Audio Unit effect keeps both, the VST kinds neither.
    file.GUID[0] = 1;
    const TPluginRecord record = LoadToVerify(file)->Record;
    const bool isVst = kind != PluginKind::AudioUnitEffect;
    EXPECT_EQ(std::int32_t{record.SubPluginId}, isVst ? 0 : 7) << kind;
    EXPECT_EQ(record.ClassId, isVst ? TGuid() : file.GUID) << kind;
  }
  // Comes last because format points to a registered format.
  EndPluginFormats();
}

TEST(PluginManager, ReceivesQuotedParameters) {
  // Quotes inside the caption are doubled within the outer pair. The missing path leaves no trace
  // in the result.
  EXPECT_EQ(BuildManagerCommandLine(true, u"/Host/", u"My \"host\"", u"/missing"),
            u"-ovpath \"/Host/\" -ovcaption \"My \"\"host\"\"\" -deepscan");
}
