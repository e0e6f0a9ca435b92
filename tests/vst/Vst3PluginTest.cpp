/*
 * Runs TVST3Plugin with real plug-ins, so a test fails where one of them is not installed. Make
 * opens a plug-in by name against a host that records messages and changes, and Impulse pushes a
 * short signal through it to see its latency or to let it take up new values. State and presets
 * are carried between instances in memory streams.
 */
#include "vst/Vst3Plugin.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>

#include "hosting/PluginKinds.h"
#include "support/AllocationCounter.h"

using namespace meshlo;

// These tests use installed plug-ins: a compressor, a limiter with lookahead and a delay that follows the tempo.

namespace {

class QuietHost : public TBaseAudioPluginHost {
 public:
  std::vector<String> Messages;
  std::vector<std::pair<int, float>> Changes;
  int Latencies = 0;

  // Collects the text instead of showing it, so that tests run unattended and can check whether
  // the user would have been bothered.
  int MessageBox(StringView text, int) override {
    Messages.emplace_back(text);
    return 0;
  }
  void ParamChanged(int index, float value) override { Changes.emplace_back(index, value); }
  void LatencyChanged() override { ++Latencies; }
};

class Vst3 : public testing::Test {
 protected:
  std::unique_ptr<TVST3Plugin> Make(StringView name) {
    const String path = u"/usr/lib/vst3/" + String(name) + u".vst3";
    auto plugin =
        std::make_unique<TVST3Plugin>(&host_, MakePluginRecord(PluginKind::Vst3Effect, name, path), THostSettings());
    // This check does not stop the test, so the caller receives the plug-in even if it is not
    // valid.
    EXPECT_TRUE(plugin->Valid) << ToUtf8(plugin->ErrorText);
    return plugin;
  }
  // Searches from the end, so the last of several equal names wins, and returns -1 if there is
  // none.
  static int IndexOf(TVST3Plugin& plugin, StringView param) {
    int i = plugin.ParamCount - 1;
    while (i >= 0 && plugin.GetParamName(i) != param) --i;
    return i;
  }
  /// Returns the plug-in's first output for an impulse in every input.
  static std::vector<float> Impulse(TVST3Plugin& plugin, int blocks) {
    constexpr int frames = 256;
    std::array<std::array<float, frames>, 8> in{}, out{};
    float *inputs[8], *outputs[8];
    for (std::size_t i = 0; i < 8; ++i) {
      inputs[i] = in[i].data();
      outputs[i] = out[i].data();
      in[i][0] = 0.5f;
    }
    std::vector<float> result;
    for (int b = 0; b < blocks; ++b) {
      plugin.Process(inputs, outputs, frames);
      result.insert(result.end(), out[0].begin(), out[0].end());
      // Only frame 0 was ever set, so clearing it silences the later blocks.
      for (auto& channel : in) channel[0] = 0;
    }
    return result;
  }

  QuietHost host_;
};

}  // namespace

TEST_F(Vst3, ReadsThePropertiesOfAPlugin) {
  const auto plugin = Make(u"ZamComp");
  EXPECT_EQ(plugin->Name, u"ZamComp");
  EXPECT_EQ(plugin->Vendor, u"Damien Zammit");
  EXPECT_FALSE(plugin->IsGenerator);
  const int attack = IndexOf(*plugin, u"Attack");
  ASSERT_GE(attack, 0);
  EXPECT_EQ(plugin->GetParamLabel(attack), u"ms");
  EXPECT_FALSE(plugin->GetParamDisplay(attack).empty());
  EXPECT_EQ(plugin->GetParamName(-1), u"");
}

TEST_F(Vst3, UpdatesTheLatencyWhileThePluginRuns) {
  const auto plugin = Make(u"ZaMaximX2");
  // The four blocks cover 1024 frames, and the delayed peak has to fall within them. The latency
  // is compared after the blocks because it may change while they run.
  const std::vector<float> response = Impulse(*plugin, 4);
  const auto peak = std::ranges::max_element(response, {}, [](float x) { return std::abs(x); });
  EXPECT_EQ(peak - response.begin(), plugin->Latency);
  EXPECT_GT(plugin->Latency, 0);
}

TEST_F(Vst3, RestoresTheStateWithItsParameterIndexes) {
  TMemoryStream state;
  int attack = 0;
  {
    const auto plugin = Make(u"ZamComp");
    attack = IndexOf(*plugin, u"Attack");
    plugin->SetParamValue(attack, 0.75f, false, false);
    // Runs the plug-in so that its processor has taken up the new value before the state is saved.
    Impulse(*plugin, 2);
    plugin->SaveRestoreState(state, true);
  }
  const auto plugin = Make(u"ZamComp");
  // Makes sure that a new instance does not start near 0.75, or the check after loading would
  // prove nothing.
  EXPECT_GT(std::abs(plugin->GetParamValue(attack) - 0.75f), 0.01f);
  state.SetPosition(0);
  plugin->SaveRestoreState(state, false);
  EXPECT_NEAR(plugin->GetParamValue(attack), 0.75f, 1e-3f);
  EXPECT_TRUE(host_.Messages.empty());

  TMemoryStream preset;
  EXPECT_TRUE(plugin->SaveVstPreset(preset));
  plugin->SetParamValue(attack, 0.5f, false, false);
  Impulse(*plugin, 1);
  plugin->Idle();
  EXPECT_TRUE(plugin->LoadVstPreset(preset));
  EXPECT_NEAR(plugin->GetParamValue(attack), 0.75f, 1e-3f);
  // A preset belongs to one plug-in, and another one has to refuse it.
  EXPECT_FALSE(Make(u"ZamDelay")->LoadVstPreset(preset));
}

TEST_F(Vst3, RestoresValuesOfTheVst2Version) {
  const auto plugin = Make(u"ZamComp");
  const auto load = [&](std::int32_t count) {
    TMemoryStream state;
    state.Put(count);
    // Each value differs, so a shift by one parameter would be noticed: Attack, the first, gets 1
    // / 16, and Sidechain, the eighth, gets 8 / 16.
    for (int i = 1; i <= count; ++i) state.Put(static_cast<float>(i) / 16);
    state.SetPosition(0);
    return plugin->LoadVst2Chunk(state, 0, 1);
  };
  EXPECT_TRUE(load(8));
  EXPECT_NEAR(plugin->GetParamValue(IndexOf(*plugin, u"Attack")), 1.0 / 16, 1e-6);
  EXPECT_NEAR(plugin->GetParamValue(IndexOf(*plugin, u"Sidechain")), 8.0 / 16, 1e-6);
  EXPECT_TRUE(host_.Messages.empty());
  // A wrong count is refused and causes exactly one message; the successful load before it caused
  // none.
  EXPECT_FALSE(load(7)) << "wrong number of parameters";
  EXPECT_EQ(host_.Messages.size(), 1u);
}

TEST_F(Vst3, EditsInThePluginReachHostAndProcessor) {
  const auto plugin = Make(u"ZamComp");
  // A second context next to the plug-in's own lets the test make edits as the plug-in would. It
  // is declared after the plug-in and therefore destroyed before it.
  const auto context = MakeVst3Object<TVST3Host>(plugin.get(), plugin->RunLoop());
  vst3::ParameterInfo info{};
  ASSERT_EQ(plugin->Controller()->getParameterInfo(plugin->Controller()->getParameterCount() - 1, info), 0);
  context->performEdit(info.id, 0.5);
  // Edits made before Enabled is set are not reported to the host.
  EXPECT_TRUE(host_.Changes.empty());
  context->Enabled = true;
  context->performEdit(info.id, 0.5);
  ASSERT_EQ(host_.Changes.size(), 1u);
  EXPECT_EQ(host_.Changes[0].first, plugin->ParamIndexOf(info.id));
  EXPECT_EQ(plugin->GetParamValue(host_.Changes[0].first), 0.5f);
}

TEST_F(Vst3, BlocksWithNotesAndAutomationAllocateNothing) {
  const auto plugin = Make(u"ZamComp");
  // Activation happens outside the counted part, since it may allocate; the blocks themselves may
  // not, as they run on the audio thread.
  plugin->SetActive(true);
  float silence[64] = {};
  float* channels[] = {silence, silence, silence, silence};
  const std::size_t allocations = CountAllocations([&] {
    for (int block = 0; block < 100; ++block) {
      plugin->NoteOn({.Pitch = 60, .Velocity = 100});
      for (int i = 0; i < plugin->ParamCount; ++i)
        plugin->SetParamValue(i, 0.01f * static_cast<float>(block), false, false);
      // Input and output share the same buffers, so this also covers processing in place.
      plugin->Process(channels, channels, 64);
    }
  });
  EXPECT_EQ(allocations, 0u);
}

TEST_F(Vst3, RejectsMissingModules) {
  // The constructor does not throw for a missing file; callers have to check Valid and can show
  // ErrorText.
  const TVST3Plugin plugin(&host_, MakePluginRecord(PluginKind::Vst3Effect, u"x", u"/usr/lib/vst3/missing.vst3"),
                           THostSettings());
  EXPECT_FALSE(plugin.Valid);
  EXPECT_FALSE(plugin.ErrorText.empty());
}
