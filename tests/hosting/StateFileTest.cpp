/*
 * Tests the reading and writing of state files, using files in a temporary folder. A file is
 * either written by WriteSinglePluginStateFile, and sometimes patched or cut afterwards, or built
 * from chosen events by the fixture's Open. It then goes back through ReadStateFile, which fills a
 * TStateFileContents, or through ReadPluginPresetInfo, which yields one preset. The layout that
 * the tests rely on is a 14-byte header, an 8-byte header for the data and then a run of events,
 * in which an id byte precedes the value.
 */
#include "hosting/StateFile.h"

#include <gmock/gmock.h>

#include <fstream>

#include "hosting/EventStream.h"
#include "hosting/PluginKinds.h"
#include "hosting/WrapperState.h"
#include "support/Fuzz.h"
#include "support/Hex.h"
#include "support/TemporaryFolder.h"
#include "vantic/MakerPlugins.h"

namespace meshlo {
namespace {

class StateFile : public testing::Test {
  // Must be declared before path_, because members are initialized in this order and path_ is made
  // from the folder.
  const TemporaryFolder folder_;

 protected:
  const String path_ = folder_.File(u"test.ovs");

  /// Opens a file with the events that `write` adds.
  template <class Write>
  StateFileResult Open(Write write, TStateFileContents& contents) {
    TMemoryStream file;
    // This file serves for its two headers. The format at offset 8 is then replaced, and the
    // events from offset 22 on are overwritten.
    WriteSinglePluginStateFile(file, 0, {});
    file.SetPosition(8);
    file.Put<std::uint16_t>(StateFileFormat);
    file.SetPosition(22);
    TEventWriter events(file);
    write(events, file);
    // Cuts off what is left of the original events when the new ones are shorter.
    file.SetSize(file.Position());
    ReplaceFile(path_, file.Bytes());
    return ReadStateFile(path_, 32, contents);
  }
};

TEST_F(StateFile, WritesOnePluginAndReadsItBack) {
  const std::vector<std::byte> state{std::byte{1}, std::byte{2}, std::byte{3}};
  TMemoryStream file;
  WriteSinglePluginStateFile(file, StateFileFormat, {u"Synth", u"Synth", 3, state, true});
  // The first row is the header, with 0x30 = 48 as the format at offset 8. The second ends with
  // 0x52 = 82, the size of the events after it: 9 + 14 + 54 + 5 bytes. The version in text 199
  // (C7) has one byte per character, whereas the name in text 201 (C9) has two.
  EXPECT_EQ(ToHex(file.Bytes()),
            "4F56686406000000300002003000"
            "4F56647452000000"
            "C70731312E352E3500"
            "C90C530079006E00740068000000"
            "D434"
            "0000000000000000020000000000000010000000"
            "0000000000000000000000000000000000000000000000000000000000000000"
            "D503010203");

  ReplaceFile(path_, file.Bytes());
  TPluginPresetInfo preset;
  ASSERT_TRUE(ReadPluginPresetInfo(path_, preset));
  EXPECT_EQ(preset.Name, u"Synth");
  EXPECT_EQ(preset.Kind, 3);
  EXPECT_FALSE(preset.IsEffect);
  EXPECT_EQ(preset.State, state);
}

TEST_F(StateFile, DetectsOtherFileFormats) {
  TStateFileContents contents;
  EXPECT_EQ(ReadStateFile(path_, 32, contents), StateFileResult::Done);  // missing
  TMemoryStream file;
  WriteSinglePluginStateFile(file, 33, {u"A", u"A", 2, {}, false});
  ReplaceFile(path_, file.Bytes());
  // Format 33 is refused when 32 is asked for, although the files from Open, with StateFileFormat
  // (48), are accepted with the same 32.
  EXPECT_EQ(ReadStateFile(path_, 32, contents), StateFileResult::OtherFormat);
  EXPECT_EQ(ReadStateFile(path_, 33, contents), StateFileResult::Done);
  // The two headers take 22 bytes, so 21 bytes cut the second one short.
  ReplaceFile(path_, file.Bytes().first(21));
  EXPECT_EQ(ReadStateFile(path_, 33, contents), StateFileResult::NotAStateFile);
  // Skipping -9 bytes from offset 8 would lead to -1, before the start of the file.
  file.SetPosition(4);
  file.Put<std::int32_t>(-9);  // the header's length
  ReplaceFile(path_, file.Bytes());
  EXPECT_EQ(ReadStateFile(path_, 33, contents), StateFileResult::NotAStateFile);
}

TEST_F(StateFile, ChecksSizesAgainstTheFile) {
  TStateFileContents contents;
  contents.Parts = StateFilePart::Presets;
  const auto cutState = [](TEventWriter& events, TStream& file) {
    events.WriteText(201, u"A");
    events.WriteData(212, std::vector<std::byte>(52));
    file.Put<std::uint8_t>(213);
    // Sizes hold seven bits per byte, and a set high bit means that another byte follows. FF FF FF
    // 7F is thus 0x0FFFFFFF = 268435455, but four bytes of data are left.
    file.Put<std::uint32_t>(0x7FFFFFFF);  // the four bytes of a size
    file.Put<std::uint32_t>(0x04030201);
  };
  EXPECT_EQ(Open(cutState, contents), StateFileResult::Done);
  ASSERT_EQ(contents.Presets.size(), 1u);
  EXPECT_EQ(ToHex(contents.Presets[0].State), "0100000001020304");  // a list of one value, as for VST2 plug-ins

  const auto endless = [](TEventWriter&, TStream& file) {
    file.Put<std::uint8_t>(200);
    // The high bit is set in each of these bytes, so the size has no end and the reader must give
    // up.
    for (int i = 0; i < 12; ++i) file.Put<std::uint8_t>(0xFF);
  };
  EXPECT_THROW(Open(endless, contents), EReadError);
  // In the file these are C8 7F 01 00: text 200 with a size of 127, of which two bytes exist.
  // Unlike the cut state above, this is an error.
  const auto tooLong = [](TEventWriter&, TStream& file) { file.Put<std::uint32_t>(0x00017FC8); };
  EXPECT_THROW(Open(tooLong, contents), EReadError);
}

TEST_F(StateFile, ReadsDamagedFilesSafely) {
  TMemoryStream wrapped;
  WriteWrapperStateData(wrapped, MakePluginRecord(PluginKind::Vst2Effect, u"Delay", u"/plugins/delay.so"), false, false,
                        u"Maker");
  TMemoryStream file;
  // The state of this plug-in is itself a wrapper state, so mutations can hit the bytes of both
  // formats.
  WriteSinglePluginStateFile(file, StateFileFormat, {u"Vantic Wrapper", u"Mine", 2, wrapped.Bytes(), false});
  const Bytes whole(file.Bytes().begin(), file.Bytes().end());
  int found = 0;
  FuzzFor([&](unsigned seed) {
    const Bytes bytes = Mutator(seed)(whole);
    // The temporary stream replaces the old content and is closed at the end of this statement,
    // before the file is read.
    std::ofstream(ToUtf8(path_), std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
    TPluginPresetInfo preset;
    found += ReadPluginPresetInfo(path_, preset);
    // The state can exceed the file by the four-byte count put in front of it, as in
    // ChecksSizesAgainstTheFile. A damaged size must not make it larger than that.
    EXPECT_LE(preset.State.size(), bytes.size() + sizeof(std::uint32_t));
  });
  // If no mutated file were accepted, the check in the loop would say little.
  EXPECT_GT(found, 0);
}

TEST_F(StateFile, ReadsWideTextsFromTheVersionThatIntroducedThem) {
  TStateFileContents contents;
  const auto texts = [](TEventWriter& events, TStream&) {
    events.WriteText(206, u"narrow");
    events.WriteText(199, u"11.5.4");
    events.WriteText(200, u"still narrow");
    events.WriteText(199, u"11.5.5");
    // The version text itself is still narrow; the change applies to the texts after it. The
    // writer is switched by hand here, while the reader has to conclude it from the version.
    events.WideText = true;
    events.WriteText(207, u"wide");
  };
  EXPECT_EQ(Open(texts, contents), StateFileResult::Done);
  // The version packs its three numbers: 11 * 1000000 + 5 * 1000 + 5.
  EXPECT_EQ(contents.Version, 11005005);
  EXPECT_EQ(contents.Text206, u"narrow");
  EXPECT_EQ(contents.Text200, u"still narrow");
  EXPECT_EQ(contents.Text207, u"wide");
}

TEST_F(StateFile, LimitsSampleSettings) {
  TStateFileContents contents;
  const auto settings = [](TEventWriter& events, TStream& file) {
    events.WriteText(199, u"11.5.5");
    std::vector<std::byte> stored(168);
    stored[80] = std::byte{1};   // normalized
    stored[108] = std::byte{1};  // a stretch mode with its old number
    events.WriteData(215, stored);
    // These ids are followed directly by a two-byte value, without a size. 5000 and 1000 are cut
    // to the limits of 1024 and 640, and 7 passes unchanged.
    const std::pair<int, int> words[] = {{71, 5000}, {83, 1000}, {75, 7}};
    for (const auto& [id, value] : words) {
      file.Put(static_cast<std::uint8_t>(id));
      file.Put(static_cast<std::uint16_t>(value));
    }
  };
  EXPECT_EQ(Open(settings, contents), StateFileResult::Done);
  // The unary plus turns the field into an int, which prints as a number even if the field is a
  // single byte.
  EXPECT_EQ(+contents.SampleParams.Normalize, 255);
  EXPECT_EQ(+contents.SampleParams.StretchMode, 6);
  EXPECT_EQ(+contents.SampleParams.Cutoff, 1024);
  EXPECT_EQ(+contents.SampleParams.Resonance, 640);
  EXPECT_EQ(+contents.SampleParams.Decay, 7);
}

TEST_F(StateFile, FindsTheSuccessorsOfRenamedPlugins) {
  // The list is shared by the whole process, so it is cleared again once the file has been read.
  MakerPlugins().Legacy = {{0, u"Old Delay", 2, u"Delay", TLegacyPlugin::Rule::FormerVst}};
  TMemoryStream file;
  WriteSinglePluginStateFile(file, StateFileFormat, {u"old delay", u"Mine", 4, {}, false});
  ReplaceFile(path_, file.Bytes());
  TPluginPresetInfo preset;
  ASSERT_TRUE(ReadPluginPresetInfo(path_, preset));
  MakerPlugins().Legacy.clear();
  // The name matches regardless of case, and AdaptedFromName keeps the spelling of the file.
  // AdaptedFromKind is 0, as in the entry, and not the 4 that was written.
  EXPECT_EQ(preset.PluginName, u"Delay");
  EXPECT_EQ(preset.Name, u"Mine");
  EXPECT_EQ(preset.Kind, 2);
  EXPECT_EQ(preset.AdaptedFromName, u"old delay");
  EXPECT_EQ(preset.AdaptedFromKind, 0);
}

}  // namespace
}  // namespace meshlo
