/*
 * Runs a real limiter plug-in inside a graph and checks the rendered samples. Each test builds its
 * routing, pushes blocks of 256 frames through the graph and compares what comes out, first for
 * delay and then for bit-identical sound. The tests need the plug-in to be installed at the path
 * in AddLimiter, which connects the module only if it was loaded.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "bindings/CocoaBridge.h"
#include "support/GraphModules.h"
#include "support/ModuleOwner.h"
#include "support/Wrapper.h"

// Installed plug-ins hosted as modules of a graph.

namespace meshlo {
namespace {

constexpr int Frames = 256;

class HostedModule : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(BindQuenloCocoa());
    UseBuiltWrapper();
  }

  ModuleOwner owner_;
  TestGraph graph_{Frames};

  /// Adds a limiter between the host's input and output.
  TModularPlugin* AddLimiter() {
    TLoadPluginRec request;
    request.Info = MakePluginRecord(PluginKind::Vst2Effect, u"ZaMaximX2", u"/usr/lib/vst/ZaMaximX2-vst.so");
    TModularPlugin* module = AddHostedModule(graph_.Map, owner_, request);
    if (module) {
      graph_.HostIn().ConnectTo(module->AllInputs[0].get());
      module->AllOutputs[0]->ConnectTo(&graph_.HostOut());
    }
    return module;
  }
};

TEST_F(HostedModule, StaysAlignedWithADirectConnection) {
  // The plug-in reports its latency only after its first block, and sends no notification of the change.
  ASSERT_TRUE(AddLimiter());
  graph_.HostIn().ConnectTo(&graph_.HostOut());
  // Four silent blocks let the late latency report arrive and take effect before the impulse is
  // sent.
  for (int block = 0; block < 4; ++block) graph_.Process(std::vector<float>(Frames));
  std::vector<float> rendered;
  for (int block = 0; block < 4; ++block) {
    std::vector<float> samples(Frames);
    samples[0] = block == 0 ? 0.25f : 0;
    for (const float value : graph_.Process(samples)) rendered.push_back(value);
  }
  std::vector<int> spikes;
  for (int i = 0; i < static_cast<int>(rendered.size()); ++i) {
    if (std::abs(rendered[static_cast<std::size_t>(i)]) > 0.05f) spikes.push_back(i);
  }
  // Sample 480 is frame 224 of the second block. A direct path without compensation would add a
  // second spike at 0.
  EXPECT_THAT(spikes, testing::ElementsAre(480));
  EXPECT_EQ(graph_.Map.OutputLatency(), 480);
}

TEST_F(HostedModule, IsUnaffectedByAddedAndRemovedModules) {
  const auto render = [this](bool edit) {
    std::vector<float> rendered;
    for (int block = 0; block < 40; ++block) {
      std::vector<float> samples(Frames);
      for (int i = 0; i < Frames; ++i) samples[i] = std::sin(static_cast<float>(block * Frames + i) * 0.05f);
      for (const float value : graph_.Process(samples)) rendered.push_back(value);
      if (!edit || block < 5) continue;
      TLoadPluginRec request;
      request.Info = TestPluginRecord("Gain");
      TModularPlugin* passing = AddHostedModule(graph_.Map, owner_, request);
      passing->SetParamValue(1, 0, 0.1f);  // its latency
      // Blocks 6, 9 and so on up to 39 keep their module, so 12 unconnected ones pile up while the
      // limiter plays.
      if (block % 3) graph_.Map.RemoveModule(passing);
    }
    return rendered;
  };
  ASSERT_TRUE(AddLimiter());
  const std::vector<float> edited = render(true);
  // The second run must start from an empty, reset graph, since the comparison is exact.
  graph_.Map.ClearModules();
  graph_.Map.Reset();
  ASSERT_TRUE(AddLimiter());
  EXPECT_EQ(render(false), edited);
}

}  // namespace
}  // namespace meshlo
