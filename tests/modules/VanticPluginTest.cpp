/*
 * Tests TVanticPlugin from both sides. Some tests load small native plug-ins from files and check
 * sound, states and faults, others host a ProbePlug, which lives in the test itself and records
 * the calls it gets. Requests in the other direction go through HostObject, as a plug-in would
 * send them, and end in the recorders of HostedPlugin. Work that belongs on the main thread waits
 * in MainQueue, so such tests must run the queue before they look at the result.
 */
#include <gmock/gmock.h>
#include <stdlib.h>

#include "hosting/StateFile.h"
#include "modules/NativeHost.h"
#include "runtime/MainQueue.h"
#include "support/TemporaryFolder.h"
#include "support/TestPlug.h"
#include "support/ToolkitFixture.h"
#include "toolkit/menus/QuickPopupMenu.h"

namespace meshlo {
namespace {

using test::HostedPlugin;
using ::testing::ElementsAre;
using ::testing::Pair;
using ParamMenu = testing::ToolkitTest;

/// A plug-in inside the test program, for calls in both directions.
class ProbePlug final : public TestPlug {
 public:
  std::vector<std::string> Calls;
  // The host's voice numbers in the order of StartVoice. The plug-in's own handle is the position
  // plus one, so handle 1 belongs to HostVoices[0].
  std::vector<std::int64_t> HostVoices;
  // The parameters of the voice started last. They belong to the caller of StartVoice.
  TVoiceParams* Voice = nullptr;
  std::int64_t DefaultActiveBuses = 0;  // the answer to PlugMessage::DefaultActive
  bool WideScale = true;

  ProbePlug(std::uint32_t flags, std::int32_t voiceOutputs = 0) : TestPlug(nullptr, 0, "Probe", flags, params_) {
    info_.OutputVoiceCount = voiceOutputs;
  }
  // The tests keep the plug-in on the stack, so it must not delete itself.
  void DestroySelf() override {}
  std::int64_t HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) override {
    if (id == PlugMessage::DefaultActive) return DefaultActiveBuses;
    if (id == PlugMessage::WideScale) return WideScale;
    return TestPlug::HandleMessage(id, index, value);
  }
  std::int32_t AccessParam(std::int32_t index, std::int32_t value, std::int32_t flags) override {
    // Only writes are recorded, because the wrapper's reads would clutter the expected lists. The
    // value is the one the plug-in receives, after scaling.
    if (flags & ParamAccess::Set) Calls.push_back("set " + std::to_string(value) + " " + std::to_string(flags));
    return TestPlug::AccessParam(index, value, flags);
  }
  std::int64_t StartVoice(TVoiceParams* params, std::int64_t voice) override {
    Voice = params;
    HostVoices.push_back(voice);
    return static_cast<std::int64_t>(HostVoices.size());
  }
  void ReleaseVoice(std::int64_t handle) override { Calls.push_back("release " + std::to_string(handle)); }
  void KillVoice(std::int64_t handle) override { Calls.push_back("kill " + std::to_string(handle)); }
  void KillOutputVoice(std::int64_t handle) override { Calls.push_back("kill output " + std::to_string(handle)); }

  // Empties the list as well, so each check sees only the calls since the one before.
  std::vector<std::string> TakeCalls() { return std::exchange(Calls, {}); }

 private:
  // Count is an integer from 0 to 10, so its 5 is 0.5 for the host. Level is a float whose bits
  // are stored in an integer.
  std::array<TestPlug::Param, 2> params_{{{"Count", 0, 10, 5}, {"Level", 0, 0, TestPlug::FloatBits(0.25f), true}}};
};

TEST(VanticPlugin, HostsAnEffectWithItsParametersAndLatency) {
  HostedPlugin gain("Gain");
  ASSERT_TRUE(gain.Plugin->Valid);
  EXPECT_EQ(gain.Plugin->Name, u"Gain");
  EXPECT_EQ(gain.Plugin->GetParamName(1), u"Latency");
  gain.Input.assign(gain.Input.size(), 0.25f);
  EXPECT_EQ(gain.Render(), 0.25f);
  gain.Plugin->SetParamValue(0, 1, false, true);
  EXPECT_EQ(gain.Render(), 0.5f);
  EXPECT_THAT(gain.Host.Params, ElementsAre(Pair(0, 1.0f)));
  EXPECT_EQ(gain.Plugin->GetParamDisplayFor(0, 1), u"1.00");

  // The plug-in's latency is 4096 times this value, so 0.25 gives 1024 frames. That is longer than
  // a block of 64, so the next block still starts with silence.
  gain.Plugin->SetParamValue(1, 0.25f, false, false);
  EXPECT_EQ(gain.Plugin->Latency, 1024);
  EXPECT_EQ(gain.Host.LatencyChanges, 1);
  EXPECT_EQ(gain.Render(), 0.0f);

  gain.Plugin->SetActive(false);
  // A plug-in that is off passes its input through. Had it still been processed, the output would
  // be silent or doubled.
  EXPECT_EQ(gain.Render(), 0.25f);
}

TEST(VanticPlugin, SavesAndRestoresStates) {
  HostedPlugin first("Gain"), second("Gain");
  first.Plugin->SetParamValue(0, 0.75f, false, false);
  first.Plugin->SetParamValue(1, 0.5f, false, false);
  TMemoryStream state;
  first.Plugin->SaveRestoreState(state, true);
  // Saving leaves the stream at its end, so it must be rewound before the second plug-in reads it.
  state.SetPosition(0);
  second.Plugin->SaveRestoreState(state, false);
  EXPECT_EQ(second.Plugin->GetParamValue(0), 0.75f);
  EXPECT_EQ(second.Plugin->Latency, 2048);
}

TEST(VanticPlugin, PlaysNotesAndEndsTheirVoices) {
  HostedPlugin tone("Tone", PluginKind::NativeGenerator);
  ASSERT_TRUE(tone.Plugin->Valid);
  EXPECT_TRUE(tone.Plugin->TakesNotes);
  tone.Plugin->NoteOn({.Key = 69, .Pitch = 69, .Velocity = 100});
  tone.Render();
  EXPECT_GT(tone.Peak(), 0.2f);
  int voices = 0, outputVoices = 0;
  tone.Plugin->GetVoiceCounts(voices, outputVoices);
  EXPECT_EQ(voices, 1);
  tone.Plugin->NoteOff({.Key = 69});
  // The tone needs some time to fade out. Ten blocks give it 640 frames, after which its voice
  // must be gone too.
  for (int i = 0; i < 10; ++i) tone.Render();
  EXPECT_EQ(tone.Peak(), 0.0f);
  tone.Plugin->GetVoiceCounts(voices, outputVoices);
  EXPECT_EQ(voices, 0);
}

TEST(VanticPlugin, NamesPortsAndEnablesTheDefaultOnes) {
  ProbePlug probe(PlugFlag::TakesVoices, 2);
  HostedPlugin hosted(probe);
  TVanticPlugin& plugin = *hosted.Plugin;
  EXPECT_EQ(plugin.Inputs.MaxExtra, 32);
  // The extra outputs come after the plug-in's main output and four sends, and their numbers start
  // again at 1.
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(plugin.ActivateNextBus(false));
  std::vector<std::string> names;
  for (const TBusDescription& bus : plugin.Outputs.Buses) names.push_back(bus.Name);
  EXPECT_THAT(names,
              ElementsAre("Main Output", "Send 1", "Send 2", "Send 3", "Send 4", "Output 1", "Output 2", "Output 3"));
  EXPECT_TRUE(plugin.Outputs.Buses[0].ActiveByDefault);
  EXPECT_FALSE(plugin.Outputs.Buses[1].ActiveByDefault);
  EXPECT_EQ(plugin.EventOutputs[1].Name, "Voice output 2");

  // -1 isn't taken as a mask with all bits set: it switches off even the main output, which 0 had
  // left on. UpdatePluginInfo has to be called for the wrapper to ask again.
  probe.DefaultActiveBuses = -1;
  plugin.UpdatePluginInfo();
  EXPECT_FALSE(plugin.Outputs.Buses[0].ActiveByDefault);
  probe.DefaultActiveBuses = 2;
  plugin.UpdatePluginInfo();
  EXPECT_TRUE(plugin.Outputs.Buses[1].ActiveByDefault);
}

TEST(VanticPlugin, EnablesExtraBusesUpToTheMaximum) {
  ProbePlug probe(0);
  HostedPlugin hosted(probe);
  TVanticPlugin& plugin = *hosted.Plugin;
  const int own = plugin.Outputs.Count();
  // Only extra buses can be removed, so without any this changes nothing.
  plugin.DeactivateBus(false);
  EXPECT_EQ(plugin.Outputs.Count(), own);
  for (int i = 0; i < plugin.Outputs.MaxExtra; ++i) EXPECT_TRUE(plugin.ActivateNextBus(false));
  EXPECT_FALSE(plugin.ActivateNextBus(false));
  EXPECT_EQ(plugin.Outputs.Count(), own + plugin.Outputs.MaxExtra);
  plugin.DeactivateBus(false);
  EXPECT_EQ(plugin.Outputs.Count(), own + plugin.Outputs.MaxExtra - 1);
}

TEST(VanticPlugin, RejectsHybrids) {
  ProbePlug probe(PlugFlag::Hybrid);
  HostedPlugin hosted(probe);
  // The wrapper reports the refusal through Valid and ErrorText and doesn't throw, so the object
  // can still be used to read the reason.
  EXPECT_FALSE(hosted.Plugin->Valid);
  EXPECT_EQ(hosted.Plugin->ErrorText, u"Hybrid plugins aren't supported.");
}

TEST(VanticPlugin, ScalesParametersBothWays) {
  ProbePlug probe(0);
  HostedPlugin hosted(probe);
  TVanticPlugin& plugin = *hosted.Plugin;
  EXPECT_EQ(plugin.GetParamValue(0), 0.5f);
  EXPECT_EQ(plugin.GetParamValue(1), 0.25f);
  plugin.SetParamValue(0, 0.5f, true, false);
  plugin.SetParamValue(1, 0.5f, false, false);
  plugin.SetParamValue(2, 0.5f, false, false);  // does not exist
  // 0.5 becomes 1 << 29 for the integer parameter, as 1.0 is 1 << 30. The float parameter gets the
  // bits of 0.5f instead. Compared with the last check below, the third argument turns the flags
  // from 33 into 49.
  EXPECT_THAT(probe.TakeCalls(), ElementsAre("set 536870912 49", "set 1056964608 1"));
  // With true at the end the value is a float from 0 to 1, so 0.3 of the range 0 to 10 becomes 3.
  // With false, the 7 reaches the plug-in unchanged.
  plugin.SetParamRaw(0, TestPlug::FloatBits(0.3f), false, true);
  plugin.SetParamRaw(0, 7, false, false);
  EXPECT_THAT(probe.TakeCalls(), ElementsAre("set 3 1", "set 7 1"));
  // Formats a value without setting it, which is why no call for it appears in the next check.
  EXPECT_EQ(plugin.GetParamDisplayFor(0, 0.9f), u"9");
  plugin.SetParamRaw(0, TestPlug::FloatBits(NAN), false, true);  // from a damaged preset
  plugin.SetParamValue(0, NAN, false, false);
  // NaN has no place in an integer range, so it becomes 0 on both ways.
  EXPECT_THAT(probe.TakeCalls(), ElementsAre("set 0 1", "set 0 33"));
}

TEST(VanticPlugin, SupportsTheNarrowParameterScale) {
  ProbePlug probe(0);
  probe.WideScale = false;
  HostedPlugin hosted(probe);
  hosted.Plugin->SetParamValue(0, 0.5f, true, false);
  // On the narrow scale 1.0 is 65536, so 0.5 is 32768. Values that the plug-in sends out are
  // brought to the wide scale, here by a factor of 16384, so the host sees only one scale.
  EXPECT_THAT(probe.TakeCalls(), ElementsAre("set 32768 49"));
  hosted.Plugin->HostObject().SendParamValueOut(0, 1, 32768);
  EXPECT_THAT(hosted.Host.Outputs, ElementsAre(Pair(1, 1 << 29)));
}

TEST(VanticPlugin, RemembersWhichParametersAreFloats) {
  ProbePlug probe(0);
  HostedPlugin hosted(probe);
  TVanticPlugHost& host = hosted.Plugin->HostObject();
  // Sends the bits of 0.75f for parameter 0, which describes itself as an integer. The host gets
  // 0.75 only while the wrapper treats it as a float.
  const auto report = [&] {
    host.NotifyParamChanged(0, 0, TestPlug::FloatBits(0.75f));
    return hosted.Host.Params.back().second;
  };
  host.HandleMessage(0, HostRequest::ParamsAreFloat, 0, 99);
  EXPECT_EQ(report(), 0.75f);
  // A new bus makes the wrapper update its data about the plug-in, which must not lose the float
  // marks.
  hosted.Plugin->ActivateNextBus(false);
  EXPECT_EQ(report(), 0.75f);
  // The indexes may now mean other parameters, so the marks are dropped and the same bits are read
  // as an integer again.
  host.HandleMessage(0, HostRequest::ParamCountChanged, 0, 0);
  EXPECT_NE(report(), 0.75f);
}

TEST(VanticPlugin, ComputesTheLevelsOfPlainNotes) {
  ProbePlug probe(PlugFlag::TakesVoices | PlugFlag::FloatVoiceLevels);
  HostedPlugin hosted(probe);
  TVanticPlugin& plugin = *hosted.Plugin;
  plugin.NoteOn({.Key = 61, .Pitch = 61, .Velocity = 64});
  ASSERT_TRUE(probe.Voice);
  EXPECT_NEAR(probe.Voice->Initial.Volume, 0.36397f, 0.00001f);
  // Pitches are in hundredths of a key. The initial one is absolute, 61 * 100, while the final one
  // counts from key 60, so 6100 becomes 100.
  EXPECT_EQ(probe.Voice->Initial.Pitch, 6100);
  EXPECT_EQ(probe.Voice->Final.Pitch, 100);
  const auto velocity = plugin.HostObject().HostVoiceEvent(probe.HostVoices[0], VoiceQuery::Velocity, 0, 0);
  // The answer carries a float's bits in its lower half, so it is narrowed before the cast.
  // Velocity 64 is 64 / 128.
  EXPECT_NEAR(std::bit_cast<float>(static_cast<std::uint32_t>(velocity)), 0.5f, 1e-6f);
  plugin.NoteOn({.Key = 60, .Pitch = 60, .Velocity = 100});
  // Velocity 100 is the reference that gives full volume.
  EXPECT_EQ(probe.Voice->Initial.Volume, 1.0f);
}

TEST(VanticPlugin, HoldsReleasedNotesWhileAPedalIsDown) {
  ProbePlug probe(PlugFlag::TakesVoices);
  HostedPlugin hosted(probe);
  TVanticPlugin& plugin = *hosted.Plugin;
  const auto play = [&](float key) { plugin.NoteOn({.Key = key, .Pitch = key, .Velocity = 100}); };
  play(60);
  play(60);
  // With two voices on the same key, a note-off ends only the older one.
  plugin.NoteOff({.Key = 60});
  EXPECT_THAT(probe.TakeCalls(), ElementsAre("release 1"));

  plugin.SetSustain(0, true);
  plugin.NoteOff({.Key = 60});
  // Lifting the pedal only marks the held notes. They are released by FlushVoices, so nothing has
  // happened yet.
  plugin.SetSustain(0, false);
  EXPECT_THAT(probe.TakeCalls(), ElementsAre());
  plugin.FlushVoices();
  EXPECT_THAT(probe.TakeCalls(), ElementsAre("release 2"));  // the first voice was released before

  play(62);
  // Sostenuto holds just the notes that are down at this moment. Key 64 starts later, so its voice
  // 4 is released at once, while voice 3 stays.
  plugin.SetSostenuto(0, true);
  play(64);
  plugin.NoteOff({.Key = 62});
  plugin.NoteOff({.Key = 64});
  EXPECT_THAT(probe.TakeCalls(), ElementsAre("release 4"));
  plugin.SetSustain(0, true);
  plugin.SetSustain(0, false);
  plugin.FlushVoices();
  EXPECT_THAT(probe.TakeCalls(), ElementsAre());  // each pedal holds its own notes
  plugin.SetSostenuto(0, false);
  plugin.FlushVoices();
  EXPECT_THAT(probe.TakeCalls(), ElementsAre("release 3"));
  plugin.KillAllVoices();
  // Released voices still exist until the plug-in ends them, so all four are killed, the newest
  // first.
  EXPECT_THAT(probe.TakeCalls(), ElementsAre("kill 4", "kill 3", "kill 2", "kill 1"));
}

TEST(VanticPlugin, EndsOutputVoicesWithoutListeners) {
  ProbePlug probe(0, 1);
  HostedPlugin hosted(probe);
  TVanticPlugin& plugin = *hosted.Plugin;
  TVoiceParams levels{};
  levels.Final.Pitch = 140;  // key 61.4
  TVanticPlugHost& host = plugin.HostObject();
  hosted.Host.HasListeners = false;
  // When nobody listens, no voice is created, and -1 tells the plug-in not to expect one.
  EXPECT_EQ(host.CreateOutputVoice(&levels, 0, 7), -1);
  hosted.Host.HasListeners = true;
  const std::int64_t voice = host.CreateOutputVoice(&levels, 0, 8);
  ASSERT_NE(voice, -1);
  // A reference into the list of the recorder, valid only until another note is added to it.
  const TOutputNoteOn& start = hosted.Host.NoteOns.back();
  // A pitch of 140 counts from key 60, which gives 61.4. The key is the whole part, and Pitch
  // keeps the fraction.
  EXPECT_EQ(start.Key, 61);
  EXPECT_NEAR(start.Pitch, 61.4f, 1e-4f);

  struct Listener : TVoiceCallbackListenerIf {
    int Calls = 0;
    void Notify(int) override { ++Calls; }
  } first, second;
  start.Source->AddListener(&first);
  start.Source->AddListener(&second);
  start.Source->RemoveListener(&first, false);
  // One listener is left, so the end of the block must not end the voice.
  plugin.FinishBlock();
  EXPECT_THAT(probe.TakeCalls(), ElementsAre());
  start.Source->RemoveListener(&second, false);
  plugin.FinishBlock();
  // Both sides learn of the end: the plug-in by its own handle 8, and the host by one NoteKill.
  EXPECT_THAT(probe.TakeCalls(), ElementsAre("kill output 8"));
  EXPECT_EQ(hosted.Host.NoteKills, 1);
  host.ReleaseOutputVoice(voice);  // too late, so nothing happens
  EXPECT_EQ(hosted.Host.NoteKills, 1);
}

TEST(VanticPlugin, HandlesSomeRequestsOnTheMainThread) {
  MainQueue::SetMainThread();
  HostedPlugin gain("Gain");
  TVanticPlugHost& host = gain.Plugin->HostObject();
  // Creating the plug-in may already have recorded requests.
  gain.Module.Requests.clear();
  // After join both requests have been made, so the empty results that follow show that they were
  // queued and not just late.
  std::thread([&] {
    host.HandleMessage(0, HostRequest::EditorResized, 0, 0);
    host.HandleMessage(0, HostRequest::ThreadingAllowed, 0, 1);
  }).join();
  EXPECT_EQ(gain.Host.EditorResizes, 0);
  EXPECT_THAT(gain.Module.Requests, ElementsAre());
  MainQueue::RunQueued();
  EXPECT_EQ(gain.Host.EditorResizes, 1);
  EXPECT_THAT(gain.Module.Requests, ElementsAre("33 1"));
  // On the main thread the request is handled directly, without a run of the queue.
  host.HandleMessage(0, HostRequest::EditorResized, 0, 0);
  EXPECT_EQ(gain.Host.EditorResizes, 2);
}

TEST(VanticPlugin, SendsNotesThroughVoiceOutputs) {
  HostedPlugin tone("Tone", PluginKind::NativeGenerator);
  // With this parameter at 1, the plug-in answers a note with one of its own through its voice
  // output.
  tone.Plugin->SetParamValue(2, 1, false, false);
  tone.Plugin->NoteOn({.Key = 69, .Pitch = 69, .Velocity = 64, .Channel = 3});
  ASSERT_EQ(tone.Host.NoteOns.size(), 1u);
  EXPECT_EQ(tone.Host.NoteOns[0].Key, 69);
  EXPECT_EQ(tone.Host.NoteOns[0].Velocity, 64);
  EXPECT_EQ(tone.Host.NoteOns[0].Channel, 3);
  tone.Plugin->NoteOff({.Key = 69, .Channel = 3});
  EXPECT_EQ(tone.Host.NoteKills, 1);
}

TEST(VanticPlugin, HandlesTheRequestsOfItsPlugin) {
  ProbePlug probe(0);
  HostedPlugin hosted(probe);
  TVanticPlugin& plugin = *hosted.Plugin;
  TVanticPlugHost& host = plugin.HostObject();
  const auto ask = [&](std::int64_t request, std::int64_t index = 0, std::int64_t value = 0) {
    return host.HandleMessage(0, request, index, value);
  };
  TBusName name{};
  // Messages carry only integers, so addresses travel as numbers in both directions.
  const auto record = AddressOf(&name);
  for (int i = 0; i < 3; ++i) plugin.ActivateNextBus(true);
  for (int i = 0; i < 2; ++i) plugin.ActivateNextBus(false);
  EXPECT_EQ(ask(HostRequest::InputName, 3, record), 1);
  EXPECT_STREQ(name.Name, "Input 3");
  EXPECT_STREQ(name.LongName, "Input 3");
  // The request counts the main input as 0, while the answer's Index counts only the buses after
  // it, so 3 becomes 2.
  EXPECT_EQ(name.Index, 2);
  // Outputs 1 to 4 are the sends, so 6 is the second extra output. With the main output that makes
  // seven in all, and 7 is past the end.
  EXPECT_EQ(ask(HostRequest::OutputName, 6, record), 1);
  EXPECT_STREQ(name.Name, "Output2");
  EXPECT_EQ(name.Index, 5);
  EXPECT_EQ(ask(HostRequest::OutputName, 7, record), 0);
  EXPECT_EQ(ask(HostRequest::CountIO, 1), 7);

  host.NotifyParamChanged(0, 0, 5);
  // There is no parameter 9, so the report is dropped and only the first one reaches the host, as
  // 5 / 10.
  host.NotifyParamChanged(0, 9, 5);
  EXPECT_THAT(hosted.Host.Params, ElementsAre(Pair(0, 0.5f)));
  host.SendParamValueOut(0, 1, 1 << 29);
  EXPECT_THAT(hosted.Host.Outputs, ElementsAre(Pair(1, 1 << 29)));

  const auto* entry = reinterpret_cast<const TParamMenuEntry*>(ask(HostRequest::ParamMenuEntry, 0, 1));
  ASSERT_TRUE(entry);
  EXPECT_STREQ(entry->Text, "Item 1");
  EXPECT_EQ(entry->Flags, 2u);
  // The plug-in reads the menu item by item, and 0 tells it that there are no more.
  EXPECT_EQ(ask(HostRequest::ParamMenuEntry, 0, 2), 0);
  // A name of 4005 characters must come back whole, not cut to the size of a buffer.
  const std::string file = "/" + std::string(4000, 'a') + ".wav";
  EXPECT_EQ(reinterpret_cast<const char*>(ask(HostRequest::AbsoluteFileName, 0, AddressOf(file.c_str()))), file);
  hosted.Module.Real.Position = 4711;
  EXPECT_EQ(host.GetSongTimeInt(), 4711);
  EXPECT_EQ(host.HostCall33(0), nullptr);                // no block is running
  EXPECT_EQ(ask(HostRequest::PluginMessage, 0, 16), 0);  // a bad address does no harm
  EXPECT_TRUE(hosted.Host.Failures.empty());
}

TEST_F(ParamMenu, RunsTheChosenCommand) {
  ProbePlug probe(0);
  HostedPlugin hosted(probe);
  // Queued beforehand, because the request below returns only when its menu has closed. The menu's
  // own loop runs this.
  MainQueue::Queue([this] {
    Settle();
    if (!ActiveQuickMenu) return;
    ActiveQuickMenu->ItemAction(ActiveQuickMenu->Windows().back(), 1);
    CloseActiveQuickMenu();
  });
  hosted.Plugin->HostObject().HandleMessage(0, HostRequest::ShowParamMenu, 0, 0);
  Settle();
  EXPECT_THAT(hosted.Host.MenuCommands, ElementsAre(Pair(0, 1)));
  // Nothing is queued to close a menu here, so the call would not return if one opened.
  hosted.Plugin->HostObject().HandleMessage(0, HostRequest::ShowParamMenu, 1, 0);
  EXPECT_EQ(hosted.Host.MenuCommands.size(), 1u) << "a parameter without a menu";
}

TEST_F(ParamMenu, ClosesWhenAnotherWindowIsActivated) {
  ProbePlug probe(0);
  HostedPlugin hosted(probe);
  TForm* other = nullptr;
  MainQueue::Queue([&] {
    Settle();
    EXPECT_NE(ActiveQuickMenu, nullptr);
    // Activating this window has to close the menu, or the request below would never return.
    other = ShowForm({0, 0, 50, 50});
  });
  hosted.Plugin->HostObject().HandleMessage(0, HostRequest::ShowParamMenu, 0, 0);  // returns when the menu has closed
  other->Free();
}

TEST(VanticPlugin, ForwardsRequestsToTheModuleOrTheRealHost) {
  ProbePlug probe(0);
  HostedPlugin hosted(probe);
  test::RecordingModule& module = hosted.Module;
  // The 3 marks answers that come from the window handler. Other requests to the real host are
  // answered with 0 in the table.
  module.Real.WindowRequest = [](auto...) { return 3; };
  const auto text = AddressOf("text");
  // The module gets the two halves as separate arguments, 65 and 2.
  constexpr std::int64_t key = 65 << 16 | 2;
  // One row per request. A null text means that this side must not be called, so each row also
  // proves that the request doesn't reach both.
  const struct {
    std::int64_t Request, Index, Value;
    const char* ToModule;
    const char* ToHost;
    std::int64_t Answer = 0;
  } cases[] = {
      {15, 7, 0, "15 7 0", nullptr},
      {33, 0, 1, "33 1", nullptr},
      {53, 0, 8, "53 8", nullptr},
      {55, 0, 1, "55 1", nullptr},
      {57, 7, 8, "57 7 8", nullptr},
      {65, key, 8, "65 65 2 8", nullptr, 1},
      {67, 0, 1, "67 1", nullptr},
      {83, 7, 8, "83 7 8", nullptr, 1},
      {16, 7, 8, nullptr, "16 7 8"},
      {17, 7, 8, nullptr, "17 7 8"},
      {32, 1, text, nullptr, "32 1 \"text\""},
      {32, 2, text, nullptr, "32 0 \"text\""},
      {42, 7, text, nullptr, "42 7 \"text\""},
      {43, 0, text, nullptr, "43 0 \"text\""},
      {44, 2, text, nullptr, "44 2 \"text\""},
      {44, 0, 0, nullptr, "44 0 \"\""},
      {46, 0, 0, nullptr, "46 0 0", 3},
      {48, 0, 0, nullptr, "48 0 0", 3},
      {59, 0, 0, nullptr, "59 0 0"},
      {60, 7, 8, nullptr, "60 7 8"},
      {63, 0, 0, nullptr, "63 0 0"},
      {64, 0, 0, nullptr, "64 0 0"},
      {66, 7, 8, nullptr, "66 7 8"},
      {69, 0, 0, nullptr, "69 0 0", 3},
      {70, 7, text, nullptr, "70 7 \"text\""},
      {84, 7, 8, nullptr, "84 7 8", 3},
      {85, text, text, nullptr, "85 \"text\" \"text\""},
      {86, 0, 0, nullptr, "86 0 0", 3},
      {89, 7, 1, nullptr, "89 ptr 1"},
  };
  const auto ask = [&](std::int64_t request, std::int64_t index, std::int64_t value) {
    // Both recorders are emptied first, so that a row is compared with its own calls only.
    module.Requests.clear();
    module.Real.Forget();
    return hosted.Plugin->HostObject().HandleMessage(0, request, index, value);
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ask(c.Request, c.Index, c.Value), c.Answer) << c.Request;
    EXPECT_EQ(module.Requests, c.ToModule ? std::vector<std::string>{c.ToModule} : std::vector<std::string>{});
    EXPECT_EQ(module.Real.Calls(),
              c.ToHost ? std::vector{"HandleMessage 5 " + std::string(c.ToHost)} : std::vector<std::string>{});
  }
  // Numbers without a handler are answered with 0 and leave both sides untouched, even with
  // arguments that aren't zero.
  for (const int nothing : {1, 4, 6, 8, 11, 12, 23, 24, 34, 39, 40, 49, 62, 72, 73, 74, 99, -1}) {
    EXPECT_EQ(ask(nothing, 7, 8), 0) << nothing;
    EXPECT_TRUE(module.Requests.empty() && module.Real.Calls().empty()) << nothing;
  }
}

TEST(VanticPlugin, LoadsOnlyStateFilesOfTheSamePlugin) {
  const TemporaryFolder folder;
  HostedPlugin gain("Gain"), tone("Tone", 3);
  gain.Plugin->SetParamValue(0, 0.75f, false, false);
  TMemoryStream state, file;
  gain.Plugin->SaveRestoreState(state, true);
  WriteSinglePluginStateFile(file, StateFileFormat, {u"Gain", u"Gain", 2, state.Bytes(), false});
  const String path = folder.File(u"Louder.ovs");
  ReplaceFile(path, file.Bytes());
  // Moves the parameter away from the saved value, so that the 0.75 below can only come from the
  // file.
  gain.Plugin->SetParamValue(0, 0, false, false);
  EXPECT_TRUE(gain.Plugin->LoadFile(path, false));
  EXPECT_EQ(gain.Plugin->GetParamValue(0), 0.75f);
  EXPECT_FALSE(tone.Plugin->LoadFile(path, false));
  EXPECT_FALSE(gain.Plugin->LoadFile(folder.File(u"missing.ovs"), false));
}

class FaultyPlugin : public ::testing::TestWithParam<const char*> {
 protected:
  // The variable belongs to the whole process and would make plug-ins fail in later tests.
  void TearDown() override { ::unsetenv("MESHLO_TEST_FAULT"); }
};

TEST_P(FaultyPlugin, NeitherCrashesTheHostNorKeepsItsLocks) {
  // The variable combines the call and the fault, as in "render:throw". It is set before the
  // plug-in is created, since creation can be the call that fails.
  for (const char* fault : {"write", "throw", "divide", "instruction", "write locked"}) {
    ::setenv("MESHLO_TEST_FAULT", (std::string(GetParam()) + ":" + fault).c_str(), 1);
    HostedPlugin faulty("Faulty");
    TMemoryStream state;
    // Answers whether the call ended with EForeignCode. Another kind of exception isn't caught
    // here and fails the test.
    const auto tryTo = [&](auto call) {
      try {
        call();
        return false;
      } catch (const EForeignCode&) {
        return true;
      }
    };
    TVanticPlugin& plugin = *faulty.Plugin;
    // A fault can show in three ways: an invalid plug-in, an exception, or a message in Failures.
    // The operator |= doesn't stop at the first one, so all calls are still made after a failure.
    bool failed = !plugin.Valid && !plugin.ErrorText.empty();
    failed |= tryTo([&] { faulty.Render(); });
    failed |= tryTo([&] { plugin.NoteOn({.Key = 60, .Pitch = 60, .Velocity = 1}); });
    failed |= tryTo([&] { plugin.SaveRestoreState(state, true); });
    state.SetPosition(0);
    failed |= tryTo([&] { plugin.SaveRestoreState(state, false); });
    plugin.SetParamValue(0, 1, false, false);
    plugin.GetDescription();
    failed |= !faulty.Host.Failures.empty();
    // A fault in "destroy" comes only with the reset below, so it can't have shown yet.
    EXPECT_TRUE(failed || std::string(GetParam()) == "destroy") << fault;
    // A lock left behind by a failed call would make this thread wait forever. The thread that
    // made the calls might not notice it.
    std::thread([&] {
      plugin.EnterProcessLock();
      plugin.LeaveProcessLock();
    }).join();
    // The plug-in may be broken by now, and using it again must still not crash.
    tryTo([&] { faulty.Render(); });
    faulty.Plugin.reset();
    std::thread([&] {
      // Tries the lock without waiting, so a lock that was kept gives a failed check and not a
      // hanging test.
      const std::unique_lock lock(faulty.Module.StaticLock, std::try_to_lock);
      EXPECT_TRUE(lock) << fault;
    }).join();
  }
}

// Eight calls with five faults each make 40 combinations. The texts also become parts of the test
// names, so they may contain only letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(Calls, FaultyPlugin,
                         ::testing::Values("create", "message", "save", "load", "param", "render", "voice", "destroy"),
                         [](const auto& info) { return std::string(info.param); });

}  // namespace
}  // namespace meshlo
