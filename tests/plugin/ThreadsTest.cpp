/*
 * Calls an instance from the main thread, the audio thread and other threads of the host in ways
 * that could lose changes or block forever. Most tests use futures and promises to fix the moment
 * at which the threads meet, so that they do not depend on timing. Changes and loads that cannot
 * be carried out at once are expected to wait for the next IdleTick. The last test has no fixed
 * order: it plays on one thread while another makes thousands of random edits.
 */
#include <functional>
#include <future>
#include <random>
#include <vector>

#include "bindings/DynamicLibrary.h"
#include "plugin/ModulesFixture.h"
#include "plugins/Vst3Probe/Vst3Probe.h"
#include "support/AudioThread.h"
#include "support/MakeSound.h"
#include "support/TemporaryFolder.h"
#include "support/Wrapper.h"

// Tests of calls from several threads of the host at the same time.

using namespace meshlo;
using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(ModulesTest, ReportsChangesFromOtherThreadsWhenIdle) {
  TModularPlugin* const module = Add("Gain");
  ASSERT_TRUE(module);
  // The order gives the host's numbers: parameter 1 of the module becomes 0 for the host, and
  // parameter 0 becomes 1.
  Expose(*module, 1);  // 0 to 4096
  Expose(*module, 0);
  const auto change = [module](float value) {
    for (const int param : {0, 1}) module->Callback.ParamValueChanged(*module, param, value);
  };
  // Waiting here makes the test repeatable: both changes are complete before the main thread goes
  // on.
  std::async(std::launch::async, [&] { change(0.25f), change(0.5f); }).wait();
  EXPECT_THAT(Host.Calls("NotifyParamChanged"), IsEmpty());
  Plug.IdleTick();
  // The second tick must not report the same changes again.
  Plug.IdleTick();
  const std::string half = std::to_string(std::bit_cast<std::int32_t>(0.5f));
  // Just the latest value of each parameter arrives: 0.5 * 4096 = 2048 for the first one, and the
  // bits of the float for the second one. The earlier 0.25 is never reported.
  EXPECT_THAT(Host.Calls("NotifyParamChanged"),
              ElementsAre("NotifyParamChanged 7 0 2048", "NotifyParamChanged 7 1 " + half));
  // Two more calls without an IdleTick make four.
  change(0);
  EXPECT_EQ(Host.Calls("NotifyParamChanged").size(), 4u) << "the main thread reports immediately";

  Host.Forget();
  std::async(std::launch::async, [&] { change(0.5f); }).wait();
  // The host's own value replaces the waiting change of its parameter 0, so only parameter 1 is
  // left to report.
  Plug.AccessParam(0, 0, ParamAccess::Set);
  Plug.IdleTick();
  EXPECT_THAT(Host.Calls("NotifyParamChanged"), ElementsAre("NotifyParamChanged 7 1 " + half))
      << "the host has set the other one since";

  Host.Forget();
  std::async(std::launch::async, [&] { change(0.5f); }).wait();
  module->Callback.ParamValueChanged(*module, 1, 0);
  Plug.IdleTick();
  EXPECT_THAT(Host.Calls("NotifyParamChanged"),
              ElementsAre("NotifyParamChanged 7 0 0", "NotifyParamChanged 7 1 " + half))
      << "the main thread has reported a newer value of the first one";
}

TEST_F(ModulesTest, ReportsChangesInTheLatestRange) {
  TModularPlugin* const module = Add("Gain");
  ASSERT_TRUE(module);
  Expose(*module, 1);  // 0 to 4096
  module->NativeDispatch(PlugMessage::Message48, 30, 0);
  // The host gets half of the numbers sent here, 15 for 30 and 20 for 40, whether they are
  // reported at once or by the tick.
  std::async(std::launch::async, [module] { module->NativeDispatch(PlugMessage::Message48, 40, 0); }).wait();
  Plug.IdleTick();
  EXPECT_THAT(Host.Calls("NotifyParamChanged"), ElementsAre("NotifyParamChanged 7 0 15", "NotifyParamChanged 7 0 20"));
}

TEST_F(ModulesTest, ForgetsUnreportedChangesOfDeletedModules) {
  TModularPlugin* const module = Add("Gain");
  ASSERT_TRUE(module);
  Expose(*module, 1);
  std::async(std::launch::async, [module] { module->Callback.ParamValueChanged(*module, 1, 0.5f); }).wait();
  // The change is still waiting at this point, as no tick has run since.
  Plug.DeleteModule(0, true, true);
  // If the change were kept by number, the tick would report it for a parameter of the new module.
  Expose(*Add("Gain"), 0);  // now has the same number
  Plug.IdleTick();
  EXPECT_THAT(Host.Calls("NotifyParamChanged"), IsEmpty());
}

/// Some plug-ins save their settings on the main thread, and make the calling thread wait.
TEST_F(ModulesTest, ServesPluginsThatAnotherThreadSaves) {
  UseBuiltWrapper();
  const std::string path = TestPluginsDir() + "/Vst3Probe.so";
  // The library is the one that the instance loads below, so this is the probe that the hosted
  // plug-in uses.
  Vst3Probe& probe = *Entry<GetVst3Probe>(LoadLibrary(ToUtf16(path)), "GetProbe")();
  ASSERT_TRUE(AddFile("Probe", path, PluginKind::Vst3Effect));
  std::promise<void> saving, idle;
  std::future_status answer{};
  // Runs in the middle of saving, on the saving thread. It waits until the main thread has
  // finished a tick, but for five seconds at most, so that a tick that blocks fails the test
  // instead of hanging it.
  probe.Meanwhile = [&] {
    saving.set_value();
    answer = idle.get_future().wait_for(std::chrono::seconds(5));
  };
  const auto save = std::async(std::launch::async, [this] { Save(); });
  saving.get_future().wait();
  // Must return although the save is not finished, because idle is set only after it.
  Plug.IdleTick();
  idle.set_value();
  // The answer is written by the other thread and may be read only after this.
  save.wait();
  EXPECT_EQ(answer, std::future_status::ready);
}

/// The main thread may add a plug-in at the same time, which also delays loading.
TEST_F(ModulesTest, LoadsStatesThatArriveWhileAnotherThreadSaves) {
  UseBuiltWrapper();
  const auto& modules = Plug.Map->Modules();
  const std::string empty = Save(), path = TestPluginsDir() + "/Vst3Probe.so";
  Vst3Probe& probe = *Entry<GetVst3Probe>(LoadLibrary(ToUtf16(path)), "GetProbe")();
  ASSERT_TRUE(AddFile("Probe", path, PluginKind::Vst3Effect));
  const std::string saved = Save();
  // The first round just ends the save, the second one ends it while the main thread is adding a
  // module.
  for (const bool adds : {false, true}) {
    // A promise can be fulfilled once, so each round needs new ones.
    std::promise<void> saving, loaded;
    probe.Meanwhile = [&] {
      saving.set_value();
      loaded.get_future().wait();
    };
    auto save = std::async(std::launch::async, [this] { return Save(); });
    saving.get_future().wait();
    // Would remove the module, but has to be put off while the other thread is still saving it.
    Load(empty);
    EXPECT_EQ(modules.size(), 1u) << "the other thread still uses the module";
    const auto finishSaving = [&] {
      loaded.set_value();
      // The save must contain the module as it was before the load.
      EXPECT_EQ(save.get(), saved);
    };
    if (adds) {
      Host.WindowRequest = [&](std::int64_t request, std::int64_t, std::int64_t) {
        // The future is no longer valid after get(), so a second request of this kind does not end
        // the save twice.
        if (request == HostRequest::ModulesChanging && save.valid()) finishSaving();
        return std::optional<std::int64_t>();
      };
      // There is no such plug-in, but the attempt gets far enough to tell the host that modules
      // are changing.
      EXPECT_FALSE(Add("Missing"));
      Host.WindowRequest = nullptr;
    } else {
      finishSaving();
    }
    // Carries out the load that was put off, which empties the graph.
    Plug.IdleTick();
    EXPECT_TRUE(modules.empty());
    Load(saved);
    EXPECT_EQ(modules.size(), 1u);
  }
}

/// A host may wait for such a thread before it accepts a new latency.
TEST_F(ModulesTest, IsSavedByAnotherThreadWhileItReportsALatency) {
  TModularPlugin* const module = Add("Gain");
  ASSERT_TRUE(module);
  // Outlives the callback on purpose: the destructor of such a future waits for its thread, and
  // inside the callback that would turn a failure into a deadlock.
  std::future<void> save;
  std::future_status saved{};
  Host.WindowRequest = [&](std::int64_t request, std::int64_t, std::int64_t) -> std::optional<std::int64_t> {
    if (request == HostRequest::LatencyChanged) {
      save = std::async(std::launch::async, [this] { Save(); });
      // The host's call returns only after this, so the save can finish in time only if the
      // instance holds no lock that saving needs while it calls the host.
      saved = save.wait_for(std::chrono::seconds(5));
    }
    return {};
  };
  module->SetOwnLatency(40);
  Plug.Map->ApplyChanges();
  Plug.IdleTick();
  EXPECT_EQ(saved, std::future_status::ready);
}

/// The editor loads the images of new modules from disk at this time.
TEST_F(ModulesTest, PlaysWhileListenersAreNotifiedOfNewModules) {
  struct Listener final : TModularMapListener {
    explicit Listener(TModularMap& map) : Map(map) { Map.AddListener(this); }
    ~Listener() { Map.RemoveListener(this); }
    void ModuleAdded(TModularModule*) override {
      // Tries the lock from another thread, as the audio thread would. An attempt on the notifying
      // thread would not tell whether that thread itself holds it.
      std::async(std::launch::async, [this] {
        const std::unique_lock block(Map.Lock(), std::try_to_lock);
        CanPlay = block.owns_lock();
      }).wait();
    }
    TModularMap& Map;
    // Stays false if the listener is never called, so that case fails too.
    bool CanPlay = false;
  } listener(*Plug.Map);
  ASSERT_TRUE(Add("Gain"));
  EXPECT_TRUE(listener.CanPlay);
}

TEST_F(ModulesTest, PlaysWhileOtherInstancesAreCreatedAndDeleted) {
  ASSERT_TRUE(Add("Gain"));
  const std::string saved = Save();
  Host.Log.Sink = nullptr;
  // Each function that this returns has its own buffer, so two audio threads never share one.
  const auto render = [](TMeshloPlug& plug) {
    return [&plug, buffer = std::vector<float>(2 * 100)]() mutable {
      plug.RenderEffect(buffer.data(), buffer.data(), 100);
    };
  };
  const AudioThread audio(render(Plug));
  for (std::size_t first = 0; first < 3; ++first) {
    RecordingHost hosts[3];
    std::vector<TMeshloPlug*> plugs;
    for (RecordingHost& host : hosts) {
      plugs.push_back(new TMeshloPlug(host, 8));
      LoadInto(*plugs.back(), saved);
    }
    {
      // Plays the instance that stays while the other two are deleted: for first = 1 these are 2
      // and then 0. The block ends this thread before its own instance is deleted.
      const AudioThread other(render(*plugs[first]));
      plugs[(first + 1) % 3]->DestroySelf();
      plugs[(first + 2) % 3]->DestroySelf();
    }
    plugs[first]->DestroySelf();
  }
}

/// Makes the calls of the host's main thread and audio thread at the same time as edits of the user, all in random
/// order.
TEST_F(ModulesTest, SurvivesRandomCallsAndEdits) {
  UseBuiltWrapper();
  const TemporaryFolder folder;
  const String sound = folder.File(u"sound.wav"), preset = folder.File(u"preset.ovs");
  MakeSound(ToUtf8(sound), 1, 1000);
  TModularPlugin* const tone = Add("Tone", PluginKind::NativeGenerator);
  ASSERT_TRUE(tone && Add("Gain") && Add("Gain"));
  tone->SetParamValue(2, 0, 1);  // repeats its notes at its voice output
  // Sends the repeated notes to the host, so that the audio thread also calls the host with
  // events.
  tone->AllOutputs.back()->ConnectTo(Plug.EnableHostEventPort(true, 0));
  const std::string saved = Save();
  Host.Log.Sink = nullptr;

  // Each thread has its own generator, because they may not be shared without a lock. Both start
  // from the default seed, so the edits come in the same order in each run, but their timing
  // against the audio thread varies.
  std::minstd_rand audioRandom;
  std::vector<float> buffer(2 * 3000);
  // Declared after the generator and the buffer, so it is destroyed before them.
  const AudioThread audio([&] {
    const auto random = [&](unsigned limit) { return static_cast<std::int32_t>(audioRandom() % limit); };
    const TMidiMessage note{std::uint8_t(random(2) ? 0x90 : 0x80), std::uint8_t(60 + random(12)), 100, 0};
    Plug.ReceiveMIDI(&note);
    Plug.OnTick();
    for (int event = 0; event < 5; ++event) {
      Plug.HandleHostEvent(event, std::bit_cast<std::int32_t>(60.0f + static_cast<float>(random(100))), random(64));
    }
    Plug.AccessParam(random(8), random(ParamAccess::FullScaleValue), ParamAccess::Set | ParamAccess::FullScale);
    ItemName(0, random(8));
    ItemName(1, random(8));
    // Draws 0 to 2999 frames, which fits the buffer of 3000 frames with two channels. Empty blocks
    // are part of the test.
    Plug.RenderEffect(buffer.data(), buffer.data(), random(3000));
    std::this_thread::sleep_for(std::chrono::microseconds(100));
  });

  std::minstd_rand mainRandom;
  const auto random = [&](std::size_t limit) { return mainRandom() % limit; };
  auto& modules = Plug.Map->Modules();
  auto& connections = Plug.Map->Connections();
  // Needs at least one module. The edit that deletes keeps two, and the loaded states are never
  // empty.
  const auto anyPlugin = [&]() -> TModularPlugin& {
    return dynamic_cast<TModularPlugin&>(*modules[random(modules.size())]);
  };
  const auto send = [&](std::int64_t id, std::int64_t value = 0) { Plug.HandleMessage(id, 0, value); };
  const std::function<void()> edits[] = {
      [&] { send(PlugMessage::Reset); },
      [&] { send(PlugMessage::Playing, random(2)); },
      [&] { send(PlugMessage::SongPosition); },
      [&] { send(PlugMessage::SampleRate, random(2) ? 44100 : 96000); },
      [&] { send(PlugMessage::BlockSize, 1 + random(2000)); },
      [&] {
        TTimeSignature signature{16, static_cast<std::int32_t>(random(6)), 96};
        send(PlugMessage::TimeSignature, AddressOf(&signature));
      },
      [&] {
        // The channels change first, so that the instance finds the new numbers when it handles
        // the message.
        Host.Inputs = Host.Outputs = 1 + static_cast<int>(random(6));
        send(PlugMessage::IOChanged, random(4));
      },
      [&] {
        const bool isInput = random(2);
        THostModule& node = isInput ? *Plug.Map->ToNode : *Plug.Map->FromNode;
        node.RefreshPotentialIOs();
        // The index is not checked, so both nodes must offer at least ten ports.
        node.EnablePotentialIO((isInput ? node.PotentialInputs : node.PotentialOutputs)[random(10)], isInput,
                               random(2));
      },
      [&] {
        if (!connections.empty()) connections[random(connections.size())]->Muted = random(2);
      },
      [&] {
        if (!connections.empty() && random(4) == 0) connections.back()->Input->Disconnect(connections.back()->Output);
      },
      [&] {
        // Both can be the same module, so connections from a module to itself are tried too.
        TModularPlugin &from = anyPlugin(), &to = anyPlugin();
        if (from.ActiveOutputs.empty() || to.ActiveInputs.empty()) return;
        from.ActiveOutputs[random(from.ActiveOutputs.size())]->ConnectTo(
            to.ActiveInputs[random(to.ActiveInputs.size())]);
      },
      [&] { anyPlugin().SetParamValue(static_cast<int>(random(2)), 0, static_cast<float>(random(100)) / 100); },
      [&] {
        // Together with the limit of the next edit, this keeps the graph at twelve modules or
        // fewer.
        if (modules.size() < 12) Add(random(2) ? "Gain" : "Tone", random(2) ? 2 : 3);
      },
      [&] {
        if (modules.size() > 11 || random(4)) return;
        const bool isVst3 = random(2);
        AddFile("Probe", TestPluginsDir() + (isVst3 ? "/Vst3Probe.so" : "/Vst2Probe.so"),
                isVst3 ? PluginKind::Vst3Effect : PluginKind::Vst2Effect);
      },
      [&] { anyPlugin().AddPortGroup(random(2)); },
      [&] {
        TModularPlugin& module = anyPlugin();
        const bool isInput = random(2);
        module.RefreshPotentialIOs();
        auto& ports = isInput ? module.PotentialInputs : module.PotentialOutputs;
        if (!ports.empty()) module.EnablePotentialIO(ports[random(ports.size())], isInput, random(2));
      },
      [&] { anyPlugin().SetCaption(random(2) ? u"One" : u"A longer caption"); },
      [&] {
        if (random(8) == 0) anyPlugin().ChannelSample.LoadSample(sound);
      },
      [&] {
        if (random(4)) return;
        TModularPlugin& module = anyPlugin();
        // Saves and loads at once, so the file always fits the module, even though all modules use
        // the same one.
        module.SavePreset(preset);
        module.LoadPreset(preset);
      },
      [&] { anyPlugin().SetThreaded(random(2)); },
      [&] { anyPlugin().OutputGain = random(2); },
      [&] { anyPlugin().SetKeyRange(random(60), 60 + random(60), 60); },
      [&] { send(PlugMessage::HostLatencies, random(3)); },
      [&] { send(PlugMessage::ProcessMode, random(3) * 16); },
      [&] { send(PlugMessage::Active, random(2)); },
      [&] {
        if (modules.size() > 2) Plug.DeleteModule(random(modules.size()), random(2), true);
      },
      [&] {
        // Goes back to the three modules of the start, or loads the present state over itself.
        if (random(4) == 0) Load(random(2) ? saved : Save());
      },
      [&] {
        Plug.Map->SetMeasuring(random(2));
        // The other edits do not call this directly, so work from the audio thread can pile up in
        // between.
        Plug.IdleTick();
      },
  };
  for (int i = 0; i < 3000; ++i) edits[random(std::size(edits))]();
  // None of the edits may lead to a message for the user.
  EXPECT_THAT(Messages, IsEmpty());
}
