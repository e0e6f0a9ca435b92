/*
 * Runs graphs of real plug-ins: the native Gain and Tone, and probes for VST 2 and VST 3 that are
 * loaded through the wrapper. A module is created by a message from the host, appended to the list
 * of modules and connected by default, so tests find it by its position in that list. They then
 * compare levels, captions, connections, saved states and requests to the host, some of them while
 * a second thread renders. The plugin scanner and the probes are shared by the whole process, so
 * tests that change them have to restore them.
 */
#include <atomic>
#include <chrono>
#include <future>
#include <numeric>
#include <thread>

#include "bindings/DynamicLibrary.h"
#include "plugin/ModulesFixture.h"
#include "plugin/SavedState.h"
#include "plugindb/PluginScanner.h"
#include "plugins/Vst2Probe/Vst2Probe.h"
#include "plugins/Vst3Probe/Vst3Probe.h"
#include "runtime/Scope.h"
#include "support/AllocationCounter.h"
#include "support/Paths.h"
#include "support/StateBuilder.h"
#include "support/TemporaryFolder.h"
#include "support/Wrapper.h"

using namespace meshlo;
using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(ModulesTest, BuildsAChainInFrontOfTheMainOutput) {
  TModularPlugin* const first = Add("Gain");
  ASSERT_TRUE(first);
  EXPECT_FLOAT_EQ(Gain(), 1);
  // The value 0.25 halves the level, as the next check shows, so two such effects in a row give
  // 0.5 * 0.5 = 0.25. Two parallel effects would add up to 1 instead.
  first->SetParamValue(0, 0, 0.25f);
  EXPECT_FLOAT_EQ(Gain(), 0.5f);
  TModularPlugin* const second = Add("Gain");
  ASSERT_TRUE(second);
  second->SetParamValue(0, 0, 0.25f);
  Gain();  // the new connections fade in
  EXPECT_FLOAT_EQ(Gain(), 0.25f);
  EXPECT_EQ(first->Caption, u"Gain");
  EXPECT_EQ(second->Caption, u"Gain 2");
  EXPECT_EQ(first->AllOutputs[0]->Connections.size(), 1u);
  EXPECT_EQ(first->AllOutputs[0]->Connections[0]->Input->Module, second);
}

TEST_F(ModulesTest, InsertsAnEffectWithoutAddingTheHostsAudio) {
  TModularPlugin* const first = Add("Gain");
  ASSERT_TRUE(first && Add("Tone", PluginKind::NativeGenerator));
  TModularIO* const host = Plug.Map->FromNode->ActiveOutputs[0];
  // The graph now deliberately plays without the host's audio. Connecting the new effect to the
  // host's port by default would bring it back.
  host->DisconnectAll();
  ASSERT_TRUE(Add("Gain"));
  EXPECT_TRUE(host->Connections.empty());
}

TEST_F(ModulesTest, ForgetsTheRequestedPlaceWhenLoadingFails) {
  // A place belongs to a single request. If it outlived the failure, the next plug-in would appear
  // there although nobody had asked for it.
  Plug.ModuleRequest.Place = {700, 300};
  EXPECT_FALSE(AddFile("None", TestPluginFile("None"), 2));
  EXPECT_EQ(Plug.ModuleRequest.Place, AutomaticPlace);
}

/// A new port may have the same address as the one for which the user requested the plug-in.
TEST_F(ModulesTest, ForgetsTheRequestedPortWhenAStateIsLoaded) {
  Plug.ModuleRequest.ConnectPort = Plug.Map->ToNode->AllInputs[0].get();
  // Loading builds new ports, so a pointer kept from before would refer to a deleted one.
  Load(Save());
  EXPECT_EQ(Plug.ModuleRequest.ConnectPort, nullptr);
}

TEST_F(ModulesTest, IgnoresInvalidTimeSignatures) {
  // Only the first signature is usable, with 16 / 4 * 96 = 384 ticks per bar. The others have no
  // steps in a bar, no steps in a beat, or 3 ticks for the 4 steps of a beat, which is less than
  // one tick per step. They must leave the 384 in place.
  for (TTimeSignature signature : {TTimeSignature{16, 4, 96}, {0, 4, 96}, {16, 0, 96}, {16, 4, 3}}) {
    Plug.HandleMessage(PlugMessage::TimeSignature, 0, AddressOf(&signature));
    TModularPlugin* const module = Add("Gain");
    ASSERT_TRUE(module);
    EXPECT_EQ(module->ChannelSample.TicksPerBar, 384) << "the settings of a sample divide by this value";
  }
}

TEST_F(ModulesTest, PlaysNotesOfTheFirstMidiPort) {
  ASSERT_TRUE(Add("Tone", PluginKind::NativeGenerator));
  Render(64);
  const TMidiMessage note{0x90, 69, 100, 0};
  Plug.ReceiveMIDI(&note);
  // Gives the tone one block to start, so that the level is measured while it sounds.
  Render(512);
  const auto [source, destination] = Render(512);
  EXPECT_GT(*std::ranges::max_element(destination), 0.1f);
}

TEST_F(ModulesTest, PlaysWithoutAllocating) {
  ASSERT_TRUE(Add("Tone", PluginKind::NativeGenerator));
  ASSERT_TRUE(Add("Gain"));
  Host.Log.Sink = nullptr;
  std::vector<float> buffer(2 * 512);
  const auto play = [&](int blocks) {
    for (int block = 0; block < blocks; ++block) {
      // The key is 60 + (block % 12) / 2, so blocks 0 and 1 switch key 60 on and off, blocks 2 and
      // 3 key 61, and so on up to 65.
      const TMidiMessage note{std::uint8_t(block % 2 ? 0x80 : 0x90), std::uint8_t(60 + block % 12 / 2), 100, 0};
      Plug.ReceiveMIDI(&note);
      Plug.OnTick();
      Plug.RenderEffect(buffer.data(), buffer.data(), 512);
    }
  };
  // These 50 blocks go through the six keys several times before counting starts.
  play(50);
  EXPECT_EQ(CountAllocations([&] { play(500); }), 0u);
}

TEST_F(ModulesTest, SendsItsFirstNotesToTheHostWithoutAllocating) {
  TModularPlugin* const tone = Add("Tone", PluginKind::NativeGenerator);
  ASSERT_TRUE(tone);
  tone->SetParamValue(2, 0, 1);  // repeats its notes at its voice output
  ASSERT_TRUE(tone->AllOutputs.back()->ConnectTo(Plug.EnableHostEventPort(true, 0)));
  // Renders without any note. The notes below are thus the first ones, and memory that is only
  // allocated when a note arrives would be counted.
  Render(512);
  std::vector<float> buffer(2 * 512);
  const auto play = [&](std::uint8_t status) {
    for (std::uint8_t key = 60; key < 68; ++key) {
      const TMidiMessage note{status, key, 100, 0};
      Plug.ReceiveMIDI(&note);
    }
    for (int block = 0; block < 4; ++block) Plug.RenderEffect(buffer.data(), buffer.data(), 512);
  };
  // The log would allocate while it records calls, so it is switched off during the count. The
  // notes are then played once more with the log, to prove that all 8 reach the host.
  const auto log = std::exchange(Host.Log.Sink, nullptr);
  EXPECT_EQ(CountAllocations([&] { play(0x90), play(0x80); }), 0u);
  Host.Log.Sink = log;
  play(0x90);
  EXPECT_EQ(Host.Calls("SendMIDIOut").size(), 8u);
}

TEST_F(ModulesTest, ConnectsAModuleByDefaultIfTheRequestedPortWasDeleted) {
  const TInstalledGain installed(Plug, TestPluginFile("Gain"));
  const TemporaryFolder folder;
  TModularPlugin* const first = Add("Gain");
  ASSERT_TRUE(first);
  // A real object, so that the test can look at its connections afterwards. Because the graph does
  // not list it, a request that names it must be treated as if it named no port.
  TModularInput gone(Plug.Map->ToNode.get(), u"Gone", PortType::Audio, 2);  // not in any list of ports
  TPluginLoadParams params;
  params.FileName = folder.File(u"Gain.ovs");
  params.ConnectPort = &gone;
  first->SavePreset(params.FileName);
  // The graph is empty from here on, so the level of 1 at the end can only come from the default
  // connections of the module loaded from the preset.
  Plug.DeleteModule(0, false, false);
  Plug.AddModuleWithParams(params);
  ASSERT_EQ(Plug.Map->Modules().size(), 1u);
  EXPECT_TRUE(gone.Connections.empty());
  EXPECT_FLOAT_EQ(Gain(), 1);
}

TEST_F(ModulesTest, SoundsTheSameAfterAnEffectWasInserted) {
  const TInstalledGain installed(Plug, TestPluginFile("Gain"));
  const TemporaryFolder folder;
  TPluginLoadParams params;
  params.FileName = folder.File(u"Gain.ovs");
  TModularPlugin* const branch = Add("Gain");
  ASSERT_TRUE(branch);
  branch->SavePreset(params.FileName);
  TModularIO *const in = Plug.Map->FromNode->ActiveOutputs[0], *const out = Plug.Map->ToNode->ActiveInputs[0];
  // Inserts the effect from the preset at the given port. It has a gain of 1, so the level must
  // not change once the fades are over, whichever connections were moved.
  const auto hasTheSameSound = [&](TModularIO* port) {
    Gain();  // new connections fade in
    const float before = Gain();
    EXPECT_NE(before, 0);
    params.ConnectPort = port;
    EXPECT_TRUE(Plug.AddModuleWithParams(params));
    Gain();
    EXPECT_FLOAT_EQ(Gain(), before);
  };
  // Leaves two paths: a muted one through the first effect, and a direct one with gain 0.25, which
  // alone is heard.
  in->Connections[0]->Muted = true;
  in->ConnectTo(out, {.Gain = 0.25f});
  hasTheSameSound(in);
  // The two paths had different settings, so these had to move behind the new effect, and the
  // connection into it is neutral.
  EXPECT_EQ(in->Connections[0]->Gain, 1);
  // Both paths are audible now and add up to 1 + 0.25. An effect in front of the output must
  // receive them both with their own gains.
  branch->AllInputs[0]->Connections[0]->Muted = false;
  hasTheSameSound(out);
  in->Connections[0]->Gain = 0.5f;
  hasTheSameSound(in);
  EXPECT_EQ(in->Connections[0]->Gain, 0.5f) << "the level of a single connection stays before the effect";
  params.SecondPort = Plug.EnableHostEventPort(false, 0);  // the port that the user has pressed before
  hasTheSameSound(out);
  EXPECT_FALSE(Plug.Map->Modules().back()->AllInputs[0]->Connections.empty()) << "the effect is not in use";
}

/// All plug-ins of other formats have a port that sends notes, but few plug-ins use it.
TEST_F(ModulesTest, InsertsOnlyPluginsThatSendNotesIntoConnectionsForNotes) {
  UseBuiltWrapper();
  const String plugins = ToUtf16(PluginsDir());
  InitPluginScanner(plugins.substr(0, plugins.rfind(u"Plugins/")), false);  // where presets look for the wrapper
  const TemporaryFolder folder;
  TPluginLoadParams params;
  params.FileName = folder.File(u"Probe.ovs");
  const std::string vst2 = TestPluginsDir() + "/Vst2Probe.so", vst3 = TestPluginsDir() + "/Vst3Probe.so";
  // Loading the library here gives the same copy that the wrapper uses later, so these references
  // switch the behaviour of probes that are created afterwards. The flags must be set before the
  // plug-in is added.
  bool& vst2Sends = Entry<GetVst2Probe>(LoadLibrary(ToUtf16(vst2)), "GetProbe")()->SendsMidi;
  bool& vst3Sends = Entry<GetVst3Probe>(LoadLibrary(ToUtf16(vst3)), "GetProbe")()->SendsNotes;
  TModularPlugin* const tone = Add("Tone", PluginKind::NativeGenerator);
  ASSERT_TRUE(tone);
  TModularIO *const from = Plug.EnableHostEventPort(false, 0), *const to = tone->VoiceInput();
  for (const bool isVst3 : {false, true}) {
    for (const bool sends : {false, true}) {
      vst2Sends = vst3Sends = sends;
      ASSERT_TRUE(isVst3 ? AddFile("Probe", vst3, PluginKind::Vst3Effect)
                         : AddFile("Probe", vst2, PluginKind::Vst2Effect));
      // Tone stays at index 0, and each probe is deleted before the next one is added, so the
      // probe is at index 1.
      auto& added = dynamic_cast<TModularPlugin&>(*Plug.Map->Modules()[1]);
      EXPECT_EQ(from->IsConnectedTo(added.VoiceInput()), sends);
      added.SavePreset(params.FileName);
      Plug.DeleteModule(1, true, true);
      // The same connection can be requested by both of its ports, by the sender alone or by the
      // receiver alone. The result must be the same.
      for (const auto& [a, b] : {std::pair(from, to), {from, nullptr}, {to, nullptr}}) {
        // Restores the direct connection, which a probe that sends notes has replaced in the
        // previous round.
        from->ConnectTo(to);
        params.ConnectPort = a;
        params.SecondPort = b;
        ASSERT_TRUE(Plug.AddModuleWithParams(params));
        const auto& probe = dynamic_cast<TModularPlugin&>(*Plug.Map->Modules()[1]);
        EXPECT_TRUE(from->IsConnectedTo(probe.VoiceInput()));
        // A probe that sends notes takes the place of the direct connection. One that does not
        // still receives the notes, but the direct connection has to stay or Tone would fall
        // silent. Tone has exactly one source in both cases.
        EXPECT_EQ(from->IsConnectedTo(to), !sends);
        EXPECT_EQ(to->Connections.size(), 1u);
        Plug.DeleteModule(1, true, true);
      }
    }
  }
  params.ConnectPort = tone->ListIOs(false, PortType::Audio)[0];
  params.ConnectPort->ConnectTo(Plug.Map->ToNode->ActiveInputs[0], {.Muted = true});
  params.SecondPort = from;
  ASSERT_TRUE(Plug.AddModuleWithParams(params));
  EXPECT_FALSE(from->Connections.back()->Muted) << "only the audio is muted";
  // The probes and the scanner outlive this test, so both get back their usual settings for later
  // tests.
  vst2Sends = vst3Sends = false;
  InitPluginScanner(Plug.PluginFolder, false);
}

/// The module can be another instance, with a graph of its own.
TEST_F(ModulesTest, PassesAPluginToTheModuleThatRequestedIt) {
  const TInstalledGain installed(Plug, TestPluginFile("Gain"));
  const TemporaryFolder folder;
  TModularPlugin* const module = Add("Gain");
  ASSERT_TRUE(module);
  module->SavePreset(folder.File(u"Gain.ovs"));
  const std::string file = ToUtf8(folder.File(u"Gain.ovs"));
  const auto browse = [&] { Plug.HandleMessage(PlugMessage::FileDropped, 1, AddressOf(file.c_str())); };
  TVanticPlugHost& host = module->Plugin()->HostObject();
  // The hosted module asks twice, first for a plug-in from the picker and then for one from the
  // browser. What the user chooses next belongs to that module, so the outer graph keeps its
  // single module both times.
  host.HandleMessage(0, HostRequest::ShowPluginPicker, 0, 1);
  Add("Gain");
  host.HandleMessage(0, HostRequest::BrowsePlugins, 1, 0);
  browse();
  EXPECT_EQ(Plug.Map->Modules().size(), 1u);
  // Without a new request, a choice goes to the outer graph again. Added and browsed plug-ins both
  // count, which makes 3.
  Add("Gain");
  browse();
  EXPECT_EQ(Plug.Map->Modules().size(), 3u) << "each request is valid for one plug-in";
}

TEST_F(ModulesTest, AsksBeforeAPresetReplacesAnUnsavedGraph) {
  const TemporaryFolder folder;
  const String preset = folder.File(u"Plain.ovs");
  // Meshlo itself runs as a module here, so its own graph can be filled and replaced from outside,
  // while its questions reach the outer host.
  TModularPlugin* inner = AddFile("Meshlo", PluginsDir() + "/Effects/Meshlo/Meshlo_x64.dylib", 2);
  ASSERT_TRUE(inner);
  int questions = 0;
  std::int64_t answer = MessageStyle::NoButton;
  // Counts the question and then returns the current answer, which the test changes between the
  // steps.
  Host.Ask = [&](const std::string&, std::int64_t) { return ++questions, answer; };
  /// Loads the preset, and returns how many modules the graph has afterwards.
  const auto choose = [&] {
    inner->FormCallback().LoadFile(preset);
    // The stored state has to be brought up to date first, because the modules are counted in the
    // saved bytes and not in the live graph.
    inner->UpdatePluginState();
    TMemoryStream state(std::vector(*inner->GetPluginStates().back()));
    return ReadSavedState(state)->Modules.size();
  };
  const std::string gain = TestPluginFile("Gain");
  const TWrapRequest request{2, "Gain", gain.c_str(), nullptr};
  const auto build = [&] { inner->NativeDispatch(PlugMessage::CreateModule, 0, AddressOf(&request)); };
  build();
  inner->SavePreset(preset);
  EXPECT_EQ(choose(), 1u);
  EXPECT_EQ(choose(), 1u);
  EXPECT_EQ(questions, 0) << "the preset contains the whole graph";
  build();
  // A save that failed must not mark the graph as saved. The next choice therefore asks, and the
  // answer No keeps both modules.
  EXPECT_THROW(inner->SavePreset(folder.File(u"missing/folder.ovs")), Exception);
  EXPECT_EQ(choose(), 2u);
  // Yes discards the unsaved module. The second choice asks nothing, since the graph again equals
  // its preset, so there are two questions in total.
  answer = MessageStyle::YesButton;
  EXPECT_EQ(choose(), 1u);
  EXPECT_EQ(choose(), 1u);
  EXPECT_EQ(questions, 2);
  build();
  inner->SavePreset(folder.File(u"Dragged.ovs"));
  std::filesystem::remove(folder.Path() / "Dragged.ovs");
  EXPECT_EQ(choose(), 1u);
  EXPECT_EQ(questions, 3) << "the only copy was deleted";
  build();
  // A preset saved in the host's data folder does not count as a lasting copy, so replacing the
  // graph asks again even though the file still exists when the preset is chosen.
  Host.DataFolder = ToUtf8(folder.File(u"drags/"));
  std::filesystem::create_directory(Host.DataFolder);
  inner->SavePreset(folder.File(u"drags/Meshlo.ovs"));
  EXPECT_EQ(choose(), 1u);
  EXPECT_EQ(questions, 4) << "the next drag has written a file with the same name";
  build();
  Load(Save());
  // Loading has replaced the modules of the outer graph, so the old pointer must not be used any
  // more.
  inner = dynamic_cast<TModularPlugin*>(Plug.Map->Modules()[0].get());
  answer = MessageStyle::NoButton;
  EXPECT_EQ(choose(), 2u) << "only the project contains the second module";
  EXPECT_EQ(questions, 5);
}

/// The editor may have to report immediately that a plug-in is missing, and then shows the name.
TEST_F(ModulesTest, NamesModulesBeforeAddingThemToTheGraph) {
  struct Listener final : TModularMapListener {
    std::vector<String> Names;
    // Copies the caption at the time of the notification. Looking at the module after loading
    // would not reveal a name that was set too late.
    void ModuleAdded(TModularModule* module) override { Names.push_back(module->Caption); }
  } listener;
  Add("Gain")->SetCaption(u"Mine");
  const std::string state = Save();
  Plug.Map->AddListener(&listener);
  Load(state);
  Plug.Map->RemoveListener(&listener);
  EXPECT_THAT(listener.Names, ElementsAre(u"Mine"));
}

TEST_F(ModulesTest, GivesModulesFromTheSamePresetDifferentNames) {
  const TInstalledGain installed(Plug, TestPluginFile("Gain"));
  const TemporaryFolder folder;
  TPluginLoadParams params;
  params.FileName = folder.File(u"Soft.ovs");
  // The module itself keeps its caption "Gain". The two loaded ones are named after the file, and
  // the second gets a number because "Soft" is taken.
  Add("Gain")->SavePreset(params.FileName);
  for (int i = 0; i < 2; ++i) ASSERT_TRUE(Plug.AddModuleWithParams(params));
  EXPECT_EQ(Plug.Map->Modules()[1]->Caption, u"Soft");
  EXPECT_EQ(Plug.Map->Modules()[2]->Caption, u"Soft 2");
}

TEST_F(ModulesTest, ReportsWhyADroppedFileCannotBeLoaded) {
  const TemporaryFolder folder;
  const String file = folder.File(u"Cut.ovs");
  ASSERT_TRUE(Add("Gain"));
  dynamic_cast<TModularPlugin&>(*Plug.Map->Modules()[0]).SavePreset(file);
  // The temporary string lives until the end of the full expression, so its address is valid while
  // the message is handled.
  const auto drop = [&] { Plug.HandleMessage(PlugMessage::FileDropped, 0, AddressOf(ToUtf8(file).c_str())); };
  Plug.ModuleRequest.Place = {700, 300};
  // No Gain is installed for the scanner in this test, so the intact preset already fails, at the
  // plug-in it names. The shortened file fails later while it is being read, hence two different
  // messages and still one module.
  drop();
  EXPECT_EQ(Plug.ModuleRequest.Place, AutomaticPlace) << "the place is not kept for another plug-in";
  const std::vector<std::byte> bytes = ReadFile(file);
  ReplaceFile(file, std::span(bytes).first(40));  // cut off within a string
  drop();
  EXPECT_EQ(Plug.Map->Modules().size(), 1u);
  EXPECT_THAT(Messages, ElementsAre(testing::HasSubstr("loading the Orvane plugin \"Gain\""),
                                    testing::HasSubstr("\"Cut.ovs\" could not be loaded")));
}

TEST_F(ModulesTest, LetsTheHostControlLinkedParameters) {
  TModularPlugin* const module = Add("Gain");
  ASSERT_TRUE(module);
  // Exposed parameters take the host's parameters in order, so these two become 0 and 1.
  Expose(*module, 0);
  Expose(*module, 1);
  constexpr std::int32_t half = ParamAccess::FullScaleValue / 2;
  constexpr std::int32_t set = ParamAccess::Set | ParamAccess::FullScale;
  // A quarter of the full scale arrives as 0.25, and the result is returned as the bits of a float
  // because this parameter is one. The same scale gives 4096 / 2 = 2048 for the integer parameter.
  EXPECT_EQ(Plug.AccessParam(0, half / 2, set), std::bit_cast<std::int32_t>(0.25f));
  EXPECT_FLOAT_EQ(Gain(), 0.5f);
  EXPECT_EQ(Plug.AccessParam(1, half, set), 2048) << "an integer from 0 to 4096";
  EXPECT_EQ(Plug.AccessParam(1, 0, ParamAccess::Get), 2048);
  EXPECT_EQ(ItemName(1, 1, 1024), "1024");
  EXPECT_EQ(Plug.HandleMessage(PlugMessage::ParamInfo, 0, 0), ParamInfoFlag::Float);
  // Index 2 has no link and 99 is far outside, and both give an empty name.
  EXPECT_EQ(ItemName(0, 2), "");
  EXPECT_EQ(ItemName(4, 99), "");

  // The plug-in's latency reaches the host.
  Render(64);
  Render(64);
  // The second parameter of Gain is its delay in frames, so the 2048 set above is also the latency
  // reported to the host.
  EXPECT_EQ(Host.Calls("HandleMessage 7 30 ").back(), "HandleMessage 7 30 0 2048");

  Plug.DeleteModule(0, true, true);
  EXPECT_EQ(ItemName(0, 0), "");
  EXPECT_EQ(Plug.AccessParam(0, half, set), std::bit_cast<std::int32_t>(0.5f)) << "not linked any more";
}

TEST_F(ModulesTest, EditsWithoutClicks) {
  const TemporaryFolder folder;
  const String preset = folder.File(u"quiet.ovs");
  TModularPlugin* module = Add("Gain");
  module->SetParamValue(0, 0, 0.1f);
  module->SavePreset(preset);
  module->SetParamValue(0, 0, 0.5f);
  TModularIO *const in = Plug.Map->FromNode->ActiveOutputs[0], *const out = Plug.Map->ToNode->ActiveInputs[0];
  const std::pair<const char*, std::function<void()>> edits[] = {
      {"load a preset", [&] { module->LoadPreset(preset); }},
      {"add a connection", [&] { in->ConnectTo(out); }},
      {"delay it", [&] { module->SetOwnLatency(40), Plug.Map->ApplyChanges(); }},
      {"insert a module", [&] { module = Add("Gain"); }},
      {"remove a connection", [&] { module->AllOutputs[0]->Disconnect(out); }},
      {"remove a module", [&] { Plug.DeleteModule(0, true, true); }},
  };
  constexpr int frames = 64;
  // 0.03 * 44100 / (2 * pi) is about 210.
  constexpr double step = 0.03;  // phase per frame, for 210 Hz
  double phase = 0;
  float last[2] = {};
  const auto largestBend = [&](int blocks) {
    float largest = 0;
    for (int block = 0; block < blocks; ++block) {
      std::array<float, 2 * frames> sound;
      for (std::size_t i = 0; i < sound.size(); i += 2, phase += step) {
        sound[i] = sound[i + 1] = 0.5f * static_cast<float>(std::sin(phase));
      }
      Plug.RenderEffect(sound.data(), sound.data(), frames);
      for (std::size_t i = 0; i < sound.size(); i += 2) {
        // The second difference of the left channel shows how sharply the curve bends. For the
        // input it is at most 0.5 * 0.03 * 0.03 = 0.00045, whereas a jump by 0.1 gives about 0.1.
        // The last two samples are kept across calls, so a jump between two blocks or at an edit
        // is noticed too.
        largest = std::max(largest, std::abs(sound[i] - 2 * last[1] + last[0]));
        last[0] = std::exchange(last[1], sound[i]);
      }
    }
    return largest;
  };
  // Not checked, because the history starts with zeros and the first connections fade in.
  largestBend(4);
  for (const auto& [name, edit] : edits) {
    // Runs after the four blocks of the previous edit, so it also checks that the fade of that
    // edit has ended by then.
    EXPECT_LT(largestBend(4), 0.002f) << "before: " << name;
    edit();
    // The limit is higher than at rest because a fade bends the curve, but an abrupt change of the
    // level would still exceed it.
    EXPECT_LT(largestBend(4), 0.04f) << name;
  }
}

TEST_F(ModulesTest, AppliesANewLatencyBeforeTheNextBlock) {
  TModularPlugin* const module = Add("Gain");
  ASSERT_TRUE(module);
  Expose(*module, 1);
  // A direct path beside the effect, which must be delayed by as much as the effect for the two to
  // add up.
  ASSERT_TRUE(Plug.Map->FromNode->AllOutputs[0]->ConnectTo(Plug.Map->ToNode->AllInputs[0].get()));
  Render(64);
  Host.Forget();
  // Sets the delay to 8 of 4096 steps, which is 8 frames. The host must be told at once, without a
  // block in between.
  Plug.AccessParam(0, 8 * (ParamAccess::FullScaleValue / 4096), ParamAccess::Set | ParamAccess::FullScale);
  EXPECT_THAT(Host.Calls("HandleMessage 7 30 "), ElementsAre("HandleMessage 7 30 0 8"));
  Plug.HandleMessage(PlugMessage::Reset, 0, 0);
  const auto [source, destination] = Render(64);
  // Samples are interleaved, so this is the left one of frame 7. With 8 frames of latency it is
  // still silent, and frame 8 brings the first input sample from both paths at once.
  EXPECT_EQ(destination[2 * 7], 0);
  EXPECT_EQ(destination[2 * 8], 2 * source[0]) << "both paths are aligned";
}

TEST_F(ModulesTest, RemovesAllLinksToADeletedModule) {
  TModularPlugin* const module = Add("Gain");
  ASSERT_TRUE(module);
  Expose(*module, 0);
  std::string saved = Save();
  const std::uint64_t port = module->FindParamPort(true, 0)->ID;
  // The end chunk has to stay last, so the extra link goes in front of it. It ties the port to
  // host parameter 5 as well, while the saved link to parameter 0 remains.
  saved.insert(saved.size() - state::End().size(),
               state::Chunk(StateChunk::ParamLink, state::Numbers(port, 5) + state::Zeros(20)));
  Load(saved);
  EXPECT_EQ(ItemName(0, 0), "Gain - 1. Gain");
  EXPECT_EQ(ItemName(0, 5), "Gain - 1. Gain");
  Plug.DeleteModule(0, true, true);
  EXPECT_EQ(ItemName(0, 0), "");
  EXPECT_EQ(ItemName(0, 5), "");
}

TEST_F(ModulesTest, SoundsTheSameInCallsOfAnyLength) {
  TModularPlugin* const first = Add("Gain");
  TModularPlugin* const second = Add("Gain");
  ASSERT_TRUE(first && second);
  // 0.025 * 4096 = 102.4, which is cut to 102.
  second->SetParamValue(1, 0, 0.025f);  // delays by 102 frames
  ASSERT_TRUE(first->AllOutputs[0]->ConnectTo(Plug.Map->ToNode->AllInputs[0].get()));
  constexpr int frames = 3000;
  std::vector<float> source(2 * frames);
  // A rising ramp makes every sample different, so a lost, repeated or shifted frame changes the
  // result.
  std::iota(source.begin(), source.end(), 1.0f);
  const auto render = [&](const std::vector<int>& pieces) {
    std::vector<float> output(source.size());
    // Renders 3000 silent frames, more than the 102 of the delay, so each run starts from the same
    // silence. In the first run the new connections also finish their fades here.
    Plug.RenderEffect(output.data(), output.data(), frames);  // flushes the audio of earlier calls
    int done = 0;
    for (std::size_t i = 0; done < frames; ++i) {
      // The list of lengths repeats until all frames are done, and the last piece is shortened to
      // fit. A length of 0 makes no progress but must be harmless, and the other lengths in its
      // list keep the loop going.
      const int piece = std::min(pieces[i % pieces.size()], frames - done);
      Plug.RenderEffect(source.data() + 2 * done, output.data() + 2 * done, piece);
      done += piece;
    }
    return output;
  };
  const std::vector<float> whole = render({frames});
  EXPECT_EQ(whole[2 * 101], 0);
  // The ramp starts with 1, and it arrives from both paths after 102 frames.
  EXPECT_EQ(whole[2 * 102], 2) << "both paths are aligned";
  for (const auto& pieces : {std::vector<int>{1}, {0, 1, 31, 33}, {1023, 1025}}) EXPECT_EQ(render(pieces), whole);
}

TEST_F(ModulesTest, PlaysVoicesAtTheHostUntilTheyAreReleased) {
  TModularPlugin* const tone = Add("Tone", PluginKind::NativeGenerator);
  ASSERT_TRUE(tone);
  tone->SetParamValue(2, 0, 1);  // repeats its notes at its voice output
  ASSERT_TRUE(tone->AllOutputs.back()->ConnectTo(Plug.EnableHostEventPort(true, 3)));
  const auto play = [this](std::uint8_t status, std::uint8_t key, std::uint8_t velocity) {
    const TMidiMessage note{status, key, velocity, 0};
    Plug.ReceiveMIDI(&note);
    Render(64);
  };
  const auto sent = [](std::uint8_t status, std::uint8_t key, std::uint8_t velocity) {
    return "SendMIDIOut 7 " + std::to_string(std::bit_cast<std::uint32_t>(TMidiMessage{status, key, velocity, 3}));
  };
  play(0x92, 60, 100);
  play(0x92, 64, 90);
  play(0x82, 60, 40);
  // Channel and release velocity pass through unchanged, and only the port becomes 3, that of the
  // connected output.
  EXPECT_THAT(Host.Calls("SendMIDIOut"), ElementsAre(sent(0x92, 60, 100), sent(0x92, 64, 90), sent(0x82, 60, 40)));
  Host.Forget();
  Load(Save());
  // Key 60 was already released, so only 64 gets a note-off. It has velocity 0 because no player
  // released it.
  EXPECT_THAT(Host.Calls("SendMIDIOut"), ElementsAre(sent(0x82, 64, 0))) << "its module was deleted";
  play(0x92, 62, 80);
  Plug.DeleteModule(0, true, true);
  EXPECT_THAT(Host.Calls("SendMIDIOut"), ElementsAre(sent(0x82, 64, 0), sent(0x92, 62, 80), sent(0x82, 62, 0)));
}

TEST_F(ModulesTest, PassesTempoChangesToPlugins) {
  TModularPlugin* const module = Add("Gain");
  ASSERT_TRUE(module);
  Plug.HandleHostEvent(HostEvent::Tempo, std::bit_cast<std::int32_t>(90.0f), 0);
  EXPECT_EQ(module->ChannelSample.ProjectTempo, 90);

  UseBuiltWrapper();
  const std::string path = TestPluginsDir() + "/Vst2Probe.so";
  Vst2Probe& probe = *Entry<GetVst2Probe>(LoadLibrary(ToUtf16(path)), "GetProbe")();
  float tempo = 90;
  // Changes the tempo while the plug-in is still loading, by one beat per minute each time. A
  // module that had read the tempo before loading, and missed this event, would report the old
  // value.
  probe.OnLoad = [&] { Plug.HandleHostEvent(HostEvent::Tempo, std::bit_cast<std::int32_t>(++tempo), 0); };
  // The callback refers to a local variable, and the probe outlives the test. The guard removes it
  // even if an assertion leaves the test early.
  const AtExit forget([&] { probe.OnLoad = nullptr; });
  const auto tempoOfProbe = [&] {
    vst2::VstTimeInfo time{};
    // Asks as the plug-in would, through the callback it was given by its host.
    probe.Host(probe.Effect, vst2::audioMasterGetTime, 0, vst2::kVstTempoValid, &time, 0);
    return time.tempo;
  };
  TModularPlugin* const wrapped = AddFile("Probe", path, PluginKind::Vst2Effect);
  ASSERT_TRUE(wrapped);
  EXPECT_EQ(tempoOfProbe(), tempo);
  TWrapRequest request{PluginKind::Vst2Effect, "Probe", path.c_str(), nullptr};
  EXPECT_EQ(wrapped->NativeDispatch(PlugMessage::CreateModule, 0, AddressOf(&request)), 0);
  EXPECT_EQ(tempoOfProbe(), tempo) << "also if a preset replaces the plug-in in its module";
}

/// The host may wait for its audio thread, which may wait for a worker. A request from a worker would then deadlock.
TEST_F(ModulesTest, RequestsTheSongPositionBeforeWorkersStart) {
  UseBuiltWrapper();
  const std::string path = TestPluginsDir() + "/Vst2Probe.so";
  Vst2Probe& probe = *Entry<GetVst2Probe>(LoadLibrary(ToUtf16(path)), "GetProbe")();
  Plug.HandleMessage(PlugMessage::Playing, 0, 1);
  // Two plug-ins side by side, so that there can be work for more than one thread.
  ASSERT_TRUE(AddFile("Probe", path, PluginKind::Vst2Effect) && AddFile("Probe", path, PluginKind::Vst2Effect));
  probe.LongestBlock = 0;
  Host.WindowRequest = [&](std::int64_t request, std::int64_t, std::int64_t) -> std::optional<std::int64_t> {
    if (request == HostRequest::HostTime) {
      // The value is cleared before each render, so 0 shows that no probe has processed a block
      // yet when the host is asked.
      EXPECT_EQ(probe.LongestBlock, 0);
    }
    return {};
  };
  const auto positionAfter = [&](int songPosition) {
    Host.Position = songPosition;
    probe.LongestBlock = 0;
    Render(64);
    vst2::VstTimeInfo time{};
    probe.Host(probe.Effect, vst2::audioMasterGetTime, 0, 0, &time, 0);
    return time.samplePos;
  };
  EXPECT_EQ(positionAfter(44100), 44100) << "the plug-in is new";
  const auto switchOffAndOn = [this](int frames) {
    Plug.HandleMessage(PlugMessage::Active, 0, 0);
    Render(frames);
    Plug.HandleMessage(PlugMessage::Active, 0, 1);
  };
  switchOffAndOn(64);
  // The position moved on in the host while only 64 frames were rendered in the off state, and the
  // new value is taken over.
  EXPECT_EQ(positionAfter(88200), 88200) << "the song has continued after the host had faded Meshlo out";
  switchOffAndOn(44100);
  // The host's 0 is not taken over here. The count goes on from 88200, by the 64 frames of the
  // last check and the 44100 frames rendered while switched off, which gives 132364.
  EXPECT_EQ(positionAfter(0), 88200 + 64 + 44100) << "the host also renders while Meshlo is off";
}

TEST_F(ModulesTest, PassesThePitchOfTheChannelToNewPlugins) {
  UseBuiltWrapper();
  const std::string path = TestPluginsDir() + "/Vst2Probe.so";
  Vst2Probe& probe = *Entry<GetVst2Probe>(LoadLibrary(ToUtf16(path)), "GetProbe")();
  const auto pitches = [&] {
    Render(64);
    std::vector<int> positions;
    // Takes the events out of the probe, so each call reports only what has arrived since the last
    // one.
    for (const auto& event : std::exchange(probe.Events, {})) {
      // A pitch bend has 7 bits in each data byte, the low ones first, with the centre at 0x2000.
      // The expected 0x2FFF lies 4095 above it, half of the upward range.
      if (event.midiData[0] == 0xE0) positions.push_back(event.midiData[1] | event.midiData[2] << 7);
    }
    return positions;
  };
  TModularPlugin* const module = AddFile("Probe", path, PluginKind::Vst2Generator);
  ASSERT_TRUE(module);
  // A channel at its normal pitch sends nothing to a new plug-in.
  EXPECT_THAT(pitches(), IsEmpty());
  Plug.HandleHostEvent(HostEvent::Pitch, 100, 0);
  EXPECT_THAT(pitches(), ElementsAre(0x2FFF));
  TMemoryStream state;
  module->SaveRestorePluginState(state, true);
  state.SetPosition(0);
  module->SaveRestorePluginState(state, false);
  EXPECT_THAT(pitches(), ElementsAre(0x2FFF)) << "ZynAddSubFX resets the pitch when it loads a preset";
  const TemporaryFolder folder;
  module->SavePreset(folder.File(u"A.fxp"));
  EXPECT_TRUE(module->LoadPreset(folder.File(u"A.fxp")));
  EXPECT_THAT(pitches(), ElementsAre(0x2FFF));
  // Each of these can make the plug-in start afresh, so the pitch must be sent again, exactly once
  // per message.
  for (const auto& [message, value] : {std::pair(PlugMessage::SampleRate, 48000),
                                       {PlugMessage::BlockSize, 128},
                                       {PlugMessage::ProcessMode, 1},
                                       {PlugMessage::Reset, 0}}) {
    Plug.HandleMessage(message, 0, value);
    EXPECT_THAT(pitches(), ElementsAre(0x2FFF)) << message;
  }
  Load(Save());
  EXPECT_THAT(pitches(), ElementsAre(0x2FFF));
}

TEST_F(ModulesTest, NeverBlocksTheAudioThreadDuringAnEdit) {
  TModularPlugin* const module = Add("Gain");
  ASSERT_TRUE(module);
  Expose(*module, 0);
  // Held until the test ends, so the other thread can only finish if none of its three calls waits
  // for this lock.
  const std::scoped_lock edit(Plug.LinkLock());
  const auto audio = std::async(std::launch::async, [this] {
    Plug.HandleHostEvent(HostEvent::Tempo, std::bit_cast<std::int32_t>(90.0f), 0);
    Plug.AccessParam(0, ParamAccess::FullScaleValue / 4, ParamAccess::Set | ParamAccess::FullScale);
    return Gain();
  });
  ASSERT_EQ(audio.wait_for(std::chrono::seconds(60)), std::future_status::ready);
}

TEST_F(ModulesTest, EditsWhileParametersChangeInEveryBlock) {
  TModularPlugin* const modules[] = {Add("Gain"), Add("Gain")};
  for (TModularPlugin* module : modules) {
    ASSERT_TRUE(module);
    Expose(*module, 0);
  }
  Host.Log.Sink = nullptr;
  std::atomic<bool> done = false;
  std::atomic<int> blocks = 0;
  std::thread audio([&] {
    std::vector<float> buffer(2 * 64);
    while (!done) {
      // Reports parameter changes from the audio thread. It uses only the first two modules, which
      // the edits below leave in place.
      for (TModularPlugin* module : modules) module->Callback.ParamValueChanged(*module, 0, 0.5f);
      Plug.HandleHostEvent(HostEvent::Tempo, std::bit_cast<std::int32_t>(blocks % 2 ? 90.0f : 120.0f), 0);
      Plug.AccessParam(0, blocks, ParamAccess::Set | ParamAccess::FullScale);
      Plug.RenderEffect(buffer.data(), buffer.data(), 64);
      ++blocks;
      std::this_thread::sleep_for(std::chrono::microseconds(50));
    }
  });
  const int before = blocks;
  for (int i = 0; i < 1000; ++i) {  // does not end if the two threads deadlock
    ASSERT_TRUE(Add("Gain"));
    Expose(*dynamic_cast<TModularPlugin*>(Plug.Map->Modules().back().get()), 0);
    // The first two modules stay, so the one just added is at index 2, and the graph does not grow
    // over the 1000 rounds.
    Plug.DeleteModule(2, true, true);
    Plug.HandleMessage(PlugMessage::SampleRate, 0, i % 2 ? 44100 : 48000);
  }
  EXPECT_GT(blocks, before);
  done = true;
  audio.join();
}

TEST_F(ModulesTest, LoadsAndSavesWhileBlocksRun) {
  std::string states[2];
  // The graph is not cleared between the rounds, so the first state has three modules and the
  // second has six. Loading them in turn thus adds and removes modules each time.
  for (std::string& state : states) {
    for (const std::string name : {"Tone", "Gain", "Gain"}) ASSERT_TRUE(Add(name, name == "Tone" ? 3 : 2));
    // Links a parameter to the host, so that the audio thread's access reaches a link that is
    // being replaced.
    Expose(*dynamic_cast<TModularPlugin*>(Plug.Map->Modules().back().get()), 0);
    state = Save();
  }
  Host.Log.Sink = nullptr;
  std::atomic<bool> done = false;
  std::thread audio([&] {
    std::vector<float> buffer(2 * 64);
    for (int block = 0; !done; ++block) {
      const TMidiMessage note{std::uint8_t(block % 2 ? 0x80 : 0x90), 60, 100, 0};
      Plug.ReceiveMIDI(&note);
      Plug.AccessParam(0, block, ParamAccess::Set | ParamAccess::FullScale);
      Plug.RenderEffect(buffer.data(), buffer.data(), 64);
      std::this_thread::sleep_for(std::chrono::microseconds(20));
    }
  });
  for (int i = 0; i < 100; ++i) {
    Load(states[i % 2]);
    Save();
  }
  // The thread uses local variables and the graph, so it must have ended before the final
  // comparison.
  done = true;
  audio.join();
  Load(states[0]);
  // After all the concurrent edits, loading and saving must still reproduce the first state byte
  // for byte.
  EXPECT_TRUE(Save() == states[0]);
}
