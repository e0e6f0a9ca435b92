#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>

#include "dsp/Kernels.h"
#include "graph/ModularMap.h"
#include "platform/Clock.h"

// Each graph runs beside bare loops over buffers of the same number: the work that it cannot avoid. The counter "ratio"
// is the median of both times over each other; the two take turns, so that a busy machine slows both.

using namespace meshlo;

namespace {

constexpr std::uint32_t Frames = 512;

/// Copies its input, or writes nothing but silence without one.
class CopyModule : public TModularModule {
 public:
  CopyModule(TModularMap* map, bool hasInput) : TModularModule(map, u"Copy") {
    if (hasInput) AddIO(std::make_unique<TModularInput>(this, u"In", PortType::Audio, 2));
    AddIO(std::make_unique<TModularOutput>(this, u"Out", PortType::Audio, 2));
  }
  void Process(std::uint32_t frames) override {
    TModularOutput& output = *ActiveOutputs[0];
    if (!ActiveInputs.empty()) std::copy_n(ActiveInputs[0]->Buffer(), 2 * frames, output.Buffer());
    output.FramesWritten = frames;
  }
};

struct Graph {
  TModularMap Map{nullptr, u"Host"};

  Graph() {
    Map.SetSampleRate(44100);
    Map.SetBlockSize(Frames);
    Map.AddHostPort(std::make_unique<TModularOutput>(Map.FromNode.get(), u"Audio input", PortType::Audio, 2));
    Map.AddHostPort(std::make_unique<TModularInput>(Map.ToNode.get(), u"Audio output", PortType::Audio, 2));
  }
  TModularModule* Add(bool hasInput = true) { return Map.AddModule(std::make_unique<CopyModule>(&Map, hasInput)); }
  void Process() {
    Map.FromNode->ActiveOutputs[0]->FramesWritten = Frames;
    Map.Process(Frames);
  }
};

void Connect(TModularModule* source, TModularModule* target) {
  target->ActiveInputs[0]->ConnectTo(source->ActiveOutputs[0])->Gain = 0.5f;
}

/// The modules of a graph as bare loops: each mixes the outputs of others, copies the mix and measures its peaks.
class BareLoops {
 public:
  std::size_t Add(std::vector<std::size_t> sources) {
    modules_.push_back(
        {std::move(sources), std::make_unique<float[]>(2 * Frames), std::make_unique<float[]>(2 * Frames)});
    return modules_.size() - 1;
  }
  void Process() {
    for (Module& module : modules_) {
      double start = GetPerformanceSeconds();
      for (std::size_t i = 0; i < module.Sources.size(); ++i) {
        (i ? AddMonoGain : CopyMonoGain)(modules_[module.Sources[i]].Out.get(), module.In.get(), 2 * Frames, 0.5f);
      }
      if (!module.Sources.empty()) std::copy_n(module.In.get(), 2 * Frames, module.Out.get());
      PeakStereo(module.Out.get(), Frames, module.Left, module.Right);
      benchmark::DoNotOptimize(module.Seconds = GetPerformanceSeconds() - start);
    }
  }

 private:
  struct Module {
    std::vector<std::size_t> Sources;
    std::unique_ptr<float[]> In, Out;
    float Left = 0, Right = 0;
    double Seconds = 0;
  };
  std::vector<Module> modules_;
};

template <class Work>
double Seconds(Work work) {
  const double start = GetPerformanceSeconds();
  work();
  return GetPerformanceSeconds() - start;
}

double Median(std::vector<double>& values) {
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

void Compare(benchmark::State& state, Graph& graph, BareLoops& bare) {
  std::vector<double> graphTimes, bareTimes;
  for (int i = 0; i < 20; ++i) graph.Process();
  for (auto _ : state) {
    graphTimes.push_back(Seconds([&] { graph.Process(); }));
    bareTimes.push_back(Seconds([&] { bare.Process(); }));
    state.SetIterationTime(graphTimes.back());
  }
  const double median = Median(graphTimes);
  state.counters["ratio"] = median / Median(bareTimes);
  state.counters["ns/module"] = median * 1e9 / static_cast<double>(graph.Map.Modules.size());
}

void Chain(benchmark::State& state) {
  Graph graph;
  BareLoops bare;
  std::size_t last = bare.Add({});
  TModularModule* source = graph.Map.FromNode.get();
  for (int i = 0; i < state.range(0); ++i) {
    TModularModule* module = graph.Add();
    Connect(source, module);
    source = module;
    last = bare.Add({last});
  }
  Connect(source, graph.Map.ToNode.get());
  Compare(state, graph, bare);
}
BENCHMARK(Chain)->Arg(16)->Arg(256)->Arg(4096)->UseManualTime()->Unit(benchmark::kMicrosecond);

void FanIn(benchmark::State& state) {
  Graph graph;
  BareLoops bare;
  TModularModule* target = graph.Add();
  std::vector<std::size_t> sources;
  for (int i = 0; i < state.range(0); ++i) {
    TModularModule* source = graph.Add(false);
    if (i % 3 == 0) {
      source->SetOwnLatency(0);
    } else {
      source->SetOwnLatency(state.range(1));
    }
    Connect(source, target);
    sources.push_back(bare.Add({}));
  }
  bare.Add(sources);
  Compare(state, graph, bare);
}
BENCHMARK(FanIn)
    ->ArgNames({"sources", "latency"})
    ->Args({256, 0})
    ->Args({256, 700})
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);

/// Layers of 16 modules, each fed by 8 of the layer before.
void Layers(benchmark::State& state) {
  constexpr int width = 16, sources = 8;
  Graph graph;
  graph.Map.SetThreadingEnabled(state.range(1));
  BareLoops bare;
  std::mt19937 random(1);
  std::vector<TModularModule*> above;
  std::vector<std::size_t> bareAbove;
  for (int layer = 0; layer < state.range(0); ++layer) {
    std::vector<TModularModule*> modules;
    std::vector<std::size_t> bareModules;
    std::vector<std::size_t> order(above.size());
    for (std::size_t i = 0; i < order.size(); ++i) order[i] = i;
    for (int i = 0; i < width; ++i) {
      TModularModule* module = graph.Add(layer > 0);
      if (i % 3) module->SetOwnLatency(state.range(2));
      std::ranges::shuffle(order, random);
      std::vector<std::size_t> chosen;
      for (int k = 0; k < sources && !order.empty(); ++k) {
        Connect(above[order[k]], module);
        chosen.push_back(bareAbove[order[k]]);
      }
      modules.push_back(module);
      bareModules.push_back(bare.Add(chosen));
    }
    above = modules;
    bareAbove = bareModules;
  }
  Compare(state, graph, bare);
}
BENCHMARK(Layers)
    ->ArgNames({"layers", "threads", "latency"})
    ->ArgsProduct({{20}, {0, 1}, {0, 100}})
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);

/// Layers of 16 modules, each fed by two of the layer before: order and latencies after a change.
void Reorder(benchmark::State& state) {
  constexpr int width = 16;
  Graph graph;
  for (int i = 0; i < state.range(0); ++i) {
    TModularModule* module = graph.Add();
    for (int above : {i - width, i - width / 2 * 3}) {
      if (above >= 0) Connect(graph.Map.Modules[above].get(), module);
    }
  }
  for (auto _ : state) {
    graph.Map.MarkOrderDirty();
    graph.Map.UpdateLatencies();
  }
}
BENCHMARK(Reorder)->Arg(250)->Arg(1000)->Arg(4000)->Unit(benchmark::kMicrosecond);

/// Eight modules that work for 2 ms, in one layer. "speed-up" is against the same on one thread.
void Workers(benchmark::State& state) {
  class BusyModule : public CopyModule {
   public:
    using CopyModule::CopyModule;
    void Process(std::uint32_t) override {
      for (int i = 0; i < Rounds; ++i) benchmark::DoNotOptimize(value_ = value_ * 0.999f + 1);
    }
    int Rounds = 100000;

   private:
    float value_ = 0;
  };
  Graph graph;
  std::vector<BusyModule*> modules;
  for (int i = 0; i < 8; ++i) {
    modules.push_back(static_cast<BusyModule*>(graph.Map.AddModule(std::make_unique<BusyModule>(&graph.Map, false))));
  }
  const double probe = Seconds([&] { modules[0]->Process(Frames); });
  for (BusyModule* module : modules) module->Rounds = static_cast<int>(module->Rounds * 0.002 / probe);

  std::vector<double> threadedTimes, singleTimes;
  for (auto _ : state) {
    graph.Map.SetThreadingEnabled(true);
    threadedTimes.push_back(Seconds([&] { graph.Process(); }));
    graph.Map.SetThreadingEnabled(false);
    singleTimes.push_back(Seconds([&] { graph.Process(); }));
    state.SetIterationTime(threadedTimes.back());
  }
  state.counters["speed-up"] = Median(singleTimes) / Median(threadedTimes);
}
BENCHMARK(Workers)->UseManualTime()->Unit(benchmark::kMicrosecond);

}  // namespace
