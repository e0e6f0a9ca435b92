/*
 * Checks how names and saved states of old plug-ins lead to their successors. The fixture
 * registers three rules, one of each kind, which the adapter looks up. A match changes the name
 * and kind or fills in an identity, and may also read parameters from the state.
 */
#include "hosting/OldPluginAdapter.h"

#include <gmock/gmock.h>

#include "hosting/PluginKinds.h"
#include "runtime/ChunkStream.h"

namespace meshlo {
namespace {

class OldPluginAdapter : public testing::Test {
 protected:
  OldPluginAdapter() {
    using Rule = TLegacyPlugin::Rule;
    MakerPlugins().Legacy = {{2, u"Old Bass", 3, u"Bass", Rule::ByName},
                             {0, u"Delay", 2, u"Delay", Rule::FormerVst},
                             {2, u"Filter", 2, u"Filter 2", Rule::ByStateChunk}};
  }
  // The list of rules is shared by the whole program, so it must not keep these entries for other
  // tests.
  ~OldPluginAdapter() override { MakerPlugins().Legacy.clear(); }
};

TEST_F(OldPluginAdapter, FindsPluginsByTheirOldNames) {
  const TOldPluginAdapter adapter;
  // The folder, the extension and the case of the letters must not prevent a match.
  String name = u"Plugins/OLD BASS.dll";
  std::int32_t kind = 2;
  EXPECT_TRUE(adapter.FindAdapted(name, kind));
  EXPECT_EQ(name, u"Bass");
  EXPECT_EQ(kind, 3);
  name = u"Filter";  // only its state identifies it
  kind = 2;
  EXPECT_FALSE(adapter.FindAdapted(name, kind));
  EXPECT_TRUE(adapter.IsAdaptedName(2, u"filter"));
}

TEST_F(OldPluginAdapter, ReadsParametersFromTheWrapperState) {
  TMemoryStream data;
  data.Put<std::int32_t>(2);
  data.Put(0.25f);
  data.Put(0.5f);
  TMemoryStream state;
  WriteWrapperStateData(state, MakePluginRecord(PluginKind::Vst2Effect, u"Delay", u""), false, false, u"",
                        data.Bytes());
  state.SetPosition(0);
  TOldPluginAdapter adapter;
  TPluginID identity;
  // With true as the last argument the state is only identified: no parameters are read, and the
  // position returns to 0 for the second call.
  EXPECT_TRUE(adapter.AdaptWrapperState(2, u"Vantic Wrapper", state, identity, true));
  EXPECT_EQ(identity.Kind, 2);
  EXPECT_TRUE(adapter.Params.empty());
  EXPECT_EQ(state.Position(), 0);
  EXPECT_TRUE(adapter.AdaptWrapperState(2, u"Vantic Wrapper", state, identity, false));
  EXPECT_THAT(adapter.Params, testing::ElementsAre(0.25f, 0.5f));
  EXPECT_FALSE(adapter.AdaptWrapperState(2, u"Other", state, identity, false));
}

TEST_F(OldPluginAdapter, DetectsSettingsThatOnlyTheSuccessorSupports) {
  TOldPluginAdapter adapter;
  TPluginID identity;
  // The old settings come first, because the identity is shared by both passes and its name must
  // still be empty after the refusal.
  for (const bool isNew : {false, true}) {
    TMemoryStream state;
    state.Put<std::int32_t>(-1);
    std::vector<std::byte> settings(40);
    // This byte is the only difference between the two states, so it alone decides whether the
    // successor is needed.
    if (isNew) settings[8] = std::byte{64};
    WriteChunk(MakeChunkStreamRef(state, ChunkText::Ansi), 1, settings);
    state.SetPosition(0);
    EXPECT_EQ(adapter.AdaptWrapperState(2, u"Filter", state, identity, false), isNew);
    EXPECT_EQ(adapter.Converted, isNew);
    EXPECT_EQ(identity.Name, isNew ? u"Filter 2" : u"");
    EXPECT_EQ(state.Position(), 0);
  }
}

}  // namespace
}  // namespace meshlo
