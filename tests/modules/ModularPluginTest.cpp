/*
 * Drives plug-ins through their module in a small graph and checks sound, ports, presets, saved
 * state and failures. A test adds modules with the fixture, renders blocks of 64 frames and looks
 * at the samples or at what the owner recorded, such as log lines and messages. Changes that a
 * plug-in announces are carried out by MainQueue::RunQueued, so tests call it before they look at
 * ports. Several tests render on a second thread while the first one edits the graph.
 */
#include "modules/ModularPlugin.h"

#include <gmock/gmock.h>

#include <cmath>
#include <cstdlib>
#include <functional>
#include <thread>

#include "audio/WAVWriter.h"
#include "platform/Files.h"
#include "runtime/DiskName.h"
#include "runtime/MainQueue.h"
#include "settings/HostPaths.h"
#include "support/AllocationCounter.h"
#include "support/AudioThread.h"
#include "support/GraphModules.h"
#include "support/HomeFolder.h"
#include "support/ModuleOwner.h"
#include "support/TemporaryFolder.h"
#include "vantic/PathManagerWrapper.h"

using namespace meshlo;
using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Owner is declared before Graph, so it is destroyed after it and is still there while the graph's
// modules go away.
class ModularPluginTest : public testing::Test {
 public:
  ModuleOwner Owner;
  TestGraph Graph{64};

  // Overwrites the Info of the request but keeps its other fields, so callers can pass saved
  // states and ports. It throws instead of returning null, which lets the tests work with a
  // reference.
  TModularPlugin& Add(const std::string& name, std::int32_t kind = PluginKind::NativeEffect,
                      TLoadPluginRec request = {}) {
    request.Info = TestPluginRecord(name, kind);
    TModularPlugin* module = AddHostedModule(Graph.Map, Owner, request);
    if (!module) throw std::runtime_error("cannot load " + name);
    return *module;
  }
  /// Adds an effect between the host's input and output.
  TModularPlugin& AddEffect(const std::string& name) {
    TModularPlugin& module = Add(name);
    Graph.HostIn().ConnectTo(module.AllInputs[0].get());
    module.AllOutputs[0]->ConnectTo(&Graph.HostOut());
    Graph.Map.Reset();  // so that the effect does not fade in
    return module;
  }
  // Sends a constant block and returns only its last sample, so a change that happens earlier
  // within the block does not show.
  float Render(float value = 1) { return Graph.Process(std::vector<float>(64, value)).back(); }
  // Feeds silence, so whatever it measures was made by the modules themselves. Each call also
  // advances the graph by one block, which is why tests call it without using the result.
  float Peak() {
    float peak = 0;
    for (const float value : Graph.Process(std::vector<float>(64))) peak = std::max(peak, std::abs(value));
    return peak;
  }
  // Refreshes the list first, because the ports on offer change with the plug-in. The result
  // refers to an entry of the module's own list, so use it before the next refresh.
  static TModularPotentialIO& Potential(TModularPlugin& module, bool isInput, std::uint64_t index) {
    module.RefreshPotentialIOs();
    for (TModularPotentialIO& potential : isInput ? module.PotentialInputs : module.PotentialOutputs) {
      if (potential.IOType == PortType::Param && potential.IndexOrID == index) return potential;
    }
    throw std::out_of_range("no such potential port");
  }
};

/// Makes one kind of call to the plug-in "Faulty" fail while this object exists.
class Fault {
 public:
  // The fault is an environment variable and therefore applies to the whole process. The
  // destructor removes it instead of restoring an earlier value, so two of these objects must not
  // overlap.
  explicit Fault(const char* fault) { ::setenv("MESHLO_TEST_FAULT", fault, 1); }
  ~Fault() { ::unsetenv("MESHLO_TEST_FAULT"); }
};

}  // namespace

TEST_F(ModularPluginTest, ProcessesThroughThePlugin) {
  TModularPlugin& gain = AddEffect("Gain");
  EXPECT_EQ(gain.Name, u"Gain");
  EXPECT_EQ(gain.LibraryBaseName, u"Gain");
  EXPECT_FLOAT_EQ(Render(), 1);
  // The gain is twice the parameter: the initial 0.5 leaves the signal at 1, and 0.25 halves it.
  gain.SetParamValue(0, 0, 0.25f);
  EXPECT_FLOAT_EQ(Render(), 0.5f);
  gain.SkipProcessing = true;
  EXPECT_FLOAT_EQ(Render(), 0);
}

// Blocks of four frames make the fades readable. An input of 8 with an output gain of 2 gives 16,
// and a fade moves by a quarter of that per frame: 16, 12, 8, 4 on the way out and 0, 4, 8, 12 on
// the way in.
TEST_F(ModularPluginTest, IsSilentWhileThePluginIsSuspended) {
  TModularPlugin& gain = AddEffect("Gain");
  gain.OutputGain = 2;
  const auto block = [&] { return Graph.Process({8, 8, 8, 8}); };
  EXPECT_THAT(block(), Each(16));
  gain.Plugin()->SuspendProcessing();
  EXPECT_THAT(block(), ElementsAre(16, 12, 8, 4));
  EXPECT_THAT(block(), Each(0));
  gain.Plugin()->ResumeProcessing();
  EXPECT_THAT(block(), ElementsAre(0, 4, 8, 12));
  EXPECT_THAT(block(), Each(16));
  // The plug-in is suspended and resumed between two blocks, so no block is rendered in the
  // suspended state. The next one must still ramp down from 16 instead of jumping to the new
  // value.
  gain.Plugin()->SuspendProcessing();
  gain.Plugin()->SetParamValue(0, 0, false, false);
  gain.Plugin()->ResumeProcessing();
  EXPECT_THAT(block(), ElementsAre(16, 12, 8, 4)) << "even without a block in between";
  EXPECT_THAT(block(), Each(0));
  gain.Plugin()->SetActive(false);
  EXPECT_THAT(block(), ElementsAre(0, 4, 8, 12));
  EXPECT_THAT(block(), Each(16)) << "a plug-in that is switched off passes its input on";
  gain.Plugin()->SetActive(true);
  // This block is not checked. It only gets the transition back to the active plug-in out of the
  // way.
  block();
  // Announces one program, so that index 0 is a valid preset for the call below.
  gain.Plugin()->HostObject().HandleMessage(0, HostRequest::ProgramCount, 0, 1);
  gain.SetParamValue(0, 0, 0.5f);
  gain.SetCurrentPreset(0);
  EXPECT_THAT(block(), Each(16)) << "a native plug-in changes its program without a gap";
}

TEST_F(ModularPluginTest, ReplacesNonFiniteSamplesWithSilence) {
  AddEffect("Gain");
  EXPECT_EQ(Render(std::nanf("")), 0);
  EXPECT_EQ(Render(-HUGE_VALF), 0);
  // A normal block afterwards shows that the bad samples left nothing behind in the module.
  EXPECT_FLOAT_EQ(Render(1), 1);
}

// A direct connection runs in parallel with the effect. If the graph delays it by the latency of
// the plug-in, an impulse comes out once with twice its height, otherwise as two separate ones.
TEST_F(ModularPluginTest, FollowsTheLatencyOfThePlugin) {
  TModularPlugin& gain = AddEffect("Gain");
  Graph.HostIn().ConnectTo(&Graph.HostOut());
  // Parameter 1 sets the latency in units of 1/4096, so this asks for 10 samples.
  gain.SetParamValue(1, 0, 10.0f / 4096);
  Render(0);
  Render(0);
  EXPECT_EQ(Graph.Map.OutputLatency(), 10);
  std::vector<float> impulse(64);
  impulse[0] = 1;
  const std::vector<float> rendered = Graph.Process(impulse);
  EXPECT_FLOAT_EQ(rendered[10], 2) << "both paths are aligned";
  EXPECT_FLOAT_EQ(rendered[0], 0);
}

TEST_F(ModularPluginTest, AutomatesTheLatencyWithoutAllocating) {
  TModularPlugin& gain = AddEffect("Gain");
  // Makes the test's thread the main one, so that the automation below runs on a different thread,
  // as it does during playback.
  MainQueue::SetMainThread();
  std::size_t allocations = 0;
  std::thread([&] {
    const auto automate = [&] {
      for (int i = 1; i <= 1000; ++i) gain.SetParamValue(1, 0, static_cast<float>(i) / 4096);
    };
    // The first pass is not counted, because it may still allocate memory that later passes reuse.
    automate();
    allocations = CountAllocations(automate);
  }).join();
  EXPECT_EQ(allocations, 0u);
  MainQueue::RunQueued();
  // The queue is run once after 2000 changes, and the last value, 1000 / 4096, must be the one
  // that counts.
  EXPECT_EQ(gain.OwnLatency, 1000);
}

// The keys module never sends a note-off. Silence after muting or disconnecting can therefore come
// only from the receiving side ending the note by itself.
TEST_F(ModularPluginTest, EndsNotesWhenTheirConnectionIsMutedOrRemoved) {
  TModularPlugin& tone = Add("Tone", PluginKind::NativeGenerator);
  TestModule& keys = Graph.Add(u"Keys", 0, 0);
  keys.AddIO(CreateModularEventIO(&keys, u"Out", false));
  ASSERT_NE(tone.VoiceInput(), nullptr);
  TModularConnection* connection = keys.Out().ConnectTo(tone.VoiceInput());
  tone.AllOutputs[0]->ConnectTo(&Graph.HostOut());
  std::uint8_t velocity = 0;
  keys.Work = [&](TestModule& self, std::uint32_t) {
    if (velocity) self.Out().Events.AddMIDIMessage(0, 0x90, 60, velocity);
    // Clearing the velocity makes each assignment below send exactly one note, with the next
    // block.
    velocity = 0;
  };
  EXPECT_EQ(Peak(), 0);
  velocity = 100;
  // This block carries the note-on. The level is checked in the block after it, when the tone has
  // had time to rise.
  Peak();
  EXPECT_GT(Peak(), 0.1f);
  connection->Muted = true;
  // Twenty blocks are 1280 frames, enough for the release of the note to fade out.
  for (int block = 0; block < 20; ++block) Peak();
  EXPECT_EQ(Peak(), 0);
  connection->Muted = false;
  velocity = 100;
  Peak();
  EXPECT_GT(Peak(), 0.1f);
  keys.Out().Disconnect(tone.VoiceInput());
  for (int block = 0; block < 20; ++block) Peak();
  EXPECT_EQ(Peak(), 0);

  // Key 60 lies just above the upper limit of 59.
  tone.SetKeyRange(0, 59, 60);
  keys.Out().ConnectTo(tone.VoiceInput());
  velocity = 100;
  Peak();
  EXPECT_EQ(Peak(), 0) << "outside the key range";
}

// Two connections play into the same module on the same channel, each holding the sustain pedal.
// Removing one must end its own note despite the pedal and leave the other note sounding.
TEST_F(ModularPluginTest, EndsOnlyTheNotesOfTheRemovedConnection) {
  TModularPlugin& tone = Add("Tone", PluginKind::NativeGenerator);
  tone.AllOutputs[0]->ConnectTo(&Graph.HostOut());
  const auto add = [&](std::uint8_t key) -> TestModule& {
    TestModule& keys = Graph.Add(u"Keys", 0, 0);
    keys.AddIO(CreateModularEventIO(&keys, u"Out", false));
    keys.Out().ConnectTo(tone.VoiceInput());
    // The key is captured by value because the function outlives this call. The started flag
    // belongs to each copy, so each module sends its pedal and note once, in its first block.
    keys.Work = [key, started = false](TestModule& self, std::uint32_t) mutable {
      if (!std::exchange(started, true)) {
        self.Out().Events.AddMIDIMessage(0, 0xB0, 64, 127);
        self.Out().Events.AddMIDIMessage(0, 0x90, key, 100);
      }
    };
    return keys;
  };
  TestModule& low = add(60);
  TestModule& high = add(72);
  Peak();
  EXPECT_EQ(tone.VoiceCount, 2);
  high.Out().DisconnectAll();
  for (int block = 0; block < 20; ++block) Peak();
  EXPECT_GT(Peak(), 0.1f);
  // Muting must release the pedal as well as the key, since a pedal that stayed down would go on
  // holding the note.
  low.Out().Connections[0]->Muted = true;
  for (int block = 0; block < 20; ++block) Peak();
  EXPECT_EQ(Peak(), 0) << "the pedal was released, too";
}

/// Keyboards send these messages when the user presses their panic button.
TEST_F(ModularPluginTest, EndsTheNotesOfOneChannelAndConnection) {
  // The last data byte is 0 in each of these messages. Reset releases the pedals but not the keys,
  // and notes-off releases the keys but not what a pedal holds. A note therefore ends only when
  // both have happened, in either order, while sound-off ends it at once. Poly mode counts as
  // notes-off, and local control ends nothing.
  constexpr std::uint8_t soundOff = 120, reset = 121, local = 122, notesOff = 123, poly = 127;
  const struct {
    std::vector<std::uint8_t> Messages;
    int Voices;
  } cases[] = {{{soundOff}, 2}, {{reset}, 3},           {{local, reset}, 3},
               {{notesOff}, 3}, {{notesOff, reset}, 2}, {{reset, poly}, 2}};
  // Declared outside the loop because the modules of earlier rounds stay in the graph and keep
  // reading it. They play into their own tone module, so they do not change the count of the
  // current one.
  std::vector<std::array<std::uint8_t, 3>> events;  // sent with the next block
  for (const auto& [messages, voices] : cases) {
    TModularPlugin& tone = Add("Tone", PluginKind::NativeGenerator);
    for (const int connection : {0, 1}) {
      TestModule& keys = Graph.Add(u"Keys", 0, 0);
      keys.AddIO(CreateModularEventIO(&keys, u"Out", false));
      keys.Out().ConnectTo(tone.VoiceInput());
      keys.Work = [&, connection](TestModule& self, std::uint32_t) {
        for (const auto& [status, data1, data2] : events) {
          // Connection 0 sends everything, connection 1 only notes on the first channel. That
          // makes three voices: two from connection 0 on different channels, and one from
          // connection 1. The messages under test reach the first channel of connection 0 only, so
          // at most one voice may end.
          if (connection == 0 || status == 0x90) self.Out().Events.AddMIDIMessage(0, status, data1, data2);
        }
      };
    }
    // The second pedal, controller 66, comes after the notes because it holds only keys that are
    // already down.
    events = {{0xB0, 64, 127}, {0x90, 60, 100}, {0x91, 60, 100}, {0xB0, 66, 127}};
    Peak();
    events.clear();
    for (const std::uint8_t message : messages) events.push_back({0xB0, message, 0});
    Peak();
    events.clear();
    for (int block = 0; block < 20; ++block) Peak();
    EXPECT_EQ(tone.VoiceCount, voices) << testing::PrintToString(messages);
  }
}

TEST_F(ModularPluginTest, SetsParametersThroughPorts) {
  TModularPlugin& gain = AddEffect("Gain");
  // The ports are added in the order 1, 0. The owner hears of the links in that order, whereas the
  // port list is sorted by parameter, which puts the latency last.
  gain.EnablePotentialIO(Potential(gain, true, 1), true, true);
  gain.EnablePotentialIO(Potential(gain, true, 0), true, true);
  EXPECT_THAT(Owner.LinkedParams, ElementsAre(1, 0));
  EXPECT_EQ(gain.AllInputs.back()->Name, u"2. Latency") << "sorted by parameter";

  auto* port = dynamic_cast<TModularPluginParamInput*>(gain.FindParamPort(true, 0));
  ASSERT_NE(port, nullptr);
  EXPECT_EQ(port->Properties.Flags & ParamInfoFlag::Float, std::uint32_t{ParamInfoFlag::Float});
  TestModule& source = Graph.Add(u"Source", 0, 0);
  source.AddIO(CreateModularParamIO(&source, u"Out", false));
  source.Out().ConnectTo(port);
  // Sends the value with each block. At 0.25 the effect halves the signal, which proves that the
  // value reached the plug-in and not just the port.
  source.Work = [](TestModule& self, std::uint32_t) { self.Out().Events.AddParamValue(0, 0, 0, 0.25f); };
  EXPECT_FLOAT_EQ(Render(), 0.5f);
  EXPECT_FALSE(port->AwaitingValue);

  gain.EnablePotentialIO(Potential(gain, true, 0), true, false);
  EXPECT_EQ(gain.FindParamPort(true, 0), nullptr);
  EXPECT_THAT(Owner.LinkedParams, ElementsAre(1));
}

// Follows a controller of one plug-in to a parameter of another, then checks what becomes of its
// port when the plug-in announces its controllers again. Loading a state keeps the very same port
// object, a new module takes the ID from the saved ports, and a replaced controller loses its
// port.
TEST_F(ModularPluginTest, SendsControllersThroughPorts) {
  constexpr std::uint32_t secondController = ParamPort::OutputController + 1;
  TModularPlugin& controls = AddEffect("Controls");
  TModularPlugin& gain = AddEffect("Gain");
  controls.EnablePotentialIO(Potential(controls, false, secondController), false, true);
  gain.EnablePotentialIO(Potential(gain, true, 0), true, true);
  TModularIO* const port = controls.FindParamPort(false, secondController);
  ASSERT_TRUE(port && port->ConnectTo(gain.FindParamPort(true, 0)));
  EXPECT_EQ(port->Name, u"2. Y");
  controls.SetParamValue(1, 0, 0.25f);
  Render();
  EXPECT_FLOAT_EQ(gain.GetParamValue(0), 0.25f);

  // The plug-in announces its controllers with each state. Those whose ports are in the project keep them.
  TIOIDList ports;
  ports.Side(false).push_back({.Type = PortType::Param, .Index = secondController, .ID = 4711, .Enabled = true});
  TMemoryStream state;
  controls.SaveRestorePluginState(state, true);
  // Saving leaves the position at the end, so the stream has to be rewound before it is read.
  state.SetPosition(0);
  controls.SaveRestorePluginState(state, false);
  MainQueue::RunQueued();
  EXPECT_EQ(controls.FindParamPort(false, secondController), port) << "another preset keeps the connections";
  TModularPlugin& restored =
      Add("Controls", PluginKind::NativeEffect, {.States = {ShareBytes(state.Take())}, .SavedIOs = &ports});
  MainQueue::RunQueued();
  ASSERT_TRUE(restored.FindParamPort(false, secondController));
  EXPECT_EQ(restored.FindParamPort(false, secondController)->ID, 4711u);
  restored.Plugin()->HostObject().HandleMessage(0, HostRequest::OutputControllers, 1, 1);
  MainQueue::RunQueued();
  EXPECT_FALSE(restored.FindParamPort(false, secondController)) << "the controller was replaced by a new one";
}

// The third controller gets a port on its own once parameter 0 is not zero, and loses it when the
// value returns to 0. The second one had its name from the start, so it gets no port by itself.
TEST_F(ModularPluginTest, RestoresThePortsOfControllersThatTheStateNames) {
  constexpr std::uint32_t sum = ParamPort::OutputController + 2;
  TModularPlugin& controls = Add("Controls");
  EXPECT_FALSE(controls.FindParamPort(false, sum));
  controls.SetParamValue(0, 0, 0.5f);
  MainQueue::RunQueued();
  ASSERT_TRUE(controls.FindParamPort(false, sum));
  EXPECT_EQ(controls.FindParamPort(false, sum)->Name, u"3. Sum");
  EXPECT_FALSE(controls.FindParamPort(false, sum - 1)) << "the controller had its name from the start";

  TIOIDList ports;
  ports.Side(false).push_back({.Type = PortType::Param, .Index = sum, .ID = 4711, .Enabled = true});
  // Each call adds another module with the current state of the first one, and runs the queue so
  // that the announced ports exist when it returns.
  const auto restore = [&]() -> TModularPlugin& {
    TMemoryStream state;
    controls.SaveRestorePluginState(state, true);
    TModularPlugin& restored =
        Add("Controls", PluginKind::NativeEffect, {.States = {ShareBytes(state.Take())}, .SavedIOs = &ports});
    MainQueue::RunQueued();
    return restored;
  };
  TModularPlugin& restored = restore();
  ASSERT_TRUE(restored.FindParamPort(false, sum));
  EXPECT_EQ(restored.FindParamPort(false, sum)->ID, 4711u) << "connections refer to this ID";
  controls.SetParamValue(1, 0, 1);
  EXPECT_EQ(restore().FindParamPort(false, sum)->ID, 4711u) << "even if the plug-in shows a message";
  EXPECT_EQ(Owner.Messages.size(), 1u);

  const std::size_t portCount = restored.AllOutputs.size();
  restored.SetParamValue(0, 0, 0);
  MainQueue::RunQueued();
  EXPECT_FALSE(restored.FindParamPort(false, sum));
  restored.SetParamValue(0, 0, 0.5f);
  // The value above has already announced the controller, but the queue has not run yet. Adding
  // the port by hand in between must not lead to a second one when it does.
  restored.EnablePotentialIO(Potential(restored, false, sum), false, true);
  MainQueue::RunQueued();
  EXPECT_EQ(restored.AllOutputs.size(), portCount) << "the user has already added the port";
}

// Saves a module with a switched-off bus and a parameter port, removes it, and builds a new one
// from the saved data. The port IDs have to match in number and order, because connections refer
// to them.
TEST_F(ModularPluginTest, RestoresStateAndPorts) {
  TMemoryStream state;
  TIOIDList ports;
  {
    TModularPlugin& gain = AddEffect("Gain");
    gain.SetParamValue(0, 0, 0.25f);
    gain.AddPortGroup(false);
    gain.AddPortGroup(false);
    // Switches off the first of the two added buses. It stays in the list because another bus
    // follows it, so a disabled port gets saved, too.
    gain.HideIO((gain.AllOutputs.end() - 2)->get());
    gain.EnablePotentialIO(Potential(gain, true, 0), true, true);
    gain.SaveRestorePluginState(state, true);
    for (const bool isInput : {true, false}) {
      // Generic because the input and output lists hold different port types.
      const auto save = [&](const auto& list) {
        for (const auto& port : list) {
          ports.Side(isInput).push_back({port->IOType, port->GetPortIndex(), port->ID, port->Enabled, port->Removable});
        }
      };
      isInput ? save(gain.AllInputs) : save(gain.AllOutputs);
    }
    Graph.Map.RemoveModule(&gain);
  }
  TModularPlugin& gain =
      Add("Gain", PluginKind::NativeEffect, {.States = {ShareBytes(state.Take())}, .SavedIOs = &ports});
  EXPECT_FLOAT_EQ(gain.GetParamValue(0), 0.25f);
  for (const bool isInput : {true, false}) {
    std::vector<std::uint64_t> saved, restored;
    for (const auto& port : ports.Side(isInput)) saved.push_back(port.ID);
    const auto collect = [&](const auto& list) {
      for (const auto& port : list) restored.push_back(port->ID);
    };
    isInput ? collect(gain.AllInputs) : collect(gain.AllOutputs);
    EXPECT_EQ(restored, saved);
  }
  // Hiding the last bus also drops the disabled one before it. The bus added next takes that
  // index, and must not inherit the saved off state.
  gain.HideIO(gain.AllOutputs.back().get());
  gain.AddPortGroup(false);
  EXPECT_TRUE(gain.AllOutputs.back()->Enabled) << "the saved port with this index was off";
}

TEST_F(ModularPluginTest, AddsAndRemovesBuses) {
  TModularPlugin& gain = AddEffect("Gain");
  const std::size_t before = gain.AllOutputs.size();
  gain.AddPortGroup(false);
  gain.AddPortGroup(false);
  ASSERT_EQ(gain.AllOutputs.size(), before + 2);
  EXPECT_EQ(gain.GetStats().OutCount, 2);
  EXPECT_FLOAT_EQ(Render(), 1);
  // A bus in the middle is only switched off, because removing it would shift the index of the bus
  // behind it. Once the last bus goes as well, both leave the list.
  gain.HideIO(gain.AllOutputs[before].get());
  EXPECT_EQ(gain.AllOutputs.size(), before + 2);
  EXPECT_EQ(gain.AllOutputs.back()->GetPortIndex(), before + 1) << "the next bus keeps its sound";
  EXPECT_EQ(gain.AllOutputs.back()->Name, u"Output 2");
  EXPECT_FLOAT_EQ(Render(), 1);
  gain.HideIO(gain.AllOutputs.back().get());
  EXPECT_EQ(gain.AllOutputs.size(), before);
  EXPECT_EQ(gain.GetStats().OutCount, 0);
  EXPECT_FLOAT_EQ(Render(), 1);
}

// The count goes from 1 to 2, 3, 2 and back to 1. The main input must keep its ID throughout,
// because its connection depends on it.
TEST_F(ModularPluginTest, FollowsTheBusesOfThePlugin) {
  TModularPlugin& gain = AddEffect("Gain");
  TVanticPlugin& plugin = *gain.Plugin();
  const std::uint64_t main = gain.AllInputs[0]->ID;
  for (const std::size_t count : {2u, 3u, 2u, 1u}) {
    if (count > gain.AllInputs.size()) {
      plugin.ActivateNextBus(true);
    } else {
      plugin.DeactivateBus(true);
    }
    // The plug-in side changes first, then the host is told, and the ports follow when the queue
    // runs.
    plugin.Host().IOChanged();
    MainQueue::RunQueued();
    EXPECT_EQ(gain.AllInputs.size(), count);
    EXPECT_EQ(gain.AllInputs[0]->ID, main);
    EXPECT_FLOAT_EQ(Render(), 1) << "the connection still exists";
  }
}

TEST_F(ModularPluginTest, OffersNoDeletedPorts) {
  TModularPlugin& gain = Add("Gain");
  const auto changeBuses = [&](auto change) {
    change(*gain.Plugin());
    gain.Plugin()->Host().IOChanged();
    MainQueue::RunQueued();
  };
  const auto isAudio = [](const TModularPotentialIO& port) { return port.IOType == PortType::Audio; };
  changeBuses([](TVanticPlugin& plugin) { plugin.ActivateNextBus(true); });
  gain.RefreshPotentialIOs();
  ASSERT_EQ(std::ranges::count_if(gain.PotentialInputs, isAudio), 2);
  // A copy, because the entry in the list does not survive the refresh that an open menu would
  // miss.
  TModularPotentialIO offered = gain.PotentialInputs[1];  // as in a menu that is still open
  changeBuses([](TVanticPlugin& plugin) { plugin.DeactivateBus(true); });
  // The port behind this entry is gone, so switching it off must neither fail nor touch the input
  // that is left.
  gain.EnablePotentialIO(offered, true, false);
  gain.RefreshPotentialIOs();
  EXPECT_EQ(std::ranges::count_if(gain.PotentialInputs, isAudio), 1);
}

// Each fault is active for a single block. The module must stay disabled after the fault has
// passed, report the crash once, and leave the rest of the graph playing.
TEST_F(ModularPluginTest, SilencesAPluginThatFails) {
  for (const char* fault : {"render:write", "render:throw", "render:divide", "render:instruction locked"}) {
    TModularPlugin& faulty = AddEffect("Faulty");
    EXPECT_FLOAT_EQ(Render(), 1);
    Owner.Log.clear();
    {
      const Fault now(fault);
      EXPECT_FLOAT_EQ(Render(), 0) << fault;
    }
    EXPECT_THAT(Owner.Log, ElementsAre(u"\"Faulty\" crashed while processing. Disabled."));
    EXPECT_TRUE(faulty.Disabled());
    EXPECT_FALSE(faulty.GetProblem().empty());
    TModularPlugin& other = AddEffect("Gain");
    EXPECT_FLOAT_EQ(Render(), 1) << "the other modules still work";
    // Both modules are removed, because the next round expects a sum of 1 from a single effect.
    Graph.Map.RemoveModule(&other);
    Graph.Map.RemoveModule(&faulty);
  }
}

// After a crash, the queue asks the plug-in for its state once more. If it answers, the change
// made since the last save is kept. If that call fails as well, the older state stays and a second
// line is logged.
TEST_F(ModularPluginTest, SavesTheSettingsOfACrashedPlugin) {
  for (const bool givesState : {true, false}) {
    TModularPlugin& faulty = AddEffect("Faulty");
    faulty.UpdatePluginState();
    const TSharedBytes saved = faulty.GetPluginStates().back();
    // Makes the current state differ from the saved one, so that the comparison below can tell
    // which of them was kept.
    faulty.SetParamValue(0, 0, 1);
    Owner.Log.clear();
    {
      const Fault now("render:write locked");
      Render();
    }
    {
      const Fault then(givesState ? "none" : "save:write locked");
      MainQueue::RunQueued();
    }
    EXPECT_EQ(*faulty.GetPluginStates().back() == *saved, !givesState);
    EXPECT_EQ(Owner.Log.size(), givesState ? 1u : 2u) << "the log reports lost settings";
    Graph.Map.RemoveModule(&faulty);
  }
}

// Each case makes a call other than rendering fail. The result must be the same as for a failed
// block: one log line, a silent module, and a graph that still renders.
TEST_F(ModularPluginTest, SilencesAPluginThatFailsBetweenBlocks) {
  const struct {
    const char* Fault;
    std::function<void(TModularPlugin&)> Do;
  } cases[] = {
      {"message:write locked", [](auto& module) { module.SetSampleRate(48000); }},
      {"message:throw", [](auto& module) { module.SetPlaying(true); }},
      {"param:divide", [](auto& module) { module.SetParamValue(0, 0, 1); }},
      {"param:write locked", [](auto& module) { module.SetParamValue(0, 0, 1); }},
      {"save:write locked",
       [](auto& module) {
         // Saving passes the failure on to its caller as an exception, in contrast to the other
         // cases, whose calls return normally.
         EXPECT_THROW(module.UpdatePluginState(), Exception);
         module.Idle();
       }},
      {"idle:write",
       [](auto& module) {
         // The plug-in has to ask for idle calls first, so that Idle reaches it.
         module.Plugin()->HostObject().HandleMessage(0, HostRequest::IdleMode, 0, IdleWhen::Always);
         module.Idle();
       }},
  };
  for (const auto& [fault, act] : cases) {
    TModularPlugin& faulty = AddEffect("Faulty");
    TModularPlugin& other = AddEffect("Gain");
    EXPECT_FLOAT_EQ(Render(), 2) << "both";
    Owner.Log.clear();
    {
      const Fault now(fault);
      act(faulty);
    }
    EXPECT_THAT(Owner.Log, ElementsAre(u"\"Faulty\" crashed while processing. Disabled.")) << fault;
    // Rendering on another thread would hang on a lock it needs if the failed call had left that
    // lock with this thread.
    std::thread([&, fault = fault] { EXPECT_FLOAT_EQ(Render(), 1) << fault; }).join();
    Graph.Map.RemoveModule(&other);
    Graph.Map.RemoveModule(&faulty);
  }
}

// The fault stays active for the whole test. The module must remain in place although its state
// could not be loaded, and rendering it afterwards must not bring down the process.
TEST_F(ModularPluginTest, KeepsAModuleThatCrashesOnItsState) {
  const Fault fault("load:write");
  TModularPlugin& faulty = Add("Faulty", PluginKind::NativeEffect, {.States = {ShareBytes(std::vector<std::byte>(4))}});
  EXPECT_TRUE(faulty.Loaded());
  EXPECT_FALSE(Owner.Log.empty());
  Render();
}

// Add throws because no module is returned. The check of the map shows that no half-built one
// stays behind either.
TEST_F(ModularPluginTest, AddsNoModuleForAMissingPlugin) {
  EXPECT_THROW(Add("Missing"), std::runtime_error);
  EXPECT_TRUE(Graph.Map.Modules().empty());
}

TEST_F(ModularPluginTest, SavesAndLoadsPresets) {
  const TemporaryFolder folder;
  const String file = ToUtf16((folder.Path() / "Loud.ovs").string());
  TModularPlugin& gain = AddEffect("Gain");
  gain.SetParamValue(0, 0, 0.75f);
  gain.SavePreset(file);
  gain.SetParamValue(0, 0, 0);
  // A file that does not exist must leave the current values alone.
  gain.LoadPreset(file + u"x");
  EXPECT_EQ(gain.GetParamValue(0), 0);
  gain.LoadPreset(file);
  EXPECT_FLOAT_EQ(gain.GetParamValue(0), 0.75f);
  EXPECT_EQ(gain.GetPresetCount(), 0);
}

// The preset list starts with the programs of the plug-in, followed by the files in its own folder
// sorted by name. With three programs, Calm has index 3 and Loud index 4. Files can appear or
// vanish at any time, so the current preset is tracked by name and its index is looked up again.
TEST_F(ModularPluginTest, ListsPresetFilesAfterThePrograms) {
  const HomeFolder home;
  TOVPathManager paths(home.File(u""));
  TPathManagerWrapper manager(paths.Interface());
  Graph.Map.PathManager = &manager;
  TModularPlugin& gain = AddEffect("Gain");
  const String folder = manager.GetPathByID(PathId::PluginPresets, 0) + u"Effects/";
  for (const StringView name : {u"Gain", u"Tone"}) EXPECT_TRUE(ForceDirectories(folder + String(name)));
  // This file lies in the folder of another plug-in and must not show up in the list.
  gain.SavePreset(folder + u"Tone/Other.ovs");
  for (const float value : {0.25f, 0.75f}) {
    gain.SetParamValue(0, 0, value);
    gain.SavePreset(folder + (value > 0.5f ? u"Gain/Loud.ovs" : u"Gain/Calm.ovs"));
  }
  EXPECT_EQ(gain.GetPresetName(gain.GetCurrentPreset()), u"Loud");
  gain.Plugin()->HostObject().HandleMessage(0, HostRequest::ProgramCount, 0, 3);
  EXPECT_EQ(gain.GetPresetCount(), 5);
  EXPECT_EQ(gain.GetPresetName(4), u"Loud");
  EXPECT_EQ(gain.GetCurrentPreset(), 4);
  // The saved index 3 now belongs to Calm, so the name decides and the result stays 4.
  gain.RestoreCurrentPreset(3, u"Loud");
  EXPECT_EQ(gain.GetCurrentPreset(), 4) << "another preset was saved in the meantime";
  gain.SetCurrentPreset(3);
  EXPECT_FLOAT_EQ(gain.GetParamValue(0), 0.25f);
  // Forty zero bytes are not a valid preset. Choosing the file must show a message and keep the
  // former selection.
  ReplaceFile(folder + u"Gain/Loud.ovs", std::vector<std::byte>(40));
  gain.SetCurrentPreset(4);
  EXPECT_EQ(gain.GetCurrentPreset(), 3) << "nothing was loaded";
  EXPECT_EQ(Owner.Messages.size(), 1u);
  // The valid indices are 0 to 4, so 7 must change nothing.
  gain.SetCurrentPreset(7);
  EXPECT_FLOAT_EQ(gain.GetParamValue(0), 0.25f);
  EXPECT_EQ(gain.GetPresetName(7), u"");
  gain.SetCurrentPreset(3);
  gain.LoadPreset(folder + u"Tone/Other.ovs");
  EXPECT_EQ(gain.GetCurrentPreset(), -1) << "the file is not in the list";

  gain.SetCurrentPreset(3);
  // Bright sorts before Calm and takes index 3, which moves Calm to 4 once the lists are read
  // again.
  std::filesystem::copy(DiskName(folder + u"Gain/Calm.ovs"), DiskName(folder + u"Gain/Bright.ovs"));
  std::vector<String> programs, files;
  gain.GetPresetLists(programs, files);
  EXPECT_EQ(gain.GetPresetName(gain.GetCurrentPreset()), u"Calm") << "found at its new index";
  std::filesystem::remove(DiskName(folder + u"Gain/Calm.ovs"));
  gain.GetPresetLists(programs, files);
  EXPECT_EQ(gain.GetCurrentPreset(), -1);
  EXPECT_EQ(gain.PresetForProject(), (std::pair{4, String(u"Calm")})) << "the file may exist on another computer";
  gain.SetCurrentPreset(0);
  // A program is identified by its index alone, so its name is left empty.
  EXPECT_EQ(gain.PresetForProject(), (std::pair{0, String()}));
  // The manager is a local object and is destroyed before the graph, which must not keep a pointer
  // to it.
  Graph.Map.PathManager = nullptr;
}

// Stepping has to pass over entries that cannot be used. With 100 programs the files A to D take
// the indices 100 to 103, and B and C are damaged.
TEST_F(ModularPluginTest, SkipsPresetsThatHaveNoNameOrDoNotLoad) {
  const HomeFolder home;
  TOVPathManager paths(home.File(u""));
  TPathManagerWrapper manager(paths.Interface());
  Graph.Map.PathManager = &manager;
  TModularPlugin& gain = AddEffect("Gain");
  const String folder = manager.GetPathByID(PathId::PluginPresets, 0) + u"Effects/Gain/";
  EXPECT_TRUE(ForceDirectories(folder));
  for (const StringView name : {u"A", u"B", u"C", u"D"}) gain.SavePreset(folder + String(name) + u".ovs");
  for (const StringView name : {u"B", u"C"}) ReplaceFile(folder + String(name) + u".ovs", std::vector<std::byte>(40));
  gain.Plugin()->HostObject().HandleMessage(0, HostRequest::ProgramCount, 0, 100);
  gain.SetCurrentPreset(100);
  // From A this passes B and C and ends at D. Only the first failure is shown, so that one step
  // does not open a row of messages.
  gain.StepPreset(1);
  EXPECT_EQ(gain.GetPresetName(gain.GetCurrentPreset()), u"D");
  ASSERT_EQ(Owner.Messages.size(), 1u);
  EXPECT_NE(Owner.Messages[0].find(u"B.ovs"), String::npos);
  // D is the last entry, so the step wraps around, passes the 100 programs without names and
  // arrives at A.
  gain.StepPreset(1);
  EXPECT_EQ(gain.GetPresetName(gain.GetCurrentPreset()), u"A");

  // Names can differ only in letter case.
  std::filesystem::copy(DiskName(folder + u"A.ovs"), DiskName(folder) + "a.ovs");
  gain.LoadPreset(folder + u"a.ovs");
  // The file was loaded as a lower-case a, and must be found under exactly that name. The next
  // step passes B and C again and ends at D.
  for (const StringView name : {u"a", u"D"}) {
    EXPECT_EQ(gain.GetPresetName(gain.GetCurrentPreset()), name);
    gain.StepPreset(1);
  }
  Graph.Map.PathManager = nullptr;
}

TEST_F(ModularPluginTest, ConvertsMusicalTime) {
  TModularPlugin& gain = Add("Gain");
  gain.SetSampleRate(44100);
  gain.SetTempo(120);
  TAudioPluginHostIf& host = gain.Plugin()->Host();
  gain.SetTimeSignature(0, 0, 0);
  EXPECT_EQ(gain.ChannelSample.TicksPerBar, 96) << "the default, because the host's value is not usable";
  gain.SetTimeSignature(16, 4, 96);
  // At 120 beats per minute and 44100 Hz, a beat of 96 ticks lasts 22050 samples, or 229.6875 per
  // tick. The 960 units here are one beat, and the expected result is one sample more, which still
  // converts back to 960. The 1000 samples below are about 43.5 units, rounded to 44.
  EXPECT_EQ(host.ConvertTime(true, 960), 22051);
  EXPECT_EQ(host.ConvertTime(false, 22051), 960);
  EXPECT_EQ(host.ConvertTime(false, 1000), 44);
  // One unusable value rejects the whole call, so the bar keeps its 4 * 96 = 384 ticks.
  gain.SetTimeSignature(16, 0, 96);
  EXPECT_EQ(host.ConvertTime(true, 960), 22051) << "invalid values are ignored";
  EXPECT_EQ(gain.ChannelSample.TicksPerBar, 384);
  EXPECT_EQ(gain.ChannelSample.SamplesPerTick, 229.6875f);
}

// The sample is a constant level, so a note that plays it gives a flat block, while the plug-in's
// own tone does not. The note is held throughout, so a new sample is heard without starting
// another one.
TEST_F(ModularPluginTest, PassesItsSampleToThePlugin) {
  const TemporaryFolder folder;
  TWAVSample level(1, sfFloat, 1000);
  std::ranges::fill(level.EditFloats(), 0.5f);
  SaveWAVToFile(level, folder.File(u"level.wav"), 0, 999);
  TModularPlugin& tone = Add("Tone", PluginKind::NativeGenerator);
  tone.AllOutputs[0]->ConnectTo(&Graph.HostOut());
  tone.Plugin()->NoteOn({.Key = 60, .Pitch = 60, .Velocity = 100});
  // Flat means that the block is audible and varies by less than a thousandth of its peak.
  const auto isLevel = [&] {
    const std::vector<float> block = Graph.Process(std::vector<float>(64));
    const auto [min, max] = std::ranges::minmax(block);
    return min > 0.01f && max - min < 0.001f * max;
  };
  EXPECT_FALSE(isLevel());
  EXPECT_TRUE(tone.LoadSampleFile(folder.File(u"level.wav")));
  EXPECT_TRUE(isLevel());
  tone.LoadChosenSample(folder.File(u"missing.wav"));
  EXPECT_EQ(Owner.Messages, std::vector<String>{u"Failed to load|" + folder.File(u"missing.wav")});
  // The failed load must keep the earlier sample instead of leaving the note without one.
  EXPECT_TRUE(isLevel());

  TLoadPluginRec request;
  request.Info = TestPluginRecord("Tone", PluginKind::NativeGenerator);
  // Loading again brings a new plug-in, so the output is connected and the note started anew. The
  // sample belongs to the module and has to be handed over.
  tone.Load(request);
  tone.AllOutputs[0]->ConnectTo(&Graph.HostOut());
  tone.Plugin()->NoteOn({.Key = 60, .Pitch = 60, .Velocity = 100});
  tone.SetActive(true);
  EXPECT_TRUE(isLevel()) << "a plug-in that is loaded later gets the sample, too";
  EXPECT_TRUE(tone.ChannelSample.RemoveSample());
  EXPECT_FALSE(isLevel());

  // Swaps the sample while another thread plays the note, so that memory freed too early would be
  // noticed.
  const AudioThread audio([&] { Render(); });
  for (int i = 0; i < 20; ++i) {
    EXPECT_TRUE(tone.LoadSampleFile(folder.File(u"level.wav")));
    EXPECT_TRUE(tone.ChannelSample.RemoveSample());
  }
}

// The menu depends on whether the parameter has a port. Command 0 adds one if there is none.
// Otherwise it removes the port, but only after the user has agreed.
TEST_F(ModularPluginTest, OffersAMenuForParameters) {
  TModularPlugin& gain = AddEffect("Gain");
  TAudioPluginHostIf& host = gain.Plugin()->Host();
  TParamMenuLine line;
  EXPECT_FALSE(host.GetParamMenu(7, 0, line));
  EXPECT_TRUE(host.GetParamMenu(0, 2, line));
  EXPECT_EQ(line.Text, u"&Copy value (50%)");
  host.ParamMenuCommand(0, 0);
  EXPECT_NE(gain.FindParamPort(true, 0), nullptr);
  EXPECT_TRUE(host.GetParamMenu(0, 2, line));
  EXPECT_EQ(line.Text, u"Host 0.0");
  host.ParamMenuCommand(0, 0);
  EXPECT_NE(gain.FindParamPort(true, 0), nullptr) << "the user answered no";
  // This answer counts as consent, unlike the one the owner gives by default.
  Owner.Button = 6;
  host.ParamMenuCommand(0, 0);
  EXPECT_EQ(gain.FindParamPort(true, 0), nullptr);
}

// Has no expectations of its own. It passes if a hundred rounds of edits neither crash nor hang
// while another thread renders.
TEST_F(ModularPluginTest, AcceptsEditsDuringPlayback) {
  TModularPlugin& gain = AddEffect("Gain");
  TModularPlugin& tone = Add("Tone", PluginKind::NativeGenerator);
  tone.AllOutputs[0]->ConnectTo(&Graph.HostOut());
  const AudioThread audio([&] { Render(); });
  for (int i = 0; i < 100; ++i) {
    gain.EnablePotentialIO(Potential(gain, true, 0), true, true);
    // Odd rounds add an input bus and even rounds an output bus, so both lists change during
    // playback.
    gain.AddPortGroup(i % 2);
    gain.SetParamValue(1, TModularPlugin::Report, static_cast<float>(i % 7) / 4096);
    tone.Plugin()->NoteOn({.Key = 60, .Pitch = 60, .Velocity = 100});
    tone.Plugin()->HostObject().HandleMessage(0, HostRequest::ParamCountChanged, 0, 0);
    tone.SetPlaying(i % 2);
    TModularPlugin& added = AddEffect("Gain");
    added.SetParamValue(0, 0, 0.25f);
    if (i % 20 == 0) Graph.Map.SetBlockSize(static_cast<std::uint32_t>(64 + i));
    MainQueue::RunQueued();
    // Parameter ports come after the buses. This one has to go first, so that the last input below
    // is the bus added in this round.
    gain.EnablePotentialIO(Potential(gain, true, 0), true, false);
    const auto& ports = i % 2 ? gain.AllInputs.back()->Removable : gain.AllOutputs.back()->Removable;
    if (ports)
      gain.HideIO(i % 2 ? static_cast<TModularIO*>(gain.AllInputs.back().get()) : gain.AllOutputs.back().get());
    Graph.Map.RemoveModule(&added);
  }
}

// Two threads call the host of one plug-in while the audio thread renders and this thread runs the
// queue. Afterwards no voice may be left on either side of the connection.
TEST_F(ModularPluginTest, ServesPluginThreadsDuringPlayback) {
  MainQueue::SetMainThread();
  TModularPlugin& tone = Add("Tone", PluginKind::NativeGenerator);
  TModularPlugin& player = Add("Tone", PluginKind::NativeGenerator);
  player.AllOutputs.back()->ConnectTo(tone.VoiceInput());
  tone.AllOutputs[0]->ConnectTo(&Graph.HostOut());
  TVanticPlugHost& host = player.Plugin()->HostObject();
  // The audio thread may still read the levels of a note after its release.
  TVoiceParams levels{{0, 1, 6000, {}}, {0, 1, 0, {}}};
  const auto work = [&](const std::string& name) {
    for (int i = 0; i < 300; ++i) {
      host.HandleMessage(0, HostRequest::SetDisplayName, 0, AddressOf(name.c_str()));
      host.HandleMessage(0, HostRequest::SetInfoText, 0, AddressOf(name.c_str()));
      // Both threads ask for different names at the same time. Each must get its own answer back,
      // so the host cannot return it from one shared buffer.
      const auto answer = host.HandleMessage(0, HostRequest::StoredFileName, 0, AddressOf(name.c_str()));
      ASSERT_EQ(reinterpret_cast<const char*>(answer), name);
      const std::int64_t voice = host.CreateOutputVoice(&levels, 0, 0);
      host.SendOutputNoteOff(voice);
      host.ReleaseOutputVoice(voice);
    }
  };
  {
    const AudioThread audio([&] {
      Graph.Map.Tick();
      Render();
    });
    // The names are too long to be stored inside the string objects, so a race on them would touch
    // memory that has been freed.
    std::thread first(work, "a name that is longer than short ones"),
        second(work, "another one, which is longer still");
    for (int i = 0; i < 300; ++i) {
      MainQueue::RunQueued();
      player.Plugin()->UpdatePluginInfo();
      EXPECT_FALSE(player.Plugin()->DisplayName.empty());
      EXPECT_FALSE(player.GetInfoText().empty());
    }
    // The threads are joined before the audio thread goes out of scope, so rendering continues for
    // as long as they make calls.
    first.join();
    second.join();
  }
  // A few more blocks let the releases that were still on their way take effect.
  for (int block = 0; block < 3; ++block) Render();
  int voices = 0, outputVoices = 0;
  player.Plugin()->GetVoiceCounts(voices, outputVoices);
  EXPECT_EQ(outputVoices, 0);
  tone.Plugin()->GetVoiceCounts(voices, outputVoices);
  EXPECT_EQ(voices, 0);
}

// Sends four notes through a chain of two plug-ins and counts the memory allocations on the way,
// which must be zero while audio is processed.
TEST_F(ModularPluginTest, PlaysNotesWithoutAllocating) {
  TestModule& keys = Graph.Add(u"Keys", 0, 0);
  keys.AddIO(std::make_unique<TModularOutput>(&keys, u"Notes", PortType::Event, 16));
  TModularPlugin& player = Add("Tone", PluginKind::NativeGenerator);
  TModularPlugin& tone = Add("Tone", PluginKind::NativeGenerator);
  player.SetParamValue(2, 0, 1);  // repeats its notes at its output
  keys.Out().ConnectTo(player.VoiceInput());
  player.AllOutputs.back()->ConnectTo(tone.VoiceInput());
  tone.AllOutputs[0]->ConnectTo(&Graph.HostOut());
  std::uint8_t status = 0;
  keys.Work = [&](TestModule& module, std::uint32_t) {
    for (std::uint8_t key = 60; status && key < 64; ++key) module.Out().Events.AddMIDIMessage(0, status, key, 100);
  };
  // Starts the notes, waits two blocks, ends them and waits again. It calls the map directly,
  // because the Process of the test graph works with vectors, which would allocate and spoil the
  // count.
  const auto play = [&] {
    for (const int now : {0x90, 0, 0, 0x80, 0, 0}) {
      status = static_cast<std::uint8_t>(now);
      Graph.Map.Tick();
      const std::scoped_lock hold(Graph.Map.Lock());
      Graph.Map.Process(64);
    }
  };
  // The first block is left out of the count, since buffers may still be set up in it.
  Render();
  EXPECT_EQ(CountAllocations(play), 0u);
  // The keys reach the output only through both plug-ins, so this level proves that the measured
  // path really carried notes.
  status = 0x90;
  Render();
  EXPECT_GT(Peak(), 0.1f);
}

// The long release keeps the voice in the receiving module alive after its sender is gone. The
// test passes if the audio thread survives fifty such removals.
TEST_F(ModularPluginTest, KeepsReleasingNotesOfRemovedModules) {
  TModularPlugin& tone = Add("Tone", PluginKind::NativeGenerator);
  tone.SetParamValue(1, 0, 1);  // a long release
  tone.AllOutputs[0]->ConnectTo(&Graph.HostOut());
  AudioThread audio([&] {
    Graph.Map.Tick();
    Render();
  });
  for (int i = 0; i < 50; ++i) {
    TModularPlugin& player = Add("Tone", PluginKind::NativeGenerator);
    player.SetParamValue(2, 0, 1);  // repeats its notes at its output
    player.AllOutputs.back()->ConnectTo(tone.VoiceInput());
    player.Plugin()->NoteOn({.Key = 60, .Pitch = 60, .Velocity = 100});
    // Lets the audio thread run on, so that the note can reach the other module before its sender
    // is removed.
    audio.Await(2);
    Graph.Map.RemoveModule(&player);
  }
}

// Notes that are played while the output is off must be lost, not stored. In the second round the
// output is switched on again and has to stay silent until a new note is played.
TEST_F(ModularPluginTest, DropsNotesWhileTheirOutputIsDisabled) {
  TModularPlugin& player = Add("Tone", PluginKind::NativeGenerator);
  TModularPlugin& tone = Add("Tone", PluginKind::NativeGenerator);
  player.SetParamValue(2, 0, 1);  // repeats its notes at its output
  TModularIO& notes = *player.AllOutputs.back();
  tone.AllOutputs[0]->ConnectTo(&Graph.HostOut());
  const auto enable = [&](bool enabled) {
    notes.SetEnabled(enabled);
    // The flag on the port alone is not enough. The module has to take it over before the port is
    // connected again.
    player.UpdateIOActive(&notes);
    if (enabled) notes.ConnectTo(tone.VoiceInput());
  };
  const auto play = [&](float key) {
    player.Plugin()->NoteOn({.Key = key, .Pitch = key, .Velocity = 100});
    Peak();
    return Peak();
  };
  for (const int round : {1, 2}) {
    enable(true);
    Peak();
    EXPECT_EQ(Peak(), 0) << round;
    EXPECT_GT(play(59), 0.1f) << round;
    enable(false);
    // These notes have no receiver. Their twenty blocks also give note 59 time to fade out before
    // the next round listens for silence.
    for (float key = 60; key < 70; ++key) play(key);
  }
}

// The player never sends a note-off of its own here, so the receiving module would sound forever
// if the host did not end the sent notes. The crash comes last, because the player is of no use
// after it.
TEST_F(ModularPluginTest, EndsSentNotesAfterAProgramChangeOrACrash) {
  TModularPlugin& player = Add("Tone", PluginKind::NativeGenerator);
  TModularPlugin& tone = Add("Tone", PluginKind::NativeGenerator);
  player.SetParamValue(2, 0, 1);  // repeats its notes at its output
  player.AllOutputs.back()->ConnectTo(tone.VoiceInput());
  tone.AllOutputs[0]->ConnectTo(&Graph.HostOut());
  player.Plugin()->HostObject().HandleMessage(0, HostRequest::ProgramCount, 0, 1);
  for (const bool crashes : {false, true}) {
    player.Plugin()->NoteOn({.Key = 60, .Pitch = 60, .Velocity = 100});
    Peak();
    EXPECT_GT(Peak(), 0.1f);
    if (crashes) {
      player.Plugin()->Host().PluginFailed(u"a crash");
    } else {
      player.SetCurrentPreset(0);
    }
    for (int block = 0; block < 20; ++block) {
      MainQueue::RunQueued();
      Peak();
    }
    EXPECT_EQ(Peak(), 0) << crashes;
  }
}
