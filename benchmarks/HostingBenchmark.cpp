#include <benchmark/benchmark.h>
#include <dlfcn.h>

#include "hosting/NativeHost.h"
#include "hosting/PluginKinds.h"
#include "platform/CocoaBridge.h"
#include "plugins/support/SamplePlug.h"
#include "support/GraphModules.h"
#include "support/ModuleOwner.h"
#include "vst/Vst2Abi.h"

// A block of a plug-in, called directly, through its host and through its module.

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

constexpr char VstPath[] = "/usr/lib/vst/ZamComp-vst.so";

void RenderVstDirectly(benchmark::State& state) {
  void* library = dlopen(VstPath, RTLD_NOW);
  auto* entry = reinterpret_cast<vst2::EntryPoint>(dlsym(library, "main"));
  vst2::AEffect* effect = entry([](vst2::AEffect*, std::int32_t opcode, std::int32_t, std::intptr_t, void*, float) {
    return std::intptr_t{opcode == vst2::audioMasterVersion ? 2400 : 0};
  });
  effect->dispatcher(effect, vst2::effOpen, 0, 0, nullptr, 0);
  effect->dispatcher(effect, vst2::effSetSampleRate, 0, 0, nullptr, 44100);
  effect->dispatcher(effect, vst2::effSetBlockSize, 0, Frames, nullptr, 0);
  effect->dispatcher(effect, vst2::effMainsChanged, 0, 1, nullptr, 0);
  std::vector<float> channels(Frames * 4, 0.1f);
  float* inputs[] = {&channels[0], &channels[Frames]};
  float* outputs[] = {&channels[Frames * 2], &channels[Frames * 3]};
  for (auto step : state) effect->processReplacing(effect, inputs, outputs, Frames);
  effect->dispatcher(effect, vst2::effClose, 0, 0, nullptr, 0);
}
BENCHMARK(RenderVstDirectly);

void RenderVstHosted(benchmark::State& state) {
  BindQuenloCocoa();
  const String wrapper = ToUtf16(PluginsDir()) + u"/Effects/Vantic Wrapper/Vantic Wrapper_x64.dylib";
  SetVanticWrapperPaths(wrapper, wrapper);
  test::HostedPlugin hosted(PluginKind::Vst2Effect, ToUtf16(VstPath));
  std::ranges::fill(hosted.Input, 0.1f);
  for (auto step : state) hosted.Render();
}
BENCHMARK(RenderVstHosted);

}  // namespace
}  // namespace meshlo
