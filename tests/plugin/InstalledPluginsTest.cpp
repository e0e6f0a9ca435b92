/*
 * Tests that run installed plug-ins inside the modular host, mostly by rendering blocks of sound
 * and checking what is heard. The fixture adds a module either as a native one or from a plug-in
 * file, sends it MIDI, and measures the loudness of the last of several blocks. The tests cover
 * notes that must end, settings that must survive saving, automatic connections, latency, and
 * edits during playback, including random ones while another thread renders.
 */
#include <algorithm>
#include <cmath>

#include "plugin/ModulesFixture.h"
#include "plugindb/PluginScanner.h"
#include "support/AudioThread.h"
#include "support/Fuzz.h"
#include "support/TemporaryFolder.h"
#include "support/Wrapper.h"

using namespace meshlo;

// Tests with installed plug-ins of other makers. These plug-ins leak memory of their own.

namespace {

// Sound buffers hold two interleaved channels, so a block of this many frames takes twice as many
// floats.
constexpr int Frames = 512;
// The first two go to AddFile as the kind under which a plug-in file is loaded. Native makes
// AddInstalled take the module by its name instead.
constexpr std::int32_t AsEffect = 0, AsGenerator = 4, Native = 3;

class InstalledPluginsTest : public ModulesTest {
 public:
  InstalledPluginsTest() {
    UseBuiltWrapper();
    const String plugins = ToUtf16(PluginsDir());
    InitPluginScanner(plugins.substr(0, plugins.rfind(u"Plugins/")), false);  // where presets look for the wrapper
  }

  TModularPlugin* AddInstalled(const std::string& name, std::int32_t kind) {
    return kind == Native ? Add(name, kind) : AddFile(name, "/usr/lib/vst/" + name + ".so", kind);
  }
  // Takes the first module each time, because the ones behind it move up.
  void RemoveAll() {
    while (!Plug.Map->Modules().empty()) Plug.DeleteModule(0, true, true);
  }
  // Disconnecting changes the list that is being walked, so the first connection is taken again
  // until none is left.
  static void RemoveConnections(TModularIO& port) {
    while (!port.Connections.empty()) port.Disconnect(port.Connections[0]->OtherEnd(&port));
  }

  void SetPlaying(bool playing) { Plug.HandleMessage(PlugMessage::Playing, 0, playing); }
  void Send(std::uint8_t status, std::uint8_t data1, std::uint8_t data2) {
    const TMidiMessage message{status, data1, data2, 0};
    Plug.ReceiveMIDI(&message);
  }
  /// Plays a note, releases its key, and returns the loudness after that.
  double PlayWithPedal(std::uint8_t pedal) {
    Send(0xB0, 64, pedal);
    Send(0x90, 57, 100);
    Loudness(4);
    Send(0x80, 57, 64);
    return Loudness(20);
  }
  /// Renders this number of blocks, and returns the loudness of the last one.
  double Loudness(int blocks) {
    const std::vector<float> silence(2 * Frames);
    std::vector<float> heard(2 * Frames);
    for (int i = 0; i < blocks; ++i) {
      Plug.RenderEffect(silence.data(), heard.data(), Frames);
      Plug.IdleTick();
    }
    double power = 0;
    for (const float value : heard) power += value * value;
    return std::sqrt(power / static_cast<double>(heard.size()));
  }
};

}  // namespace

TEST_F(InstalledPluginsTest, EndHeldNotes) {
  enum Ending { ConnectionRemoved, PlayerDeleted, PlaybackStopped };
  for (const std::string name : {"Kars-vst", "Nekobi-vst", "amsynth_vst"}) {
    for (const std::int32_t kind : {AsEffect, AsGenerator}) {
      for (const Ending ending : {ConnectionRemoved, PlayerDeleted, PlaybackStopped}) {
        SCOPED_TRACE(name + " " + std::to_string(kind) + " " + std::to_string(ending));
        SetPlaying(true);
        // Added to an empty map before the instrument, so it has index 0, which is the index
        // deleted further down.
        TModularPlugin* const player = ending == PlayerDeleted ? Add("Tone", Native) : nullptr;
        TModularPlugin* const instrument = AddInstalled(name, kind);
        ASSERT_TRUE(instrument && instrument->VoiceInput());
        if (player) {
          player->SetParamValue(2, 0, 1);  // repeats its notes at its voice output
          // Without this the instrument would also get the notes directly, and deleting the player
          // would not be what ends them.
          RemoveConnections(*instrument->VoiceInput());
          for (const auto& output : player->AllOutputs) {
            if (output->IOType == PortType::Event) output->ConnectTo(instrument->VoiceInput());
          }
        }
        // No key release follows, so silence can only come from the way the round ends.
        Send(0x90, 57, 100);
        const double held = Loudness(20);
        EXPECT_GT(held, 0.01);
        if (ending == ConnectionRemoved) RemoveConnections(*instrument->VoiceInput());
        if (ending == PlayerDeleted) Plug.DeleteModule(0, true, true);
        if (ending == PlaybackStopped) SetPlaying(false);
        // A thousandth is 60 dB below the held note, and 30 blocks leave time for the release to
        // fade.
        EXPECT_LT(Loudness(30), held / 1000);
        RemoveAll();
      }
    }
  }
}

TEST_F(InstalledPluginsTest, SustainNotesUntilThePedalIsUpOrPlaybackStops) {
  const std::pair<std::string, std::int32_t> instruments[] = {
      {"Tone", Native}, {"amsynth_vst", AsEffect}, {"amsynth_vst", AsGenerator}};
  for (const auto& [name, kind] : instruments) {
    // The three cases are pedal up, pedal up and down again, and no pedal message but a stop of
    // playback. In the second case the 0 must end the note although 127 follows before the next
    // block is rendered, so merging both into the latest value would leave the note sounding.
    for (const std::vector<std::uint8_t>& pedal : {std::vector<std::uint8_t>{0}, {0, 127}, {}}) {
      SCOPED_TRACE(name + " " + std::to_string(kind) + " " + std::to_string(pedal.size()));
      ASSERT_TRUE(AddInstalled(name, kind));
      SetPlaying(true);
      const double held = PlayWithPedal(127);
      EXPECT_GT(held, 0.01);
      for (const std::uint8_t value : pedal) Send(0xB0, 64, value);  // all in one block
      if (pedal.empty()) SetPlaying(false);
      EXPECT_LT(Loudness(30), held / 1000);
      RemoveAll();
    }
  }
}

TEST_F(InstalledPluginsTest, EndNotesThatAHalfPressedPedalHolds) {
  for (const std::int32_t kind : {AsEffect, AsGenerator}) {
    TModularPlugin* const instrument = AddInstalled("amsynth_vst", kind);  // treats every pedal value above 0 as down
    ASSERT_TRUE(instrument);
    SetPlaying(true);
    // In MIDI, values below 64 usually mean that the pedal is up, but this plug-in still holds the
    // note at 30. Releasing the pedal only from 64 upwards would therefore leave the note sounding
    // after its connection is gone.
    const double held = PlayWithPedal(30);
    EXPECT_GT(held, 0.01);
    RemoveConnections(*instrument->VoiceInput());
    EXPECT_LT(Loudness(30), held / 1000);
    RemoveAll();
  }
}

TEST_F(InstalledPluginsTest, KeepEverySettingInTheProject) {
  // The plug-in's own state lacks one parameter.
  TModularPlugin* module = AddInstalled("amsynth_vst", AsEffect);
  ASSERT_TRUE(module);
  std::vector<float> values;
  for (int i = 0; i < module->Plugin()->ParamCount; ++i) {
    // Maps 0 to 1 onto 0.2 to 0.7, so a parameter that starts at either end gets a clearly
    // different value. Without that, a lost setting could go unnoticed because the default looks
    // the same.
    module->SetParamValue(i, 0, 0.5f * module->GetParamValue(i) + 0.2f);
    values.push_back(module->GetParamValue(i));  // rounded by the plug-in
  }
  EXPECT_GT(values.size(), 30u);
  Load(Save());
  // The module is looked up again, since the values must come from the loaded project and not
  // through the pointer from before.
  module = dynamic_cast<TModularPlugin*>(Plug.Map->Modules().back().get());
  ASSERT_EQ(module->Plugin()->ParamCount, std::ssize(values));
  for (int i = 0; i < std::ssize(values); ++i) {
    EXPECT_NEAR(module->GetParamValue(i), values[static_cast<std::size_t>(i)], 1e-3f) << i;
  }
}

TEST_F(InstalledPluginsTest, KeepTheirOwnNameInDroppedPresets) {
  const TemporaryFolder folder;
  const std::string file = ToUtf8(folder.File(u"Warm.ovs"));
  TModularPlugin* module = AddInstalled("amsynth_vst", AsGenerator);
  ASSERT_TRUE(module);
  module->SetParamValue(0, 0, 0.25f);
  const float value = module->GetParamValue(0);
  module->SavePreset(ToUtf16(file));
  RemoveAll();
  Plug.HandleMessage(PlugMessage::FileDropped, 0, AddressOf(file.c_str()));
  ASSERT_EQ(Plug.Map->Modules().size(), 1u);
  module = dynamic_cast<TModularPlugin*>(Plug.Map->Modules()[0].get());
  // The caption is the name that the plug-in gives itself, neither the name of the preset file,
  // "Warm", nor that of the plug-in file, "amsynth_vst".
  EXPECT_EQ(module->Caption, u"amsynth");
  EXPECT_FLOAT_EQ(module->GetParamValue(0), value);
}

TEST_F(InstalledPluginsTest, KeepPlayingWhenAnInstrumentIsAdded) {
  const TemporaryFolder folder;
  TPluginLoadParams params;
  params.FileName = folder.File(u"Warm.ovs");
  for (const std::int32_t kind : {AsGenerator, AsEffect}) {  // the host may not know the right kind
    RemoveAll();
    TModularPlugin* const synth = AddInstalled("amsynth_vst", kind);
    ASSERT_TRUE(synth);
    synth->SavePreset(params.FileName);
    // Returns the first port of this type. There must be one, as the result is dereferenced at
    // once.
    const auto find = [](const auto& ports, PortType type) -> TModularIO* {
      return *std::ranges::find(ports, type, &TModularIO::IOType);
    };
    TModularIO* const sound = find(synth->ActiveOutputs, PortType::Audio);
    TModularIO* const notes = find(synth->ActiveInputs, PortType::Event);
    TModularIO* const midi = notes->Connections.front()->Output;
    // The new module is dropped on the sound output, on the connection from there to the output
    // node, and on the connection that brings the notes. The ports are read before the first
    // module is added, so all three places describe the original connections.
    struct {
      TModularIO *A, *B;
    } const places[] = {{sound, nullptr}, {sound, sound->Connections.front()->Input}, {midi, notes}};
    for (const auto& place : places) {
      params.ConnectPort = place.A;
      params.SecondPort = place.B;
      ASSERT_TRUE(Plug.AddModuleWithParams(params));
      // Adding another instrument must not put it into the path of the first one: after each step
      // the sound still goes straight to the output node, and the notes still come from the same
      // port. The modules of earlier steps stay in the map.
      EXPECT_EQ(sound->Connections.size(), 1u);
      EXPECT_EQ(sound->Connections.front()->Input->Module, Plug.Map->ToNode.get());
      EXPECT_EQ(notes->Connections.size(), 1u);
      EXPECT_EQ(notes->Connections.front()->Output, midi);
    }
  }
}

TEST_F(InstalledPluginsTest, LetAudioPassWhenTheyAreMissing) {
  const TemporaryFolder folder;
  TPluginLoadParams params;
  params.FileName = folder.File(u"Late.ovs");
  TModularPlugin* const probe = AddFile("Probe", TestPluginsDir() + "/Vst2Probe.so", AsEffect);
  ASSERT_TRUE(probe);
  probe->SavePreset(params.FileName);
  RemoveAll();
  std::vector<std::byte> preset = ReadFile(params.FileName);
  // The length 8 leaves out the zero at the end of the literal. Changing "Probe.so" to "Qrobe.so"
  // keeps the length of the name, so the preset can still be read while the plug-in file is no
  // longer found.
  const auto name = std::as_bytes(std::span("Probe.so", 8));
  *std::search(preset.begin(), preset.end(), name.begin(), name.end()) = std::byte('Q');
  ReplaceFile(params.FileName, preset);

  params.ConnectPort = Plug.Map->FromNode->ActiveOutputs[0];
  // The new module is placed at a direct connection from input to output, so a gain of 1 shows
  // that the sound still gets through.
  params.ConnectPort->ConnectTo(Plug.Map->ToNode->ActiveInputs[0]);
  ASSERT_TRUE(Plug.AddModuleWithParams(params));
  EXPECT_FLOAT_EQ(Gain(), 1);
}

TEST_F(InstalledPluginsTest, LoadFromTheDatabase) {
  const TemporaryFolder folder;
  TInstalledPluginList list;
  list.Folders = {folder.File(u""), PluginScanner()->HostPath()};
  std::vector<TPluginFileInfo> files;
  for (const auto& [path, kind] : {std::pair(u"/usr/lib/vst/ZamDelay-vst.so", PluginKind::Vst2Effect),
                                   std::pair(u"/usr/lib/vst3/ZamVerb.vst3", PluginKind::Vst3Effect),
                                   std::pair(u"/usr/lib/vst3/ZamTube.vst3", PluginKind::Vst3Effect)}) {
    TPluginFileInfo file;
    file.SetFileName(path);
    file.Kind = kind;
    file.BitSize = PluginBits::Bits64;
    // Verifying returns a list, and at(0) ends the test with an exception if no plug-in was
    // recognized in the file.
    files.push_back(VerifyPlugin(file).at(0));
  }
  list.AddPluginFiles(files, 0);
  // If a plug-in has files of several kinds, the file to load is found by its identifier.
  auto other = std::make_unique<TPluginFileInfo>(files[2]);
  // The copy names the same file under a different kind, so the third plug-in has two candidates,
  // and only one of them fits what the file really is.
  other->Kind = PluginKind::Vst2Effect;
  list.Plugins()[2]->AddFile(std::move(other), true);
  // The modules are loaded from the stored state files, so the list has to be written before the
  // host is pointed to the same folder.
  list.StoreAll();
  list.StoreVerifiedIDs();
  Host.DatabaseFolder = ToUtf8(list.Folders.Database);
  for (const auto& plugin : list.Plugins()) {
    TPluginLoadParams params;
    params.FileName = plugin->StateFileName;
    Plug.AddModuleWithParams(params);
    ASSERT_FALSE(Plug.Map->Modules().empty());
    const auto& module = dynamic_cast<TModularPlugin&>(*Plug.Map->Modules().back());
    EXPECT_EQ(module.Caption, plugin->Name);
    EXPECT_TRUE(module.Plugin()->DisplayName.starts_with(plugin->Name));
    EXPECT_GT(module.Plugin()->ParamCount, 2);
  }
  EXPECT_THAT(Messages, testing::IsEmpty());
}

TEST_F(InstalledPluginsTest, StayAlignedWithADirectConnectionWhenTheirLatencyChanges) {
  TModularPlugin* const limiter = AddFile("Limiter", LspPluginFile("limiter-stereo"), AsEffect);
  ASSERT_TRUE(limiter);
  // The direct connection runs beside the limiter, so the output is the sum of both paths. If they
  // are not equally late, one input spike comes out as two.
  Plug.Map->FromNode->ActiveOutputs[0]->ConnectTo(Plug.Map->ToNode->ActiveInputs[0]);
  // Looks for the parameter by its short name, and ends the test if the plug-in does not have it.
  int lookahead = 0;
  while (limiter->Plugin()->GetParamName(lookahead) != u"lk") ASSERT_LT(++lookahead, limiter->Plugin()->ParamCount);
  const auto expectOneSpike = [this](int latency) {
    // Four blocks are 2048 frames, enough for the longest delay tested, 1038. The spike is in the
    // left channel of the first frame, and only the left channel is searched below.
    std::vector<float> sound(2 * 4 * Frames);
    sound[0] = 0.25f;
    for (int i = 0; i < 4; ++i) {
      float* const block = &sound[static_cast<std::size_t>(i * 2 * Frames)];
      Plug.RenderEffect(block, block, Frames);
    }
    std::vector<int> spikes;
    for (int i = 0; i < 4 * Frames; ++i) {
      if (std::abs(sound[static_cast<std::size_t>(2 * i)]) > 0.01f) spikes.push_back(i);
    }
    EXPECT_THAT(spikes, testing::ElementsAre(latency));
    // The host must have been told the same latency as the one that is heard.
    EXPECT_EQ(Host.Calls("HandleMessage 7 30 ").back(), "HandleMessage 7 30 0 " + std::to_string(latency));
  };
  // A longer lookahead means a longer latency: 7 frames at 0.1 and 519 at 0.9.
  for (const auto& [value, latency] : {std::pair(0.1f, 7), std::pair(0.9f, 519)}) {
    limiter->SetParamValue(lookahead, 0, value);
    // The plug-in updates its latency, then the graph does, and then the connection fades to its new delay.
    Loudness(4);
    expectOneSpike(latency);
  }
  Plug.HandleMessage(PlugMessage::SampleRate, 0, 88200);
  Loudness(4);
  // The lookahead is a length of time, so the higher sample rate doubles it in frames: 2 * 519 =
  // 1038.
  expectOneSpike(1038);
}

TEST_F(InstalledPluginsTest, SoundTheSameIfTheBlockSizeIsNoPowerOfTwo) {
  // This plug-in always computes the maximum number of frames per block.
  const auto echoOf = [this](std::int32_t block) {
    RemoveAll();
    // The block size is set while the map is empty, so the plug-in starts with it.
    Plug.HandleMessage(PlugMessage::BlockSize, 0, block);
    EXPECT_TRUE(AddInstalled("ZynEcho", AsEffect));
    Plug.HandleMessage(PlugMessage::Reset, 0, 0);
    // The length of 61440 frames is a multiple of both sizes, 240 blocks of 256 or 256 blocks of
    // 240. Both results are equally long and neither ends with a partial block.
    std::vector<float> sound(2 * 256 * 240);
    sound[0] = 1;
    for (std::size_t done = 0; done < sound.size(); done += 2 * static_cast<std::size_t>(block)) {
      Plug.RenderEffect(&sound[done], &sound[done], block);
    }
    return sound;
  };
  const std::vector<float> echo = echoOf(256);
  // Makes sure that there is an echo to compare, as the single input sample alone would not give
  // more than two loud values.
  EXPECT_GT(std::ranges::count_if(echo, [](float value) { return std::abs(value) > 0.01f; }), 2);
  EXPECT_THAT(echoOf(240), testing::Pointwise(testing::FloatNear(1e-5f), echo));
}

TEST_F(InstalledPluginsTest, SoundTheSameWhileUnconnectedModulesAreAddedAndDeleted) {
  const TemporaryFolder folder;
  TPluginLoadParams late;
  late.FileName = folder.File(u"Late.ovs");
  // The added modules stay unconnected, so they must not have any influence on the sound.
  late.NoAutoConnect = true;
  TModularPlugin* const limiter = AddFile("Limiter", LspPluginFile("limiter-stereo"), AsEffect);
  ASSERT_TRUE(limiter);
  limiter->SavePreset(late.FileName);
  const auto render = [&](bool edit) {
    RemoveAll();
    Plug.HandleMessage(PlugMessage::Reset, 0, 0);
    // This one is added first and keeps index 0. The edits below delete index 1 and so never touch
    // it.
    EXPECT_TRUE(AddInstalled("ZaMaximX2-vst", AsEffect));
    std::vector<float> heard;
    for (int block = 0; block < 30; ++block) {
      std::vector<float> sound(2 * Frames);
      for (int i = 0; i < 2 * Frames; ++i) {
        // The phase counts frames across blocks, so the sine has no jumps at block borders. Both
        // channels get the same value because i / 2 is the frame.
        sound[static_cast<std::size_t>(i)] = std::sin(static_cast<float>(block * Frames + i / 2) * 0.05f);
      }
      Plug.RenderEffect(sound.data(), sound.data(), Frames);
      Plug.IdleTick();
      heard.insert(heard.end(), sound.begin(), sound.end());
      if (!edit) continue;
      Plug.AddModuleWithParams(late);
      EXPECT_GT(Plug.Map->Modules().size(), 1u);
      // Each block adds a module, and two blocks out of three delete one. After 30 blocks, 10
      // unconnected modules are left, so the sound is checked with a growing graph as well.
      if (block % 3) Plug.DeleteModule(1, true, true);
    }
    return heard;
  };
  const std::vector<float> heard = render(false);
  // Rules out that both runs are equal merely because they are silent.
  EXPECT_GT(*std::ranges::max_element(heard), 0.1f);
  // Compared without a tolerance: an edit may not change a single sample.
  EXPECT_TRUE(render(true) == heard);
}

TEST_F(InstalledPluginsTest, KeepPlayingDuringRandomEdits) {
  const std::pair<std::string, std::int32_t> plugins[] = {
      {"ZamComp-vst", AsEffect}, {"amsynth_vst", AsGenerator}, {"ZaMaximX2-vst", AsEffect}, {"Tone", Native}};
  Host.Log.Sink = nullptr;
  // Declared before the thread object and therefore destroyed after it, because the callback uses
  // this buffer.
  std::vector<float> sound(2 * Frames);
  const AudioThread audio([&] {
    // Rendering overwrites the buffer, so the input is set again for every block.
    std::ranges::fill(sound, 0.1f);
    Plug.RenderEffect(sound.data(), sound.data(), Frames);
  });
  // The seed chooses the plug-in and all edits of a round, but modules carry over from one round
  // to the next, and the moment at which the other thread renders is left to chance. At the end of
  // a round at most five modules remain, which keeps the graph small.
  FuzzFor([&](unsigned seed) {
    std::minstd_rand random(seed);
    // Returns 0 to limit - 1, so the limit must be above 0.
    const auto below = [&random](int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); };
    const auto& [name, kind] = plugins[seed % std::size(plugins)];
    ASSERT_TRUE(AddInstalled(name, kind));
    for (int i = 0; i < 10; ++i) {
      // Chosen anew for each edit, since an earlier one may have loaded the project again and
      // replaced the modules. The map is not empty here, because the round began by adding a
      // module.
      auto& module = dynamic_cast<TModularPlugin&>(*Plug.Map->Modules()[random() % Plug.Map->Modules().size()]);
      switch (below(7)) {
        case 0:
          // Only eight different keys are used, so that releases often meet a note that is
          // sounding.
          Send(below(2) ? 0x90 : 0x80, static_cast<std::uint8_t>(40 + below(8)), 100);
          break;
        case 1:
          SetPlaying(below(2));
          break;
        case 2:
          // Gives 64 to 1024, while the other thread keeps rendering 512 frames. Blocks both
          // larger and smaller than the announced size therefore occur.
          Plug.HandleMessage(PlugMessage::BlockSize, 0, 64 << below(5));
          break;
        case 3:
          Plug.HandleMessage(PlugMessage::SampleRate, 0, below(2) ? 44100 : 96000);
          break;
        case 4:
          module.SetParamValue(below(module.Plugin()->ParamCount), 0, static_cast<float>(below(100)) / 100);
          break;
        case 5:
          module.AddPortGroup(below(2));
          break;
        case 6:
          // Replaces the whole graph with its saved copy while the other thread is rendering.
          Load(Save());
          break;
      }
      Plug.IdleTick();
    }
    while (Plug.Map->Modules().size() > 5) Plug.DeleteModule(static_cast<std::size_t>(below(5)), true, true);
  });
  // None of the edits may lead to a message for the user.
  EXPECT_THAT(Messages, testing::IsEmpty());
}
