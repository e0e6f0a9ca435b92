/*
 * Tests the state in which the wrapper stores its plug-in. WriteWrapperStateData turns a plug-in
 * record into bytes, and LoadWrapperStateData turns them back or returns null when it cannot use
 * them. Small helpers embed plug-in data given in hex, load a state from bytes and list the ids of
 * the chunks written for a kind. The old layout is spelled out in hex.
 */
#include "hosting/WrapperState.h"

#include <gmock/gmock.h>

#include "hosting/PluginKinds.h"
#include "support/ChunkIds.h"
#include "support/Hex.h"

using namespace meshlo;
using testing::ElementsAre;

namespace {

// The stream is local, so a test that needs the position after loading has to call
// LoadWrapperStateData itself.
std::unique_ptr<TWrapperStateData> Load(std::span<const std::byte> bytes, bool withParams = true) {
  TMemoryStream stream(bytes);
  return LoadWrapperStateData(stream, withParams);
}

/// Returns a wrapper state that contains this plug-in data.
std::vector<std::byte> StateWith(std::string_view dataHex) {
  TMemoryStream stream;
  WriteWrapperStateData(stream, MakePluginRecord(PluginKind::Vst2Effect, u"Echo", u""), false, false, u"",
                        FromHex(dataHex));
  return stream.Take();
}

std::vector<std::uint32_t> Chunks(std::int32_t kind) {
  TMemoryStream stream;
  WriteWrapperStateData(stream, MakePluginRecord(kind, u"Echo", u"/echo"), true, true, u"Maker");
  // Skips the four-byte version in front of the chunks.
  stream.SetPosition(4);
  return ChunkIds(stream);
}

}  // namespace

TEST(WrapperState, StoresNameAndKindOfThePlugin) {
  TMemoryStream stream;
  WriteWrapperStateData(stream, MakePluginRecord(PluginKind::Vst3Generator, u"Fl\u00FCgel", u"/a"), false, false, u"");
  const auto state = Load(stream.Bytes());
  ASSERT_NE(state, nullptr);
  EXPECT_EQ(state->PluginID.Name, u"Fl\u00FCgel");
  EXPECT_EQ(state->PluginID.Kind, PluginKind::Vst3Generator);

  // These are version 11, version -1 and a version cut after two of its four bytes.
  for (const char* version : {"0B000000", "FFFFFFFF", "0800"}) EXPECT_EQ(Load(FromHex(version)), nullptr) << version;
}

TEST(WrapperState, StoresTheIdentifiersThatTheKindHas) {
  // VST2 has chunk 51, VST3 has 52 and DirectX has both. The other chunks are the same for these
  // three kinds.
  EXPECT_THAT(Chunks(PluginKind::Vst2Effect), ElementsAre(2, 50, 51, 54, 55, 56));
  EXPECT_THAT(Chunks(PluginKind::Vst3Effect), ElementsAre(2, 50, 52, 54, 55, 56));
  EXPECT_THAT(Chunks(PluginKind::DirectXGenerator), ElementsAre(2, 50, 51, 52, 54, 55, 56));
}

TEST(WrapperState, ReadsParametersInAllKnownFormats) {
  // Returns a copy of Params, because the loaded state is deleted when the lambda returns.
  const auto params = [](std::string_view hex) { return Load(StateWith(hex))->Params; };
  // After -7 come a byte, the numbers -2, -1, -1 and 5, the count 2 and then the floats: 3F800000
  // is 1 and 3F000000 is 0.5.
  EXPECT_THAT(params("F9FFFFFF00FEFFFFFFFFFFFFFFFFFFFFFF05000000020000000000803F0000003F"), ElementsAre(1, 0.5f));
  // Here the first number, 3, is the count itself.
  EXPECT_THAT(params("030000000000803F0000003F00000000"), ElementsAre(1, 0.5f, 0));
  // After -2 come a zero and the count 1.
  EXPECT_THAT(params("FEFFFFFF00000000010000000000803F"), ElementsAre(1));
  EXPECT_THAT(params("40E20100020000000000803F0000003F"), ElementsAre()) << "unknown format";
  // The count is 2147483647, but one float follows. It has to be compared with the remaining bytes
  // before memory is reserved for it.
  EXPECT_THAT(params("FFFFFF7F0000803F"), ElementsAre()) << "count exceeds the data";
  EXPECT_THAT(Load(StateWith("010000000000803F"), false)->Params, ElementsAre()) << "not requested";
}

TEST(WrapperState, ReadsTheOldLayout) {
  // Version 2: unused, present, kind 4, unused, "Echo", 2 bytes of data, 1 byte at the end; then a byte that does not
  // belong to the state.
  TMemoryStream stream(
      FromHex("020000000000000001000000040000000000000004"
              "4563686F02000000AABB01000000CCDD"));
  // Called without Load, so that the stream can show where reading has stopped: DD must be left.
  const auto state = LoadWrapperStateData(stream, true);
  ASSERT_NE(state, nullptr);
  EXPECT_EQ(state->PluginID.Name, u"Echo");
  EXPECT_EQ(state->PluginID.Kind, PluginKind::Vst2Generator);
  EXPECT_EQ(stream.Remaining(), 1);
  EXPECT_EQ(Load(FromHex("0200000000000000010000000700000000000000044563686F")), nullptr) << "kind 7";
}
