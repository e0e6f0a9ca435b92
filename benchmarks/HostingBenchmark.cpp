/*
 * Renders blocks with a plug-in that halves its input and with an installed one in its VST 2 and
 * VST 3 forms. The two direct VST benchmarks do the work of a host themselves: they load the
 * library, create the plug-in, set the sample rate and block size, switch it on and only then
 * process. The hosted ones leave this to HostedPlugin and time its Render. In each case the setup
 * stays outside the measured loop.
 */
#include <benchmark/benchmark.h>
#include <dlfcn.h>

#include "bindings/CocoaBridge.h"
#include "bindings/FontCacheLibrary.h"
#include "bindings/abi/Vst3Module.h"
#include "hosting/PluginKinds.h"
#include "modules/NativeHost.h"
#include "platform/FloatingPoint.h"
#include "support/GraphModules.h"
#include "support/ModuleOwner.h"
#include "support/TestPlug.h"
#include "vst/Vst2Abi.h"
#include "vst/Vst3Classes.h"
#include "vst/Vst3Objects.h"

// Measures a block of a plug-in that is called directly, through TVanticPlugin, and as a module of the graph.

namespace meshlo {
namespace {

constexpr int Frames = test::HostedPlugin::Frames;

/// The least that a VST 3 plug-in needs from its host.
class Application final : public Vst3Object<vst3::IHostApplication> {
  vst3::tresult getName(vst3::TChar* name) override {
    *name = 0;
    return vst3::kResultOk;
  }
  vst3::tresult createInstance(std::uint8_t*, std::uint8_t*, void**) override { return vst3::kNotImplemented; }
};

class Gain final : public TestPlug {
 public:
  Gain() : TestPlug(nullptr, 0, "Gain", 0, {}) {}
  // The benchmarks keep this object on the stack, so it must not be deleted here.
  void DestroySelf() override {}
  void RenderEffect(const float* source, float* destination, std::int32_t frames) override {
    // The samples are interleaved stereo, so 64 frames would be 128 floats.
    for (std::int32_t i = 0; i < frames * 2; ++i) destination[i] = source[i] * 0.5f;
  }
};

void RenderDirectly(benchmark::State& state) {
  Gain gain;
  const std::vector<float> input(Frames * 2);
  std::vector<float> output(Frames * 2);
  TVanticPlug* plug = &gain;
  // Hides from the compiler what the pointer refers to. Otherwise it could resolve the virtual
  // call and inline it.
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

/// Renders a module of a graph, without the time that the graph itself takes.
void RenderModule(benchmark::State& state) {
  // Declared before the graph, so that it is destroyed after it.
  ModuleOwner owner;
  TestGraph graph(Frames);
  TLoadPluginRec request;
  request.Info = TestPluginRecord("Gain");
  TModularPlugin* module = AddHostedModule(graph.Map, owner, request);
  for (auto step : state) {
    module->Process(Frames);
    // The map's own Process isn't called here, so the loop ends each block of the module itself.
    module->EndBlock();
  }
}
BENCHMARK(RenderModule);

constexpr char Vst2Path[] = "/usr/lib/vst/ZaMaximX2-vst.so";
constexpr char Vst3Path[] = "/usr/lib/vst3/ZaMaximX2.vst3";

/// Buffers for two inputs and two outputs.
struct VstBuffers {
  std::vector<float> Samples = std::vector<float>(Frames * 4, 0.1f);
  float* Inputs[2] = {&Samples[0], &Samples[Frames]};
  float* Outputs[2] = {&Samples[Frames * 2], &Samples[Frames * 3]};
};

void RenderVst2Directly(benchmark::State& state) {
  void* library = dlopen(Vst2Path, RTLD_NOW);
  auto* entry = reinterpret_cast<vst2::EntryPoint>(dlsym(library, "main"));
  // The host callback answers the version query with 2400, which means VST 2.4, and everything
  // else with 0.
  vst2::AEffect* effect = entry([](vst2::AEffect*, std::int32_t opcode, std::int32_t, std::intptr_t, void*, float) {
    return std::intptr_t{opcode == vst2::audioMasterVersion ? 2400 : 0};
  });
  effect->dispatcher(effect, vst2::effOpen, 0, 0, nullptr, 0);
  // The rate and the block size have to be set before effMainsChanged switches the effect on. The
  // rate travels in the last argument, a float, and the block size in the integer before the
  // pointer.
  effect->dispatcher(effect, vst2::effSetSampleRate, 0, 0, nullptr, 44100);
  effect->dispatcher(effect, vst2::effSetBlockSize, 0, Frames, nullptr, 0);
  effect->dispatcher(effect, vst2::effMainsChanged, 0, 1, nullptr, 0);
  VstBuffers buffers;
  for (auto step : state) effect->processReplacing(effect, buffers.Inputs, buffers.Outputs, Frames);
  effect->dispatcher(effect, vst2::effClose, 0, 0, nullptr, 0);
}
BENCHMARK(RenderVst2Directly);

void RenderVst3Directly(benchmark::State& state) {
  using namespace vst3;
  BindQuenloCocoa();
  Vst3Module* module = FontCacheEntry<CreateVst3InstanceFunction>("CreateVST3Instance")(ToUtf16(Vst3Path).c_str());
  auto* factory = static_cast<IPluginFactory*>(module->Factory);
  // Takes the first class in the list, so the module must offer at least one.
  const TGuid id = ListVST3Classes(factory, static_cast<IPluginFactory2*>(module->Factory2)).front().ClassId;
  void* object = nullptr;
  factory->createInstance(SwapIdOrder(id).data(), IComponent::Iid.data(), &object);
  const PluginRef<IComponent> component(static_cast<IComponent*>(object));
  // The component may use its host until terminate, so this reference is held to the end of the
  // function.
  const auto application = MakeVst3Object<Application>();
  component->initialize(application.get());
  const auto processor = component.Query<IAudioProcessor>();
  ProcessSetup setup{kRealtime, kSample32, Frames, 44100};
  // VST 3 prescribes this order: set up while inactive, then activate, then start processing.
  processor->setupProcessing(setup);
  component->setActive(true);
  processor->setProcessing(true);
  ResetSSEState();

  VstBuffers buffers;
  // Two channels each. The silence flags are 0, so no channel is declared silent.
  AudioBusBuffers inputs{2, 0, buffers.Inputs}, outputs{2, 0, buffers.Outputs};
  ProcessData data{};
  data.numSamples = Frames;
  data.numInputs = data.numOutputs = 1;
  data.inputs = &inputs;
  data.outputs = &outputs;
  const auto changes = MakeVst3Object<TVST3ParameterChanges>();
  data.outputParameterChanges = changes.get();
  for (auto step : state) {
    processor->process(data);
    // Without this, the changes that the plug-in reports would pile up from block to block.
    changes->Clear();
  }
  component->terminate();
}
BENCHMARK(RenderVst3Directly);

/// Renders inside the wrapper, as the graph's modules do.
void RenderVstHosted(benchmark::State& state, std::int32_t kind, const char* path) {
  BindQuenloCocoa();
  const String wrapper = ToUtf16(PluginsDir()) + u"/Effects/Vantic Wrapper/Vantic Wrapper_x64.dylib";
  // The paths are set before HostedPlugin is created, because it loads the plug-in through the
  // wrapper.
  SetVanticWrapperPaths(wrapper, wrapper);
  test::HostedPlugin hosted(kind, ToUtf16(path));
  // The same level as in VstBuffers, so that the direct and the hosted plug-in get equal input.
  std::ranges::fill(hosted.Input, 0.1f);
  for (auto step : state) hosted.Render();
}
BENCHMARK_CAPTURE(RenderVstHosted, Vst2, PluginKind::Vst2Effect, Vst2Path);
BENCHMARK_CAPTURE(RenderVstHosted, Vst3, PluginKind::Vst3Effect, Vst3Path);

}  // namespace
}  // namespace meshlo
