/*
 * Builds graphs of gain modules in several shapes and times how long blocks of 512 stereo frames
 * take to pass through them. Chain, FanIn and Layers fill a Graph and, next to it, a BareLoops
 * that notes the number of connections per module; Compare then runs the two alternately. Reorder
 * times just the update of order and latencies, and Workers compares one thread with several. The
 * modules are added and connected before the first block.
 */
#include <algorithm>
#include <random>

#include "Peer.h"
#include "dsp/Kernels.h"
#include "graph/ModularMap.h"

// Compares each graph with the bare arithmetic of its modules and connections, in one buffer that stays in the cache.
// No implementation can do less work than that.

using namespace meshlo;

namespace {

constexpr std::uint32_t Frames = 512;

constexpr float Gain = 0.999f;

/// Applies a gain. Without an input, the output is silent.
class GainModule : public TModularModule {
 public:
  GainModule(TModularMap* map, bool hasInput) : TModularModule(map, u"Gain") {
    if (hasInput) AddIO(std::make_unique<TModularInput>(this, u"In", PortType::Audio, 2));
    AddIO(std::make_unique<TModularOutput>(this, u"Out", PortType::Audio, 2));
  }
  void Process(std::uint32_t frames) override {
    TModularOutput& output = *ActiveOutputs[0];
    if (!ActiveInputs.empty())
      CopyStereoGain(ActiveInputs[0]->Buffer(), output.Buffer(), static_cast<int>(frames), Gain);
    // Set in both cases, also when no sample was copied.
    output.FramesWritten = frames;
  }
};

// A map with one stereo port on each host node. FromNode gets an output because it feeds the
// graph, and ToNode an input because it takes the result.
struct Graph {
  TModularMap Map{nullptr, u"Host"};

  Graph() {
    Map.SetSampleRate(44100);
    Map.SetBlockSize(Frames);
    Map.AddHostPort(std::make_unique<TModularOutput>(Map.FromNode.get(), u"Audio input", PortType::Audio, 2));
    Map.AddHostPort(std::make_unique<TModularInput>(Map.ToNode.get(), u"Audio output", PortType::Audio, 2));
  }
  TModularModule* Add(bool hasInput = true) { return Map.AddModule(std::make_unique<GainModule>(&Map, hasInput)); }
  // Nothing here writes audio into the host's input, so its port is marked as filled with a whole
  // block before the map runs.
  void Process() {
    Map.FromNode->ActiveOutputs[0]->FramesWritten = Frames;
    Map.Process(Frames);
  }
};

// Uses the first port on each side, so a GainModule that was made without an input can't be a
// target. Further calls with the same target add sources to the same input.
void Connect(TModularModule* source, TModularModule* target) {
  target->ActiveInputs[0]->ConnectTo(source->ActiveOutputs[0]);
}

/// Multiplies each sample once per module, and adds it once for every connection after the first.
class BareLoops {
 public:
  void Add(std::size_t connections) { connections_.push_back(connections); }
  // Four connections cost three additions and one gain; one connection, or none, costs just the
  // gain.
  void Process() {
    for (const std::size_t connections : connections_) {
      for (std::size_t k = 1; k < connections; ++k) AddStereo(buffer_, sum_, Frames);
      CopyStereoGain(buffer_, buffer_, Frames, Gain);
      benchmark::ClobberMemory();
    }
  }

 private:
  std::vector<std::size_t> connections_;
  alignas(64) float buffer_[2 * Frames] = {};
  alignas(64) float sum_[2 * Frames] = {};
};

void Compare(benchmark::State& state, Graph& graph, BareLoops& bare) {
  // The first 20 blocks are not measured, so that one-time work in them doesn't distort the
  // result.
  for (int i = 0; i < 20; ++i) graph.Process();
  const double seconds = CompareWithPeer(
      state, [&] { graph.Process(); }, [&] { bare.Process(); });
  // The median is in seconds: 51.2 microseconds for 256 modules would give 200 ns for each.
  state.counters["ns/module"] = seconds * 1e9 / static_cast<double>(graph.Map.Modules().size());
}

// Puts the modules in one row between the host's input and output. Each waits for the one before
// it and has a single connection, so the bare loops add nothing.
void Chain(benchmark::State& state) {
  Graph graph;
  BareLoops bare;
  TModularModule* source = graph.Map.FromNode.get();
  for (int i = 0; i < state.range(0); ++i) {
    TModularModule* module = graph.Add();
    Connect(source, module);
    source = module;
    bare.Add(1);
  }
  Connect(source, graph.Map.ToNode.get());
  Compare(state, graph, bare);
}
BENCHMARK(Chain)->Arg(16)->Arg(256)->Arg(4096)->UseManualTime()->Unit(benchmark::kMicrosecond);

void FanIn(benchmark::State& state) {
  Graph graph;
  BareLoops bare;
  TModularModule* target = graph.Add();
  for (int i = 0; i < state.range(0); ++i) {
    TModularModule* source = graph.Add(false);
    // Sources 0, 3, 6 and so on keep a latency of 0, which makes 86 of 256. With a latency of 700
    // for the rest, the paths that meet in the target differ in length.
    if (i % 3 == 0) {
      source->SetOwnLatency(0);
    } else {
      source->SetOwnLatency(state.range(1));
    }
    Connect(source, target);
  }
  // The sources have no input and copy no samples, so just the target is counted.
  bare.Add(state.range(0));
  Compare(state, graph, bare);
}
BENCHMARK(FanIn)
    ->ArgNames({"sources", "latency"})
    ->Args({256, 0})
    ->Args({256, 700})
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);

/// Processes layers of 16 modules, each of which is connected to four modules of the previous layer.
void Layers(benchmark::State& state) {
  constexpr int width = 16, sources = 4;
  Graph graph;
  graph.Map.SetThreadingEnabled(state.range(1));
  BareLoops bare;
  std::mt19937 random(1);
  std::vector<TModularModule*> above;
  for (int layer = 0; layer < state.range(0); ++layer) {
    std::vector<TModularModule*> modules;
    // Indices into the layer above. For the first layer the list is empty, so its modules, which
    // have no input, are never passed to Connect as targets.
    std::vector<std::size_t> order(above.size());
    for (std::size_t i = 0; i < order.size(); ++i) order[i] = i;
    for (int i = 0; i < width; ++i) {
      TModularModule* module = graph.Add(layer > 0);
      if (i % 3) module->SetOwnLatency(state.range(2));
      // Taking the first four of the shuffled indices gives four different sources. The seed is
      // fixed, so that runs stay comparable.
      std::ranges::shuffle(order, random);
      for (int k = 0; k < sources && !order.empty(); ++k) Connect(above[order[k]], module);
      modules.push_back(module);
      bare.Add(sources);
    }
    above = modules;
  }
  Compare(state, graph, bare);
}
BENCHMARK(Layers)
    ->ArgNames({"layers", "threads", "latency"})
    ->ArgsProduct({{20}, {0, 1}, {0, 100}})
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);

/// Updates order and latencies after a change, in layers of 16 modules that have two sources each.
void Reorder(benchmark::State& state) {
  constexpr int width = 16;
  Graph graph;
  for (int i = 0; i < state.range(0); ++i) {
    TModularModule* module = graph.Add();
    // The sources are 16 and 24 places back in the map's list: i = 30 gives 14 and 6. Negative
    // indices are skipped, so the first 16 modules get no source and the next eight get one.
    for (int above : {i - width, i - width / 2 * 3}) {
      if (above >= 0) Connect(graph.Map.Modules()[above].get(), module);
    }
  }
  for (auto _ : state) {
    // Marked in each iteration, since a later one could otherwise find nothing left to update.
    graph.Map.MarkOrderDirty();
    graph.Map.UpdateLatencies();
  }
}
BENCHMARK(Reorder)->Arg(250)->Arg(1000)->Arg(4000)->Unit(benchmark::kMicrosecond);

/// Processes one layer of eight modules that take 2 ms each. "speed-up" is the time on one thread divided by the time
/// with worker threads.
void Workers(benchmark::State& state) {
  class BusyModule : public GainModule {
   public:
    using GainModule::GainModule;
    void Process(std::uint32_t) override {
      // Each step needs the value of the step before, so the compiler can't run the steps side by
      // side.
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
  const double probe = SecondsOf([&] { modules[0]->Process(Frames); });
  // Scales the rounds to 2 ms: if the probe took 0.1 ms, the factor is 0.002 / 0.0001 = 20, and
  // 100000 rounds become 2000000.
  for (BusyModule* module : modules) module->Rounds = static_cast<int>(module->Rounds * 0.002 / probe);

  std::vector<double> threadedTimes, singleTimes;
  for (auto _ : state) {
    // Threading is switched outside the measured calls. Both ways alternate, so that a busy
    // machine affects both, but just the threaded time is reported as the iteration time.
    graph.Map.SetThreadingEnabled(true);
    threadedTimes.push_back(SecondsOf([&] { graph.Process(); }));
    graph.Map.SetThreadingEnabled(false);
    singleTimes.push_back(SecondsOf([&] { graph.Process(); }));
    state.SetIterationTime(threadedTimes.back());
  }
  state.counters["speed-up"] = Median(singleTimes) / Median(threadedTimes);
}
BENCHMARK(Workers)->UseManualTime()->Unit(benchmark::kMicrosecond);

}  // namespace
