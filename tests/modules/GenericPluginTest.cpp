/*
 * Tests TGenericPlugin with a test module that is loaded from a file. The name in the plug-in
 * record selects what the module provides: Level works, while Other fails to initialize. What the
 * plug-in reports is collected by a recording owner, whose lists and counters the tests compare.
 * Changes reported on another thread wait in the main queue, which has to be run by hand here.
 */
#include "hosting/GenericPlugin.h"

#include <gmock/gmock.h>

#include <thread>

#include "modules/NativeHost.h"
#include "runtime/MainQueue.h"
#include "window/ControlTypes.h"

namespace meshlo {
namespace {

using testing::ElementsAre;
using testing::Pair;

class GenericPlugin : public testing::Test {
 protected:
  std::unique_ptr<TGenericPlugin> Load(StringView name) {
    return std::make_unique<TGenericPlugin>(&host_,
                                            MakePluginRecord(PluginKind::AudioUnitEffect, name, u"/plugins/level"),
                                            THostSettings(), ToUtf16(TestPluginFile("Generic")));
  }
  // Runs what is still queued while host_ exists, as members are destroyed after this body.
  // Nothing is then left over for the next test.
  ~GenericPlugin() override { MainQueue::RunQueued(); }

  test::RecordingOwner host_;
};

TEST_F(GenericPlugin, ReadsThePropertiesOfThePlugin) {
  const auto plugin = Load(u"Level");
  ASSERT_TRUE(plugin->Valid);
  EXPECT_EQ(plugin->DisplayName, u"Level");
  EXPECT_FALSE(plugin->IsGenerator);
  EXPECT_TRUE(plugin->StereoFrames);
  EXPECT_FALSE(plugin->WantsTicks);
  EXPECT_EQ(plugin->Inputs.Buses[1].Name, "In 2");
  EXPECT_TRUE(plugin->Inputs.Active[0]);
  EXPECT_FALSE(plugin->Outputs.Active[0]);
  EXPECT_EQ(plugin->Vendor, u"Text 0");
  EXPECT_EQ(plugin->GetCategoryName(), u"Text 4");
  EXPECT_EQ(plugin->Latency, 12);
  EXPECT_EQ(plugin->ProgramCount, PluginLimit::Programs);  // the plug-in reports more programs than the limit
  // The latency found while loading is not reported as a change.
  EXPECT_EQ(host_.LatencyChanges, 0);
}

TEST_F(GenericPlugin, ProcessesAndRestoresItsState) {
  const auto plugin = Load(u"Level");
  plugin->SetParamValue(0, 0.25f, false, true);
  // The last argument of SetParamValue was true, so the host has been told about the value.
  EXPECT_THAT(host_.Params, ElementsAre(Pair(0, 0.25f)));
  float input[] = {1, -1}, output[] = {0, 0};
  float* inputs[] = {input, input};
  // Both buses point to the same arrays. One frame has two samples, and 1 and -1 times 0.25 give
  // the expected output.
  float* outputs[] = {output, output};
  plugin->Process(inputs, outputs, 1);
  EXPECT_THAT(output, ElementsAre(0.25f, -0.25f));

  TMemoryStream state;
  // Stands for data that the caller has put in front. Saving starts at the current position and
  // adds four bytes, so loading has to start at 1.
  state.Put<std::uint8_t>(1);
  plugin->SaveRestoreState(state, true);
  EXPECT_EQ(state.Size(), 5);
  const auto second = Load(u"Level");
  state.SetPosition(1);
  second->SaveRestoreState(state, false);
  EXPECT_EQ(second->GetParamDisplay(0), u"0.25");
}

TEST_F(GenericPlugin, PassesOnWhatOnlyThePluginCanDo) {
  const auto plugin = Load(u"Level");
  plugin->SetPitchBendRange(12);
  EXPECT_THAT(host_.Outputs, ElementsAre(Pair(1, 12)));
  String name = u"Warm";
  plugin->SetProgramName(0, name, false);
  EXPECT_EQ(name, u"War") << "as the plug-in has stored it";
  plugin->StoreState();
  plugin->SetParamValue(0, 0.25f, false, false);
  // The state was stored with the initial value of 0.5, which replaces the 0.25 set since then.
  plugin->RestoreStoredState();
  EXPECT_EQ(plugin->GetParamValue(0), 0.5f);
}

TEST_F(GenericPlugin, TranslatesKeysAndChanges) {
  const auto plugin = Load(u"Level");
  EXPECT_TRUE(plugin->KeyDown({.Key = 65, .Shift = ssShift | ssCtrl}));
  EXPECT_TRUE(plugin->KeyDown({.Key = 65, .Shift = ssAlt}));
  // Shift and Ctrl together arrive as 3, and Alt as 4.
  EXPECT_THAT(host_.Outputs, ElementsAre(Pair(0, 3), Pair(0, 4)));
  // The test plug-in answers Reset by reporting changes to its host, which the counters show.
  plugin->Reset();
  EXPECT_THAT(host_.Changes, ElementsAre(1));
  EXPECT_EQ(host_.IOChanges, 1);
  EXPECT_EQ(plugin->Inputs.Count(), 3);
  // The thread has ended before the count is compared, so an unchanged count means that the change
  // is queued.
  std::thread([&] { plugin->Reset(); }).join();
  EXPECT_EQ(host_.IOChanges, 1);  // the main thread handles the change later
  MainQueue::RunQueued();
  EXPECT_EQ(host_.IOChanges, 2);
}

TEST_F(GenericPlugin, StaysInvalidWhenItsInitializationFails) {
  EXPECT_FALSE(Load(u"Other")->Valid);
  // A missing file does not make the constructor throw; Valid has to be checked instead.
  const TGenericPlugin missing(&host_, MakePluginRecord(PluginKind::AudioUnitEffect, u"Level", u""), THostSettings(),
                               u"/missing.dylib");
  EXPECT_FALSE(missing.Valid);
}

}  // namespace
}  // namespace meshlo
