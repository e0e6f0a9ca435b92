/*
 * Runs small module graphs block by block and compares the exact samples that reach the host
 * output or a module's input, besides checks of notices, identifiers, saved connections and CPU
 * figures. An audio test gives its modules a Work function, connects ports and sends one value per
 * frame through the graph. Many results rest on one rule: an edit between two blocks fades
 * linearly over the next block, which starts at the old level and ends one step short of the new
 * one. Tests therefore often run a block and ignore its result before they expect a steady level.
 * Port buffers hold two interleaved samples per frame.
 */
#include "graph/ModularMap.h"

#include <gmock/gmock.h>

#include <chrono>
#include <deque>
#include <numeric>
#include <random>

#include "support/GraphModules.h"

using namespace meshlo;
using testing::Each;
using testing::ElementsAre;

namespace {

/// Records the notifications of a graph as a number and a name, such as "3 Synth".
class Log : public TModularMapListener {
 public:
  // Holds the notices in order of arrival. Tests clear it after their setup, so that an
  // expectation covers just the steps that follow.
  std::vector<std::u16string> Lines;

  void MapDestroying() override { Lines.push_back(u"1"); }
  void MapLatencyChanged() override { Lines.push_back(u"2"); }
  void ModuleAdded(TModularModule* module) override { Lines.push_back(u"3 " + module->Name); }
  void ModuleIOsChanged(TModularModule* module) override { Lines.push_back(u"5 " + module->Name); }
  void IONameChanged(TModularIO* port) override { Lines.push_back(u"6 " + port->Name); }
  void ModuleNameChanged(TModularModule* module) override { Lines.push_back(u"7 " + module->Name); }
  void ModuleLatencyChanged(TModularModule* module) override { Lines.push_back(u"8 " + module->Name); }
  void ModuleRemoving(TModularModule* module) override { Lines.push_back(u"9 " + module->Name); }
  void Connected(TModularConnection* c) override { Lines.push_back(u"10 " + c->Output->Module->Name); }
  void Disconnecting(TModularConnection* c) override { Lines.push_back(u"11 " + c->Output->Module->Name); }
};

// Every frame gets a different value, so a delay that is off by one frame shows up as a wrong
// number. A constant input would hide it.
std::vector<float> Ramp(float first, std::size_t count) {
  std::vector<float> ramp(count);
  std::iota(ramp.begin(), ramp.end(), first);
  return ramp;
}

/// Makes the module delay its input by that many frames, and report them as its latency.
void DelayBy(TestGraph& graph, TestModule& module, std::int32_t frames) {
  // The queue starts with two zeros per frame of delay and lives on in the lambda from block to
  // block. Each sample is pushed before the oldest is taken, so with 0 frames the queue is empty
  // and the sample just pushed comes straight back out.
  module.Work = [last = std::deque<float>(2 * frames)](TestModule& self, std::uint32_t count) mutable {
    for (std::uint32_t i = 0; i < 2 * count; ++i) {
      last.push_back(self.In().Buffer()[i]);
      self.Out().Buffer()[i] = last.front();
      last.pop_front();
    }
    self.Out().FramesWritten = count;
  };
  module.SetOwnLatency(frames);
  graph.Map.ApplyChanges();
}

std::vector<std::u16string> LayersOf(TestGraph& graph) {
  std::vector<std::u16string> layers;
  for (const auto& module : graph.Map.Modules()) {
    // Grows the list to the highest layer met so far, so modules need not come sorted by layer.
    // Names in one layer are joined in the order of the modules, as in "BD".
    layers.resize(std::max<std::size_t>(layers.size(), module->Layer + 1));
    layers[module->Layer] += module->Name;
  }
  return layers;
}

}  // namespace

TEST(ModularMap, StartsIdentifiersAtOneThousand) {
  TestGraph graph;
  EXPECT_EQ(graph.HostIn().ID, 1000u);
  TestModule& module = graph.Add();
  // The host input has 1000, so one identifier, 1001, lies between it and the first module. The
  // two host nodes stand outside this sequence, with 10 and 11.
  EXPECT_EQ(module.ID, 1002u);
  EXPECT_EQ(graph.Map.FindModuleByID(10), graph.Map.FromNode.get());
  EXPECT_EQ(graph.Map.FindModuleByID(11), graph.Map.ToNode.get());
  EXPECT_EQ(graph.Map.FindModuleByID(1002), &module);
  EXPECT_EQ(graph.Map.FindPortByID(module.Out().ID), &module.Out());
  EXPECT_EQ(graph.Map.FindPortByID(0), nullptr);
  EXPECT_EQ(graph.Map.FromNode->Name, u"From Host");
}

TEST(ModularMap, RoundsTheBlockSizeUp) {
  TestGraph graph(100);
  // A request for 100 frames is rounded in two ways: the buffers get 128, the next power of two,
  // while the longest block is 104, the next multiple of 8.
  EXPECT_EQ(graph.HostIn().BufferLength(), 128u);
  EXPECT_EQ(graph.Map.LongestBlock(), 104u);
  graph.Map.SetBlockSize(128);
  EXPECT_EQ(graph.Map.BlockSize(), 128u);
  // A rate of 0 is replaced by 44100 and not stored.
  graph.Map.SetSampleRate(0);
  EXPECT_EQ(graph.Map.SampleRate(), 44100);
}

TEST(ModularMap, NotifiesListenersInOrder) {
  // The log must outlive the graph, which still sends notices while it is destroyed at the end of
  // the inner scope.
  Log log;
  {
    TestGraph graph;
    graph.Map.AddListener(&log);
    // Adding the same listener twice must have no effect. Otherwise each line below would appear
    // twice.
    graph.Map.AddListener(&log);
    TestModule& a = graph.Add(u"A", 1, 0);
    TestModule& b = graph.Add(u"B", 0, 1);
    log.Lines.clear();
    b.Out().ConnectTo(&a.In());
    b.Out().ConnectTo(&graph.HostOut());
    a.In().SetName(u"Side");
    a.SetOwnLatency(5);
    graph.Map.Process(32);
    // The second block has no latency change left to report, so "2" is expected once and not
    // twice.
    graph.Map.Process(32);
    EXPECT_THAT(log.Lines, ElementsAre(u"10 B", u"10 B", u"6 Side", u"8 A", u"2"));
    log.Lines.clear();
    graph.Map.RemoveModule(&b);
    // Both connections of B are reported before B itself, so a listener can still reach the module
    // through the connection.
    EXPECT_THAT(log.Lines, ElementsAre(u"11 B", u"11 B", u"9 B"));
    log.Lines.clear();
  }
  // The removal of B took the two connections with it, so no "11" appears here. The notice of the
  // map's own end comes last.
  EXPECT_THAT(log.Lines, ElementsAre(u"5 From Host", u"5 To Host", u"9 A", u"1"));
}

TEST(ModularMap, NotifiesOfLatenciesThatATickUpdated) {
  Log log;
  TestGraph graph;
  graph.Add();
  graph.Map.AddListener(&log);
  // The tick itself must stay silent. The notice is left to the next block, even if the tick has
  // already brought the latencies up to date.
  graph.Map.Tick();
  EXPECT_TRUE(log.Lines.empty());
  graph.Map.Process(32);
  EXPECT_THAT(log.Lines, ElementsAre(u"2"));
}

TEST(ModularMap, OrdersModulesByLayer) {
  TestGraph graph;
  TestModule& c = graph.Add(u"C");
  TestModule& b = graph.Add(u"B");
  TestModule& a = graph.Add(u"A");
  TestModule& d = graph.Add(u"D");
  a.Out().ConnectTo(&b.In());
  a.Out().ConnectTo(&c.In());
  // A muted connection still counts for the order. Without it C would depend on A alone and share
  // layer 1 with B.
  b.Out().ConnectTo(&c.In())->Muted = true;
  graph.HostIn().ConnectTo(&d.In());
  graph.Map.SetThreadingEnabled(false);  // workers would run the modules of a layer in any order
  std::u16string order;
  for (const auto& module : graph.Map.Modules()) {
    static_cast<TestModule&>(*module).Work = [&](TestModule& self, std::uint32_t) { order += self.Name; };
  }
  graph.Map.Process(32);
  // The modules were added as C, B, A, D, so the layers must come from the connections. D is in
  // layer 1 although its only source is the host input.
  EXPECT_THAT(LayersOf(graph), ElementsAre(u"A", u"BD", u"C"));
  EXPECT_EQ(order, u"ABDC");
}

TEST(ModularMap, SumsSourcesWithTheirGains) {
  TestGraph graph;
  TestModule& copy = graph.Add();
  graph.HostIn().ConnectTo(&copy.In());
  copy.Out().ConnectTo(&graph.HostOut())->Gain = 0.5f;
  EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(4));
  TModularConnection* direct = graph.HostIn().ConnectTo(&graph.HostOut());
  direct->Gain = 2;
  graph.Process({8, 8, 8, 8});
  // 8 * 0.5 through the module plus 8 * 2 directly gives 4 + 16 = 20. The block before this one is
  // ignored because the new connection was still fading in.
  EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(20));
  // More sources than are mixed in one pass.
  for (int i = 0; i < 5; ++i) {
    TestModule& more = graph.Add();
    graph.HostIn().ConnectTo(&more.In());
    more.Out().ConnectTo(&graph.HostOut());
  }
  graph.Process({8, 8, 8, 8});
  // The five further copies add 5 * 8 = 40 to the earlier 20. Muting the direct connection then
  // takes away its 16, which leaves 44.
  EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(60));
  direct->Muted = true;
  graph.Process({8, 8, 8, 8});
  EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(44));
  graph.Map.ClearConnections();
  graph.Process({8, 8, 8, 8});
  EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(0));
}

TEST(ModularMap, RampsGainChangesAndMutes) {
  for (const int latency : {0, 3}) {
    TestGraph graph;
    TestModule& silent = graph.Add();
    silent.Work = [](TestModule&, std::uint32_t) {};
    // With a latency of 3, the direct connection needs a delay of 3 frames to stay aligned with
    // this silent path. Both rounds must give the same numbers, so gain changes have to work with
    // and without a delay.
    silent.SetOwnLatency(latency);
    graph.HostIn().ConnectTo(&silent.In());
    silent.Out().ConnectTo(&graph.HostOut());
    TModularConnection* connection = graph.HostIn().ConnectTo(&graph.HostOut());
    graph.Process({8, 8, 8, 8});
    EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(8));
    connection->Gain = 0.5f;
    // The gain falls from 1 to 0.5 in four steps of 0.125, which takes 1 off each frame. The
    // target 4 is first reached in the next block. Muting goes on from there with 4, 3, 2, 1.
    EXPECT_THAT(graph.Process({8, 8, 8, 8}), ElementsAre(8, 7, 6, 5)) << latency;
    EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(4));
    connection->Muted = true;
    EXPECT_THAT(graph.Process({8, 8, 8, 8}), ElementsAre(4, 3, 2, 1)) << latency;
    EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(0));
    connection->Muted = false;
    EXPECT_THAT(graph.Process({8, 8, 8, 8}), ElementsAre(0, 1, 2, 3)) << latency;
    EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(4));
  }
}

TEST(ModularMap, FadesInConnectionsMadeDuringPlayback) {
  TestGraph graph;
  TestModule& silent = graph.Add();
  silent.Work = [](TestModule&, std::uint32_t) {};
  silent.Out().ConnectTo(&graph.HostOut());
  graph.Process({8, 8, 8, 8});
  graph.HostIn().ConnectTo(&graph.HostOut());
  // The new connection rises from gain 0 in steps of 0.25, so 8 becomes 0, 2, 4, 6.
  EXPECT_THAT(graph.Process({8, 8, 8, 8}), ElementsAre(0, 2, 4, 6));
  EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(8));
  // After a reset, new connections start at full gain.
  graph.Map.Reset();
  graph.Map.ClearConnections();
  graph.HostIn().ConnectTo(&graph.HostOut());
  EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(8));
}

TEST(ModularMap, FadesFromOneDelayToAnother) {
  TestGraph graph;
  TestModule& silent = graph.Add();
  silent.Work = [](TestModule&, std::uint32_t) {};
  silent.Out().ConnectTo(&graph.HostOut());
  graph.HostIn().ConnectTo(&graph.HostOut());
  const auto delayBy = [&](std::int32_t frames) {
    silent.SetOwnLatency(frames);
    graph.Map.ApplyChanges();
  };
  EXPECT_THAT(graph.Process(Ramp(1, 4)), ElementsAre(1, 2, 3, 4));
  delayBy(6);
  // The undelayed signal fades out while the delayed one fades in. The latter adds nothing yet:
  // the 1 to 4 of the previous block are not available to it, since the connection had no delay
  // then.
  EXPECT_THAT(graph.Process({8, 8, 8, 8}), ElementsAre(8, 6, 4, 2));
  EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(0)) << "two frames are available, but a fade takes a whole block";
  // Six frames after the change of delay, the delayed signal has a full block of 8s and can fade
  // in.
  EXPECT_THAT(graph.Process({8, 8, 8, 8}), ElementsAre(0, 2, 4, 6));
  for (const std::int32_t frames : {0, 6}) delayBy(frames);
  // The input is 16 now, but six frames late the graph still plays the 8s. A fade towards delay 0
  // would have let some of the 16s through.
  EXPECT_THAT(graph.Process({16, 16, 16, 16}), Each(8)) << "the delay changed and changed back between two blocks";
  delayBy(4);
  // The second frame is a quarter of the way along: 8 * 0.75 + 16 * 0.25 = 10.
  EXPECT_THAT(graph.Process({16, 16, 16, 16}), ElementsAre(8, 10, 16, 16)) << "from 8 8 16 16 to 16 16 16 16";
  delayBy(0);
  EXPECT_THAT(graph.Process({32, 32, 32, 32}), ElementsAre(16, 20, 24, 28));
  EXPECT_THAT(graph.Process({32, 32, 32, 32}), Each(32));
}

TEST(ModularMap, FadesOutRemovedConnections) {
  for (const int latency : {0, 3}) {
    TestGraph graph;
    TestModule& copy = graph.Add();
    graph.HostIn().ConnectTo(&copy.In());
    copy.Out().ConnectTo(&graph.HostOut());
    TestModule& late = graph.Add();
    DelayBy(graph, late, latency);
    graph.HostIn().ConnectTo(&late.In());
    late.Out().ConnectTo(&graph.HostOut())->Gain = 0.5f;
    for (int i = 0; i < 2; ++i) graph.Process({8, 8, 8, 8});
    EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(12));
    graph.Map.RemoveModule(&late);
    // The removed module contributed 8 * 0.5 = 4, which must run out as 4, 3, 2, 1 on top of the
    // steady 8 although the module has left the graph. In the round with latency, the other path
    // also loses its delay of 3, which a constant input keeps inaudible.
    EXPECT_THAT(graph.Process({8, 8, 8, 8}), ElementsAre(12, 11, 10, 9)) << latency;
    EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(8));
    graph.HostIn().Disconnect(&copy.In());
    // The fade applies to the 16s of the current block. Fading the last block's audio instead
    // would give 8, 6, 4, 2.
    EXPECT_THAT(graph.Process({16, 16, 16, 16}), ElementsAre(16, 12, 8, 4)) << "the source still runs";
    EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(0));
    // Replacing a path with an equal one must not be audible.
    graph.HostIn().ConnectTo(&graph.HostOut());
    // The module is fed again one block early, so that its output is already steady at 8 when it
    // takes over from the direct connection below.
    graph.HostIn().ConnectTo(&copy.In());
    copy.Out().Disconnect(&graph.HostOut());
    graph.Process({8, 8, 8, 8});
    EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(8));
    copy.Out().ConnectTo(&graph.HostOut());
    graph.HostIn().Disconnect(&graph.HostOut());
    // The direct connection falls as 8, 6, 4, 2 while the new one rises as 0, 2, 4, 6, so each
    // frame still adds up to 8.
    EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(8));
    graph.Map.ClearModules();
    // The reset drops fades that are still due. Without it, the connection of the removed module
    // could be heard running out.
    graph.Map.Reset();
    EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(0));
  }
}

TEST(ModularMap, KeepsTheSourceOfAFadingConnectionIntact) {
  for (const bool beside : {false, true}) {
    TestGraph graph;
    graph.Map.SetThreadingEnabled(false);  // so that "mute" runs first
    TestModule &source = graph.Add(), &other = graph.Add(), &mute = graph.Add(), &copy = graph.Add();
    mute.ChangesInputs = true;
    // This module writes zeros over its input. If that input were the source's own buffer, whoever
    // read the source later would get silence.
    mute.Work = [](TestModule& module, std::uint32_t frames) { std::fill_n(module.In().Buffer(), 2 * frames, 0.0f); };
    for (TestModule* module : {&source, &other}) graph.HostIn().ConnectTo(&module->In());
    source.Out().ConnectTo(&mute.In());
    other.Out().ConnectTo(&copy.In(), {.Muted = true});  // keeps "copy" in the same layer as "mute"
    copy.Out().ConnectTo(&graph.HostOut());
    TModularIO& reader = beside ? copy.In() : graph.HostOut();
    source.Out().ConnectTo(&reader);
    graph.Process({8, 8, 8, 8});
    // After this, "mute" is the one remaining reader of the source, which makes it tempting to
    // hand over the source's buffer without a copy. The fading connection still needs the audio,
    // though, and in both rounds its reader runs after "mute".
    source.Out().Disconnect(&reader);
    EXPECT_THAT(graph.Process({16, 16, 16, 16}), ElementsAre(16, 12, 8, 4)) << beside;
  }
}

TEST(ModularMap, FadesOutAPortReplacedUnderItsIdentifier) {
  TestGraph graph;
  TestModule &copy = graph.Add(), &late = graph.Add();
  DelayBy(graph, late, 3);
  late.Out().ConnectTo(&graph.HostOut());
  graph.HostIn().ConnectTo(&copy.In());
  copy.Out().ConnectTo(&graph.HostOut());
  for (int i = 0; i < 2; ++i) graph.Process({8, 8, 8, 8});
  const std::uint64_t id = copy.Out().ID;
  copy.DeleteIO(&copy.Out());
  copy.AddIO(std::make_unique<TModularOutput>(&copy, u"Out", PortType::Audio, 2, id));
  // The old port fades out with the 8s of earlier blocks. The 16s of this block must not be heard,
  // even though a port with the same identifier now exists: the old connection must not attach
  // itself to the new port.
  EXPECT_THAT(graph.Process({16, 16, 16, 16}), ElementsAre(8, 6, 4, 2));
}

TEST(ModularMap, SwapsModulesWithoutAGap) {
  TestGraph graph;
  TestModule &first = graph.Add(), &second = graph.Add();
  const auto chain = [&](TestModule& a, TestModule& b) {
    graph.HostIn().ConnectTo(&a.In());
    a.Out().ConnectTo(&b.In());
    b.Out().ConnectTo(&graph.HostOut());
  };
  chain(first, second);
  EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(8));
  // Each input now has one removed and one new connection. The input of "second", for example,
  // loses "first" as 8, 6, 4, 2 and gains the host as 0, 2, 4, 6, so it must see a steady 8.
  for (TestModule* module : {&first, &second}) module->DisconnectAll();
  chain(second, first);  // the former source of "second" now runs after it
  EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(8));
  EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(8));
}

TEST(ModularMap, DropsOldAudioOfADisabledInput) {
  TestGraph graph;
  TestModule& copy = graph.Add();
  graph.HostIn().ConnectTo(&copy.In());
  copy.Out().ConnectTo(&graph.HostOut());
  for (int i = 0; i < 2; ++i) graph.Process({8, 8, 8, 8});
  for (const bool enabled : {false, true}) {
    copy.In().SetEnabled(enabled);
    copy.UpdateIOActive(&copy.In());
    // The last block with sound left 8s in the input. They must be heard neither while the input
    // is disabled nor when it is enabled again.
    EXPECT_THAT(graph.Process({0, 0, 0, 0}), Each(0)) << enabled;
  }
}

TEST(ModularMap, SumsIndependentlyOfConnectionOrder) {
  std::array<std::size_t, 3> order{0, 1, 2};
  do {
    TestGraph graph;
    TestModule* const copies[] = {&graph.Add(), &graph.Add(), &graph.Add()};
    // The 1 is lost to rounding unless the other two cancel each other out first.
    constexpr float gains[] = {1e9f, -1e9f, 1};
    for (TestModule* copy : copies) graph.HostIn().ConnectTo(&copy->In());
    for (const std::size_t i : order) copies[i]->Out().ConnectTo(&graph.HostOut())->Gain = gains[i];
    // At 8e9 neighbouring floats are 512 apart, so 8e9 + 8 is 8e9 again, and subtracting 8e9 then
    // leaves 0. All six orders of connecting must give 8, so the order of summing cannot follow
    // the order in which connections were made.
    EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(8));
  } while (std::ranges::next_permutation(order).found);
}

TEST(ModularMap, NeverReplaysThePreviousBlock) {
  TestGraph graph;
  TestModule& module = graph.Add();
  std::uint32_t written = 4;
  module.Work = [&](TestModule& self, std::uint32_t) {
    std::fill_n(self.Out().Buffer(), 2 * written, 1.0f);
    self.Out().FramesWritten = written;
  };
  module.Out().ConnectTo(&graph.HostOut());
  EXPECT_THAT(graph.Process({0, 0, 0, 0}), ElementsAre(1, 1, 1, 1));
  written = 2;
  // The module declares two frames, so the rest of the block is silence even where the buffer
  // still holds 1s of the block before.
  EXPECT_THAT(graph.Process({0, 0, 0, 0}), ElementsAre(1, 1, 0, 0));
  written = 0;
  EXPECT_THAT(graph.Process({0, 0, 0, 0}), Each(0));
}

/// Compares two equal graphs, one of which has separate buffers for all ports. Between blocks, connections are added,
/// removed and changed.
TEST(ModularMap, GivesTheSameResultWithSharedBuffers) {
  TestGraph shared, separate;
  // The fixed seed makes each run perform the same edits, so a failing block can be reproduced.
  std::mt19937 random(1);
  std::vector<TestModule*> modules[2];
  const auto work = [](TestModule& self, std::uint32_t frames) {
    for (std::uint32_t i = 0; i < 2 * frames; ++i) {
      self.Out(0).Buffer()[i] = 0.75f * self.In(0).Buffer()[i] + self.In(1).Buffer()[i];
    }
    // Reads the inputs again after the first output is complete. An output placed in the buffer of
    // an input would therefore spoil this second one.
    for (std::uint32_t i = 0; i < 2 * frames; ++i) {
      self.Out(1).Buffer()[i] = self.In(0).Buffer()[i] - 0.5f * self.In(1).Buffer()[i];
    }
    self.Out(0).FramesWritten = self.Out(1).FramesWritten = frames;
  };
  for (int i = 0; i < 30; ++i) {
    for (TestGraph* graph : {&shared, &separate}) {
      TestModule& module = graph->Add(u"Module", 2, 2);
      module.Work = work;
      module.FixedBuffers = graph == &separate;
      // Modules 0, 7, 14, 21 and 28 get a latency, so that buffers are also shared in the presence
      // of delays.
      if (i % 7 == 0) module.SetOwnLatency(5);
      modules[graph == &separate].push_back(&module);
    }
  }
  for (int block = 0; block < 300; ++block) {
    // Drawn once per block, outside the loop over the graphs, so that both get the same edit. For
    // a, -1 stands for the host input, and for b, 30 stands for the host output. Port 3, for
    // example, picks output 3 % 2 = 1 and input 3 / 2 = 1.
    const int a = static_cast<int>(random() % 31) - 1, b = static_cast<int>(random() % 31), port = random() % 4;
    const float gain = random() % 2 ? 1.0f : 0.5f;
    for (TestGraph* graph : {&shared, &separate}) {
      const auto& all = modules[graph == &separate];
      TModularIO& from = a < 0 ? graph->HostIn() : all[a]->Out(port % 2);
      TModularIO& to = b == 30 ? graph->HostOut() : all[b]->In(port / 2);
      // An existing connection is removed and a missing one is made. The random choice can also
      // pick a module's own input, so the new connection is checked for null before its gain is
      // set.
      if (TModularConnection* connection = from.FindConnection(&to)) {
        from.Disconnect(&to);
      } else if ((connection = from.ConnectTo(&to))) {
        connection->Gain = gain;
      }
    }
    ASSERT_EQ(shared.Process(Ramp(static_cast<float>(block), 64)),
              separate.Process(Ramp(static_cast<float>(block), 64)))
        << "block " << block;
  }
}

TEST(ModularMap, HidesInputChangesFromOtherModules) {
  TestGraph graph;
  TestModule& source = graph.Add();
  graph.HostIn().ConnectTo(&source.In());
  for (int i = 0; i < 2; ++i) {
    TestModule& module = graph.Add();
    module.ChangesInputs = true;
    module.Work = [](TestModule& self, std::uint32_t frames) {
      std::copy_n(self.In().Buffer(), 2 * frames, self.Out().Buffer());
      std::fill_n(self.In().Buffer(), 2 * frames, 99.0f);
      self.Out().FramesWritten = frames;
    };
    source.Out().ConnectTo(&module.In());
    module.Out().ConnectTo(&graph.HostOut());
  }
  // Each module passes on 8 before it overwrites its input with 99. If both worked on one buffer,
  // the second could pass on 99 and the sum would be 107.
  EXPECT_THAT(graph.Process({8, 8, 8, 8}), Each(16));
}

TEST(ModularMap, AlignsPathsOfDifferentLatency) {
  TestGraph graph;
  TestModule& slow = graph.Add(u"Slow");
  TestModule& fast = graph.Add(u"Fast");
  for (TestModule* module : {&slow, &fast}) {
    graph.HostIn().ConnectTo(&module->In());
    module->Out().ConnectTo(&graph.HostOut());
  }
  DelayBy(graph, slow, 3);
  // The slow module delays its signal itself, and the graph delays the fast path by the same 3
  // frames. Both then carry 0, 0, 0, 1, 2, which adds up to 0, 0, 0, 2, 4. Without that alignment
  // the first frame would be 1.
  EXPECT_THAT(graph.Process(Ramp(1, 5)), ElementsAre(0, 0, 0, 2, 4));
  EXPECT_THAT(graph.Process(Ramp(6, 2)), ElementsAre(6, 8));
  EXPECT_THAT(graph.Process(Ramp(8, 3)), ElementsAre(10, 12, 14));
  EXPECT_EQ(graph.Map.OutputLatency(), 3);
  // The added delay belongs to the connection and does not count as latency of the fast module.
  EXPECT_EQ(fast.TotalLatency, 0);

  // A change elsewhere does not affect the delay lines.
  graph.HostIn().ConnectTo(&graph.Add(u"Other").In());
  EXPECT_THAT(graph.Process(Ramp(11, 3)), ElementsAre(16, 18, 20));
}

TEST(ModularMap, StartsADelayedConnectionSilent) {
  TestGraph graph;
  TestModule& silent = graph.Add(u"Silent", 1, 1);
  silent.Work = [](TestModule&, std::uint32_t) {};
  graph.HostIn().ConnectTo(&silent.In());
  silent.Out().ConnectTo(&graph.HostOut());
  graph.HostIn().ConnectTo(&graph.HostOut());
  const auto delayBy = [&](std::int32_t frames) {
    silent.SetOwnLatency(frames);
    graph.Map.ApplyChanges();
  };
  delayBy(3);
  EXPECT_THAT(graph.Process(Ramp(1, 5)), ElementsAre(0, 0, 0, 1, 2));
  EXPECT_THAT(graph.Process(Ramp(6, 5)), ElementsAre(3, 4, 5, 6, 7));
  delayBy(7);
  graph.Map.Reset();
  // The reset makes the new delay start at once with seven silent frames, with no fade from the
  // old delay of 3 and no rest of the earlier ramp.
  EXPECT_THAT(graph.Process(Ramp(31, 10)), ElementsAre(0, 0, 0, 0, 0, 0, 0, 31, 32, 33));
  graph.Map.SetSampleRate(48000);
  delayBy(3);
  EXPECT_THAT(graph.Process(Ramp(1, 5)), ElementsAre(0, 0, 0, 1, 2)) << "as after a reset";
  graph.Map.SetSampleRate(48000);
  EXPECT_THAT(graph.Process(Ramp(6, 5)), ElementsAre(3, 4, 5, 6, 7)) << "the rate is the same";
}

TEST(ModularMap, DelaysEachConnectionOfAnOutputSeparately) {
  // One output feeds each target twice: directly, and through a module with a latency. The block size varies, and its
  // maximum grows halfway.
  TestGraph graph(32);
  // The values range from less than a block to many blocks, as the first half has at most 32
  // frames per block.
  constexpr std::array latencies{1, 30, 64, 200, 1000};
  std::vector<TestModule*> targets;
  for (const int latency : latencies) {
    TestModule& slow = graph.Add();
    TestModule& target = graph.Add(u"Target", 2, 0);
    graph.HostIn().ConnectTo(&slow.In());
    slow.Out().ConnectTo(&target.In(0));
    graph.HostIn().ConnectTo(&target.In(1));
    slow.SetOwnLatency(latency);
    graph.Map.ApplyChanges();
    targets.push_back(&target);
  }
  std::size_t time = 0;
  for (int block = 0; block < 200; ++block) {
    // The larger maximum must not lose audio that is still waiting in the delays. The frames
    // checked right after this come from blocks before the change.
    if (block == 100) graph.Map.SetBlockSize(256);
    const std::size_t frames = block < 100 ? 1 + block * 7 % 32 : 1 + block * 53 % 256;
    graph.Process(Ramp(static_cast<float>(time), frames));
    for (std::size_t i = 0; i < latencies.size(); ++i) {
      for (std::size_t frame = 0; frame < frames; ++frame) {
        const auto now = static_cast<float>(time + frame);
        const float received = targets[i]->In(1).Buffer()[2 * frame];
        // The ramp equals the time, so the expected value is the time minus the latency: with 30,
        // frame 35 receives 5. Earlier frames are silent. The numbers stay small enough for floats
        // to hold them exactly.
        ASSERT_EQ(received, std::max(0.0f, now - latencies[i])) << latencies[i] << " at " << now;
      }
    }
    time += frames;
  }
}

TEST(ModularMap, SavesAndRestoresConnections) {
  TestGraph graph;
  TestModule& module = graph.Add();
  graph.HostIn().ConnectTo(&module.In());
  TModularConnection* connection = module.Out().ConnectTo(&graph.HostOut());
  connection->Gain = 0.25f;
  connection->Muted = true;
  const auto saved = graph.Map.GetConnections();
  ASSERT_EQ(saved.size(), 2u);
  EXPECT_EQ(saved[0].OutputID, graph.HostIn().ID);
  EXPECT_EQ(saved[1].InputID, graph.HostOut().ID);

  graph.Map.ClearConnections();
  graph.Map.RestoreConnections({saved[1], {.InputID = 5, .OutputID = module.Out().ID}});
  ASSERT_EQ(graph.Map.Connections().size(), 1u) << "there is no port 5";
  const TModularConnection& restored = *graph.Map.Connections()[0];
  EXPECT_EQ(restored.Output, &module.Out());
  EXPECT_EQ(restored.Gain, 0.25f);
  EXPECT_TRUE(restored.Muted);
}

TEST(ModularMap, RestoresADamagedGraphWithoutItsCycle) {
  TestGraph graph;
  TestModule &first = graph.Add(u"First"), &second = graph.Add(u"Second");
  const TModularConnectionInfo there{.InputID = second.In().ID, .OutputID = first.Out().ID},
      back{.InputID = first.In().ID, .OutputID = second.Out().ID},
      on{.InputID = graph.HostOut().ID, .OutputID = second.Out().ID};
  // The second entry would close a loop and is dropped. The third follows it to show that
  // restoring goes on after a dropped entry.
  graph.Map.RestoreConnections({there, back, on});
  EXPECT_TRUE(first.Out().IsConnectedTo(&second.In()));
  EXPECT_FALSE(second.Out().IsConnectedTo(&first.In()));
  EXPECT_TRUE(second.Out().IsConnectedTo(&graph.HostOut()));
}

TEST(ModularMap, MatchesPortTypesWhenIdentifiersRepeat) {
  TestGraph graph;
  TestModule& source = graph.Add(u"Source", 0, 1);
  TestModule& target = graph.Add(u"Target", 1, 0);
  source.AddIO(CreateModularEventIO(&source, u"Out", false, 50));
  target.AddIO(CreateModularEventIO(&target, u"In", true, 60));
  // Now an audio and an event output of the module share the identifier 50. The untyped entry must
  // choose the event output, since input 60 takes events, and the audio entry finds no audio input
  // 60.
  source.Out(0).SetID(50);
  graph.Map.RestoreConnections(
      {{.InputID = 60, .OutputID = 50, .HasType = false}, {.InputID = 60, .OutputID = 50, .Type = PortType::Audio}});
  ASSERT_EQ(graph.Map.Connections().size(), 1u);
  EXPECT_EQ(graph.Map.Connections()[0]->Input->IOType, PortType::Event);
}

TEST(ModularMap, MeasuresOnlyWhenEnabled) {
  TestGraph graph(441);
  TestModule& module = graph.Add();
  module.Work = [](TestModule&, std::uint32_t) {
    // Spins for at least 200 microseconds. A busy machine can stretch this, so the measured
    // figures below are checked against lower bounds.
    const auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(200);
    while (std::chrono::steady_clock::now() < end) {
    }
  };
  const auto second = [&] {
    for (int block = 0; block < 100; ++block) graph.Map.Process(441);
    graph.Map.ComputeCPUFigures(1);
  };
  second();
  EXPECT_EQ(graph.Map.CPUTotal, 0);
  graph.Map.SetMeasuring(true);
  second();
  // 100 blocks of 0.2 ms per second of audio.
  EXPECT_GE(module.CPUPercent, 2);
  EXPECT_GE(graph.Map.CPUModules, module.CPUPercent);
  EXPECT_EQ(graph.Map.CPUTotal, 200) << "one second of processing per half second of audio";
  graph.Map.SetMeasuring(false);
  second();
  EXPECT_EQ(graph.Map.CPUTotal, 0);
}

TEST(PerformanceItem, SplitsALongMeasurementAtThePeriod) {
  TPerformanceItem item(u"Item", 100);
  EXPECT_EQ(item.GetValue(), 0);
  item.Add(0.03);
  // The count passes the period of 100 by 50. The first period gets 0.03 * 100 / 150 = 0.02 s, and
  // the other 0.01 s carries over into the next one, which the following 50 complete.
  item.StopAndCount(150);
  EXPECT_NEAR(item.GetValue(), 0.02, 1e-9);
  item.StopAndCount(50);
  EXPECT_NEAR(item.GetValue(), 0.015, 1e-9) << "the mean of 0.02 s and the remaining 0.01 s";
  // A new rate discards the values measured so far.
  item.SetRate(200);
  EXPECT_EQ(item.GetValue(), 0);
  EXPECT_EQ(TPerformanceItem(u"Item", 0).Rate(), 44100);
}
