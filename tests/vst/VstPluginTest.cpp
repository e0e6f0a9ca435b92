/*
 * Runs TVSTPlugin against a probe plug-in from a shared library and checks both sides: what the
 * wrapper reports to its owner, and which calls and values reach the probe. The fixture loads the
 * library and resets the probe before a test. Settings that matter for opening must be made before
 * the plug-in object is constructed, since construction already opens and queries the plug-in.
 * Tests then drive the wrapper, or play the plug-in's part by calling the host callback directly.
 * Plug-in objects of one test share a single probe, so its settings and chunk outlive them.
 */
#include "vst/VstPlugin.h"

#include <gtest/gtest.h>

#include <array>
#include <map>
#include <set>
#include <thread>

#include "bindings/CocoaBridge.h"
#include "bindings/DynamicLibrary.h"
#include "hosting/PluginKinds.h"
#include "plugins/Vst2Probe/Vst2Probe.h"
#include "support/Paths.h"

using namespace meshlo;
using namespace meshlo::vst2;

// The numbers that plug-ins expect.
static_assert(effOpen == 0 && effSetProgram == 2 && effSetSampleRate == 10 && effSetBlockSize == 11 &&
              effMainsChanged == 12 && effSetChunk == 24 && effGetPlugCategory == 35 && effGetEffectName == 45 &&
              effVendorSpecific == 50 && effCanDo == 51 && effIdle == 53 && effGetVstVersion == 58 &&
              effEditKeyDown == 59 && effEditKeyUp == 60 && effSetEditKnobMode == 61);

namespace {

// Records what the wrapper reports, in order, so that tests can compare whole sequences.
// MessageBox returns at once, which lets error reports run unattended.
class TestOwner : public TBaseAudioPluginHost {
 public:
  std::vector<String> Messages;
  std::vector<std::uint32_t> Midi;
  std::vector<std::pair<int, float>> Params;
  // Counts notifications and not samples; the latency itself is read from the plug-in object.
  int Latencies = 0;
  // Copied out at every query, so a test sets it before the plug-in asks for the time.
  TTimeInfo Time;

  int MessageBox(StringView text, int) override {
    Messages.emplace_back(text);
    return 0;
  }
  void OutputMidiMessage(std::uint32_t message) override { Midi.push_back(message); }
  void ParamChanged(int index, float value) override { Params.emplace_back(index, value); }
  void LatencyChanged() override { ++Latencies; }
  void GetTimeInfo(std::uint32_t, TTimeInfo& info) override { info = Time; }
};

class Vst2 : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(BindQuenloCocoa());
    path_ = ToUtf16(TestPluginsDir() + "/Vst2Probe.so");
    library_ = LoadLibrary(path_);
    ASSERT_TRUE(library_);
    // The probe belongs to the library, so its fields are reset here in case they still hold
    // values of an earlier test.
    probe_ = Entry<GetVst2Probe>(library_, "GetProbe")();
    *probe_ = {};
  }
  // Runs after the plug-in objects local to a test are gone. The handle is null here if the test
  // has already released the library itself.
  void TearDown() override { FreeLibrary(library_); }

  // Opens the probe with its present settings. A failed opening is recorded but the object is
  // still returned, so tests that expect a failure construct TVSTPlugin themselves.
  std::unique_ptr<TVSTPlugin> Make() {
    auto plugin = std::make_unique<TVSTPlugin>(&host_, MakePluginRecord(PluginKind::Vst2Effect, u"Probe", path_),
                                               THostSettings());
    EXPECT_TRUE(plugin->Valid) << ToUtf8(plugin->ErrorText);
    return plugin;
  }
  static std::vector<std::byte> Save(TVSTPlugin& plugin) {
    TMemoryStream stream;
    plugin.SaveRestoreState(stream, true);
    return stream.Take();
  }
  static void Load(TVSTPlugin& plugin, std::span<const std::byte> state) {
    TMemoryStream stream(state);
    plugin.SaveRestoreState(stream, false);
  }
  // Writes each argument with the size of its own type, so the literals decide the layout: 3 takes
  // four bytes, 'x' one, and 3l the size of a long.
  template <class... T>
  static std::vector<std::byte> Blob(T... values) {
    TMemoryStream stream;
    (stream.Put(values), ...);
    return stream.Take();
  }

  TestOwner host_;
  String path_;
  LibraryHandle library_ = nullptr;
  Vst2Probe* probe_ = nullptr;
};

}  // namespace

TEST_F(Vst2, OpensAndSetsUpInAFixedOrder) {
  const auto plugin = Make();
  // Sample rate and block size are sent before effOpen and once more after it, and activation
  // follows only then. The list is a prefix: calls that come later are not restricted.
  const std::vector<std::string> expected = {
      Vst2Call(effSetSampleRate, 0, 44100),
      Vst2Call(effSetBlockSize, 0, 1024),
      Vst2Call(effOpen, 0, 0),
      Vst2Call(effSetSampleRate, 0, 44100),
      Vst2Call(effSetBlockSize, 0, 1024),
      Vst2Call(effMainsChanged, 0, 1),
      Vst2Call(effGetEffectName, 0, 0),
      Vst2Call(effSetEditKnobMode, 0, 2),
      Vst2Call(effGetPlugCategory, 0, 0),
      Vst2Call(effCanDo, 0, 0, "supportsViewDpiScaling"),
      Vst2Call(effGetVstVersion, 0, 0),
  };
  // Must stop the test if the log is too short, because the next line forms an iterator 11 entries
  // into it.
  ASSERT_GE(probe_->Calls.size(), expected.size());
  EXPECT_EQ(std::vector(probe_->Calls.begin(), probe_->Calls.begin() + std::ssize(expected)), expected);
  EXPECT_EQ(probe_->HostVersionFromEntry, 2400);
  EXPECT_EQ(plugin->Name, u"Vst2Probe");
}

TEST_F(Vst2, IgnoresAVst3ClassThatContainsAnotherVst2Identifier) {
  // The two derived identifiers differ only in the plug-in number, 0x50524F42 against 0x50524F43.
  // The probe's own and an unrelated one are kept, while one derived from another number is
  // replaced by an empty identifier.
  const TGuid own = MakeVST2ClassGUID(u"Probe", 0x50524F42, false), ordinary{1, 2, 3},
              other = MakeVST2ClassGUID(u"Probe", 0x50524F43, false);
  for (const auto& [reported, used] : {std::pair(own, own), {ordinary, ordinary}, {other, TGuid()}}) {
    // The probe hands out the identifier in swapped order, so the wrapper has to swap it back
    // before the comparison below can hold.
    probe_->Vst3Class = SwapIdOrder(reported);
    EXPECT_EQ(Make()->Record.ClassId, used);
  }
}

TEST_F(Vst2, GroupsPinsByTheirArrangement) {
  constexpr std::int32_t mono = kSpeakerArrMono, stereo = kSpeakerArrStereo, user = kSpeakerArrUserDefined;
  constexpr std::int32_t surround = 15;  // 5.1
  // All cases split five pins. Without a usable arrangement pins are paired and the odd one stays
  // single: 2, 2, 1. After a mono pin the remaining four form two pairs: 1, 2, 2. A 5.1 group
  // would need six pins but only four are left, so these become single channels.
  const struct {
    std::vector<std::int32_t> Arrangements;
    std::vector<std::int32_t> Channels;
  } cases[] = {{{}, {2, 2, 1}},
               {{stereo, stereo, stereo, stereo}, {2, 2, 1}},
               {{user, user, user, user, user}, {2, 2, 1}},
               {{mono, surround, surround, surround, surround}, {1, 1, 1, 1, 1}},
               {{mono}, {1, 2, 2}}};
  // Set before Make, because the buses are built while the plug-in is opened.
  probe_->Pins = 5;
  for (const auto& one : cases) {
    probe_->PinArrangements = one.Arrangements;
    const auto plugin = Make();
    std::vector<std::int32_t> channels;
    for (const TBusDescription& bus : plugin->Inputs.Buses) channels.push_back(bus.Channels);
    EXPECT_EQ(channels, one.Channels) << "case " << &one - cases;
  }
}

TEST_F(Vst2, SendsNotesInTimeOrderWithTheirDetune) {
  const auto plugin = Make();
  std::array<std::array<float, 8>, 4> buffers{};
  // The same four buffers serve as input and output, so the plug-in processes in place.
  float* channels[] = {buffers[0].data(), buffers[1].data(), buffers[2].data(), buffers[3].data()};
  // Notes are queued with offsets 4, 0 and 4. They must arrive sorted by offset, and the two at
  // offset 4 must keep the order in which they were queued.
  plugin->NoteOn({.Pitch = 127.8f, .Velocity = 1, .FrameOffset = 4});
  plugin->NoteOn({.Pitch = 60.25f, .Velocity = 100, .Channel = 2});
  plugin->NoteOff({.Key = -3, .ReleaseVelocity = 9, .FrameOffset = 4});
  plugin->Process(channels, channels, 8);
  ASSERT_EQ(probe_->Events.size(), 3u);
  const VstMidiEvent& first = probe_->Events[0];
  // 0x90 is the status of a note-on, and channel 2 is added in the low four bits.
  EXPECT_EQ(first.midiData[0], 0x92);
  EXPECT_EQ(first.midiData[1], 60);
  EXPECT_EQ(first.midiData[2], 100);
  // Pitch 60.25 is key 60 plus a quarter of a semitone, which is 25 cents.
  EXPECT_EQ(first.detune, 25);
  EXPECT_EQ(probe_->Events[1].midiData[1], 127);
  // -20 is the distance in cents from 128, the nearest whole key to 127.8, while the key itself is
  // limited to 127.
  EXPECT_EQ(probe_->Events[1].detune, -20);
  EXPECT_EQ(probe_->Events[2].midiData[0], 0x80);
  // Key -3 is limited to 0.
  EXPECT_EQ(probe_->Events[2].midiData[1], 0);
  EXPECT_EQ(probe_->Events[2].noteOffVelocity, 9);
}

TEST_F(Vst2, NotesAreDroppedForPluginsWithoutMidi) {
  probe_->TakesMidi = false;
  const auto plugin = Make();
  float silence[8] = {};
  float* channels[] = {silence, silence, silence, silence};
  plugin->NoteOn({.Pitch = 60, .Velocity = 100});
  // Removes the calls made while opening, so that anything logged afterwards comes from processing
  // the queued note.
  probe_->Calls.clear();
  plugin->Process(channels, channels, 8);
  EXPECT_TRUE(probe_->Calls.empty());
}

TEST_F(Vst2, RestoresTheStateInBothProgramModels) {
  for (const bool ownPrograms : {false, true}) {
    for (const bool chunks : {false, true}) {
      probe_->Chunks = chunks;
      std::vector<std::byte> state;
      {
        const auto plugin = Make();
        plugin->UseOwnPrograms(ownPrograms);
        // The program is selected before the edit, since changing it afterwards could replace the
        // edited value.
        plugin->SetCurrentProgram(1);
        plugin->SetParamValue(2, 0.75f, false, false);
        probe_->Chunk = "settings";
        state = Save(*plugin);
      }
      // The probe outlives the first plug-in object, so its chunk is overwritten; "settings" can
      // then come back only from the loaded state.
      probe_->Chunk = "";
      const auto plugin = Make();
      // The new object has not been told which program model to use; it has to take that from the
      // state.
      Load(*plugin, state);
      EXPECT_EQ(plugin->GetCurrentProgram(), 1);
      EXPECT_EQ(plugin->UsesOwnPrograms(), ownPrograms);
      if (chunks) {
        EXPECT_EQ(probe_->Chunk, "settings");
        EXPECT_EQ(state.size(), 21u + 8);
      } else {
        EXPECT_EQ(plugin->GetParamValue(2), 0.75f);
        // Both sizes follow one layout: 21 bytes, 4, then three 4-byte values per program, 4, and
        // 25 bytes per program. Two programs give 21 + 4 + 24 + 4 + 50 = 103, and the current
        // program alone gives 21 + 4 + 12 + 4 + 25 = 66.
        EXPECT_EQ(state.size(), ownPrograms ? 21u + 4 + 2 * 12 + 4 + 50 : 66u);
      }
    }
  }
  EXPECT_TRUE(host_.Messages.empty());
}

TEST_F(Vst2, KeepsEditsThatPluginsLoseOnProgramChanges) {
  probe_->ForgetsEdits = true;
  probe_->FirstValue = 0.25f;
  const auto plain = Make();
  EXPECT_EQ(plain->GetParamValue(0), 0.25f);
  plain->SetCurrentProgram(1);
  plain->SetParamValue(0, 0.75f, false, false);
  // Asking for the name of another program must not cost the current one its edit, which the next
  // line checks.
  EXPECT_EQ(plain->GetProgramName(0), u"One");
  EXPECT_EQ(plain->GetParamValue(0), 0.75f);
  plain->UseOwnPrograms(true);
  // With own programs the state covers both programs, so this also checks that collecting them
  // leaves the edited value in place.
  const std::vector<std::byte> all = Save(*plain);
  EXPECT_EQ(plain->GetParamValue(0), 0.75f);
  // Changes the value first, so that 0.75 can come only from the loaded data. The same is done
  // before the bank is loaded.
  plain->SetParamValue(0, 0, false, false);
  Load(*plain, all);
  EXPECT_EQ(plain->GetParamValue(0), 0.75f);
  TMemoryStream bank;
  plain->SaveCubasePreset(bank, false);
  plain->SetParamValue(0, 0, false, false);
  bank.SetPosition(0);
  EXPECT_TRUE(plain->LoadCubasePreset(bank));
  EXPECT_EQ(plain->GetParamValue(0), 0.75f);

  probe_->Chunks = true;
  const auto chunked = Make();
  chunked->SetCurrentProgram(1);
  // Changed in the probe directly, so the wrapper learns of the edit only when it asks for the
  // chunk.
  probe_->Chunk = "edited";
  const std::vector<std::byte> state = Save(*chunked);
  const auto reloaded = Make();
  Load(*reloaded, state);
  EXPECT_EQ(reloaded->GetCurrentProgram(), 1);
  EXPECT_EQ(probe_->Chunk, "edited");
  probe_->ChunkSelectsFirst = true;
  Load(*reloaded, state);
  EXPECT_EQ(probe_->Chunk, "edited");
}

TEST_F(Vst2, ReadsStatesOfAllVersions) {
  using Flags = std::uint8_t;
  // In place of a size, -2 says that the real size follows as a long: -3, -2, 3, "xyz" holds a
  // chunk of three bytes.
  constexpr std::int32_t longSize = -2;
  // A negative first number is the version, and the order of the fields depends on it. Version -4
  // stores the program before the size, -5 the size before the program, and from -6 on a flag byte
  // comes first. Version -1 has no program number, so program 0 is expected.
  const struct {
    std::vector<std::byte> State;
    int Program;
    // Becomes the index argument of effSetChunk. A flag byte of 0 means a single program in
    // version -6, but the whole bank in the -7 and -8 samples.
    bool IsProgramChunk = false;  // contains one program instead of all
  } chunks[] = {
      {Blob(-1, 3, 'x', 'y', 'z'), 0},
      {Blob(-2, 3, 'x', 'y', 'z', 0), 0},
      {Blob(-3, longSize, 3l, 'x', 'y', 'z'), 0},
      {Blob(-4, 1, 3, 'x', 'y', 'z'), 1},
      {Blob(-5, 3, 1, 'x', 'y', 'z'), 1},
      {Blob(-6, Flags{0}, 3, 1, 'x', 'y', 'z'), 1, true},
      {Blob(-6, Flags{1}, 3, 1, 'x', 'y', 'z'), 1},
      {Blob(-7, Flags{0}, 3, 1, 'x', 'y', 'z'), 1},
      {Blob(-8, Flags{0}, longSize, 3l, 1, 'x', 'y', 'z'), 1},
  };
  probe_->Chunks = true;
  for (const auto& saved : chunks) {
    SCOPED_TRACE(&saved - chunks);
    const auto plugin = Make();
    // Drops the calls made while opening, so the count below covers the load alone: the chunk must
    // be set exactly once.
    probe_->Calls.clear();
    Load(*plugin, saved.State);
    EXPECT_EQ(plugin->GetCurrentProgram(), saved.Program);
    EXPECT_EQ(std::ranges::count(probe_->Calls, Vst2Call(effSetChunk, saved.IsProgramChunk, 3, "xyz")), 1);
  }

  probe_->Chunks = false;
  // A positive first number is itself the count of values that follow. In the other samples a
  // chunk size of 0, or -1 in version -8, says that there is no chunk and that counted values are
  // stored instead.
  const std::pair<std::vector<std::byte>, int> values[] = {
      {Blob(2, 0.25f, 0.5f), 0},
      {Blob(-2, 0, 2, 0.25f, 0.5f), 0},
      {Blob(-5, 0, 2, 0.25f, 0.5f, 0, 1), 1},
      {Blob(-6, Flags{0}, 0, 1, 2, 0.25f, 0.5f), 1},
      {Blob(-7, Flags{0}, 0, 1, 2, 0.25f, 0.5f), 1},
      {Blob(-8, Flags{0}, -1, 1, 2, 0.25f, 0.5f), 1},
  };
  for (const auto& [state, program] : values) {
    const auto plugin = Make();
    Load(*plugin, state);
    EXPECT_EQ(plugin->GetCurrentProgram(), program);
    plugin->UseOwnPrograms(true);
    if (state[0] == std::byte(-5)) plugin->SetCurrentProgram(0);  // this version stores the values of program 0
    EXPECT_EQ(plugin->GetParamValue(0), 0.25f);
    EXPECT_EQ(plugin->GetParamValue(1), 0.5f);
  }
  EXPECT_TRUE(host_.Messages.empty());
}

TEST_F(Vst2, ReportsDamagedStatesAndKeepsTheProgramModel) {
  probe_->Chunks = true;
  const auto plugin = Make();
  plugin->SetCurrentProgram(1);
  // The first claims a chunk of INT64_MAX bytes, the second 0x7FFFFFFF values but holds one, and
  // the third ends in the middle of its first number.
  const std::vector<std::byte> states[] = {
      Blob<std::int32_t, std::uint8_t, std::int32_t, std::int64_t, std::int32_t>(-9, 1, -2, INT64_MAX, 0),
      Blob<std::int32_t, float>(0x7FFFFFFF, 1),
      Blob<std::uint16_t>(1),
  };
  for (const auto& state : states) {
    host_.Messages.clear();
    Load(*plugin, state);
    // A damaged state gives exactly one message, and the program model, the current program and
    // the chunk must stay as they were before the load.
    EXPECT_EQ(host_.Messages.size(), 1u);
    EXPECT_FALSE(plugin->UsesOwnPrograms());
    EXPECT_EQ(plugin->GetCurrentProgram(), 1);
    EXPECT_EQ(probe_->Chunk, "abc");
  }
}

TEST_F(Vst2, ReportsACrashWhileSaving) {
  probe_->Chunks = true;
  const auto plugin = Make();
  probe_->CrashInChunk = true;
  // The version takes four bytes and the flags one; both are written before the plug-in is asked
  // for its chunk. The crash does not leave Save as an exception but is reported through the
  // owner.
  EXPECT_EQ(Save(*plugin).size(), 5u);
  ASSERT_EQ(host_.Messages.size(), 1u);
  EXPECT_NE(host_.Messages[0].find(u"\"Vst2Probe\""), String::npos);
  EXPECT_TRUE(host_.Messages[0].ends_with(u"\r\nDon't save your song now, or make sure you have a backup!"));
  probe_->CrashInChunk = false;
}

TEST_F(Vst2, DoesNotCallThePluginAfterACrash) {
  auto plugin = Make();
  probe_->CrashInProcess = true;
  std::array<float, 8> samples{};
  std::array<float*, 4> buffers;
  buffers.fill(samples.data());
  // Unlike a crash while saving, a crash while processing reaches the caller as an exception. The
  // wrapper must remember it, because the calls below have to stay away from the plug-in.
  EXPECT_THROW(plugin->Process(buffers.data(), buffers.data(), 8), EForeignCode);
  probe_->Calls.clear();
  plugin->Idle();
  plugin->SetTempo(90);
  plugin->Process(buffers.data(), buffers.data(), 8);
  // Destroyed before the check and not at the end of the scope, so that the log also covers
  // closing: not even effClose may be sent.
  plugin.reset();
  EXPECT_TRUE(probe_->Calls.empty());
}

TEST_F(Vst2, RejectsAPluginThatCrashesOnActivation) {
  probe_->CrashWhenActivated = true;
  // The constructor does not throw when activation crashes; it leaves an object that is not valid
  // and carries an error text.
  const TVSTPlugin plugin(&host_, MakePluginRecord(PluginKind::Vst2Effect, u"Probe", path_), THostSettings());
  EXPECT_FALSE(plugin.Valid);
  EXPECT_FALSE(plugin.ErrorText.empty());
}

TEST_F(Vst2, RestoresAProgramWhenItIsLeft) {
  const auto plugin = Make();
  plugin->SetParamValue(0, 0.5f, false, false);
  plugin->SetCurrentProgram(1);
  plugin->SetCurrentProgram(0);
  // Without own programs an edit lasts only until the program is left: 0.5 is back at 0. With own
  // programs, below, the wrapper keeps 0.5 for program 0.
  EXPECT_EQ(plugin->GetParamValue(0), 0);
  plugin->UseOwnPrograms(true);
  plugin->SetParamValue(0, 0.5f, false, false);
  plugin->SetCurrentProgram(1);
  plugin->SetCurrentProgram(0);
  EXPECT_EQ(plugin->GetParamValue(0), 0.5f);
}

TEST_F(Vst2, RenamesOnlyThePluginsOwnPrograms) {
  const auto plugin = Make();
  for (const bool ownPrograms : {false, true}) {
    plugin->UseOwnPrograms(ownPrograms);
    String name = u"New";
    // The name is passed by reference and comes back as the name now in force. If renaming is
    // refused, the caller therefore gets "Two" instead of "New". Program 1 is renamed while
    // program 0 stays selected.
    plugin->SetProgramName(1, name, false);
    EXPECT_EQ(name, ownPrograms ? u"New" : u"Two");
    EXPECT_EQ(plugin->GetProgramName(1), name);
    EXPECT_EQ(plugin->GetCurrentProgram(), 0);
  }
}

TEST_F(Vst2, ReturnsToAStoredState) {
  const auto plugin = Make();
  plugin->SetCurrentProgram(1);
  plugin->SetParamValue(0, 0.5f, false, false);
  // Captures the selected program together with its values. Both are changed afterwards, so
  // restoring has to select program 1 again and also bring back 0.5.
  plugin->StoreState();
  plugin->SetParamValue(0, 1, false, false);
  plugin->SetCurrentProgram(0);
  plugin->RestoreStoredState();
  EXPECT_EQ(plugin->GetCurrentProgram(), 1);
  EXPECT_EQ(plugin->GetParamValue(0), 0.5f);
}

TEST_F(Vst2, SelectsTheCurrentProgramAgain) {
  probe_->ForgetsEdits = true;
  const auto plugin = Make();
  plugin->UseOwnPrograms(true);
  plugin->SetParamValue(0, 0.5f, false, false);
  // Selecting the current program is not skipped as a change to nothing. The probe drops the edit,
  // and the wrapper does not put it back even though it uses own programs.
  plugin->SetCurrentProgram(0);
  EXPECT_EQ(plugin->GetParamValue(0), 0);
}

TEST_F(Vst2, RestoresOnlyTheValuesOfAProgramWithAChunk) {
  probe_->Chunks = true;
  const auto plugin = Make();
  plugin->SetParamValue(0, 0.5f, false, false);
  // Set after the parameter edit and in the probe itself. Changing programs must leave this chunk
  // alone, while the edited parameter value goes back to 0.
  probe_->Chunk = "new";
  plugin->SetCurrentProgram(1);
  EXPECT_EQ(probe_->Chunk, "new");
  plugin->SetCurrentProgram(0);
  EXPECT_EQ(plugin->GetParamValue(0), 0);
}

/// Some plug-ins apply parts of a chunk only when they are activated.
TEST_F(Vst2, ActivatesAPluginAgainAfterRestoringItsChunk) {
  probe_->Chunks = true;
  const auto plugin = Make();
  const std::vector<std::byte> state = Save(*plugin);
  probe_->Calls.clear();
  Load(*plugin, state);
  // The search for the activation starts at the chunk call, so an earlier activation does not
  // count. If the chunk was never set, the search range is empty and the check fails as well.
  const auto chunk = std::ranges::find(probe_->Calls, Vst2Call(effSetChunk, 0, 3, "abc"));
  EXPECT_NE(std::find(chunk, probe_->Calls.end(), Vst2Call(effMainsChanged, 0, 1)), probe_->Calls.end());
}

TEST_F(Vst2, SavesAndLoadsBanks) {
  const auto plugin = Make();
  plugin->UseOwnPrograms(true);
  plugin->SetParamValue(1, 0.25f, false, false);
  TMemoryStream bank;
  plugin->SaveCubasePreset(bank, false);
  plugin->SetParamValue(1, 0.75f, false, false);
  bank.SetPosition(0);
  plugin->LoadCubasePreset(bank);
  EXPECT_EQ(plugin->GetParamValue(1), 0.25f);
  // Four fields of four bytes precede the identifier in the file, which puts it at offset 16.
  bank.SetPosition(16);
  bank.Put<std::int32_t>(1);  // identifier of another plug-in
  // Differs from the 0.25 in the bank, so the check shows that a bank with a foreign identifier
  // changes nothing.
  plugin->SetParamValue(1, 0.75f, false, false);
  bank.SetPosition(0);
  plugin->LoadCubasePreset(bank);
  EXPECT_EQ(plugin->GetParamValue(1), 0.75f);
}

TEST_F(Vst2, RestoresNamesAndValuesFromABank) {
  for (const int programs : {3, 1, 0}) {
    SCOPED_TRACE(programs);
    probe_->Programs = programs;
    const auto plugin = Make();
    // With fewer than two programs this selects nothing new, and the edit below belongs to program
    // 0.
    plugin->SetCurrentProgram(1);
    plugin->SetParamValue(1, 0.25f, false, false);
    TMemoryStream bank;
    plugin->SaveCubasePreset(bank, false);
    const auto other = Make();
    // Renames through the probe's dispatcher, past the wrapper. Going from the last program to the
    // first leaves program 0 selected. With no programs the loop does nothing.
    for (int i = programs - 1; i >= 0; --i) {
      char renamed[] = "Renamed";
      probe_->Effect->dispatcher(probe_->Effect, effSetProgram, 0, i, nullptr, 0);
      probe_->Effect->dispatcher(probe_->Effect, effSetProgramName, 0, 0, renamed, 0);
    }
    bank.SetPosition(0);
    EXPECT_TRUE(other->LoadCubasePreset(bank));
    const String names[] = {u"One", u"Two", u"Three"};
    // The index of the edited program: 1 if there are three programs, 0 if there is one or none.
    const int edited = programs > 1;
    // A plug-in without programs is treated as having one with no name, so the loop runs at least
    // once.
    for (int i = 0; i < std::max(programs, 1); ++i) {
      other->SetCurrentProgram(i);
      EXPECT_EQ(other->GetProgramName(i), i < programs ? names[i] : u"");
      EXPECT_EQ(other->GetParamValue(1), i == edited ? 0.25f : 0);
    }
  }
}

/// Some plug-ins sound different once a default value has been set again.
TEST_F(Vst2, SetsOnlyTheValuesOfAPresetThatDiffer) {
  const auto plugin = Make();
  for (const bool asProgram : {true, false}) {
    plugin->SetParamValue(1, 0.25f, false, false);
    TMemoryStream preset;
    plugin->SaveCubasePreset(preset, asProgram);
    plugin->SetParamValue(1, 0.75f, false, false);
    // Leaves just the reports of the load. Only parameter 1 differs from the preset, 0.75 against
    // 0.25, so only this one may be reported.
    host_.Params.clear();
    preset.SetPosition(0);
    EXPECT_TRUE(plugin->LoadCubasePreset(preset));
    EXPECT_EQ(host_.Params, (std::vector<std::pair<int, float>>{{1, 0.25f}}));
  }
}

TEST_F(Vst2, ReportsOnlyTheCurrentProgramOfABank) {
  const std::vector<float> values = {0.25f, 0};
  // The bank's own record comes first and is followed by one record per program.
  std::vector<FxRecord> records(1 + values.size());
  records[0].Kind = FxKind::Bank;
  for (std::size_t i = 0; i < values.size(); ++i) {
    records[i + 1].Kind = FxKind::Program;
    records[i + 1].Values = {values[i]};
    records[i + 1].Count = 1;
  }
  // The identifier has to match the probe's, otherwise the bank would be ignored.
  for (FxRecord& record : records) record.FxID = 0x50524F42;
  TMemoryStream bank;
  WriteFxChunks(bank, records);
  for (const bool forgetsEdits : {false, true}) {
    probe_->ForgetsEdits = forgetsEdits;
    for (int current = 0; current < 2; ++current) {
      const auto plugin = Make();
      plugin->SetCurrentProgram(current);
      // 0.75 differs from the stored values of both programs, so the load must cause a report
      // whichever is current. Only that program's value may reach the owner: 0.25 for program 0,
      // or 0 for program 1.
      plugin->SetParamValue(0, 0.75f, false, false);
      host_.Params.clear();
      bank.SetPosition(0);
      EXPECT_TRUE(plugin->LoadCubasePreset(bank));
      EXPECT_EQ(host_.Params, (std::vector{std::pair(0, values[static_cast<std::size_t>(current)])}));
    }
  }
}

TEST_F(Vst2, LoadsBanksOfChunkPrograms) {
  probe_->Chunks = true;
  const auto plugin = Make();
  std::vector<FxRecord> records(3);
  records[0].Kind = FxKind::Bank;
  records[0].Count = 2;
  for (std::size_t i = 1; i < records.size(); ++i) {
    records[i].Kind = FxKind::ChunkProgram;
    // The chunk's length equals the record's index, giving "x" and "xx", so the log can tell the
    // programs apart.
    records[i].Chunk.assign(i, std::byte{'x'});
  }
  for (FxRecord& record : records) record.FxID = probe_->Effect->uniqueID;
  TMemoryStream bank;
  WriteFxChunks(bank, records);
  bank.SetPosition(0);
  probe_->Calls.clear();
  plugin->LoadCubasePreset(bank);
  for (const std::string chunk : {"x", "xx"}) {
    // Index 1 marks the chunk of a single program, and each must be set exactly once.
    EXPECT_EQ(std::ranges::count(probe_->Calls, Vst2Call(effSetChunk, 1, std::ssize(chunk), chunk)), 1) << chunk;
  }
}

TEST_F(Vst2, UpdatesProgramNamesForAnotherBank) {
  probe_->Chunks = true;
  const auto plugin = Make();
  const auto rename = [&](const std::string& bank) {
    // Program 0 comes last, so the probe is left with it selected.
    for (const int program : {1, 0}) {
      std::string name = bank + std::to_string(program);
      probe_->Effect->dispatcher(probe_->Effect, effSetProgram, 0, program, nullptr, 0);
      probe_->Effect->dispatcher(probe_->Effect, effSetProgramName, 0, 0, name.data(), 0);
    }
  };
  const auto selections = [&] {
    // The space after the number matters: effSetProgram is 2, and without the space effSetChunk,
    // 24, would be counted too.
    return std::ranges::count_if(
        probe_->Calls, [](const std::string& call) { return call.starts_with(std::to_string(effSetProgram) + ' '); });
  };
  rename("Warm ");  // as in the plug-in's own editor
  probe_->Calls.clear();
  probe_->Host(probe_->Effect, audioMasterUpdateDisplay, 0, 0, nullptr, 0);
  // The new name of the current program is checked after the notification and the next Idle.
  plugin->Idle();
  EXPECT_EQ(plugin->GetProgramName(0), u"Warm 0");
  // The result is not compared, because an up-to-date name is expected only after program 1 has
  // been selected below. This call just has to manage without a selection.
  plugin->GetProgramName(1);
  EXPECT_EQ(selections(), 0) << "selections are audible";
  plugin->SetCurrentProgram(1);
  EXPECT_EQ(plugin->GetProgramName(1), u"Warm 1");

  rename("Cold ");
  probe_->Chunk = "cold";
  TMemoryStream bank;
  plugin->SaveCubasePreset(bank, false);
  bank.SetPosition(0);
  probe_->ForgetsEdits = true;
  EXPECT_TRUE(plugin->LoadCubasePreset(bank));
  EXPECT_EQ(plugin->GetProgramName(1), u"Cold 1");
  EXPECT_EQ(probe_->Chunk, "cold");
}

TEST_F(Vst2, SavesOnlyTheCurrentProgramIfThereAreTooManyValues) {
  const auto plugin = Make();
  plugin->UseOwnPrograms(true);
  probe_->Effect->numParams = 100;
  // 100 values for each of 65536 programs would be 6,553,600 values, or about 26 MB.
  probe_->Effect->numPrograms = 1 << 16;
  probe_->Calls.clear();
  // The size is that of one program: 21 + 4 + 400 + 4 + 25 = 454 bytes.
  EXPECT_EQ(Save(*plugin).size(), 21u + 4 + 4 * 100 + 4 + 25) << "only the current program";
  TMemoryStream bank;
  plugin->SaveCubasePreset(bank, false);
  // A bank needs every program, so nothing at all is written instead of a partial one.
  EXPECT_EQ(bank.Size(), 0);
  EXPECT_EQ(std::ranges::count(probe_->Calls, Vst2Call(effSetProgram, 0, 1)), 0);
}

TEST_F(Vst2, HandlesAllOpcodesOfTheHostCallback) {
  const auto plugin = Make();
  plugin->SetIOLatency(3, 4);
  plugin->SetTempo(120);
  const auto ask = [&](std::int32_t opcode, void* ptr = nullptr) {
    return probe_->Host(probe_->Effect, opcode, 0, 0, ptr, 0);
  };
  // Opcodes missing here must be answered with 0. The latencies come from SetIOLatency above, and
  // the tempo is given in units of 1/10000: 120 * 10000 = 1200000.
  const std::map<std::int32_t, std::intptr_t> answers = {
      {audioMasterVersion, 2400},
      {audioMasterPinConnected, 1},  // not connected
      {audioMasterTempoAt, 1200000},
      {audioMasterGetNumAutomatableParameters, 2560},
      {audioMasterIOChanged, 1},
      {audioMasterSizeWindow, 1},
      {audioMasterGetSampleRate, 44100},
      {audioMasterGetBlockSize, 1024},
      {audioMasterGetInputLatency, 3},
      {audioMasterGetOutputLatency, 4},
      {audioMasterWillReplaceOrAccumulate, 1},
      {audioMasterGetAutomationState, 4},
      {audioMasterGetVendorVersion, 10010},
      {audioMasterGetLanguage, 1},
  };
  // Includes numbers on both sides of the known range. The pointer is null throughout, so even the
  // opcodes that fill in a text must answer 0; with a buffer they return 1 below.
  for (std::int32_t opcode = -1; opcode < 60; ++opcode) {
    if (opcode == audioMasterGetTime || opcode == audioMasterGetDirectory) continue;  // these return addresses
    const auto known = answers.find(opcode);
    EXPECT_EQ(ask(opcode), known == answers.end() ? 0 : known->second) << opcode;
  }
  char text[64];
  EXPECT_EQ(ask(audioMasterGetVendorString, text), 1);
  EXPECT_STREQ(text, "Corvalis");
  EXPECT_EQ(ask(audioMasterGetProductString, text), 1);
  EXPECT_STREQ(text, "Vantic Wrapper");
  EXPECT_EQ(reinterpret_cast<const char*>(ask(audioMasterGetDirectory)), TestPluginsDir() + "/");

  // 1 means yes, -1 no and 0 unknown. The comparison is case-sensitive, so "SendVstMidiEvent" is
  // unknown.
  const std::pair<const char*, int> abilities[] = {
      {"sendVstMidiEvent", 1}, {"sizeWindow", 1}, {"offline", -1}, {"SendVstMidiEvent", 0}, {"", 0}};
  for (const auto& [ability, answer] : abilities) {
    EXPECT_EQ(ask(audioMasterCanDo, const_cast<char*>(ability)), answer) << ability;
  }
}

TEST_F(Vst2, LetsEditorsScaleThemselvesWhenTheyOpen) {
  const auto plugin = Make();
  const auto request = [&] { return probe_->Host(probe_->Effect, audioMasterSizeWindow, 100, 50, nullptr, 0); };
  plugin->OpenEditor(nullptr);
  EXPECT_EQ(request(), 1);
  probe_->SizeRequests = 3;
  plugin->OpenEditor(nullptr);
  // Only the first of the three requests made during OpenEditor is refused. Requests outside of it
  // are accepted, as the checks before and after show.
  EXPECT_EQ(probe_->SizeAnswers, (std::vector<std::intptr_t>{0, 1, 1}));
  EXPECT_EQ(request(), 1);
}

TEST_F(Vst2, ReportsTheMusicalTime) {
  const auto plugin = Make();
  host_.Time.Position = 9.5;
  plugin->SetTimeSignature(16, 4, 96);
  plugin->SetTempo(120);
  plugin->SetPlaying(true);
  const auto ask = [&](std::intptr_t mask) {
    // Returns a copy, because the address belongs to the host side and a later query may refill
    // the same place.
    return *reinterpret_cast<VstTimeInfo*>(probe_->Host(probe_->Effect, audioMasterGetTime, 0, mask, nullptr, 0));
  };
  const VstTimeInfo info = ask(kVstPpqPosValid | kVstBarsValid | kVstTempoValid | kVstTimeSigValid | kVstClockValid);
  EXPECT_EQ(info.ppqPos, 9.5);
  // A 4/4 bar is four quarter notes long, so position 9.5 lies in the bar that starts at 8.
  EXPECT_EQ(info.barStartPos, 8);
  EXPECT_EQ(info.tempo, 120);
  EXPECT_EQ(info.timeSigNumerator, 4);
  EXPECT_EQ(info.timeSigDenominator, 4);
  EXPECT_TRUE(info.flags & kVstTransportChanged);
  EXPECT_FALSE(info.flags & kVstTransportCycleActive);
  // The query above has already used up the report, so the flag is gone although no other state
  // has changed.
  EXPECT_FALSE(ask(0).flags & kVstTransportChanged);
  plugin->SetPlaying(false);
  plugin->SetSongPosition(0, true);
  // Stopping and moving the position happen before the same query and are reported together.
  EXPECT_TRUE(ask(0).flags & kVstTransportChanged);
  EXPECT_FALSE(ask(0).flags & kVstTransportChanged);  // each change is reported once
  EXPECT_EQ(probe_->Host(probe_->Effect, audioMasterTempoAt, 0, 0, nullptr, 0), 1200000);

  plugin->SetTimeSignature(48, 16, 96);
  const VstTimeInfo shortBar = ask(kVstTimeSigValid | kVstBarsValid);
  // 3 * 4 / 16 is 0 in integer arithmetic. The signature is therefore marked as not valid and
  // given as 4/4, while the start of the bar stays valid.
  EXPECT_EQ(shortBar.flags & (kVstTimeSigValid | kVstBarsValid), kVstBarsValid) << "some plug-ins divide by 3 * 4 / 16";
  EXPECT_EQ((std::pair{shortBar.timeSigNumerator, shortBar.timeSigDenominator}), (std::pair{4, 4}));

  host_.Time.SamplesPerClock = 919;  // 918.75
  // 209475 is exactly 228 * 918.75, so a whole clock remains. Counting with the rounded 919 would
  // give 228 * 919 - 209475 = 57 instead.
  plugin->SetSongPosition(209475, false);
  EXPECT_EQ(ask(kVstClockValid).samplesToNextClock, 919) << "the position is on a clock";
}

TEST_F(Vst2, UpdatesTheLatency) {
  const auto plugin = Make();
  probe_->Effect->initialDelay = 480;
  probe_->Host(probe_->Effect, audioMasterIOChanged, 0, 0, nullptr, 0);
  EXPECT_EQ(plugin->Latency, 480);
  EXPECT_EQ(host_.Latencies, 1);
  plugin->SetActive(true);
  probe_->Effect->initialDelay = 512;
  // Changing the block size of an active plug-in reads the delay again, without a notification
  // from the plug-in.
  plugin->SetBlockSize(512);
  EXPECT_EQ(plugin->Latency, 512);

  probe_->Host(probe_->Effect, audioMasterIOChanged, 0, 0, nullptr, 0);
  // The delay changes only after the plug-in's notification, so a value read during the callback
  // would still be 512. Idle and UpdateLatency together must report the change to 64 once.
  probe_->Effect->initialDelay = 64;
  host_.Latencies = 0;
  plugin->Idle();
  plugin->UpdateLatency(true);
  EXPECT_EQ(plugin->Latency, 64);
  EXPECT_EQ(host_.Latencies, 1) << "the change after the notification is also reported";
}

TEST_F(Vst2, AppliesNewPinsWithTheNextIdle) {
  for (const bool isTold : {true, false}) {
    const auto plugin = Make();
    plugin->SetParamValue(0, 1, false, false);
    probe_->Effect->numInputs = probe_->Effect->numOutputs = 6;
    // Notifies from another thread, as a plug-in may. In the second round nothing is announced,
    // and Idle has to notice the new pins by itself.
    if (isTold) std::thread([&] { probe_->Host(probe_->Effect, audioMasterIOChanged, 0, 0, nullptr, 0); }).join();
    // The count may not change before Idle, since callers still pass four buffers.
    ASSERT_EQ(plugin->ChannelCount(false), 4);
    std::array<std::array<float, 8>, 4> buffers;
    float* channels[] = {buffers[0].data(), buffers[1].data(), buffers[2].data(), buffers[3].data()};
    for (auto& buffer : buffers) buffer.fill(1);
    plugin->Process(channels, channels, 8);
    // The buffers were filled with 1, so this 0 was written by Process: it gives silence while the
    // pins do not match.
    EXPECT_EQ(buffers[3][7], 0);
    plugin->Idle();
    EXPECT_EQ(plugin->ChannelCount(false), 6);
    // Six pins without arrangements form three pairs.
    EXPECT_EQ(plugin->Outputs.Count(), 3);
  }
}

TEST_F(Vst2, KeepsTheTimeOfEachThreadSeparately) {
  const auto plugin = Make();
  std::set<std::intptr_t> places;
  const auto ask = [&] { return probe_->Host(probe_->Effect, audioMasterGetTime, 0, 0, nullptr, 0); };
  places.insert(ask());
  // The threads are nested so that all three are alive at once; the storage of a finished thread
  // could be reused at the same address. Each waits for the one it started, so the set needs no
  // lock.
  std::thread([&] {
    places.insert(ask());
    std::thread([&] { places.insert(ask()); }).join();
  }).join();
  EXPECT_EQ(places.size(), 3u);
}

TEST_F(Vst2, ReportsValuesThatThePluginAppliesLate) {
  probe_->Chunks = true;
  const auto plugin = Make();
  const auto set = [&](float value) { probe_->Effect->setParameter(probe_->Effect, 1, value); };
  const auto reportAndSet = [&](float value) {
    // Announces the value before it is applied. The wrapper then still reads the old one, which is
    // why 0.25 is reported first and 0.75 follows with Idle.
    probe_->Host(probe_->Effect, audioMasterAutomate, 1, 0, nullptr, value);
    set(value);  // as the plug-in's audio thread does
  };
  set(0.25f);
  reportAndSet(0.75f);
  plugin->Idle();
  // A second Idle must not report the same value again.
  plugin->Idle();
  EXPECT_EQ(host_.Params, (std::vector<std::pair<int, float>>{{1, 0.25f}, {1, 0.75f}}));

  host_.Params.clear();
  probe_->OnSetChunk = [&] { reportAndSet(0.5f); };
  // No Idle follows, so both the old value and the late 0.5 must have been reported by the time
  // Load returns.
  Load(*plugin, Save(*plugin));
  EXPECT_EQ(host_.Params, (std::vector<std::pair<int, float>>{{1, 0.75f}, {1, 0.5f}})) << "before the state is loaded";
}

TEST_F(Vst2, HandlesCallsOfAClosedPlugin) {
  probe_->StaysAfterClose = true;
  TPluginRecord record = MakePluginRecord(PluginKind::Vst2Effect, u"Probe", path_);
  record.SubPluginId = 0x41424344;
  record.Flags = PluginRecordFlag::SubPlugin;
  auto plugin = std::make_unique<TVSTPlugin>(&host_, record, THostSettings());
  // The exchange keeps TearDown from releasing the handle again. From here on the test relies on
  // the plug-in object, and then on the probe, to keep the code loaded.
  FreeLibrary(std::exchange(library_, nullptr));
  plugin.reset();  // the plug-in's code remains loaded
  // A plug-in that is closed gets 0 even though its record has an identifier. The version is still
  // answered, as it does not depend on a plug-in object.
  EXPECT_EQ(probe_->Host(probe_->Effect, audioMasterCurrentId, 0, 0, nullptr, 0), 0);
  EXPECT_EQ(probe_->Host(probe_->Effect, audioMasterUpdateDisplay, 0, 0, nullptr, 0), 0);
  EXPECT_EQ(probe_->Host(probe_->Effect, audioMasterVersion, 0, 0, nullptr, 0), 2400);
  probe_->StaysAfterClose = false;
  // The wrapper is gone, so the test closes the probe itself, after allowing it to go away.
  probe_->Effect->dispatcher(probe_->Effect, effClose, 0, 0, nullptr, 0);
}

TEST_F(Vst2, IgnoresImplausibleCounts) {
  const auto plugin = Make();
  AEffect& effect = *probe_->Effect;
  effect.numInputs = effect.numOutputs = effect.numPrograms = 1'000'000;
  probe_->Calls.clear();
  probe_->Host(&effect, audioMasterIOChanged, 0, 0, nullptr, 0);
  plugin->Idle();
  // The implausible pin count is ignored as a whole, while the program count is limited to 65536.
  EXPECT_EQ(plugin->ChannelCount(false), 4);
  EXPECT_EQ(plugin->ProgramCount, 65536);
  // Rules out one call per program, which would mean thousands here.
  EXPECT_LT(probe_->Calls.size(), 20u);
}

TEST_F(Vst2, RejectsImplausiblePinCounts) {
  probe_->Pins = INT32_MAX;
  EXPECT_FALSE(TVSTPlugin(&host_, MakePluginRecord(PluginKind::Vst2Effect, u"Probe", path_), THostSettings()).Valid);
}

TEST(ConvertBarDisplay, ConvertsOnlyMeters) {
  const String meter = String(10, char16_t(127)) + String(9, u'-');
  // Ten bars and nine dashes, 19 characters, are converted. One more dash makes 20, and the text
  // comes back unchanged.
  EXPECT_EQ(ConvertBarDisplay(meter, u'|', u'\''), String(10, u'|') + String(9, u'\''));
  EXPECT_EQ(ConvertBarDisplay(meter + u"-", u'|', u'\''), meter + u"-");
}
