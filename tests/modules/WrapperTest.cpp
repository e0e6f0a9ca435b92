/*
 * Loads plug-ins through TVanticPlugin and compares what the hosted plug-in received with what the
 * module and the host were told. The fixtures supply both ends: probe_ and vst3Probe_ stand on the
 * plug-in side, where they record calls and switch on special behavior, while host_ and module_
 * collect hints, messages and failures. A typical case creates the plug-in, activates it, sets
 * parameters and calls Process with arrays of bus pointers, where a buffer has two floats per
 * frame. Switches that matter while a plug-in loads have to be set before it is created.
 */
#include <array>
#include <filesystem>
#include <thread>

#include "bindings/BridgeObjects.h"
#include "bindings/abi/Translator.h"
#include "modules/WrapperFixture.h"
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "support/AudioThread.h"
#include "support/HomeFolder.h"
#include "vst/Vst3Objects.h"

// Plug-ins of other formats as a module hosts them: inside the wrapper, which is a separate library.

namespace meshlo {
namespace {

TEST_F(Wrapper, HostsAPluginUnderItsOwnName) {
  const auto plugin = Host(PluginKind::Vst2Effect);
  EXPECT_TRUE(plugin->IsWrapper());
  // Name belongs to the wrapper and is the same for whatever it hosts, so the plug-in itself can
  // only be told by DisplayName.
  EXPECT_EQ(plugin->Name, u"Vantic Wrapper");
  EXPECT_EQ(plugin->DisplayName, u"Probe");
  // The folder of its presets has this name, also when a project is reopened.
  EXPECT_EQ(module_.InfoText, u"Vst2Probe");
  EXPECT_EQ(plugin->ParamCount, 3);
  EXPECT_EQ(plugin->GetParamName(1), u"Param 1");
  plugin->SetParamValue(0, 0.5f, false, false);
  EXPECT_NEAR(plugin->GetParamValue(0), 0.5f, 1e-6f);
  EXPECT_EQ(plugin->GetParamDisplayFor(0, plugin->GetParamValue(0)), u"high");
  EXPECT_EQ(plugin->GetParamDisplayFor(0, 0.25f), u"25%");  // VST 2 only has strings for current values
  // Here the plug-in reports an edit of its own, with the parameter in the index argument and the
  // new value in the float argument.
  probe_->Host(probe_->Effect, vst2::audioMasterAutomate, 0, 0, nullptr, 0.5f);
  EXPECT_THAT(host_.Params, testing::ElementsAre(testing::Pair(0, 0.5f)));

  EXPECT_EQ(plugin->ProgramCount, 2);
  EXPECT_EQ(plugin->GetProgramName(1), u"Two");
  // Program 1 has its own value for parameter 0, so the 0.5 from above must be gone after the
  // switch.
  plugin->SetCurrentProgram(1);
  EXPECT_EQ(plugin->GetParamValue(0), 0);
}

TEST_F(Wrapper, ReportsTheSongPosition) {
  const auto plugin = Host(PluginKind::Vst2Effect);
  plugin->SetActive(true);
  plugin->SetPlaying(true);
  // The position changes after SetPlaying, so a position remembered from that call would already
  // be out of date.
  module_.Real.Position = 44100;  // the song continues until the first block
  std::vector<float> buffer(2 * 441);
  float* inputs[] = {buffer.data()};
  float* outputs[] = {buffer.data(), nullptr, nullptr, nullptr, nullptr};
  plugin->PrepareFirstBlock();
  plugin->Process(inputs, outputs, 441);
  plugin->SetTempo(60);
  // The block that follows is not rendered, but the song moves on, so its 441 frames have to count
  // in the position.
  plugin->SuspendProcessing();  // as while a preset is loaded
  plugin->Process(inputs, outputs, 441);
  plugin->ResumeProcessing();
  plugin->Process(inputs, outputs, 441);
  vst2::VstTimeInfo time{};
  const auto ask = [&] {
    probe_->Host(probe_->Effect, vst2::audioMasterGetTime, 0, vst2::kVstPpqPosValid | vst2::kVstTempoValid, &time, 0);
    return time.ppqPos;
  };
  // The song starts at 44100 samples, which is second 1 or beat 2 at 120 beats per minute. The
  // first block of 0.01 s adds 0.02 beats. At tempo 60 the suspended block and the last one add
  // 0.01 each, which gives 2.04.
  EXPECT_NEAR(ask(), 2.04, 1e-9);
  EXPECT_EQ(time.tempo, 60);
  EXPECT_TRUE(time.flags & vst2::kVstTransportPlaying);
  module_.Real.Position = 22050;
  plugin->SongPositionChanged();
  // The new position is visible without another block: 22050 samples are 0.5 s, and at tempo 60
  // this is half a beat.
  EXPECT_NEAR(ask(), 0.5, 1e-9);
  constexpr std::int64_t day = 24 * 60 * 60;
  // A day has 86400 * 44100 = 3810240000 samples, more than a signed 32-bit integer holds, so the
  // position must stay 64 bits wide on its whole way. The song is stopped, so the next block does
  // not move it.
  module_.Real.Position = day * 44100;
  plugin->SetPlaying(false);
  plugin->Process(inputs, outputs, 441);
  EXPECT_NEAR(ask(), day, 1e-6);
  EXPECT_EQ(time.samplePos, day * 44100);
  plugin->SetSampleRate(88200);
  EXPECT_FALSE(plugin->Process(inputs, outputs, 441)) << "the first block does not fade in";
  ask();
  EXPECT_EQ(time.samplePos, day * 88200) << "the position in the song is the same";
}

/// Each piece is a multiple of 8 frames. All pieces have the same length if possible.
TEST_F(Wrapper, SplitsLongBlocks) {
  const auto plugin = Host(PluginKind::Vst2Effect);
  plugin->SetActive(true);
  // With parameter 0 at 1 the output of the probe equals its input, so a piece that is skipped
  // leaves zeros that the comparison below finds.
  plugin->SetParamValue(0, 1, false, false);
  // 12000 frames make three pieces of 4000. For 10000, four pieces of 2500 are no multiple of 8,
  // so it takes five of 2000. 8248 is 8 * 1031 with a prime factor, so equal pieces are
  // impossible: a third is 2749.3, rounded up to 2752, and the last piece has the remaining 2744.
  // A block of 4096 stays whole.
  for (const auto& [block, piece] : {std::pair{12000, 4000}, {10000, 2000}, {8 * 1031, 2752}, {4096, 4096}}) {
    plugin->SetBlockSize(block);
    // The reset comes after SetBlockSize, so that the maximum covers just the blocks rendered for
    // this size.
    probe_->LongestBlock = 0;
    std::vector<float> source(2 * static_cast<std::size_t>(block), 0.5f), rendered(source.size());
    float* inputs[] = {source.data()};
    float* outputs[] = {rendered.data(), nullptr, nullptr, nullptr, nullptr};
    plugin->Process(inputs, outputs, block);
    // The plug-in must be told the length of the pieces, not that of the host's block. The list of
    // calls is not cleared between rounds, but the four lengths differ, so an earlier round cannot
    // satisfy this check.
    EXPECT_THAT(probe_->Calls, testing::Contains(Vst2Call(vst2::effSetBlockSize, 0, piece)));
    EXPECT_EQ(probe_->LongestBlock, piece);
    EXPECT_EQ(rendered, source);
  }
}

TEST_F(Wrapper, ReportsWhyAPluginDoesNotLoad) {
  module_.Messages.clear();
  TVanticPlugin::CreateVanticPlugin(&host_, MakePluginRecord(PluginKind::Vst2Effect, u"Lost", u"/no/Lost.so"),
                                    THostSettings(), module_);
  // Exactly one message is expected. It has to contain both the path and the reason, because the
  // caller gets no other explanation.
  EXPECT_THAT(module_.Messages, testing::ElementsAre(testing::HasSubstr("/no/Lost.so: cannot open")));
}

TEST_F(Wrapper, ConvertsPitchToPitchBend) {
  const auto plugin = Host(PluginKind::Vst2Generator);
  plugin->SetActive(true);
  std::vector<float> buffer(2 * 64);
  float* outputs[] = {buffer.data(), nullptr, nullptr, nullptr, nullptr};
  // Three pitches are set before a single block, and each must arrive as its own event and in this
  // order, rather than just the last one.
  for (const int cents : {0, 100, -5000}) static_cast<TVanticPlugin&>(*plugin).SetMidiPitch(cents);
  plugin->Process(outputs, outputs, 64);
  std::vector<int> positions;
  for (const auto& event : probe_->Events) {
    EXPECT_EQ(event.midiData[0], 0xE0);
    // Pitch bend has 14 bits, sent as two halves of 7 bits with the lower one first: 0x2FFF
    // arrives as 0x7F and 0x5F.
    positions.push_back(event.midiData[1] | event.midiData[2] << 7);
  }
  // The center is 0x2000, and 8191 steps on either side stand for 200 cents. 100 cents are 4095.5
  // steps, cut to 4095, which gives 0x2FFF. -5000 is far out of range and is limited to 8192 -
  // 8191 = 1.
  EXPECT_THAT(positions, testing::ElementsAre(0x2000, 0x2FFF, 1));
}

TEST_F(Wrapper, DetectsALatencyReportedOnlyWhileProcessing) {
  const auto plugin = TVanticPlugin::CreateVanticPlugin(
      &host_, MakePluginRecord(PluginKind::Vst2Effect, u"ZaMaximX2", u"/usr/lib/vst/ZaMaximX2-vst.so"), THostSettings(),
      module_);
  // The test needs the plug-in to be installed at this path and stops here if it did not load.
  ASSERT_TRUE(plugin);
  // The latency is read right after creation and the test never calls Process, so it has to be
  // found out while the plug-in loads.
  EXPECT_EQ(plugin->Latency, 480);
}

TEST_F(Wrapper, DetectsLatencyChangesWithoutNotification) {
  const auto plugin = Host(PluginKind::Vst2Effect);
  plugin->SetActive(true);
  std::vector<float> buffer(2 * 64);
  float* inputs[] = {buffer.data()};
  float* outputs[] = {buffer.data(), nullptr, nullptr, nullptr, nullptr};
  // Loading and activation may have counted changes already, and they are not the subject here.
  host_.LatencyChanges = 0;
  // The field changes without a callback to the host, so the wrapper has to compare it around the
  // next block and pass the difference on once.
  probe_->Effect->initialDelay = 100;
  plugin->Process(inputs, outputs, 64);
  EXPECT_EQ(plugin->Latency, 100);
  EXPECT_EQ(host_.LatencyChanges, 1);
}

TEST_F(Wrapper, CatchesCrashesAfterAnotherWrapperWasUnloaded) {
  auto effect = Host(PluginKind::Vst2Effect);
  auto generator = Host(PluginKind::Vst2Generator);
  probe_->Chunks = true;
  // The new effect is created before the assignment destroys the old one, so three plug-ins exist
  // for a moment. Chunks was set first, so that this instance is loaded with it.
  effect = Host(PluginKind::Vst2Effect);
  generator.reset();
  // From here the probe crashes when it is asked for its data, which happens within
  // SaveRestoreState. The switch goes off again right after the call, so that later calls can show
  // whether the plug-in still works.
  probe_->CrashInChunk = true;
  TMemoryStream state;
  effect->SaveRestoreState(state, true);
  probe_->CrashInChunk = false;
  // The wrapper has handled the crash: the plug-in still works, and no lock is left behind.
  EXPECT_TRUE(host_.Failures.empty());
  // The stream has content although the plug-in failed to deliver its own data.
  EXPECT_GT(state.Size(), 0);
  // The check needs a second thread, since the thread that holds a lock may be able to enter it
  // again. A lock left behind would make the test hang at join.
  std::thread([&] {
    effect->EnterProcessLock();
    effect->LeaveProcessLock();
  }).join();
  EXPECT_EQ(effect->GetParamName(1), u"Param 1");

  // With the last of these plug-ins gone, a fault while another one renders must still arrive as
  // an exception. The environment variable is set before that plug-in is created and removed
  // afterwards, so that later tests run without the fault.
  effect.reset();
  ::setenv("MESHLO_TEST_FAULT", "render:write", 1);
  test::HostedPlugin faulty("Faulty");
  EXPECT_THROW(faulty.Render(), EForeignCode);
  ::unsetenv("MESHLO_TEST_FAULT");
}

TEST_F(Wrapper, TransposesVoicesByTheRootNote) {
  struct : TVoiceCallbackIf {
    // The pitch of a voice is in cents here: 6000 is key 60.
    TVoiceParams Params{{0, 1, 6000, {}}, {0, 1, 0, {}}};
    const TVoiceParams* GetParams(bool) override { return &Params; }
  } middleC;
  const auto plugin = Host(PluginKind::Vst2Generator);
  plugin->SetActive(true);
  plugin->RootNote = 48;
  // The voice gets a pointer to middleC, which is declared before the plug-in and therefore
  // outlives it.
  plugin->NoteOn({.Key = 60, .Pitch = 60, .Velocity = 100, .Source = &middleC});
  std::vector<float> buffer(2 * 64);
  float* outputs[] = {buffer.data(), nullptr, nullptr, nullptr, nullptr};
  plugin->Process(outputs, outputs, 64);
  ASSERT_EQ(probe_->Events.size(), 1u);
  // The root note is 12 keys below 60, so the note sounds 12 keys higher: 60 + (60 - 48) = 72.
  EXPECT_EQ(probe_->Events[0].midiData[1], 72);
}

TEST_F(Wrapper, ConnectsExtraBusesOnlyToTheirOwnPorts) {
  const auto plugin = Host(PluginKind::Vst2Effect);  // with two stereo inputs and outputs
  plugin->SetActive(true);
  plugin->SetParamValue(0, 1, false, false);
  std::array<std::array<float, 2 * 64>, 8> buffers{};
  buffers[0].fill(0.5f);
  buffers[1].fill(0.25f);
  float* inputs[] = {buffers[0].data(), buffers[1].data()};
  // The first pointer is the main output, the next four are the sends, and extra outputs of the
  // plug-in follow from index 5. Other tests pass null for the sends and stop there.
  float* outputs[] = {buffers[2].data(), buffers[3].data(), buffers[4].data(),
                      buffers[5].data(), buffers[6].data(), buffers[7].data()};
  plugin->Process(inputs, outputs, 64);
  EXPECT_EQ(buffers[2][0], 0.5f);
  EXPECT_EQ(buffers[6][0], 0);  // the last send
  // True stands for the next input and false for the next output. Until both are active, the
  // second bus of the plug-in has no port, and its audio must not end up in a send.
  plugin->ActivateNextBus(true);
  plugin->ActivateNextBus(false);
  plugin->Process(inputs, outputs, 64);
  EXPECT_EQ(buffers[6][0], 0);
  // The 0.25 of the second input arrives at the second output, so the two buses are not mixed with
  // the main one, which has 0.5.
  EXPECT_EQ(buffers[7][0], 0.25f);
}

TEST_F(Wrapper, ToleratesBufferOverruns) {
  probe_->OverrunsBuffers = true;
  const auto plugin = Host(PluginKind::Vst2Effect);
  // 61 frames are no multiple of 8, and the vectors below have no room beyond them. What the
  // plug-in writes past the end therefore has to land in memory of the wrapper.
  plugin->SetBlockSize(61);
  plugin->SetActive(true);
  plugin->SetParamValue(0, 1, false, false);
  std::vector<float> source(2 * 61, 0.5f), rendered(2 * 61);
  float* inputs[] = {source.data()};
  float* outputs[] = {rendered.data(), nullptr, nullptr, nullptr, nullptr};
  // A second block shows damage that the first one left behind.
  for (int block = 0; block < 2; ++block) {
    plugin->Process(inputs, outputs, 61);
    EXPECT_EQ(rendered, source);
  }
}

TEST_F(Wrapper, PassesTheMainInputToInstruments) {
  const auto plugin = Host(PluginKind::Vst2Generator);
  plugin->SetActive(true);
  plugin->SetParamValue(0, 1, false, false);
  // Input and output are separate buffers here, whereas other tests of the generator pass the same
  // pointers for both. The result can thus only come from the input.
  std::vector<float> source(2 * 64, 0.5f), rendered(2 * 64);
  float* inputs[] = {source.data()};
  float* outputs[] = {rendered.data(), nullptr, nullptr, nullptr, nullptr};
  plugin->Process(inputs, outputs, 64);
  EXPECT_EQ(rendered, source);
}

TEST_F(WrappedVst3, LoadsAnEffectAfterAnInstrumentWasUnloaded) {
  const auto load = [this](std::int32_t kind) {
    const TPluginRecord record = MakePluginRecord(kind, u"Probe", vst3Path_);
    return TVanticPlugin::CreateVanticPlugin(&host_, record, THostSettings(), module_);
  };
  // The instrument is destroyed at once, and the effect then comes from the same file. Nothing the
  // first load left behind may decide what kind of plug-in the second one gets.
  load(PluginKind::Vst3Generator).reset();
  EXPECT_TRUE(load(PluginKind::Vst3Effect));
}

TEST_F(WrappedVst3, EnablesTheSideChainWithItsInput) {
  plugin_->SetActive(true);
  std::array<std::array<float, 2 * 64>, 7> buffers{};
  buffers[0].fill(0.25f);
  buffers[1].fill(0.5f);
  float* inputs[] = {buffers[0].data(), buffers[1].data()};
  float* outputs[] = {buffers[2].data(), buffers[3].data(), buffers[4].data(), buffers[5].data(), buffers[6].data()};
  plugin_->Process(inputs, outputs, 64);
  EXPECT_EQ(buffers[2][0], 0.25f);
  // Passing the pointer of the side chain is not enough. The plug-in hears it after this call, and
  // then its output is the sum 0.25 + 0.5.
  plugin_->ActivateNextBus(true);
  plugin_->Process(inputs, outputs, 64);
  EXPECT_EQ(buffers[2][0], 0.75f);
}

TEST_F(Wrapper, LoadsTheFirstPluginOfAShell) {
  // The entry function of the library runs during loading and asks for the id of the wanted
  // plug-in, so the switch has to be set before Host. The test passes no id, so the wrapper has to
  // choose one.
  probe_->IsShell = true;
  const auto plugin = Host(PluginKind::Vst2Effect);
  EXPECT_EQ(probe_->IdFromEntry, 0x4F6E6C79);
  EXPECT_EQ(plugin->ParamCount, 3);
}

TEST_F(Wrapper, LoadsNothingFromTheCurrentFolder) {
  const HomeFolder home;
  // A working plug-in is copied, so that the refusal below can only be due to its relative path
  // and not to a missing file.
  std::filesystem::copy(ToUtf8(probePath_), home.Path() / "Own.so");
  const std::filesystem::path before = std::filesystem::current_path();
  // It is declared after home and so runs before home is destroyed, when the process must no
  // longer be in that folder.
  const AtExit back([&] { std::filesystem::current_path(before); });
  std::filesystem::current_path(home.Path());
  module_.Messages.clear();
  EXPECT_FALSE(TVanticPlugin::CreateVanticPlugin(&host_, MakePluginRecord(PluginKind::Vst2Effect, u"Own", u"./Own.so"),
                                                 THostSettings(), module_));
  EXPECT_THAT(module_.Messages, testing::ElementsAre(testing::HasSubstr("Its folder is unknown")));
}

TEST_F(Wrapper, ReportsProblemsInTheLanguageOfTheHost) {
  class Brackets final : public ITranslator {
    void Translate(const char* text, char* buffer, std::int32_t size) override {
      std::snprintf(buffer, static_cast<std::size_t>(size), "<%s>", text);
    }
  };
  // The address is handed out as a plain integer, which keeps nothing alive, so the object is
  // static and outlasts the test.
  static Brackets translator;
  module_.Real.WindowRequest = [](std::int64_t request, auto...) -> std::optional<std::int64_t> {
    // An empty result leaves other requests unanswered.
    if (request != HostRequest::Translator) return {};
    return AddressOf(static_cast<ITranslator*>(&translator));
  };
  TVanticPlugin::CreateVanticPlugin(&host_, MakePluginRecord(PluginKind::Vst2Effect, u"Own", u"Own.so"),
                                    THostSettings(), module_);
  // The inner brackets show that the reason was translated on its own, the outer ones that the
  // sentence around it was translated too.
  EXPECT_THAT(
      module_.Messages,
      testing::ElementsAre(testing::EndsWith("<\"Own\" could not be loaded. <Its folder is unknown: \"Own.so\".>>")));
}

TEST_F(Wrapper, AcceptsSettingsDuringPlayback) {
  std::unique_ptr<TVanticPlugin> plugin;
  std::array<TMemoryStream, 2> states;  // of different plug-ins
  for (int i = 0; i < 2; ++i) {
    const String path = i ? u"/usr/lib/vst3/ZamComp.vst3" : u"/usr/lib/vst/ZaMaximX2-vst.so";
    const std::int32_t kind = i ? PluginKind::Vst3Effect : PluginKind::Vst2Effect;
    // The second round replaces the first plug-in, so the VST 3 effect remains, together with one
    // state of its own and one from a plug-in of another format.
    plugin =
        TVanticPlugin::CreateVanticPlugin(&host_, MakePluginRecord(kind, u"Plug-in", path), THostSettings(), module_);
    ASSERT_TRUE(plugin);
    plugin->SaveRestoreState(states[static_cast<std::size_t>(i)], true);
  }
  plugin->SetActive(true);
  std::vector<float> buffer(2 * 512);
  float* inputs[] = {buffer.data()};
  float* outputs[] = {buffer.data(), nullptr, nullptr, nullptr, nullptr};
  // The audio thread sets the same parameter as the loop below, so changes arrive from two threads
  // at once. It is declared last and so destroyed before the buffers and the plug-in it uses.
  AudioThread audio([&] {
    plugin->SetParamValue(0, 0.5f, false, false);
    plugin->Process(inputs, outputs, 512);
  });
  for (int i = 0; i < 20; ++i) {
    // The audio thread keeps asking for 512 frames, so with a size of 64 its blocks are longer
    // than announced.
    plugin->SetBlockSize(i % 2 ? 64 : 2048);
    plugin->SetSampleRate(i % 2 ? 44100 : 48000);
    plugin->SetTempo(100 + i);
    plugin->SetTimeSignature(4, 4, i % 2 ? 96 : 48);
    plugin->SetPlaying(i % 2);
    plugin->SongPositionChanged();
    plugin->SetProcessMode(i % 2 ? 512 : 16);
    plugin->SetParamValue(0, 0.5f, false, false);
    // Rounds 0 to 3 load the foreign state, 4 to 7 the plug-in's own, and so on in turn. A foreign
    // state must do no harm during playback either.
    TMemoryStream& state = states[static_cast<std::size_t>(i / 4 % 2)];
    // Saving and every earlier load moved the position, so it goes back to the start before
    // reading.
    state.SetPosition(0);
    plugin->SaveRestoreState(state, false);
    plugin->Reset();
    plugin->Idle();
    audio.Await(1);
  }
  EXPECT_TRUE(host_.Failures.empty());
}

TEST_F(WrappedVst3, ForwardsTheNotesOfAVst3Plugin) {
  EXPECT_TRUE(plugin_->SendsMidi);
  plugin_->SetActive(true);
  vst3::Event note{};
  note.type = vst3::kNoteOnEvent;
  note.noteOn = {2, 60, 0, 0.5f, 0, -1};
  vst3Probe_->Output = {note};
  std::vector<float> buffer(2 * 64);
  float* inputs[] = {buffer.data()};
  float* outputs[] = {buffer.data(), nullptr, nullptr, nullptr, nullptr};
  plugin_->Process(inputs, outputs, 64);
  // The bytes are packed with the lowest first: 0x92 is a note-on in channel 2, 0x3C is key 60,
  // and 0x40 is the velocity, 0.5 * 127 = 63.5 rounded up to 64.
  EXPECT_THAT(host_.Midi, testing::ElementsAre(0x403C92));
}

TEST_F(WrappedVst3, HandlesVst3ChangesDuringPlayback) {
  plugin_->SetActive(true);
  std::vector<float> buffer(2 * 64);
  float* inputs[] = {buffer.data()};
  float* outputs[] = {buffer.data(), nullptr, nullptr, nullptr, nullptr};
  {
    // The inner scope ends the audio thread before plugin_ is reset below, so that no block runs
    // in a plug-in that is gone.
    AudioThread audio([&] {
      plugin_->SendMidiMessage(0x7F07B0);
      plugin_->Process(inputs, outputs, 64);
    });
    TMemoryStream state;
    plugin_->SaveRestoreState(state, true);
    for (int i = 0; i < 100; ++i) {
      // The six lowest bits are set, so a single call asks for six kinds of restart, from
      // reloading the component to new MIDI assignments.
      constexpr std::int32_t everything = 63;
      vst3Probe_->Handler->restartComponent(everything);
      vst3Probe_->Handler->performEdit(Vst3Probe::Level, 0.5);
      plugin_->Idle();
      plugin_->SetCurrentProgram(i % 4);
      plugin_->GetParamValue(0);
      state.SetPosition(0);
      plugin_->SaveRestoreState(state, false);
      audio.Await(1);
    }
  }
  EXPECT_TRUE(host_.Failures.empty());
  plugin_.reset();
  // An object that is still alive after the reset would mean that a reference was not released.
  EXPECT_EQ(vst3Probe_->LiveObjects, 0);
}

TEST_F(WrappedVst3, OffersNoPortsForParametersThatOnlyFollowMidi) {
  const auto offered = [](TModularModule& module) {
    // Changes of a module can wait in the main queue, so they have to run before the list of ports
    // is refreshed.
    MainQueue::RunQueued();
    module.RefreshPotentialIOs();
    std::vector<String> names;
    for (const TModularPotentialIO& entry : module.PotentialInputs) {
      if (entry.IOType == PortType::Param) names.push_back(entry.Name);
    }
    return names;
  };
  vst3Probe_->Parameters = 3;
  // The third parameter is assigned to pitch bend. As long as it can be automated it is offered
  // like the others. Without that flag it just follows MIDI and gets no port.
  vst3Probe_->BendFlags = vst3::kCanAutomate;
  vst3Probe_->BendController = vst3::kPitchBend;
  const auto load = [&]() -> TModularPlugin& {
    return *AddHostedModule(graph_.Map, owner_,
                            {.Info = MakePluginRecord(PluginKind::Vst3Effect, u"Probe", vst3Path_)});
  };
  TModularPlugin& old = load();
  // The probe is shared, and the next load puts another handler in its place, so the one of the
  // first module is kept here.
  vst3::IComponentHandler& hostOfOld = *vst3Probe_->Handler;
  EXPECT_THAT(offered(old), testing::ElementsAre(u"1. Level", u"2. Program", u"3. Bend"));
  // The last port is that of the bend. It has to be in use before the parameter loses its flag.
  old.EnablePotentialIO(old.PotentialInputs.back(), true, true);

  vst3Probe_->BendFlags = 0;
  EXPECT_THAT(offered(load()), testing::ElementsAre(u"1. Level", u"2. Program"));
  // The old module reads its parameters again and now finds the bend without the flag, as the new
  // module did.
  hostOfOld.restartComponent(vst3::kParamTitlesChanged);
  old.Idle();
  EXPECT_EQ(offered(old).size(), 3u) << "a port that exists stays";
}

TEST_F(WrappedVst3, ShowsPluginMenusAndRunsTheChosenItem) {
  struct Target : Vst3Object<vst3::IContextMenuTarget> {
    std::vector<int> Chosen;
    vst3::tresult executeMenuItem(std::int32_t tag) override { return Chosen.push_back(tag), vst3::kResultOk; }
  };
  const auto target = MakeVst3Object<Target>();
  {
    const PluginRef<vst3::IComponentHandler> handler(vst3Probe_->Handler);
    // PluginRef takes over a reference instead of adding one, so the borrowed handler needs this
    // addRef to balance the release at the end of the scope.
    handler->addRef();
    auto handler3 = handler.Query<vst3::IComponentHandler3>();
    const auto choose = [&](StringView caption) {
      auto* anyView = reinterpret_cast<vst3::IPlugView*>(this);
      const vst3::ParamID level = Vst3Probe::Level;
      const PluginRef<vst3::IContextMenu> menu(handler3->createContextMenu(anyView, &level));
      // The fields are the name, the tag and the flags. The ampersand marks the shortcut key and
      // is not part of the caption that is chosen later. Flag 2 in the next item disables it.
      menu->addItem({u"&Own", 9, 0}, target.get());
      menu->addItem({u"Greyed", 10, 2}, target.get());
      // The choice is prepared first, because popup returns when the menu has closed.
      Cocoa.QNPrepareMenu(StringToCFString(caption).get());
      EXPECT_EQ(menu->popup(0, 0), vst3::kResultOk);
    };
    choose(u"Own");
    choose(u"Greyed");
    choose(u"Item 1");
  }
  // The disabled item did not reach the target although it was chosen. The third choice is an item
  // of the host, so it goes to the host with the index of the parameter and the number of the
  // item.
  EXPECT_THAT(target->Chosen, testing::ElementsAre(9));
  EXPECT_THAT(host_.MenuCommands, testing::ElementsAre(testing::Pair(0, 1)));
  plugin_.reset();
  // addRef returns the new count, so it tells whether the menus and the plug-in gave back their
  // references.
  EXPECT_EQ(target->addRef(), 2u);  // one reference from the test, and the one that was just added
  target->release();
}

TEST_F(WrappedVst3, InterruptsAudioOnlyForSlowChanges) {
  plugin_->SetActive(true);
  std::vector<float> buffer(2 * 64);
  // 16 pointers to one buffer give valid memory to whatever bus the plug-in turns on.
  std::vector<float*> buses(16, buffer.data());
  // Process returns whether the sound is interrupted at this block. The answer holds for one
  // block: the next one is false again unless something else changed.
  const auto jumps = [&] { return plugin_->Process(buses.data(), buses.data(), 64); };
  EXPECT_FALSE(jumps()) << "the first block does not fade in";
  plugin_->ActivateNextBus(true);
  EXPECT_TRUE(jumps()) << "the side chain was switched on";
  EXPECT_FALSE(jumps());
  plugin_->ActivateNextBus(true);
  EXPECT_FALSE(jumps()) << "the plug-in has no such bus";
  plugin_->SetCurrentProgram(1);
  EXPECT_TRUE(jumps());
  plugin_->Reset();
  EXPECT_FALSE(jumps());
}

TEST_F(WrappedVst3, SelectsProgramsImmediately) {
  // The probe has four programs, spread over the range from 0 to 1 of a parameter: program 2 is 2
  // / 3.
  const auto program = [](int number) { return testing::Pair(Vst3Probe::Program, number / 3.0); };
  std::size_t earlier = 0;
  // The first call merely installs the inner function, which then records how many changes the
  // plug-in had received by that time.
  vst3Probe_->Meanwhile = [&] { vst3Probe_->Meanwhile = [&] { earlier = vst3Probe_->Changes.size(); }; };
  plugin_->SetParamValue(0, 0.5f, false, false);
  // The test never calls Process, so this call has to deliver the waiting change of the level and
  // then the program by itself.
  plugin_->SetCurrentProgram(2);
  EXPECT_EQ(earlier, 1u) << "the program has a block of its own";
  EXPECT_THAT(vst3Probe_->Changes, testing::ElementsAre(testing::Pair(Vst3Probe::Level, 0.5), program(2)));
  vst3Probe_->Changes.clear();
  plugin_->SetCurrentProgram(2);
  // Program 2 is already selected, and a plug-in may ignore a value that does not change. The
  // wrapper therefore goes to program 1 first and then back to 2.
  EXPECT_THAT(vst3Probe_->Changes, testing::ElementsAre(program(1), program(2))) << "a change from a neighbor";
}

TEST_F(WrappedVst3, ReadsTheTextOfAnOlderValue) {
  plugin_->SetParamValue(0, 0.25f, false, false);
  EXPECT_EQ(plugin_->GetParamDisplayFor(0, 0.25f), u"-");
  vst3Probe_->Handler->performEdit(Vst3Probe::Level, 0.75);
  // The plug-in has moved to 0.75 meanwhile, but the text must belong to the value that was asked
  // for. Unlike VST 2, where such a value is shown as a percentage, VST 3 can format values other
  // than the current one.
  EXPECT_EQ(plugin_->GetParamDisplayFor(0, 0.25f), u"-");
  EXPECT_EQ(plugin_->GetParamDisplayFor(0, 0.75f), u"+");
}

TEST_F(WrappedVst3, LeavesFilesThatItCannotLoadToTheWindowOfThePlugin) {
  const auto vst2 = Host(PluginKind::Vst2Effect);
  TPluginFormCallbackIntf& newer = Open(*plugin_, {plugin_->State()}).FormCallback();
  TPluginFormCallbackIntf& older = Open(*vst2, {vst2->State()}).FormCallback();
  for (const StringView file : {u"a.ovs", u"a.vstpreset"}) EXPECT_TRUE(newer.AcceptsFile(file)) << ToUtf8(file);
  for (const StringView file : {u"a.fxp", u"a.fxb", u"a.wav"}) EXPECT_FALSE(newer.AcceptsFile(file)) << ToUtf8(file);
  // The wrapper accepts preset files of both formats for a VST 2 plug-in, whereas it refuses the
  // VST 2 files for a VST 3 plug-in.
  EXPECT_TRUE(older.AcceptsFile(u"a.fxp") && older.AcceptsFile(u"a.vstpreset"));
}

TEST_F(Wrapper, HostsPluginsOfFormatsListedByTheHost) {
  const TemporaryFolder folder;
  const std::filesystem::path formats = folder.Path() / "System/Plugin Formats";
  std::filesystem::create_directories(formats);
  std::filesystem::copy(TestPluginFile("Generic"), formats);
  // The length of 26 covers two lines of 13 characters, counting the line break, and leaves out
  // the terminating zero. The first line names a library that does not exist and must not prevent
  // the second from being found.
  ReplaceFile((formats / "formats.txt").u16string(), std::as_bytes(std::span("Missing=None\nLevel=Generic", 26)));
  module_.HostFolder = folder.Path().u16string() + u"/";
  auto plugin = TVanticPlugin::CreateVanticPlugin(
      &host_, MakePluginRecord(PluginKind::AudioUnitEffect, u"Level", u"/plugins/level"), THostSettings(), module_);
  ASSERT_TRUE(plugin);
  EXPECT_EQ(plugin->DisplayName, u"Level");
  plugin->SetActive(true);
  std::vector<float> buffer(2 * 64, 1.0f);
  float* inputs[] = {buffer.data()};
  float* outputs[] = {buffer.data(), nullptr, nullptr, nullptr, nullptr};
  plugin->Process(inputs, outputs, 64);
  EXPECT_EQ(buffer[0], 0.5f);
  plugin->Idle();
  EXPECT_THAT(host_.Hints, testing::ElementsAre("^.k"));

  // Loading the file again gives the library that is already in the process, so the counter is the
  // one of the plug-in above. The handle also keeps the library loaded after the reset, when the
  // counter is read once more.
  const LibraryHandle library = LoadLibrary((formats / "Generic_x64.dylib").u16string());
  const auto countPlugins = Entry<int()>(library, "CountLivePlugins");
  EXPECT_EQ(countPlugins(), 1);
  plugin.reset();
  EXPECT_EQ(countPlugins(), 0);
  FreeLibrary(library);

  // A crash silences the module even if it happens in a call that cannot report errors.
  plugin = TVanticPlugin::CreateVanticPlugin(
      &host_, MakePluginRecord(PluginKind::AudioUnitEffect, u"Level", u"/plugins/level"), THostSettings(), module_);
  plugin->SetActive(true);
  // This call makes the plug-in crash but throws nothing. The error comes out at the next Process.
  plugin->SetIOLatency(-1, 0);
  EXPECT_THROW(plugin->Process(inputs, outputs, 64), EForeignCode);
}

}  // namespace
}  // namespace meshlo
