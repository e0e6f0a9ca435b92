/*
 * Saves graphs of modules, loads them again and checks that nothing was lost, also with old
 * layouts, missing plug-ins, damaged data and loads that start while a message is shown. Most
 * tests add a module, expose a parameter to the host, take the state as a byte string from Save
 * and give it, often edited, back to Load. Loading builds the modules anew, so tests fetch them
 * again from Plug.Map instead of keeping the pointer that Add returned. Where a state must survive
 * unchanged, a second Save is compared with the first.
 */
#include <map>
#include <set>

#include "bindings/DynamicLibrary.h"
#include "plugin/ModulesFixture.h"
#include "plugin/SavedState.h"
#include "plugins/Vst2Probe/Vst2Probe.h"
#include "plugins/Vst3Probe/Vst3Probe.h"
#include "support/ChunkTree.h"
#include "support/MakeSound.h"
#include "support/Paths.h"
#include "support/StateBuilder.h"
#include "support/TemporaryFolder.h"
#include "support/Wrapper.h"
#include "vantic/MakerPlugins.h"

using namespace meshlo;
using namespace meshlo::StateChunk;
using testing::ElementsAre;
using testing::IsEmpty;

// Saved projects contain these numbers.
static_assert(SampleFile == 1010 && ParamLink == 1100 && Controller == 1150 && ControllerEnd == 1151 &&
              ControllerName == 1152 && ControllerSlot == 1153 && Position == 1600 && Module == 5000 &&
              ModuleEnd == 5001 && PluginName == 5004 && PluginState == 5005 && PresetName == 5006 &&
              ModuleName == 5008 && ModulePort == 5009 && ModuleCaption == 5010 && PluginFile == 5011);

TEST_F(ModulesTest, RestoresPluginsWithTheirDataAndLinks) {
  TModularPlugin* const module = Add("Gain");
  ASSERT_TRUE(module);
  // Gain() is expected to measure twice the parameter of this plug-in, so 0.125 gives 0.25 below.
  module->SetParamValue(0, 0, 0.125f);
  const TemporaryFolder folder;
  MakeSound(folder.Path() / "tone.wav", 1, 1000);
  EXPECT_TRUE(module->LoadSampleFile(folder.File(u"tone.wav")));
  module->ChannelSample.SetSettings({.Length = 0.5, .PitchShift = 100});
  // Exposed in reverse, so that host item 0 belongs to the second parameter and item 1 to the
  // first. A load that sorted the links by parameter would fail the name checks.
  Expose(*module, 1);
  Expose(*module, 0);
  const std::string saved = Save();
  // The sample is deleted at the end of the first pass, so the second pass loads the same bytes
  // without it and has to report exactly one message.
  for (const bool missing : {false, true}) {
    Load(saved);
    if (missing) {
      EXPECT_THAT(Messages, ElementsAre("Failed to load: " + (folder.Path() / "tone.wav").string()));
    } else {
      EXPECT_THAT(Messages, IsEmpty());
    }
    ASSERT_EQ(Plug.Map->Modules().size(), 1u);
    EXPECT_FLOAT_EQ(Gain(), 0.25f);
    EXPECT_EQ(ItemName(0, 0), "Gain - 2. Latency");
    EXPECT_EQ(ItemName(0, 1), "Gain - 1. Gain");
    EXPECT_EQ(Save(), saved);
    // If the sample file is missing, the saved project stays the same.
    std::filesystem::remove(folder.Path() / "tone.wav");
  }
}

/// Converts a state to the layout of an old version, with 8-bit strings. Without `blocks`, modules and connections are
/// not enclosed in blocks.
std::string InOldLayout(std::string_view saved, std::int32_t version, bool blocks) {
  // The chunks whose data is turned from UTF-16 into 8-bit text. Others, such as PluginState, are
  // copied byte for byte.
  constexpr std::uint32_t texts[] = {SampleFile, HostPortName,  PluginName, PresetName,
                                     ModuleName, ModuleCaption, PluginFile};
  std::vector<state::ChunkTree> old;
  // Skips the 4 bytes of the version number, in place of which the requested version is written
  // below.
  for (state::ChunkTree& chunk : state::ReadChunks(std::as_bytes(std::span(saved)).subspan(4))) {
    for (state::ChunkTree& part : chunk.Parts) {
      if (std::ranges::count(texts, part.ID) == 0) continue;
      const std::string text =
          ToUtf8({reinterpret_cast<const char16_t*>(part.Data.data()), part.Data.size() / sizeof(char16_t)});
      const auto bytes = std::as_bytes(std::span(text));
      part.Data.assign(bytes.begin(), bytes.end());
    }
    // Without blocks, the parts take the place of the chunk that enclosed them, in the same order.
    // A chunk without parts is kept in both cases.
    if (blocks || chunk.Parts.empty()) {
      old.push_back(std::move(chunk));
    } else {
      std::ranges::move(chunk.Parts, std::back_inserter(old));
    }
  }
  TMemoryStream stream;
  stream.Put(version);
  state::WriteChunks(stream, old);
  return {reinterpret_cast<const char*>(stream.Bytes().data()), stream.Bytes().size()};
}

TEST_F(ModulesTest, ReadsAllVersionsOfAState) {
  for (const std::string name : {"Tone", "Gain"}) {
    TModularPlugin* const module = Add(name, name == "Tone" ? 3 : 2);
    ASSERT_TRUE(module);
    module->SetParamValue(0, 0, 0.25f);
    Expose(*module, 0);
  }
  const std::string saved = Save();
  constexpr std::size_t afterNextID = 24;  // before version 3, the default module takes an ID
  for (std::int32_t version = 0; version <= 3; ++version) {
    for (const bool blocks : {true, false}) {
      // Empties the graph first. Otherwise a load that did nothing would pass, because the modules
      // of the former pass would still be there.
      Load(state::Version() + state::End());
      Load(InOldLayout(saved, version, blocks));
      EXPECT_TRUE(Save().substr(afterNextID) == saved.substr(afterNextID)) << version << blocks;
    }
  }
}

/// In old states, ports of different types may have the same ID.
TEST_F(ModulesTest, ReadsStatesThatNumberThePortsOfEachTypeSeparately) {
  TModularPlugin* const tone = Add("Tone", PluginKind::NativeGenerator);
  ASSERT_TRUE(tone && Plug.EnableHostEventPort(true, 0)->ConnectTo(tone->AllOutputs.back().get()));
  Expose(*tone, 0);
  tone->EnablePotentialIO(tone->PotentialOutputs[1], false, true);
  // Describes the ports by name and number of connections, since pointers and IDs do not stay the
  // same over the load. Inputs come before outputs, each in their active order.
  const auto ports = [this] {
    std::vector<std::pair<String, std::size_t>> ports;
    const auto add = [&ports](const auto& list) {
      for (const TModularIO* port : list) ports.emplace_back(port->Name, port->Connections.size());
    };
    add(Plug.Map->Modules().at(0)->ActiveInputs);
    add(Plug.Map->Modules().at(0)->ActiveOutputs);
    return ports;
  };
  const auto before = ports();

  const std::string saved = Save();
  TMemoryStream stream(std::as_bytes(std::span(saved))), old;
  TSavedState state = *ReadSavedState(stream);
  std::map<std::uint64_t, std::uint64_t> ids;
  std::map<PortType, std::uint64_t> next;
  // Each type counts from 1000 on its own, so the first audio port and the first event port both
  // become 1000. The counters run on from the host ports to those of the module, which keeps IDs
  // unique within a type. The right side of an assignment is evaluated first, so `ids` is still
  // indexed by the former ID.
  const auto number = [&](auto& port) { port.ID = ids[port.ID] = 1000 + next[port.Type]++; };
  std::ranges::for_each(state.HostPorts, number);
  for (const bool isInput : {true, false}) std::ranges::for_each(state.Modules[0].Ports.Side(isInput), number);
  // Connections and links follow once all ports are numbered, because `at` throws for an ID that
  // is not yet in the map.
  for (TModularConnectionInfo& connection : state.Connections) {
    connection.InputID = ids.at(connection.InputID);
    connection.OutputID = ids.at(connection.OutputID);
  }
  for (auto& [index, port] : state.Links) port = ids.at(port);
  WriteSavedState(old, state);
  Load({reinterpret_cast<const char*>(old.Bytes().data()), old.Bytes().size()});
  EXPECT_EQ(ports(), before);
  EXPECT_EQ(ItemName(0, 0), "Tone - 1. Level");
}

TEST_F(ModulesTest, KeepsConnectionsAndLinksOfAMissingPlugin) {
  UseBuiltWrapper();
  TModularPlugin* const module = AddFile("Probe", TestPluginsDir() + "/Vst2Probe.so", 0);
  ASSERT_TRUE(module);
  EXPECT_EQ(module->PluginName(), u"Probe") << "not the name of the wrapper";
  module->SetParamValue(0, 0, 0.5f);
  Expose(*module, 1);
  ASSERT_TRUE(Plug.EnableHostEventPort(false, 0)->ConnectTo(module->VoiceInput()));
  const std::string saved = Save();
  EXPECT_THAT(Messages, IsEmpty());

  // Both file names have the same length, so the sizes stored in the state stay right after the
  // replacement.
  const auto rename = [](std::string state, const std::string& from, const std::string& to) {
    const std::size_t place = state.find(from);
    EXPECT_NE(place, std::string::npos);
    return state.replace(place, from.size(), to);
  };
  Load(rename(saved, "/Vst2Probe.so", "/Vst2Other.so"));
  EXPECT_EQ(Messages.size(), 1u);
  EXPECT_EQ(Gain(), 0);
  // This state was saved while the plug-in was missing, so the link, the value and the connection
  // have to come through the placeholder. The message count stays at 1, as this load finds the
  // file again.
  Load(rename(Save(), "/Vst2Other.so", "/Vst2Probe.so"));
  EXPECT_EQ(Messages.size(), 1u);
  EXPECT_EQ(ItemName(0, 0), "Probe - 2. Param 1");
  EXPECT_FLOAT_EQ(Gain(), 0.5f);
  EXPECT_EQ(Save(), saved);
}

TEST_F(ModulesTest, KeepsLinksToParametersThatAnOlderPluginLacks) {
  UseBuiltWrapper();
  const std::string path = TestPluginsDir() + "/Vst2Probe.so";
  // Reaches the probe inside the loaded library, so that the test can change how many parameters
  // the plug-in has.
  Vst2Probe& probe = *Entry<GetVst2Probe>(LoadLibrary(ToUtf16(path)), "GetProbe")();
  // Makes the callback with which a VST 2 plug-in tells its host that something has changed, and
  // leaves two idle ticks for the response.
  const auto reportParams = [&] {
    probe.Host(probe.Effect, vst2::audioMasterUpdateDisplay, 0, 0, nullptr, 0);
    for (int i = 0; i < 2; ++i) Plug.IdleTick();
  };
  TModularPlugin* const module = AddFile("Probe", path, PluginKind::Vst2Effect);
  ASSERT_TRUE(module);
  Expose(*module, 2);
  // The link goes to index 2, the third parameter. With two parameters it has no target, yet it
  // must be part of the next save to be found again once there are three.
  probe.Params = 2;
  Load(Save());
  reportParams();
  probe.Params = 3;
  Load(Save());
  reportParams();
  EXPECT_EQ(ItemName(0, 0), "Probe - 3. Param 2");
  // Now the number falls while the plug-in is running, not between a save and a load. This counts
  // as a removal, so the item loses its name.
  probe.Effect->numParams = 2;
  reportParams();
  EXPECT_EQ(ItemName(0, 0), "") << "the plug-in has removed the parameter";
}

/// Some VST 3 plug-ins create parameters only some time after they were loaded.
TEST_F(ModulesTest, KeepsLinksToParametersThatAVst3PluginLacksWhileItIsSaved) {
  UseBuiltWrapper();
  const std::string path = TestPluginsDir() + "/Vst3Probe.so";
  Vst3Probe& probe = *Entry<GetVst3Probe>(LoadLibrary(ToUtf16(path)), "GetProbe")();
  probe.Parameters = 3;
  TModularPlugin* const module = AddFile("Probe", path, PluginKind::Vst3Effect);
  ASSERT_TRUE(module);
  Expose(*module, 2);
  // The link to index 2 has no target while there are 2 parameters and then 1. It must last
  // through both rounds to show its name again when there are 3.
  for (const int params : {2, 1, 3}) {
    probe.Parameters = params;
    Load(Save());
  }
  EXPECT_EQ(ItemName(0, 0), "Probe - 3. Bend");
}

/// A graph inside the graph takes notes only if it has a port for them.
TEST_F(ModulesTest, KeepsTheConnectionForNotesWhileThePluginTakesNone) {
  const TemporaryFolder folder;
  const String effects = folder.File(u"Effects.ovs"), synths = folder.File(u"Synths.ovs");
  // Looks the module up at each call, because every Load replaces it.
  const auto inner = [this] { return dynamic_cast<TModularPlugin*>(Plug.Map->Modules().at(0).get()); };
  ASSERT_TRUE(AddFile("Meshlo", PluginsDir() + "/Effects/Meshlo/Meshlo_x64.dylib", PluginKind::NativeEffect));
  inner()->SavePreset(effects);
  const std::string tone = TestPluginFile("Tone");
  // The request points into `tone`, which therefore has to live until the dispatch has returned.
  const TWrapRequest request{PluginKind::NativeGenerator, "Tone", tone.c_str(), nullptr};
  // The generator inside the inner graph gives that graph an input for notes. The first preset was
  // saved without it, the second is saved with it.
  inner()->NativeDispatch(PlugMessage::CreateModule, 0, AddressOf(&request));
  inner()->SavePreset(synths);
  Plug.IdleTick();
  ASSERT_TRUE(inner()->VoiceInput());
  Plug.EnableHostEventPort(false, 0)->ConnectTo(inner()->VoiceInput());
  // Takes the input for notes away again. The connection to it must last through two saves and
  // loads until the other preset brings the input back.
  inner()->LoadPreset(effects);
  for (int i = 0; i < 2; ++i) Load(Save());
  inner()->LoadPreset(synths);
  Render(64);
  // A note-on for key 69 with velocity 100 on the first channel. It reaches the inner generator
  // over the connection that was kept.
  const TMidiMessage note{0x90, 69, 100, 0};
  Plug.ReceiveMIDI(&note);
  Render(512);
  EXPECT_GT(std::ranges::max(Render(512).second), 0.1f);
}

/// A message box runs an event loop, in which the host can save and load.
TEST_F(ModulesTest, SavesAndLoadsWholeStatesWhileAMessageIsShown) {
  for (const std::string name : {"Gain", "Faulty"}) ASSERT_TRUE(Add(name));
  // `other` has two modules and `project` four, so the number of modules tells below which of the
  // states is loaded.
  const std::string other = Save();
  ASSERT_TRUE(Add("Controls") && Add("Gain"));
  std::string project = Save();
  const std::string file = state::Utf16(ToUtf16(TestPluginFile("Controls")));
  // Overwrites the path with as many other bytes, so the sizes in the state stay right but the
  // file cannot be found. Each load of `project` therefore shows one message.
  project.replace(project.find(file), file.size(), file.size(), 'x');

  int messages = 0;
  // The graph is only partly loaded at this point, but a save has to return the whole project.
  Host.Message = [&](const std::string&) {
    ++messages;
    EXPECT_TRUE(Save() == project);
  };
  Load(project);
  EXPECT_EQ(messages, 1);
  EXPECT_EQ(Plug.Map->Modules().size(), 4u);

  // Runs inside a message and asks for two more loads, of which the last one counts. They have to
  // wait until the message is closed: if Load(project) ran at once, its own message would call
  // this function again without end. Save must nevertheless return `other` already. The function
  // removes itself, so each use below has to set it again.
  const auto loadOthers = [&](const std::string&) {
    ++messages;
    Load(project);
    Load(other);
    EXPECT_TRUE(Save() == other);
    Host.Message = nullptr;
  };
  Host.Message = loadOthers;
  Load(project);
  EXPECT_TRUE(Save() == other);

  Host.Message = loadOthers;  // called while the state is being saved
  ::setenv("MESHLO_TEST_FAULT", "save:throw", 1);
  // The fault makes this save show a message, in which `other` is requested. From then on, `other`
  // is the current state.
  Save();
  EXPECT_EQ(messages, 3);
  EXPECT_TRUE(Save() == other);

  Load(project);
  Host.Message = loadOthers;
  // Throws at every write, so that the save fails in the stream and not in a module.
  struct FullDisk final : TMemoryStream {
    std::int64_t Write(const void*, std::int64_t) override { throw EWriteError("The disk is full."); }
  } disk;
  TStreamAdapter stream(disk);
  // 1 saves, too. The exception has to reach the caller, but on its way the load that was
  // requested in the message must still take place, which leaves the two modules of `other`.
  EXPECT_THROW(Plug.SaveOrLoadState(&stream, 1), Exception);
  EXPECT_EQ(Plug.Map->Modules().size(), 2u) << "a failed save does not delay the newer state";

  Load(project);
  Host.Message = loadOthers;
  ::setenv("MESHLO_TEST_FAULT", "idle:throw", 1);
  // The same for a message that comes from an idle tick.
  Plug.IdleTick();
  ::unsetenv("MESHLO_TEST_FAULT");
  EXPECT_EQ(Plug.Map->Modules().size(), 2u);

  UseBuiltWrapper();
  Host.Message = loadOthers;
  AddFile("Missing", "/missing.so", 0);
  // One message from the first load and one for each of the five times that loadOthers was set.
  // The loads requested inside it have shown none.
  EXPECT_EQ(messages, 6);
  EXPECT_TRUE(Save() == other);

  Load(project);
  Host.Message = loadOthers;
  // Here a module shows the message itself, and the call returns into that module. Loading `other`
  // would destroy it, so the four modules stay until the next idle tick.
  dynamic_cast<TModularPlugin&>(*Plug.Map->Modules()[0]).Callback.MessageBox(u"Problem", MessageStyle::Warning);
  EXPECT_EQ(Plug.Map->Modules().size(), 4u) << "the module that shows the message is still in use";
  Plug.IdleTick();
  EXPECT_EQ(Plug.Map->Modules().size(), 2u);
}

TEST_F(ModulesTest, KeepsPortsInTheOrderOfActivation) {
  TModularPlugin* const module = Add("Gain");
  ASSERT_TRUE(module);
  module->RefreshPotentialIOs();
  // Port 3 is activated before port 1, so an order by index would give 0, 1, 3 instead of 0, 3, 1.
  for (const std::size_t send : {3, 1}) module->EnablePotentialIO(module->PotentialOutputs[send], false, true);
  const auto order = [&] {
    std::vector<std::uint32_t> order;
    for (const TModularOutput* port : Plug.Map->Modules()[0]->ActiveOutputs) {
      if (port->IOType == PortType::Audio) order.push_back(port->PortIndex);
    }
    return order;
  };
  EXPECT_THAT(order(), ElementsAre(0, 3, 1));
  Load(Save());
  EXPECT_THAT(order(), ElementsAre(0, 3, 1));
}

TEST_F(ModulesTest, PlacesModulesWithoutSavedPositionsSeparately) {
  for (int i = 0; i < 3; ++i) ASSERT_TRUE(Add("Gain"));
  const std::string saved = Save();
  // Looks for the ID together with the size of the chunk, since the number of the ID alone could
  // also occur in other data.
  const std::size_t places = saved.find(state::Number(Position) + state::Number(std::int64_t{24}));
  ASSERT_NE(places, std::string::npos);
  // Cuts the state off in front of the positions, which also drops whatever follows them.
  Load(saved.substr(0, places));
  ASSERT_EQ(Plug.Map->Modules().size(), 3u);
  // A set keeps equal places once, so three entries mean that no two modules lie on top of each
  // other.
  std::set<std::pair<float, float>> seen;
  for (const auto& module : Plug.Map->Modules()) {
    const TScenePoint place = Plug.Editor->GetPosition(*module);
    seen.emplace(place.X, place.Y);
  }
  EXPECT_EQ(seen.size(), 3u);
}

TEST_F(ModulesTest, GivesNewModulesValidIDsAfterADamagedState) {
  // The saved next ID is either that of a built-in node, which is taken, or the largest number,
  // after which counting on would overflow. Neither may be given to a new module.
  for (const std::int64_t next : {std::int64_t{TModularMap::FromNodeID}, INT64_MAX}) {
    Load(state::Version() + state::Global(next) + state::End());
    const TModularPlugin* const module = Add("Gain");
    ASSERT_TRUE(module);
    EXPECT_GE(module->ID, +TModularMap::FirstID);
    EXPECT_LT(module->ID, std::uint64_t{INT64_MAX});
  }
}

/// Without this message, the host would overwrite a project that can still be repaired.
TEST_F(ModulesTest, ReportsDamagedPortsOfAModule) {
  ASSERT_TRUE(Add("Gain"));
  std::string saved = Save();
  // The intact state loads without a message, so the one below can only come from the changed
  // byte.
  Load(saved);
  EXPECT_THAT(Messages, IsEmpty());
  const std::size_t pluginState = saved.find(state::Number(PluginState));
  ASSERT_NE(pluginState, std::string::npos);
  ++saved[pluginState + sizeof(std::uint32_t)];  // a wrong size, so that the ports after it are misread
  Load(saved);
  EXPECT_THAT(Messages, ElementsAre(testing::HasSubstr("state is damaged")));
}

TEST_F(ModulesTest, KeepsWindowPositionsWithoutADisplay) {
  TModularPlugin* const module = Add("Gain");
  ASSERT_TRUE(module);
  // Builds the chunk of this module with a choice of window flag, place and page. Finding the one
  // with zeros in the saved state confirms the layout before it is edited. The replacement has the
  // same size, so the rest of the state stays in place.
  const auto header = [&](std::uint32_t flags, std::int32_t x, std::int32_t y, std::uint8_t page) {
    return state::Chunk(Module, state::Numbers(2, module->ID, flags, 1u, 5u, x, y, page) + state::Zeros(7));
  };
  std::string saved = Save();
  const std::size_t place = saved.find(header(0, 0, 0, 0));
  ASSERT_NE(place, std::string::npos);
  const std::string open = header(1, 30, 40, 2);
  saved.replace(place, open.size(), open);
  Load(saved);
  EXPECT_TRUE(Save() == saved);
}

TEST_F(ModulesTest, RestoresAPluginDespiteAnInstalledOneOfTheSameName) {
  // The installed plug-in is registered with the file of Controls, so the name of the loaded
  // module tells which of the two was taken.
  const TInstalledGain other(Plug, TestPluginFile("Controls"));
  ASSERT_TRUE(Add("Gain"));
  Load(Save());
  ASSERT_EQ(Plug.Map->Modules().size(), 1u);
  EXPECT_EQ(Plug.Map->Modules()[0]->Name, u"Gain");
}

TEST_F(ModulesTest, PassesSettingsOfAnOldPluginToItsSuccessor) {
  const TInstalledGain successor(Plug, TestPluginFile("Gain"));
  MakerPlugins().Legacy = {{0, u"Old Gain", 2, u"Gain", TLegacyPlugin::Rule::FormerVst}};
  constexpr std::uint32_t kind = 50, data = 53, name = 54;  // chunks of the wrapper's state
  // A state of the wrapper with the old plug-in's own data inside. The 0.25 in it has to arrive as
  // the parameter of the successor, for which Gain() gives 0.5.
  const std::string wrapped = state::Number(8) + state::Chunk(kind, state::Number(0) + state::Zeros(12)) +
                              state::Chunk(name, "Old Gain") + state::Chunk(data, state::Numbers(1, 0.25f));
  const auto port = [](PortType type, std::uint64_t id, std::uint32_t flags) {
    return state::Chunk(ModulePort, state::Numbers(std::uint32_t(type), 0u, id, flags) + state::Zeros(8));
  };
  // Audio runs from main port 1000 to 780, through the module, and from 781 to main port 1001.
  // Port 782 is for events, which the successor does not take, so it has to disappear.
  Load(state::Version() + state::Global() +
       state::Block({state::Chunk(Module, state::Numbers(2, std::uint64_t(2000), 0u, 2u, 1u) + state::Zeros(16)),
                     state::Chunk(PluginName, state::Utf16(u"Vantic Wrapper")), state::Chunk(PluginState, wrapped),
                     port(PortType::Audio, 780, 3), port(PortType::Event, 782, 3), port(PortType::Audio, 781, 2),
                     state::Chunk(ModuleEnd)}) +
       state::MainPorts() + state::Connection(780, 1000, 1) + state::Connection(1001, 781, 1) + state::End());
  // The table is shared by the whole process. It is needed during the load, but must not stay for
  // other tests.
  MakerPlugins().Legacy.clear();
  EXPECT_THAT(Messages, IsEmpty());
  EXPECT_FLOAT_EQ(Gain(), 0.5f);
  EXPECT_EQ(Plug.Map->Modules()[0]->AllInputs.size(), 1u) << "it takes no notes";
}

TEST_F(ModulesTest, KeepsAnOldPluginIfItsSuccessorIsNotInstalled) {
  UseBuiltWrapper();
  const TInstalledGain installed(Plug, TestPluginFile("Gain"));  // the successor is not installed
  // Names a successor that is not among the installed plug-ins, so the load has to fall back to
  // the old one.
  MakerPlugins().Legacy = {{0, u"Probe", 2, u"Successor", TLegacyPlugin::Rule::FormerVst}};
  TModularPlugin* module = AddFile("Probe", TestPluginsDir() + "/Vst2Probe.so", 0);
  ASSERT_TRUE(module);
  module->SetParamValue(1, 0, 0.25f);
  Load(Save());
  MakerPlugins().Legacy.clear();
  ASSERT_EQ(Plug.Map->Modules().size(), 1u);
  module = dynamic_cast<TModularPlugin*>(Plug.Map->Modules()[0].get());
  // The module still has the name of the wrapper, so the old plug-in runs inside it, and parameter
  // 1 has kept its value.
  EXPECT_EQ(module->Name, u"Vantic Wrapper");
  EXPECT_FLOAT_EQ(module->GetParamValue(1), 0.25f);
}

TEST_F(ModulesTest, KeepsRejectedSettingsUntilThePluginAcceptsThem) {
  UseBuiltWrapper();
  const std::string path = TestPluginsDir() + "/Vst3Probe.so";
  Vst3Probe& probe = *Entry<GetVst3Probe>(LoadLibrary(ToUtf16(path)), "GetProbe")();
  const auto plugin = [this] { return dynamic_cast<TModularPlugin*>(Plug.Map->Modules().at(0).get()); };
  // A VST 3 plug-in gets parameter changes together with the audio to process, so a block is
  // rendered before the state is saved.
  const auto saveWith = [&](float level) {
    plugin()->SetParamValue(0, 0, level);
    Render(64);
    return Save();
  };
  ASSERT_TRUE(AddFile("Probe", path, PluginKind::Vst3Effect));
  std::string project = saveWith(0.75f);
  // From here on, the probe refuses the settings that the project contains.
  probe.RefusedLevel = 0.75;
  Load(project);
  // This save holds the new level of 0.25 and must also carry the refused 0.75 along, which the
  // last check asks for.
  project = saveWith(0.25f);
  Load(project);
  EXPECT_EQ(plugin()->GetParamValue(0), 0.25f);
  // No level is negative, so nothing is refused any more. The host answers yes, and the settings
  // kept aside replace the 0.25.
  probe.RefusedLevel = -1;
  Host.Ask = [](const std::string&, std::int64_t) { return MessageStyle::YesButton; };
  Load(project);
  EXPECT_EQ(plugin()->GetParamValue(0), 0.75f);
}

TEST_F(ModulesTest, ReplacesAMissingPluginWithASilentPlaceholder) {
  const TemporaryFolder folder;
  const std::filesystem::path installed = folder.Path() / "Gain", moved = folder.Path() / "Elsewhere";
  // The plug-in gets a folder of its own, which can be renamed to make it missing and renamed back
  // to install it again.
  std::filesystem::create_directory(installed);
  std::filesystem::copy(TestPluginFile("Gain"), installed / "Gain_x64.dylib");
  TModularPlugin* const module = AddFile("Gain", installed / "Gain_x64.dylib", 2);
  ASSERT_TRUE(module);
  module->SetParamValue(0, 0, 0.25f);
  module->SetCaption(u"Quieter");
  Expose(*module, 0);
  // The last port, which is that of the parameter, takes the place of the hidden one.
  for (int i = 0; i < 2; ++i) module->AddPortGroup(true);
  module->HideIO(module->ActiveInputs[1]);
  ASSERT_EQ(module->ActiveInputs[1]->IOType, PortType::Param);
  const std::string saved = Save();

  std::filesystem::rename(installed, moved);
  Load(saved);
  EXPECT_THAT(Messages, ElementsAre("Error: Something went wrong loading the Orvane plugin \"Gain\".\n"
                                    "Please make sure it's installed and registered properly."));
  // The placeholder is silent. It keeps the caption but does not know the parameter's name, so the
  // item has a general one.
  EXPECT_FLOAT_EQ(Gain(), 0);
  EXPECT_EQ(ItemName(0, 0), "Quieter - 1. Parameter");
  EXPECT_TRUE(Save() == saved);
  // A change made while the plug-in is missing has to be saved as well. This load still finds no
  // file and reports the second message.
  Plug.Map->Modules()[0]->SetCaption(u"Still here");
  Load(Save());

  std::filesystem::rename(moved, installed);
  // The folder is back, so this load adds no message. The parameter is 0.25 again, which gives
  // 0.5, and the caption is the one set on the placeholder.
  Load(Save());
  EXPECT_EQ(Messages.size(), 2u);
  EXPECT_FLOAT_EQ(Gain(), 0.5f);
  EXPECT_EQ(ItemName(0, 0), "Still here - 1. Gain");
}

TEST_F(ModulesTest, PassesControlsOfOldStatesToTheController) {
  TMakerPlugins& maker = MakerPlugins();
  // A copy of the shared settings, which is put back as soon as the state is loaded.
  const TMakerPlugins before = maker;
  maker.Controller = u"Controls";
  maker.ControllerCaption = u"Pad";
  maker.ControllerFile = ToUtf16(TestPluginFile("Controls"));
  // One control with two dimensions, both linked to host parameters. The second one controls the gain of another
  // module.
  constexpr std::uint64_t x = 777, y = 778, gain = 779;
  const auto slot = [](std::uint64_t port) {
    return state::Chunk(ControllerSlot, state::Numbers(port, 0, 0, 1) + state::Zeros(16));
  };
  const auto link = [](std::uint64_t port, std::int32_t index) {
    return state::Chunk(ParamLink, state::Numbers(port, index) + state::Zeros(20));
  };
  // The old control has the slots 777 and 778, linked to host parameters 7 and 9. The second slot
  // is also connected to 779, the parameter port of the Gain module. After loading, a module with
  // the caption Pad must take over both links and this connection.
  Load(state::Version(2) + state::Global() +
       state::Block({state::Chunk(Module, state::Numbers(2, std::uint64_t(2000), 0u, 2u, 1u) + state::Zeros(16)),
                     state::Chunk(PluginFile, TestPluginFile("Gain")),
                     state::Chunk(ModulePort, state::Numbers(0u, 0u, std::uint64_t(780), 3u) + state::Zeros(8)),
                     state::Chunk(ModulePort, state::Numbers(2u, 0u, gain, 3u) + state::Zeros(8)),
                     state::Chunk(ModulePort, state::Numbers(0u, 0u, std::uint64_t(781), 2u) + state::Zeros(8)),
                     state::Chunk(ModuleEnd)}) +
       state::Block({state::Chunk(Controller, state::Numbers(1, std::uint64_t(5)) + state::Zeros(12)),
                     state::Chunk(ControllerName, "Cutoff"), slot(x), slot(y), state::Chunk(ControllerEnd)}) +
       link(x, 7) + link(y, 9) + state::MainPorts() + state::Connection(gain, y, 1, false, 2) +
       state::Connection(780, 1000, 1) + state::Connection(1001, 781, 1) + state::End());
  maker = before;
  EXPECT_EQ(ItemName(0, 7), "Pad - 1. X");
  EXPECT_EQ(ItemName(0, 9), "Pad - 2. Y");
  EXPECT_EQ(ItemName(0, 0), "");
  // A quarter of the full scale on host parameter 9 moves Y to 0.25. The connection passes this to
  // the gain parameter while audio is rendered, and Gain() gives twice as much, 0.5.
  Plug.AccessParam(9, ParamAccess::FullScaleValue / 4, ParamAccess::Set | ParamAccess::FullScale);
  Render(64);
  EXPECT_FLOAT_EQ(Gain(), 0.5f);
}
