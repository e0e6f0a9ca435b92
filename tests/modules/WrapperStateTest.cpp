/*
 * Saves the settings of probe plug-ins as plain states, preset files and project modules, loads
 * them again and compares values, names, indices and raw bytes. The probes are shared with the
 * tests, which use their fields to provoke crashes, refusals and changed program lists. A typical
 * test writes a state to a memory stream, rewinds it to position 0 and lets a second instance read
 * it. Results show in parameter values, but also in the hints, messages and log entries that the
 * recording owners collect. Changes to a VST 3 probe are often followed by a processed block,
 * because a block is what hands them to the plug-in.
 */
#include <locale.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <functional>
#include <future>
#include <optional>

#include "hosting/Midi.h"
#include "hosting/WrapperState.h"
#include "modules/WrapperFixture.h"
#include "platform/Files.h"
#include "runtime/ChunkStream.h"
#include "runtime/DiskName.h"
#include "runtime/MainQueue.h"
#include "settings/HostPaths.h"
#include "support/HomeFolder.h"
#include "vantic/PathManagerWrapper.h"
#include "vst/Vst3Objects.h"
#include "vst/Vst3Plugin.h"
#include "vst/VstPlugin.h"

// The settings of plug-ins in the wrapper, as projects and preset files keep them.

namespace meshlo {
namespace {

/// Returns a state of the probe, with its first parameter at 0.75.
std::vector<std::byte> SaveLoudProbe(const String& path) {
  // Hosts the probe directly with TVSTPlugin, so the result is the plug-in's own state. Tests put
  // these bytes inside a wrapper state with WriteWrapperStateData.
  TVSTPlugin probe(nullptr, MakePluginRecord(PluginKind::Vst2Effect, u"Probe", path), THostSettings());
  probe.SetParamValue(0, 0.75f, false, false);
  TMemoryStream state;
  probe.SaveRestoreState(state, true);
  return state.Take();
}

TEST_F(Wrapper, LoadsThePluginNamedInAState) {
  TPluginRecord record = MakePluginRecord(PluginKind::Vst2Effect, u"Probe", probePath_);
  record.SubPluginId = 0x41424344;  // a plug-in inside a shell
  record.Flags = PluginRecordFlag::SubPlugin;
  const auto plugin = TVanticPlugin::CreateVanticPlugin(&host_, record, THostSettings(), module_);
  ASSERT_TRUE(plugin);
  TMemoryStream state;
  plugin->SaveRestoreState(state, true);
  // Cleared so that the identifier checked below can only come from the second load.
  probe_->IdFromEntry = 0;

  TVanticPlugin reloaded(&host_, plugin->Record, THostSettings(), module_);
  // Set before the state is read, thus before the plug-in inside is known. The mode must still
  // reach it once it is loaded.
  reloaded.SetProcessMode(0x10);  // renders to a file
  state.SetPosition(0);
  reloaded.SaveRestoreState(state, false);
  EXPECT_EQ(probe_->IdFromEntry, 0x41424344);
  // Asks through the probe's own host callback, so the answer is the one that a plug-in would get.
  const auto level = probe_->Host(probe_->Effect, vst2::audioMasterGetCurrentProcessLevel, 0, 0, nullptr, 0);
  EXPECT_EQ(level, vst2::kVstProcessLevelOffline);
}

TEST_F(Wrapper, LoadsPresetFiles) {
  const TemporaryFolder folder;
  TVSTPlugin source(nullptr, MakePluginRecord(PluginKind::Vst2Effect, u"Probe", probePath_), THostSettings());
  source.SetParamValue(0, 0.75f, false, false);
  TMemoryStream preset;
  source.SaveCubasePreset(preset, true);
  // The extension is in capitals and must be recognised all the same.
  ReplaceFile(folder.File(u"Loud.FXP"), preset.Bytes());
  const auto plugin = Host(PluginKind::Vst2Effect);
  EXPECT_TRUE(plugin->LoadFile(folder.File(u"Loud.FXP"), false));
  EXPECT_EQ(plugin->GetParamValue(0), 0.75f);
  EXPECT_TRUE(host_.Hints.empty());
  for (const auto* broken : {u"Broken.fxp", u"Broken.vstpreset"}) {
    // Only the first 40 bytes are written, so each file breaks off early. Loading it must give
    // exactly one hint and leave the first parameter at 0.75.
    ReplaceFile(folder.File(broken), preset.Bytes().first(40));
    plugin->LoadFile(folder.File(broken), false);
    EXPECT_EQ(host_.Hints.size(), 1u);
    EXPECT_EQ(plugin->GetParamValue(0), 0.75f);
    host_.Hints.clear();
  }
  EXPECT_TRUE(host_.Failures.empty());
}

TEST_F(Wrapper, KeepsTheStateOfAPluginThatItCannotLoad) {
  const std::vector<std::byte> loud = SaveLoudProbe(probePath_);
  const auto known = Host(PluginKind::Vst2Effect);
  TMemoryStream lost, replaced, fromList, unknown;
  // The path names no plug-in that could be loaded, and the data is arbitrary. It has to survive
  // unread.
  WriteWrapperStateData(lost, MakePluginRecord(PluginKind::Vst2Effect, u"Lost", u"/lost.so"), false, false, u"Vendor",
                        std::as_bytes(std::span("data")));
  // The library exists, but the identifier in the state is one higher than the probe's, as if
  // another plug-in had taken over the file.
  WriteWrapperStateData(replaced, MakePluginRecord(PluginKind::Vst2Effect, u"Probe", probePath_), false, false,
                        u"Vendor", loud, {}, probe_->Effect->uniqueID + 1);
  // Here the record asks for the differing identifier as well, not only the state.
  TPluginRecord listed = MakePluginRecord(PluginKind::Vst2Effect, u"Probe", probePath_);
  listed.SubPluginId = probe_->Effect->uniqueID + 1;
  WriteWrapperStateData(fromList, listed, false, false, u"Vendor", loud, {}, listed.SubPluginId);
  // The stream holds nothing but a version number, so a reader can learn nothing from it except
  // that it must keep the bytes.
  unknown.Put(std::int32_t{12});  // a future version
  for (TMemoryStream* state : {&lost, &replaced, &fromList, &unknown}) {
    // Starts without a plug-in. Each state must cause one message, and saving must return the same
    // bytes, or the user's settings would be lost with the next save of the project.
    TVanticPlugin reloaded(&host_, known->Record, THostSettings(), module_);
    state->SetPosition(0);
    module_.Messages.clear();
    reloaded.SaveRestoreState(*state, false);
    EXPECT_EQ(module_.Messages.size(), 1u);
    TMemoryStream saved;
    reloaded.SaveRestoreState(saved, true);
    EXPECT_TRUE(std::ranges::equal(saved.Bytes(), state->Bytes()));

    const During withoutVendor(probe_->Vendor, std::string());
    state->SetPosition(0);
    // Offers the same states to an instance that already runs the probe. Two of them hold 0.75 for
    // the first parameter, so the value 0 below proves that nothing was applied to the wrong
    // plug-in.
    known->SaveRestoreState(*state, false);
    EXPECT_EQ(known->GetParamName(1), u"Param 1");  // the plug-in stays loaded
    EXPECT_EQ(known->GetParamValue(0), 0);
  }
}

/// The parameter values beside a plug-in's own state must not change the wrong parameters after an update.
TEST_F(Wrapper, RestoresOmittedSettingsOnlyIfAllParametersHaveTheSameNames) {
  probe_->Chunks = true;  // which contain no parameter values
  const auto plugin = Host(PluginKind::Vst2Effect);
  // The first row is the saved version and the second swaps two names. The third is a trap: joined
  // together, "Gain", "PanPan", " 2" gives "GainPanPan 2", exactly like the first row, so the
  // names must be compared one by one.
  const std::string names[][3] = {{"Gain", "Pan", "Pan 2"}, {"Pan", "Gain", "Pan 2"}, {"Gain", "PanPan", " 2"}};
  std::ranges::copy(names[0], probe_->ParamNames);
  plugin->SetParamValue(0, 0.75f, false, false);
  // Takes the state while the names of the first row are in place. The later rows only change what
  // the probe reports afterwards.
  plugin->UpdateState();
  for (const auto& version : names) {
    std::ranges::copy(version, probe_->ParamNames);
    TVanticPlugin updated(&host_, plugin->Record, THostSettings(), module_);
    updated.RestoreState(plugin->State());
    // `version` refers to a row of the array, so comparing addresses is true for the first row
    // alone. There 0.75 must return; in the other rows the parameter must stay at 0.
    EXPECT_EQ(updated.GetParamValue(0), &version == names ? 0.75f : 0) << version[0] << version[1];
  }
}

TEST_F(Wrapper, FindsAPluginInstalledElsewhere) {
  const HomeFolder home;
  std::filesystem::create_directories(home.Path() / ".vst/Maker");
  std::filesystem::copy(ToUtf8(probePath_), home.Path() / ".vst/Maker/Moved.so");
  TMemoryStream state;
  // The stored path differs from the copy in folder, extension and case: "moved.dll" must lead to
  // "Moved.so".
  WriteWrapperStateData(state, MakePluginRecord(PluginKind::Vst2Effect, u"Moved", u"C:\\VST\\moved.dll"), false, false,
                        u"Vendor", SaveLoudProbe(probePath_), {}, 0x50524F42);
  TVanticPlugin plugin(&host_, Host(PluginKind::Vst2Effect)->Record, THostSettings(), module_);
  state.SetPosition(0);
  plugin.SaveRestoreState(state, false);
  EXPECT_EQ(plugin.GetParamValue(0), 0.75f);
  TMemoryStream saved;
  // Saving again must store the place where the plug-in was found, not the Windows path from the
  // old state.
  plugin.SaveRestoreState(saved, true);
  saved.SetPosition(0);
  TWrapperContents contents;
  ASSERT_TRUE(ReadWrapperContents(saved, contents));
  EXPECT_EQ(GetRecordText(contents.Plugin.Path), home.File(u".vst/Maker/Moved.so"));
}

/// The plug-in lists preset files after its own programs.
TEST_F(WrappedVst3, KeepsTheChosenPresetWhenThePluginChangesItsList) {
  const HomeFolder home;
  plugin_->UpdateState();
  TModularPlugin& module = Open(*plugin_, {plugin_->State()});
  const String folder = home.File(u".vst3/presets/Maker/Probe/");
  ASSERT_TRUE(ForceDirectories(folder));
  module.SavePreset(folder + u"Quiet.vstpreset");
  // Tells the host that the list has changed. The module reacts in Idle, so the new file cannot be
  // expected in the list before that call.
  QueryInterface<vst3::IUnitHandler>(vst3Probe_->Handler)->notifyProgramListChange(0, 0);
  module.Idle();
  // Four programs have the indices 0 to 3, so the only file gets index 4.
  ASSERT_EQ(module.GetPresetCount(), 5);
  ASSERT_TRUE(module.SetCurrentPreset(4));
  const String quiet = u"VST - User/Quiet";
  EXPECT_EQ(module.PresetForProject(), (std::pair{4, quiet}));
  // Lets the plug-in report another number of program lists and gives the module a chance to read
  // them.
  const auto report = [&](int lists) {
    vst3Probe_->ProgramLists = lists;
    vst3Probe_->Handler->restartComponent(vst3::kIoChanged);
    module.Idle();
  };
  vst3Probe_->HasBanks = true;
  report(2);
  vst3Probe_->ProgramNameQueries = 0;
  // The second list adds four programs in front of the file, which moves from 4 to 8. The choice
  // has to follow the file and not the old index.
  EXPECT_EQ(module.PresetForProject(), (std::pair{8, quiet}));
  // The counter was reset just before the call, so it covers this one lookup. Asking for every
  // name on each save would take too long.
  EXPECT_LE(vst3Probe_->ProgramNameQueries, 1) << "a plug-in can have thousands of programs";
  // "Soft" sorts after "Quiet", which stays at 8. "Loud" sorts before it and pushes it to 9.
  // Saving a file must not make the module lose track of the one that is chosen.
  for (const auto& [file, index] : {std::pair{u"Soft", 8}, {u"Loud", 9}}) {
    module.SavePreset(folder + file + u".vstpreset");
    report(2);
    EXPECT_EQ(module.PresetForProject(), (std::pair{index, quiet})) << "the files are sorted by name";
  }
  // Index 8 now belongs to "Loud", so the name has to win over the stored index.
  module.RestoreCurrentPreset(8, quiet);
  EXPECT_EQ(module.GetCurrentPreset(), 9) << "the project was saved before the other file was added";

  ASSERT_TRUE(module.SetCurrentPreset(5));
  // Index 5 is a program of the second list. With one list it would fall among the files, so the
  // module must report no current preset instead of a file that nobody chose. The project keeps
  // index and name, and the choice returns with the second list.
  for (const int lists : {1, 2}) {
    report(lists);
    EXPECT_EQ(module.GetCurrentPreset(), lists == 1 ? -1 : 5) << "a file has the same index for a while";
    EXPECT_EQ(module.PresetForProject(), (std::pair{5, String(u"E")}));
  }
  // After the crash, stepping has no working plug-in to act on and must leave the stored choice as
  // it was.
  vst3Probe_->CrashInProcess = true;
  graph_.Process(std::vector<float>(64));
  module.StepPreset(1);
  EXPECT_EQ(module.PresetForProject(), (std::pair{5, String(u"E")})) << "crashed";
}

/// The two versions of a plug-in share a folder, but can have different numbers of programs.
TEST_F(WrappedVst3, FindsAPresetFileThatWasSavedWithTheVst2Version) {
  const HomeFolder home;
  TOVPathManager paths(home.File(u""));
  TPathManagerWrapper manager(paths.Interface());
  // The map holds a plain pointer to a local object, while the graph belongs to the fixture and
  // lives longer. Hence the pointer is cleared at the end of the test.
  graph_.Map.PathManager = &manager;
  const String folder = manager.GetPathByID(PathId::PluginPresets, 0) + u"Effects/Probe/";
  ASSERT_TRUE(ForceDirectories(folder));
  const String sameName = home.File(u"Probe.so");
  std::filesystem::copy(DiskName(probePath_), DiskName(sameName));
  const auto vst2 = TVanticPlugin::CreateVanticPlugin(
      &host_, MakePluginRecord(PluginKind::Vst2Effect, u"Probe", sameName), THostSettings(), module_);
  // Refreshes the state first, so that the module starts from the plug-in's current settings.
  const auto open = [&](TVanticPlugin& plugin) -> TModularPlugin& {
    plugin.UpdateState();
    return Open(plugin, {plugin.State()});
  };
  open(*vst2).SavePreset(folder + u"Two.ovs");
  TModularPlugin& module = open(*plugin_);
  module.SavePreset(folder + u"Three.ovs");
  // Both files follow the four programs of the VST 3 version, sorted by name: "Three" is 4 and
  // "Two" is 5.
  EXPECT_EQ(module.PresetForProject(), (std::pair{4, String(u"Three")}));
  module.StepPreset(1);
  // Loading "Two" switches the module to the VST 2 version. That one has only two programs, so
  // "Three" is 2 and "Two" is 3 from now on. Stepping back loads "Three", which returns to the VST
  // 3 version and its index 4.
  EXPECT_EQ(module.PresetForProject(), (std::pair{3, String(u"Two")}));
  module.StepPreset(-1);
  EXPECT_EQ(module.PresetForProject(), (std::pair{4, String(u"Three")}));

  // The two versions number their parameters differently.
  module.RefreshPotentialIOs();
  // Makes a parameter available as an input of the module. A change of version could then connect
  // it to a different parameter, so files of the other version are out of reach while it is
  // enabled.
  module.EnablePotentialIO(module.PotentialInputs.back(), true, true);
  // From 4, the step passes over "Two" at 5 and wraps around to program 0. Skipping is silent,
  // whereas choosing index 5 directly fails with a hint.
  module.StepPreset(1);
  EXPECT_EQ(module.PresetForProject(), (std::pair{0, String(u"A")})) << "skips \"Two\"";
  EXPECT_THAT(owner_.Hints, testing::IsEmpty());
  EXPECT_FALSE(module.SetCurrentPreset(5));
  EXPECT_EQ(owner_.Hints.size(), 1u);
  // Without the input, the change of version is allowed again. The next index already follows the
  // VST 2 numbering, in which "Three" is 2.
  module.EnablePotentialIO(module.PotentialInputs.back(), true, false);
  EXPECT_TRUE(module.SetCurrentPreset(5));
  EXPECT_TRUE(module.SetCurrentPreset(2));  // "Three"

  module.SetCurrentPreset(0);
  vst3Probe_->CrashInProcess = true;
  module.StepPreset(1);
  EXPECT_EQ(module.PresetForProject(), (std::pair{0, String(u"A")})) << "a crash must not load a file";
  // The input is enabled once more, so the file of the other version must be refused even though
  // the plug-in has crashed.
  module.EnablePotentialIO(module.PotentialInputs.back(), true, true);
  EXPECT_FALSE(module.SetCurrentPreset(5)) << "the project would open with the VST 2 version";
  graph_.Map.PathManager = nullptr;
}

/// Plug-ins with the same name share a folder.
TEST_F(WrappedVst3, SkipsPresetsOfAnotherPlugin) {
  const HomeFolder home;
  TOVPathManager paths(home.File(u""));
  TPathManagerWrapper manager(paths.Interface());
  graph_.Map.PathManager = &manager;
  // A copy at another path is a library of its own with its own probe. Changing the vendor or
  // identifier through `probe_` therefore leaves `other` as it was.
  const String otherPath = home.File(u"Other.so");
  std::filesystem::copy(DiskName(probePath_), DiskName(otherPath));
  const auto vst2 = Host(PluginKind::Vst2Effect),
             other = TVanticPlugin::CreateVanticPlugin(
                 &host_, MakePluginRecord(PluginKind::Vst2Effect, u"Probe", otherPath), THostSettings(), module_);
  probe_->Vendor = "Other";
  // Opened after the vendor was changed, so that the module and the file it saves next carry the
  // vendor "Other".
  TModularPlugin& module = Open(*vst2, {vst2->State()});
  const String otherFormat = home.File(u"Vst2.ovs");
  module.SavePreset(otherFormat);
  // A reference into the running probe: changing it makes the same module look like a different
  // plug-in. From here on, its identifier is one higher than that of the copy.
  std::int32_t& id = probe_->Effect->uniqueID;
  ++id;
  const String folder = manager.GetPathByID(PathId::PluginPresets, 0) + module.PresetFolder();
  ASSERT_TRUE(ForceDirectories(folder));
  Open(*other, {other->State()}).SavePreset(folder + u"B.ovs");
  // "A" is saved last and is thus the current preset. The step below goes from "A" past the
  // foreign "B" to "C"; saved the other way round, it would start at "C".
  for (const auto* own : {u"C.ovs", u"A.ovs"}) module.SavePreset(folder + own);
  module.StepPreset(1);
  EXPECT_EQ(module.PresetForProject().second, u"C");
  EXPECT_THAT(owner_.Hints, testing::IsEmpty());
  // Asking for the file by name is refused with a hint, unlike stepping, which skips it silently.
  EXPECT_FALSE(module.LoadPreset(folder + u"B.ovs"));
  EXPECT_THAT(owner_.Hints, testing::ElementsAre(u"^eThis preset is for another plugin."));
  // With an identifier of 0, the plug-ins cannot be told apart by it, so the file has to be
  // accepted.
  id = 0;
  EXPECT_TRUE(module.LoadPreset(folder + u"B.ovs")) << "the plug-in has no identifier";
  // The formats number their plug-ins differently, so it is the vendor that decides here. The file
  // says "Other", which is not the vendor of the VST 3 probe.
  EXPECT_FALSE(Open(*plugin_, {plugin_->State()}).LoadPreset(otherFormat)) << "the vendors differ";
  graph_.Map.PathManager = nullptr;
}

/// Some plug-ins list their programs only some time after they were loaded.
TEST_F(WrappedVst3, KeepsTheChosenProgramWhileThePluginDoesNotListIt) {
  plugin_->UpdateState();
  TModularPlugin& module = Open(*plugin_, {plugin_->State()});
  vst3Probe_->HasBanks = true;
  // Also runs the main queue, so that work which was put off until later is done before the
  // checks.
  const auto report = [&](int lists) {
    vst3Probe_->ProgramLists = lists;
    vst3Probe_->Handler->restartComponent(vst3::kIoChanged);
    module.Idle();
    MainQueue::RunQueued();
  };
  // No program is listed when the project restores its choice, so index 2 and the name "D" can
  // only be remembered.
  report(0);
  module.RestoreCurrentPreset(2, u"D");
  // The list appears, vanishes and appears again. The current preset is 2 or -1 accordingly, but
  // the project must get the same pair each time, or saving at the wrong moment would lose the
  // choice.
  for (const int lists : {1, 0, 1}) {
    report(lists);
    EXPECT_EQ(module.GetCurrentPreset(), lists ? 2 : -1);
    EXPECT_EQ(module.PresetForProject(), (std::pair{2, String(u"D")}));
  }
}

TEST_F(WrappedVst3, RejectsPresetsOfVst2Plugins) {
  const TemporaryFolder folder;
  // A VST 2 program file with an empty chunk. The plug-in must answer with a single hint.
  ReplaceFile(folder.File(u"Loud.fxp"), BuildChunkProgram(1, 0, 1, {}));
  plugin_->LoadFile(folder.File(u"Loud.fxp"), false);
  EXPECT_EQ(host_.Hints.size(), 1u);
}

/// Other versions of the plug-in may have other parameters, and may be installed at the same time.
TEST_F(WrappedVst3, NumbersParametersAsInTheProjectButNotAsInPresets) {
  constexpr vst3::ParamID level = Vst3Probe::Level, program = Vst3Probe::Program, bend = Vst3Probe::Bend, unknown = 99;
  const TemporaryFolder folder;
  const String copy = folder.File(u"Probe.so");
  std::filesystem::copy(DiskName(vst3Path_), DiskName(copy));
  TPluginRecord record = MakePluginRecord(PluginKind::Vst3Effect, u"Probe", vst3Path_);
  // Loads the probe once without the wrapper to learn its class, which the handmade states below
  // have to name.
  record.ClassId = TVST3Plugin(nullptr, record, THostSettings()).Record.ClassId;
  // Builds a state by hand: the number of identifiers and the identifiers themselves form the map,
  // which goes into a chunk after a version number, and that goes into a wrapper state. The
  // position of an identifier in the map is the number that the project uses for the parameter.
  const auto load = [&](const String& path, std::initializer_list<vst3::ParamID> params) {
    constexpr std::uint32_t version = 1, paramMap = 4;
    TMemoryStream map, data, state;
    map.Put(static_cast<std::uint32_t>(params.size()));
    for (const vst3::ParamID id : params) map.Put(id);
    data.Put(version);
    WriteChunk(MakeChunkStreamRef(data, ChunkText::Utf16), paramMap, map.Bytes());
    SetRecordText(record.Path, path);
    WriteWrapperStateData(state, record, false, false, {}, data.Bytes());
    state.SetPosition(0);
    EXPECT_TRUE(plugin_->SaveRestoreState(state, false));
  };
  load(vst3Path_, {level, program});
  // Level moves from 0 to 2, because no Idle has come between and the map still counts as that of
  // the project.
  load(vst3Path_, {unknown, program, level});
  for (const String& path : {vst3Path_, copy, vst3Path_}) {
    EXPECT_EQ(plugin_->GetParamName(2), u"Level");
    // Later states count as presets. Their map puts Level at 0, but it must stay at 2, even when
    // the state brings in the copy from the other path. Otherwise links in the project would
    // suddenly control other parameters.
    plugin_->Idle();
    load(path, {level, unknown, unknown + 1, program});
  }
  // A map without any parameter of the plug-in must not disturb the numbers either.
  load(vst3Path_, {unknown});
  EXPECT_EQ(plugin_->GetParamName(2), u"Level");
  vst3Probe_->Parameters = 3;
  // The probe has a third parameter by now, so the old numbers no longer fit and the new map
  // applies: Bend has the second place and gets number 1.
  load(vst3Path_, {unknown, bend});
  EXPECT_EQ(plugin_->GetParamName(1), u"Bend") << "the plug-in has replaced its parameters";

  // The copy has its own probe, so it needs its own handle. The handle is freed only after the
  // check, because unloading the library could discard the value set here.
  const LibraryHandle library = LoadLibrary(copy);
  Entry<GetVst3Probe>(library, "GetProbe")()->Parameters = 0;
  load(copy, {unknown});
  EXPECT_EQ(plugin_->ParamCount, 1) << "the other version has none of the parameters";
  FreeLibrary(library);
}

TEST_F(WrappedVst3, EndsTheNotesThatThePluginHasSentWhenAPresetIsLoaded) {
  const TemporaryFolder folder;
  plugin_->UpdateState();
  TModularPlugin& player = Open(*plugin_, {plugin_->State()});
  TModularPlugin& tone =
      *AddHostedModule(graph_.Map, owner_, {.Info = TestPluginRecord("Tone", PluginKind::NativeGenerator)});
  // The plug-in's notes drive a tone generator, so a note that was never ended can be heard in the
  // output of the graph.
  player.ListIOs(false, PortType::Event)[0]->ConnectTo(tone.VoiceInput());
  tone.AllOutputs[0]->ConnectTo(&graph_.HostOut());
  const auto isPlaying = [this] {
    constexpr int release = 20;  // blocks
    // Twenty blocks of 64 samples, 1280 in all, let a note that has ended fade out. Only the block
    // after them is examined, so any sound in it comes from a note that is still held.
    for (int i = 0; i < release; ++i) graph_.Process(std::vector<float>(64));
    const std::vector<float> sound = graph_.Process(std::vector<float>(64));
    return std::ranges::any_of(sound, [](float sample) { return sample != 0; });
  };
  vst3::Event note{};
  // No note-off is ever sent, so the tone goes on until the host ends the note itself.
  note.type = vst3::kNoteOnEvent;
  note.noteOn = {0, 60, 0, 0.5f, 0, -1};
  for (const auto* file : {u"A.ovs", u"A.vstpreset"}) {
    player.SavePreset(folder.File(file));
    vst3Probe_->Output = {note};
    EXPECT_TRUE(isPlaying());
    EXPECT_TRUE(player.LoadPreset(folder.File(file)));
    EXPECT_FALSE(isPlaying());
  }
  vst3Probe_->Output = {note};
  EXPECT_TRUE(isPlaying());
  player.SetCurrentPreset(1);
  EXPECT_FALSE(isPlaying()) << "the same if one of its own programs is selected";
}

TEST_F(Wrapper, SavesTheLastKnownStateOfACrashedPlugin) {
  // The three cases are: neither saved nor asked, saved before the crash, and asked for its state
  // after it. Only the first one has to lose the value.
  for (const auto& [wasSaved, isAsked] : {std::pair(false, false), {true, false}, {false, true}}) {
    const auto plugin = Host(PluginKind::Vst2Effect);
    plugin->SetActive(true);
    plugin->SetParamValue(0, 0.75f, false, false);
    TMemoryStream state;
    if (wasSaved) plugin->SaveRestoreState(state, true);
    std::vector<float> buffer(2 * 64);
    float* inputs[] = {buffer.data()};
    float* outputs[] = {buffer.data(), nullptr, nullptr, nullptr, nullptr};
    probe_->CrashInProcess = true;
    EXPECT_THROW(plugin->Process(inputs, outputs, 64), EForeignCode);
    probe_->CrashInProcess = false;
    if (isAsked) {
      EXPECT_TRUE(plugin->RescueState());
      EXPECT_FALSE(plugin->RescueState()) << "the first attempt may still be running";
    }
    // Drops what was saved before the crash. The bytes checked below are thus the ones that the
    // host has remembered by itself.
    state.Clear();
    plugin->SaveRestoreState(state, true);

    // The record does not tell which plug-in is inside. Only the state does.
    TVanticPlugin reloaded(&host_, plugin->Record, THostSettings(), module_);
    state.SetPosition(0);
    reloaded.SaveRestoreState(state, false);
    EXPECT_EQ(reloaded.GetParamName(1), u"Param 1");
    // In the case without any earlier state, the parameter falls back to 0, but the right plug-in
    // must still be loaded, as its parameter name shows.
    EXPECT_EQ(reloaded.GetParamValue(0), wasSaved || isAsked ? 0.75f : 0);
  }
}

/// The host may save the project before the crash is handled, and then exit.
TEST_F(WrappedVst3, SavesTheSettingsImmediatelyAfterACrash) {
  const TemporaryFolder folder;
  const auto vst2 = Host(PluginKind::Vst2Effect);
  // The plug-in crashes either while a block is processed or when it is switched off. The second
  // flag decides whether a preset is saved before the project.
  for (const auto& [inBlock, savesPreset] : {std::pair(true, true), {false, true}, {false, false}}) {
    SCOPED_TRACE(testing::Message() << inBlock << savesPreset);
    TModularPlugin& module = Open(*vst2, {vst2->State()});
    module.SetParamValue(0, 0, 0.75f);
    (inBlock ? probe_->CrashInProcess : probe_->CrashWhenActivated) = true;
    // The cast to void gives both branches the same type, as the conditional operator needs when
    // one of them returns nothing.
    inBlock ? void(graph_.Process(std::vector<float>(64))) : module.SetActive(false);
    probe_->CrashInProcess = probe_->CrashWhenActivated = false;
    for (const String& preset : {folder.File(u"Lost.fxp"), folder.File(u"Lost.ovs")}) {
      if (!savesPreset) break;
      // The attempt may throw or not. What counts is that no file is left behind that looks like a
      // good preset.
      try {
        module.SavePreset(preset);
      } catch (const EForeignCode&) {
      }
      EXPECT_FALSE(FileExistsNotDir(preset));
    }
    // Saves from within the log callback, that is, in the middle of handling the crash. This must
    // neither hang nor spoil the settings.
    owner_.OnLog = [&] { Save(module); };
    // The first round saves before the main queue has run, the second one after it. Both must
    // yield 0.75 and find the module disabled.
    for (int save = 0; save < 2; ++save) {
      EXPECT_EQ(Open(*vst2, Save(module)).GetParamValue(0), 0.75f);
      EXPECT_TRUE(module.Disabled());
      MainQueue::RunQueued();
    }
    // The callback refers to the module of this round and must not outlive it.
    owner_.OnLog = nullptr;
    // Takes the log and leaves it empty for the next case. Saving repeatedly must not report the
    // crash again.
    EXPECT_THAT(std::exchange(owner_.Log, {}), testing::ElementsAre(u"\"Probe\" crashed while processing. Disabled."));
  }
}

/// Some plug-ins change the locale of the process. If it has a decimal comma, other plug-ins misread their settings.
TEST_F(WrappedVst3, UsesAFixedLocaleOnlyForSettings) {
  const TemporaryFolder folder;
  const std::string preset = ToUtf8(folder.File(u"Level.vstpreset"));
  const TPluginRecord probe = MakePluginRecord(PluginKind::Vst3Effect, u"Probe", vst3Path_);
  // The message carries the address of the UTF-8 path, so the string has to live as long as this
  // helper.
  const auto use = [&](std::int64_t message) { plugin_->Dispatch(message, 0, AddressOf(preset.c_str())); };
  std::vector<float> buffer(2 * 64);
  float* buses[] = {buffer.data(), buffer.data(), nullptr, nullptr, nullptr, nullptr};
  const struct {
    const char* Name;
    std::function<void()> Work;
    // Only processing overrides the default: blocks run with the locale of the process.
    bool IsFixed = true;
  } cases[] = {
      {"create", [&] { AddHostedModule(graph_.Map, owner_, {.Info = probe}); }},
      {"save", [&] { plugin_->UpdateState(); }},
      {"load", [&] { plugin_->RestoreState(plugin_->State()); }},
      {"save a preset", [&] { use(PlugMessage::SavePresetFile); }},
      {"load a preset", [&] { use(PlugMessage::FileDropped); }},
      {"select a program", [&] { plugin_->SetCurrentProgram(1); }},
      {"process", [&] { plugin_->Process(buses, buses, 64); }, false},
  };
  plugin_->SetActive(true);
  // The order matters, since the file that is loaded as a preset is written by the case before it.
  for (const auto& c : cases) {
    // Stays empty if the probe is never called. An empty optional equals neither true nor false,
    // so a case that does not reach the plug-in fails instead of passing unnoticed.
    std::optional<bool> isFixed;
    // With a null argument, uselocale only reports the locale of this thread. LC_GLOBAL_LOCALE
    // means that the thread has none of its own and follows the process.
    vst3Probe_->Meanwhile = [&] { isFixed = ::uselocale(nullptr) != LC_GLOBAL_LOCALE; };
    c.Work();
    EXPECT_EQ(isFixed, c.IsFixed) << c.Name;
  }
}

TEST_F(WrappedVst3, RestoresASoundWithoutSelectingItsProgram) {
  std::vector<float> buffer(2 * 64);
  float* buses[] = {buffer.data(), buffer.data(), nullptr, nullptr, nullptr, nullptr};
  plugin_->SetActive(true);
  plugin_->SetCurrentProgram(1);
  // The program change and the edit go to the plug-in in separate blocks, so the edit to 0.75
  // certainly comes after the program.
  plugin_->Process(buses, buses, 64);
  plugin_->SetParamValue(0, 0.75f, false, false);
  plugin_->Process(buses, buses, 64);
  TMemoryStream state;
  plugin_->SaveRestoreState(state, true);

  TVanticPlugin reloaded(&host_, plugin_->Record, THostSettings(), module_);
  state.SetPosition(0);
  reloaded.SaveRestoreState(state, false);
  // Forgets whatever happened while the state was loaded. If the first block then sent the program
  // again, it would overwrite the edited level.
  vst3Probe_->Changes.clear();
  reloaded.SetActive(true);
  reloaded.Process(buses, buses, 64);
  EXPECT_THAT(vst3Probe_->Changes, testing::IsEmpty());
  EXPECT_EQ(reloaded.GetParamValue(0), 0.75f);
}

/// In each case, the sound is saved twice: by the plug-in with the changes, and by one that has restored it.
TEST_F(WrappedVst3, RestoresASoundWithOrWithoutBlocksInBetween) {
  std::vector<float> buffer(2 * 64);
  float* buses[] = {buffer.data(), buffer.data(), nullptr, nullptr, nullptr, nullptr};
  // Feeds in ones, so the first sample that comes out is the level itself. The buffer is used for
  // input and output and has to be refilled each time.
  const auto play = [&](TVanticPlugin& plugin) {
    std::ranges::fill(buffer, 1.0f);
    plugin.SetActive(true);
    plugin.Process(buses, buses, 64);
    return buffer[0];
  };
  // Creates a new instance from the record and the state alone, which is what reopening a project
  // amounts to.
  const auto reopen = [this](TVanticPlugin& plugin) {
    EXPECT_TRUE(plugin.UpdateState());
    auto restored = std::make_unique<TVanticPlugin>(&host_, plugin.Record, THostSettings(), module_);
    EXPECT_TRUE(restored->RestoreState(plugin.State()));
    return restored;
  };
  vst3Probe_->ProgramLevel = 0.25;
  // Each of the four low bits is one option, so 0 to 15 covers every combination. For example, 5
  // plays a block after the program change and then edits the level, so 0.75 is expected; 2 only
  // plays the restored copy and expects 0.25, the level of the program.
  for (int options = 0; options < 16; ++options) {
    const bool playsProgram = options & 1, playsRestored = options & 2, isEdited = options & 4;
    vst3Probe_->StateNeedsBlock = options & 8;
    const auto plugin = reopen(*plugin_);
    plugin->SetCurrentProgram(1);
    if (playsProgram) play(*plugin);
    if (isEdited) plugin->SetParamValue(0, 0.75f, false, false);
    const auto restored = reopen(*plugin);
    if (playsRestored) play(*restored);
    // Reopened once more before it is played, so a change that the first restored instance held
    // but did not save would be missing here.
    EXPECT_EQ(play(*reopen(*restored)), isEdited ? 0.75f : 0.25f) << options;
  }
}

TEST_F(WrappedVst3, SavesWhatABlockChangesAtTheSameTime) {
  std::vector<float> buffer(2 * 64);
  float* buses[] = {buffer.data(), buffer.data(), nullptr, nullptr, nullptr, nullptr};
  // Restores the saved state in a fresh instance and plays ones through it, which turns the saved
  // level into an audible result.
  const auto restoredLevel = [&] {
    TVanticPlugin restored(&host_, plugin_->Record, THostSettings(), module_);
    restored.RestoreState(plugin_->State());
    std::ranges::fill(buffer, 1.0f);
    restored.SetActive(true);
    restored.Process(buses, buses, 64);
    return buffer[0];
  };
  const auto play = [&] { plugin_->Process(buses, buses, 64); };
  plugin_->SetActive(true);
  plugin_->SetParamValue(0, 0.25f, false, false);
  play();
  // This state holds 0.25. The plug-in then plays on at 0.5, so the two levels can be told apart
  // after the state is restored.
  plugin_->UpdateState();
  plugin_->SetParamValue(0, 0.5f, false, false);
  play();
  vst3Probe_->StateNeedsBlock = true;
  plugin_->RestoreState(plugin_->State());
  // A block now runs inside the call that saves the state. The restored 0.25 has not been through
  // a block yet, and it must not be replaced by the earlier 0.5.
  vst3Probe_->Meanwhile = play;
  plugin_->UpdateState();
  EXPECT_EQ(restoredLevel(), 0.25f) << "the block starts while the state is saved";

  std::future<void> saving;
  plugin_->SetParamValue(0, 0.75f, false, false);
  // The reverse case: another thread saves while the block is still unfinished. The block waits
  // for it, so if saving waited for the block in turn, neither would go on. The limit of ten
  // seconds turns that into a failed check.
  vst3Probe_->Meanwhile = [&] {
    saving = std::async(std::launch::async, [&] { plugin_->UpdateState(); });
    EXPECT_EQ(saving.wait_for(std::chrono::seconds(10)), std::future_status::ready) << "the plug-in may hang";
  };
  play();
  // Waits for the other thread and passes on an exception that it may have thrown.
  saving.get();
  EXPECT_EQ(restoredLevel(), 0.75f) << "the state is saved while the block is processed";
}

/// Tests changes that no block has passed to the plug-in yet.
TEST_F(WrappedVst3, RestoresSettingsButNotControllerPositions) {
  constexpr int bend = 2;
  // A controller of -1 stands for none, and then the value 1 returns whatever the flags are. With
  // a controller, the parameter counts as a setting only if it can be automated and is not hidden.
  // In the last two cases it is a mere position, so it goes back to 0.5.
  const struct {
    std::int32_t Flags;
    int Controller;
    float Restored;
  } cases[] = {
      {vst3::kCanAutomate, -1, 1},
      {0, -1, 1},
      {vst3::kCanAutomate, vst3::kPitchBend, 1},
      {0, vst3::kPitchBend, 0.5f},
      {vst3::kCanAutomate | vst3::kIsHidden, MidiController::Sustain, 0.5f},
  };
  for (const auto& c : cases) {
    // With three parameters, the one with index 2 exists. The flags and the controller must be set
    // before the plug-in is created, so that it starts out with them.
    vst3Probe_->Parameters = 3;
    vst3Probe_->BendFlags = c.Flags;
    vst3Probe_->BendController = c.Controller;
    const auto plugin = TVanticPlugin::CreateVanticPlugin(
        &host_, MakePluginRecord(PluginKind::Vst3Effect, u"Probe", vst3Path_), THostSettings(), module_);
    plugin->SetParamValue(bend, 1, false, false);
    TMemoryStream state;
    plugin->SaveRestoreState(state, true);
    TVanticPlugin reloaded(&host_, plugin->Record, THostSettings(), module_);
    state.SetPosition(0);
    reloaded.SaveRestoreState(state, false);
    EXPECT_EQ(reloaded.GetParamValue(bend), c.Restored) << c.Flags << " " << c.Controller;
  }
}

TEST_F(WrappedVst3, SavesTheLastGoodStateWhileStateCallsFail) {
  using Fault = Vst3Probe::Fault;
  probe_->Chunks = true;
  const auto vst2 = Host(PluginKind::Vst2Effect);
  const auto save = [](TVanticPlugin& plugin) {
    TMemoryStream state;
    plugin.SaveRestoreState(state, true);
    return state.Take();
  };
  std::vector<float> buffer(2 * 64);
  float* buses[] = {buffer.data(), buffer.data(), nullptr, nullptr, nullptr, nullptr};
  const std::pair<TVanticPlugin*, Fault> cases[] = {
      {vst2.get(), Fault::Crash}, {plugin_.get(), Fault::Crash}, {plugin_.get(), Fault::Refusal}};
  for (const auto& [plugin, fault] : cases) {
    SCOPED_TRACE(plugin == vst2.get() ? 2 : 3);
    plugin->SetActive(true);
    plugin->SetParamValue(0, 0.75f, false, false);
    plugin->Process(buses, buses, 64);
    // The reference is saved while all calls work, with the level at 0.75.
    const std::vector<std::byte> good = save(*plugin);
    plugin->SetParamValue(0, 0.25f, false, false);
    probe_->CrashInChunk = true;
    vst3Probe_->GetState = fault;
    // The level is 0.25 by now, but the plug-in cannot tell its state. The last good bytes must be
    // saved unchanged rather than an empty or partial state.
    EXPECT_EQ(save(*plugin), good);
    probe_->CrashInChunk = false;
    vst3Probe_->GetState = Fault::None;
    // Once the calls work again, the newer level has to be saved, so the old bytes must not be
    // kept any longer than needed.
    EXPECT_NE(save(*plugin), good);

    probe_->CrashInSetChunk = true;
    vst3Probe_->SetState = fault;
    // Here the plug-in fails to take the state of a project. Saving the project again must return
    // exactly the one state that it was opened with.
    const auto project = Save(Open(*plugin, {ShareBytes(good)}));
    probe_->CrashInSetChunk = false;
    vst3Probe_->SetState = Fault::None;
    ASSERT_EQ(project.size(), 1u);
    EXPECT_EQ(*project[0], good);
  }
  EXPECT_TRUE(host_.Failures.empty());
}

TEST_F(WrappedVst3, KeepsRefusedAndNewerSettings) {
  // Processes a block after the change, so that the plug-in itself knows the new level when it is
  // saved.
  const auto edit = [this](TModularPlugin& module, float level) {
    module.SetParamValue(0, 0, level);
    graph_.Process(std::vector<float>(64));
  };
  TMemoryStream state;
  plugin_->SaveRestoreState(state, true);
  TModularPlugin& first = Open(*plugin_, {ShareBytes(state.Take())});
  edit(first, 0.75f);
  auto project = Save(first);
  // The probe now refuses the state with the level 0.75 that was just saved.
  vst3Probe_->RefusedLevel = 0.75;
  TModularPlugin& without = Open(*plugin_, project);
  EXPECT_FALSE(owner_.Messages.empty());
  EXPECT_EQ(Save(without), project) << "no new settings exist yet";
  // New settings exist from here on. The project keeps them beside the refused ones, hence two
  // states.
  edit(without, 0.25f);
  project = Save(without);
  EXPECT_EQ(project.size(), 2u);
  owner_.Messages.clear();
  TModularPlugin& still = Open(*plugin_, project);
  EXPECT_EQ(still.GetParamValue(0), 0.25f);
  EXPECT_THAT(owner_.Messages, testing::IsEmpty()) << "reported only once";
  EXPECT_EQ(Save(still).size(), 2u);

  vst3Probe_->RefusedLevel = -1;
  // The plug-in accepts both states again, and the user is asked which to use. Yes takes the older
  // 0.75 and No the newer 0.25, and either answer leaves one state. With no answer, the newer one
  // is used and both are kept, so the question can be asked again.
  const struct {
    std::int64_t Button;
    float Level;
    std::size_t States;
  } answers[] = {{MessageStyle::YesButton, 0.75f, 1}, {MessageStyle::NoButton, 0.25f, 1}, {0, 0.25f, 2}};
  for (const auto& [button, level, states] : answers) {
    owner_.Button = static_cast<int>(button);
    TModularPlugin& again = Open(*plugin_, project);
    EXPECT_EQ(again.GetParamValue(0), level);
    EXPECT_EQ(Save(again).size(), states);
  }
}

TEST_F(WrappedVst3, KeepsTheNewestSettingsWhenAllAreRefused) {
  std::vector<TSharedBytes> project = Save(Open(*plugin_, {plugin_->State()}));
  vst3Probe_->SetState = Vst3Probe::Refusal;
  // Each round opens the project, has its states refused, makes a new setting and saves. Levels
  // are sixteenths, which a float holds exactly, so the final comparison needs no tolerance.
  for (int day = 1; day < 10; ++day) {
    TModularPlugin& module = Open(*plugin_, project);
    module.SetParamValue(0, 0, static_cast<float>(day) / 16);
    graph_.Process(std::vector<float>(64));
    project = Save(module);
  }
  // Nine rounds still leave three states. Without a limit, the project would grow each time.
  EXPECT_EQ(project.size(), 3u);
  vst3Probe_->SetState = Vst3Probe::None;
  // Whatever was dropped on the way, the newest setting must be among those kept: 9/16 from the
  // last round.
  EXPECT_EQ(Open(*plugin_, project).GetParamValue(0), 9.0f / 16);
}

TEST_F(WrappedVst3, SavesAndSelectsNoPresetWhileStateCallsFail) {
  const TemporaryFolder folder;
  const String good = folder.File(u"Good.ovs");
  TModularPlugin& module = Open(*plugin_, {plugin_->State()});
  module.SavePreset(good);
  module.SetCurrentPreset(1);
  module.SetParamValue(0, 0, 0.25f);
  graph_.Process(std::vector<float>(64));
  vst3Probe_->SetState = Vst3Probe::Refusal;
  // The plug-in refuses the contents of the file, so program 1 must remain the current preset.
  module.LoadPreset(good);
  EXPECT_EQ(module.GetCurrentPreset(), 1);
  EXPECT_EQ(owner_.Messages.size(), 1u) << "reported only once";
  vst3Probe_->GetState = Vst3Probe::Refusal;
  module.SavePreset(folder.File(u"Lost.ovs"));

  probe_->Chunks = true;
  const auto vst2 = Host(PluginKind::Vst2Effect);
  TModularPlugin& other = Open(*vst2, {vst2->State()});
  // An empty chunk means that the plug-in has delivered no settings, so no preset file may be
  // written from it.
  probe_->Chunk.clear();
  other.SavePreset(folder.File(u"Lost.fxp"));
  probe_->CrashInProcess = true;
  graph_.Process(std::vector<float>(64));
  other.SavePreset(folder.File(u"Lost.ovs"));
  EXPECT_EQ(owner_.Messages.back(), u"This plugin crashed and is disabled");
  // Counts the entries of the folder. Only "Good.ovs" may be there, so none of the three failed
  // attempts has left a file.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.Path()), {}), 1);
}

}  // namespace
}  // namespace meshlo
