/*
 * Drives TVST3Plugin with a probe plug-in whose library the fixture loads as well, so that a test
 * can set what the plug-in answers and read what it was told. Requests enter through the probe's
 * handler and are followed by Idle. MIDI messages, notes and parameter values wait for the next
 * Process, where the probe records them with their frame offsets. SetUp opens a plug-in on a
 * cleared probe, and TearDown closes it before the library. Packed MIDI messages hold the status
 * in the lowest byte and the two data bytes above it.
 */
#include <gmock/gmock.h>

#include <array>
#include <bit>
#include <chrono>

#include "bindings/DynamicLibrary.h"
#include "hosting/PluginKinds.h"
#include "platform/Files.h"
#include "platform/ShellFolders.h"
#include "plugins/Vst3Probe/Vst3Probe.h"
#include "support/HomeFolder.h"
#include "support/Paths.h"
#include "vst/Vst3Plugin.h"
#include "vst/VstPresetFile.h"

// Tests how VST 3 plug-ins are called, with a plug-in that records the calls.

namespace meshlo {
namespace {

using testing::ElementsAre;
using testing::Pair;

class Vst3Host : public testing::Test {
 protected:
  // Plays the host and notes what reaches it. MuteSolo holds two bits, 1 for mute and 2 for solo,
  // so turning solo off changes 3 to 1.
  struct : TBaseAudioPluginHost {
    std::vector<std::uint32_t> Midi;
    std::vector<int> Commands;
    std::int32_t MuteSolo = 3;
    double Quarters = 0;
    int Latencies = 0;
    void LatencyChanged() override { ++Latencies; }
    void GetTimeInfo(std::uint32_t, TTimeInfo& info) override { info.Position = Quarters; }
    void OutputMidiMessage(std::uint32_t message) override { Midi.push_back(message); }
    // Items 0 and 1 exist; the false for item 2 ends the menu.
    bool GetParamMenu(int, int item, TParamMenuLine& line) override {
      line = {item ? u"-" : u"&Reset", 0};
      return item < 2;
    }
    void ParamMenuCommand(int, int item) override {
      // Recorded before the exception, so that a failing command still shows up in Commands.
      Commands.push_back(item);
      if (item == 1) throw Exception("Nothing to reset");
    }
    // A float such as the pan travels as its bit pattern in the integer result. A send level
    // answers with the index of the send, which reveals whether the right one was asked for.
    std::int32_t GetChannelValue(int kind, int send) override {
      constexpr int color = 2, pan = 7, sendLevel = 10;
      return kind == color       ? 0x332211
             : kind == pan       ? std::bit_cast<std::int32_t>(-1.0f)
             : kind == sendLevel ? send
                                 : MuteSolo;
    }
    void SetChannelValue(int, std::int64_t value) override { MuteSolo = static_cast<std::int32_t>(value); }
  } host_;

  void SetUp() override {
    library_ = LoadLibrary(path_);
    ASSERT_TRUE(library_);
    // The probe lives inside the plug-in's library, and the fixture's own handle keeps it readable
    // after plugin_ is gone. It is shared by the tests, so it must be cleared before the plug-in
    // opens.
    probe_ = Entry<GetVst3Probe>(library_, "GetProbe")();
    *probe_ = {};
    plugin_ = std::make_unique<TVST3Plugin>(&host_, MakePluginRecord(PluginKind::Vst3Effect, u"Probe", path_),
                                            THostSettings());
    ASSERT_TRUE(plugin_->Valid) << ToUtf8(plugin_->ErrorText);
  }
  void TearDown() override {
    // The plug-in goes first because closing it still runs code of the library.
    plugin_.reset();
    FreeLibrary(library_);
  }

  /// Processes a block with a constant input, and twice its value in the side chain. Returns a sample of the first
  /// output.
  float Process(int frames = 8) {
    // Buffers 0 and 1 are the main input at 0.25, buffer 2 is the side chain at 0.5, and 3 and 4
    // are the outputs. They hold 8 frames, so a larger block would overrun them. The output is
    // 0.25 times Level, for example 0.125 at Level 0.5.
    std::array<std::array<float, 8>, 5> buffers{};
    buffers[0].fill(0.25f);
    buffers[1].fill(0.25f);
    buffers[2].fill(0.5f);
    float* inputs[] = {buffers[0].data(), buffers[1].data(), buffers[2].data()};
    float* outputs[] = {buffers[3].data(), buffers[4].data()};
    plugin_->Process(inputs, outputs, frames);
    // This is the last of the 8 frames. Shorter blocks end before it, so the tests that use them
    // ignore the result.
    return buffers[3][7];
  }
  /// Maps MIDI controllers to the parameters Level and Bend.
  void MapControllers(int level, int bend = -1) {
    probe_->LevelController = level;
    probe_->BendController = bend;
    // Idle follows the request so that the new assignment is in force before a test sends
    // messages. The default of -1 matches no controller number and leaves Bend unmapped.
    probe_->Handler->restartComponent(vst3::kMidiCCAssignmentChanged);
    plugin_->Idle();
  }

  const String path_ = ToUtf16(TestPluginsDir() + "/Vst3Probe.so");
  LibraryHandle library_ = nullptr;
  Vst3Probe* probe_ = nullptr;
  std::unique_ptr<TVST3Plugin> plugin_;
};

TEST_F(Vst3Host, OpensAndClosesInOrderAndReleasesEverything) {
  plugin_->SetActive(true);
  EXPECT_EQ(probe_->LiveObjects, 2);
  plugin_.reset();
  // This call is removed because the test does not prescribe its place in the sequence.
  std::erase(probe_->Calls, "side chain off");
  EXPECT_THAT(probe_->Calls, ElementsAre("component initialize", "controller initialize", "handler", "set up", "active",
                                         "inactive", "no handler", "controller terminate", "component terminate"));
  EXPECT_EQ(probe_->LiveObjects, 0);
}

TEST_F(Vst3Host, ReportsThatAFileContainsAnotherPlugin) {
  TPluginRecord record = MakePluginRecord(PluginKind::Vst3Effect, u"Lost", path_);
  // The changed ID matches no class of the file, so opening must fail and the error has to name
  // the plug-in that is there instead.
  record.ClassId[0] = 1;
  const TVST3Plugin lost(&host_, record, THostSettings());
  EXPECT_FALSE(lost.Valid);
  EXPECT_THAT(ToUtf8(lost.ErrorText), testing::EndsWith("now contains another plug-in, \"Probe\"."));
}

TEST_F(Vst3Host, IgnoresImplausibleCounts) {
  probe_->Parameters = INT32_MAX;
  probe_->Handler->restartComponent(vst3::kParamTitlesChanged);
  plugin_->Idle();
  EXPECT_EQ(plugin_->ParamCount, 3);  // all others repeat these three
  // The probe now claims over two billion classes. Opening must still finish and find the recorded
  // plug-in among them.
  probe_->Classes = INT32_MAX;
  EXPECT_TRUE(TVST3Plugin(&host_, plugin_->Record, THostSettings()).Valid);
}

TEST_F(Vst3Host, DeactivatesThePluginToChangeBuses) {
  // This first block activates the plug-in, so the change of buses has something to deactivate.
  // Afterwards the side chain is added to the main input: 0.25 + 0.5 = 0.75.
  EXPECT_EQ(Process(), 0.25f);
  probe_->Calls.clear();
  plugin_->SetBusActive(true, 1, true);
  ASSERT_GE(probe_->Calls.size(), 3u);
  EXPECT_EQ(probe_->Calls.front(), "inactive");
  EXPECT_EQ(probe_->Calls[1], "side chain on");
  EXPECT_EQ(probe_->Calls.back(), "active");
  EXPECT_EQ(Process(), 0.75f);
}

TEST_F(Vst3Host, ConvertsControllerOutputToMidiMessages) {
  // Numbers below 128 are ordinary controllers, and those from 128 on select another kind of
  // message. For example, {129, 2, 1, 64} is a pitch bend on channel index 2: status 0xE2, then
  // 0x01 and 0x40, packed as 0x4001E2. Channel pressure and program changes use one data byte, so
  // their top byte stays 0.
  const std::pair<vst3::LegacyMIDICCOutEvent, std::uint32_t> cases[] = {
      {{7, 2, 100, 0}, 0x6407B2}, {{128, 2, 90, 0}, 0x005AD2},  {{129, 2, 1, 64}, 0x4001E2},
      {{130, 2, 5, 0}, 0x0005C2}, {{131, 2, 60, 70}, 0x463CA2},
  };
  std::vector<std::uint32_t> expected;
  for (const auto& [controller, message] : cases) {
    vst3::Event event{};
    event.type = vst3::kLegacyMIDICCOutEvent;
    event.midiCCOut = controller;
    probe_->Output.push_back(event);
    expected.push_back(message);
  }
  Process();
  EXPECT_EQ(host_.Midi, expected);
}

TEST_F(Vst3Host, ReadsTheMidiMappingInAdvance) {
  constexpr std::uint32_t volume = 0x7F07B3, expression = 0x7F0BB3;
  // The counter must stand still while messages are sent, which proves that the mapping was read
  // before. Volume is mapped to Level and gives 127 / 127 = 1.0, while the unmapped expression
  // leaves no change.
  const int queries = probe_->MappingQueries;
  constexpr int port = 3;  // the host has more ports than the plug-in
  plugin_->SendMidiMessage(port, volume, 0);
  plugin_->SendMidiMessage(port, expression, 0);
  EXPECT_EQ(probe_->MappingQueries, queries);
  Process();
  EXPECT_THAT(probe_->Changes, ElementsAre(Pair(Vst3Probe::Level, 1.0)));

  probe_->Changes.clear();
  // After the remapping, controller 7 must no longer reach Level; a stale copy of the mapping
  // would show up here.
  MapControllers(11);
  plugin_->SendMidiMessage(0, volume, 0);
  Process();
  EXPECT_TRUE(probe_->Changes.empty());
}

TEST_F(Vst3Host, ClampsPitchBendToTheRangeOfTheWheel) {
  MapControllers(7, vst3::kPitchBend);
  // The wheel spans 2 semitones each way at first, so 100 cents give 0.5 + 100 / 400 = 0.75. An
  // octave exceeds that and is clamped to 1.0 or 0.0.
  for (const int cents : {100, 1200, -1200}) {
    plugin_->SetPitchBend(cents);
    Process();
  }
  EXPECT_THAT(probe_->Changes,
              ElementsAre(Pair(Vst3Probe::Bend, 0.75), Pair(Vst3Probe::Bend, 1.0), Pair(Vst3Probe::Bend, 0.0)));
  probe_->Changes.clear();
  // With 12 semitones, 100 cents give 0.5 + 100 / 2400 = 13 / 24. A range of 0 acts like the
  // initial 2 semitones and gives 0.75 again.
  for (const int range : {12, 0}) {
    plugin_->SetPitchBendRange(range);
    plugin_->SetPitchBend(100);
    Process();
  }
  EXPECT_THAT(probe_->Changes, ElementsAre(Pair(Vst3Probe::Bend, 13.0 / 24), Pair(Vst3Probe::Bend, 0.75)));
}

/// Registered parameters and messages that end notes need their order, too.
TEST_F(Vst3Host, KeepsTheOrderOfNotesAndPedalsInABlock) {
  constexpr std::uint32_t off = 0x0000B0, on = 0x7F00B0, end = 0x403C80;
  for (const int controller : {6, 38, 64, 66, 96, 101, 120, 127}) {
    MapControllers(controller);
    const auto number = static_cast<std::uint32_t>(controller) << 8;
    // All five messages are sent for frame 0 and must be spread out. The first note end stays at
    // 0, the pedal's release moves to 1 to come after it, and the second note end can share frame
    // 1. The pedal's press and the last note end follow at 2.
    for (const std::uint32_t message : {end, off | number, end, on | number, end}) {
      plugin_->SendMidiMessage(0, message, 0);
    }
    Process();
    EXPECT_THAT(probe_->Changes, ElementsAre(Pair(Vst3Probe::Level, 0.0), Pair(Vst3Probe::Level, 1.0))) << controller;
    EXPECT_EQ(probe_->LastChange, 2);
    std::vector<int> ends;
    for (const vst3::Event& event : probe_->Input) ends.push_back(event.sampleOffset);
    EXPECT_THAT(ends, ElementsAre(0, 1, 2)) << "a pedal applies before the notes of its frame";
    probe_->Changes.clear();
    probe_->Input.clear();
  }
}

TEST_F(Vst3Host, StartsNotesBeforeALaterProgramChange) {
  constexpr std::uint32_t first = 0x0000C0, last = 0x0003C0, start = 0x643C90;
  // The second program change must not overtake the note before it, so it moves to frame 1 and
  // takes the last note along. Program 3 is the value 3 / 3 = 1.0 and program 0 is 0.0.
  for (const std::uint32_t message : {last, start, first, start}) plugin_->SendMidiMessage(0, message, 0);
  Process();
  EXPECT_THAT(probe_->Changes, ElementsAre(Pair(Vst3Probe::Program, 1.0), Pair(Vst3Probe::Program, 0.0)));
  EXPECT_EQ(probe_->LastChange, 1);
  ASSERT_EQ(probe_->Input.size(), 2u);
  EXPECT_EQ(probe_->Input[0].sampleOffset, 0);
  EXPECT_EQ(probe_->Input[1].sampleOffset, 1);
}

TEST_F(Vst3Host, DefersMessagesThatDoNotFitIntoABlock) {
  constexpr std::uint32_t up = 0x0040B0, down = 0x7F40B0, start = 0x643C90;
  MapControllers(64);
  // One change of Level fits into a frame, so 19 messages need 19 frames, and two blocks of 8
  // leave three of them. The note behind them has to wait as well, or it would sound with the
  // wrong pedal position.
  for (int i = 0; i < 19; ++i) plugin_->SendMidiMessage(0, i % 2 ? down : up, 0);
  plugin_->SendMidiMessage(0, start, 0);
  Process();
  EXPECT_EQ(probe_->Changes.size(), 8u);
  // Sent while others wait, this message must queue up behind the note. In the third block the
  // three remaining changes take frames 0 to 2 with the first note at 2, and this one takes frame
  // 3 together with the second note.
  plugin_->SendMidiMessage(0, down, 0);
  Process();
  EXPECT_EQ(probe_->Changes.size(), 16u);
  EXPECT_THAT(probe_->Input, testing::IsEmpty());
  plugin_->SendMidiMessage(0, start, 0);
  Process();
  EXPECT_EQ(probe_->Changes.size(), 20u);
  ASSERT_EQ(probe_->Input.size(), 2u);
  EXPECT_EQ(probe_->Input[0].sampleOffset, 2);
  EXPECT_EQ(probe_->Input[1].sampleOffset, 3);

  // The count is odd, so the last message is a release, and its value 0 has to survive whatever is
  // dropped to catch up. The loop runs 65 blocks, or 520 frames, just past the limit of 512.
  for (int i = 0; i < 9999; ++i) plugin_->SendMidiMessage(0, i % 2 ? down : up, 0);
  plugin_->SendMidiMessage(0, start, 0);
  for (int block = 0; block <= 512 / 8; ++block) Process();
  EXPECT_EQ(probe_->Input.size(), 3u) << "thousands of messages delay a note by no more than 512 frames";
  EXPECT_EQ(probe_->Changes.back().second, 0);
  plugin_->SendMidiMessage(0, down, 0);
  Process();
  EXPECT_EQ(probe_->LastChange, 0) << "nothing is waiting any more";
}

TEST_F(Vst3Host, CatchesUpWithMessagesDuringAutomation) {
  constexpr std::uint32_t up = 0x0040B0, start = 0x643C90;
  MapControllers(64);
  for (int i = 0; i < 5; ++i) plugin_->SendMidiMessage(0, up, 0);
  for (int block = 0; block < 10; ++block) {
    // Other parameters change in each one-frame block, which must not keep the five pedal messages
    // waiting. A backlog would hold the note back beyond the final block of one frame.
    for (const vst3::ParamID id : {Vst3Probe::Program, Vst3Probe::Bend}) plugin_->QueueParamChange(id, 0, 0.1 * block);
    Process(1);
  }
  plugin_->SendMidiMessage(0, start, 0);
  Process(1);
  EXPECT_EQ(probe_->Input.size(), 1u);
}

/// The first block has no frames, but still delivers what is due at its start.
TEST_F(Vst3Host, KeepsTheOrderOfRegisteredParametersAndLaterChanges) {
  constexpr std::uint32_t select = 0x0065B0, set = 0x0C06B0, close = 0x7F65B0;
  MapControllers(101, 6);
  for (const std::uint32_t message : {select, set, close}) plugin_->SendMidiMessage(0, message, 0);
  // Set after the messions were sent, so this value must also arrive after them, although it does
  // not come from MIDI.
  plugin_->SetParamValue(plugin_->ParamIndexOf(Vst3Probe::Program), 1, false, false);
  for (const int frames : {0, 1, 1}) Process(frames);
  EXPECT_THAT(probe_->Changes, ElementsAre(Pair(Vst3Probe::Level, 0.0), Pair(Vst3Probe::Bend, 12 / 127.0),
                                           Pair(Vst3Probe::Level, 1.0), Pair(Vst3Probe::Program, 1.0)));

  constexpr std::uint32_t down = 0x0000E0, reset = 0x0079B0, middle = 0x4000E0;
  MapControllers(121, vst3::kPitchBend);
  probe_->Changes.clear();
  // Two bends of the same parameter surround a reset of the controllers, and the reset may not
  // slip past either. All three must fit into two blocks of one frame.
  for (const std::uint32_t message : {down, reset, middle}) plugin_->SendMidiMessage(0, message, 0);
  for (int block = 0; block < 2; ++block) Process(1);
  EXPECT_THAT(probe_->Changes,
              ElementsAre(Pair(Vst3Probe::Bend, 0.0), Pair(Vst3Probe::Level, 0.0), Pair(Vst3Probe::Bend, 0.5)));
}

TEST_F(Vst3Host, ReadsTheLatencyOnActivation) {
  probe_->Latency = 32;
  plugin_->SetActive(true);
  EXPECT_EQ(plugin_->Latency, 32);
  probe_->Latency = 64;
  probe_->Handler->restartComponent(vst3::kLatencyChanged);
  plugin_->Idle();
  EXPECT_EQ(plugin_->Latency, 64);
  // Cleared so that a second Idle shows whether the request was used up by the first.
  probe_->Calls.clear();
  plugin_->Idle();
  EXPECT_THAT(probe_->Calls, testing::IsEmpty()) << "no further restart";
}

TEST_F(Vst3Host, DoesNotReadTheLatencyInBlocks) {
  Process();  // activates the plug-in
  const int queries = probe_->LatencyQueries;
  Process();
  EXPECT_EQ(probe_->LatencyQueries, queries) << "some plug-ins permit this only on the main thread";
}

TEST_F(Vst3Host, StopsRestartingForUnchangedLatencies) {
  plugin_->SetActive(true);
  // Counts deactivations, since a restart has to switch the plug-in off. The first report costs
  // one restart even though the latency is unchanged; after a run of such empty reports there must
  // be none.
  const auto restartsAfterReport = [&] {
    probe_->Calls.clear();
    probe_->Handler->restartComponent(vst3::kParamValuesChanged | vst3::kLatencyChanged);
    plugin_->Idle();
    return std::ranges::count(probe_->Calls, "inactive");
  };
  EXPECT_EQ(restartsAfterReport(), 1);
  probe_->Latency = 64;
  restartsAfterReport();
  EXPECT_EQ(plugin_->Latency, 64) << "after a real change";
  for (int i = 0; i < 10; ++i) restartsAfterReport();
  EXPECT_EQ(restartsAfterReport(), 0);
}

TEST_F(Vst3Host, ReportsALatencyThatChangesWithTheBuses) {
  plugin_->SetActive(true);
  probe_->HasLatencyNow = true;
  probe_->Latency = 64;
  // Both flags come in one request, yet the host may hear of the new latency only once.
  probe_->Handler->restartComponent(vst3::kIoChanged | vst3::kLatencyChanged);
  plugin_->Idle();
  EXPECT_EQ(plugin_->Latency, 64);
  EXPECT_EQ(host_.Latencies, 1);
}

TEST_F(Vst3Host, SendsTheMusicalTimeOfNotes) {
  plugin_->SetSampleRate(400);
  plugin_->NoteOn({.FrameOffset = 4});
  // The song position and the tempo are set after NoteOn, so the note's time has to be worked out
  // in Process. Frame 4 at 400 Hz is 0.01 s, which is 0.01 quarters at 60 BPM, added to the host's
  // 20.
  host_.Quarters = 20;  // the song had other tempos before
  plugin_->SetTempo(60);
  Process();
  ASSERT_EQ(probe_->Input.size(), 1u);
  EXPECT_NEAR(probe_->Input[0].ppqPosition, 20.01, 1e-9);
}

/// Some plug-ins divide by the integer 4 * numerator / denominator.
TEST_F(Vst3Host, ReportsNoTimeSignatureForVeryShortBars) {
  // In integers, 4 * 3 / 16 and 4 * 1 / 5 are 0, so these signatures are withheld. 4 * 4 / 16 and
  // 4 * 1 / 4 are 1 and may be reported.
  for (const auto& [beats, steps, isReported] :
       {std::tuple{3, 16, false}, {4, 16, true}, {1, 4, true}, {1, 5, false}}) {
    plugin_->SetTimeSignature(beats * steps, steps, 96);
    Process();
    EXPECT_EQ((probe_->TimeFlags & vst3::kTimeSigValid) != 0, isReported) << beats << "/" << steps;
  }
}

TEST_F(Vst3Host, SendsTheTimeOfTheSystemsClock) {
  const auto now = [] { return std::chrono::steady_clock::now().time_since_epoch().count(); };
  // The block is bracketed by two readings in raw clock ticks, so the reported time has to match
  // the steady clock in both origin and unit.
  const std::int64_t before = now();
  Process();
  EXPECT_GE(probe_->SystemTime, before);
  EXPECT_LE(probe_->SystemTime, now());
}

TEST_F(Vst3Host, SendsOutputValuesOnlyToTheController) {
  const int level = plugin_->ParamIndexOf(Vst3Probe::Level);
  probe_->OutputLevel = 0.25;
  Process();
  probe_->OutputLevel = -1;
  // The host sees the plug-in's output value right after the block; the controller is checked
  // after Idle.
  EXPECT_EQ(plugin_->GetParamValue(level), 0.25f);
  plugin_->Idle();
  EXPECT_EQ(plugin_->Controller()->getParamNormalized(Vst3Probe::Level), 0.25);
  Process();
  EXPECT_TRUE(probe_->Changes.empty());  // the processor does not receive its own value
}

TEST_F(Vst3Host, SelectsProgramsWithTheParameterOfTheirUnit) {
  ASSERT_GE(plugin_->ProgramCount, 4);
  // The probe has four programs of its own, so index 3 becomes 3 / 3 = 1.0 on the Program
  // parameter.
  plugin_->SetCurrentProgram(3);
  Process();
  EXPECT_THAT(probe_->Changes, ElementsAre(Pair(Vst3Probe::Program, 1.0)));
}

TEST_F(Vst3Host, ListsTheSameProgramsOnlyOnce) {
  const std::int32_t programs = plugin_->ProgramCount;
  EXPECT_EQ(probe_->ProgramNameQueries, 0) << "some plug-ins need seconds to return all names";
  probe_->ProgramLists = 16;  // one for each MIDI channel
  // Without banks the 16 lists are equal and count once. With banks they differ, which gives 16 *
  // 4 = 64 programs.
  for (const bool hasBanks : {false, true}) {
    probe_->HasBanks = hasBanks;
    plugin_->RequestPrograms();
    plugin_->Idle();
    EXPECT_EQ(plugin_->ProgramCount, hasBanks ? 16 * programs : programs);
  }
}

TEST_F(Vst3Host, AppliesAProgramChangeAtItsFrame) {
  constexpr std::uint32_t lastProgram = 0x0003C0;
  plugin_->SendMidiMessage(0, lastProgram, 4);
  Process();
  EXPECT_THAT(probe_->Changes, ElementsAre(Pair(Vst3Probe::Program, 1.0)));
  EXPECT_EQ(probe_->LastChange, 4);
}

TEST_F(Vst3Host, ListsPresetFilesAfterThePluginsOwnPrograms) {
  const HomeFolder home;
  const String folder = GetHomeFolder() + u"/.vst3/presets/Maker/Probe/";
  ASSERT_TRUE(ForceDirectories(folder));
  plugin_->SetParamValue(0, 0.5f, false, false);
  Process();
  {
    // The inner scope closes the file before the plug-in searches the folder.
    TFileStream file(folder + u"Quiet.vstpreset", FileMode::Create);
    ASSERT_TRUE(plugin_->SaveVstPreset(file));
  }
  // Moves Level away from the saved 0.5, so that the 0.125 further down can only come from the
  // preset.
  plugin_->SetParamValue(0, 1, false, false);
  plugin_->RequestPrograms();
  plugin_->Idle();
  ASSERT_EQ(plugin_->ProgramCount, 5);
  EXPECT_EQ(plugin_->GetProgramName(4), u"VST - User/Quiet");
  String name = u"Loud";
  plugin_->SetProgramName(4, name, true);
  EXPECT_EQ(name, u"VST - User/Quiet") << "programs cannot be renamed";
  plugin_->SetCurrentProgram(4);
  EXPECT_EQ(plugin_->GetCurrentProgram(), 4);
  EXPECT_EQ(Process(), 0.125f);
  // Two different lists make eight programs of the plug-in itself. The preset file moves from
  // index 4 to 8, and the current program has to move with it.
  probe_->HasBanks = true;
  probe_->ProgramLists = 2;
  plugin_->RequestPrograms();
  plugin_->Idle();
  EXPECT_EQ(plugin_->GetCurrentProgram(), 8);
}

TEST_F(Vst3Host, SavesADescriptionWithAPreset) {
  constexpr std::string_view text = "<MetaInfo/>";
  TMemoryStream preset;
  ASSERT_TRUE(plugin_->SaveVstPreset(preset, text));
  const auto file = TVSTPresetFile::Read(preset);
  const auto info = file->Data(TVSTPresetFile::Block::MetaInfo);
  EXPECT_TRUE(std::ranges::equal(info, std::as_bytes(std::span(text))));
  // The description must not stop the preset from loading. The stream is passed on without
  // rewinding, as in the other preset tests.
  EXPECT_TRUE(plugin_->LoadVstPreset(preset));
}

TEST_F(Vst3Host, ReturnsToAStoredState) {
  plugin_->RestoreStoredState();
  EXPECT_EQ(Process(), 0.25f) << "none is stored yet";
  plugin_->SetParamValue(0, 0.5f, false, false);
  plugin_->StoreState();
  // The second round shows that restoring does not use up the stored state.
  for (int i = 0; i < 2; ++i) {
    plugin_->SetParamValue(0, 1, false, false);
    EXPECT_EQ(Process(), 0.25f);
    plugin_->RestoreStoredState();
    EXPECT_EQ(Process(), 0.125f);
  }
}

TEST_F(Vst3Host, PresetsReplaceEarlierParameterChanges) {
  const int level = plugin_->ParamIndexOf(Vst3Probe::Level);
  plugin_->SetParamValue(level, 0.5f, false, false);
  Process();
  TMemoryStream preset;
  ASSERT_TRUE(plugin_->SaveVstPreset(preset));
  // No block runs before the preset is loaded, so this change is still waiting. If loading did not
  // discard it, the next block would return 0.25 instead of 0.125.
  plugin_->SetParamValue(level, 1, false, false);
  ASSERT_TRUE(plugin_->LoadVstPreset(preset));
  EXPECT_EQ(plugin_->GetParamValue(level), 0.5f);
  EXPECT_EQ(Process(), 0.125f);

  // Some plug-ins return an error although they have accepted the state.
  probe_->SetState = Vst3Probe::Refusal;
  plugin_->SetParamValue(level, 1, false, false);
  EXPECT_TRUE(plugin_->LoadVstPreset(preset));
  EXPECT_EQ(plugin_->GetParamValue(level), 0.5f);
}

TEST_F(Vst3Host, RestoresValuesOfTheVst2VersionTwiceBeforeABlock) {
  TMemoryStream state;
  state.Put(std::int32_t{1});
  state.Put(0.5f);
  // The second load arrives before a block has delivered the first one. The stream holds the
  // number of values and then the values as floats, and is rewound for each load.
  for (int i = 0; i < 2; ++i) {
    state.SetPosition(0);
    EXPECT_TRUE(plugin_->LoadVst2Chunk(state, 0, 1));
    plugin_->Idle();
  }
  EXPECT_EQ(Process(), 0.125f);
}

TEST_F(Vst3Host, PresetsDoNotReplacePedalPositions) {
  constexpr std::uint32_t down = 0x7F40B0;
  probe_->Parameters = 3;
  probe_->Handler->restartComponent(vst3::kParamTitlesChanged);
  // Bend now follows the sustain pedal. Loading the preset must drop the waiting change of Level
  // but keep the pedal's, because a pedal's position belongs to the player and not to the sound.
  MapControllers(7, 64);
  TMemoryStream preset;
  ASSERT_TRUE(plugin_->SaveVstPreset(preset));
  plugin_->SetParamValue(plugin_->ParamIndexOf(Vst3Probe::Level), 1, false, false);
  plugin_->SendMidiMessage(0, down, 0);
  ASSERT_TRUE(plugin_->LoadVstPreset(preset));
  EXPECT_EQ(plugin_->GetParamValue(plugin_->ParamIndexOf(Vst3Probe::Bend)), 1);
  Process();
  EXPECT_THAT(probe_->Changes, ElementsAre(Pair(Vst3Probe::Bend, 1.0)));
}

TEST_F(Vst3Host, KeepsItsSettingsWhenASavedStateIsIncomplete) {
  const int level = plugin_->ParamIndexOf(Vst3Probe::Level);
  plugin_->SetParamValue(level, 0.5f, false, false);
  Process();
  TMemoryStream state;
  ASSERT_TRUE(plugin_->SaveRestoreState(state, true));
  plugin_->SetParamValue(level, 0.25f, false, false);
  Process();
  // Adds up to 96 bytes, which ends the copy in the middle of the data. Had any of it been
  // applied, Level could be back at 0.5; the expected 0.25 * 0.25 = 0.0625 shows the current
  // settings untouched.
  constexpr std::size_t halfOfTheComponent = 4 + (12 + 64) + 12 + 4;
  TMemoryStream cut(std::as_const(state).Bytes().first(halfOfTheComponent));
  EXPECT_FALSE(plugin_->SaveRestoreState(cut, false));
  EXPECT_EQ(Process(), 0.0625f);
}

TEST_F(Vst3Host, MenusOutliveTheirPluginAndReleaseItsTargets) {
  struct Target : Vst3Object<vst3::IContextMenuTarget> {
    int Chosen = 0;
    vst3::tresult executeMenuItem(std::int32_t tag) override { return Chosen = tag, vst3::kResultOk; }
  };
  const auto target = MakeVst3Object<Target>();
  const PluginRef<vst3::IComponentHandler> handler(probe_->Handler);
  // PluginRef releases its pointer at the end, so the handler borrowed from the probe needs a
  // reference of its own.
  handler->addRef();
  auto handler3 = handler.Query<vst3::IComponentHandler3>();
  ASSERT_TRUE(handler3);
  const vst3::ParamID level = Vst3Probe::Level;
  // This is not a view, just a pointer that is not null, so nothing may call through it.
  auto* anyView = reinterpret_cast<vst3::IPlugView*>(this);
  const PluginRef<vst3::IContextMenu> menu(handler3->createContextMenu(anyView, &level));
  EXPECT_EQ(menu->addItem({u"Own", 9, 0}, target.get()), vst3::kResultOk);
  // The host's two lines come first and the added item last, so index 3 is already out of range.
  ASSERT_EQ(menu->getItemCount(), 3);
  vst3::ContextMenuItem item;
  vst3::IContextMenuTarget* itsTarget = nullptr;
  menu->getItem(0, item, &itsTarget);
  EXPECT_EQ(TextOf(item.name), u"Reset");
  itsTarget->executeMenuItem(item.tag);
  EXPECT_EQ(itsTarget->executeMenuItem(1), vst3::kInternalError);  // exceptions do not reach the plug-in
  EXPECT_THAT(host_.Commands, ElementsAre(0, 1));
  EXPECT_EQ(menu->getItem(3, item, &itsTarget), vst3::kInvalidArgument);

  // The test still holds the handler and the menu. Both must stay callable without their plug-in,
  // and the menu must let go of its targets.
  plugin_.reset();
  EXPECT_EQ(menu->getItemCount(), 0);
  EXPECT_EQ(menu->addItem({u"Own", 9, 0}, target.get()), vst3::kResultFalse);
  EXPECT_EQ(handler3->createContextMenu(anyView, &level), nullptr);
  EXPECT_EQ(target->addRef(), 2u);  // the test's reference and this one
  target->release();
}

TEST_F(Vst3Host, ReadsAndChangesTheMixerChannel) {
  const PluginRef<vst3::IComponentHandler> handler(probe_->Handler);
  handler->addRef();
  const auto channel = handler.Query<vst3::IContextInfoProvider2>();
  ASSERT_TRUE(channel);
  double pan = 1;
  std::int32_t number = 1;
  // The host's pan of -1 to 1 becomes 0 to 1, so its -1.0 arrives as 0.
  EXPECT_EQ(channel->getContextInfoValue(pan, "pan"), vst3::kResultOk);
  EXPECT_EQ(pan, 0);
  EXPECT_EQ(channel->getContextInfoValue(number, "Volume"), vst3::kNotImplemented);
  EXPECT_EQ(channel->setContextInfoValue("solo", 0), vst3::kResultOk);
  EXPECT_EQ(host_.MuteSolo, 1);
  EXPECT_EQ(channel->getContextInfoValue(number, "sendlevel2"), vst3::kResultOk);
  EXPECT_EQ(number, 2);
  EXPECT_EQ(channel->getContextInfoValue(number, "color"), vst3::kResultOk);
  EXPECT_EQ(number, 0x332211);
  EXPECT_EQ(probe_->ChannelColor, 0x112233);  // VST 3 exchanges red and blue
}

TEST_F(Vst3Host, ReportsChangesOfTheMixerChannel) {
  EXPECT_EQ(probe_->ChannelKeys.size(), 11u);
  const std::pair<int, std::vector<std::string>> changes[] = {
      {0, {"name"}}, {8, {"mute", "solo"}}, {12, {"maxSendlevel"}}, {13, {}}, {-1, {}}};
  for (const auto& [kind, keys] : changes) {
    probe_->ChannelKeys.clear();
    // Zeroed to show that the colour is delivered again with each notification, even where no key
    // is expected.
    probe_->ChannelColor = 0;
    plugin_->ChannelInfoChanged(kind);
    EXPECT_EQ(probe_->ChannelKeys, keys);
    EXPECT_EQ(probe_->ChannelColor, 0x112233);
  }
}

TEST(Vst3AttributeList, CutsTextToTheSizeOfTheBuffer) {
  const auto list = MakeVst3Object<TVST3AttributeList>();
  list->setString("text", u"Bass");
  const auto read = [&](std::uint32_t characters) {
    String buffer(6, u'?');
    // The size is given in bytes, not characters. Text that fills the buffer gets no terminator,
    // and what is left over is filled with zeros, as the two in the last case show.
    list->getString("text", buffer.data(), characters * sizeof(vst3::TChar));
    return buffer;
  };
  EXPECT_EQ(read(3), u"Bas???");
  EXPECT_EQ(read(4), u"Bass??");
  // The explicit length is needed because a string made from the bare literal would end at its
  // first zero.
  EXPECT_EQ(read(6), String(u"Bass\0\0", 6));
}

TEST_F(Vst3Host, DoesNotCallThePluginAfterACrash) {
  probe_->CrashInProcess = true;
  EXPECT_THROW(Process(), EForeignCode);
  probe_->CrashInProcess = false;
  // Closing normally leaves calls such as "component terminate"; after the crash there must be
  // none.
  probe_->Calls.clear();
  plugin_.reset();
  EXPECT_TRUE(probe_->Calls.empty());
}

}  // namespace
}  // namespace meshlo
