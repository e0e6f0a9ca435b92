/*
 * Checks the conversions that the plug-in database is built on: kinds to names and folders, file
 * names to plain names, VST 2 identifiers to class GUIDs, and stored paths to local ones. The last
 * two tests add files to a TInstalledPlugin one after the other and check which of them it keeps
 * and what it derives from them. File supplies these records and hands over their ownership, since
 * AddFile takes a unique_ptr.
 */
#include <gtest/gtest.h>

#include "plugindb/DatabasePaths.h"
#include "plugindb/InstalledPlugin.h"

namespace meshlo {
namespace {

std::unique_ptr<TPluginFileInfo> File(std::int32_t kind, std::uint8_t bitSize,
                                      StringView fileName = u"/p/Name_x64.so") {
  auto file = std::make_unique<TPluginFileInfo>();
  file->Kind = kind;
  file->BitSize = bitSize;
  file->FileName = fileName;
  file->ScanFlags = ScanFlag::Verified;
  return file;
}

// Kinds are written as numbers here, so the test also fails if an enumerator gets another value.
// These numbers occur in stored texts such as class=4.
TEST(PluginKinds, ConvertToFamiliesNamesAndFolders) {
  EXPECT_EQ(KindName(3, true), u"OV");
  EXPECT_EQ(KindName(3, false), u"OV (gen)");
  EXPECT_EQ(KindName(6, false), u"");
  EXPECT_EQ(KindName(11, true), u"");
  // KindFor changes the role of a kind and keeps its format: 4 becomes 0 for an effect, and 0
  // becomes 4 for a generator. A kind without a counterpart, such as 6, is returned as it is.
  EXPECT_EQ(KindFor(true, 4), 0);
  EXPECT_EQ(KindFor(false, 0), 4);
  EXPECT_EQ(KindFor(false, 9), 10);
  EXPECT_EQ(KindFor(true, 6), 6);
  EXPECT_EQ(KindFromExtension(u"a/b.VST3"), 7);
  EXPECT_EQ(KindFromExtension(u"a/b"), 0);
  EXPECT_EQ(RoleKindFolder(3, KnownState::No, KnownState::Yes), u"Generators/Vantic/");
  // If neither role is known, the folder for the role is left out.
  EXPECT_EQ(RoleKindFolder(0, KnownState::Unknown, KnownState::Unknown), u"VST/");
}

// The formats appear in the order of the array, while the type they share is named once. Without
// any bit size the text is a question mark and not empty.
TEST(PluginKinds, DescribesTheFormatsOfAPlugin) {
  const std::int32_t kinds[] = {7, 0};
  const KindDescription text = DescribeKinds(kinds, DescribeBits::Bits32 | DescribeBits::Bits64, 0,
                                             DescribeOption::ShortSeparator | DescribeOption::Verified);
  EXPECT_EQ(text.Format, u"VST3+VST");
  EXPECT_EQ(text.Type, u"Effect");
  EXPECT_EQ(text.BitSize, u"32+64");
  EXPECT_EQ(DescribeKinds(kinds, 0, 0, 0).BitSize, u"?");
}

// The decoration has to stand directly before the extension or at the end of the name. "(32bit)"
// is recognized, but "(64 bit)" with a space is not, and "X64" at the beginning belongs to the
// name.
TEST(PluginKinds, StripsBitnessOnlyFromTheEndOfTheName) {
  const std::pair<StringView, StringView> cases[] = {
      {u"/f/Synth_x64.so", u"/f/Synth.so"},
      {u"Synth [X64].vst3", u"Synth.vst3"},
      {u"Synth64.so", u"Synth.so"},
      {u"Synth (64 bit).so", u"Synth (64 bit).so"},
      {u"X64 Synth Two.so", u"X64 Synth Two.so"},
      {u"Synth (32bit)", u"Synth"},
  };
  for (const auto& [name, stripped] : cases) EXPECT_EQ(StripBitnessDecoration(name), stripped);
  EXPECT_EQ(MakeSafeFileName(u".a/b:c"), u"-a-b-c");
}

TEST(PluginKinds, DerivesTheClassIdOfAVst2Plugin) {
  // The text is made of the fixed start 565354, the identifier 41424344 and the name in lower
  // case, 6162 for "ab", then filled with zeros to 16 bytes. The GUID below has the same digits in
  // the same order.
  EXPECT_EQ(MakeVST2ClassIDText(u"Ab", 0x41424344, false, true), u"56535441424344616200000000000000");
  const TGuid guid = MakeVST2ClassGUID(u"Ab", 0x41424344, false);
  EXPECT_EQ(GuidToText(guid), u"{56535441-4243-4461-6200-000000000000}");
  TGuid again;
  EXPECT_TRUE(TextToGuid(GuidToText(guid), again));
  EXPECT_EQ(again, guid);
  // The final g is no hexadecimal digit. A failed conversion also clears the GUID that the call
  // above had filled.
  EXPECT_FALSE(TextToGuid(u"{56535441-4243-4461-6200-00000000000g}", again));
  EXPECT_TRUE(IsEmptyGuid(again));
}

// The beginning of a stored path is recognized without regard to case and replaced by the local
// folder. A relative path is placed below Installed, with or without a slash at the end of the
// database folder.
TEST(DatabasePaths, ConvertsPathsOfOtherMachines) {
  EXPECT_EQ(ResolveInstalledPath(u"/db", u"/DB/installed/Effects/A.ovs"), u"/db/Installed/Effects/A.ovs");
  EXPECT_EQ(ResolveInstalledPath(u"/db/", u"Effects/A.ovs"), u"/db/Installed/Effects/A.ovs");
  EXPECT_EQ(VerifiedIDKey(u"id", 8, PluginBits::Bits64), u"VST3:64:id");
}

// A slot is a format with a bit size, and the role does not count. The generator therefore
// replaces the first effect: two files remain, and asking for the effect gives Other.so. The
// displayed name keeps "_x64", while FileKey is "name", without the decoration and in lower case.
TEST(InstalledPlugin, KeepsOneFileForEachFormatAndPrefersNative) {
  TInstalledPlugin plugin;
  plugin.AddFile(File(PluginKind::Vst2Effect, PluginBits::Bits64), true);
  EXPECT_EQ(plugin.Name, u"Name_x64");
  plugin.AddFile(File(PluginKind::Vst2Effect, PluginBits::Bits32), true);
  // The same slot as the first.
  plugin.AddFile(File(PluginKind::Vst2Generator, PluginBits::Bits64, u"/p/Other.so"), true);
  EXPECT_EQ(plugin.FileCount(), 2);
  EXPECT_EQ(plugin.GetFileName(PluginKind::Vst2Effect, PluginBits::Bits64), u"/p/Other.so");
  EXPECT_EQ(plugin.FindFile(PluginKind::Vst2Effect, PluginBits::Bits32)->FileKey, u"name");
  plugin.AddFile(File(PluginKind::NativeGenerator, PluginBits::Bits64), true);
  EXPECT_EQ(plugin.BestKind, PluginKind::NativeGenerator);
  EXPECT_EQ(plugin.GeneratorState(), KnownState::Yes);
  plugin.RemoveFile(PluginKind::NativeGenerator, PluginBits::Bits64, true);
  // The best kind is remembered after its file was removed. BestFile then returns the shared empty
  // record, which is why addresses are compared here.
  EXPECT_EQ(plugin.BestKind, PluginKind::NativeGenerator);
  EXPECT_EQ(&plugin.BestFile(), &TInstalledPlugin::NoPluginFile());
  EXPECT_EQ(plugin.EffectState(), KnownState::Unknown);
}

TEST(InstalledPlugin, MakesTheSameKeyForTheSameFiles) {
  TInstalledPlugin plugin;
  auto file = File(PluginKind::Vst2Effect, PluginBits::Bits64, u"/P/A.so");
  file->UniqueId = 0xFFFFFFFF;
  file->Name = u"A";
  plugin.AddFile(std::move(file), true);
  // The path is in lower case, but the name keeps its case. The identifier 0xFFFFFFFF is written
  // as the signed number -1.
  EXPECT_EQ(plugin.KeyText, u"|0|/p/a.so|3|0|-1||A");
  // The VST 3 file has no known bit size, so a 32-bit one can no longer be ruled out. The 64-bit
  // state stays certain because of the first file.
  plugin.AddFile(File(PluginKind::Vst3Effect, PluginBits::Unknown), true);
  EXPECT_EQ(plugin.BitSizeState(PluginBits::Bits64), KnownState::Yes);
  EXPECT_EQ(plugin.BitSizeState(PluginBits::Bits32), KnownState::Unknown);
}

}  // namespace
}  // namespace meshlo
