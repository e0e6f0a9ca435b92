#include <benchmark/benchmark.h>

#include "hosting/NativeHost.h"
#include "plugins/support/SamplePlug.h"
#include "support/GraphModules.h"
#include "support/ModuleOwner.h"

// A block of a native plug-in, called directly, through its host and through its module.

namespace meshlo {
namespace {

constexpr int Frames = test::HostedPlugin::Frames;

class Gain final : public sample::Plug {
 public:
  Gain() : Plug(nullptr, 0, "Gain", 0, {}) {}
  void DestroySelf() override {}
  void RenderEffect(const float* source, float* destination, std::int32_t frames) override {
    for (std::int32_t i = 0; i < frames * 2; ++i) destination[i] = source[i] * 0.5f;
  }
};

void RenderDirectly(benchmark::State& state) {
  Gain gain;
  const std::vector<float> input(Frames * 2);
  std::vector<float> output(Frames * 2);
  TVanticPlug* plug = &gain;
  benchmark::DoNotOptimize(plug);
  for (auto step : state) plug->RenderEffect(input.data(), output.data(), Frames);
}
BENCHMARK(RenderDirectly);

void RenderHosted(benchmark::State& state) {
  Gain gain;
  test::HostedPlugin hosted(gain);
  for (auto step : state) hosted.Render();
}
BENCHMARK(RenderHosted);

/// As a module of a graph, without the graph's own share.
void RenderModule(benchmark::State& state) {
  ModuleOwner owner;
  TestGraph graph(Frames);
  TLoadPluginRec request;
  request.Info = SamplePluginRecord("Gain");
  TModularPlugin* module = AddHostedModule(graph.Map, owner, request);
  for (auto step : state) {
    module->Process(Frames);
    module->EndBlock();
  }
}
BENCHMARK(RenderModule);

}  // namespace
}  // namespace meshlo
